/*
 * Keeps one construction plane for the whole program and makes it felt by writing its placement
 * into the world node of every universe. Placing only stores the values; they reach the worlds
 * when the plane is switched on, so the placement comes first. Conversions between world and plane
 * read the current world node, not the stored placement, and return their input while the plane is
 * off. Apart from that, nodes made in the plane carry a flag and a record of its rotation, which
 * lives on a hanger and follows copies.
 */
#include "scene/construction_plane.h"

#include <algorithm>

#include "base/linear/matrix.h"
#include "base/memory.h"
#include "events/events.h"
#include "scene/edits.h"
#include "scene/flags.h"
#include "scene/hangers.h"
#include "scene/transform.h"
#include "scene/world_matrices.h"
#include "universe/universe.h"

using qxLinear::AffineMatrix;
using qxLinear::Point;
using qxLinear::Vector;

namespace {

struct {
    bool active = false;
    DagTransform placement;
} plane;

/// An active plane leaves the world nodes' scale and pivots alone.
void applyToWorlds() {
    for (VO_Universe* universe = VO_getFirstUniverse(); universe; universe = VO_getNextUniverse(universe)) {
        // With the plane off this default transform is written whole, so scale and pivots are
        // reset too.
        DagTransform transform;
        if (plane.active) {
            transform = DAG_transform_get(universe->world);
            std::copy_n(plane.placement.translation, 3, transform.translation);
            std::copy_n(plane.placement.rotation, 3, transform.rotation);
        }
        DAG_transform_set(universe->world, transform);
    }
}

DagTransform placed(const Point& translation, const Vector& rotation) {
    DagTransform transform;
    for (int i = 0; i < 3; ++i)
        transform.translation[i] = translation[i], transform.rotation[i] = rotation[i];
    return transform;
}

AffineMatrix turned(const Vector& angles) {
    return DAG_transform_to_matrix(placed({}, angles));
}

Vector anglesOf(const AffineMatrix& matrix) {
    Point translation;
    Vector scale, rotation, shear;
    hearthDecompose(matrix, translation, scale, rotation, shear);
    return rotation;
}

AffineMatrix worldMatrix() {
    return MO_local_affine(VO_getWorld());
}

}  // namespace

bool MO_cplane_is_active() {
    return plane.active;
}

// Worlds keep the former placement until MO_cplane_set_active(true) is called, even if the plane
// is on already.
void MO_cplane_place(const Point& translation, const Vector& rotation) {
    plane.placement = placed(translation, rotation);
}

void MO_cplane_set_active(bool active) {
    // Switching on twice is let through, because that is how a new placement reaches the worlds.
    // The message follows the change, so listeners see the new world nodes.
    if (!active && !plane.active) return;
    plane.active = active;
    applyToWorlds();
    if (active)
        MSG_send_construction_plane_activated();
    else
        MSG_send_construction_plane_deactivated();
}

// Leaves the world nodes as they are and tells nobody. MO_cplane_set_active(false) does nothing
// after this, so it has to come before if the worlds are to be reset.
void MO_cplane_reset() {
    plane = {};
}

// ---- Between world and plane

Point MO_cplane_to_local_point(const Point& worldPoint) {
    return plane.active ? worldPoint * MO_local_inverse_affine(VO_getWorld()) : worldPoint;
}
Point MO_cplane_to_world_point(const Point& planePoint) {
    return plane.active ? planePoint * worldMatrix() : planePoint;
}
Vector MO_cplane_to_local_angles(const Vector& worldAngles) {
    if (!plane.active) return worldAngles;
    // Points are multiplied from the left, so world = plane * rotation, and the inverse stands on
    // the right. About a single axis, 30 degrees in the world are -60 in a plane turned by 90;
    // MO_cplane_to_world_angles leads back to 30.
    return anglesOf(turned(worldAngles) * *turned(MO_cplane_rotation()).inverse());
}
Vector MO_cplane_to_world_angles(const Vector& planeAngles) {
    return plane.active ? anglesOf(turned(planeAngles) * turned(MO_cplane_rotation())) : planeAngles;
}
Vector MO_cplane_rotation() {
    return plane.active ? Vector(DAG_transform_get(VO_getWorld()).rotation) : Vector();
}

// ---- Nodes

Dag_node* MO_create_cplane_node(const Point& translation, const Vector& rotation) {
    Dag_node* node = DAG_new_node("construction");
    DAG_set_disp_const_plane(node, true);
    DAG_insert_beside(VO_getWorld(), node);
    DagTransform transform = placed(translation, rotation);
    transform.scale[0] = 2;  // drawn twice as wide as high
    DAG_transform_set(node, transform);
    return node;
}

bool MO_node_is_cplane(const Dag_node* node) {
    return DAG_get_disp_const_plane(node);
}

// The result points into the hanger's own data and is good only until that hanger is deleted or
// the record is set anew. Null if the node has none.
const MO_PlaneRecord* MO_cplane_record(const Dag_node* node) {
    const Hanger* hanger = DAG_find_hanger(node, HL_CONST_PLANE_TRANSFORM);
    return hanger ? static_cast<const MO_PlaneRecord*>(hanger->data) : nullptr;
}

namespace {

void setRecord(Dag_node* node, const MO_PlaneRecord& record) {
    // The standing record goes first, so that a node doesn't gather several.
    if (Hanger* standing = DAG_find_hanger(node, HL_CONST_PLANE_TRANSFORM)) DAG_delete_hanger(node, standing);
    auto* kept = qx::newRecord<MO_PlaneRecord>();
    *kept = record;
    DAG_add_hanger(node, HL_CONST_PLANE_TRANSFORM, -1, kept);
}

}  // namespace

// Flag and record are set together, and MO_clear_created_in_cplane removes both. Only the rotation
// is kept, not where the plane was. Does nothing while the plane is off.
void MO_mark_created_in_cplane(Dag_node* node) {
    if (!plane.active || !node) return;
    DAG_set_created_in_constplane(node, true);
    MO_PlaneRecord record;
    std::copy_n(plane.placement.rotation, 3, record.rotation);
    setRecord(node, record);
}

void MO_clear_created_in_cplane(Dag_node* node) {
    DAG_set_created_in_constplane(node, false);
    if (Hanger* hanger = DAG_find_hanger(node, HL_CONST_PLANE_TRANSFORM)) DAG_delete_hanger(node, hanger);
}

// Takes away flags and records only; the nodes' transforms stay as they are.
void MO_zero_transform_subtree(Dag_node* node) {
    DAG_for_each_below(node, MO_clear_created_in_cplane);
}

// Runs once while the program starts; the value only gives the registration a place to stand. Each
// copied hanger gets a record of its own, so deleting one leaves the other's data alone.
[[maybe_unused]] static const bool recordsFollowCopies = [] {
    MO_set_hanger_copy(HL_CONST_PLANE_TRANSFORM, [](const Hanger* hanger) -> void* {
        auto* copy = qx::newRecord<MO_PlaneRecord>();
        *copy = *static_cast<const MO_PlaneRecord*>(hanger->data);
        return copy;
    });
    return true;
}();

// Copies the record but not the flag. Without a record or a target nothing happens, and a record
// that the target has already stays.
void MO_copy_cplane_record(const Dag_node* from, Dag_node* to) {
    if (const MO_PlaneRecord* record = MO_cplane_record(from); record && to) setRecord(to, *record);
}
