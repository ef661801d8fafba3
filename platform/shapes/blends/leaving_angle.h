// The direction in which a curve that ends on a surface can run on into it with the least change.
#pragma once
#include <optional>

#include "nurbs/fwd.h"

/// Directions are told by their angle in the surface's parameters, in degrees from u on. Each round takes so many steps from one
/// end of the range to the other, and the next one looks around the best of them, until the range is no wider than the tolerance.
struct AngleSweep {
    double from = -90, to = 90;
    int steps = 16;
    double tolerance = 0.01;
};

/// Gives the start (0) or the end (1) of the curve the tangent and the curvature that the surface has at (u, v), its place there,
/// in the direction that moves the two points beside it the least. Answers the angle. Nothing, and no change, where no direction
/// will do or the range is that narrow to begin with.
std::optional<double> MS_sweep_direction_angle(zq_spline* curve, int end, const zq_surface* surface, double u,
                                               double v, const AngleSweep& sweep = {});
