// What steady surfaces have in common, in the parameters of the surfaces that were given (`surfaces/steady_surface.h`).
#pragma once
#include "nurbs/meeting/sections.h"
#include "nurbs/surfaces/steady_surface.h"

namespace nurbs {

/// A curve in the parameters of one surface, drawn anew in those of the other within the tolerance. Null where it can't be.
ZqOwned<zq_spline> toSteadyParameters(const SteadySurface& surface, const zq_spline& curve, double tolerance);
ZqOwned<zq_spline> toGivenParameters(const SteadySurface& surface, const zq_spline& curve, double tolerance);

/// Curves on the surfaces are drawn anew, within the tolerance. False where one can't be.
bool toGivenParameters(zq_Hsegs& meeting, const SteadySurface& first, const SteadySurface& second,
                       double tolerance);

}  // namespace nurbs
