// Curves made of other curves' control points, one by one.
#pragma once
#include <functional>

#include "nurbs/fwd.h"

/// Each control point of b becomes s times that of a plus t times its own; weights are multiplied. Without b a new curve is
/// made of a alone. Answers b or the new one; null, and no change, for curves that don't have the same number of points.
zq_spline* MO_bs_cv_blend(double s, const zq_spline* a, double t, zq_spline* b = nullptr);

/// A copy of a whose coordinates are made of both curves'. `onA` is the parameter at which a comes nearest to its control
/// point. Null for curves of different degree, spans or dimension.
using MO_CombineCvs = std::function<double(double a, double b, double onA)>;
zq_spline* MO_bs_cv_combine(const zq_spline* a, const zq_spline* b, const MO_CombineCvs& combine);

/// Moves control points that lie outside of a box onto its sides. True when there were any.
bool MO_bs_clamp_to_box(zq_spline* spline, const double* low, const double* high);
bool MO_crv_clamp_to_box(zq_curve* curve, const double* low, const double* high);
