// The few numbers in which a large array differs from what it was. Who moves a large curve or surface vertex by vertex would
// keep all of it thousands of times otherwise.
#pragma once
#include <cstddef>
#include <optional>
#include <utility>
#include <vector>

class FewNumbers {
 public:
    /// What `other` has where `present` differs. Nothing when that isn't worth it.
    static std::optional<FewNumbers> of(const std::vector<double>& other,
                                        const std::vector<double>& present) {
        if (other.size() != present.size()) return std::nullopt;
        size_t count = 0;
        for (size_t i = 0; i < other.size(); ++i) count += other[i] != present[i];
        if (count > other.size() / 4) return std::nullopt;
        FewNumbers few(present.size());
        few.m_numbers.reserve(count);
        for (size_t i = 0; i < other.size(); ++i)
            if (other[i] != present[i]) few.add(i, other[i]);
        return few;
    }

    /// For an array of that size.
    explicit FewNumbers(size_t size) : m_size(size) {}
    void add(size_t place, double value) { m_numbers.push_back({place, value}); }

    /// Leaves an array of another size alone.
    void exchange(std::vector<double>& present) {
        if (present.size() != m_size) return;
        for (auto& [place, value] : m_numbers) std::swap(present[place], value);
    }
    size_t bytes() const { return m_numbers.capacity() * sizeof(m_numbers[0]); }

 private:
    std::vector<std::pair<size_t, double>> m_numbers;
    size_t m_size;
};
