/*
 * Decides where on a joint chain a handle may sit, makes handles there, and tells which handles or
 * constraints already hold a node. IK_handle_create first settles the root, through defaultRoot
 * when none is given, then lets canHave test the chain, and changes the scene only after these
 * tests have passed. The tests take instances of a node for the node itself, so a chain is also
 * found through another instance. IK_constrained_node, which serves constraints, can alter a
 * handle as well as answer.
 */
#include "animation/skeletons/chains.h"

#include <algorithm>

#include "animation/clusters/clusters.h"
#include "animation/constraints/constraints.h"
#include "animation/skeletons/joints.h"
#include "animation/skeletons/poses.h"
#include "animation/skeletons/skeletons.h"
#include "animation/skeletons/solving.h"
#include "commands/history.h"
#include "construction/dependence.h"
#include "construction/node_history.h"
#include "events/events.h"
#include "nurbs/records.h"
#include "scene/flags.h"
#include "scene/node.h"
#include "scene/shapes/geometry.h"
#include "system/user_messages.h"

namespace {

// Bits of AN_Joint::moves: the low three let the joint turn, the next three let it shift.
constexpr uint32_t kRotations = 0x7, kTranslations = 0x38;
constexpr uint32_t kAlone = IK_SINGLE | IK_SPLINE;

bool canShift(const Dag_node* node) {
    const AN_Joint* joint = AN_get_joint(node);
    return joint && (joint->moves & kTranslations);
}

// Instances share what hangs below them, so an equal, non-null `down` makes two nodes one. Two
// different nodes with nothing below them stay different.
bool isSame(const Dag_node* a, const Dag_node* b) {
    return a == b || (a && b && a->down && a->down == b->down);
}
// Climbs from `node` until it meets `above` or an instance of it. A null on either side gives
// false.
bool isAtOrAbove(const Dag_node* above, const Dag_node* node) {
    while (node && !isSame(node, above)) node = DAG_get_parent(node);
    return node;
}

template <class IsMeant>
bool anyInstance(const Dag_node* node, IsMeant isMeant) {
    const Dag_node* each = DAG_get_first_instance(const_cast<Dag_node*>(node));
    while (each && !isMeant(each)) each = DAG_get_next_instance(each);
    return each;
}
bool isUsed(const Dag_node* node, uint32_t kinds, uint32_t roles) {
    return anyInstance(node, [=](const Dag_node* each) { return IK_item_find_handle(each, kinds, roles); });
}

bool canFollow(Dag_node* root, Dag_node* curve) {
    const zq_spline* spline = DAG_get_type(curve) == DAG_CURVE || DAG_get_type(curve) == DAG_CURVE_2
                                  ? DAG_get_zq_spline(curve)
                                  : nullptr;
    return spline && spline->spans > 0 && !mo_history_exists(curve) && !isAtOrAbove(root, curve);
}

bool canBeRoot(Dag_node* joint, IK_Kind kind) {
    return !CN_node_is_turned(joint) && (kind != IK_SINGLE || IK_joint_is_ball(joint)) &&
           (IK_item_root_handle(joint) || !DU_has_type17_curve_below(joint));  // or it moves already
}

/// The topmost joint that others leave free.
Dag_node* defaultRoot(const std::vector<Dag_node*>& chain, IK_Kind kind) {
    if (kind == IK_SPLINE) return nullptr;
    // Walks up from the end while the joints are free, so `first` becomes the index of the topmost
    // free one, or stays at chain.size() when even the end is in use.
    size_t first = chain.size();
    while (first > 0 && !IK_item_find_handle(chain[first - 1], IK_ANY, IK_HITEM_BOTH) &&
           !(kind == IK_SINGLE && canShift(chain[first - 1])))
        --first;
    // The joint above the free ones can be shared in some cases. With A, B, C, D and a handle that
    // ends at B, the walk stops with `first` at 2; if that handle is of the same kind, the new
    // chain begins at B, index 1, otherwise at C. Where a chain only begins at the stop and
    // branches off, `first` moves down past the joints that lead to its end, unless both are
    // multi-chain handles.
    if (first > 0) {
        const Dag_node* stop = chain[first - 1];
        const IK_handle* ending = IK_item_ee_handle(stop);
        const IK_handle* other = ending ? ending : IK_item_root_handle(stop);
        const bool canShare = other && other->kind == kind;
        if (!other || (canShare && (ending || kind == IK_MULTI)))
            --first;
        else if (!ending)
            while (first < chain.size() && isAtOrAbove(chain[first], other->end_effector)) ++first;
    }
    const auto root = std::find_if(chain.begin() + static_cast<std::ptrdiff_t>(first), chain.end(),
                                   [=](Dag_node* joint) { return canBeRoot(joint, kind); });
    return root == chain.end() ? nullptr : *root;
}

/// Handles that solve their chains alone want all joints behind the root for themselves.
bool isFree(const std::vector<Dag_node*>& chain, IK_Kind kind) {
    // Multi-chain handles are solved together, so only the other two kinds stand in their way. The
    // chain must not be empty, as the range begins behind its first joint.
    const uint32_t others = kind == IK_MULTI ? kAlone : IK_ANY;
    return std::all_of(chain.begin() + 1, chain.end(), [=](const Dag_node* joint) {
        return !isUsed(joint, others, IK_HITEM_BOTH) && !(kind == IK_SINGLE && canShift(joint));
    });
}

bool isHeldBetween(const Dag_node* root, const Dag_node* end) {
    for (; end && !isSame(end, root); end = DAG_get_parent(end))
        if (!CN_node_constraints(end).empty()) return true;
    return false;
}

bool canHave(Dag_node* root, Dag_node* end, IK_Kind kind, bool takesOver) {
    const std::vector<Dag_node*> chain = AN_joint_chain(root, end);
    if (chain.empty() || !AN_get_joint(root) || !canBeRoot(root, kind)) return false;
    // Chains may meet end to end, but a spline chain only with a spline chain, while single and
    // multi ones may touch each other.
    const uint32_t conflicting = kind == IK_SPLINE ? IK_SINGLE | IK_MULTI : IK_SPLINE;
    if (IK_item_root_handle(end, conflicting) || IK_item_ee_handle(root, conflicting)) return false;
    if (kind == IK_SINGLE && canShift(end)) return false;
    if (isUsed(root, kind == IK_MULTI ? kAlone : IK_ANY, IK_HITEM_ROOT)) return false;
    if (!takesOver && isUsed(end, IK_ANY, IK_HITEM_EE)) return false;
    if (!isFree(chain, kind) || isHeldBetween(root, end)) return false;
    // With no own roles asked for, this finds chains that pass from above the root to below it.
    // One that merely ends at the root is no hindrance here.
    return !anyInstance(root, [=](const Dag_node* each) {
        return !IK_handles_through(each, kind == IK_MULTI ? kAlone : IK_ANY, 0).empty();
    });
}

IK_handle* refuse() {
    api_error_printf("Failed to create a ik_handle\n");
    return nullptr;
}

}  // namespace

IK_handle* IK_handle_create(Dag_node* root, Dag_node* end, IK_Kind kind, IK_Goal goal, Dag_node* curve) {
    if (!AN_get_joint(end) || root == end) return refuse();
    if (kind == IK_MULTI && !goal.position && !goal.orientation) return refuse();
    if (!root) root = defaultRoot(AN_joint_chain(nullptr, end), kind);
    if (!root || (kind == IK_SPLINE && !canFollow(root, curve))) return refuse();
    IK_handle* const before = IK_item_ee_handle(end);
    const bool takesOver = before && kind == IK_SPLINE && IK_is_one_joint(before);
    if (!canHave(root, end, kind, takesOver)) return refuse();

    const qxHearthBase::RecordsStay stay;
    if (takesOver) {
        IK_put_chain(before, root, curve);
        return before;
    }
    IK_handle* handle = IK_handle_new(root, end, kind, kind == IK_SPLINE ? curve : nullptr);
    if (kind == IK_SPLINE) handle->spread = IK_Spread::Even;
    if (kind == IK_MULTI) {
        handle->wantsPosition = goal.position;
        handle->wantsOrientation = goal.orientation;
    }
    if (kind == IK_SINGLE) {
        AN_Joint open = *AN_get_joint(root);
        AN_joint_set_rotation_limits_about_rest(&open);
        AN_set_joint(root, open);
        IK_handle_fit_rest_rotation(handle);
    }
    IK_handle_place(handle);
    MSG_send_dag_modified(handle->node);
    handle->isTouched = false;
    if (kind != IK_SPLINE) handle->solver->settle();                      // the chain stays as it is
    return DAG_get_ik_handle(handle->node) == handle ? handle : nullptr;  // a handler may have deleted it
}

IK_handle* IK_one_joint_handle_new(Dag_node* joint, Dag_node* curve) {
    const std::vector<IK_handle*> handles = IK_handles_at(joint);
    const DagType type = DAG_get_type(curve);
    if (handles.size() != 1 || (type != DAG_CURVE && type != DAG_CURVE_2)) return nullptr;
    if (handles[0]->kind != IK_SPLINE || handles[0]->root != joint || IK_is_one_joint(handles[0]))
        return nullptr;
    AN_Joint shifting = *AN_get_joint(joint);
    // Moves of 0x7 become 0x3F: the root now turns and shifts. Deleting this handle clears the
    // 0x38 part again.
    shifting.moves |= kTranslations;
    AN_set_joint(joint, shifting);
    IK_handle* handle = IK_handle_new(joint, joint, IK_SPLINE, curve);
    handle->spread = IK_Spread::Even;
    return handle;
}

bool IK_handle_set_root(IK_handle* handle, Dag_node* root) {
    if (!handle || !AN_get_joint(root) || !AN_get_joint(handle->root)) return false;
    if (root == handle->root || root == handle->end_effector) return false;
    // The new root has to lie between the old one and the end: of A, B, C, D these are B and C.
    // The chain never grows, so it meets no joints that the handle didn't have.
    if (!isAtOrAbove(root, handle->end_effector) || !isAtOrAbove(handle->root, root)) return false;
    if (handle->kind == IK_SINGLE && (!IK_joint_is_ball(root) || CN_node_is_turned(root))) return false;
    IK_put_chain(handle, root, handle->curve);
    return true;
}

bool IK_joint_is_ball(const Dag_node* node) {
    const AN_Joint* joint = AN_get_joint(node);
    // All three turning bits and no shifting bit: 0x7 passes, 0x3 and 0xF don't.
    return joint && (joint->moves & (kRotations | kTranslations)) == kRotations;
}

std::vector<IK_handle*> IK_handles_through(const Dag_node* node, uint32_t kinds, uint32_t ownRoles) {
    std::vector<IK_handle*> found =
        ownRoles ? IK_handles_at(node, ownRoles, kinds) : std::vector<IK_handle*>();
    // A chain that passes through the node begins at some ancestor, so each ancestor is asked, in
    // all its instances, for the handles that begin there. Those whose end lies truly below the
    // node are kept.
    for (const Dag_node* above = DAG_get_parent(node); above; above = DAG_get_parent(above))
        anyInstance(above, [&](const Dag_node* each) {
            for (IK_handle* handle : IK_handles_at(each, IK_HITEM_ROOT, kinds))
                if (!isSame(node, handle->end_effector) && isAtOrAbove(node, handle->end_effector))
                    found.push_back(handle);
            return false;
        });
    return found;
}

bool IK_joints_match(const Dag_node* a, const Dag_node* b) {
    if (!a || !b || a == b || DAG_get_ik_handle(a) || DAG_get_ik_handle(b)) return false;
    if (!AN_get_joint(a) != !AN_get_joint(b)) return false;
    const IK_handle *ofA = IK_item_ee_handle(a), *ofB = IK_item_ee_handle(b);
    if (!ofA || !ofB) return !ofA && !ofB;
    return ofA->kind == ofB->kind && IK_is_one_joint(ofA) == IK_is_one_joint(ofB);
}

bool IK_node_is_driven(const Dag_node* node) {
    const auto isHeld = [](const Dag_node* each) {
        // A handle counts in either role and at any height, since whatever moves an ancestor moves
        // the node too.
        while (each && CN_node_constraints(each).empty() && IK_handles_at(each).empty())
            each = DAG_get_parent(each);
        return each != nullptr;
    };
    return isHeld(node) || std::ranges::any_of(CL_clusters_over(node), [&](const Cl_Cluster* cluster) {
               return isHeld(cluster->node);
           });
}

Dag_node* IK_constrained_node(Dag_node* source, bool isPoint) {
    // A node that isn't a joint may still lie between joints, where a handle's solve moves it.
    if (!AN_get_joint(source)) return IK_handles_through(source).empty() ? source : nullptr;
    if (const IK_handle* alone = IK_item_one_joint_handle(source)) return alone->node;
    const bool isRoot = IK_item_root_handle(source);
    if (!AN_nearest_joint_above(source)) {
        if (isPoint) return canShift(source) ? nullptr : source;
        return isRoot ? nullptr : source;
    }
    if (IK_handle* ending = IK_item_ee_handle(source)) {
        // More than a query: to hold the direction at the end of a multi-chain handle, the
        // handle's orientation goal is switched on first.
        if (!isPoint && ending->kind == IK_MULTI) IK_handle_set_orientation_goal(ending, true);
        return ending->node;
    }
    // Below another joint, a joint where no chain ends can be held only in direction, and only
    // when no chain begins at it or passes through it.
    const bool isFree = !isRoot && !isPoint && IK_handles_through(source).empty();
    return isFree ? source : nullptr;
}
