// The side on which surfaces, shells and meshes are shown, turned round in their geometry. All of it can be undone.
#pragma once
#include "geometry/edits/uv_remap.h"

struct Dag_node;

/// See `mo_srf_node_reverse_dir`. What made the node lets go of it.
bool MO_reverse_node_normals(Dag_node* node, UvChange change);
/// The node stays. Null for nodes that have no sides.
Dag_node* MO_copy_with_reversed_normals(Dag_node* node);
/// Of all nodes that show their other side (`DagNodeInstance::isFlipped`): their geometry takes it over. Where a node has
/// several instances the first one counts.
void MO_reverse_flipped_objects();
