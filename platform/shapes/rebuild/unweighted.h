// Curves without weights, for receivers that can't read any.
#pragma once
#include "nurbs/fwd.h"

/// Makes a cubic without weights of any curve, within the tolerance; its parameters stay. One without weights, of degree 3 at
/// most, keeps its shape exactly. False, with nothing changed, when that takes too many spans.
bool MO_make_curve_cubic(zq_spline* spline, double tolerance);

/// Gives every control vertex the weight 1. A curve whose weights shape it becomes a cubic within the tolerance, finer on
/// small curves; its parameters stay. False, with nothing changed, when that can't be had.
bool MO_make_curve_nonrational(zq_spline* spline, double tolerance);
