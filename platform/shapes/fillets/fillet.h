// Curves that round the corner between two others, in a plane.
#pragma once
#include <array>
#include <optional>

#include "base/linear/points.h"
#include "nurbs/build.h"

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

/// Where to look for a fillet: from the corner between the curves a little way into the longer part of each.
std::array<double, 2> MO_fillet_places(const zq_spline& a, const zq_spline& b,
                                       const std::array<double, 2>& radii);
/// Whether the fillet goes on from the part before the place where it touches, and not from the part behind it.
bool MO_fillet_keeps_start(const MO_FilletSide& side, const zq_spline& fillet, bool isSecond);

/// Where a closed curve leads into the corner, on from the place where the fillet touches it. Nothing for others, which end there.
std::optional<double> MO_fillet_corner(const MO_FilletSide& side, bool keepsStart, const zq_spline& other);

/// How a free curve between two others leaves them.
struct CornerShape {
    double depth = 0.5;  ///< how far it reaches into the corner: 0 not at all, 1 right to its tip
    double bias = 0;     ///< towards the first side for -1, to the second for 1
    bool meetsRays =
        false;  ///< the corner is where both tangents come nearest to each other, not in the middle between the sides
};
/// A cubic of two spans from where the first curve is at its t to where the second one is, along both tangents.
ZqOwned<zq_spline> MO_fillet_curve_from_params(const zq_spline& a, double atA, const zq_spline& b, double atB,
                                               const CornerShape& shape);
