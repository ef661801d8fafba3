#include "scene/places/world_matrices.h"

// GCC 12 sees uninitialized values where Eigen has none.
#pragma GCC diagnostic ignored "-Wmaybe-uninitialized"
#include <Eigen/Dense>
#include <algorithm>
#include <cmath>

#include "base/finite.h"
#include "base/os/memory.h"
#include "base/rounding.h"
#include "scene/hanging/node_records.h"
#include "scene/node.h"
#include "scene/places/construction_plane.h"
#include "scene/places/dag_path.h"
#include "scene/places/transform.h"
#include "scene/symmetry/symmetry.h"
#include "universe/universe.h"

using qxLinear::AffineMatrix;
using qxLinear::Point;
using qxLinear::Vector;

// ---- The node's own transform

namespace {

AffineMatrix rotationOf(const MO_Quaternion& q) {
    const Eigen::Matrix3d turned = Eigen::Quaterniond(q[3], q[0], q[1], q[2]).normalized().toRotationMatrix();
    AffineMatrix matrix;
    for (int i = 0; i < 3; ++i)
        for (int j = 0; j < 3; ++j) matrix[i][j] = turned(j, i);  // columns there, rows here
    return matrix;
}

AffineMatrix orNothing(const AffineMatrix& matrix) {
    const auto inverse = matrix.inverse();
    return inverse ? *inverse : AffineMatrix(0.0);
}

}  // namespace

AffineMatrix MO_local_affine(const Dag_node* node, const DagTransform& transform) {
    const auto frame = MO_get_node_quaternion(node);
    if (!frame) return DAG_transform_to_matrix(transform);

    DagTransform unscaled = transform;
    std::fill_n(unscaled.scale, 3, 1.0);
    std::fill_n(unscaled.negScalePivot, 3, 0.0);
    const AffineMatrix toFrame = rotationOf({-(*frame)[0], -(*frame)[1], -(*frame)[2], (*frame)[3]});
    AffineMatrix matrix = DAG_transform_to_matrix(unscaled);
    matrix.preMult(rotationOf(*frame));
    matrix.scale(transform.scale[0], transform.scale[1], transform.scale[2]);
    matrix.preMult(toFrame);
    matrix.translate(Vector(transform.negScalePivot));
    return matrix;
}

AffineMatrix MO_local_affine(const Dag_node* node) {
    return node ? MO_local_affine(node, *DAG_transform_ptr(node)) : AffineMatrix();
}

AffineMatrix MO_local_inverse_affine(const Dag_node* node) {
    return orNothing(MO_local_affine(node));
}

AffineMatrix MO_local_matrix_no_scale(const Dag_node* node) {
    DagTransform transform = DAG_transform_get(node);
    std::fill_n(transform.scale, 3, 1.0);
    std::fill_n(transform.negScalePivot, 3, 0.0);
    std::fill_n(transform.scalePivotPlusTranslation, 3, 0.0);
    return DAG_transform_to_matrix(transform);
}

AffineMatrix MO_local_matrix_scaled(const Dag_node* node, const DagTransform* reference, double factor) {
    const DagTransform identity, full = DAG_transform_get(node);
    if (!reference) reference = &identity;
    DagTransform part = full;
    for (auto triple : {&DagTransform::translation, &DagTransform::rotation, &DagTransform::scale})
        for (int i = 0; i < 3; ++i)
            (part.*triple)[i] =
                (reference->*triple)[i] + ((full.*triple)[i] - (reference->*triple)[i]) * factor;
    return MO_local_affine(node, part);
}

std::optional<MO_Quaternion> MO_get_node_quaternion(const Dag_node* node) {
    const auto* kept = DAG_record_on<MO_Quaternion>(node, HL_SCALE_ROTATION);
    return kept ? std::optional(*kept) : std::nullopt;
}

void MO_set_node_quaternion(Dag_node* node, const std::optional<MO_Quaternion>& quaternion) {
    if (!node || MO_get_node_quaternion(node) == quaternion) return;
    if (Hanger* standing = DAG_find_hanger(node, HL_SCALE_ROTATION)) DAG_delete_hanger(node, standing);
    if (!quaternion) return;
    auto* kept = qx::newRecord<MO_Quaternion>();
    *kept = *quaternion;
    DAG_add_hanger(node, HL_SCALE_ROTATION, -1, kept);
}

MO_Quaternion MO_rotation_quaternion(const AffineMatrix& rotation) {
    Eigen::Matrix3d matrix;
    for (int i = 0; i < 3; ++i)
        for (int j = 0; j < 3; ++j) matrix(j, i) = rotation[i][j];  // columns there, rows here
    const Eigen::Quaterniond q(matrix);
    return {q.x(), q.y(), q.z(), q.w()};
}

bool MO_has_scale_rotation(const Dag_node* node) {
    return MO_get_node_quaternion(node).has_value();
}

namespace {

/// A matrix is a stretch along three perpendicular directions and a rotation behind it.
struct Stretched {
    MO_Quaternion frame;
    Vector scale;
    AffineMatrix rotation;
};

Stretched stretchAndTurn(const AffineMatrix& matrix) {
    Eigen::Matrix3d m;
    for (int i = 0; i < 3; ++i)
        for (int j = 0; j < 3; ++j) m(i, j) = matrix[i][j];
    const Eigen::JacobiSVD<Eigen::Matrix3d> svd(m, Eigen::ComputeFullU | Eigen::ComputeFullV);
    Eigen::Matrix3d u = svd.matrixU(), v = svd.matrixV();
    if (u.determinant() < 0) u = -u, v = -v;
    Eigen::Vector3d scale = svd.singularValues();
    if (v.determinant() < 0) v = -v, scale = -scale;  // a mirrored matrix is a rotation and negative scales

    // Rows: p u s v' = (p u s u') (u v'), and u takes a point into the frame.
    const Eigen::Quaterniond frame{u};
    const Eigen::Matrix3d turn = u * v.transpose();
    Stretched result{{frame.x(), frame.y(), frame.z(), frame.w()}, {scale[0], scale[1], scale[2]}, {}};
    for (int i = 0; i < 3; ++i)
        for (int j = 0; j < 3; ++j) result.rotation[i][j] = turn(i, j);
    return result;
}

}  // namespace

bool MO_set_transform_from_affine(const AffineMatrix& matrix, Dag_node* node) {
    if (!node || !qx::areFinite(matrix.data(), 12)) return false;

    Point translation;
    Vector scale, rotation, shear;
    std::optional<MO_Quaternion> frame;
    if (!hearthDecompose(matrix, translation, scale, rotation, shear) || shear.length() > qx::kNoise) {
        const Stretched parts = stretchAndTurn(matrix);
        Vector unit;
        hearthDecompose(parts.rotation, translation, unit, rotation, shear);
        translation = matrix.translation();
        scale = parts.scale;
        frame = parts.frame;
    }
    DagTransform transform;
    for (int i = 0; i < 3; ++i) {
        transform.translation[i] = translation[i];
        transform.rotation[i] = rotation[i];
        transform.scale[i] = scale[i];
    }
    MO_set_node_quaternion(node, frame);
    DAG_transform_set(node, transform);
    return true;
}

// ---- Through the ancestors

namespace {

AffineMatrix globalMatrix(const Dag_node* node, const Dag_path* path, bool own, bool withPlane) {
    AffineMatrix matrix;
    if (!node) return matrix;
    if (own) matrix = MO_local_affine(node);
    const Dag_node* world = VO_getWorld();
    if (node == world) return matrix;
    if (const Dag_node* right = MO_symm_resting(node, path)) matrix.postMult(MO_local_affine(right));
    // The world node takes part as the plane alone, also for nodes that lie below it.
    for (const Dag_node* group = MO_dag_path_parent(node, path); group && group != world;
         group = MO_dag_path_parent(group, path))
        matrix.postMult(MO_local_affine(group));
    if (withPlane && MO_cplane_is_active()) matrix.postMult(MO_local_affine(world));
    return matrix;
}

}  // namespace

AffineMatrix MO_global_affine(const Dag_node* node, bool own) {
    return globalMatrix(node, nullptr, own, true);
}
AffineMatrix MO_true_global_affine(const Dag_node* node, bool own) {
    return globalMatrix(node, nullptr, own, false);
}
AffineMatrix MO_inverse_global_affine(const Dag_node* node, bool own) {
    return orNothing(MO_global_affine(node, own));
}
AffineMatrix MO_true_inverse_global_affine(const Dag_node* node, bool own) {
    return orNothing(MO_true_global_affine(node, own));
}
AffineMatrix MO_path_plain_global_affine(const Dag_node* node, const Dag_path* path, bool own) {
    return globalMatrix(node, path, own, true);
}
AffineMatrix MO_path_global_affine(const Dag_node* node, const Dag_path* path, bool own) {
    return globalMatrix(node, path, own, false);
}
AffineMatrix MO_path_inverse_global_affine(const Dag_node* node, const Dag_path* path, bool own) {
    return orNothing(MO_path_global_affine(node, path, own));
}

AffineMatrix MO_path_plain_inverse_global_affine(const Dag_node* node, const Dag_path* path, bool own) {
    return orNothing(MO_path_plain_global_affine(node, path, own));
}
AffineMatrix MO_dag_path_local_product(std::span<Dag_node* const> way, bool own) {
    if (!own && !way.empty()) way = way.first(way.size() - 1);
    AffineMatrix matrix;
    for (const Dag_node* node : way) matrix.preMult(MO_local_affine(node));
    return matrix;
}

// ---- Lengths

double MO_matrix_scale_length(const AffineMatrix& matrix, double length, bool smallest) {
    const auto [shortest, longest] =
        std::minmax({matrix.axis(0).length(), matrix.axis(1).length(), matrix.axis(2).length()});
    return length * (smallest ? shortest : longest);
}

double DU_divide_by_matrix_scale(const AffineMatrix& matrix, double length) {
    constexpr double kSmallest = 1e-2;
    const double scale = MO_matrix_scale_length(matrix, 1, false);
    return scale > kSmallest ? length / scale : length;
}

double MO_world_to_local_length(const Dag_node* node, double length) {
    return MO_matrix_scale_length(MO_inverse_global_affine(node, true), length, true);
}
double MO_local_to_world_length(const Dag_node* node, double length) {
    return MO_matrix_scale_length(MO_global_affine(node, true), length, false);
}
double MO_instance_world_to_local_length(const Dag_node* node, const Dag_path* path, double length) {
    return MO_matrix_scale_length(MO_path_inverse_global_affine(node, path, true), length, true);
}
double MO_instance_local_to_world_length(const Dag_node* node, const Dag_path* path, double length) {
    return MO_matrix_scale_length(MO_path_global_affine(node, path, true), length, false);
}

// ---- Pivots

Point MO_rotate_pivot_through(const Dag_node* node, const AffineMatrix& matrix) {
    return DAG_get_rotate_pivot(DAG_transform_get(node)) * matrix;
}
qxLinear::PointFlt MO_rotate_pivot_through(const Dag_node* node, const qxLinear::AffineMatrixFlt& matrix) {
    return qxLinear::PointFlt(DAG_get_rotate_pivot(DAG_transform_get(node))) * matrix;
}
Point MO_scale_pivot_through(const Dag_node* node, const AffineMatrix& matrix) {
    return MO_get_local_scale_pivot(node) * matrix;
}

Point MO_get_world_rotate_pivot(const Dag_node* node) {
    return MO_rotate_pivot_through(node, MO_global_affine(node, false));
}
Point MO_get_world_scale_pivot(const Dag_node* node) {
    return MO_scale_pivot_through(node, MO_global_affine(node, true));
}
Point MO_get_path_rotate_pivot(const Dag_node* node, const Dag_path* path) {
    return MO_rotate_pivot_through(node, MO_path_plain_global_affine(node, path, false));
}
Point MO_get_local_rotate_pivot(const Dag_node* node) {
    return MO_rotate_pivot_through(node, MO_local_inverse_affine(node));
}
Point MO_get_local_scale_pivot(const Dag_node* node) {
    const DagTransform transform = DAG_transform_get(node);
    return {-transform.negScalePivot[0], -transform.negScalePivot[1], -transform.negScalePivot[2]};
}

void MO_set_local_pivots(Dag_node* node, const Point& point) {
    if (!node) return;
    DagTransform transform = *DAG_transform_ptr(node);
    for (int i = 0; i < 3; ++i) {
        transform.negRotatePivot[i] = transform.negScalePivot[i] = -point[i];
        transform.rotatePivotPlusTranslation[i] = transform.scalePivotPlusTranslation[i] = point[i];
    }
    DAG_transform_set(node, transform);
}
