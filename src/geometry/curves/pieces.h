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
