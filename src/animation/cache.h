// What was expensive to work out, each with the condition that it was worked out for, such as a moment of the animation.
#pragma once
#include <algorithm>
#include <utility>
#include <vector>

/// For a few at a time: it looks through all of them. What is kept ends with its entry.
template <class Data>
class Aa_Cache {
 public:
    void add(double condition, Data data) { m_entries.emplace_back(condition, std::move(data)); }
    /// Where several came under equal conditions, the first of them. Null where there is none; good until the next change.
    const Data* lookup(double condition) const {
        const auto found = std::ranges::find(m_entries, condition, &Entry::first);
        return found == m_entries.end() ? nullptr : &found->second;
    }
    void flush() { m_entries.clear(); }

 private:
    using Entry = std::pair<double, Data>;
    std::vector<Entry> m_entries;
};
