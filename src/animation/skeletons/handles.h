// Handles of inverse kinematics: nodes whose place, and for some whose direction, a chain of joints reaches for.
#pragma once
#include <cstdint>
#include <memory>
#include <vector>

#include "animation/skeletons/ik/spline_chain.h"
#include "application/change.h"
#include "scene/leaf_nodes.h"

class Dependent;

enum IK_Kind : uint32_t {
    IK_SINGLE = 0x1,    ///< its chain is solved alone
    IK_MULTI = 0x2,     ///< solved with those that share joints with it
    IK_SPLINE = 0x100,  ///< its chain lies along a curve
    IK_ANY = IK_SINGLE | IK_MULTI | IK_SPLINE,
};

/// What a joint is for a handle.
enum IK_Role : uint32_t { IK_HITEM_EE = 1, IK_HITEM_ROOT = 2, IK_HITEM_BOTH = 3 };

struct IK_handle {
    Dag_node* node = nullptr;
    Dag_node* root = nullptr;
    Dag_node* end_effector = nullptr;  ///< the root again for handles of a single joint
    IK_Kind kind = IK_SINGLE;
    uint64_t age = 0;  ///< elder ones have smaller numbers

    bool wantsPosition = true;
    bool wantsOrientation = false;  ///< multi-chain handles only
    bool isDisabled = false;
    double weight = 1;  ///< beside the other handles of a multi-chain solve

    // The plane that a single chain bends in
    int32_t rotateOrder = 0;  ///< the axis whose angle is the twist
    double restRotation[3] = {0, 0, 0};
    bool isWorldOriented = false;  ///< the node's angles count in the world, not in the root's space

    // Spline handles. A second one, of the root alone, places the root on the curve.
    Dag_node* curve = nullptr;
    bool isPlacedByLength = false;
    IK_Spread spread = IK_Spread::None;
    bool sparesFirst = false;
    IK_StartFrame startFrame = IK_StartFrame::Off;
    int32_t normalAxis = 1, tangentAxis = 2;

    // Until the next solve
    bool isTouched = false;          ///< the node was moved
    bool placesRootFromPose = true;  ///< and not from its percentage

    std::shared_ptr<const TsingleChainData> reach;  ///< what the last solve found out
    std::shared_ptr<Dependent> solver;              ///< brings the chain after the node: solving.h
};

template <class Io>
void fields(Io& io, IK_handle& handle) {
    io("node", handle.node, ByHand);
    io("root", handle.root, ByHand);
    io("end_effector", handle.end_effector, ByHand);
    io("kind", handle.kind, ByHand);
    io("age", handle.age, ByHand);
    io("wantsPosition", handle.wantsPosition);
    io("wantsOrientation", handle.wantsOrientation);
    io("isDisabled", handle.isDisabled);
    io("weight", handle.weight, AtLeast(0));
    io("rotateOrder", handle.rotateOrder, Range(0, 2));
    io("restRotation", handle.restRotation);
    io("isWorldOriented", handle.isWorldOriented);
    io("curve", handle.curve, ByHand);
    io("isPlacedByLength", handle.isPlacedByLength);
    io("spread", handle.spread, Range(IK_Spread::None, IK_Spread::LevelAtBoth));
    io("sparesFirst", handle.sparesFirst);
    io("startFrame", handle.startFrame, Range(IK_StartFrame::Off, IK_StartFrame::Curvature));
    io("normalAxis", handle.normalAxis, Range(0, 2));
    io("tangentAxis", handle.tangentAxis, Range(0, 2));
    io("isTouched", handle.isTouched, NotStored);
    io("placesRootFromPose", handle.placesRootFromPose);
    io("reach", handle.reach, ByHand);
    io("solver", handle.solver, ByHand);
}
/// Sends "dag_modified" for the handle's node.
void announceChange(IK_handle* handle);

/// A handle with its node, at the top level of the scene. Undoable. Null without joints. Whether the chain may have one is for
/// the caller to know.
IK_handle* IK_handle_new(Dag_node* root, Dag_node* endEffector, IK_Kind kind, Dag_node* curve = nullptr);
/// For files: a handle that has its node, its joints and its curve. Elder ones come first. `isSettled` tells that its chain had followed.
void IK_register_handle(IK_handle* handle, bool isSettled);
/// Another chain and curve for it. Undoable.
void IK_put_chain(IK_handle* handle, Dag_node* root, Dag_node* curve);
/// The node is no joint any more: handles that began or ended there have no chain from now on. Undoable.
void IK_leave_joint(const Dag_node* joint);

// Deleting the node deletes the handle. A single chain's root is then no longer limited, as the handle wanted it. A spline handle
// takes that of its root along, and the root can't be shifted any more.

inline bool IK_is_one_joint(const IK_handle* handle) {
    return handle && handle->root && handle->root == handle->end_effector;
}

// ---- Those of the scene; deleted ones don't count

/// The handles that a joint has one of the roles for, the newest first.
std::vector<IK_handle*> IK_handles_at(const Dag_node* joint, uint32_t roles = IK_HITEM_BOTH,
                                      uint32_t kinds = IK_ANY);
/// The first of them, or the one behind `after`. Null when there is none.
IK_handle* IK_item_find_handle(const Dag_node* joint, uint32_t kinds, uint32_t roles,
                               const IK_handle* after = nullptr);
inline IK_handle* IK_item_ee_handle(const Dag_node* joint, uint32_t kinds = IK_ANY) {
    return IK_item_find_handle(joint, kinds, IK_HITEM_EE);
}
inline IK_handle* IK_item_root_handle(const Dag_node* joint, uint32_t kinds = IK_ANY) {
    return IK_item_find_handle(joint, kinds, IK_HITEM_ROOT);
}
IK_handle* IK_item_one_joint_handle(const Dag_node* joint);

/// The handles whose chains end at the node or below it.
std::vector<IK_handle*> IK_collect_branch_handles(Dag_node* node);
/// Those whose nodes stand at the top level, where all are made.
std::vector<IK_handle*> IK_collect_world_handles();
bool IK_world_has_handles();

// ---- Spline handles

/// The other one with the same root: of the root alone for a whole chain's, and the other way round.
IK_handle* IK_spline_sibling(const IK_handle* handle);
/// Whether b's chain begins where a's does, or where a chain ends that follows on a's.
bool IK_spline_on_chain(const IK_handle* a, const IK_handle* b);
/// Deletes handles; spline handles take along those that follow on their chains. Undoable.
void IK_spline_handles_delete(const std::vector<IK_handle*>& handles);
