// Changing the scene graph: making, naming, linking and deleting nodes. Every edit can be undone while an
// undo group is open; with none open it is made once, for good.
#pragma once
#include <cstdint>

struct Dag_node;

/// What an edit moves or deletes, seen from the node it is given.
enum class DagRange : uint8_t {
    Node = 1,       ///< the node alone
    Instances = 2,  ///< all instances of the node
    List = 3,       ///< from the node's first instance to the last of its siblings
};

// ---- Single nodes

/// An empty group that is linked nowhere, on the current layer. The name is made unique; null gives "node".
Dag_node* DAG_new_node(const char* name);

/// Characters other than letters, digits and '#' are replaced and the result is made unique: read the name
/// back to learn it. Null and empty names change nothing.
void DAG_set_name(Dag_node* node, const char* name);
/// Takes the name from the node and out of the name space, without undo.
void DAG_release_name(Dag_node* node);

/// Templates stay templates.
void DAG_set_type(Dag_node* node, uint32_t type);
bool DAG_get_templated(const Dag_node* node);
void DAG_set_templated(Dag_node* node, bool templated);

/// How finely a surface's patches are drawn, from 2 to 64 in both directions. 0 for nodes without patches.
int DAG_get_patch_precision(const Dag_node* node);
int DAG_ss_get_patch_precision(const struct Spline_surface* ss);
void DAG_set_patch_precision(Dag_node* node, int precision);

// ---- Deletion, with everything below. Texture placements below a deleted group move to the top level.

void DAG_delete_node(Dag_node* node);
void DAG_delete_ichain(Dag_node* node);
void DAG_delete_list(Dag_node* node);
/// Frees the contents at once and for good; the node stays as an empty group.
void DAG_delete_node_contents(Dag_node* node);

// ---- Links. Below appends at the end of the group, beside puts right behind the sibling. Nodes that are linked
// somewhere already leave that place. Nothing happens where a node would end up below itself, or below a leaf.

void DAG_insert_below(Dag_node* group, Dag_node* node);
void DAG_insert_below_ichain(Dag_node* group, Dag_node* node);
void DAG_insert_below_list(Dag_node* group, Dag_node* node);
void DAG_insert_beside(Dag_node* sibling, Dag_node* node);
void DAG_insert_beside_ichain(Dag_node* sibling, Dag_node* node);
void DAG_insert_beside_list(Dag_node* sibling, Dag_node* node);

/// Makes an empty, unlinked node the last instance of another: it shares what the other holds.
void DAG_insert_instance(Dag_node* original, Dag_node* node);

void DAG_prune_node(Dag_node* node);
void DAG_prune_ichain(Dag_node* node);
void DAG_prune_list(Dag_node* node);

/// Moves nodes to another place of the graph, in front of a group's children or, with `append`, behind them.
void DAG_group_general(Dag_node* group, Dag_node* node, bool keepWorldPosition, bool append);
void DAG_group_ichain_below(Dag_node* group, Dag_node* node, bool append);
void DAG_group_list_below(Dag_node* group, Dag_node* node, bool keepWorldPosition, bool append);
void DAG_group_node_beside(Dag_node* sibling, Dag_node* node, bool keepWorldPosition);
void DAG_group_ichain_beside(Dag_node* sibling, Dag_node* node);
void DAG_group_list_beside(Dag_node* sibling, Dag_node* node, bool keepWorldPosition);
/// Whether these moves are announced (all but DAG_group_list_below, which always is).
void DAG_set_group_messages(bool on);

/// Exchanges the places of two siblings, each with its instances; two instances of one node change places
/// alone. False for nodes that are no siblings. It can't be undone.
bool DAG_swap_nodes(Dag_node* a, Dag_node* b);
