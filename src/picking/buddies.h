// Points that a shape repeats are one and the same for the user: they are picked and unpicked together.
#pragma once
#include <cstdint>

struct Dag_node;

/// As PK_pick_item and PK_unpick_item, with the buddies of a vertex. The answer is that for the last of them.
bool PK_buddy_item_pick(int32_t kind, void* object, Dag_node* parent, bool pick);
