// A depth-first walk over records that are linked as a tree, parents before what lies in them. The walk keeps the way
// from its root to the current record, says who enters and leaves it, and can be told to pass by what lies below.
//
// The current record may be edited, but has to stay where it is until the next step.
#pragma once
#include <vector>

#include "base/signals.h"

/// `Links` tells of a record: firstChild (null for a leaf), next (its next sibling).
template <class Record, class Links>
class TreeWalker {
 public:
    TreeWalker() = default;
    explicit TreeWalker(Record* root, bool walkRootSiblings = false) { start(root, walkRootSiblings); }
    /// A copy stands at the same place; nobody listens to it yet.
    TreeWalker(const TreeWalker& other)
        : m_path(other.m_path), m_descend(other.m_descend), m_walkRootSiblings(other.m_walkRootSiblings) {}
    TreeWalker& operator=(const TreeWalker& other) {
        m_path = other.m_path;
        m_descend = other.m_descend;
        m_walkRootSiblings = other.m_walkRootSiblings;
        return *this;
    }

    /// Leaves the way it stands on and begins at the root, which may be null: that is a walk at its end.
    void start(Record* root, bool walkRootSiblings = false) {
        clear();
        m_walkRootSiblings = walkRootSiblings;
        m_descend = true;
        if (root) push(root);
    }

    bool notAtEnd() const { return !m_path.empty(); }
    Record* current() const { return m_path.back(); }
    /// How many records lie above the current one; -1 at the end.
    int depth() const { return static_cast<int>(m_path.size()) - 1; }
    /// From the root, or the sibling of it that the walk has reached, to the current record.
    const std::vector<Record*>& path() const { return m_path; }

    void next() {
        if (m_path.empty()) return;
        if (m_descend)
            if (Record* child = Links::firstChild(m_path.back())) return push(child);

        while (!m_path.empty()) {
            if (m_walkRootSiblings || m_path.size() > 1) {
                if (Record* sibling = Links::next(m_path.back())) {
                    m_descend = true;
                    return replaceCurrent(sibling);
                }
            }
            pop();
        }
        m_descend = false;
    }

    /// The next step passes by what lies below the current record.
    void prune() { m_descend = false; }

    void push(Record* record) {
        if (m_path.capacity() == 0) m_path.reserve(kUsualDepth);
        m_path.push_back(record);
        announce(entered);
    }
    void replaceCurrent(Record* record) {
        announce(left);
        m_path.back() = record;
        announce(entered);
    }
    void clear() {
        while (!m_path.empty()) pop();
    }

    qxRTB::SignalVoid entered;  ///< sent when a record has become the current one
    qxRTB::SignalVoid left;  ///< sent before a sibling takes a record's place, and after a record's removal

 private:
    static constexpr size_t kUsualDepth = 16;

    void pop() {
        m_path.pop_back();
        announce(left);
    }
    static void announce(qxRTB::SignalVoid& signal) {
        if (signal.hasConnections()) signal.send();
    }

    std::vector<Record*> m_path;
    bool m_descend = false;
    bool m_walkRootSiblings = false;
};
