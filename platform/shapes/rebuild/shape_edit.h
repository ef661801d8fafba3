// Curves that are reshaped by hand: an end, or a place inside, moves, and what lies beside it follows smoothly. Weights
// stay.
#pragma once
#include <vector>

#include "base/linear/points.h"
#include "nurbs/fwd.h"

/// Moves an end of a curve; the whole curve follows, ever less towards its other end.
class MC_ShapeEdit {
 public:
    /// `degree` is that of the falloff: 1 for an even one, at most the curve's. The curve has to outlive the edit, with its
    /// knots.
    MC_ShapeEdit(zq_spline* curve, int degree, bool atEnd);

    /// From where the curve was at first, whatever moves came between. With `keepTangent`, its direction there stays as
    /// well, from degree 2 on. False for a curve and a degree that can't be used.
    bool moveEnd(const qxLinear::Vector& way, bool keepTangent = false);

 private:
    zq_spline* m_curve;
    const int m_degree;
    const bool m_atEnd;
    std::vector<double> m_before;
};

/// Drags the place at a parameter. The control points of its span follow, and so many more on each side.
class MC_PointDrag {
 public:
    /// `continuity` is what stays at the place: only the rest of the curve for 0, the first derivative for 1, the second one
    /// too for 2. It is lowered where there are too few points for it.
    MC_PointDrag(zq_spline* curve, double t, int continuity, int extraPoints);

    /// False for a place that the curve doesn't have.
    bool isUsable() const { return !m_shares.empty(); }
    bool translate(const qxLinear::Vector& way);  ///< from where it is

 private:
    zq_spline* m_curve;
    int m_first = 0;
    std::vector<double> m_shares;  ///< of the way, for one control point after the other
};

/// Moves places of a curve, and all of it smoothly along. With `rigid`, two places turn the curve about the one that moves less,
/// and scale it unless `keepScale` is set: that one stays, and the other comes to lie in its new direction. 1, or 0 and no change
/// where places share a parameter.
int MO_warp_spline_by_points(zq_spline* spline, int count, const qxLinear::Point* from,
                             const qxLinear::Point* to, const double* parameters, bool rigid, bool keepScale);
