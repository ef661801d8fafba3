// Closed sections of which one has other corners than the next, as where a duct leads from a rectangle over a triangle to a circle.
#pragma once
#include <span>

#include "nurbs/fwd.h"

/// Places that belong together get the same parameters, and all rings begin at such a place. It doesn't matter where they began, nor at
/// which end the row does. They run the same way round, and one of them has corners.
void MC_bring_unlike_together(std::span<zq_spline* const> rings);
