// How a surface bends where its parameters don't tell: on a collapsed side, in a corner whose sides run on into each other, where
// control points lie on top of each other.
#pragma once
#include <Eigen/Dense>
#include <array>
#include <optional>

#include "nurbs/fwd.h"

/// The surface as a height above its tangent plane.
class SurfaceHeight {
 public:
    /// Around a place with this normal. `whole[0]`: a line of all u is that one place; `whole[1]`: of all v. Nothing where its
    /// curvature has no bounds.
    static std::optional<SurfaceHeight> around(const zq_surface& surface, const std::array<double, 2>& uv,
                                               const std::array<bool, 2>& whole,
                                               const Eigen::Vector3d& normal);

    /// The second and third derivative of the height below what moves with these first and second ones.
    double second(const Eigen::Vector3d& velocity) const;
    double third(const Eigen::Vector3d& velocity, const Eigen::Vector3d& acceleration) const;

 private:
    Eigen::Matrix<double, 2, 3> m_plane;  ///< from space to x and y
    Eigen::Matrix2d m_bend;
    Eigen::Vector4d m_change;  ///< by xxx, xxy, xyy and yyy
};
