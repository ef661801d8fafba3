// The place of a mesh that is nearest to a point.
#pragma once
#include "base/box_tree.h"
#include "meshes/compact_mesh.h"

namespace qxGeom {

/// The triangles, sorted by where they are. Those without a place in space are left out. MeshCache keeps one for each mesh that
/// is asked about.
qx::BoxTree meshOctree(const CompactMesh& mesh);

/// The place of a triangle that is nearest to a point. All are given relative to the first corner.
struct TrianglePlace {
    double weights[3];  ///< of the corners; their sum is 1
    double distance2;   ///< the square of how far it is
};
TrianglePlace nearestOnTriangle(const double* secondCorner, const double* thirdCorner, const double* point);

/// A place on a mesh.
struct MeshCoordinate {
    int32_t triangle = -1;
    double weights[3] = {};  ///< of the triangle's corners; their sum is 1
    double point[3] = {};
    double distance = 0;  ///< from what was asked for
};

/// Of places equally near that of the first triangle. False when none is within the distance.
bool meshClosestPoint(const CompactMesh& mesh, const qx::BoxTree& octree, const double* point,
                      double maxDistance, MeshCoordinate& nearest);

}  // namespace qxGeom
