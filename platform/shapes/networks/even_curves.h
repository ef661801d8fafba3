// Curves whose knots lie evenly, wherever those of another one do.
#pragma once
#include "nurbs/build.h"

namespace curvenet {

/// With even spans, and the curve's ends up to the second derivative; by least squares else. Answers how far it is beside it.
double fitEvenly(const zq_spline& curve, int degree, int spans, ZqOwned<zq_spline>& even);
/// Between its breaks the curve gets even spans, where as many of them follow it as well. So a face and its mirror image have the same
/// ones, however the curve round them was fitted.
void spreadKnots(ZqOwned<zq_spline>& curve, double tolerance);

}  // namespace curvenet
