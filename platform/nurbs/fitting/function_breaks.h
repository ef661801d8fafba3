// Where a function that is to be fitted isn't smooth: a spline through it needs knots there.
#pragma once
#include <algorithm>
#include <vector>

#include "nurbs/fitting/function_fit.h"

namespace nurbs {

/// From this derivative on, 1 for a corner and 2 for a jump of the curvature.
struct Break {
    double t;
    int derivative;

    /// How many knots lie there.
    int copies(int degree) const { return std::max(1, degree + 1 - derivative); }
};

/// In their order, of all places that may be one. The spline may be off by that much.
std::vector<Break> breaksOf(const FittedFunction& f, double tolerance);

}  // namespace nurbs
