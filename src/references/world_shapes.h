// Shapes of other scenes as this one shows them: copies that lie in its world.
#pragma once
#include <memory>
#include <optional>

#include "base/linear/fwd.h"
#include "references/data_file.h"

namespace qxDMD {

class RefObject;

/// Null for other kinds, and when the file can't be read any more.
std::unique_ptr<qxGeom::CompactMesh> REF_world_mesh(const RefObject& object);
/// Without geometry for meshes and groups, and when the file can't be read any more.
RefShape REF_world_shape(const RefObject& object);

/// The nearest place on a curve, surface, shell or mesh.
std::optional<qxLinear::Point> REF_closest_point(const RefObject& object, const qxLinear::Point& point);

}  // namespace qxDMD
