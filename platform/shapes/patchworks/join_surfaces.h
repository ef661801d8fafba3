// Surfaces joined smoothly, as curves are in curves/segments.h: the joint keeps so many copies of its knot, 1 for the smoothest. Where
// the surfaces don't run on into each other, they change beside the joint, as little as that takes.
#pragma once
#include "nurbs/build.h"

/// b behind a, in u or v, as a new surface on a's parameters. Null where they don't fit together.
ZqOwned<zq_surface> MS_join_surfaces(const zq_surface* a, const zq_surface* b, bool inV, int copies);

/// A copy with a multiple knot made simple, whose shape stays as it is on one side of that: behind the knot, or before it. The other side
/// runs on from there, and gives way no further than that. Where a simple knot alone would let it swing, the copies spread out over its
/// next span. Null where there is no multiple knot, or no calm way.
ZqOwned<zq_surface> MS_smooth_multiple_knot(const zq_surface* surface, double t, bool inV, bool keepsBehind,
                                            double mostMoved);
