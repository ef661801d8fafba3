// Handles at work. In each update a chain follows its handle's node where that was moved, is animated or held by a constraint.
// Otherwise the node follows the chain, as far as nothing else moves it.
#pragma once
#include "animation/skeletons/chains.h"

/// Answers what it was. Chains that had to wait follow in the next update.
bool IK_set_enabled(bool enabled);

/// For a new handle: lets its chain follow. Also where its joints or its curve are others now. Chains that are settled stay as they
/// are until something moves.
void IK_follow(IK_handle* handle, bool isSettled = false);
void IK_listen_for_moves();
void IK_listen_for_copies();

/// What moves with a node, as far as the user's options have it: nodes that are constrained to it, the handles of a joint, and the
/// chain of a handle that was picked or is held.
std::vector<Dag_node*> IK_followers_of(const Dag_node* node);

// ---- Settings. Undoable.

/// False for handles that solve their chains alone: their goal is a place. What a handle wants last can't be taken from it.
bool IK_handle_set_goal_type(IK_handle* handle, IK_Goal goal);
/// The node takes the direction of the chain's end first.
void IK_handle_set_orientation_goal(IK_handle* handle, bool on);
/// Another axis of the node's angles for the twist, 0 to 2. The chain stays as it is.
void IK_handle_set_rotation_order(IK_handle* handle, int order);
/// A spline handle takes that of its root along: off with it, and on for it.
void IK_handle_set_disabled(IK_handle* handle, bool isDisabled);

// ---- The node

/// Moves it to the chain's end, and lets it turn with that, where neither animation nor a constraint sees to it.
void IK_handle_place(IK_handle* handle);
/// Takes the angles for the plane in which a single chain rests. They are where its node starts from.
void IK_handle_fit_rest_rotation(IK_handle* handle);

// ---- What a spline handle's chain does on the curve. None for other handles, and while the handle in question is off.

std::optional<double> IK_spline_chain_twist(const IK_handle* handle);  ///< degrees
std::optional<double> IK_spline_chain_roll(const IK_handle* handle);
struct IK_CurvePlace {
    double percent;
    bool isByLength;
};
std::optional<IK_CurvePlace> IK_spline_chain_position(const IK_handle* handle);
