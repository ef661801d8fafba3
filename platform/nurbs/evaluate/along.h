// How a curve on a surface moves in space.
#pragma once
#include "nurbs/fwd.h"

namespace nurbs {

/// A surface's point and first three derivatives along a way through its parameters: from (u, v) with this velocity and this
/// acceleration, 3 doubles each. False where the surface can't be evaluated.
bool evaluateAlong(const zq_surface& surface, const double uv[2], const double velocity[2],
                   const double acceleration[2], double out[12]);

}  // namespace nurbs
