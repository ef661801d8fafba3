// VoTrimBoundaryExt and VoTrimCurveExt
#include <algorithm>
#include <cmath>
#include <vector>

#include "api/core/guards.h"
#include "api/curves/splines.h"
#include "api/surfaces/trims/trim_edges.h"
#include "nurbs/build.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/forms.h"
#include "nurbs/faces/face_edit.h"
#include "nurbs/faces/faces.h"
#include "nurbs/faces/trim_curve.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/rings.h"
#include "scene/contents_swap.h"
#include "scene/shapes/geometry.h"
#include "shapes/splines.h"
#include "vorel/VoCurve.h"
#include "vorel/VoCurveExtFriend.h"
#include "vorel/VoTrimBoundary.h"
#include "vorel/VoTrimBoundaryExt.h"
#include "vorel/VoTrimCurve.h"
#include "vorel/VoTrimCurveExt.h"

using Ext = VoTrimCurveExt;
using Friend = VoCurveExtFriend;

// ---- Boundaries

namespace {

// The boundary queries differ only in what they read, so they pass that in as a function. On a
// wrapper without a record the answer keeps its old value.
template <class Field>
VoStatusCode tell(const VoTrimBoundary* wrapper, int& answer, Field field) {
    const auto* boundary = recordOf<zq_boundary>(wrapper);
    if (!boundary) return kInvalidWrapper;
    answer = field(boundary);
    return kSuccess;
}

}  // namespace

VoStatusCode VoTrimBoundaryExt::boundaryOrientation(const VoTrimBoundary* boundary, int& direction) {
    return tell(boundary, direction, zq_get_bnd_dir);
}
VoStatusCode VoTrimBoundaryExt::boundaryType(const VoTrimBoundary* boundary, int& type) {
    return tell(boundary, type, [](const zq_boundary* b) { return b->type; });
}
VoStatusCode VoTrimBoundaryExt::numberOfTrimCurves(const VoTrimBoundary* boundary, int& count) {
    return tell(boundary, count, [](const zq_boundary* b) { return zq_ring_length(b->first); });
}

VoStatusCode VoTrimBoundaryExt::reverseBoundary(const VoTrimBoundary* wrapper, int mode) {
    auto* boundary = recordOf<zq_boundary>(wrapper);
    if (!boundary) return kInvalidWrapper;
    // The splines made for the edges still show the old direction, so they are dropped before the
    // boundary turns. Wrappers that hold one must not go on using it.
    zq_for_ring(boundary->first, VoFriend::deleteSplineOnTEdge);
    if (zq_bnd_rev_dir(boundary) != 0) return kFailure;
    // Mode 0 stops once the boundary is reversed; any other mode goes on to the parameter curve of
    // each edge.
    if (mode == 0) return kSuccess;
    zq_for_ring(boundary->first, [](const zq_tedge* edge) {  // back, and round again the other way
        // Two different functions with names that look alike, not one call made twice. Both are
        // needed, in this order.
        zq_crv_dir_rev(edge->pedge);
        zq_crv_rev_dir(edge->pedge);
    });
    return kSuccess;
}

// ---- Curves: what VoCurveExtFriend does with their splines

namespace {

// Short name for the macros below, which hand this spline to VoCurveExtFriend as its first
// argument.
zq_spline* splineOf(const VoTrimCurve* curve) {
    return VoFriend::splineOf(curve);
}

/// The curve shows another spline from then on.
VoStatusCode show(const VoTrimCurve* curve, zq_spline* spline) {
    // The two errors are kept apart: kInvalidWrapper where the curve had no spline to begin with,
    // kFailure where no new one could be made. In both cases the curve goes on showing what it
    // showed.
    if (!splineOf(curve)) return kInvalidWrapper;
    if (!spline) return kFailure;
    VoFriend::setSplinePtr(curve, spline);
    return kSuccess;
}

}  // namespace

// Writes one method that passes the wrapper's spline and the listed names to the function of the
// same name in Friend. The first parameter has to be called curve, as the body uses that name.
// __VA_OPT__ leaves out the comma when nothing else is listed, so verifyCurve becomes
// Friend::verifyCurve(splineOf(curve)).
#define FORWARD(name, Arguments, ...)                                    \
    VoStatusCode Ext::name Arguments {                                   \
        return Friend::name(splineOf(curve) __VA_OPT__(, ) __VA_ARGS__); \
    }
// For functions that return a new spline instead of changing the one they get. The Friend call is
// an argument of show, so it runs before show tests the wrapper. Using FORWARD for such a function
// would not compile, as a pointer is no status code.
#define FORWARD_NEW(name, Arguments, ...)                                             \
    VoStatusCode Ext::name Arguments {                                                \
        return show(curve, Friend::name(splineOf(curve) __VA_OPT__(, ) __VA_ARGS__)); \
    }
using C = const VoTrimCurve*;

// In each entry the parenthesised part is the method's signature, and the names after it are the
// arguments in the order Friend takes them. A parameter added to the signature has to be added to
// that list too, or it is not passed on.
FORWARD(domain, (C curve, double range[2]), range)
FORWARD(length, (C curve, double tolerance, double* length), tolerance, length)
FORWARD(getSplineEndPoint, (C curve, int end, double* point), end, point)
FORWARD(isReallyClosed, (C curve, int* closed, double tolerance), closed, tolerance)
FORWARD(isReallyRational, (C curve, int* rational, double tolerance), rational, tolerance)
FORWARD(numberOfNonTrivialSpans, (C curve, int* count), count)

FORWARD(isCurveCorrect, (C curve, bool fix, double tolerance), fix, tolerance)
FORWARD(verifyCurve, (C curve))
FORWARD(fixNegativeWeights, (C curve, bool all), all)
FORWARD_NEW(fixCloseCVs, (C curve))
FORWARD(cleanMultipleCVsSoE, (C curve, int end, double tolerance), end, tolerance)
FORWARD(reverse, (C curve))
FORWARD(raiseDegree, (C curve, int degree), degree)
FORWARD(periodicToNonPeriodic, (C curve))
FORWARD(setEndKnotsForPeriodicBSpline, (C curve))
FORWARD(reparameterizeKnotVector, (C curve, double from, double to), from, to)
FORWARD(removeAllMultipleknots, (C curve))
FORWARD(removeHighMultiplicityKnots, (C curve, double tolerance), tolerance)
FORWARD(removeMultipleKnotsHigherThanDegree, (C curve))
FORWARD(removeRedundantKnots, (C curve))
FORWARD(removeRedundantKnotsTol, (C curve, double tolerance), tolerance)
FORWARD(bSplineToBezierSpans, (C curve))
FORWARD(bSplineToBezierArcLength, (C curve, double tolerance), tolerance)
FORWARD(bSplineToBezierChordLength, (C curve))

FORWARD(curvatureRebuild, (C curve, int degree, int spans, double tolerance, int reparam, int keepRange),
        degree, spans, tolerance, reparam, keepRange)
FORWARD_NEW(curvatureRebuildCopy,
            (C curve, int degree, int spans, double tolerance, int reparam, int keepRange), degree, spans,
            tolerance, reparam, keepRange)
FORWARD(highCurvatureRebuild,
        (C curve, int degree, int useDegree, int changeSpans, int spansIsFactor, double spans, int derive,
         double tolerance, int reparam, int keepRange),
        degree, useDegree, changeSpans, spansIsFactor, spans, derive, tolerance, reparam, keepRange)
FORWARD_NEW(uniformRebuild, (C curve, int degree, int spans), degree, spans)
FORWARD_NEW(uniformParameterizationRebuild,
            (C curve, int degree, int changeSpans, int spansIsFactor, double spans), degree, changeSpans,
            spansIsFactor, spans)

#undef FORWARD
#undef FORWARD_NEW

curveFormType Ext::getForm(const VoTrimCurve* curve) {
    int form;
    // form has no value until getForm succeeds, so the status is tested before it is read.
    if (Friend::getForm(splineOf(curve), &form) != kSuccess) return kInvalidCurve;
    // Whatever is neither open nor closed is reported as periodic.
    return form == ZQ_FORM_OPEN ? kOpen : form == ZQ_FORM_CLOSED ? kClosed : kPeriodic;
}
VoStatusCode Ext::setForm(const VoTrimCurve* curve, curveFormType form) {
    // Without a curve the form is not checked, so the answer to a null curve comes from
    // Friend::setForm and not from here.
    if (curve && form != kOpen && form != kClosed && form != kPeriodic) return kInvalidArgument;
    // Periodic can be the last resort here because the check above lets only three forms through
    // when there is a curve.
    return Friend::setForm(splineOf(curve), form == kClosed ? ZQ_FORM_CLOSED
                                            : form == kOpen ? ZQ_FORM_OPEN
                                                            : ZQ_FORM_PERIODIC);
}
// The answer 0 also stands for a wrapper without a spline, and the outputs are then left as they
// were. The match is made within the knot tolerance, since the values are parameters and not
// distances.
int Ext::isTrimCurve_iso_u(const VoTrimCurve* curve, double* u, double* fromV, double* toV) {
    const zq_spline* spline = splineOf(curve);
    return spline ? MC_query_iso_u(spline, ZQ_tol_knot, u, fromV, toV) : 0;
}
int Ext::isTrimCurve_iso_v(const VoTrimCurve* curve, double* v, double* fromU, double* toU) {
    const zq_spline* spline = splineOf(curve);
    return spline ? MC_query_iso_v(spline, ZQ_tol_knot, v, fromU, toU) : 0;
}

// ---- The edge of the region

namespace {

// Same idea as the boundary version, but the field is named by a pointer to member, so the
// answer's type follows the caller's variable: double for tolerances, int for flags.
template <class Value, class Field>
VoStatusCode tell(const VoTrimCurve* curve, Value& answer, Field zq_tedge::*field) {
    const auto* edge = recordOf<zq_tedge>(curve);
    if (!edge) return kInvalidWrapper;
    answer = edge->*field;
    return kSuccess;
}

/// A surface that is new, or has another shape, has edges in space once somebody asks for them.
zq_tedge* drawnInSpace(const VoTrimCurve* curve) {
    auto* edge = recordOf<zq_tedge>(curve);
    // Updates the whole face, not just this edge, so the other edges of the region may be filled
    // in by the same call. An edge that has its space curve already, or has no boundary, is left
    // alone.
    if (edge && edge->boundary && !zq_edge_of_te(edge)) ZQI_updateNull3dBoundaries(edge->boundary->face);
    return edge;
}

const zq_surface* surfaceOf(const zq_tedge* edge) {
    // Each link on the way from edge to surface may be missing, so each is tested; getTwinUVs and
    // getzqSurface rely on getting null then.
    return edge && edge->boundary && edge->boundary->face ? edge->boundary->face->surface : nullptr;
}

}  // namespace

VoStatusCode Ext::curve2DTolerance(const VoTrimCurve* curve, double& tolerance) {
    return tell(curve, tolerance, &zq_tedge::tol2d);
}
VoStatusCode Ext::curve3DTolerance(const VoTrimCurve* curve, double& tolerance) {
    // Comes first so that tol3d is read after the edge has had its chance to be drawn in space.
    // The parameter tolerance needs no such step.
    drawnInSpace(curve);
    return tell(curve, tolerance, &zq_tedge::tol3d);
}
VoStatusCode Ext::curveGeomContinuity(const VoTrimCurve* curve, int& continuity) {
    return tell(curve, continuity, &zq_tedge::continuity);
}
VoStatusCode Ext::curveMonotone(const VoTrimCurve* curve, int& monotone) {
    return tell(curve, monotone, &zq_tedge::monotone);
}
VoStatusCode Ext::curveReversed(const VoTrimCurve* curve, int& reversed) {
    const auto* edge = recordOf<zq_tedge>(curve);
    if (!edge) return kInvalidWrapper;
    // The direction is worked out by the kernel's function and not read from a field, so this
    // doesn't go through tell.
    reversed = zq_te_runs_back(edge);
    return kSuccess;
}

// Splits the edge at t and returns the wrapper it was given, not a new one. Null means that
// nothing was divided; the wrapper still belongs to the caller.
VoTrimCurve* Ext::divide(VoTrimCurve* curve, double t) {
    auto* edge = recordOf<zq_tedge>(curve);
    if (!edge || !zq_te_divide(edge, t)) return nullptr;
    // The stored splines of the edge and its twin show the undivided curve, so both are dropped.
    // The twin is tested, as an edge may have none.
    for (const zq_tedge* each : {edge, static_cast<zq_tedge*>(edge->twin)})
        if (each) VoFriend::deleteSplineOnTEdge(each);
    return curve;
}

// Gives the drawn spline itself to a new free record, where the method of the same name in
// VoTrimCurve copies the spline and frees it.
VoCurve* Ext::unaffected3DCopyNoReverse(const VoTrimCurve* curve, double tolerance) {
    const auto* edge = recordOf<zq_tedge>(curve);
    zq_spline* spline = api::drawInSpace(edge, tolerance);
    if (!spline) return nullptr;
    if (zq_te_runs_back(edge)) zq_bs_dir_rev(spline);
    DAG_prepare_zq_spline(spline);
    Spline_surface* record = DAG_new_free_record(spline);
    VoCurve* made = VoFriend::constructCurve(record, true);
    // With no wrapper made, nobody would own the record, so it is freed here.
    if (!made) DAG_free_spline_surface(nullptr, record);
    return made;
}

// Pairs places on this edge with places on its twin. The curve is sampled, each sample is taken to
// space, and the nearest place on the twin is kept if it lies within the tolerance. Entries at the
// same position in uvs and twinUVs belong together.
VoStatusCode Ext::getTwinUVs(const VoTrimCurve* wrapper, int samples, double*& uvs, double*& twinUVs,
                             int& count, double& maxDistance, double tolerance) {
    const auto* edge = recordOf<zq_tedge>(wrapper);
    const zq_tedge* twin = edge ? static_cast<zq_tedge*>(edge->twin) : nullptr;
    // Both sides need a surface of their own, since the two parameter curves are compared through
    // their places in space.
    if (!surfaceOf(edge) || !surfaceOf(twin)) return kInvalidWrapper;
    const nurbs::TrimCurve curve(edge), other(twin);
    if (!curve || !other) return kInvalidWrapper;
    // The negated test refuses NaN as well as negative values. A tolerance of 0 is allowed and
    // keeps exact matches only.
    if (samples < 0 || !(tolerance >= 0)) return kInvalidArgument;

    std::vector<double> own, its;
    // These two are set at once, but uvs and twinUVs only when pairs were found, so callers must
    // look at count before they read or free the arrays.
    maxDistance = 0;
    count = 0;
    const auto look = [&](double t) {
        double uv[2], place[3], twinUv[2], distance = 0;
        // A sample that can't be evaluated or has no near partner is skipped before anything is
        // stored, which keeps both lists the same length.
        if (!curve.at(t, uv, place)) return;
        const double nearest = other.nearest(place, other.start(), other.end(), &distance);
        if (distance > tolerance || !other.at(nearest, twinUv, nullptr)) return;
        own.insert(own.end(), uv, uv + 2);
        its.insert(its.end(), twinUv, twinUv + 2);
        // Taken over the kept pairs only, so it can't exceed the tolerance.
        maxDistance = std::max(maxDistance, distance);
    };
    // Sampling goes from break to break, so the breaks are hit exactly. The two ends are added in
    // case they are not among the breaks, and what that doubles is removed below.
    std::vector<double> breaks = curve.breaks();
    breaks.insert(breaks.end(), {curve.start(), curve.end()});
    std::ranges::sort(breaks);
    // b - a needs no absolute value because the list is sorted; unique also relies on that to find
    // equal breaks side by side.
    const auto isSame = [](double a, double b) { return b - a <= ZQ_tol_knot; };
    breaks.erase(std::unique(breaks.begin(), breaks.end(), isSame), breaks.end());
    // Each stretch is sampled at its start and at samples places inside it. Breaks 0, 1, 2 with
    // samples 1 give t = 0, 0.5, 1 and 1.5. The end of a stretch is left to the next one, so no
    // break is looked at twice.
    for (size_t i = 1; i < breaks.size(); ++i)
        for (int k = 0; k <= samples; ++k) look(std::lerp(breaks[i - 1], breaks[i], k / (samples + 1.0)));
    // The last stretch has no successor, so its end is looked at here.
    look(curve.end());

    // Finding no pair is not an error: the call succeeds with a count of 0.
    if (own.empty()) return kSuccess;
    // Counts doubles, not pairs: 3 pairs give 6. Each array has that length, and the caller frees
    // both with delete[].
    count = static_cast<int>(own.size());
    std::ranges::copy(own, uvs = new double[count]);
    std::ranges::copy(its, twinUVs = new double[count]);
    return kSuccess;
}

// ---- The kernel's objects

zq_spline* Ext::getSplinePtr(const VoTrimCurve* curve) {
    // This is the spline the wrapper itself uses, so a change to it shows in the wrapper.
    // copy2DSplinePtr gives one that the caller owns.
    return splineOf(curve);
}
zq_spline* Ext::copy2DSplinePtr(const VoTrimCurve* curve) {
    const zq_spline* spline = splineOf(curve);
    return spline ? zq_bs_copy(spline) : nullptr;
}
zq_curve* Ext::dim2Curve(const VoTrimCurve* curve) {
    const auto* edge = recordOf<zq_tedge>(curve);
    return edge ? edge->pedge : nullptr;
}
zq_curve* Ext::dim3Curve(const VoTrimCurve* curve) {
    // Has missing edges in space drawn first, so asking for this curve can change the face.
    return zq_edge_of_te(drawnInSpace(curve));
}
zq_surface* Ext::getzqSurface(const VoTrimCurve* curve) {
    // The cast only lifts the const that surfaceOf adds; the result is the region's own surface
    // and not a copy.
    return const_cast<zq_surface*>(surfaceOf(recordOf<zq_tedge>(curve)));
}
zq_spline* Ext::get2DSplineFromTedge(const zq_tedge* edge) {
    return edge ? getSplineFromCurve(edge->pedge) : nullptr;
}
zq_spline* Ext::get3DSplineFromTedge(const zq_tedge* edge) {
    // Reads the edge as it stands and draws nothing, so it can give null where dim3Curve would
    // first have the edge made.
    return edge ? getSplineFromCurve(edge->edge) : nullptr;
}
zq_spline* Ext::get2DSplineFromTwinEdge(const zq_tedge* edge) {
    // A missing twin is caught by the null test in get2DSplineFromTedge.
    return edge ? get2DSplineFromTedge(edge->twin) : nullptr;
}
zq_spline* Ext::get3DSplineFromTwinEdge(const zq_tedge* edge) {
    return edge ? get3DSplineFromTedge(edge->twin) : nullptr;
}
zq_spline* Ext::getSplineFromCurve(const zq_curve* curve) {
    // Gives only the first piece; a curve of several pieces is read with getBSpline.
    return curve ? curve->first : nullptr;
}
VoStatusCode Ext::getCurveEndPoint(const zq_curve* curve, int end, double* point) {
    return Friend::getCurveEndPoint(curve, end, point);
}

// ---- Bare splines and curves

namespace {

// For objects passed in directly. There is no wrapper that could be invalid, so null is reported
// as kInvalidArgument.
template <class Object, class Number>
VoStatusCode tell(const Object* object, int& answer, Number number) {
    if (!object) return kInvalidArgument;
    answer = number(*object);
    return kSuccess;
}

}  // namespace

zq_spline* Ext::getBSpline(const zq_curve* curve, int i) {
    // The index starts at 0 and is checked against the number of pieces before the walk. The
    // pieces lie in a ring, so a larger index would come round to earlier ones instead of ending
    // in null.
    if (!curve || i < 0 || i >= curve->pieces) return nullptr;
    zq_spline* piece = curve->first;
    while (i-- > 0) piece = piece->next;
    return piece;
}
VoStatusCode Ext::numberOfBSplines(const zq_curve* curve, int& count) {
    return tell(curve, count, [](const zq_curve& c) { return c.pieces; });
}
VoStatusCode Ext::splineDegree(const zq_spline* spline, int& degree) {
    return tell(spline, degree, [](const zq_spline& s) { return s.degree; });
}
VoStatusCode Ext::splineDimension(const zq_spline* spline, int& dimension) {
    return tell(spline, dimension, [](const zq_spline& s) { return s.dim; });
}
VoStatusCode Ext::splineForm(zq_spline* spline, int& form) {
    // zq_get_form_bs is given the caller's non-const pointer, so the lambda captures that and
    // ignores its const parameter.
    return tell(spline, form, [spline](const zq_spline&) { return zq_get_form_bs(spline); });
}
VoStatusCode Ext::splineRational(const zq_spline* spline, int& rational) {
    return tell(spline, rational, [](const zq_spline& s) { return s.rational; });
}
VoStatusCode Ext::splineSpans(const zq_spline* spline, int& spans) {
    return tell(spline, spans, [](const zq_spline& s) { return s.spans; });
}
int Ext::numberOfCVs(const zq_spline* spline) {
    return spline ? spline->cvCount() : -1;
}
int Ext::numberOfKnots(const zq_spline* spline) {
    return spline ? spline->knotCount() : -1;
}
// Writes the points one after another, dimension values each, so 5 points with dimension 4 need
// room for 20 doubles.
VoStatusCode Ext::cvVector(const zq_spline* spline, double* values, int dimension) {
    if (!spline || !values || dimension < 2 || dimension > 4) return kInvalidArgument;
    // Values beyond what a point stores are filled with 0: a stride of 3 with dimension 4 gives a
    // fourth value of 0. Without that test the read would run into the next point.
    for (int i = 0; i < spline->cvCount(); ++i)
        for (int c = 0; c < dimension; ++c) *values++ = c < spline->stride() ? spline->cv(i)[c] : 0;
    return kSuccess;
}
VoStatusCode Ext::knotVector(const zq_spline* spline, double* knots) {
    if (!spline || !knots) return kInvalidArgument;
    // Copies every knot, so the array must be as long as the whole vector and not just spans + 1.
    std::ranges::copy(spline->knots, knots);
    return kSuccess;
}
