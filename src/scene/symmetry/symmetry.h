// Symmetric modelling: a leaf on a symmetric layer lies in a pair of groups, "left_sym" and "right_sym". They are
// instances of each other, and the right one shows the leaf reflected in its layer's plane.
#pragma once
#include <vector>

struct Dag_node;
struct Dag_path;

/// Puts the leaf into a pair of its own and answers the right group; null for groups and for leaves with instances.
/// Without `make` takes it out again, deletes the pair and answers the leaf; null when it wasn't in one. Undoable.
Dag_node* DAG_instance_node_symmetry(Dag_node* leaf, bool make);
/// Makes a right group reflect what lies in it, wherever the pair has come to. Undoable.
void MO_symm_mirror_transform(Dag_node* rightGroup);

/// Without its pair, a leaf is shown reflected no more. What was built on the reflection goes on as if that were there, and has it
/// again with the next pair. The right group that the path leads through, while it is out of the scene; null for all other paths.
const Dag_node* MO_symm_resting(const Dag_node* leaf, const Dag_path* path);
void MO_symm_listen_for_leaves();

// ---- Files hold each leaf in the place of its pair

struct DAG_LiftedLeaf {
    Dag_node* leaf;
    Dag_node* left;
    Dag_node* right;
};
using DAG_LiftedLeaves = std::vector<DAG_LiftedLeaf>;

/// Takes the pairs below a node and its later siblings (below the whole scene for null) out of the graph. Those that aren't
/// whole stay, and those whose layer isn't symmetric: no retrieve would make them again. So do those whose reflection
/// somebody reads, and names in the file. Nothing else may be edited until they are back.
DAG_LiftedLeaves DAG_lift_symmetric_leaves(Dag_node* root);
void DAG_restore_symmetric_leaves(const DAG_LiftedLeaves& leaves);

/// Puts reflections that are out of the scene, but read, back for the time of a store, in pairs that are marked as hidden.
/// Nothing else may be edited meanwhile.
DAG_LiftedLeaves DAG_lay_resting_reflections();
void DAG_take_resting_reflections(const DAG_LiftedLeaves& leaves);
/// What was read of them rests again.
void DAG_settle_hidden_reflections(Dag_node* world);
