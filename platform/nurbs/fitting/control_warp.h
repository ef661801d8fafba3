// Shapes that follow a warp by their control points. Neighbours needn't join any more: rigs use `fitWarped`.
#pragma once
#include "nurbs/fitting/warp.h"

namespace nurbs {

/// The control points themselves go along. That is quick, and near where the warp hardly bends between them. `leastSpans`: each way.
ZqOwned<zq_spline> warpControls(const zq_spline& spline, const Warp& warp, int leastSpans = 1);
ZqOwned<zq_surface> warpControls(const zq_surface& surface, const Warp& warp, int leastSpans = 1);

enum class ControlWarpKnots {
    Evenly,   ///< all spans are divided, each time into one part more
    AtWorst,  ///< the span is halved that is farthest off
};
/// The same with as many knots as the tolerance takes. `deviation` tells how far it is off at most, which is more where 40 passes don't
/// suffice for a curve, or 20 for a surface.
ZqOwned<zq_spline> warpControlsWithin(const zq_spline& spline, const Warp& warp, double tolerance,
                                      ControlWarpKnots knots, double& deviation);
ZqOwned<zq_surface> warpControlsWithin(const zq_surface& surface, const Warp& warp, double tolerance,
                                       ControlWarpKnots knots, double& deviation);

/// As near as its knots let it be to a few places of each span and to the normals there, after the warp.
ZqOwned<zq_surface> fitWarpedNormals(const zq_surface& surface, const Warp& warp, int leastSpans = 1);

}  // namespace nurbs
