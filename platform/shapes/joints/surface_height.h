// How a surface bends at a place, whatever its parameters are: as a height above its tangent plane, told by seven numbers.
#pragma once
#include <array>
#include <optional>

#include "base/linear/points.h"
#include "nurbs/fwd.h"

class SurfaceHeight {
 public:
    /// A plane.
    SurfaceHeight() = default;
    /// With two axes of length 1 at right angles, by xx, xy and yy, and by xxx, xxy, xyy and yyy.
    SurfaceHeight(const qxLinear::Vector& x, const qxLinear::Vector& y, const std::array<double, 3>& bend,
                  const std::array<double, 4>& change)
        : m_x(x), m_y(y), m_bend(bend), m_change(change) {}

    /// Around a place with this normal, where parameters don't tell: on a collapsed side, in a corner whose sides run on into each
    /// other, where control points lie on top of each other. `whole[0]`: a line of all u is that one place; `whole[1]`: of all v.
    /// Nothing where its curvature has no bounds.
    static std::optional<SurfaceHeight> around(const zq_surface& surface, const std::array<double, 2>& uv,
                                               const std::array<bool, 2>& whole,
                                               const qxLinear::Vector& normal);

    /// The four numbers of the change, from its third derivatives along x, y, x + y and x - y.
    static std::array<double, 4> changesAlong(double x, double y, double sum, double difference);

    /// The second and the third derivative along this way, with the last direction left open: times the way itself they are the
    /// height's.
    qxLinear::Vector second(const qxLinear::Vector& way) const;
    qxLinear::Vector third(const qxLinear::Vector& way) const;
    /// The same surface, seen from behind.
    SurfaceHeight fromBehind() const {
        SurfaceHeight other = *this;
        for (double& number : other.m_bend) number = -number;
        for (double& number : other.m_change) number = -number;
        return other;
    }
    /// The strongest curvature in any direction.
    double strongest() const;

 private:
    qxLinear::Vector m_x, m_y;
    std::array<double, 3> m_bend{};
    std::array<double, 4> m_change{};
};
