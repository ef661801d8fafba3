/*
 * Finds least distances between curves, surfaces and single places, all measured on shapes in the
 * world. Pairs of shapes go through least(); a place is measured by finding the closest parameter
 * and evaluating the shape there. Results leave through tell(), which skips null pointers, and a
 * failure gives kNone before any output is written.
 */
#include "vorel/VoMeasure.h"

#include <algorithm>

#include "api/surfaces/world_shapes.h"
#include "base/finite.h"
#include "nurbs/closest/closest.h"
#include "nurbs/distances/distances.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/vectors.h"

using api::worldSurface;

namespace {

// A distance can't be negative, so callers can tell this value from a result, even from 0 for
// shapes that touch.
constexpr double kNone = -1;

/// As it is in the world. A single point counts as a line that goes nowhere.
ZqOwned<zq_curve> worldCurve(const VoCurve* curve) {
    ZqOwned<zq_curve> shape = api::worldCurve(curve);
    const zq_spline* const point = shape ? shape->first : nullptr;
    // Only a first spline without spans, but with a vertex in three dimensions, is replaced; a
    // null shape goes back as it is.
    if (!point || point->spans > 0 || point->cvs.empty() || point->dim != 3) return shape;
    const double knots[] = {0, 1};
    double ends[6];
    // Dividing by the weight gives the real place, and c % 3 writes the same x, y and z for both
    // ends.
    for (int c = 0; c < 6; ++c) ends[c] = point->cv(0)[c % 3] / point->weight(0);
    return ZqOwned<zq_curve>(zq_crv_bs(zq_bs_data(3, 1, 1, 0, knots, ends)));
}

void tell(double value, double* out) {
    if (out) *out = value;
}
void tell(const double (&point)[3], double* out) {
    if (out) std::copy_n(point, 3, out);
}

/// Parameters of curves leave the second one null.
struct Told {
    double *u, *v, *point;
};

template <class A, class B>
double least(const ZqOwned<A>& a, const ZqOwned<B>& b, const Told& onA, const Told& onB) {
    if (!a || !b) return kNone;
    const auto found = nurbs::leastDistance(nurbs::Measured(a.get()), nurbs::Measured(b.get()));
    if (!found) return kNone;
    // Side 0 is a and side 1 is b, in the order in which they were given to leastDistance().
    for (const int i : {0, 1}) {
        const Told& told = i ? onB : onA;
        tell(found->at[i][0], told.u), tell(found->at[i][1], told.v), tell(found->places[i], told.point);
    }
    return found->distance;
}

}  // namespace

double VoMeasure::minDist(const VoCurve* a, const VoCurve* b, double* tA, double* pointA, double* tB,
                          double* pointB, int) {
    return least(worldCurve(a), worldCurve(b), {tA, nullptr, pointA}, {tB, nullptr, pointB});
}
double VoMeasure::minDist(const VoSurface* a, const VoSurface* b, double* uA, double* vA, double* pointA,
                          double* uB, double* vB, double* pointB, int, int) {
    return least(worldSurface(a), worldSurface(b), {uA, vA, pointA}, {uB, vB, pointB});
}
double VoMeasure::minDist(const VoSurface* surface, const VoCurve* curve, double* u, double* v,
                          double* pointOnSurface, double* t, double* pointOnCurve, int) {
    return least(worldSurface(surface), worldCurve(curve), {u, v, pointOnSurface},
                 {t, nullptr, pointOnCurve});
}

double VoMeasure::minDist(const VoCurve* curve, const double* place, double* t, double* point) {
    const auto shape = worldCurve(curve);
    double at, found[3];
    // The order of these tests counts: the evaluation needs the parameter that the search for the
    // closest point has put into `at`.
    if (!shape || !place || !qx::areFinite(place, 3) || !zq_cls_pt_crv(shape.get(), place, &at) ||
        zq_eval1_0(at, shape.get(), found) != 0)
        return kNone;
    tell(at, t), tell(found, point);
    return zq_v_dist(found, place, 3);
}
double VoMeasure::minDist(const VoSurface* surface, const double* place, double* u, double* v,
                          double* point) {
    const auto shape = worldSurface(surface);
    double at[2], found[3];
    // As for curves, the search fills `at` before the evaluation reads it, here with u and v.
    if (!shape || !place || !qx::areFinite(place, 3) || !zq_cls_pt_srf(shape.get(), place, at) ||
        zq_eval_srf_0(at[0], at[1], shape.get(), found) != 0)
        return kNone;
    tell(at[0], u), tell(at[1], v), tell(found, point);
    return zq_v_dist(found, place, 3);
}
