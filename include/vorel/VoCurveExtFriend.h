// The operations of VoCurveExt on splines of the kernel, as VoCurveExt::getSplinePtr answers them. They change the spline
// where it is, without undo, and tell nobody.
//
// They answer kInvalidWrapper for null, kInvalidArgument for numbers that make no sense, and kFailure when there was nothing
// to do or it couldn't be done; the spline is then unchanged. New splines belong to the caller. Where a piece of a curve is
// asked for, null means that there is none.
#pragma once
#include "vorel/VoStatusCode.h"
#include "vorel/export.h"

struct zq_curve;
struct zq_spline;

class VOREL_API VoCurveExtFriend {
 public:
    VoCurveExtFriend() = delete;

    // ---- What a spline is like

    static VoStatusCode getForm(zq_spline* spline, int* form);  ///< 0 open, 1 closed, 2 periodic
    static VoStatusCode domain(const zq_spline* spline, double domain[2]);
    static VoStatusCode length(const zq_spline* spline, double tolerance, double* length);
    /// Its start (0) or its end (1).
    static VoStatusCode getSplineEndPoint(const zq_spline* spline, int end, double point[3]);
    static VoStatusCode getCurveEndPoint(const zq_curve* curve, int end, double point[3]);
    static VoStatusCode isReallyClosed(zq_spline* spline, int* closed, double tolerance);
    static VoStatusCode isReallyRational(const zq_spline* spline, int* rational, double tolerance);
    /// Spans that aren't empty.
    static VoStatusCode numberOfNonTrivialSpans(const zq_spline* spline, int* count);
    /// A knot inside occurs more often than that.
    static bool hasInteriorMultipleKnots(const zq_spline* spline, double tolerance, int multiplicity);
    /// kFailure when knots fall back or lie too close, the first span is empty, or weights aren't above 0; with `fix`, that is
    /// put right.
    static VoStatusCode isCurveCorrect(zq_spline* spline, bool fix, double tolerance);

    // ---- Repairs and changes

    static VoStatusCode setForm(zq_spline* spline, int form);  ///< without a look at the shape
    static VoStatusCode verifyCurve(zq_spline* spline);
    static VoStatusCode fixNegativeWeights(zq_spline* spline, bool all);  ///< to 1; with `all`, every weight
    /// A copy in which no neighbouring control points lie in one place.
    static zq_spline* fixCloseCVs(const zq_spline* spline);
    /// Only looks at its arguments: fixCloseCVs moves points apart.
    static VoStatusCode cleanMultipleCVsSoE(zq_spline* spline, int end, double tolerance);
    static VoStatusCode reverse(zq_spline* spline);
    static VoStatusCode raiseDegree(zq_spline* spline, int degree);
    static VoStatusCode periodicToNonPeriodic(zq_spline* spline);  ///< kInvalidWrapper: it isn't
    static VoStatusCode setEndKnotsForPeriodicBSpline(zq_spline* spline);
    static VoStatusCode reparameterizeKnotVector(zq_spline* spline, double from, double to);

    // ---- Multiple knots

    static VoStatusCode removeAllMultipleknots(zq_spline* spline);  ///< all copies, whatever that does
    /// Knots that lie so near count as one, and more copies than the degree go. kFailure also where that would be all knots.
    static VoStatusCode removeHighMultiplicityKnots(zq_spline* spline, double tolerance);
    static VoStatusCode removeMultipleKnotsHigherThanDegree(zq_spline* spline);
    static VoStatusCode removeRedundantKnots(zq_spline* spline);
    static VoStatusCode removeRedundantKnotsTol(zq_spline* spline, double tolerance);

    /// Every span becomes a Bezier piece; in the second and third, its range is as long as the piece, or as its chord.
    static VoStatusCode bSplineToBezierSpans(zq_spline* spline);
    static VoStatusCode bSplineToBezierArcLength(zq_spline* spline, double tolerance);
    static VoStatusCode bSplineToBezierChordLength(zq_spline* spline);

    // ---- Pieces

    /// The pieces between multiple knots, chained. Null when there is only one.
    static zq_spline* detachAtMultiKnots(const zq_spline* spline);
    /// Cuts the spline at t and answers what lies behind.
    static zq_spline* divide(zq_spline* spline, double t);
    /// What lies between two parameters, or between the places nearest to two points, in the spline's direction. With
    /// `keepDirection` it runs from t0 to t1, across the seam of a closed one if t0 > t1; without it, closed ones keep the other piece.
    static zq_spline* trim(const zq_spline* spline, double t0, double t1, bool keepDirection);
    static zq_spline* trim(const zq_spline* spline, double* p0, double* p1, bool keepDirection);

    // ---- Rebuilding. Degree 1 becomes 3 at least.

    /// As few spans as the tolerance allows, close where it bends, and not more than so many (0: any number). With `reparam`, the range is
    /// that from 0 to 1, or with `keepRange` the former one.
    static VoStatusCode curvatureRebuild(zq_spline* spline, int degree, int spans, double tolerance,
                                         int reparam, int keepRange);
    static zq_spline* curvatureRebuildCopy(const zq_spline* spline, int degree, int spans, double tolerance,
                                           int reparam, int keepRange);
    /// The same with spans by the spline's own. With `derive` 0, `degree` and `spans` are what they say. Else the degree is
    /// its own unless `useDegree` is set; the control points stay as many unless `changeSpans` is set; `spans` is then their
    /// number, or with `spansIsFactor` so many times the present one.
    static VoStatusCode highCurvatureRebuild(zq_spline* spline, int degree, int useDegree, int changeSpans,
                                             int spansIsFactor, double spans, int derive, double tolerance,
                                             int reparam, int keepRange);
    /// Even spans, so many.
    static zq_spline* uniformRebuild(const zq_spline* spline, int degree, int spans);
    static zq_spline* uniformParameterizationRebuild(const zq_spline* spline, int degree, int changeSpans,
                                                     int spansIsFactor, double spans);
    /// Moves the control points as near as possible to points at their parameters. Weights stay if there are enough points to
    /// tell all vertices. The ends may be held; null leaves them free.
    static VoStatusCode fitCurve1(zq_spline* spline, int count, const double* const* points,
                                  const double* parameters, const double* startPoint = nullptr,
                                  const double* endPoint = nullptr);
};
