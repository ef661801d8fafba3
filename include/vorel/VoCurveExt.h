// More that can be done with curves: repairs, rebuilds, pieces, and more ways to make them. VoCurve.h tells how curves live.
//
// Changes can be undone for curves in the scene. The model isn't told of them: programs do that when they are through, with
// VoDagNode::sendGeometryModifiedMessage. What the operations do and answer is told in VoCurveExtFriend.h, where nothing is
// said here. New curves belong to no node yet; they and their wrappers are the caller's to delete.
//
// Points, lengths and new curves are in the curve's own space, where nothing else is said: the node that shows it may stand elsewhere.
// VoCurve::eval and VoCurve::length answer for the world.
#pragma once
#include <list>
#include <vector>

#include "vorel/VoCurveFormType.h"
#include "vorel/VoObject.h"
#include "vorel/VoZQExt.h"

struct zq_curve;
struct zq_spline;
class VoConstructionPlane;
class VoTM;

class VOREL_API VoCurveExt {
 public:
    VoCurveExt() = delete;

    // ---- What a curve is like

    static VoStatusCode domain(const VoCurve* curve, double domain[2]);
    static VoStatusCode length(const VoCurve* curve, double tolerance, double* length);
    static VoStatusCode getSplineEndPoint(const VoCurve* curve, int end, double point[3]);
    static VoStatusCode getCurveEndPoint(const zq_curve* curve, int end, double point[3]);
    static VoStatusCode isReallyClosed(const VoCurve* curve, int* closed, double tolerance);
    static VoStatusCode isReallyRational(const VoCurve* curve, int* rational, double tolerance);
    static VoStatusCode numberOfNonTrivialSpans(const VoCurve* curve, int* count);
    static bool hasInteriorMultipleKnots(const VoCurve* curve, double tolerance, int multiplicity);
    static VoStatusCode isCurveCorrect(VoCurve* curve, bool fix, double tolerance);
    /// kInvalidArgument, for want of a form, when there is no curve.
    static int getForm(const VoCurve* curve);
    /// Whether a curve in a surface's parameters keeps to one u (v): 1 with its value and the range of the other parameter,
    /// else 0.
    static int isCurve_iso_u(const VoCurve* curve, double* u, double* fromV, double* toV);
    static int isCurve_iso_v(const VoCurve* curve, double* v, double* fromU, double* toU);
    /// kSuccess with the parameter when the point lies on the curve within the tolerance. kFailure when it doesn't.
    static VoStatusCode isPointOnCurve(const VoCurve* curve, const double* point, double* t,
                                       double tolerance);
    /// Corners of a polyline within the tolerance, as x, y, z through a matrix.
    static VoStatusCode tesselate(std::vector<double>& points, const VoCurve* curve, const VoTM& tm,
                                  double tolerance);

    // ---- Repairs and changes

    static VoStatusCode setForm(VoCurve* curve, curveFormType form);
    static VoStatusCode verifyCurve(VoCurve* curve);
    static VoStatusCode fixNegativeWeights(VoCurve* curve, bool all);
    static VoStatusCode fixCloseCVs(VoCurve* curve);
    static VoStatusCode cleanMultipleCVsSoE(VoCurve* curve, int end, double tolerance);
    /// Parameters change their signs: from 0 to 4 becomes from -4 to 0. VoCurve::reverseCurve keeps the range.
    static VoStatusCode reverse(VoCurve* curve);
    static VoStatusCode raiseDegree(VoCurve* curve, int degree);
    static VoStatusCode periodicToNonPeriodic(VoCurve* curve);
    static VoStatusCode setEndKnotsForPeriodicBSpline(VoCurve* curve);
    static VoStatusCode reparameterizeKnotVector(VoCurve* curve, double from, double to);
    static VoStatusCode removeAllMultipleknots(VoCurve* curve);
    static VoStatusCode removeHighMultiplicityKnots(VoCurve* curve, double tolerance);
    static VoStatusCode removeMultipleKnotsHigherThanDegree(VoCurve* curve);
    static VoStatusCode removeRedundantKnots(VoCurve* curve);
    static VoStatusCode removeRedundantKnotsTol(VoCurve* curve, double tolerance);
    static VoStatusCode bSplineToBezierSpans(VoCurve* curve);
    static VoStatusCode bSplineToBezierArcLength(VoCurve* curve, double tolerance);
    static VoStatusCode bSplineToBezierChordLength(VoCurve* curve);
    /// About an axis through a point; radians. kInvalidArgument for 0.
    static VoStatusCode rotate(VoCurve* curve, double* point, double* axis, double angle);
    /// kInvalidArgument for distances below twice the tolerance.
    static VoStatusCode shiftCurve(VoCurve* curve, const double direction[3], double distance,
                                   double tolerance);

    // ---- Rebuilding. Construction points on the curve stay in their places.

    static VoStatusCode curvatureRebuild(VoCurve* curve, int degree, int spans, double tolerance, int reparam,
                                         int keepRange);
    static VoStatusCode curvatureRebuildCopy(VoCurve* curve, int degree, int spans, double tolerance,
                                             int reparam, int keepRange);
    static VoStatusCode highCurvatureRebuild(VoCurve* curve, int degree, int useDegree, int changeSpans,
                                             int spansIsFactor, double spans, int derive, double tolerance,
                                             int reparam, int keepRange);
    static VoStatusCode uniformRebuild(VoCurve* curve, int degree, int spans);
    static VoStatusCode uniformParameterizationRebuild(VoCurve* curve, int degree, int changeSpans,
                                                       int spansIsFactor, double spans);
    static VoStatusCode fitCurve1(VoCurve* curve, int count, const double* const* points,
                                  const double* parameters, const double* startPoint = nullptr,
                                  const double* endPoint = nullptr);

    // ---- Pieces

    /// As in VoCurveExtFriend. kFailure, with the curve as it was, when nothing would be left.
    static VoStatusCode trim(VoCurve* curve, double t0, double t1, bool keepDirection);
    static VoStatusCode trim(VoCurve* curve, double* p0, double* p1, bool keepDirection);
    /// The curve keeps what lies before t; the answer is the rest.
    static VoCurve* divide(VoCurve* curve, double t);
    /// Appends the pieces between multiple knots as new curves. kInvalidArgument when there is only one.
    static VoStatusCode detachAtMultiKnots(const VoCurve* curve, std::list<VoCurve*>& pieces);

    // ---- Making curves. Null for input that makes none.

    static VoCurve* createLine(const double from[3], const double to[3], int degree);
    static VoCurve* createPolyline(int count, const double points[][3]);
    /// From the direction of `start` to that of `end`, or a full circle. `cubic` raises its degree.
    static VoCurve* createCircularArc(const double start[3], const double end[3], const double center[3],
                                      const double normal[3], double radius, int dimension, bool full,
                                      bool cubic);
    static VoCurve* createEllipticalArc(const double center[3], const double majorAxis[3],
                                        const double minorAxis[3], const double start[3],
                                        const double end[3]);
    /// The arguments of VoCurve::create, for data that it turns down: neither the form nor clamped ends are checked. Knots
    /// have to ascend and weights to be above 0 all the same.
    static VoCurve* forceCreate(int degree, curveFormType form, const double knots[], int numCVs,
                                const double CVs[][4]);
    /// A curve of the same degree without weights, over the same parameters, that starts and ends in the same directions. Its spans are
    /// halved up to `count` times to come within the tolerance: `result` becomes 0, 1 when it is still further off, or 2 when there is none.
    static VoCurve* rationalToNonRational(const VoCurve* curve, double tolerance, int count, int* result);

    /// For each curve, in an array that the caller deletes, the plane nearest to its control vertices. With `skipEnds` it passes
    /// through the first and the last one, as near to the others as it can. A straight curve gives an empty wrapper; null where one
    /// of them is no curve. The number of all vertices has no effect.
    static VoConstructionPlane* createBestFitPlane(VoCurve* const curves[], int count, int totalCVs,
                                                   bool skipEnds);

    // ---- The spline behind a curve. It isn't copied, and belongs to the new curve, where nothing else is said.

    static zq_spline* getSplinePtr(const VoCurve* curve);
    static zq_spline* getSplineFromCurve(const zq_curve* curve);
    static VoZQExt::VoSpline* getVoZQSpline(const VoCurve* curve);  ///< a copy
    static VoZQExt::VoCompactSpline* getVoCompactSpline(const VoCurve* curve);

    static VoCurve* constructCurve(zq_spline* spline);
    static VoCurve* constructCurve(VoZQExt::VoSpline* spline);
    static VoCurve* constructCurve(const VoZQExt::VoZQCurve* curve);  ///< of a copy in one piece
    static VoCurve* constructCurve(
        const VoCurveOnSurface* curve);  ///< of a copy, in the surface's parameters
    /// On a new node of this name.
    static VoCurveNode* createCurveNode(zq_spline* spline, const char* name = "spline");
    static VoCurveNode* createCurveNode(VoZQExt::VoSpline* spline, const char* name = "spline");
    static VoCurveNode* createCurveNode(const VoZQExt::VoZQCurve* curve, const char* name = "spline");
};
