// More that can be done with trim curves. VoTrimCurve.h tells what they are.
//
// What changes a curve changes how programs see it, in the surface's parameters; the edge of the region stays as it is, but for
// divide(). What the operations do and answer is told in VoCurveExtFriend.h, where nothing is said here. They answer kInvalidWrapper, or
// null, when the curve is gone.
#pragma once
#include "vorel/VoCurveFormType.h"
#include "vorel/VoObject.h"

struct zq_curve;
struct zq_spline;
struct zq_surface;
struct zq_tedge;

class VOREL_API VoTrimCurveExt {
 public:
    VoTrimCurveExt() = delete;

    // ---- What a curve is like

    static VoStatusCode domain(const VoTrimCurve* curve, double range[2]);
    static VoStatusCode length(const VoTrimCurve* curve, double tolerance, double* length);
    static VoStatusCode getSplineEndPoint(const VoTrimCurve* curve, int end, double* point);
    static VoStatusCode isReallyClosed(const VoTrimCurve* curve, int* closed, double tolerance);
    static VoStatusCode isReallyRational(const VoTrimCurve* curve, int* rational, double tolerance);
    static VoStatusCode numberOfNonTrivialSpans(const VoTrimCurve* curve, int* count);
    static curveFormType getForm(const VoTrimCurve* curve);
    /// Whether the curve keeps to one u (v): 1 with its value and the range of the other parameter, else 0.
    static int isTrimCurve_iso_u(const VoTrimCurve* curve, double* u, double* fromV, double* toV);
    static int isTrimCurve_iso_v(const VoTrimCurve* curve, double* v, double* fromU, double* toU);

    // ---- Repairs and changes

    static VoStatusCode isCurveCorrect(const VoTrimCurve* curve, bool fix, double tolerance);
    static VoStatusCode setForm(const VoTrimCurve* curve, curveFormType form);
    static VoStatusCode verifyCurve(const VoTrimCurve* curve);
    static VoStatusCode fixNegativeWeights(const VoTrimCurve* curve, bool all);
    static VoStatusCode fixCloseCVs(const VoTrimCurve* curve);
    static VoStatusCode cleanMultipleCVsSoE(const VoTrimCurve* curve, int end, double tolerance);
    static VoStatusCode reverse(const VoTrimCurve* curve);
    static VoStatusCode raiseDegree(const VoTrimCurve* curve, int degree);
    static VoStatusCode periodicToNonPeriodic(const VoTrimCurve* curve);
    static VoStatusCode setEndKnotsForPeriodicBSpline(const VoTrimCurve* curve);
    static VoStatusCode reparameterizeKnotVector(const VoTrimCurve* curve, double from, double to);
    static VoStatusCode removeAllMultipleknots(const VoTrimCurve* curve);
    static VoStatusCode removeHighMultiplicityKnots(const VoTrimCurve* curve, double tolerance);
    static VoStatusCode removeMultipleKnotsHigherThanDegree(const VoTrimCurve* curve);
    static VoStatusCode removeRedundantKnots(const VoTrimCurve* curve);
    static VoStatusCode removeRedundantKnotsTol(const VoTrimCurve* curve, double tolerance);
    static VoStatusCode bSplineToBezierSpans(const VoTrimCurve* curve);
    static VoStatusCode bSplineToBezierArcLength(const VoTrimCurve* curve, double tolerance);
    static VoStatusCode bSplineToBezierChordLength(const VoTrimCurve* curve);

    static VoStatusCode curvatureRebuild(const VoTrimCurve* curve, int degree, int spans, double tolerance,
                                         int reparam, int keepRange);
    static VoStatusCode curvatureRebuildCopy(const VoTrimCurve* curve, int degree, int spans,
                                             double tolerance, int reparam, int keepRange);
    static VoStatusCode highCurvatureRebuild(const VoTrimCurve* curve, int degree, int useDegree,
                                             int changeSpans, int spansIsFactor, double spans, int derive,
                                             double tolerance, int reparam, int keepRange);
    static VoStatusCode uniformRebuild(const VoTrimCurve* curve, int degree, int spans);
    static VoStatusCode uniformParameterizationRebuild(const VoTrimCurve* curve, int degree, int changeSpans,
                                                       int spansIsFactor, double spans);

    // ---- The edge of the region

    static VoStatusCode curve2DTolerance(const VoTrimCurve* curve, double& tolerance);
    static VoStatusCode curve3DTolerance(const VoTrimCurve* curve, double& tolerance);
    static VoStatusCode curveGeomContinuity(const VoTrimCurve* curve, int& continuity);
    /// Whether it runs without turning back: 1 in u, 2 in v, 3 in both.
    static VoStatusCode curveMonotone(const VoTrimCurve* curve, int& monotone);
    static VoStatusCode curveReversed(const VoTrimCurve* curve, int& reversed);
    /// Cuts the edge, and its twin, at a parameter. The wrapper, which is answered, stands for the part before it. Null, and no change,
    /// at the ends.
    static VoTrimCurve* divide(VoTrimCurve* curve, double t);
    /// A new curve in space that is not in the scene, in the direction of the edge's own curve there. It goes with its wrapper.
    static VoCurve* unaffected3DCopyNoReverse(const VoTrimCurve* curve, double tolerance);
    /// Places of the edge and of the neighbour's that lie within the tolerance of each other: u and v on this surface, and on the
    /// neighbour's. `count` is the number of values in each array, which the caller deletes with delete[]; `samples` places are looked at
    /// inside each span. The largest distance comes as well. kInvalidWrapper without a neighbour.
    static VoStatusCode getTwinUVs(const VoTrimCurve* curve, int samples, double*& uvs, double*& twinUVs,
                                   int& count, double& maxDistance, double tolerance);

    // ---- The kernel's objects. They belong to the curve or the edge, where nothing else is said.

    static zq_spline* getSplinePtr(const VoTrimCurve* curve);
    static zq_spline* copy2DSplinePtr(const VoTrimCurve* curve);  ///< the caller's
    static zq_curve* dim2Curve(const VoTrimCurve* curve);         ///< in the surface's parameters
    /// In space, where neighbours share one. Null in a pole.
    static zq_curve* dim3Curve(const VoTrimCurve* curve);
    static zq_surface* getzqSurface(const VoTrimCurve* curve);
    static zq_spline* get2DSplineFromTedge(const zq_tedge* edge);
    static zq_spline* get3DSplineFromTedge(const zq_tedge* edge);
    static zq_spline* get2DSplineFromTwinEdge(const zq_tedge* edge);
    static zq_spline* get3DSplineFromTwinEdge(const zq_tedge* edge);
    static zq_spline* getSplineFromCurve(const zq_curve* curve);
    static VoStatusCode getCurveEndPoint(const zq_curve* curve, int end, double* point);

    // Of bare splines and curves: kInvalidArgument, null or -1 for null

    static zq_spline* getBSpline(const zq_curve* curve, int i);
    static VoStatusCode numberOfBSplines(const zq_curve* curve, int& count);
    static VoStatusCode splineDegree(const zq_spline* spline, int& degree);
    static VoStatusCode splineDimension(const zq_spline* spline, int& dimension);
    static VoStatusCode splineForm(zq_spline* spline, int& form);  ///< 0 open, 1 closed, 2 periodic
    static VoStatusCode splineRational(const zq_spline* spline, int& rational);
    static VoStatusCode splineSpans(const zq_spline* spline, int& spans);
    static int numberOfCVs(const zq_spline* spline);
    static int numberOfKnots(const zq_spline* spline);
    /// The first 2 to 4 values of each control vertex, as they are kept.
    static VoStatusCode cvVector(const zq_spline* spline, double* values, int dimension);
    static VoStatusCode knotVector(const zq_spline* spline, double* knots);
};
