// Curves rebuilt with few spans, which lie close where the curve bends, and passed at an even speed.
#pragma once
#include "nurbs/fwd.h"

enum AM_RebuildStatus : int {
    REBUILT = 0,
    NOT_REBUILT = 1,          ///< no curve, or none with a length
    REBUILD_NEEDS_SPANS = 3,  ///< more than allowed
};

struct AM_Rebuild {
    int degree = 3;     ///< 1 makes a polyline
    int mostSpans = 0;  ///< 0 for no limit
    double tolerance = 1e-3;
};

/// A new curve without weights, open and over the way along it. It has the curve's end points and tangents. `deviation` (may
/// be null) tells how far it is off at most. Null, unless it was rebuilt.
int AM_curvature_rebuild(const zq_spline* curve, zq_spline** rebuilt, const AM_Rebuild& how,
                         double* deviation = nullptr);
/// The same in place. A curve that needs more spans than allowed may stay as it is when it has fewer, and nothing else
/// speaks for rebuilding it.
int AM_rebuild_curve(zq_spline* curve, const AM_Rebuild& how, double* deviation = nullptr);
