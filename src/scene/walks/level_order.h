// A walk over a binary tree level by level, from left to right. Any record serves that keeps its two children in `left` and
// `right`.
#pragma once
#include <cstddef>
#include <utility>
#include <vector>

template <class Record>
class LevelOrderIterator {
 public:
    explicit LevelOrderIterator(Record* root = nullptr) { reset(root); }
    void reset(Record* root) {
        m_level.clear();
        m_index = 0;
        if (root) m_level.push_back(root);
    }

    bool notAtEnd() const { return !m_level.empty(); }
    Record* current() const { return notAtEnd() ? m_level[m_index] : nullptr; }
    /// How many records the current level has.
    size_t size() const { return m_level.size(); }

    void next() {
        if (!notAtEnd() || ++m_index < m_level.size()) return;
        for (const Record* record : std::exchange(m_level, {}))
            for (Record* child : {record->left, record->right})
                if (child) m_level.push_back(child);
        m_index = 0;
    }

 private:
    std::vector<Record*> m_level;
    size_t m_index = 0;
};
