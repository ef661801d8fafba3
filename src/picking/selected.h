// Whether things are selected, by themselves or through others, and whether they may be; all that a node has picked at once.
#pragma once
#include <cstdint>

struct Dag_node;

/// Bits.
enum PickReach : int {
    PICKED_ITSELF = 0,
    PICKED_BY_PARTS = 1,   ///< something that belongs to it is
    PICKED_BY_GROUPS = 2,  ///< something that it belongs to is
};
/// On the list of the mode.
bool PK_is_selected(int32_t kind, const void* object, const Dag_node* parent, int reach);

/// The user can see it and get hold of it. What is picked may be picked again, also when its layer has been locked or hidden since.
bool PK_item_is_pickable(int32_t kind, const void* object, const Dag_node* parent);

/// Picks the control vertices of all curves and surfaces from the node down; with `clusters`, also those that clusters there hold.
/// How many weren't picked before.
int PK_pick_node_components(Dag_node* node, bool clusters);

/// How near a pick has to come, in pixels.
int PK_pick_tolerance();
/// Below 0, users have it from their option.
void PK_set_pick_tolerance(int pixels);
