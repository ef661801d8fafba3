// What becomes of animation when its items go or change places. Deleted items that undo can bring back keep theirs.
#pragma once
#include <functional>

#include "animation/items.h"

struct VO_Universe;

/// The item is being freed, in whichever scene it is: its channels and its control go, and so do expressions that read it.
void AI_item_gone(const AI_Item& item);
/// A vertex that an edit took away, until an undo brings it back. Its animation rests.
bool AI_is_vertex_away(const void* vertex);
/// Each drives from now on what the other did. Both are of one kind.
void AI_exchange_animation(const AI_Item& a, const AI_Item& b);
/// Channels like the item's, by the same actions, for one that comes in its place. Empty where it has none.
std::function<void(const AI_Item& heir)> AI_legacy_of(const AI_Item& item);
/// Keys of the field's curve that hold one value get another one. False when there are none.
bool AI_replace_key_values(const AI_Item& item, int32_t field, double from, double to);

/// Channels drive the item there, expressions read it, or it has a control of its own.
bool AI_has_part_in_animation(const VO_Universe& universe, const void* record);

/// Listens for items that are freed or changed.
void AI_connect_item_life();
