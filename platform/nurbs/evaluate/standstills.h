// Where curves lead also from places where they stand still, as at an end with two control points in one place.
#pragma once
#include "base/linear/points.h"
#include "nurbs/fwd.h"
#include "nurbs/numbers/basis.h"

namespace nurbs {

/// The unit tangent that arrives at t (left) or leaves it. Where the spline stands still, it is the limit from that side. False when there
/// is no more of it than a point, and outside its domain.
bool unitTangent(const zq_spline& spline, double t, Side side, double* P, double* tangent);

/// Towards higher parameters, and of length 1. At the end it is the way that the curve has come.
qxLinear::Vector directionAt(const zq_spline& curve, double t);

/// The same in space for a curve in the parameters of a surface, also from where that stands still.
qxLinear::Vector directionOn(const zq_surface& surface, const zq_spline& uvCurve, double t);

/// Whether the first derivative is nothing beside the next ones.
bool isAtRest(const zq_spline& spline, double t, const qxLinear::Vector& first,
              const qxLinear::Vector& second, const qxLinear::Vector& third);

/// How a curve goes on: the first two derivatives. Where it stands still, they are those of the same shape at speed 1, as far as it has
/// them: the curvature is mostly infinite there.
struct Onward {
    qxLinear::Vector first, second;
    int order = 0;  ///< so many derivatives can be followed; 3 where it moves
};
Onward onwardAt(const zq_spline& curve, double t);

}  // namespace nurbs
