// Where two triangle meshes meet. Sections, projections, cuts and the meeting with a surface ask it the same with another second
// mesh.
#pragma once
#include "base/linear/matrix.h"
#include "meshes/closest.h"

namespace qxUtil {
class Progress;
}

namespace qxGeom {

/// A mesh with its triangles sorted, as `meshOctree` does it and MeshCache keeps it.
struct SortedMesh {
    const CompactMesh& mesh;
    const qx::BoxTree& tree;
};
/// Single precision leaves the points of a mesh with triangles off by less.
double roundingOf(const SortedMesh& mesh);

/// A line that lies on both meshes, straight from point to point. Each piece lies on one triangle of both: on those of the point
/// before it or of the one behind it.
struct MeshChain {
    struct Point {
        MeshCoordinate first, second;  ///< each in its mesh's own space
        /// A side of the first mesh pierces the second one there, else the other way round.
        bool isOnSideOfFirst;
    };
    std::vector<Point> points;
    bool isClosed = false;  ///< the last point is the first one again
};
double lengthOf(const std::vector<MeshChain>& chains);

/// The matrix carries the second mesh into the first one's space. Where both lie on each other, no further apart than the tolerance
/// (in the first one's space), chains run around the area in common; a mesh has none with its copy. The tolerance means nothing
/// where triangles are hardly larger: it is a fiftieth of a side at most. With 0, meshes that lie on each other still meet in
/// closed chains, but rounding decides how many. After a stop by the user, which `progress` tells, chains may be missing.
std::vector<MeshChain> meetMeshes(const SortedMesh& first, const SortedMesh& second,
                                  const qxLinear::AffineMatrix& secondToFirst, double tolerance,
                                  qxUtil::Progress* progress = nullptr);

/// The same, whichever of both is the first: a border that ends on the other mesh counts, which `meetMeshes` finds from one side only. Where
/// bodies are flush, chains run the shorter way, round where one comes out of the other.
std::vector<MeshChain> meetMeshesEitherWay(const SortedMesh& first, const SortedMesh& second,
                                           const qxLinear::AffineMatrix& secondToFirst, double tolerance,
                                           qxUtil::Progress* progress = nullptr);

}  // namespace qxGeom
