// Triangles joined in pairs.
#pragma once
#include <array>
#include <vector>

#include "meshes/compact_mesh.h"

namespace qxGeom {

/// The corners of a polygon, counter-clockwise around its outer side like those of a triangle. The last one of a triangle is -1.
using Quad = std::array<int32_t, 4>;

/// Triangles that share an edge become one polygon where that is nearly flat and its corners are nearly right: the best pairs first.
/// The others stay.
std::vector<Quad> meshQuads(const CompactMesh& mesh);

}  // namespace qxGeom
