// Boxes of what has no geometry of its own: how lights are drawn, what clusters move, and the cages of subdivision bodies.
#pragma once
#include <optional>

#include "scene/places/boxes.h"

struct Dag_node;

/// In the light's own space.
MO_Box MO_light_box(const Dag_node* light);
/// Around the vertices that it moves, where they are now, in the cluster's own space. Nothing where there are none.
std::optional<MO_Box> MO_cluster_box(const Dag_node* cluster);
/// Nothing for a group that is no body.
std::optional<MO_Box> MO_cage_box(const Dag_node* group);
