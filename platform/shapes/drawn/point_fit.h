// Curves through points, by the method that a tool was set to.
#pragma once
#include <span>
#include <vector>

#include "base/linear/points.h"
#include "nurbs/build.h"

enum MO_FitMethod : int {
    FIT_CUBIC = 0,          ///< few spans within the tolerance
    FIT_UNIFORM = 1,        ///< so many even spans near the polyline
    FIT_LEAST_SQUARES = 2,  ///< as few even spans as the tolerance allows, faired
    FIT_HULL = 3,           ///< few spans of any degree
    FIT_REBUILT = 100,      ///< the smooth curve through all, rebuilt by its curvature
};

struct MO_FitRecord {
    MO_FitMethod method = FIT_CUBIC;
    int degree = 3;
    int mostSpans = 50;
    double tolerance = 1e-3;
    /// Into the curve at both ends, of any length. Null leaves one free, as do all methods but `FIT_LEAST_SQUARES` and
    /// `FIT_HULL`.
    const qxLinear::Vector* startTangent = nullptr;
    const qxLinear::Vector* endTangent = nullptr;
    double fairing[3] = {};  ///< keeps first, second and third differences of the control points low
};

struct MO_FittedCurve {
    ZqOwned<zq_spline> curve;  ///< null when there is none
    double deviation = 0;      ///< the largest distance of a point from it; infinite without a curve
};

/// Starts in the first point and ends in the last. When the spans don't suffice for the tolerance, it is the nearest curve
/// that they can make. `parameters`, one for each point and ascending, count for the faired fit; without them the chords do.
MO_FittedCurve MO_fit_curve_geometry(std::span<const qxLinear::Point> points, const MO_FitRecord& record,
                                     std::span<const double> parameters = {});
double MO_fit_curve_deviation(const zq_spline* curve, std::span<const qxLinear::Point> points);
