// Where a triangle mesh meets a NURBS surface.
#pragma once
#include "meshes/meeting.h"
#include "nurbs/fwd.h"

namespace qxGeom {

/// A line on both. Its points lie exactly on the surface, and on triangles of the mesh.
struct SurfaceChain {
    struct Point {
        MeshCoordinate onMesh;
        double uv[2];
    };
    std::vector<Point> points;
    bool isClosed = false;  ///< the last point is the first one again
};

/// The surface may be a face with those that follow in its ring. The matrix carries the mesh into its space, where the tolerance
/// counts: so far a chain may leave the surface between its points. None where the matrix presses the mesh flat. After a stop by the user,
/// which `progress` tells, chains may be missing.
std::vector<SurfaceChain> meetSurface(const SortedMesh& mesh, const qxLinear::AffineMatrix& toSurface,
                                      const zq_ob& surface, double tolerance,
                                      qxUtil::Progress* progress = nullptr);

}  // namespace qxGeom
