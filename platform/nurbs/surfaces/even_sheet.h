// Surfaces whose places depend evenly on their parameters, as a parallelogram's do. What is drawn on one is the same curve in another
// frame: exact, with its own degree, knots and weights.
#pragma once
#include <optional>

#include "base/linear/points.h"
#include "nurbs/build.h"

namespace nurbs {

struct EvenSheet {
    qxLinear::Point origin;  ///< where both parameters are 0
    qxLinear::Vector u, v;   ///< how far a place moves with each

    /// In space, from a curve in the parameters. Null for one that can't be used.
    ZqOwned<zq_spline> inSpace(const zq_spline& uvCurve) const;
    /// In the parameters, from a curve in space that lies on the sheet, or in front of it as one looks along its normal.
    ZqOwned<zq_spline> inParameters(const zq_spline& curve) const;
};

/// None for surfaces that leave such a sheet by more than the tolerance, and for those without an area.
std::optional<EvenSheet> evenSheet(const zq_surface& surface, double tolerance);
/// The same for how a surface looks from afar, along a direction of length 1: a hood drawn over an even grid may bulge towards the eye.
/// The sheet lies across the direction.
std::optional<EvenSheet> evenSheetSeen(const zq_surface& surface, const qxLinear::Vector& direction,
                                       double tolerance);

}  // namespace nurbs
