// The construction plane: a working frame that can be switched on. While it is active, users read and type places in the
// plane's frame, and new nodes remember the plane they were made in.
//
// Two spaces have names here. "Local" is the scene's own: that of the nodes at the top level. "World" is where users are
// told that things are: the plane's frame while one is active, else the scene's own. The world node of every universe
// carries the way from one to the other, and global matrices take it as their last step.
#pragma once
#include <optional>

#include "base/linear/matrix.h"

struct Dag_node;

bool MO_cplane_is_active();
/// Lays the plane somewhere in the scene; the angles are degrees about x, y and z. An active plane takes effect with
/// its next activation.
void MO_cplane_place(const qxLinear::Point& origin, const qxLinear::Vector& rotation);
/// Lays it where a plane's node stands, which is the plane's own node from then on.
void MO_cplane_place(const Dag_node* planeNode);
/// Null when it has none, or none any more.
Dag_node* MO_cplane_own_node();
/// That node's name, else an empty text.
const char* MO_cplane_name();
/// Switching an active plane on again applies its placement anew.
void MO_cplane_set_active(bool active);
/// Inactive, at the origin. The world nodes keep their transforms.
void MO_cplane_reset();
/// A new universe comes to know the active plane.
void MO_cplane_apply_to_worlds();

// ---- Between the scene's own space and the world. While no plane is active, everything stays as it is.

qxLinear::Point MO_cplane_to_local_point(const qxLinear::Point& worldPoint);
qxLinear::Point MO_cplane_to_world_point(const qxLinear::Point& localPoint);
/// Rotations in degrees about x, then y, then z.
qxLinear::Vector MO_cplane_to_local_angles(const qxLinear::Vector& worldAngles);
qxLinear::Vector MO_cplane_to_world_angles(const qxLinear::Vector& localAngles);
/// The rotation that the world nodes carry; zero while no plane is active.
qxLinear::Vector MO_cplane_rotation();
/// What the current universe's world node does, whether or not a plane is active.
qxLinear::AffineMatrix MO_get_cplane_matrix();
qxLinear::AffineMatrix MO_get_cplane_inverse_matrix();

// ---- The plane itself, seen from the scene's own space

/// Carries the plane's frame to its place; the identity while no plane is active.
qxLinear::AffineMatrix MO_cplane_state_affine();
qxLinear::AffineMatrix MO_cplane_state_inverse_affine();
/// The same for the plane as it was laid, active or not.
void MO_cplane_copy_matrix(double matrix[4][4]);
void MO_cplane_copy_inverse_matrix(double matrix[4][4]);
qxLinear::Point MO_cplane_origin();
/// The plane's normal, that of the ground while none is active.
qxLinear::Vector MO_cplane_z_axis();
/// Where a line meets the plane as it was laid. Nothing for a line along the plane.
std::optional<qxLinear::Point> MO_cplane_intersect_line(const qxLinear::Point& from,
                                                        const qxLinear::Vector& direction);

// ---- Nodes

/// A group that stands for a plane at that place, at the top level.
Dag_node* MO_create_cplane_node(const qxLinear::Point& translation, const qxLinear::Vector& rotation);
bool MO_node_is_cplane(const Dag_node* node);
/// Of the plane that the node stands for, in the world. Nothing for other nodes.
std::optional<qxLinear::Vector> MO_cplane_node_normal(const Dag_node* node);

/// The rotation that the world nodes carried when a node was made, and how far its geometry has been scaled since.
struct MO_PlaneRecord {
    double rotation[3] = {0, 0, 0};
    double scale[3] = {1, 1, 1};
};
/// Null for a node that was made outside any plane.
const MO_PlaneRecord* MO_cplane_record(const Dag_node* node);
/// New nodes are marked by themselves. Only while a plane is active.
void MO_mark_created_in_cplane(Dag_node* node);
void MO_clear_created_in_cplane(Dag_node* node);
/// The same for everything below.
void MO_zero_transform_subtree(Dag_node* node);
void MO_copy_cplane_record(const Dag_node* from, Dag_node* to);
