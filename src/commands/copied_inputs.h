// Appearances of nodes that become nodes of their own.
#pragma once
#include <unordered_map>

struct Dag_node;

/// What was picked below this group, an instance or the one that reflects a leaf, is there as copies now: who reads it goes over to them, with
/// the same places on them. The group may no longer be an instance. Who has drawn on what was copied ends: both have what he made, and he
/// would move that on the originals.
void MO_cmd_go_over_to_copies(const Dag_node* group,
                              const std::unordered_map<const Dag_node*, Dag_node*>& copies);
