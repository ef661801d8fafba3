// Curves pull a finished patchwork into shape, and its joints stay as smooth as they are.
#pragma once
#include <span>

#include "nurbs/fwd.h"

/// Surfaces move through the curves where these lie near them; the borders of the patchwork stay. Answers how far the curves are off
/// afterwards at most; negative, with nothing changed, where none is near, or there is no solution.
double MS_sculpt_patchwork(std::span<zq_surface* const> surfaces, std::span<const zq_spline* const> curves,
                           double gap);
