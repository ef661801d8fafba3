// Surfaces joined smoothly, as curves are in curves/segments.h: the joint keeps so many copies of its knot, 1 for the smoothest. Where
// the surfaces don't run on into each other, they change beside the joint, as little as that takes.
#pragma once
#include "nurbs/build.h"

/// b behind a, in u or v, as a new surface on a's parameters. Null where they don't fit together.
ZqOwned<zq_surface> MS_join_surfaces(const zq_surface* a, const zq_surface* b, bool inV, int copies);

/// A copy with a multiple knot made simple. Null where there is none. `deviation` (may be null) tells how far that moved it at most.
ZqOwned<zq_surface> MS_smooth_multiple_knot(const zq_surface* surface, double t, bool inV,
                                            double* deviation = nullptr);
