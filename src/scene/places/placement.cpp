/*
 * Converts between the numbers that users see and those in a node's transform. Two frames can come
 * in between: the active construction plane, for nodes at the top level, and the plane a node was
 * made in, whether or not it is active. The setters solve the getters' formulas for the stored
 * value, and the turning and scaling functions combine a further change with what is there.
 * Changes of the triples go through write, which replaces the whole transform with
 * DAG_transform_set.
 */
#include "scene/places/placement.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <optional>

#include "base/linear/matrix.h"
#include "scene/flags.h"
#include "scene/places/construction_plane.h"
#include "scene/places/transform.h"
#include "scene/places/world_matrices.h"
#include "universe/universe.h"

using qxLinear::AffineMatrix;
using qxLinear::Point;
using qxLinear::Vector;

namespace {

constexpr double kSmallestScale = 1e-6;

// Only the top level is told in the plane, and a node without a parent counts as part of it. Nodes
// deeper down are told in their parent's space.
bool isToldInPlane(const Dag_node* node) {
    const Dag_node* world = VO_getWorld();
    return node && node != world && (!node->parent || node->parent == world) && MO_cplane_is_active();
}

const MO_PlaneRecord* planeOf(const Dag_node* node) {
    return DAG_get_created_in_constplane(node) ? MO_cplane_record(node) : nullptr;
}

/// From the node's own axes to those of the plane it was made in.
AffineMatrix toOwnPlane(const MO_PlaneRecord* record) {
    return record ? DAG_rotation_to_matrix(Vector(record->rotation)) : AffineMatrix();
}

// Without an active plane this is the identity, so the formulas below serve both cases.
AffineMatrix toWorld(const Dag_node* node) {
    return isToldInPlane(node) ? DAG_rotation_to_matrix(MO_cplane_rotation()) : AffineMatrix();
}

void write(Dag_node* node, double (DagTransform::*triple)[3], const double* values) {
    DagTransform transform = DAG_transform_get(node);
    std::copy_n(values, 3, transform.*triple);
    DAG_transform_set(node, transform);
}

void writeRotation(Dag_node* node, const AffineMatrix& rotation) {
    // One rotation has many triples of angles. Those nearest to the present ones are taken, so
    // that a node at 370 degrees doesn't jump to 10.
    const Vector angles = DAG_rotation_angles(rotation, Vector(DAG_transform_ptr(node)->rotation));
    write(node, &DagTransform::rotation, angles.data());
}

}  // namespace

// ---- Translation

Point MO_get_node_translation(const Dag_node* node) {
    const Point translation(DAG_transform_get(node).translation);
    return isToldInPlane(node) ? MO_cplane_to_world_point(translation) : translation;
}

void MO_set_node_translation(Dag_node* node, const Point& translation) {
    if (!node) return;
    const Point local = isToldInPlane(node) ? MO_cplane_to_local_point(translation) : translation;
    write(node, &DagTransform::translation, local.data());
}

// ---- Rotation

Vector MO_get_node_rotation(const Dag_node* node) {
    const Vector own(DAG_transform_get(node).rotation);
    const MO_PlaneRecord* record = planeOf(node);
    // Without a plane the stored angles are returned as they are. Going through a matrix would
    // turn 400 degrees into 40.
    if (!record && !isToldInPlane(node)) return own;
    // Takes the turn of the node's own plane off in front and adds that of the active plane
    // behind. A node made in a plane turned by 30 degrees about z, and stored with that same turn,
    // reads as 0 when no plane is active.
    return DAG_rotation_angles(*toOwnPlane(record).inverse() * DAG_rotation_to_matrix(own) * toWorld(node),
                               Vector());
}

void MO_set_node_rotation(Dag_node* node, const Vector& rotation) {
    if (!node) return;
    const MO_PlaneRecord* record = planeOf(node);
    if (!record && !isToldInPlane(node)) return write(node, &DagTransform::rotation, rotation.data());
    // The getter's product solved for the stored rotation: each outer factor is undone on its own
    // side.
    writeRotation(node, toOwnPlane(record) * DAG_rotation_to_matrix(rotation) * *toWorld(node).inverse());
}

void MO_turn_node(Dag_node* node, const Vector& rotation) {
    if (!node || rotation == Vector()) return;
    const Vector present(DAG_transform_ptr(node)->rotation);
    if (present == Vector() && !isToldInPlane(node))
        return write(node, &DagTransform::rotation, rotation.data());  // also by more than a full turn
    const AffineMatrix world = toWorld(node);
    // Reading from the left, a point gets the present rotation, goes into the frame the user sees,
    // is turned there and comes back.
    writeRotation(
        node, DAG_rotation_to_matrix(present) * world * DAG_rotation_to_matrix(rotation) * *world.inverse());
}

void MO_turn_node_about(Dag_node* node, const qxLinear::Line& axis, double degrees) {
    if (!node || !std::isfinite(degrees) || axis.direction() == Vector()) return;
    const double angle = qxLinear::toRadians(degrees);
    // Has to be read before the rotation is written: it is the starting point for the move at the
    // end.
    const Point pivot = MO_get_world_rotate_pivot(node);
    AffineMatrix turn;
    turn.rotate(axis.direction(), angle);
    // The parent's matrix takes the turn to the world and back. Only the angles of the product are
    // used, so its translation doesn't matter.
    const AffineMatrix inWorld = MO_global_affine(node, false);
    writeRotation(node, DAG_rotation_to_matrix(Vector(DAG_transform_ptr(node)->rotation)) * inWorld * turn *
                            MO_inverse_global_affine(node, false));
    // The rotation has turned the node about its own pivot; now the pivot is swung round the line.
    // For half a turn about the z direction through (1, 0, 0), a pivot at (2, 0, 0) goes to (0, 0,
    // 0).
    DU_set_world_position(node, axis.point() + (pivot - axis.point()) * turn);
}

// ---- Scale

namespace {

/// With this frame, a node's scale acts along the axes of its plane.
std::optional<MO_Quaternion> frameIn(const MO_PlaneRecord& record) {
    // A plane that isn't turned needs no frame, and isSame counts two missing frames as equal.
    if (Vector(record.rotation) == Vector()) return std::nullopt;
    return MO_rotation_quaternion(*toOwnPlane(&record).inverse());
}

bool isSame(const std::optional<MO_Quaternion>& a, const std::optional<MO_Quaternion>& b) {
    if (!a || !b) return !a && !b;
    const double cosine = std::inner_product(a->begin(), a->end(), b->begin(), 0.0);
    return std::abs(cosine) > 1 - 1e-12;  // q and -q turn alike
}

/// The node's scale can be told along the axes of its plane.
bool isAlongPlane(const Dag_node* node, const MO_PlaneRecord& record) {
    const double(&s)[3] = DAG_transform_ptr(node)->scale;
    // An even scale looks the same along any axes, so the frame can then be exchanged without
    // changing the shape.
    return (s[0] == s[1] && s[1] == s[2]) || isSame(MO_get_node_quaternion(node), frameIn(record));
}

void writeAlongPlane(Dag_node* node, const MO_PlaneRecord& record, const Vector& scale) {
    MO_set_node_quaternion(node, frameIn(record));
    write(node, &DagTransform::scale, scale.data());
}

}  // namespace

Vector MO_get_node_scale(const Dag_node* node) {
    Vector scale(DAG_transform_get(node).scale);
    // The plane's own scale is part of what the user reads: a stored 1.5 in a plane with scale 2
    // reads as 3, and setting 3 stores 1.5 again.
    if (const MO_PlaneRecord* record = planeOf(node))
        for (int i = 0; i < 3; ++i) scale[i] *= record->scale[i];
    return scale;
}

void MO_set_node_scale(Dag_node* node, const Vector& scale) {
    if (!node) return;
    Vector factors = scale;
    for (int i = 0; i < 3; ++i)
        if (std::abs(factors[i]) < kSmallestScale) factors[i] = std::copysign(kSmallestScale, factors[i]);
    const MO_PlaneRecord* record = planeOf(node);
    if (!record) return write(node, &DagTransform::scale, factors.data());
    for (int i = 0; i < 3; ++i)
        if (record->scale[i] != 0) factors[i] /= record->scale[i];
    writeAlongPlane(node, *record, factors);
}

void MO_scale_node(Dag_node* node, const Vector& factors) {
    if (!node || factors == Vector(1, 1, 1)) return;
    Vector scale(DAG_transform_ptr(node)->scale);
    // The plane's scale isn't needed here, as it would multiply the old and the new value alike.
    for (int i = 0; i < 3; ++i) scale[i] *= factors[i];
    const MO_PlaneRecord* record = planeOf(node);
    if (!record) return write(node, &DagTransform::scale, scale.data());
    if (isAlongPlane(node, *record)) return writeAlongPlane(node, *record, scale);

    // Two stretches along different axes: no scale tells that, but some transform does.
    const Vector pivot(MO_get_local_scale_pivot(node));
    const AffineMatrix toPlane = toOwnPlane(record);
    AffineMatrix matrix = MO_local_affine(node);
    // Each step goes in front of those before it, so a point meets them from the last to the
    // first: away from the pivot, into the plane's axes, scaled, back to the node's axes, back to
    // the pivot, and then through the old local matrix.
    matrix.translate(pivot);
    matrix.preMult(*toPlane.inverse());
    matrix.scale(factors[0], factors[1], factors[2]);
    matrix.preMult(toPlane);
    matrix.translate(-pivot);
    MO_set_transform_from_affine(matrix, node);
}

Vector DU_translation_to(const Dag_node* node, const Point& place) {
    const Vector way = place - MO_get_world_rotate_pivot(node);
    // As a vector, the way takes only the turn and scale of the parent's matrix. In a parent
    // scaled by 2, a way of 6 in the world adds 3 to the translation.
    return Vector(DAG_transform_ptr(node)->translation) + way * MO_inverse_global_affine(node, false);
}

bool DU_set_world_position(Dag_node* node, const Point& place) {
    constexpr double kRounding = 1e-13;
    if (!node) return false;
    // The tolerance grows with the distance from the origin, as rounding does, but not below that
    // for length 1. At 1000 units it is 1e-10. A node that is there already gets no undo step.
    const double size = std::max(1.0, Vector(place).length());
    if (distance(MO_get_world_rotate_pivot(node), place) <= kRounding * size) return false;
    DagTransform transform = DAG_transform_get(node);
    std::copy_n(DU_translation_to(node, place).data(), 3, transform.translation);
    DAG_transform_set(node, transform);
    return true;
}
