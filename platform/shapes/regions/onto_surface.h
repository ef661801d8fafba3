// Loops in a surface's parameters that reach out of it by a hair, as those of other programs do.
#pragma once
#include <vector>

#include "nurbs/fwd.h"

/// They run along the surface's sides there. Across a seam they may run on. False, with all of them as they were, where one
/// reaches farther than a thousandth of the surface.
bool bringOntoSurface(std::vector<zq_curve*>& loops, const zq_surface& surface);
