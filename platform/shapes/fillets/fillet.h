// Curves that round the corner between two others, in a plane.
#pragma once
#include <optional>

#include "base/linear/points.h"
#include "nurbs/fwd.h"

/// One of the two. Its parameter comes in as a place near the corner and goes out as the one where the fillet touches it.
struct MO_FilletSide {
    const zq_spline* curve = nullptr;
    double t = 0;
    double radius =
        0;  ///< the fillet lies to the right, seen from where the normal points to; to the left when negative
};

/// The centre: the place next to where both come in that has its distance from either one. With `autoSide`, each fillet lies
/// towards the other curve. Nothing when there is no such place; the sides are then unchanged.
std::optional<qxLinear::Point> MO_fillet_crv_solve(MO_FilletSide& a, MO_FilletSide& b,
                                                   const qxLinear::Vector& normal, bool autoSide);

/// A circular arc from a to b, or for different radii the conic next to one. Null when there is none.
zq_spline* MO_fillet_crv_circular(MO_FilletSide& a, MO_FilletSide& b, const qxLinear::Vector& normal,
                                  bool autoSide);
/// A cubic on [0, 1]. `knee` is the radius of curvature that it has in its middle: that of the sides makes it all but an
/// arc. It goes out as the least one that the corner allows, which smaller wishes become.
zq_spline* MO_fillet_crv_freeform(MO_FilletSide& a, MO_FilletSide& b, const qxLinear::Vector& normal,
                                  bool autoSide, double& knee);
