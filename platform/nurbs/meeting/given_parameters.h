// What steady surfaces have in common, in the parameters of the surfaces that were given (`surfaces/steady_surface.h`).
#pragma once
#include "nurbs/meeting/sections.h"
#include "nurbs/surfaces/steady_surface.h"

namespace nurbs {

/// Curves on the surfaces are drawn anew, within the tolerance. False where one can't be.
bool toGivenParameters(zq_Hsegs& meeting, const SteadySurface& first, const SteadySurface& second,
                       double tolerance);

}  // namespace nurbs
