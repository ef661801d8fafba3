// Where curves and surfaces are at a parameter, and where their control points lie, as points and vectors. Other dimensions than
// three are cut off or filled with 0. What can't be evaluated lies in the origin and has no direction.
#pragma once
#include "base/linear/points.h"
#include "nurbs/fwd.h"

namespace nurbs {

qxLinear::Point pointAt(const zq_spline& curve, double t);
qxLinear::Point pointAt(const zq_surface& surface, double u, double v);
/// The derivative: towards higher parameters, and as long as the curve is fast.
qxLinear::Vector wayAt(const zq_spline& curve, double t);
/// Of length 1. Poles have one too.
qxLinear::Vector normalAt(const zq_surface& surface, double u, double v);

/// Without the weight that is stored in it.
qxLinear::Point controlPoint(const zq_spline& curve, int i);
qxLinear::Point controlPoint(const zq_surface& surface, int i, int j);

}  // namespace nurbs
