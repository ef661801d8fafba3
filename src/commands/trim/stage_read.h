// Who reads a trimmed surface reads it as it was before anything was cut along what he has made. Else his results would go by holes of
// their own, and be others with each run.
#pragma once
#include <climits>
#include <memory>
#include <optional>
#include <vector>

#include "commands/command.h"
#include "nurbs/faces/faces.h"

/// In this stage, from 0 on, the command trims the surface, or did: what it reads of that lies before.
std::optional<int> MO_own_stage(const MO_Command& command, const Dag_node* surface);
/// The stage of the surface's trims that the command at work reads: as a rule the one that is shown.
int MO_stage_read(const Dag_node* surface);
/// What that has left, or an earlier one, where no more stages than these count. Null is all of it.
std::shared_ptr<const zq_face> MO_faces_read(const Dag_node* surface, int mostStages = INT_MAX);
/// In the world. Null for all of it.
ZqOwnedFaces MO_copy_faces_read(const DagNodeInstance& surface, bool withSurface = false);
/// All of a surface or a shell; see `MO_copy_world_faces`.
void MO_copy_shape_read(const DagNodeInstance& shape, std::vector<zq_face*>& faces);
