// The construction plane: a working frame that can be switched on. While it is active, the world node of every universe
// carries its placement, so that positions are told in the plane's frame, and new nodes remember the plane they were
// made in.
#pragma once
#include "base/linear/points.h"

struct Dag_node;

bool MO_cplane_is_active();
/// Places the plane; the angles are degrees about x, y and z. It takes effect with the next activation.
void MO_cplane_place(const qxLinear::Point& translation, const qxLinear::Vector& rotation);
/// Switching an active plane on again applies its placement anew.
void MO_cplane_set_active(bool active);
/// Inactive, at the origin. The world nodes keep their transforms.
void MO_cplane_reset();

// ---- Between world and plane. While no plane is active, everything stays as it is.

qxLinear::Point MO_cplane_to_local_point(const qxLinear::Point& worldPoint);
qxLinear::Point MO_cplane_to_world_point(const qxLinear::Point& planePoint);
/// Rotations in degrees about x, then y, then z.
qxLinear::Vector MO_cplane_to_local_angles(const qxLinear::Vector& worldAngles);
qxLinear::Vector MO_cplane_to_world_angles(const qxLinear::Vector& planeAngles);
/// The plane's own rotation; zero while none is active.
qxLinear::Vector MO_cplane_rotation();

// ---- Nodes

/// A group that stands for a plane at that place, at the top level.
Dag_node* MO_create_cplane_node(const qxLinear::Point& translation, const qxLinear::Vector& rotation);
bool MO_node_is_cplane(const Dag_node* node);

/// The rotation of the plane a node was made in, and the scale it had then.
struct MO_PlaneRecord {
    double rotation[3] = {0, 0, 0};
    double scale[3] = {1, 1, 1};
};
/// Null for a node that was made outside any plane.
const MO_PlaneRecord* MO_cplane_record(const Dag_node* node);
/// Only while a plane is active.
void MO_mark_created_in_cplane(Dag_node* node);
void MO_clear_created_in_cplane(Dag_node* node);
/// The same for everything below.
void MO_zero_transform_subtree(Dag_node* node);
void MO_copy_cplane_record(const Dag_node* from, Dag_node* to);
