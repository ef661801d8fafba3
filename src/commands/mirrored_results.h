// Results needn't lie in the groups of what they are made from. When such a group is mirrored, they become mirror images in their own space, and
// who has built on them has to know: `DagNodeInstance::isMirrored`.
#pragma once

struct Dag_node;
struct MO_Command;
struct zq_spline;
struct zq_surface;

/// From now on, this is how the result lies to the command's first input.
void MO_cmd_note_place(const MO_Command& command, Dag_node* result);
/// The shape is going to take the place of the result's, in its own space. True where that has mirrored it.
bool MO_cmd_mirror_like(const MO_Command& command, Dag_node* result, const zq_surface& made);
bool MO_cmd_mirror_like(const MO_Command& command, Dag_node* result, const zq_spline& made);
