// Where a ball that rolls over a mesh touches it.
#pragma once
#include <vector>

#include "meshes/compact_mesh.h"

namespace qxUtil {
class Progress;
}

namespace qxGeom {

struct ContactLimits {
    double ballRadius = 50;
    double edgeRadius = 2.5;  ///< what is rounded less than this is sharp
    double gap = 0.1;         ///< neighbouring panels that lie no further apart are one
    double gapAngle = 0.2;    ///< from which on they leave an edge between them, in radians
    double accuracy = 0.01;   ///< how far the triangles may lie from the shapes
};

/// What the ball does at a vertex.
inline constexpr float kTouchesEdge = 0, kTouchesSmooth = 0.5F, kCannotTouch = 1;

/// For each vertex one of these. Empty after a stop by the user.
std::vector<float> meshContact(const CompactMesh& mesh, const ContactLimits& limits,
                               qxUtil::Progress* progress = nullptr);

}  // namespace qxGeom
