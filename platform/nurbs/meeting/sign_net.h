// On which side of zero the places in a surface's parameters lie, and the lines between the sides as chains of points.
//
// Cells begin as parts of spans. They are halved until a quadratic tells the function in them, or they are as small as they
// may be. Sides are told at places of one fine lattice: cells of any size read the same sides along the edge they share.
#pragma once
#include <cstdint>
#include <unordered_map>
#include <vector>

#include "nurbs/closest/surface_walk.h"
#include "nurbs/meeting/zero_lines.h"
#include "nurbs/surfaces/uv_domain.h"

namespace nurbs {

/// Where a function passes zero between two places on different sides of it.
struct Passage {
    UvPoint at;
    bool leaps = false;  ///< it gets from one side to the other without being zero
};

class SignNet {
 public:
    explicit SignNet(const ZeroLineTask& task);

    /// Exact places on each line, the positive side to its left. The last one of a closed line repeats the first.
    std::vector<std::vector<UvPoint>> lines();

    /// The function at the nearest place in the domain, a little inside where its border is a pole.
    double valueAt(const UvPoint& uv) const;
    Passage passageBetween(UvPoint a, UvPoint b) const;

    const Window& domain() const { return m_domain; }

 private:
    struct Node {
        uint32_t i, j;  ///< on the fine lattice
    };
    struct Cell {
        Node from;
        uint32_t size;
        int most;  ///< so often the side changes around it, or `kUntold`
    };
    static constexpr int kUntold = 1000000;
    /// Neighbours in the lattice, or as near to it as anybody looked, on different sides.
    struct Change {
        Node from, to;
    };
    struct Crossing {
        UvPoint at;
        int direction;  ///< of the edge that it lies on: 0 for u
        bool leaps = false;
        int next = -1, last = -1;
    };

    UvPoint placeOf(Node node) const;
    double sampleAt(Node node);
    bool isSampled(Node node) const;
    bool isPositive(Node node) { return sampleAt(node) > 0; }
    double sideAround(const UvPoint& uv) const;
    bool isSmall(Node from, uint32_t size) const;

    void examine(Node from, uint32_t size);
    void halve(Node from, uint32_t size);
    bool settle();
    void addChanges(Node from, Node to);
    const std::vector<Change>& changesAround(Node from, uint32_t size);
    void link(Node from, uint32_t size);
    int crossingOn(const Change& change);
    bool findEnd(const Crossing& leap, const UvPoint& beside, UvPoint& end) const;
    std::vector<std::vector<UvPoint>> chains() const;

    const ZeroLineTask& m_task;
    const SurfaceView m_surface;
    Window m_domain, m_inside;  ///< the latter without poles
    bool m_isClosed[2];
    uint32_t m_step;                ///< of the lattice between the samples of an undivided cell
    std::vector<double> m_cuts[2];  ///< between undivided cells
    size_t m_row;                   ///< samples in one

    std::vector<double> m_samples;                 ///< of undivided cells; no number where there is none yet
    std::unordered_map<uint64_t, double> m_finer;  ///< all others
    std::vector<Cell> m_cells;
    std::vector<Change> m_changes;              ///< around the cell that was asked for last
    std::unordered_map<uint64_t, int> m_known;  ///< crossings by the piece of an edge that they lie on
    std::vector<Crossing> m_crossings;
};

}  // namespace nurbs
