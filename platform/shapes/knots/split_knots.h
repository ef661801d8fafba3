// Where a curve gets a knot so that it can follow more closely there.
#pragma once
#include <optional>

#include "nurbs/fwd.h"

/// The middle of the longer span beside the knot nearest to t. None for an unusable curve.
std::optional<double> MC_knot_split_param(const zq_spline* curve, double t);

/// Gives a curve on a surface and its curve in space the same new knot: at t, or in the middle of the span that holds it. Where
/// there is one already, the longer span beside it is halved. False, and no change, where neither can be.
bool MC_insert_split_knot(double t, zq_spline* uvCurve, zq_spline* spaceCurve, bool inTheMiddle);
