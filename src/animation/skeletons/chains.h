// Which chains of joints may have a handle, and who holds a joint already.
#pragma once
#include "animation/skeletons/handles.h"

/// What a handle's end is to reach.
struct IK_Goal {
    bool position = true;
    bool orientation = false;  ///< multi-chain handles only
};

/// A handle at its chain's end. Without a root the chain begins where others leave room. Null, and the user is told, for a
/// chain that can't have one: handles that solve their chains alone share no joint with others, and constraints leave no choice
/// to a handle. A spline handle takes over one that its end had as a single joint. Undoable.
IK_handle* IK_handle_create(Dag_node* root, Dag_node* endEffector, IK_Kind kind, IK_Goal goal = {},
                            Dag_node* curve = nullptr);
/// The companion of a spline handle: it shifts the root along the curve. Null for joints where no other handle begins. Undoable.
IK_handle* IK_one_joint_handle_new(Dag_node* joint, Dag_node* curve);
/// Shortens the chain: the new root lies below the old one. Undoable.
bool IK_handle_set_root(IK_handle* handle, Dag_node* root);

/// It turns about all three axes, and stays where it is.
bool IK_joint_is_ball(const Dag_node* node);
/// The handles whose chains lead from above the node to the node, or further. Those that have the node as root or end count by
/// these roles.
std::vector<IK_handle*> IK_handles_through(const Dag_node* node, uint32_t kinds = IK_ANY,
                                           uint32_t ownRoles = IK_HITEM_BOTH);
/// Two joints where handles of one kind end, both of a single joint or neither; or two that no handle ends at.
bool IK_joints_match(const Dag_node* a, const Dag_node* b);
/// A handle or a constraint moves the node, a group that it lies in, or the node of a cluster that moves it.
bool IK_node_is_driven(const Dag_node* node);

/// Where a constraint on a node belongs: joints follow their handles, and so the handle's node is what is held. Null when it would
/// work against a handle.
Dag_node* IK_constrained_node(Dag_node* source, bool isPoint);
