// Curves in space from two drawings: what each shows is how they look along its axis.
#pragma once
#include <vector>

#include "nurbs/build.h"

/// Both drawings show the height along the third axis; what one of them lacks isn't there. Axes are 0 for x to 2 for z. A drawing's own
/// place on its axis doesn't count. Each curve lies within the tolerance; a closed drawing, and one that comes back to a height, may
/// give several. Where both run level at the same height, a straight line joins what lies before and behind. None for drawings that
/// have nothing in common, or can't be used.
std::vector<ZqOwned<zq_spline>> MC_combine_drawings(const zq_spline& a, int axisA, const zq_spline& b,
                                                    int axisB, double tolerance);
