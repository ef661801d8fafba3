/*
 * Gathers the corners of all cells, with their images across seams, into one list without
 * duplicates, sorted by x and then y, and tells each cell the indices of its four. A second order,
 * by y and then x, lets a walk along either direction of the lattice meet the corners of finer
 * neighbours too.
 */
#include "nurbs/triangles/corners.h"

namespace nurbs {

namespace {

/// Sorts by the low 48 bits' digits that differ at all.
void radixSort(std::vector<std::pair<uint64_t, int>>& items) {
    constexpr int kBits = 11, kSize = 1 << kBits;
    uint64_t all = 0;
    for (const auto& item : items) all |= item.first;
    std::vector<std::pair<uint64_t, int>> other(items.size());
    for (int shift = 0; shift < 64; shift += kBits) {
        if ((all >> shift & (kSize - 1)) == 0) continue;
        std::array<int, kSize + 1> start{};
        // Counted one place up, so that sums give each digit's first slot: digits 2, 0, 2 make
        // start[0] = 0 and start[2] = 1.
        for (const auto& item : items) ++start[(item.first >> shift & (kSize - 1)) + 1];
        for (int i = 0; i < kSize; ++i) start[i + 1] += start[i];
        // Equal digits keep their order, or the passes before would be lost.
        for (const auto& item : items) other[start[item.first >> shift & (kSize - 1)]++] = item;
        items.swap(other);
    }
}

}  // namespace

Corners::Corners(const std::vector<Cell>& cells, const Cells& lattice, bool seamU, bool seamV) {
    std::vector<std::pair<uint64_t, int>> items;
    items.reserve(4 * cells.size() + 64);
    const int right = lattice.u.size(), top = lattice.v.size();
    for (size_t i = 0; i < cells.size(); ++i) {
        const Cell& c = cells[i];
        const int corners[4][2] = {{c.x0, c.y0}, {c.x1, c.y0}, {c.x1, c.y1}, {c.x0, c.y1}};
        for (int k = 0; k < 4; ++k) {
            const auto [x, y] = corners[k];
            items.push_back({pack(x, y), static_cast<int>(4 * i + k)});
            // What lies on one side of a seam lies on the other one too.
            if (seamU && (x == 0 || x == right)) items.push_back({pack(right - x, y), -1});
            if (seamV && (y == 0 || y == top)) items.push_back({pack(x, top - y), -1});
        }
    }
    radixSort(items);

    m_cells.resize(cells.size());
    for (const auto& [packed, owner] : items) {
        if (m_packed.empty() || m_packed.back() != packed) {
            m_packed.push_back(packed);
            m_keys.push_back({int(packed >> 32), int(packed & 0xffffffff)});
        }
        // Owner 14 is corner 2 of cell 3; images across a seam have -1 and belong to no cell here.
        if (owner >= 0) m_cells[owner / 4][owner % 4] = static_cast<int>(m_keys.size()) - 1;
    }
    items.clear();
    for (size_t i = 0; i < m_keys.size(); ++i)
        items.push_back({pack(m_keys[i].y, m_keys[i].x), static_cast<int>(i)});
    radixSort(items);
    m_rank.resize(m_keys.size());
    for (size_t i = 0; i < items.size(); ++i) {
        m_byRow.push_back(items[i].second);
        m_rank[items[i].second] = static_cast<int>(i);
    }
}

// Both ends must share x or y. `from` is included and `to` left out, so that sides joined end to
// end repeat no corner.
void Corners::along(int from, int to, std::vector<int>& out) const {
    if (m_keys[from].x == m_keys[to].x) {
        for (int i = from; i != to; i += from < to ? 1 : -1) out.push_back(i);
        return;
    }
    const int first = m_rank[from], last = m_rank[to];
    for (int i = first; i != last; i += first < last ? 1 : -1) out.push_back(m_byRow[i]);
}

}  // namespace nurbs
