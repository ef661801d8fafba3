// A box, and the one around many others of which few change at a time.
#pragma once
#include <algorithm>
#include <cstddef>
#include <limits>
#include <unordered_map>
#include <utility>
#include <vector>

struct Dag_node;

struct MO_Box {
    double min[3] = {0, 0, 0};
    double max[3] = {0, 0, 0};
    const double* corner(bool upper) const { return upper ? max : min; }
    bool operator==(const MO_Box&) const = default;

    /// Around nothing: whatever it joins stays as it is.
    static constexpr MO_Box empty() {
        constexpr double kFar = std::numeric_limits<double>::max();
        return {{kFar, kFar, kFar}, {-kFar, -kFar, -kFar}};
    }
    bool isEmpty() const { return min[0] > max[0]; }
    void join(const MO_Box& other) {
        for (int i = 0; i < 3; ++i) {
            min[i] = std::min(min[i], other.min[i]);
            max[i] = std::max(max[i], other.max[i]);
        }
    }
};

/// Boxes are joined in pairs, and these in pairs again. So a change looks at a few of them, however many there are.
class MO_JoinedBoxes {
 public:
    MO_JoinedBoxes() : MO_JoinedBoxes(1) {}

    /// The node's box from now on; an empty one when it has none or is gone. Nodes are never looked at.
    void put(const Dag_node* node, const MO_Box& box) {
        const auto known = m_places.find(node);
        if (known == m_places.end() && m_places.size() == room()) makeRoom();
        const size_t place =
            known == m_places.end() ? m_places.emplace(node, m_places.size()).first->second : known->second;
        size_t i = room() + place;
        m_boxes[i] = box;
        while (i /= 2) {
            MO_Box both = m_boxes[2 * i];
            both.join(m_boxes[2 * i + 1]);
            if (std::exchange(m_boxes[i], both) == both) return;
        }
    }
    const MO_Box& all() const { return m_boxes[1]; }

 private:
    explicit MO_JoinedBoxes(size_t room) : m_boxes(2 * room, MO_Box::empty()) {}

    size_t room() const { return m_boxes.size() / 2; }
    void makeRoom() {
        const MO_JoinedBoxes former = std::exchange(*this, MO_JoinedBoxes(2 * room()));
        for (const auto& [node, place] : former.m_places)
            if (const MO_Box& box = former.m_boxes[former.room() + place]; !box.isEmpty()) put(node, box);
    }

    /// Each is the one around the two at twice its place and behind that. The second half holds the nodes' own.
    std::vector<MO_Box> m_boxes;
    std::unordered_map<const Dag_node*, size_t> m_places;
};
