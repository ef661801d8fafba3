// What trims had left of a surface by one of their stages, for who reads it as it was when users picked it.
#pragma once
#include <optional>
#include <span>
#include <vector>

#include "nurbs/faces/faces.h"
#include "scene/places/instance.h"

/// In the world. Null for all of it; nothing where that is nothing. Stages that are left out have cut nothing.
std::optional<ZqOwnedFaces> MO_copy_faces_by_stage(const DagNodeInstance& surface, int stage,
                                                   bool withSurface = false,
                                                   std::span<const int> leftOut = {});
/// All of a surface or a shell, as `MO_copy_world_faces` has it.
void MO_copy_shape_by_stage(const DagNodeInstance& shape, int stage, std::vector<zq_face*>& faces);
