// Triangles on a grid of whole numbers, and where two of them pierce each other. No answer is rounded, so neighbours never
// disagree.
#pragma once
#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>

namespace qxGeom {

/// Differences between two of them stay below 2^41.
struct GridPoint {
    std::array<int64_t, 3> at;
    /// Where corners lie in a plane, on a side or on each other, the second mesh counts as moved by next to nothing along x, by
    /// less along y, and by less again along z.
    bool isOfSecond = false;
};

struct GridTriangle {
    GridPoint corners[3];
    std::array<int64_t, 3> low, high;  ///< the box around it
    int32_t number = 0;                ///< in its mesh

    void close();
    bool isPoint() const { return low == high; }
};

/// Where a side of one triangle pierces the other one. Neighbours that share the side, or are the other triangle, find the same.
struct Piercing {
    std::array<int64_t, 6> side;  ///< its ends, sorted
    int32_t through;              ///< the number of the other triangle
    bool isSideOfFirst;
    std::array<double, 3> at;

    bool isSame(const Piercing& other) const {
        return through == other.through && isSideOfFirst == other.isSideOfFirst && side == other.side;
    }
    size_t hash() const;
};

/// The ends of what two triangles have in common.
std::optional<std::array<Piercing, 2>> piercings(const GridTriangle& first, const GridTriangle& second);

}  // namespace qxGeom
