// Whether the edges of surfaces, or other curves, are one and the same line in space.
#pragma once
#include "nurbs/fwd.h"

/// They run along each other from end to end, never further apart than the tolerance, whatever their degrees and knots; with
/// `reversed`, in opposite directions. An edge that is a mere point runs along nothing.
bool MS_check_matching_edges_no_knots(const zq_spline* a, const zq_spline* b, bool reversed,
                                      double tolerance);
