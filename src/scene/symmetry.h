// Symmetric modelling: a leaf on a symmetric layer lies in a pair of groups, "left_sym" and "right_sym". They are
// instances of each other, and the right one shows the leaf reflected in its layer's plane.
#pragma once
#include <vector>

struct Dag_node;

/// Puts the leaf into a pair of its own and answers the right group; null for groups and for leaves with instances.
/// Without `make` takes it out again, deletes the pair and answers the leaf; null when it wasn't in one. Neither can be
/// undone by itself: see the switches.
Dag_node* DAG_instance_node_symmetry(Dag_node* leaf, bool make);
/// Makes a right group reflect what lies in it, wherever the pair has come to. Without undo.
void MO_symm_mirror_transform(Dag_node* rightGroup);

// ---- Switches, undoable. Symmetry can be off several times over; it is on again after as many calls that allow it.

void DAG_allow_symmetry(bool value);
/// Gives everything below the node its reflection, or takes it away.
void DAG_allow_symmetry_node(Dag_node* node, bool value);
void DAG_allow_symmetry_at_leaf(Dag_node* leaf, bool value);
/// Whether nodes that come to a symmetric layer are reflected at once.
void DAG_allow_symmetry_layer_callback(bool value);

/// How the switches reach what keeps symmetry up. Filled in while the library is being loaded.
struct DAG_SymmetryUpkeep {
    void (*suspend)(bool suspended) = [](bool) {};
    void (*allowBelow)(Dag_node* node, bool value) = [](Dag_node*, bool) {};
    void (*allowLayerCallback)(bool value) = [](bool) {};
};
inline constinit DAG_SymmetryUpkeep DAG_symmetryUpkeep;

// ---- Files hold each leaf in the place of its pair

struct DAG_LiftedLeaf {
    Dag_node* leaf;
    Dag_node* left;
    Dag_node* right;
};
using DAG_LiftedLeaves = std::vector<DAG_LiftedLeaf>;

/// Takes the pairs below a node and its later siblings (below the whole scene for null) out of the graph, but for those
/// that aren't whole. Nothing else may be edited until they are back.
DAG_LiftedLeaves DAG_lift_symmetric_leaves(Dag_node* root);
void DAG_restore_symmetric_leaves(const DAG_LiftedLeaves& leaves);
