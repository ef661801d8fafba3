// One face as triangles: the engine below every tessellation. Plain arrays in, plain arrays out, nothing shared, so
// any number of faces can run at once.
#pragma once
#include <array>
#include <utility>
#include <vector>

#include "nurbs/triangles/bending.h"

namespace nurbs {

/// A corner of triangles. Corners of different parameters can be one point in space: at seams and poles. `place` tells:
/// from 0 on it is the number of a point that the boundary brought along, below 0 the face's own, equal for equal points.
struct MeshVertex {
    double point[3], normal[3], uv[2];
    int place;
};

/// A place on the boundary that lies on another piece of it: the face beyond that piece has to have it, too.
struct PassedPoint {
    int loop, piece, place;
};

struct FaceMesh {
    std::vector<MeshVertex> vertices;
    std::vector<std::array<int, 3>> triangles;  ///< counter-clockwise in the parameter plane
    std::array<double, 4> domain = {};          ///< of the whole surface: u min, v min, u max, v max
    double covered = 0;                         ///< of the parameter plane, where there are boundaries
    /// Places of boundary points that lie too close together for this face: its neighbours have to take them for one as well.
    std::vector<std::pair<int, int>> onePlace;
    std::vector<PassedPoint> passed;
};

/// A point of a boundary, sampled by whoever knows both faces at that edge.
struct BoundaryPoint {
    double uv[2], point[3];
    int place;
};
using BoundaryLoop = std::vector<BoundaryPoint>;  ///< closed; the first point isn't repeated

enum class MeshStatus {
    Done,
    NoSurface,
    BadBoundary,
    Crossing,
    Empty,
    TooFine,  ///< strict limits that would take too many triangles
};

/// Without loops the whole rectangle is meshed and the face chooses the points on its edges. `finer` receives loop
/// and number of the boundary points before and behind which the boundary is too coarse: it crosses itself, or folds a
/// triangle. Only the first is a failure.
MeshStatus meshFace(const zq_surface* surface, const Rectangle& rectangle,
                    const std::vector<BoundaryLoop>& loops, const MeshLimits& limits, FaceMesh& mesh,
                    std::vector<std::pair<int, int>>* finer = nullptr);

}  // namespace nurbs
