// Smooth rings of lines and arcs, such as rounded rectangles.
#pragma once
#include "nurbs/fwd.h"

/// Where a ring has to begin for its arcs to lie beside those of another one. `near` tells about where that is, and is the answer where
/// they turn otherwise.
double MC_start_beside_arcs(const zq_spline& other, const zq_spline& ring, double near);
