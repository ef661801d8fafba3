// Curves of several pieces as splines.
#pragma once
#include "nurbs/fwd.h"

/// The whole curve as one new spline over the same parameters. Null without pieces.
zq_spline* MC_merge_to_single_bspline(const zq_curve* curve);

/// A closed curve of a chain of splines, which it takes over. Lines bridge the gaps between them. Null, with the splines
/// still the caller's, when they can't be closed.
zq_curve* DT_closeCurve(zq_spline* pieces);

/// A copy with what the curve was built as.
zq_spline* MC_copy_with_data(zq_spline* spline);

/// Where a parameter lies on a curve: exactly at its start (0) or its end (1), or elsewhere (2).
int MO_crv_end_at_param(const zq_spline* curve, double t);
/// The part between two parameters; it runs backwards for a > b. On a periodic curve that means across the seam instead. Where
/// they are next to each other it is a lone point. Null without a curve.
zq_spline* MC_bs_segment(double a, double b, const zq_spline* curve);
/// The same. The whole curve is copied with what it was built as.
zq_spline* MC_bs_segment_or_copy(double a, double b, zq_spline* curve);
/// At which end of the longer of both parts a place lies: 0 when that is the part behind it.
int MO_crv_longer_end(const zq_spline* curve, double t);
/// That part.
zq_spline* MO_crv_longer_piece(const zq_spline* curve, double t, int* end);
