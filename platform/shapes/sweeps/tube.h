// Round tubes along a curve, of one radius or a changing one.
#pragma once
#include <functional>

#include "shapes/sweeps/sections.h"

struct TubeOptions {
    double tolerance = 0.01;
    bool isSingleSpan = false;  ///< along the curve: as near as one span comes
};

/// As if a ball of that radius had rolled along: it is everywhere so far from the curve. `radius` is asked for the curve's parameters. At
/// corners it is cut as a bar is. No surface without a curve, for radii that aren't above 0, that grow faster than the curve runs, or that
/// don't fit into a bend, or between two corners.
SectionFit MO_tube_surface(const zq_spline& rail, const std::function<double(double t)>& radius,
                           const TubeOptions& options = {});
