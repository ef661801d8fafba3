// Curves made of numbers and points. The new ones belong to the caller; null for input that makes no curve.
#pragma once
#include <span>

#include "base/linear/points.h"
#include "nurbs/curves/points.h"
#include "nurbs/fwd.h"

/// A circular arc.
struct MC_Arc {
    double radius = 0;
    double sweep = 0;  ///< degrees
    double centre[3] = {}, start[3] = {}, end[3] = {}, normal[3] = {};
};

// About the z axis, from one angle to another, in radians, without weights

/// Evenly spaced spans that pass the circle at their knots. A whole turn is periodic, and there is no more than one. Spans
/// of a third of a turn and less make a circle.
zq_spline* MO_circle_bs(double radius, int spans, double from, double to, int degree);
/// The same with corners, over any number of turns.
zq_spline* MO_circle_polyline(double radius, int spans, double from, double to);
/// Rises evenly, by the pitch in each turn; its height is 0 at the angle 0.
zq_spline* MO_helix(double radius, double pitch, int spans, double from, double to, int degree);

// To points

/// A circular arc that leaves a curve in its direction (side 1) or against it (-1) and ends in a point; the shorter one of
/// both for 0. Null for points straight ahead. `arc` (may be null) receives what it is.
zq_spline* MO_arc_tangent_to_crv(const zq_spline* curve, double t, int side, const double* end, bool cubic,
                                 MC_Arc* arc = nullptr);

enum MO_Spacing : int { SPACED_BY_CHORD = 0, SPACED_EVENLY = 1, SPACED_BY_ROOT = 2 };  ///< the root of chords
/// Its control points, with the weight 1.
zq_spline* MO_bs_from_points(std::span<const qxLinear::Point> points, int degree, MO_Spacing spacing);
/// The polyline through points whose coordinate of this number is the parameter, such as a law. They have to ascend in it.
zq_spline* MO_bs_linear_from_cpl(const zq_cpl& points, int parameter);

/// A curve within the tolerance of another one, passed at an even speed from 0 to 1.
zq_spline* MO_bs_arc_length_param(const zq_spline* curve, double tolerance);

/// A function that climbs from 0 to 1 over [0, 1], with these slopes there: how a change fades into what stays.
zq_spline* MC_cubic_slope_function(double slopeAtEnd, double slopeAtStart);
