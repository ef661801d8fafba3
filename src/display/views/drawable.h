// Which nodes are drawn. What isn't, programs don't see either when they walk the scene.
#pragma once

struct Dag_node;

/// False for null, for handles of skeletons, for the nodes of orthographic cameras but the eye of one with image planes, and for
/// invisible nodes when the option "mo_sbd_showinvisible" is off.
bool DI_is_node_drawable(const Dag_node* node);
