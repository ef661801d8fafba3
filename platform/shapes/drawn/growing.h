// Curves that grow point by point. The operations answer false, with no change, where the curve can't grow: periodic and
// damaged ones, and points that lie where the curve ends already. Points are x, y, z and the weight, multiplied by it.
#pragma once
#include "nurbs/fwd.h"

/// Adds a control vertex. An evenly spaced curve stays so; else the new span is as long as the way between the last vertices.
bool MC_append_cv(zq_spline* spline, const double* point);

/// Lets the curve run on through a point, as smoothly as its degree has it; the change of its other spans fades quickly towards
/// the start, and ends at the last break. A part with weights behind that stays as it is, and goes on in its direction.
bool MC_append_edit_point(zq_spline* spline, const double* point);

/// Puts an edit point at t, in the same shape: a simple knot, or a break where a knot lies already.
bool MC_insert_edit_point(zq_spline* spline, double t);
