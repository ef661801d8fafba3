/*
 * Converts between the ways of telling a chain's bending plane: a vector with a twist, three
 * angles, and the normal stored in the reach data. IK_rest_plane and IK_plane_vector are built on
 * the same layout, in which the entry at plane.axis is the twist and the other two turn that axis
 * into the vector.
 */
#include "animation/skeletons/ik/plane.h"

#include <algorithm>
#include <cmath>

#include "base/rounding.h"
#include "scene/places/transform.h"
#include "shapes/matrices.h"

using qxLinear::AffineMatrix;
using qxLinear::Normal;
using qxLinear::toDegrees;
using qxLinear::Vector;

AffineMatrix IK_turn_between(const Vector& from, const Vector& to) {
    double turn[4][4];
    GM_get_vector_rotation(from.data(), to.data(), turn);
    return AffineMatrix(turn);
}

std::optional<double> IK_angle_about(const Normal& axis, const Vector& from, const Vector& to) {
    const Vector a = from - project(from, axis), b = to - project(to, axis);
    // What is left after removing the part along the axis must not vanish beside the vector's own
    // length. Zero vectors fail this too.
    if (!(a.length() > qx::kNothing * from.length()) || !(b.length() > qx::kNothing * to.length()))
        return std::nullopt;
    // The sign follows the axis: about z, from x to y gives pi / 2 and from y to x gives -pi / 2.
    return std::atan2(dot(axis, cross(a, b)), dot(a, b));
}

std::optional<double> IK_twist_angle(const TsingleChainData& reach, const Vector& vector, const Vector& way,
                                     const AffineMatrix& root) {
    const auto angle = IK_angle_about(Normal(way), cross(vector, way), reach.planeNormal * root);
    if (!angle) return std::nullopt;
    return toDegrees(*angle) + (*angle < 0 ? 360 : 0);
}

Vector IK_plane_vector(const TikPlane& plane) {
    Vector degrees = plane.degrees;
    // The twist is no part of the direction, so it is cleared before turning the axis.
    degrees[plane.axis] = 0;
    return Vector::axis(plane.axis) * DAG_rotation_to_matrix(degrees);
}

Vector IK_angles_from_direction(const Normal& p, int axis) {
    // Rounding can leave a component just above 1, for which asin would give NaN.
    const auto sine = [](double value) { return toDegrees(std::asin(std::clamp(value, -1.0, 1.0))); };
    if (axis == 0) return {0, -sine(p.z()), toDegrees(std::atan2(p.y(), p.x()))};
    if (axis == 1) return {sine(p.z()), 0, toDegrees(std::atan2(-p.x(), p.y()))};
    return {-sine(p.y()), toDegrees(std::atan2(p.x(), p.z())), 0};
}

TikPlane IK_rest_plane(const TsingleChainData& reach, const AffineMatrix& root) {
    const Normal normal(reach.planeNormal * root);
    int axis = 0;
    // Taking the largest component keeps the asin angle within 45 degrees and atan2 away from (0,
    // 0).
    for (int i = 1; i < 3; ++i)
        if (std::abs(normal[i]) > std::abs(normal[axis])) axis = i;
    TikPlane plane{IK_angles_from_direction(normal, axis), axis};
    plane.degrees[axis] = 90;
    return plane;
}
