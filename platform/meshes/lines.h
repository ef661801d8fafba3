// Lines in space, straight from point to point, laid onto a mesh. What they leave there may be in several parts, which run as the
// line does.
#pragma once
#include <span>

#include "meshes/cut.h"
#include "meshes/meeting.h"

namespace qxGeom {

/// Where the line meets the mesh when it moves along a direction, forwards or back. Where that is in several layers, the one
/// nearest to the line. Right over borders and sharp edges it may lie a little aside.
std::vector<MeshLine> meshLinesAlong(const SortedMesh& mesh, std::span<const qxLinear::Point> line,
                                     const qxLinear::Vector& direction, double aside = 0);

/// The places whose normals lead to the line; of several, the nearest ones. Where the mesh ends before that, a part is missing.
/// Normals turn evenly over each triangle, but for sharp edges. Along a border it may lie a little aside.
std::vector<MeshLine> meshLinesByNormals(const SortedMesh& mesh, const MeshPlaces& places,
                                         std::span<const qxLinear::Point> line, double aside = 0);

/// A line that lies on the mesh already, roughly. Its open ends run on by a length, so that it parts a mesh whose border it comes
/// near. Where it leaves the mesh by more than that, a part is missing.
std::vector<MeshLine> meshLinesOn(const SortedMesh& mesh, const MeshPlaces& places,
                                  std::span<const qxLinear::Point> line, double runOn);

}  // namespace qxGeom
