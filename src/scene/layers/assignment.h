// Nodes on layers. A node names its layer by number; groups are kept in step with what lies in them: either all of it
// is on the group's layer, or the group is on the default layer.
#pragma once
#include <map>
#include <span>
#include <vector>

struct Dag_node;
struct MO_Layer;

// ---- Assigning. All of it can be undone.

/// The node's own number alone.
void DAG_set_layer_id(Dag_node* node, int number);

/// The node with everything below it and all instances. Groups around it that are on another layer go to the default
/// layer; what else lies in them stays where it is. A folder stands for the default layer. False when there is no such
/// layer.
bool layer_assign_node(Dag_node* node, int number);
inline void DAG_assign_layer(Dag_node* node, int number) {
    layer_assign_node(node, number);
}
/// The node and its instances alone.
void layer_assign_instances(Dag_node* node, int number);
/// The same for all that lies below it too.
void layer_assign_branch(Dag_node* top, int number);
/// A node that was just made goes to the current layer.
void layer_assign_new_node(Dag_node* node);
/// The same for this node and all top-level nodes behind it, with what lies below.
void layer_assign_creation_layer_from(Dag_node* node);
/// Puts a group on the layer that all its children share, or on the default layer.
void layer_group_from_children(Dag_node* group);

/// By their own numbers, each instance for itself. None for the default layer: nobody keeps count of all that lies there.
std::vector<Dag_node*> layer_nodes_on(int number);
void layer_move_nodes_to_default(std::span<const int> layers);
bool layer_assign_all_to_default();
/// The node and what lies below it, but none of their instances.
bool layer_clear_subtree(Dag_node* node);

/// Layers by the number they had before.
struct LayerRemapping {
    std::vector<int> to;       ///< the new numbers; without one, nodes go to the default layer
    std::vector<bool> marked;  ///< nodes from these layers are marked
};
/// For the top-level nodes behind this one, which came with layers of their own.
void layer_remap_nodes_after(Dag_node* node, const LayerRemapping& remapping);
/// For the whole scene: old number to new number.
void layer_renumber_nodes(const std::map<int, int>& numbers);

/// Deletes what is on the layers. Instanced nodes stay, and so does what lies in groups on other layers.
void layer_delete_nodes_on_layers(std::span<const int> layers);

// ---- Asking

/// The node is on the layer or, for a folder, on a layer inside it.
bool layer_node_in_layer(const Dag_node* node, const MO_Layer* layer);
bool layer_is_unused(int number);
/// The node, or something below it, is on a layer that can be picked from. Picking looks only into such groups.
bool DAG_get_xflag_1000(const Dag_node* node);

// ---- Marks of pasted nodes

/// Marks everything below the top-level nodes behind this one.
void layer_mark_nodes_after(Dag_node* node);
void layer_clear_marks();

// ---- Set while nodes are given a new parent: drawing then leaves them alone.

void layer_set_reparenting(bool on);
bool layer_reparenting();
