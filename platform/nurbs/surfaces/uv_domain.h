// The parameters of a surface: from where to where they go, and which of them go round.
#pragma once
#include <algorithm>
#include <array>

#include "nurbs/fwd.h"

namespace nurbs {

using UvPoint = std::array<double, 2>;

/// Where the shape closes its parameters go round, though the surface may not say so of itself. Directions are u (0) and v (1).
class UvDomain {
 public:
    explicit UvDomain(const zq_surface& surface);

    double start(int direction) const { return m_start[direction]; }
    double end(int direction) const { return m_end[direction]; }
    double size(int direction) const { return m_end[direction] - m_start[direction]; }
    bool closes(int direction) const { return m_closes[direction]; }
    bool closesAnywhere() const { return m_closes[0] || m_closes[1]; }

    /// How far two places lie apart, by the shorter way round.
    double distance(const double* a, const double* b) const;
    double distance(double a, double b, int direction) const;
    /// Moves parameters by whole periods to where they lie nearest to others.
    void moveNear(const double* near, double* uv) const;
    /// Where parameters that have gone round lie in the domain.
    UvPoint rolledUp(const double* uv) const;

    /// As much of a step as the domain leaves.
    double insideDomain(double from, double step, int direction) const {
        return std::clamp(step, m_start[direction] - from, m_end[direction] - from);
    }
    double intoDomain(double t, int direction) const {
        return std::clamp(t, m_start[direction], m_end[direction]);
    }
    /// Whether parameters can't go on there.
    bool isOnBorder(const double* uv, int direction) const {
        return !m_closes[direction] &&
               (uv[direction] <= m_start[direction] || uv[direction] >= m_end[direction]);
    }

 private:
    double m_start[2] = {}, m_end[2] = {};
    bool m_closes[2] = {};
};

}  // namespace nurbs
