/*
 * Lets places be told in the frame of a construction plane, by giving the world node of each
 * universe the inverse of the plane's matrix. One state serves all universes: MO_cplane_place lays
 * the plane, and MO_cplane_set_active switches it and passes it on to the worlds. The conversions
 * between local and world then read the current world node, not the state. Once MO_planes_listen
 * has run, new nodes are marked with the world's rotation while a plane is active.
 */
#include "scene/places/construction_plane.h"

#include <algorithm>
#include <utility>

#include "application/undo.h"
#include "base/os/memory.h"
#include "base/signals.h"
#include "display/views/windows.h"
#include "events/events.h"
#include "scene/contents.h"
#include "scene/edits.h"
#include "scene/flags.h"
#include "scene/hanging/node_records.h"
#include "scene/places/transform.h"
#include "scene/places/world_matrices.h"
#include "universe/universe.h"

using qxLinear::AffineMatrix;
using qxLinear::Point;
using qxLinear::Vector;

namespace {

struct {
    bool active = false;
    AffineMatrix matrix;  ///< from the plane's frame to its place in the scene
    qxOS::Uuid node;      ///< that it was laid by
} plane;

/// The user sees the scene from somewhere else when places are told in another frame.
void announceCamera() {
    const VO_Window* window = getVorelCurrentWindow();
    if (window && window->camera) MSG_send_camera_modified(window->camera);
}

AffineMatrix placed(const Point& origin, const Vector& rotation) {
    AffineMatrix matrix = DAG_rotation_to_matrix(rotation);
    matrix.setTranslation(origin);
    return matrix;
}

}  // namespace

// Scale and pivots of the world nodes stay while a plane is active.
void MO_cplane_apply_to_worlds() {
    // Which frame places are told in is no edit: undo leaves it alone.
    const qxHearthBase::Unrecorded unrecorded;
    const AffineMatrix toPlane = MO_cplane_state_inverse_affine();
    const Vector rotation = DAG_rotation_angles(toPlane, Vector());
    for (VO_Universe* universe = VO_getFirstUniverse(); universe; universe = VO_getNextUniverse(universe)) {
        // Without an active plane the world node gets this fresh transform, scale and pivots
        // included. With one, only translation and rotation are replaced: for an unturned plane at
        // (5, 0, 0) the world node is put at (-5, 0, 0).
        DagTransform transform;
        if (plane.active) {
            transform = DAG_transform_get(universe->world);
            std::copy_n(toPlane.translation().data(), 3, transform.translation);
            std::copy_n(rotation.data(), 3, transform.rotation);
        }
        DAG_transform_set(universe->world, transform);
        MO_clear_created_in_cplane(universe->world);
    }
}

bool MO_cplane_is_active() {
    return plane.active;
}

// Neither the flag nor the worlds change here. MO_cplane_set_active(true) brings the new matrix to
// them, also when a plane is active already.
void MO_cplane_place(const Point& origin, const Vector& rotation) {
    plane.matrix = placed(origin, rotation);
    plane.node = {};
}

void MO_cplane_place(const Dag_node* planeNode) {
    const AffineMatrix matrix = MO_true_global_affine(planeNode, true);
    // Built from place and angles alone, so the node's scale stays out of the frame. This call
    // also clears plane.node, which is why the node is noted after it.
    MO_cplane_place(matrix.translation(), DAG_rotation_angles(matrix, Vector()));
    if (planeNode) plane.node = planeNode->uuid;
}
Dag_node* MO_cplane_own_node() {
    return DAG_find_node(plane.node);
}
const char* MO_cplane_name() {
    const char* name = DAG_get_name(MO_cplane_own_node());
    return name ? name : "";
}

void MO_cplane_set_active(bool active) {
    if (!active && !plane.active) return;
    if (std::exchange(plane.active, active) != active) announceCamera();
    // The flag has to be set before this, which reads it. The signals about the plane go last,
    // when the worlds already have their new transform.
    MO_cplane_apply_to_worlds();
    if (active)
        MSG_send_construction_plane_activated();
    else
        MSG_send_construction_plane_deactivated();
}

void MO_cplane_reset() {
    if (std::exchange(plane, {}).active) announceCamera();
}

// ---- Between the scene's own space and the world

AffineMatrix MO_get_cplane_matrix() {
    return MO_local_affine(VO_getWorld());
}
AffineMatrix MO_get_cplane_inverse_matrix() {
    return MO_local_inverse_affine(VO_getWorld());
}

// With an unturned plane at (5, 0, 0), the world point (2, 0, 0) is the local point (7, 0, 0), and
// MO_cplane_to_world_point takes it back.
Point MO_cplane_to_local_point(const Point& worldPoint) {
    return plane.active ? worldPoint * MO_get_cplane_inverse_matrix() : worldPoint;
}
Point MO_cplane_to_world_point(const Point& localPoint) {
    return plane.active ? localPoint * MO_get_cplane_matrix() : localPoint;
}

namespace {

AffineMatrix worldRotation() {
    return DAG_rotation_to_matrix(MO_cplane_rotation());
}

}  // namespace

Vector MO_cplane_to_local_angles(const Vector& worldAngles) {
    if (!plane.active) return worldAngles;
    // The world's rotation comes after the node's own, so its inverse on the right takes it off.
    // In a world turned by -90 degrees about z, local 0 is told as -90 and comes back as 0.
    return DAG_rotation_angles(DAG_rotation_to_matrix(worldAngles) * *worldRotation().inverse(), Vector());
}
Vector MO_cplane_to_world_angles(const Vector& localAngles) {
    if (!plane.active) return localAngles;
    return DAG_rotation_angles(DAG_rotation_to_matrix(localAngles) * worldRotation(), Vector());
}
Vector MO_cplane_rotation() {
    return plane.active ? Vector(DAG_transform_get(VO_getWorld()).rotation) : Vector();
}

// ---- The plane itself

AffineMatrix MO_cplane_state_affine() {
    return plane.active ? plane.matrix : AffineMatrix();
}
AffineMatrix MO_cplane_state_inverse_affine() {
    return *MO_cplane_state_affine().inverse();
}
// This, the inverse and the origin give the plane as it was last laid, active or not.
// MO_cplane_z_axis instead gives (0, 0, 1) while none is active.
void MO_cplane_copy_matrix(double matrix[4][4]) {
    plane.matrix.get(matrix);
}
void MO_cplane_copy_inverse_matrix(double matrix[4][4]) {
    plane.matrix.inverse()->get(matrix);
}
Point MO_cplane_origin() {
    return plane.matrix.translation();
}
Vector MO_cplane_z_axis() {
    return MO_cplane_state_affine().axis(2);
}

std::optional<Point> MO_cplane_intersect_line(const Point& from, const Vector& direction) {
    const Vector normal = plane.matrix.axis(2);
    // For a plane through the origin with normal z, from (0, 0, 10) along (0, 0, -2): -10 / -2 = 5
    // times the direction leads to (0, 0, 0). The factor may be negative, as a line runs both
    // ways. A parallel line gives nothing, even one within the plane.
    const double slope = dot(direction, normal);
    if (slope == 0) return std::nullopt;
    return from + dot(MO_cplane_origin() - from, normal) / slope * direction;
}

// ---- Nodes

Dag_node* MO_create_cplane_node(const Point& translation, const Vector& rotation) {
    Dag_node* node = DAG_new_node("construction");
    DAG_set_disp_const_plane(node, true);
    DAG_insert_beside(VO_getWorld(), node);
    // A node made while a plane is active can have been marked by MO_mark_created_in_cplane;
    // planes themselves go without.
    MO_clear_created_in_cplane(node);
    DagTransform transform;
    std::copy_n(translation.data(), 3, transform.translation);
    std::copy_n(rotation.data(), 3, transform.rotation);
    transform.scale[0] = 2;  // drawn twice as wide as high
    DAG_transform_set(node, transform);
    return node;
}

bool MO_node_is_cplane(const Dag_node* node) {
    return DAG_get_disp_const_plane(node);
}

std::optional<Vector> MO_cplane_node_normal(const Dag_node* node) {
    if (!MO_node_is_cplane(node)) return std::nullopt;
    const Vector z = MO_global_affine(node, true).axis(2);
    return z / z.length();
}

const MO_PlaneRecord* MO_cplane_record(const Dag_node* node) {
    return DAG_record_on<MO_PlaneRecord>(node, HL_CONST_PLANE_TRANSFORM);
}

void MO_mark_created_in_cplane(Dag_node* node) {
    if (!plane.active || !node) return;
    const qxHearthBase::Unrecorded unrecorded;
    DAG_set_created_in_constplane(node, true);
    auto& record = DAG_obtain_record_on<MO_PlaneRecord>(node, HL_CONST_PLANE_TRANSFORM);
    // The record may have been there before, so it is emptied first. It gets the rotation of the
    // world node, which is the inverse of the plane's own.
    record = {};
    std::copy_n(MO_cplane_rotation().data(), 3, record.rotation);
}

void MO_planes_listen() {
    DAG_signal_new_node().connect(MO_mark_created_in_cplane);
}

void MO_clear_created_in_cplane(Dag_node* node) {
    DAG_set_created_in_constplane(node, false);
    if (Hanger* hanger = DAG_find_hanger(node, HL_CONST_PLANE_TRANSFORM)) DAG_delete_hanger(node, hanger);
}

// Takes off marks and records; the transforms stay as they are.
void MO_zero_transform_subtree(Dag_node* node) {
    DAG_for_each_below(node, MO_clear_created_in_cplane);
}

void MO_copy_cplane_record(const Dag_node* from, Dag_node* to) {
    const MO_PlaneRecord* record = MO_cplane_record(from);
    // Equal nodes must stop here: the record deleted below would be the very one to copy from.
    if (!record || !to || from == to) return;
    if (Hanger* standing = DAG_find_hanger(to, HL_CONST_PLANE_TRANSFORM)) DAG_delete_hanger(to, standing);
    auto* copy = qx::newRecord<MO_PlaneRecord>();
    *copy = *record;
    DAG_add_hanger(to, HL_CONST_PLANE_TRANSFORM, -1, copy);
}
