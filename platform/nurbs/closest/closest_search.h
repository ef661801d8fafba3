// The searches behind closest points, on bare arrays.
#pragma once
#include "nurbs/closest/closest.h"
#include "nurbs/evaluate/evaluate.h"

namespace nurbs {

/// Of what the slope promises, as a step downhill has to gain it. Between places that lie equally far off, as on both sides of
/// a bump, it would go back and forth.
constexpr double kLeastGain = 0.1;

/// The closest point of a sound spline that lies nearer than `within`, between two parameters.
bool closestOnSpline(const SplineView& spline, const double* point, CurvePoint& found, double within = 1e300,
                     double from = -1e300, double to = 1e300);

}  // namespace nurbs
