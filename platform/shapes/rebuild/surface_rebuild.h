// Surfaces rebuilt on other knots, as near as these allow. Corners and poles stay, and weights where they help.
//
// Within the tolerance, the slopes of their edges stay as well. `deviation` (may be null) tells how far the new surface is off at most, at
// equal parameters. Null for unusable input, and where a closed direction has too few points left to go round.
#pragma once
#include "nurbs/build.h"
#include "nurbs/fitting/fit.h"

/// With the degrees, knots and domain of another surface. Shapes that these can have come out exactly.
ZqOwned<zq_surface> MS_rebuild_srf_match(const zq_surface* surface, const zq_surface* other, double tolerance,
                                         double* deviation = nullptr);
enum class Weights { WhereTheyHelp, None };
/// With so many even spans of a degree; no spans leave a direction as it is.
ZqOwned<zq_surface> MS_rebuild_srf_uniform(const zq_surface* surface, nurbs::EvenSpans u, nurbs::EvenSpans v,
                                           double tolerance, double* deviation = nullptr,
                                           Weights weights = Weights::WhereTheyHelp);
/// With each inner knot of a direction only once.
ZqOwned<zq_surface> MS_remove_multiknots(const zq_surface* surface, bool inU, bool inV, double tolerance,
                                         double* deviation = nullptr);

/// Where the other surface runs on into itself without a crease, this one does so, too. It has to close there already.
void MS_smooth_seams(zq_surface& surface, const zq_surface& like);
