// Where a node stands in the world: its own matrix, and the global one through its ancestors. Matrices are in the row
// convention of base/linear/matrix.h; `own` includes the node's own transform. A null node gives the identity.
//
// While a construction plane is active, the world node's transform is the plane's placement and comes after all
// ancestors of every node. The "true" forms leave it out: a node's world matrix is its true global one.
//
// With a path, the way up leads through the instances that the path names. Without one it leads through the first.
#pragma once
#include <array>
#include <optional>
#include <span>

#include "base/linear/matrix.h"

struct Dag_node;
struct Dag_path;
struct DagTransform;

// ---- The node's own transform

/// Scaled along the axes of its scale rotation, turned and moved about its pivots.
qxLinear::AffineMatrix MO_local_affine(const Dag_node* node);
/// The matrix that the node would have with another transform.
qxLinear::AffineMatrix MO_local_affine(const Dag_node* node, const DagTransform& transform);
qxLinear::AffineMatrix MO_local_inverse_affine(const Dag_node* node);
/// Without the scale and its pivots.
qxLinear::AffineMatrix MO_local_matrix_no_scale(const Dag_node* node);
/// With translation, rotation and scale at a fraction of the way from a reference (null: the identity). This is how
/// weighted members follow their cluster.
qxLinear::AffineMatrix MO_local_matrix_scaled(const Dag_node* node, const DagTransform* reference,
                                              double factor);

/// The frame a node is scaled in, as a unit quaternion (x, y, z, w): with it a node can be sheared. Most have none.
using MO_Quaternion = std::array<double, 4>;
std::optional<MO_Quaternion> MO_get_node_quaternion(const Dag_node* node);
/// Undoable. Nothing takes it away.
void MO_set_node_quaternion(Dag_node* node, const std::optional<MO_Quaternion>& quaternion);
bool MO_has_scale_rotation(const Dag_node* node);
MO_Quaternion MO_rotation_quaternion(const qxLinear::AffineMatrix& rotation);

/// Gives the node the transform that stands for the matrix, without pivots; any affine matrix has one. Undoable. False,
/// and nothing changes, when a value isn't finite.
bool MO_set_transform_from_affine(const qxLinear::AffineMatrix& matrix, Dag_node* node);

// ---- Through the ancestors. The inverse of a node that is scaled to nothing maps everything to the origin.

qxLinear::AffineMatrix MO_global_affine(const Dag_node* node, bool own);
qxLinear::AffineMatrix MO_true_global_affine(const Dag_node* node, bool own);
qxLinear::AffineMatrix MO_inverse_global_affine(const Dag_node* node, bool own);
qxLinear::AffineMatrix MO_true_inverse_global_affine(const Dag_node* node, bool own);

qxLinear::AffineMatrix MO_path_plain_global_affine(const Dag_node* node, const Dag_path* path, bool own);
/// These two are true forms.
qxLinear::AffineMatrix MO_path_global_affine(const Dag_node* node, const Dag_path* path, bool own);
qxLinear::AffineMatrix MO_path_inverse_global_affine(const Dag_node* node, const Dag_path* path, bool own);

qxLinear::AffineMatrix MO_path_plain_inverse_global_affine(const Dag_node* node, const Dag_path* path,
                                                           bool own);
/// Along a way that names every node, from the top down to the one that is meant. No plane takes part.
qxLinear::AffineMatrix MO_dag_path_local_product(std::span<Dag_node* const> way, bool own);

// The same as 4 by 4 numbers.
inline void MO_get_global_matrix(const Dag_node* node, double matrix[4][4], bool own) {
    MO_global_affine(node, own).get(matrix);
}
inline void MO_get_true_global_matrix(const Dag_node* node, double matrix[4][4], bool own) {
    MO_true_global_affine(node, own).get(matrix);
}
inline void MO_get_inverse_global_matrix(const Dag_node* node, double matrix[4][4], bool own) {
    MO_inverse_global_affine(node, own).get(matrix);
}
inline void MO_get_true_inverse_global_matrix(const Dag_node* node, double matrix[4][4], bool own) {
    MO_true_inverse_global_affine(node, own).get(matrix);
}
inline void MO_get_path_true_global_matrix(const Dag_node* node, const Dag_path* path, double matrix[4][4],
                                           bool own) {
    MO_path_global_affine(node, path, own).get(matrix);
}
inline void MO_get_path_true_inverse_global_matrix(const Dag_node* node, const Dag_path* path,
                                                   double matrix[4][4], bool own) {
    MO_path_inverse_global_affine(node, path, own).get(matrix);
}

// ---- Lengths

/// A length along the axis that the matrix makes shortest, or longest.
double MO_matrix_scale_length(const qxLinear::AffineMatrix& matrix, double length, bool smallest);
/// What a length has to be so that the matrix makes it no longer than this. It stays where the matrix shrinks everything
/// below a hundredth.
double DU_divide_by_matrix_scale(const qxLinear::AffineMatrix& matrix, double length);
/// The same for a node on its way to the world: what is that long there, at most.
inline double DU_scaled_world_length(const Dag_node* node, double length) {
    return DU_divide_by_matrix_scale(MO_true_global_affine(node, true), length);
}
/// How long something of the world is for a node at least, and something of the node in the world at most.
double MO_world_to_local_length(const Dag_node* node, double length);
double MO_local_to_world_length(const Dag_node* node, double length);
double MO_instance_world_to_local_length(const Dag_node* node, const Dag_path* path, double length);
double MO_instance_local_to_world_length(const Dag_node* node, const Dag_path* path, double length);

// ---- Pivots, in the world and in the node's own space

// Through a matrix that leads on from the node's group, or for the scale pivot from the node itself
qxLinear::Point MO_rotate_pivot_through(const Dag_node* node, const qxLinear::AffineMatrix& matrix);
qxLinear::PointFlt MO_rotate_pivot_through(const Dag_node* node, const qxLinear::AffineMatrixFlt& matrix);
qxLinear::Point MO_scale_pivot_through(const Dag_node* node, const qxLinear::AffineMatrix& matrix);

qxLinear::Point MO_get_world_rotate_pivot(const Dag_node* node);
qxLinear::Point MO_get_world_scale_pivot(const Dag_node* node);
qxLinear::Point MO_get_path_rotate_pivot(const Dag_node* node, const Dag_path* path);
qxLinear::Point MO_get_local_rotate_pivot(const Dag_node* node);
qxLinear::Point MO_get_local_scale_pivot(const Dag_node* node);
/// Both pivots to a point of the node's own space. Undoable.
void MO_set_local_pivots(Dag_node* node, const qxLinear::Point& point);
