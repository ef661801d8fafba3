// Where nodes stand: the transform of a node, its matrix, and its pivots.
#pragma once
#include "base/linear/fwd.h"
#include "scene/records.h"

inline constexpr DagTransform DAG_identityTransform;

/// The node's own transform, until that is written; needs a node.
inline const DagTransform* DAG_transform_ptr(const Dag_node* node) {
    return node->ownTransform ? node->ownTransform.get() : &DAG_identityTransform;
}
/// Without undo, and the node's matrices don't hear of it.
void DAG_transform_put(Dag_node* node, const DagTransform& transform);
/// Null answers the identity.
DagTransform DAG_transform_get(const Dag_node* node);
/// Undoable. Recorded also when nothing changes. False, with nothing changed, for what is no number or infinite.
bool DAG_transform_set(Dag_node* node, const DagTransform& transform);
void DAG_copy_transform(const Dag_node* from, Dag_node* to);

/// Number by number.
DagTransform DAG_transform_sum(const DagTransform& a, const DagTransform& b);

qxLinear::AffineMatrix DAG_transform_to_matrix(const DagTransform& transform);
/// About x, then y, then z.
qxLinear::AffineMatrix DAG_rotation_to_matrix(const qxLinear::Vector& degrees);
/// The way back. Of all angles that stand for the rotation, those nearest to the ones given: what turns on doesn't jump.
qxLinear::Vector DAG_rotation_angles(const qxLinear::AffineMatrix& rotation, const qxLinear::Vector& near);
/// Replaces translation, rotation and scale by those of the matrix. The pivots go to the origin or, when they
/// are kept, stay where they are in the parent's space. False, with nothing changed, for a matrix that no
/// transform stands for.
bool DAG_transform_from_matrix(DagTransform& transform, const qxLinear::AffineMatrix& matrix,
                               bool keepPivots);

// Pivots are points of the parent's space. Moving one leaves the transform's matrix as it was; false, with
// nothing changed, when the transform presses space flat, so that the point has no place in the node's own
// space.
qxLinear::Point DAG_get_rotate_pivot(const DagTransform& transform);
qxLinear::Point DAG_get_scale_pivot(const DagTransform& transform);
bool DAG_transform_set_rotate_pivot(DagTransform& transform, const qxLinear::Point& pivot);
bool DAG_transform_set_scale_pivot(DagTransform& transform, const qxLinear::Point& pivot);
