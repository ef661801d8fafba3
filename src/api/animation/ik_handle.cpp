/*
 * Creates, reads and changes IK handles of three kinds, single, multi and spline, through
 * VoIKHandle, and leads from a handle's node back to the handle. The create methods check their
 * joints and hand the new record to bind(), which ties it to the wrapper. Many settings belong to
 * one kind, so their methods fetch the record through the of() that takes a kind and get null for
 * the others. Setters end in updated(), while getters answer with an invalid or default value when
 * the kind doesn't fit.
 */
#include "vorel/VoIKHandle.h"

#include <algorithm>
#include <cmath>

#include "animation/skeletons/solving.h"
#include "api/core/guards.h"
#include "api/core/messages/updates.h"
#include "events/events.h"
#include "scene/edits.h"
#include "scene/flags.h"
#include "scene/places/transform.h"
#include "vorel/VoCurveNode.h"
#include "vorel/VoIKHandleNode.h"
#include "vorel/VoJoint.h"

namespace {

IK_handle* of(const VoIKHandle* handle) {
    return recordOf<IK_handle>(handle);
}
/// Null for handles of other kinds.
IK_handle* of(const VoIKHandle* handle, IK_Kind kind) {
    IK_handle* record = of(handle);
    return record && record->kind == kind ? record : nullptr;
}

/// Null when it was deleted meanwhile.
Dag_node* nodeOf(const VoIKHandle* handle, Dag_node* IK_handle::*field) {
    // The field says which node is wanted: root, end effector or curve. Without a handle node is
    // null, and both branches below then give null.
    Dag_node* node = of(handle) ? of(handle)->*field : nullptr;
    return DAG_is_deleted(node) ? nullptr : node;
}

bool isGoal(VoIKHandleGoalType goal) {
    // Relies on the goal enumerators lying next to each other, with position first and both
    // together last.
    return goal >= kGoalPosition && goal <= kGoalPositionAndOrientation;
}
IK_Goal goalOf(VoIKHandleGoalType goal) {
    // Each part is wanted unless the goal is purely the other one, so kGoalPositionAndOrientation
    // sets both. Callers check isGoal first, as an unknown value would also set both.
    return {.position = goal != kGoalOrientation, .orientation = goal != kGoalPosition};
}

VoIKHandlePositionType positionTypeOf(bool isByLength) {
    return isByLength ? kPositionArcLength : kPositionParametric;
}

}  // namespace

VoIKHandle::VoIKHandle() = default;
VoIKHandle::~VoIKHandle() = default;

VoObjectType VoIKHandle::type() const {
    return kIKHandleType;
}
VoObject* VoIKHandle::copyWrapper() const {
    return VoFriend::constructIKHandle(of(this));
}
bool VoIKHandle::extractType(int& kind, void*& record, void*& parent) const {
    IK_handle* handle = of(this);
    // The outputs stay untouched when there is no handle, so callers must look at the result
    // first.
    if (!handle) return false;
    kind = DAG_IK_HANDLE;
    record = handle;
    // The parent is the node that carries the handle, which is also the one that deleteObject
    // deletes.
    parent = handle->node;
    return true;
}

// ---- Life

VoStatusCode VoIKHandle::bind(IK_handle* handle) {
    // Takes the result of IK_handle_create as it comes: null means that no handle was made and
    // gives kFailure, with the wrapper left as it was.
    return handle && setData(handle) ? updated() : kFailure;
}

VoStatusCode VoIKHandle::createSingle(VoJoint* root, VoJoint* end) {
    auto *first = recordOf<Dag_node>(root), *last = recordOf<Dag_node>(end);
    if (!first || !last) return kInvalidArgument;
    return bind(IK_handle_create(first, last, IK_SINGLE));
}

VoStatusCode VoIKHandle::createMulti(VoJoint* root, VoJoint* end, VoIKHandleGoalType goal) {
    auto *first = recordOf<Dag_node>(root), *last = recordOf<Dag_node>(end);
    if (!first || !last) return fail(27000, kInvalidArgument);
    if (!isGoal(goal)) return fail(27001, kInvalidArgument);
    return bind(IK_handle_create(first, last, IK_MULTI, goalOf(goal)));
}

VoStatusCode VoIKHandle::createSpline(VoJoint* root, VoJoint* end, VoCurveNode* curve) {
    auto *first = recordOf<Dag_node>(root), *last = recordOf<Dag_node>(end);
    auto* along = recordOf<Dag_node>(curve);
    if (!first || !last || !along) return kInvalidArgument;
    // The empty braces pass a default goal, since goals are chosen only for multi handles; the
    // curve comes after them.
    return bind(IK_handle_create(first, last, IK_SPLINE, {}, along));
}

VoStatusCode VoIKHandle::createSpline(VoJoint* root, VoJoint* end, VoCurveNode* curve,
                                      VoIKHandle*& rootHandle) {
    auto *first = recordOf<Dag_node>(root), *along = recordOf<Dag_node>(curve);
    if (!first || !along || !recordOf<Dag_node>(end)) return fail(27002, kInvalidArgument);
    // The caller must pass a null pointer, because it is overwritten with a new wrapper below.
    if (rootHandle) return fail(27003, kInvalidArgument);
    // Any status other than zero ends it here. The handle for the whole chain has to exist first,
    // so a failure makes no handle for the root joint alone.
    if (const VoStatusCode status = createSpline(root, end, curve)) return status;
    rootHandle = VoFriend::constructIKHandle(IK_one_joint_handle_new(first, along));
    return updated();
}

VoStatusCode VoIKHandle::deleteObject() {
    if (!of(this)) return kFailure;
    // The handle is deleted by way of its node, not through the record.
    DAG_delete_node(of(this)->node);
    return kSuccess;
}

// ---- Its nodes

VoIKHandleNode* VoIKHandle::handleNode() const {
    return of(this) ? VoFriend::constructIKHandleNode(of(this)->node) : nullptr;
}
VoJoint* VoIKHandle::root() const {
    return VoFriend::constructJoint(nodeOf(this, &IK_handle::root));
}
VoJoint* VoIKHandle::endEffector() const {
    return VoFriend::constructJoint(nodeOf(this, &IK_handle::end_effector));
}
VoDagNode* VoIKHandle::rootNode() const {
    return VoFriend::constructDagNode(nodeOf(this, &IK_handle::root));
}
VoDagNode* VoIKHandle::endEffectorNode() const {
    return VoFriend::constructDagNode(nodeOf(this, &IK_handle::end_effector));
}
VoCurveNode* VoIKHandle::curveNode() const {
    return VoFriend::constructCurveNode(nodeOf(this, &IK_handle::curve));
}

// ---- All kinds

VoIKHandleSolverType VoIKHandle::solverType() const {
    if (of(this, IK_MULTI)) return kSolverMultiChain;
    // Single chain is also the answer for a wrapper without a handle, so this can't be used to
    // test for one.
    return of(this, IK_SPLINE) ? kSolverSpline : kSolverSingleChain;
}
bool VoIKHandle::on() const {
    return of(this) && !of(this)->isDisabled;
}
VoStatusCode VoIKHandle::setOn(bool on) {
    if (!of(this)) return kInvalidWrapper;
    IK_handle_set_disabled(of(this), !on);
    return updated();
}

// ---- Chains that are solved together

VoIKHandleGoalType VoIKHandle::goalType() const {
    const IK_handle* handle = of(this, IK_MULTI);
    // Handles of other kinds count as going for position. For a multi handle the orientation flag
    // is read first, then the position flag tells both from orientation alone.
    if (!handle || !handle->wantsOrientation) return kGoalPosition;
    return handle->wantsPosition ? kGoalPositionAndOrientation : kGoalOrientation;
}
VoStatusCode VoIKHandle::setGoalType(VoIKHandleGoalType goal) {
    if (!of(this)) return kInvalidWrapper;
    // A single handle has no choice of goal, so it is refused before the goal itself is looked at.
    if (of(this, IK_SINGLE)) return fail(27006);
    if (!isGoal(goal)) return kInvalidArgument;
    return IK_handle_set_goal_type(of(this), goalOf(goal)) ? updated() : fail(27007);
}

double VoIKHandle::weight() const {
    const IK_handle* handle = of(this, IK_MULTI);
    // -1 says that there is no weight to read, either for lack of a handle or because the handle
    // isn't a multi one.
    return handle ? handle->weight : -1;
}
VoStatusCode VoIKHandle::setWeight(double weight) {
    if (!of(this)) return kInvalidWrapper;
    if (!of(this, IK_MULTI)) return kFailure;
    if (!std::isfinite(weight)) return kInvalidArgument;
    change(of(this), &IK_handle::weight, weight);
    return updated();
}

// ---- Chains for themselves

VoIKHandleRotationOrder VoIKHandle::rotationOrder() const {
    const IK_handle* handle = of(this, IK_SINGLE);
    // The record counts orders one lower than the enumeration: a stored 2 is given out as the
    // enumerator of value 3, and setRotationOrder takes the 1 off again.
    return handle ? static_cast<VoIKHandleRotationOrder>(handle->rotateOrder + 1) : kRotationOrderInvalid;
}
VoStatusCode VoIKHandle::setRotationOrder(VoIKHandleRotationOrder order) {
    if (!of(this, IK_SINGLE)) return fail(27008);
    if (order < kRotationOrderX || order > kRotationOrderZ) return fail(27009);
    IK_handle_set_rotation_order(of(this), order - 1);
    return updated();
}

VoStatusCode VoIKHandle::restRotation(double rotation[3]) const {
    if (!of(this)) return fail(27004, kInvalidWrapper);
    if (!rotation) return kInvalidArgument;
    if (!of(this, IK_SINGLE)) return fail(27005, kInvalidWrapper);
    std::copy_n(of(this)->restRotation, 3, rotation);
    return kSuccess;
}
VoStatusCode VoIKHandle::setRestRotation(const double rotation[3]) {
    if (!of(this)) return fail(27010, kInvalidWrapper);
    if (!rotation) return kInvalidArgument;
    if (!of(this, IK_SINGLE)) return fail(27011, kInvalidWrapper);
    // The sum is finite only if all three values are, so a single test keeps NaN and infinities
    // out of the record.
    if (!std::isfinite(rotation[0] + rotation[1] + rotation[2])) return kInvalidArgument;
    // The argument is a pointer despite its [3], so the values are copied into a real array of the
    // field's shape.
    double degrees[3];
    std::copy_n(rotation, 3, degrees);
    change(of(this), &IK_handle::restRotation, degrees);
    return updated();
}
VoStatusCode VoIKHandle::assumeRestRotation() {
    const IK_handle* handle = of(this);
    if (!handle) return fail(27012, kInvalidWrapper);
    if (handle->kind != IK_SINGLE) return fail(27013, kInvalidWrapper);
    if (!handle->node) return fail(27014, kInvalidWrapper);
    DagTransform transform = DAG_transform_get(handle->node);
    // The comparison is exact. A node that already has the rest rotation is left alone, with no
    // message and no update.
    if (std::ranges::equal(transform.rotation, handle->restRotation)) return kSuccess;
    // Only the rotation is replaced; the rest of the transform goes back as it was read.
    std::ranges::copy(handle->restRotation, transform.rotation);
    DAG_transform_set(handle->node, transform);
    // Sent after the transform is set, so that whoever listens finds the new rotation.
    MSG_send_dag_modified(handle->node);
    return updated();
}

bool VoIKHandle::worldOrientation() const {
    return of(this, IK_SINGLE) && of(this)->isWorldOriented;
}
VoStatusCode VoIKHandle::setWorldOrientation(bool on) {
    if (!of(this, IK_SINGLE)) return kFailure;
    change(of(this), &IK_handle::isWorldOriented, on);
    return updated();
}

// ---- Chains on curves

VoIKHandlePositionType VoIKHandle::positionType() const {
    const IK_handle* handle = of(this, IK_SPLINE);
    return handle ? positionTypeOf(handle->isPlacedByLength) : kPositionInvalid;
}
VoStatusCode VoIKHandle::setPositionType(VoIKHandlePositionType type) {
    if (!of(this, IK_SPLINE)) return fail(27015);
    if (type != kPositionParametric && type != kPositionArcLength) return fail(27016);
    change(of(this), &IK_handle::isPlacedByLength, type == kPositionArcLength);
    return updated();
}

VoIKHandleTwistType VoIKHandle::twistType() const {
    const IK_handle* handle = of(this, IK_SPLINE);
    // The cast works only as long as IK_Spread and VoIKHandleTwistType give the same numbers to
    // the same twists; setTwistType relies on this in the other direction.
    return handle ? static_cast<VoIKHandleTwistType>(handle->spread) : kTwistInvalid;
}
VoStatusCode VoIKHandle::setTwistType(VoIKHandleTwistType type) {
    if (!of(this, IK_SPLINE)) return fail(27017);
    if (type < kTwistLinear || type > kTwistLevelEnds) return fail(27018);
    change(of(this), &IK_handle::spread, static_cast<IK_Spread>(type));
    return updated();
}

VoIKHandlePositionType VoIKHandle::splineChainPosition(double* value) const {
    // A null value is treated like a handle without a position: the result is kPositionInvalid and
    // nothing is written.
    const auto place = value ? IK_spline_chain_position(of(this)) : std::nullopt;
    if (!place) return kPositionInvalid;
    *value = place->percent;
    return positionTypeOf(place->isByLength);
}
VoIKHandleTwistType VoIKHandle::splineChainTwist(double* value) const {
    const auto twist = value ? IK_spline_chain_twist(of(this)) : std::nullopt;
    if (!twist) return kTwistInvalid;
    *value = *twist;
    // The handle for one joint doesn't answer with its own twist type; the type is taken from its
    // sibling, which stands for the whole chain.
    const IK_handle* whole = IK_is_one_joint(of(this)) ? IK_spline_sibling(of(this)) : of(this);
    return static_cast<VoIKHandleTwistType>(whole->spread);
}
double VoIKHandle::splineChainRoll() const {
    // A roll of 0 is also what callers get when there is no roll to tell.
    return IK_spline_chain_roll(of(this)).value_or(0);
}
bool VoIKHandle::oneJointHandle() const {
    return IK_is_one_joint(of(this));
}
bool VoIKHandle::touchRootHandle() const {
    // True for the handle of the whole chain when its sibling is a one joint handle, such as the
    // pair that createSpline makes with rootHandle. For the one joint handle itself it is false.
    return of(this) && !IK_is_one_joint(of(this)) && IK_is_one_joint(IK_spline_sibling(of(this)));
}

// ---- The node

VoIKHandleNode::VoIKHandleNode() = default;
VoIKHandleNode::~VoIKHandleNode() = default;

VoObjectType VoIKHandleNode::type() const {
    return kIKHandleNodeType;
}
VoObject* VoIKHandleNode::copyWrapper() const {
    return VoFriend::constructIKHandleNode(dagNode());
}
VoIKHandle* VoIKHandleNode::IKHandle() const {
    return VoFriend::constructIKHandle(DAG_get_ik_handle(dagNode()));
}
VoIKHandle* VoIKHandleNode::IKHandle(VoTM& tm) const {
    VoIKHandle* handle = IKHandle();
    // The caller's matrix serves as both input and output, and it changes only if the node has a
    // handle.
    if (handle) affectedTransformationMatrix(tm, tm);
    return handle;
}
