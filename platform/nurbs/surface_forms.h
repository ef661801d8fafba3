// What a surface's numbers mean. Edits happen in place and answer 0, or -1 for null.
#pragma once
#include "nurbs/fwd.h"

/// Gives every control point the weight 1. Nothing to do for a rational surface.
int zq_srf_to_rat(zq_surface* surface);
