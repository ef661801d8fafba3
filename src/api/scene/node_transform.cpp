// VoDagNode: where the node stands.
#include <algorithm>
#include <cmath>

#include "animation/skeletons/handles.h"
#include "animation/skeletons/poses.h"
#include "api/core/guards.h"
#include "api/core/messages/updates.h"
#include "api/scene/placed_results.h"
#include "base/finite.h"
#include "commands/history.h"
#include "scene/leaf_nodes.h"
#include "scene/places/local_axes.h"
#include "scene/places/pivots.h"
#include "scene/places/placement.h"
#include "scene/places/transform.h"
#include "scene/places/world_matrices.h"
#include "system/user_messages.h"
#include "vorel/VoDagNode.h"
#include "vorel/VoTM.h"

using qxLinear::AffineMatrix;
using qxLinear::Vector;

namespace {

// Reads and changes where a node stands: its transform, pivots, matrices and local axes. The read
// and write helpers turn a missing record into kInvalidWrapper and receive the field, matrix
// source or setter as a pointer, so one helper serves several methods. Changes to translation,
// rotation and scale, copied transforms and moves along the local axes end in moved, which first
// ends the history that would put the node back and then updates. Pivot setters skip moved and
// call performUpdate themselves. A world position is turned into a translation first and then
// takes the same path as setTranslation.
template <class Triple>
VoStatusCode answer(const Triple& triple, double& x, double& y, double& z) {
    x = triple[0];
    y = triple[1];
    z = triple[2];
    return kSuccess;
}

using Part = double (DagTransform::*)[3];

// The member pointer selects one double[3] of the transform, and answer copies it out. Without a
// node the three outputs keep their old values.
VoStatusCode read(const Dag_node* node, Part part, double& x, double& y, double& z) {
    return node ? answer(DAG_transform_ptr(node)->*part, x, y, z) : kInvalidWrapper;
}

// Works on a copy of the whole transform and replaces one triple in it, so the other parts go back
// unchanged. A refusal by DAG_transform_set comes out as kInvalidArgument.
VoStatusCode write(Dag_node* node, Part part, const Vector& value) {
    if (!node) return kInvalidWrapper;
    DagTransform transform = DAG_transform_get(node);
    std::copy_n(value.data(), 3, transform.*part);
    return DAG_transform_set(node, transform) ? kSuccess : kInvalidArgument;
}

// Serves setters that take the node and the values themselves, where the overload above fills a
// field. One NaN or infinity rejects all three values before the node is touched.
VoStatusCode write(Dag_node* node, bool (*set)(Dag_node*, const double (&)[3], const AN_Joint*),
                   const double (&value)[3]) {
    if (!node) return kInvalidWrapper;
    if (!qx::areFinite(value)) return kInvalidArgument;
    set(node, value, nullptr);
    return kSuccess;
}

// The node is tested before the matrix, so kInvalidWrapper is the answer when both are missing.
VoStatusCode read(const Dag_node* node, AffineMatrix (*matrixOf)(const Dag_node*), double matrix[4][4]) {
    if (!node) return kInvalidWrapper;
    if (!matrix) return kInvalidArgument;
    matrixOf(node).get(matrix);
    return kSuccess;
}

// MO_global_affine takes a second argument and so does not fit the function pointer that read
// expects. This function and the inverse below bind that argument to true.
AffineMatrix globalMatrix(const Dag_node* node) {
    return MO_global_affine(node, true);
}
AffineMatrix inverseGlobalMatrix(const Dag_node* node) {
    return MO_inverse_global_affine(node, true);
}

}  // namespace

// ---- The transform

VoStatusCode VoDagNode::translation(double& x, double& y, double& z) const {
    return read(dagNode(), &DagTransform::translation, x, y, z);
}
VoStatusCode VoDagNode::rotation(double& x, double& y, double& z) const {
    return read(dagNode(), &DagTransform::rotation, x, y, z);
}
VoStatusCode VoDagNode::scale(double& x, double& y, double& z) const {
    return read(dagNode(), &DagTransform::scale, x, y, z);
}
// Hands out the stored negRotatePivot as it is, with no change of sign here. The pivot in world
// space comes from rotatePivot.
VoStatusCode VoDagNode::rotatePivotIn(double& x, double& y, double& z) const {
    return read(dagNode(), &DagTransform::negRotatePivot, x, y, z);
}
VoStatusCode VoDagNode::rotatePivotOut(double& x, double& y, double& z) const {
    return read(dagNode(), &DagTransform::rotatePivotPlusTranslation, x, y, z);
}
VoStatusCode VoDagNode::scalePivotIn(double& x, double& y, double& z) const {
    return read(dagNode(), &DagTransform::negScalePivot, x, y, z);
}
VoStatusCode VoDagNode::scalePivotOut(double& x, double& y, double& z) const {
    return read(dagNode(), &DagTransform::scalePivotPlusTranslation, x, y, z);
}

/// A command may do as it likes with its own, and what it has only changed stays where it is put.
void api::letStay(const Dag_node* node) {
    // Without this return, a command that places its own result through these setters would reach
    // the deletion below and could end itself.
    if (MO_cmd_current()) return;
    MO_cmd_delete_users(node, NodeUse::Made, [](const MO_Command& maker) {
        // A maker goes only if it neither modifies in place nor carries kEndsWhenResultIsTrimmed.
        // Either property alone is enough to keep it.
        return !MO_cmd_modifies_in_place(&maker) && !(maker.row.traits & kEndsWhenResultIsTrimmed);
    });
}

// The write is evaluated as the argument, so it is already done when this runs. A failed one
// passes straight through, with no history ended and no update made.
VoStatusCode VoDagNode::moved(VoStatusCode status) {
    if (status != kSuccess) return status;
    // History has to end before the update, or the update could run the maker again and undo the
    // placement.
    api::letStay(dagNode());
    updatePerform();
    return status;
}

// Joints move and turn as far as their limits let them.

VoStatusCode VoDagNode::setTranslation(double x, double y, double z) {
    return moved(write(dagNode(), AN_set_vector_fields, {x, y, z}));
}
VoStatusCode VoDagNode::setRotation(double x, double y, double z) {
    return moved(write(dagNode(), AN_set_rotation_fields, {x, y, z}));
}
VoStatusCode VoDagNode::setScale(double x, double y, double z) {
    // Flat things can't be measured, or scaled back.
    constexpr double kLeast = 1e-6;
    // Factors too close to zero are pushed out to 1e-6 and keep their sign: -1e-9 becomes -1e-6, 0
    // becomes 1e-6, and -0.5 stays. This happens before the write, so the stored scale can differ
    // from the one asked for.
    for (double* factor : {&x, &y, &z})
        if (std::abs(*factor) < kLeast) *factor = std::copysign(kLeast, *factor);
    return moved(write(dagNode(), &DagTransform::scale, {x, y, z}));
}

VoStatusCode VoDagNode::copyTransform(const VoDagNode* other) {
    Dag_node* node = dagNode();
    if (!node) return kInvalidWrapper;
    const auto* source = recordOf<Dag_node>(other);
    if (!source) return kInvalidArgument;
    // The copy yields no status to pass on, so moved gets kSuccess and is called for its follow-up
    // work alone.
    DAG_copy_transform(source, node);
    return moved(kSuccess);
}

// ---- Pivots

VoStatusCode VoDagNode::rotatePivot(double& x, double& y, double& z) const {
    // Asks for the pivot in world space, where rotatePivotIn and rotatePivotOut read fields of the
    // transform.
    const Dag_node* node = dagNode();
    return node ? answer(MO_get_world_rotate_pivot(node), x, y, z) : kInvalidWrapper;
}
VoStatusCode VoDagNode::scalePivot(double& x, double& y, double& z) const {
    const Dag_node* node = dagNode();
    return node ? answer(MO_get_world_scale_pivot(node), x, y, z) : kInvalidWrapper;
}

namespace {

/// It stands at the root of its chain.
bool holdsPivots(const Dag_node* node) {
    // Not a pure test: it prints a message when it answers true, so call it only when a pivot is
    // really about to be set.
    const IK_handle* handle = DAG_get_ik_handle(node);
    if (!handle || handle->kind != IK_SPLINE) return false;
    api_prompt_printf("The pivot of the spline handle cannot be moved.");
    return true;
}

}  // namespace

VoStatusCode VoDagNode::setRotatePivot(double x, double y, double z) {
    Dag_node* node = dagNode();
    if (!node) return kInvalidWrapper;
    // One test of the sum covers the three values, since a NaN or infinity in any of them leaves
    // the sum non-finite; even infinity minus infinity gives NaN.
    if (!std::isfinite(x + y + z)) return kInvalidArgument;
    // Comes after the argument checks so that the message appears only for a usable request. The
    // caller gets kSuccess although the pivot stays where it was.
    if (holdsPivots(node)) return kSuccess;
    pivot_set_position(node, Pivot::Rotate, {x, y, z});
    performUpdate(m_immediate, m_pending);
    return kSuccess;
}
VoStatusCode VoDagNode::setScalePivot(double x, double y, double z) {
    Dag_node* node = dagNode();
    if (!node) return kInvalidWrapper;
    if (!std::isfinite(x + y + z)) return kInvalidArgument;
    if (holdsPivots(node)) return kSuccess;
    pivot_set_position(node, Pivot::Scale, {x, y, z});
    performUpdate(m_immediate, m_pending);
    return kSuccess;
}

VoStatusCode VoDagNode::setWorldTranslation(double x, double y, double z) {
    const Dag_node* node = dagNode();
    if (!node) return kInvalidWrapper;
    // setTranslation takes values in the node's own terms, so the world point is converted first.
    // The finite check and the call to moved happen there.
    const Vector translation = DU_translation_to(node, {x, y, z});
    return setTranslation(translation[0], translation[1], translation[2]);
}

// ---- Matrices

VoStatusCode VoDagNode::localTransformationMatrix(double matrix[4][4]) const {
    return read(dagNode(), MO_local_affine, matrix);
}
VoStatusCode VoDagNode::globalTransformationMatrix(double matrix[4][4]) const {
    return read(dagNode(), globalMatrix, matrix);
}
VoStatusCode VoDagNode::inverseGlobalTransformationMatrix(double matrix[4][4]) const {
    return read(dagNode(), inverseGlobalMatrix, matrix);
}
VoStatusCode VoDagNode::affectedTransformationMatrix(const VoTM& parent, double matrix[4][4]) const {
    const Dag_node* node = dagNode();
    if (!node) return kInvalidWrapper;
    VoTM own;
    MO_local_affine(node).get(VoFriend::getMatrix(own));
    // The node's local matrix is the left factor and parent the right one. Matrix products do not
    // commute, so swapping them would give another placement.
    return (own * parent).getTM(matrix);
}

// getMatrix exposes the array inside the VoTM, so the overload for plain arrays fills it directly.
VoStatusCode VoDagNode::localTransformationMatrix(VoTM& matrix) const {
    return localTransformationMatrix(VoFriend::getMatrix(matrix));
}
VoStatusCode VoDagNode::globalTransformationMatrix(VoTM& matrix) const {
    return globalTransformationMatrix(VoFriend::getMatrix(matrix));
}
VoStatusCode VoDagNode::inverseGlobalTransformationMatrix(VoTM& matrix) const {
    return inverseGlobalTransformationMatrix(VoFriend::getMatrix(matrix));
}
VoStatusCode VoDagNode::affectedTransformationMatrix(const VoTM& parent, VoTM& matrix) const {
    return affectedTransformationMatrix(parent, VoFriend::getMatrix(matrix));
}

// ---- Local axes

VoStatusCode VoDagNode::localRotateBy(double x, double y, double z) {
    Dag_node* node = dagNode();
    if (!node) return kInvalidWrapper;
    // A refused rotation becomes kFailure, and moved then leaves the node's history as it is.
    return moved(mo_lcl_axes_rotate_by(node, {x, y, z}) ? kSuccess : kFailure);
}
VoStatusCode VoDagNode::localTranslateBy(double x, double y, double z) {
    Dag_node* node = dagNode();
    if (!node) return kInvalidWrapper;
    return moved(mo_lcl_axes_translate_by(node, {x, y, z}) ? kSuccess : kFailure);
}

VoStatusCode VoDagNode::localRotationAngles(double& x, double& y, double& z) const {
    const Dag_node* node = dagNode();
    if (!node) return kInvalidWrapper;
    const MO_LocalAxes* axes = mo_lcl_axes_get(node);
    // A node without a local axes record answers with a default Vector. Reading does not create
    // the record; setLocalRotationAngles does.
    return answer(axes ? Vector(axes->rotation) : Vector(), x, y, z);
}
VoStatusCode VoDagNode::setLocalRotationAngles(double x, double y, double z) {
    Dag_node* node = dagNode();
    if (!node) return kInvalidWrapper;
    if (!std::isfinite(x + y + z)) return kInvalidArgument;
    const double angles[3] = {x, y, z};
    std::copy_n(angles, 3, mo_lcl_axes_get_or_create(node)->rotation);
    return kSuccess;
}

VoStatusCode VoDagNode::localRotationAxes(double x[3], double y[3], double z[3]) const {
    const Dag_node* node = dagNode();
    if (!node) return kInvalidWrapper;
    if (!x || !y || !z) return kInvalidArgument;
    const auto axes = mo_lcl_axes_directions(node);
    std::copy_n(axes[0].data(), 3, x);
    std::copy_n(axes[1].data(), 3, y);
    std::copy_n(axes[2].data(), 3, z);
    return kSuccess;
}
VoStatusCode VoDagNode::setLocalRotationAxes(const double x[3], const double y[3], const double z[3]) {
    Dag_node* node = dagNode();
    if (!node) return kInvalidWrapper;
    if (!x || !y || !z) return kInvalidArgument;
    // The directions x and y are what is handed on; z must still be non-null. Axes that are
    // refused count as a bad argument, not as kFailure.
    return mo_lcl_axes_set_axes(node, Vector(x), Vector(y)) ? kSuccess : kInvalidArgument;
}
