// Skeletons: joints below joints, with plain groups between them or not.
#pragma once
#include <deque>
#include <vector>

struct Dag_node;

// Null when there is none.
Dag_node* AN_nearest_joint_above(const Dag_node* node);
/// The topmost joint at the node or above it.
Dag_node* AN_skeleton_root(Dag_node* node);
/// The first one that a way through groups that are no joints leads to.
Dag_node* AN_first_joint_below(Dag_node* group);
/// Joints at or below the node, or in the scene, that have no joint above them.
std::vector<Dag_node*> AN_skeleton_roots_below(Dag_node* node);

/// One joint with its neighbours in the skeleton: the next joints above, below and beside it.
struct AN_SkeletonJoint {
    Dag_node* dag_node;
    AN_SkeletonJoint* up = nullptr;
    AN_SkeletonJoint* down = nullptr;
    AN_SkeletonJoint* right = nullptr;
};
/// The joint and all below it, those above first. Joints keep their address. Below instances the first one counts alone. Empty
/// for nodes that are no joints.
std::deque<AN_SkeletonJoint> AN_skeleton_tree(Dag_node* joint);

/// The joints above `end`, from the root down; without a root from the topmost one. None when `end` isn't below the root.
std::vector<Dag_node*> AN_joint_chain(Dag_node* root, Dag_node* end);

// Undoable.
void AN_hide_skeletons_below(Dag_node* node);
void AN_show_skeletons_below(Dag_node* node);
