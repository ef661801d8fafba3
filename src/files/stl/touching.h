// Bodies that touch themselves, as where two bores meet in a line or one reaches a side.
#pragma once
#include "meshes/compact_mesh.h"

namespace qxDMA {

/// As many triangles run along each edge one way as the other, but for a border's one.
bool fitsWhereItTouches(const qxGeom::CompactMesh& mesh);

/// For closed bodies. Where a hole of a face touches the face's edge with a corner, the next face has none there, and gets it.
void closeSlits(qxGeom::CompactMesh& mesh);

}  // namespace qxDMA
