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

/// The surface, or a face with those that follow in its ring, lies in the mesh's space. Between its points a chain may leave the
/// surface by the tolerance.
std::vector<SurfaceChain> meetSurface(const SortedMesh& mesh, const zq_ob& surface, double tolerance);

}  // namespace qxGeom
