// Curves changed by their edit points and by the lengths of their spans, as users do it who see nothing else of them. False, with nothing
// changed, for damaged curves and numbers that can't be.
#pragma once
#include <span>

#include "nurbs/fwd.h"

/// Lets the curve pass through these points at its knots, from the one with this number on; 0 is the start. All other edit points stay.
/// For curves of degree 1 and cubics with simple knots and without weights; the change of a cubic's other spans fades quickly. Each point
/// has as many coordinates as the curve.
bool MC_move_edit_points(zq_spline* spline, int first, std::span<const double> points);

/// Makes one span as long, by its parameters; what lies behind it moves along. The control points stay, so the shape changes a little.
bool MC_set_span_length(zq_spline* spline, int span, double length);
