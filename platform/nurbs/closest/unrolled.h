// A surface whose closed directions go round without end: a way over a seam runs on in its parameters.
#pragma once
#include <algorithm>
#include <array>

#include "nurbs/evaluate/evaluate.h"

namespace nurbs {

class Unrolled {
 public:
    explicit Unrolled(const zq_surface& surface);

    bool at(const double* uv, int order, double* out) const;
    /// Where parameters that have gone round lie in the domain.
    std::array<double, 2> rolledUp(const double* uv) const;
    /// As much of a step in u (0) or v (1) as the domain leaves.
    double insideDomain(double from, double step, int direction) const {
        return std::clamp(step, m_start[direction] - from, m_end[direction] - from);
    }
    double intoDomain(double t, int direction) const {
        return std::clamp(t, m_start[direction], m_end[direction]);
    }
    /// Whether u (0) or v (1) can't go on there.
    bool isOnBorder(const double* uv, int direction) const {
        return m_period[direction] == 0 &&
               (uv[direction] <= m_start[direction] || uv[direction] >= m_end[direction]);
    }
    /// Moves parameters by whole periods to where they lie nearest to others.
    void moveNear(const double* near, double* uv) const;
    /// How long the way between two places is, by that through the middle of their parameters: where the surface folds back onto
    /// itself, places on two sheets may touch in space. Infinite for no numbers.
    double wayBetween(const double* from, const double* to) const;

 private:
    SurfaceView m_view;
    double m_start[2], m_end[2], m_period[2];  ///< the period is 0 where it doesn't close
};

}  // namespace nurbs
