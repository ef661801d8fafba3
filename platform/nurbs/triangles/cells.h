// The inside of a face in rectangular cells, each as large as the surface's bending allows. Corners lie on a lattice of
// whole numbers, so that neighbours of different size know each other's corners exactly.
#pragma once
#include <algorithm>
#include <array>
#include <cstdint>
#include <vector>

#include "nurbs/triangles/bending.h"

namespace nurbs {

/// One direction of the lattice: sections between creases, each in a number of first cells that can be halved.
class LatticeAxis {
 public:
    LatticeAxis(double from, double to, const std::vector<double>& creases, const std::vector<int>& cells,
                int halvings);

    int size() const { return m_start.back(); }
    bool isOnCrease(int x) const { return x > 0 && x < size() && std::ranges::binary_search(m_start, x); }
    int first() const { return 1 << m_halvings; }  ///< the width of a first cell
    double at(int x) const {
        size_t s = 0;
        while (x > m_start[s + 1]) ++s;
        if (x == m_start[s + 1]) return m_at[s + 1];
        return m_at[s] + (m_at[s + 1] - m_at[s]) * (x - m_start[s]) / (m_start[s + 1] - m_start[s]);
    }

 private:
    std::vector<int> m_start;
    std::vector<double> m_at;
    int m_halvings;
};

/// Where a whole surface has its first cells side by side, when their number is given. Parts of it keep to the same lines, so that a
/// trim doesn't change what lies inside it. None where steps aren't given, or are too many to follow along edges.
struct StepLines {
    StepLines() = default;
    StepLines(const SurfaceView& surface, const MeshLimits& limits);
    bool empty() const { return u.empty() && v.empty(); }

    std::vector<double> u, v;
};

struct Cell {
    int x0, y0, x1, y1;
    bool rising;  ///< the better diagonal goes from the lowest to the highest corner
};

/// Closed polygons in the parameter plane, as their sides.
class Outline {
 public:
    struct Side {
        double from[2], to[2];
    };
    void add(const double* from, const double* to) {
        m_sides.push_back({{from[0], from[1]}, {to[0], to[1]}});
    }
    void index(const Rectangle& rectangle);

    const std::vector<Side>& sides() const { return m_sides; }
    bool contains(double u, double v) const;

 private:
    std::vector<Side> m_sides;
    std::vector<int> m_rowStart, m_rows;
    double m_low = 0, m_scale = 0;
};

struct Cells {
    Cells(const Bending& bending, const Rectangle& rectangle, const Outline& outline,
          const MeshLimits& limits, const StepLines& steps);

    LatticeAxis u, v;
    std::vector<Cell> cells;  ///< those inside that keep clear of the outline
    /// Where creases meet inside the outline, and lines of the steps, beside cells that it cuts.
    std::vector<std::array<double, 2>> crossings;
    /// No memory may hold all of them, and some are missing: the surface bends more in places than its samples tell on the whole.
    bool areTooMany = false;
};

}  // namespace nurbs
