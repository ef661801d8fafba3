// Knots across which a surface's slopes leap, though it may be smooth there: where an arc goes on from a line, or at a crease.
#pragma once
#include "nurbs/build.h"

namespace nurbs {

/// Somewhere along the knot, by more than that share of both.
bool slopesLeapAt(const zq_surface& surface, bool inV, double t, double share = 1e-6);

}  // namespace nurbs
