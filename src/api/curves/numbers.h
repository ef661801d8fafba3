// Splines from the numbers that programs hand over: what can be wrong with them, and how they become knots and points.
#pragma once
#include <span>
#include <vector>

#include "nurbs/records.h"
#include "vorel/VoCurveFormType.h"

namespace api {

/// As the kernel has it.
ZqForm kernelForm(curveFormType form);

/// Two points with their weights are the same, within the kernel's tolerance.
bool equivalentPoint4(const double* a, const double* b);

/// A spline by the knots of its edit points.
struct SplineNumbers {
    int degree;
    curveFormType form;
    int knotCount;
    const double* knots;
    int pointCount;
    const double (*points)[4];

    int spans() const { return form == kPeriodic ? pointCount : pointCount - degree; }

    /// The errors of an operation that takes such numbers.
    struct Errors {
        int missing, spans, knotCount, descending, emptyEnds, open, fewSpans, highDegree, form, weight;
        int outOfPlane = 0;  ///< 0: the points may lie anywhere
    };
    /// The number of the first error; 0 when there is none.
    int check(const Errors& errors) const;
    /// Null for a degree that the kernel doesn't have.
    zq_spline* make() const;
};

/// A spline by its whole knot vector; the first knot and the last count for nothing.
struct FullSplineNumbers {
    int degree;
    curveFormType form;
    const double* knots;
    int pointCount;
    const double (*points)[4];

    int check() const;
    zq_spline* make() const;
};

// What both ends of a knot vector have to be like, and what isn't a number: falling knots, and empty first or last spans.
bool areAscending(const double* knots, int count);
bool haveOpenEnds(const double* knots, int count);
/// Control vertices that are numbers and have a weight.
bool isSound(const double point[4]);
bool areSound(std::span<const double[4]> points);

/// All knots of a spline from those of its edit points: clamped, or repeated by the period. Neighbours within the tolerance
/// become one.
std::vector<double> allKnots(const double* editKnots, int degree, int spans, bool periodic);

}  // namespace api
