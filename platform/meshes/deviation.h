// How far one mesh lies from others, vertex by vertex.
#pragma once
#include <span>
#include <vector>

#include "meshes/compact_mesh.h"

namespace qxUtil {
class Progress;
}

namespace qxGeom {

/// For each vertex how far the nearest of the references is, all in one space: above 0 on its outer side, below 0 on the other one.
/// Empty without a triangle to measure from, and after a stop by the user.
std::vector<float> meshDeviation(const CompactMesh& tested, std::span<const CompactMesh> references,
                                 qxUtil::Progress* progress = nullptr);

}  // namespace qxGeom
