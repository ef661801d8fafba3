// Where textures lie on a mesh. Its texture coordinates can count from and to any values: those of its range are the texture's
// edges.
#pragma once
#include "meshes/compact_mesh.h"

namespace qxGeom {

/// From 0 to 1 inside the range. Of meshes with texture coordinates.
Float2 meshTexturePlace(const CompactMesh& mesh, size_t vertex);
/// The texture coordinates themselves count from 0 to 1 afterwards.
void meshUseTexturePlaces(CompactMesh& mesh);

}  // namespace qxGeom
