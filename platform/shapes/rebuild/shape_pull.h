// Curves and surfaces pulled through points, with given derivatives there. It is solved once for all targets: to move one costs next to
// nothing.
#pragma once
#include <array>
#include <span>
#include <vector>

#include "base/linear/points.h"
#include "nurbs/build.h"
#include "nurbs/fitting/least_squares.h"

/// A place that is told where to go.
struct PullPlace {
    double u = 0, v = 0;
    bool hasTangents = false;    ///< what the derivatives are there is told, too
    int reachU = 0, reachV = 0;  ///< so many control points follow at most; 0 for all that have a say there
    bool operator==(const PullPlace&) const = default;
};

/// Along u and v, as they are told. In a pole, where one of them is 0, it is how the other one turns.
std::array<qxLinear::Vector, 2> tangentsAt(const zq_surface& surface, const PullPlace& place);

enum class PullStatus {
    Ready,
    Unusable,     ///< no such shape, or a place outside
    Contradicts,  ///< a place is told what others have decided already, or what can't move there
    Unsolved,
};

class ShapePull {
 public:
    /// Control points that no place reaches stay, to the last bit.
    ShapePull(const zq_spline& curve, std::span<const PullPlace> places);
    /// So many rows stay along each edge, in the order v start, u end, v end, u start: one keeps the edge, two its tangent planes.
    ShapePull(const zq_surface& surface, std::span<const PullPlace> places,
              const std::array<int, 4>& heldRows = {});

    PullStatus status() const { return m_status; }

    // What isn't told yet stays as it was. Targets have the coordinates of the shape.
    void setPoint(size_t place, const double* target);
    void setTangentU(size_t place, const double* target);
    void setTangentV(size_t place, const double* target);

    const zq_spline& curve() const { return *m_curve; }
    const zq_surface& surface() const { return *m_surface; }

 private:
    template <class Shape, class HoldEdges>
    PullStatus solve(const Shape& shape, std::span<const PullPlace> places, HoldEdges holdEdges);

    // One of them
    ZqOwned<zq_spline> m_curve;
    ZqOwned<zq_surface> m_surface;
    ZqModification m_solution;
    PullStatus m_status = PullStatus::Unusable;
};
