// Curves that were joined from lines and arcs: so are their offsets.
#pragma once
#include "base/linear/points.h"
#include "nurbs/build.h"

/// In the plane across the normal, to the left, with the curve's own knots and weights. Null for other curves, for those with corners, and
/// where an arc has no room.
ZqOwned<zq_spline> MC_offset_arcs(const zq_spline& curve, const qxLinear::Vector& normal, double distance);
