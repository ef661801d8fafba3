// Boxes, sorted by where they are: finds what is near a place, or near each other, among millions.
#pragma once
#include <algorithm>
#include <cstdint>
#include <functional>
#include <span>
#include <vector>

#include "base/linear/shapes.h"

namespace qx {

using Box = qxLinear::Range3d;

/// Cells that fall into up to eight smaller ones. It knows things by their numbers, and keeps no box but those of its cells.
class BoxTree {
 public:
    struct Cell {
        Box box;            ///< around all that is in it
        int32_t first = 0;  ///< of its things in `order`, or of its smaller cells
        int32_t count = 0;
        bool isLeaf = true;
    };

    BoxTree() = default;
    /// Cells are divided until they hold no more than `few`. Boxes that are empty or have no end are left out.
    explicit BoxTree(std::span<const Box> boxes, int few = 8);
    /// The same without an array of boxes. The function is called from several threads.
    BoxTree(size_t count, const std::function<Box(int32_t)>& boxOf, int few = 8);

    bool isEmpty() const { return m_cells.empty(); }
    /// The first one holds everything. Smaller cells come after the one that they are in.
    const std::vector<Cell>& cells() const { return m_cells; }
    /// The numbers of the things, cell by cell.
    const std::vector<int32_t>& order() const { return m_order; }
    /// For those who lay the things out in this order, so that neighbours lie side by side: from here on a thing's number is its place
    /// there. Answers the order.
    std::vector<int32_t> renumber();
    size_t sizeInBytes() const;

    /// Calls `visit(number)` for all in cells whose boxes `reaches(box)` lets pass, until it answers true.
    template <class Reaches, class Visit>
    bool find(const Reaches& reaches, const Visit& visit) const {
        return !isEmpty() && find(m_cells[0], reaches, visit);
    }

    /// What is nearest to the point, by `distance2Of(number)`: of equals the one with the lowest number. -1 when nothing is as near
    /// as `most2` says, which becomes the square of the distance.
    template <class Distance2Of>
    int32_t nearest(const qxLinear::Point& point, double& most2, const Distance2Of& distance2Of) const;

    /// Calls `visit(number, its)` for all pairs with another tree's things in cells for which `areNear(box, its)` holds.
    template <class AreNear, class Visit>
    void forPairs(const BoxTree& other, const AreNear& areNear, const Visit& visit) const {
        if (!isEmpty() && !other.isEmpty()) forPairs(0, other, 0, areNear, visit);
    }
    /// The same among its own things: each pair once, the lower number first.
    template <class AreNear, class Visit>
    void forPairs(const AreNear& areNear, const Visit& visit) const {
        const auto sorted = [&](int32_t a, int32_t b) { visit(std::min(a, b), std::max(a, b)); };
        if (!isEmpty()) forPairs(0, *this, 0, areNear, sorted);
    }

 private:
    class Builder;
    static constexpr int kDeepest = 45;  ///< cells that deep aren't divided

    template <class Reaches, class Visit>
    bool find(const Cell& cell, const Reaches& reaches, const Visit& visit) const {
        if (!reaches(cell.box)) return false;
        for (int32_t i = cell.first; i < cell.first + cell.count; ++i)
            if (cell.isLeaf ? visit(m_order[i]) : find(m_cells[i], reaches, visit)) return true;
        return false;
    }
    template <class AreNear, class Visit>
    void forPairs(int32_t mine, const BoxTree& other, int32_t its, const AreNear& areNear,
                  const Visit& visit) const;

    std::vector<Cell> m_cells;
    std::vector<int32_t> m_order;
};

// ---- Only templates from here on

template <class Distance2Of>
int32_t BoxTree::nearest(const qxLinear::Point& point, double& most2, const Distance2Of& distance2Of) const {
    constexpr double kRounding = 1 - 1e-12;  // things may come out nearer than their box by as much
    if (isEmpty()) return -1;
    struct Waiting {
        double distance2;
        int32_t cell;
    };
    Waiting waiting[7 * kDeepest + 8];
    int count = 0;
    waiting[count++] = {distance2(m_cells[0].box, point), 0};
    int32_t found = -1;
    while (count > 0) {
        const Waiting next = waiting[--count];
        if (!(next.distance2 * kRounding <= most2)) continue;
        const Cell& cell = m_cells[next.cell];
        if (!cell.isLeaf) {
            const int from = count;
            for (int32_t i = cell.first; i < cell.first + cell.count; ++i) {
                const double away = distance2(m_cells[i].box, point);
                if (!(away * kRounding <= most2)) continue;
                int at = count++;  // the nearest one is next
                for (; at > from && waiting[at - 1].distance2 < away; --at) waiting[at] = waiting[at - 1];
                waiting[at] = {away, i};
            }
            continue;
        }
        for (int32_t i = cell.first; i < cell.first + cell.count; ++i) {
            const int32_t number = m_order[i];
            const double away = distance2Of(number);
            if (!(away < most2 || (away == most2 && (found < 0 || number < found)))) continue;
            most2 = away;
            found = number;
        }
    }
    return found;
}

template <class AreNear, class Visit>
void BoxTree::forPairs(int32_t mine, const BoxTree& other, int32_t its, const AreNear& areNear,
                       const Visit& visit) const {
    const Cell &a = m_cells[mine], &b = other.m_cells[its];
    const bool isSame = this == &other && mine == its;
    if (!isSame && !areNear(a.box, b.box)) return;
    if (a.isLeaf && b.isLeaf) {
        for (int32_t i = a.first; i < a.first + a.count; ++i)
            for (int32_t j = isSame ? i + 1 : b.first; j < b.first + b.count; ++j)
                visit(m_order[i], other.m_order[j]);
        return;
    }
    if (isSame) {
        for (int32_t i = a.first; i < a.first + a.count; ++i)
            for (int32_t j = i; j < a.first + a.count; ++j) forPairs(i, other, j, areNear, visit);
        return;
    }
    const auto size = [](const Cell& cell) { return (cell.box.max() - cell.box.min()).length2(); };
    if (b.isLeaf || (!a.isLeaf && size(a) >= size(b)))
        for (int32_t i = a.first; i < a.first + a.count; ++i) forPairs(i, other, its, areNear, visit);
    else
        for (int32_t i = b.first; i < b.first + b.count; ++i) forPairs(mine, other, i, areNear, visit);
}

}  // namespace qx
