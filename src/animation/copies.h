// Copies of nodes move as their originals do, where the user's options ask for that: later by so many frames from one copy to the
// next, and from where each copy stands.
#pragma once
#include "animation/items.h"

struct MO_DupOptions;

/// One item's animation; the copy gets curves of its own. Only an item that `isTop` is moved, turned and scaled as the options
/// say: what lies below follows it. False for items of different kinds.
bool AN_copy_item_animation(const AI_Item& from, const AI_Item& to, const MO_DupOptions& options, bool isTop);

/// Listens for copied nodes.
void AN_connect_copies();
