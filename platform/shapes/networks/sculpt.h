// Curves pull a finished patchwork into shape, and its joints stay as smooth as they are.
#pragma once
#include <span>

#include "nurbs/fwd.h"

/// Surfaces move through the curves where these lie near them. The borders of the patchwork stay where they are; on neighbours they keep
/// their tangent planes and curvature as well. Answers how far the curves are off afterwards at most, all along each of them but for what
/// lies beyond the borders; negative, with nothing changed, where nothing can be pulled. `reaches`: how far beside each curve its pull is
/// felt, 1 for about the width of the surfaces there, down to 0.1 for a narrow ridge. Those that are missing are 1.
double MS_sculpt_patchwork(std::span<zq_surface* const> surfaces, std::span<const zq_spline* const> curves,
                           double gap, std::span<const zq_surface* const> neighbours = {},
                           std::span<const double> reaches = {});
