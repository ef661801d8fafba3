// The corners of the cells inside a face, and who lies next to whom on the lines of their lattice.
#pragma once
#include <algorithm>
#include <array>
#include <cstdint>
#include <vector>

#include "nurbs/triangles/cells.h"

namespace nurbs {

/// In lattice order: column by column, upwards.
class Corners {
 public:
    struct Key {
        int x, y;
    };
    Corners(const std::vector<Cell>& cells, const Cells& lattice, bool seamU, bool seamV);

    size_t size() const { return m_keys.size(); }
    Key key(int i) const { return m_keys[i]; }
    int of(int x, int y) const {
        const auto found = std::lower_bound(m_packed.begin(), m_packed.end(), pack(x, y));
        return static_cast<int>(found - m_packed.begin());
    }
    /// Counter-clockwise from the lowest.
    const std::array<int, 4>& ofCell(size_t cell) const { return m_cells[cell]; }

    /// Appends the corners from one to another along a line of the lattice, the last one left out.
    void along(int from, int to, std::vector<int>& out) const;
    /// Whether nothing lies between two corners on a line.
    bool adjacent(int from, int to, bool vertical) const {
        return vertical ? to == from + 1 : m_rank[to] == m_rank[from] + 1;
    }
    int above(int i) const { return i + 1; }
    int rightOf(int i) const { return m_byRow[m_rank[i] + 1]; }

 private:
    static uint64_t pack(int x, int y) { return uint64_t(uint32_t(x)) << 32 | uint32_t(y); }

    std::vector<Key> m_keys;
    std::vector<uint64_t> m_packed;
    std::vector<std::array<int, 4>> m_cells;
    std::vector<int> m_byRow, m_rank;  ///< corner numbers in row order, and each corner's place there
};

}  // namespace nurbs
