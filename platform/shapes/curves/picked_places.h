// Places that tools snap to on curves, how far they are apart, and what a curve is like before it is rebuilt.
#pragma once
#include <vector>

#include "shapes/curves/segments.h"

/// The spans that aren't empty.
std::vector<CurveStretch> MC_spans(const zq_spline* spline);
// Parameters, of a curve or of some of its spans. They answer t where there are none.
double MC_nearest_knot(const std::vector<CurveStretch>& spans, double t);
/// The middle of the span that holds t.
double MC_span_middle(const std::vector<CurveStretch>& spans, double t);
double MC_span_middle(const zq_spline* spline, double t);

// Lengths
double MC_crv_mean_piece_length(const zq_curve* curve, double tolerance, int* error = nullptr);
/// The way between two places as a share of the whole length; -1 when there is none.
double MC_relative_arc_distance(const zq_spline* spline, double t1, double t2, double tolerance);

/// What speaks for rebuilding a curve.
enum MC_CurveQuality : int {
    CURVE_NOT_CUBIC = 1,
    CURVE_HAS_WEIGHTS = 2,
    CURVE_STANDS_STILL = 4,  ///< at a knot
    CURVE_HAS_MULTIPLE_KNOTS = 8,
    CURVE_HAS_CORNERS = 16,  ///< of more than 4 degrees
    CURVE_IS_EMPTY = 32,
    CURVE_CHANGES_SPEED = 64,  ///< or its direction, at a knot as multiple as its degree
};
int MC_curve_quality_flags(const zq_spline* spline);

/// A row of a surface's control points as a curve of its own: along u or v, the row counted from 0. Cut down to two
/// parameters; null when nothing is left of it.
zq_spline* MC_srf_row_spline(const zq_surface* surface, bool alongV, int row, double t0, double t1);
