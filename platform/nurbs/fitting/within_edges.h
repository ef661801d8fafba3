// Fitted curves in a surface's parameters stay on it: what leaves it beside an edge, by less than the tolerance, would be cut off there.
#pragma once
#include "nurbs/fwd.h"

namespace nurbs {

/// Moves control points so that u (0) or v (1) keeps between two values wherever it leaves them by no more than `most`.
void keepWithin(zq_spline& uvCurve, int direction, double from, double to, double most);

}  // namespace nurbs
