// Places where a face's boundaries touch. Drawn as polygons they cross there, however finely that is done.
#pragma once
#include <array>
#include <optional>
#include <vector>

#include "nurbs/triangles/mesh_face.h"

namespace nurbs {

/// Boundaries that come as near as that, of the domain, touch where their polygons cross.
constexpr double kTouching = 1e-4;

/// Whether two points in the parameters are one where boundaries touch.
bool areTouching(const double* a, const double* b, const std::array<double, 2>& domainSize);

/// A piece of a boundary that ought to run through another one's point, and where.
struct Touch {
    int loop, piece;
    double along = 0;  ///< of the piece
    int place = -1;    ///< the point's
};
/// What undoes the crossing of this piece with another one. None where they lie too far apart for a touch.
std::optional<Touch> findTouch(const std::vector<BoundaryLoop>& loops, int loop, int piece,
                               const std::array<double, 2>& domainSize);

/// Where loops do more than touch, triangles cover something else than outlines without their holes.
bool isCrossed(const std::vector<BoundaryLoop>& loops, const std::vector<bool>& isHole, double covered);

}  // namespace nurbs
