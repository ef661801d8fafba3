// Triangles that a cut leaves so narrow that others would take two of their corners for one place, or find no area.
#pragma once
#include <cstdint>
#include <unordered_set>
#include <vector>

#include "meshes/compact_mesh.h"

namespace qxGeom {

/// They go, and their neighbours close the gap. Vertices from `firstNew` on may move by that much. `sources` has a number for each
/// triangle, and `cutSides` what the cut goes along, by `CutLines::sideKey`: both follow.
void closeSlivers(CompactMesh& mesh, std::vector<int32_t>& sources, std::unordered_set<uint64_t>& cutSides,
                  int32_t firstNew, double gap);

}  // namespace qxGeom
