#include "scene/places/local_axes.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "animation/skeletons/handles.h"
#include "animation/skeletons/poses.h"
#include "base/os/memory.h"
#include "base/rounding.h"
#include "events/events.h"
#include "scene/flags.h"
#include "scene/hanging/node_records.h"
#include "scene/places/transform.h"
#include "scene/places/world_matrices.h"

using qxLinear::AffineMatrix;
using qxLinear::Point;
using qxLinear::Vector;

namespace {

/// Joints are turned by what follows them: their axes stay where the bone is, unless a constraint or a handle of their own turns them.
bool turnsWithNode(const Dag_node* node) {
    return !DAG_get_joint(node) || DAG_get_xflag_0002(node) || IK_item_one_joint_handle(node);
}

/// Right angles and unit lengths; x keeps its direction and z its side. None where the axes don't span space.
std::optional<AffineMatrix> straightened(const AffineMatrix& frame) {
    const Vector x = frame.axis(0);
    Vector z = cross(x, frame.axis(1));
    if (!(x.length() > 0) || !(z.length() > 0)) return {};
    if (dot(z, frame.axis(2)) < 0) z = -z;
    const Vector y = cross(z, x);
    AffineMatrix straight;
    straight.setFrame(frame.translation(), x / x.length(), y / y.length(), z / z.length());
    return straight;
}

/// The same, but that these two keep their direction and their side. The third one follows.
std::optional<AffineMatrix> straightened(const AffineMatrix& frame, const MO_AimAxes& first) {
    const int side = 3 - first.aim - first.up;
    Vector axes[3];
    axes[first.aim] = frame.axis(first.aim);
    axes[first.up] = frame.axis(first.up);
    for (const int i : {side, first.up}) axes[i] = cross(axes[(i + 1) % 3], axes[(i + 2) % 3]);
    for (Vector& axis : axes)
        if (!axis.normalize()) return {};
    AffineMatrix straight;
    straight.setFrame(frame.translation(), axes[0], axes[1], axes[2]);
    return straight;
}

bool isMirrored(const AffineMatrix& matrix) {
    return dot(cross(matrix.axis(0), matrix.axis(1)), matrix.axis(2)) < 0;
}

/// What counts along or about the node's own axes, for the frame: below mirrored groups its y axis points the other way.
Vector inFrame(const Vector& own, const AffineMatrix& toWorld) {
    return isMirrored(toWorld) ? Vector(own[0], -own[1], own[2]) : own;
}

/// From the node's axes, or its joint's, to those of its group.
AffineMatrix nodeRotation(const Dag_node* node) {
    return turnsWithNode(node) ? DAG_rotation_to_matrix(Vector(DAG_transform_get(node).rotation))
                               : AffineMatrix();
}

}  // namespace

void* MO_copy_local_axes(const Hanger* hanger) {
    auto* copy = qx::newRecord<MO_LocalAxes>();
    std::copy_n(static_cast<const MO_LocalAxes*>(hanger->data)->rotation, 3, copy->rotation);
    return copy;
}

const MO_LocalAxes* mo_lcl_axes_get(const Dag_node* node) {
    return DAG_record_on<MO_LocalAxes>(node, HL_LOCAL_ROTATE);
}

MO_LocalAxes* mo_lcl_axes_get_or_create(Dag_node* node) {
    return node ? &DAG_obtain_record_on<MO_LocalAxes>(node, HL_LOCAL_ROTATE) : nullptr;
}

bool mo_lcl_axes_remove(Dag_node* node) {
    Hanger* hanger = DAG_find_hanger(node, HL_LOCAL_ROTATE);
    if (hanger) DAG_delete_hanger(node, hanger);
    return hanger;
}

void mo_lcl_axes_set_display(Dag_node* node, bool shown) {
    if (!mo_lcl_axes_get(node)) return;
    mo_lcl_axes_get_or_create(node)->shown = shown;
    MSG_send_local_axes_modified(node);
}

AffineMatrix mo_lcl_axes_compute(const Dag_node* node) {
    AffineMatrix frame = MO_global_affine(node, false);
    frame.translate(Vector(DAG_get_rotate_pivot(DAG_transform_get(node))));
    frame.preMult(nodeRotation(node));
    if (const MO_LocalAxes* own = mo_lcl_axes_get(node))
        frame.preMult(DAG_rotation_to_matrix(Vector(own->rotation)));
    return straightened(frame).value_or(AffineMatrix());
}

std::array<Vector, 3> mo_lcl_axes_directions(const Dag_node* node) {
    const AffineMatrix frame = mo_lcl_axes_compute(node);
    const bool isOther = isMirrored(MO_global_affine(node, false));
    return {frame.axis(0), isOther ? -frame.axis(1) : frame.axis(1), frame.axis(2)};
}

bool mo_lcl_axes_set_axes(Dag_node* node, const Vector& x, const Vector& y) {
    if (!node) return false;
    const AffineMatrix standing = nodeRotation(node) * MO_global_affine(node, false);
    const Vector side = isMirrored(standing) ? -y : y;
    AffineMatrix wanted;
    wanted.setFrame(Point(), x, side, cross(x, side));
    const auto frame = straightened(wanted);
    if (!frame) return false;
    const auto fromWorld = standing.inverse();
    const auto own = fromWorld ? straightened(*frame * *fromWorld) : std::nullopt;
    if (!own) return false;
    const Vector angles = DAG_rotation_angles(*own, Vector());
    std::copy_n(angles.data(), 3, mo_lcl_axes_get_or_create(node)->rotation);
    return true;
}

void mo_lcl_axes_reset(Dag_node* node) {
    if (!node) return;
    const Dag_node* above = DAG_get_joint(node) ? DAG_get_parent(node) : nullptr;
    while (above && !DAG_get_joint(above)) above = DAG_get_parent(above);
    if (above) {
        const Vector bone = MO_get_world_rotate_pivot(node) - MO_get_world_rotate_pivot(above);
        const Vector turn = cross(Vector::xAxis, bone);
        const Vector y = turn.length2() > 0
                             ? rotate(Vector::yAxis, qxLinear::Normal(turn), angle(Vector::xAxis, bone))
                             : Vector::yAxis;
        if (mo_lcl_axes_set_axes(node, bone, y)) return;
    }
    mo_lcl_axes_set_axes(node, Vector::xAxis, Vector::yAxis);
}

bool mo_lcl_axes_rotate_by(Dag_node* node, const Vector& degrees) {
    if (!node) return false;
    if (degrees == Vector()) return true;
    const AffineMatrix toWorld = MO_global_affine(node, false);
    const auto fromWorld = toWorld.inverse();
    if (!fromWorld) return false;

    AffineMatrix axes = mo_lcl_axes_compute(node);
    axes.setTranslation(Point());
    const AffineMatrix turn = *axes.inverse() * DAG_rotation_to_matrix(inFrame(degrees, toWorld)) * axes;

    DagTransform transform = DAG_transform_get(node);
    const auto rotation =
        straightened(DAG_rotation_to_matrix(Vector(transform.rotation)) * toWorld * turn * *fromWorld);
    if (!rotation) return false;
    const Vector turned = DAG_rotation_angles(*rotation, Vector(transform.rotation));
    if (DAG_get_joint(node)) return AN_joint_try_rotation(node, {turned[0], turned[1], turned[2]});
    std::copy_n(turned.data(), 3, transform.rotation);
    return DAG_transform_set(node, transform);
}

bool mo_lcl_axes_translate_by(Dag_node* node, const Vector& distances) {
    if (!node) return false;
    if (distances == Vector()) return true;
    const AffineMatrix toWorld = MO_global_affine(node, false);
    const auto fromWorld = toWorld.inverse();
    if (!fromWorld) return false;
    const Vector step = inFrame(distances, toWorld) * mo_lcl_axes_compute(node) * *fromWorld;
    DagTransform transform = DAG_transform_get(node);
    for (int i = 0; i < 3; ++i) transform.translation[i] += step[i];
    if (DAG_get_joint(node)) return AN_joint_try_translation(node, transform.translation);
    return DAG_transform_set(node, transform);
}

bool mo_lcl_axes_align(Dag_node* node, const AffineMatrix& axes, const std::optional<MO_AimAxes>& first) {
    if (!node) return false;
    const auto fromWorld = MO_global_affine(node, false).inverse();
    if (!fromWorld) return false;
    const AffineMatrix wanted = axes * *fromWorld;
    auto rotation = first ? straightened(wanted, *first) : straightened(wanted);
    if (!rotation) return false;
    if (const MO_LocalAxes* own = mo_lcl_axes_get(node))
        rotation->preMult(*DAG_rotation_to_matrix(Vector(own->rotation)).inverse());
    DagTransform transform = DAG_transform_get(node);
    const Vector angles = DAG_rotation_angles(*rotation, Vector(transform.rotation));
    if ((angles - Vector(transform.rotation)).length() <= qx::kNothing) return false;
    std::copy_n(angles.data(), 3, transform.rotation);
    return DAG_transform_set(node, transform);
}
