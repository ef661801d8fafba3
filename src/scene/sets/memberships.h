// What goes for all members of a set at once, and for all sets of an item.
#pragma once

struct Dag_node;
struct Set;

/// A new item joins all sets that hold its source: nothing else is asked. Answers whether there are any. Undoable.
bool ST_copyMemberships(int type, void* item, Dag_node* node, int sourceType, void* source,
                        Dag_node* sourceNode);

/// At least one of them, or its node, isn't hidden by itself.
bool ST_setMembersAreVisible(const Set* set);
/// The members that are nodes go to the layer; with `takeOut` they leave the set for it. False when there is no such layer.
/// Undoable.
bool ST_assignMembersToLayer(Set* set, int layer, bool takeOut);
