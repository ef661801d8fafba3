// What becomes part of another node, and may be deleted then, shows at several places below instanced groups and on symmetric layers.
#pragma once
#include <vector>

#include "scene/places/instance.h"

/// Each place at which the node shows, visible or not. Where its part of the taker will show by itself, as the taker lies below the same
/// groups or is reflected as well, one of them stands for all. The taker is a new node at the top level for null.
std::vector<DagNodeInstance> MO_places_to_take(Dag_node* node, Dag_node* taker = nullptr);
