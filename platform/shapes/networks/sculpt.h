// Curves pull a finished patchwork into shape, and its joints stay as smooth as they are.
#pragma once
#include <functional>
#include <span>

#include "nurbs/build.h"

/// Surfaces move through the curves where these lie near them. The borders of the patchwork stay where they are; on neighbours they keep
/// their tangent planes and curvature as well. Answers how far the curves are off afterwards at most, all along each of them but for what
/// lies beyond the borders; negative, with nothing changed, where nothing can be pulled. `reaches`: how far beside each curve its pull is
/// felt, 1 for about the width of the surfaces there, down to 0.1 for a narrow ridge. Those that are missing are 1. `onlyTouched`: surfaces
/// without a curve stay, and those beside them go on meeting them as they do.
double MS_sculpt_patchwork(std::span<zq_surface* const> surfaces, std::span<const zq_spline* const> curves,
                           double gap, std::span<const zq_surface* const> neighbours = {},
                           std::span<const double> reaches = {}, bool onlyTouched = false);

/// A curve that pulls less than to itself: for shares of its parameters the strength tells how much of the way from the surfaces to it
/// counts. Null where none of them is near.
ZqOwned<zq_spline> MS_weakened_pull(std::span<zq_surface* const> surfaces, const zq_spline& curve,
                                    const std::function<double(double share)>& strength, double tolerance);
