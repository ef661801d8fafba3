/*
 * Makes, reads and changes point, orientation and aim constraints through wrapper objects. A
 * wrapper finds its MO_constraint_s through of(), and the setters report a missing record as
 * kInvalidWrapper. The create methods of the three kinds all end in makeAConstraint, which checks
 * the nodes, makes the record, binds it to the wrapper and then sets the axes. Setters write
 * through change() or a CN_ function and finish with updated(). The goal getters share goal(),
 * which applies the constraint before it reads the result.
 */
#include <algorithm>
#include <cmath>

#include "animation/constraints/constraints.h"
#include "animation/constraints/goals.h"
#include "api/core/guards.h"
#include "api/core/messages/updates.h"
#include "scene/flags.h"
#include "scene/node.h"
#include "vorel/VoAimConstraint.h"
#include "vorel/VoDagNode.h"
#include "vorel/VoOrientationConstraint.h"
#include "vorel/VoPointConstraint.h"

namespace {

// Callers take null to mean that the wrapper has no record, and test for it before they read
// through the pointer.
MO_constraint_s* of(const VoConstraint* constraint) {
    return recordOf<MO_constraint_s>(constraint);
}

/// How many parameters tell a place on the node.
int parametersOf(const Dag_node* node) {
    // Zero means that a uv constraint can't use this node as its destination, and makeAConstraint
    // refuses it. One or two also decides whether the second uv value is read.
    switch (DAG_get_type(node)) {
        case DAG_CURVE:
        case DAG_CURVE_2:
            return 1;
        case DAG_SURFACE:
        case DAG_SURFACE_WITH_CURVES:
        case DAG_SURFACE_TRIMMED:
            return 2;
        default:
            return 0;
    }
}

/// What the constraint goes by, as its destination stands now.
VoStatusCode goal(const VoConstraint* wrapper, CN_Kind kind, double (MO_constraint_s::*field)[3],
                  double* values) {
    MO_constraint_s* constraint = of(wrapper);
    if (!constraint) return kInvalidWrapper;
    if (!values) return kInvalidArgument;
    if (constraint->kind != kind) return kFailure;
    // The apply has to come before the copy: the field holds what an earlier apply worked out, and
    // the destination may have moved since then.
    CN_constraint_apply(*constraint);
    std::copy_n(constraint->*field, 3, values);
    return kSuccess;
}

}  // namespace

VoConstraint::VoConstraint() = default;
VoConstraint::~VoConstraint() = default;

VoObjectType VoConstraint::type() const {
    return kConstraintType;
}

VoStatusCode VoConstraint::deleteObject() {
    MO_constraint_s* constraint = of(this);
    if (!constraint) return kInvalidWrapper;
    CN_constraint_delete(constraint);
    return updated();
}

bool VoConstraint::extractType(int& kind, void*& record, void*& parent) const {
    kind = ITEM_CONSTRAINT;
    // The kind is filled in even when there is no record. The return value, false for a null
    // record, tells the caller whether the outputs can be used.
    record = of(this);
    parent = nullptr;
    return record;
}

// ---- Making them

VoStatusCode VoConstraint::makeAConstraint(VoDagNode* source, VoDagNode* destination, int kind, int aim,
                                           int up) {
    // Here aim and up are the record's own axis numbers, one lower than VoAimConstraintAxis, or -1
    // from the kinds that have no axes.
    auto *from = recordOf<Dag_node>(source), *to = recordOf<Dag_node>(destination);
    if (!from || !to) return fail(13000, kInvalidArgument);
    if (from == to) return fail(13001, kInvalidArgument);
    MO_constraint_s* constraint = CN_make_constraint(static_cast<CN_Kind>(kind), from, to);
    // The wrapper has to be bound before the axes are set, because of(this) finds the new record
    // only after setData.
    if (!constraint || !setData(constraint)) return kFailure;
    CN_set_aim_axis(of(this), aim);
    CN_set_up_axis(of(this), up);
    return updated();
}

VoStatusCode VoConstraint::makeAConstraint(VoDagNode* source, VoDagNode* destination, int kind, int aim,
                                           int up, double* uv) {
    auto *from = recordOf<Dag_node>(source), *to = recordOf<Dag_node>(destination);
    if (!from || !to || !uv) return fail(13002, kInvalidArgument);
    if (from == to) return fail(13003, kInvalidArgument);
    const int parameters = parametersOf(to);
    if (!parameters) return fail(13004, kInvalidArgument);
    // A curve has one parameter, so uv[1] isn't read for it and 0 is stored: {0.25, 7} becomes
    // {0.25, 0} on a curve and stays {0.25, 7} on a surface.
    const double place[2] = {uv[0], parameters == 2 ? uv[1] : 0};
    // One test covers both values, since a sum with a NaN or an infinity in it is never finite;
    // opposite infinities add up to NaN. It stands before CN_make_constraint so that bad input
    // leaves no new constraint behind.
    if (!std::isfinite(place[0] + place[1])) return kInvalidArgument;
    MO_constraint_s* constraint = CN_make_constraint(static_cast<CN_Kind>(kind), from, to, parameters);
    if (!constraint || !setData(constraint)) return kFailure;
    CN_set_aim_axis(of(this), aim);
    CN_set_up_axis(of(this), up);
    change(of(this), &MO_constraint_s::uv, place);
    return updated();
}

// ---- All kinds

bool VoConstraint::on() const {
    return of(this) && of(this)->isOn;
}
VoStatusCode VoConstraint::setOn(bool on) {
    if (!of(this)) return kInvalidWrapper;
    change(of(this), &MO_constraint_s::isOn, on);
    return updated();
}

double VoConstraint::weight() const {
    // -1 stands for a wrapper without a record, since 0 is a weight that setWeight accepts.
    return of(this) ? of(this)->weight : -1;
}
VoStatusCode VoConstraint::setWeight(double weight) {
    if (!of(this)) return kInvalidWrapper;
    if (!std::isfinite(weight)) return kInvalidArgument;
    change(of(this), &MO_constraint_s::weight, weight);
    return updated();
}

bool VoConstraint::isUVConstraint() const {
    // For constraints made with uv this is the count from parametersOf, 1 or 2, so anything but
    // zero means that there is a place to read or set.
    return of(this) && of(this)->parameters;
}
VoStatusCode VoConstraint::uv(double uv[2]) const {
    if (!uv) return kInvalidArgument;
    if (!of(this)) return kInvalidWrapper;
    if (!isUVConstraint()) return kFailure;
    std::copy_n(of(this)->uv, 2, uv);
    return kSuccess;
}
VoStatusCode VoConstraint::setUV(double uv[2]) {
    if (!uv) return kInvalidArgument;
    if (!of(this)) return kInvalidWrapper;
    if (!isUVConstraint()) return kFailure;
    if (!std::isfinite(uv[0] + uv[1])) return kInvalidArgument;
    // Despite its [2] the argument is a pointer, so the values go into a real array with the shape
    // of the record's field.
    const double place[2] = {uv[0], uv[1]};
    change(of(this), &MO_constraint_s::uv, place);
    return updated();
}

VoDagNode* VoConstraint::sourceNode() const {
    return of(this) ? VoFriend::constructDagNode(of(this)->source) : nullptr;
}
VoDagNode* VoConstraint::destinationNode() const {
    Dag_node* node = of(this) ? of(this)->destination : nullptr;
    // The record can still point at a destination that was deleted; the caller gets null then
    // instead of a wrapper for it. Without a record node is null, and both branches lead to a null
    // node.
    return DAG_is_deleted(node) ? nullptr : VoFriend::constructDagNode(node);
}
VoConstraint* VoConstraint::next() const {
    return VoFriend::constructConstraint(CN_next(of(this)));
}

// ---- Point

VoPointConstraint::VoPointConstraint() = default;
VoPointConstraint::~VoPointConstraint() = default;

VoObjectType VoPointConstraint::type() const {
    return kPointConstraintType;
}
VoObject* VoPointConstraint::copyWrapper() const {
    return VoFriend::constructPointConstraint(of(this));
}
VoStatusCode VoPointConstraint::create(VoDagNode* source, VoDagNode* destination) {
    return makeAConstraint(source, destination, static_cast<int>(CN_Kind::Point), -1, -1);
}
VoStatusCode VoPointConstraint::create(VoDagNode* source, VoDagNode* destination, double* uv) {
    if (!uv) return kInvalidArgument;
    return makeAConstraint(source, destination, static_cast<int>(CN_Kind::Point), -1, -1, uv);
}
VoStatusCode VoPointConstraint::point(double point[3]) const {
    return goal(this, CN_Kind::Point, &MO_constraint_s::place, point);
}

// ---- Orientation

VoOrientationConstraint::VoOrientationConstraint() = default;
VoOrientationConstraint::~VoOrientationConstraint() = default;

VoObjectType VoOrientationConstraint::type() const {
    return kOrientationConstraintType;
}
VoObject* VoOrientationConstraint::copyWrapper() const {
    return VoFriend::constructOrientationConstraint(of(this));
}
VoStatusCode VoOrientationConstraint::create(VoDagNode* source, VoDagNode* destination) {
    return makeAConstraint(source, destination, static_cast<int>(CN_Kind::Orientation), -1, -1);
}
VoStatusCode VoOrientationConstraint::create(VoDagNode* source, VoDagNode* destination, double* uv) {
    if (!uv) return kInvalidArgument;
    return makeAConstraint(source, destination, static_cast<int>(CN_Kind::Orientation), -1, -1, uv);
}
VoStatusCode VoOrientationConstraint::goalX(double axis[3]) const {
    // The three axis getters differ only in the field they name. Each call applies the constraint
    // anew, so axes read one after another belong together only while the destination stays as it
    // is.
    return goal(this, CN_Kind::Orientation, &MO_constraint_s::x, axis);
}
VoStatusCode VoOrientationConstraint::goalY(double axis[3]) const {
    return goal(this, CN_Kind::Orientation, &MO_constraint_s::y, axis);
}
VoStatusCode VoOrientationConstraint::goalZ(double axis[3]) const {
    return goal(this, CN_Kind::Orientation, &MO_constraint_s::z, axis);
}

// ---- Aim

namespace {

// Relies on the enumerators from X to Z following one another.
bool isAxis(VoAimConstraintAxis axis) {
    return axis >= kAimAxisX && axis <= kAimAxisZ;
}
VoAimConstraintAxis axisOf(const VoConstraint* wrapper, int32_t MO_constraint_s::*field) {
    const MO_constraint_s* constraint = of(wrapper);
    if (!constraint || constraint->kind != CN_Kind::Aim) return kAimAxisInvalid;
    // The record counts axes one lower than the enumeration, so a stored 2 is given out as the
    // enumerator of value 3. setAxis and create take the 1 off again.
    return static_cast<VoAimConstraintAxis>(constraint->*field + 1);
}
VoStatusCode setAxis(const VoConstraint* wrapper, VoAimConstraintAxis axis,
                     bool (*set)(MO_constraint_s*, int)) {
    if (!of(wrapper)) return kInvalidWrapper;
    if (!isAxis(axis)) return kInvalidArgument;
    // The function passed in is CN_set_aim_axis or CN_set_up_axis. When it turns the axis down,
    // the caller gets kFailure and updated() isn't called.
    return set(of(wrapper), axis - 1) ? updated() : kFailure;
}

}  // namespace

VoAimConstraint::VoAimConstraint() = default;
VoAimConstraint::~VoAimConstraint() = default;

VoObjectType VoAimConstraint::type() const {
    return kAimConstraintType;
}
VoObject* VoAimConstraint::copyWrapper() const {
    return VoFriend::constructAimConstraint(of(this));
}
VoStatusCode VoAimConstraint::create(VoDagNode* source, VoDagNode* destination, VoAimConstraintAxis aim,
                                     VoAimConstraintAxis up) {
    // The axes are checked here because makeAConstraint passes them on without a range test of its
    // own.
    if (!isAxis(aim) || !isAxis(up)) return kInvalidArgument;
    return makeAConstraint(source, destination, static_cast<int>(CN_Kind::Aim), aim - 1, up - 1);
}
VoStatusCode VoAimConstraint::create(VoDagNode* source, VoDagNode* destination, VoAimConstraintAxis aim,
                                     VoAimConstraintAxis up, double* uv) {
    if (!isAxis(aim) || !isAxis(up) || !uv) return kInvalidArgument;
    return makeAConstraint(source, destination, static_cast<int>(CN_Kind::Aim), aim - 1, up - 1, uv);
}
VoAimConstraintAxis VoAimConstraint::aimAxis() const {
    return axisOf(this, &MO_constraint_s::aimAxis);
}
VoAimConstraintAxis VoAimConstraint::upAxis() const {
    return axisOf(this, &MO_constraint_s::upAxis);
}
VoStatusCode VoAimConstraint::setAimAxis(VoAimConstraintAxis axis) {
    return setAxis(this, axis, CN_set_aim_axis);
}
VoStatusCode VoAimConstraint::setUpAxis(VoAimConstraintAxis axis) {
    return setAxis(this, axis, CN_set_up_axis);
}
VoStatusCode VoAimConstraint::at(double point[3]) const {
    // Point constraints are read from the same field, so the kind given to goal() keeps one from
    // being taken for the other.
    return goal(this, CN_Kind::Aim, &MO_constraint_s::place, point);
}
