// Which of many numbers hang together.
#pragma once
#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <numeric>
#include <vector>

namespace qx {

/// From 0 on, each alone at first. A group is known by one of its numbers.
template <class Number = int32_t>
class Groups {
 public:
    explicit Groups(size_t count) : m_up(count) { std::iota(m_up.begin(), m_up.end(), Number(0)); }

    Number of(Number i) {
        while (m_up[i] != i) i = m_up[i] = m_up[m_up[i]];
        return i;
    }
    /// The lower group's number stays.
    void join(Number a, Number b) {
        a = of(a), b = of(b);
        m_up[std::max(a, b)] = std::min(a, b);
    }
    /// The second one's stays.
    void joinTo(Number a, Number b) { m_up[of(a)] = of(b); }

 private:
    std::vector<Number> m_up;
};

}  // namespace qx
