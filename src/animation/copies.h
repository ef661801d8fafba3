// Copies of nodes move as their originals do, where the user's options ask for that: later by so many frames from one copy to the
// next, and from where each copy stands.
#pragma once
#include <utility>
#include <vector>

#include "animation/items.h"

struct IR_ShaderEntry;
struct MO_DupOptions;

/// One item's animation; the copy gets curves of its own. Only an item that `isTop` is moved, turned and scaled as the options
/// say: what lies below follows it. False for items of different kinds.
bool AN_copy_item_animation(const AI_Item& from, const AI_Item& to, const MO_DupOptions& options, bool isTop);

/// A shader, texture, environment or light moves as another one does, by curves of its own; what drove it before goes. False for null, for
/// the same one, and for a light and what is none.
bool AN_copy_entry_animation(IR_ShaderEntry* from, IR_ShaderEntry* to);

/// Of nodes, each behind its original: where a whole chain is among them, it gets handles like those of the original one.
using AN_Copied = std::vector<std::pair<const Dag_node*, Dag_node*>>;
void IK_copy_handles(const AN_Copied& copied, const MO_DupOptions* options);

/// Listens for copied nodes.
void AN_connect_copies();
