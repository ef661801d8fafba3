/*
 * Wraps the evaluators that fill plain arrays, so that callers get points and vectors. The plain
 * lookups hand on what one evaluator writes. The ones for directions take higher derivatives as
 * well, and fall back on them where the first derivative is too small to tell where the curve
 * leads.
 */
#include "nurbs/evaluate/places.h"
#include "nurbs/evaluate/standstills.h"

#include <algorithm>
#include <cmath>

#include "nurbs/evaluate/along.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/records.h"

using qxLinear::Point, qxLinear::Vector;

namespace nurbs {
namespace {

constexpr int kMostNumbers = 5;  // of a record's point

template <class Record>
Point unweighted(const Record& record, const double* cv) {
    const double weight = record.weightOf(cv);
    Point point;
    // Stored coordinates are multiplied by their weight: a cv of (4, 6, 2) with weight 2 lies at
    // (2, 3, 1).
    for (int c = 0; c < std::min(record.dim, 3); ++c) point[c] = cv[c] / weight;
    return point;
}

}  // namespace

Point pointAt(const zq_spline& curve, double t) {
    double point[kMostNumbers] = {};
    zq_eval_bs_0(t, &curve, point);
    return Point(point);
}

Point pointAt(const zq_surface& surface, double u, double v) {
    double point[kMostNumbers] = {};
    zq_eval_srf_0(u, v, &surface, point);
    return Point(point);
}

Vector wayAt(const zq_spline& curve, double t) {
    double way[kMostNumbers] = {};
    zq_eval_bs_1(t, &curve, nullptr, way);
    return Vector(way);
}

Vector directionAt(const zq_spline& curve, double t) {
    double direction[kMostNumbers] = {};
    zq_eval1_t(t, &curve, direction);
    return Vector(direction);
}

Vector directionOn(const zq_surface& surface, const zq_spline& uvCurve, double t) {
    double uv[3][kMostNumbers] = {}, d[12];
    if (zq_eval_bs_2(t, &uvCurve, uv[0], uv[1], uv[2]) != 0 ||
        !evaluateAlong(surface, uv[0], uv[1], uv[2], d))
        return {};
    Vector way(d + 3);
    // Near a standstill at t the first derivative is about `second` times the distance from t.
    // Behind t that distance is positive, so the curve leaves along `second`; before the end it is
    // negative, so the curve arrives along -second.
    const Vector second(d + 6), third(d + 9);
    // At its end a curve that comes to rest has slowed down.
    if (isAtRest(uvCurve, t, way, second, third)) way = t < uvCurve.end() ? second : -second;
    way.normalize();
    return way;
}

Onward onwardAt(const zq_spline& curve, double t) {
    double d[3][kMostNumbers] = {};
    if (zq_eval1_3(t, &curve, nullptr, d[0], d[1], d[2]) != 0) return {};
    // The third derivative is only needed to test for rest; `order` still counts it.
    const Onward moving{Vector(d[0]), Vector(d[1]), 3};
    if (!isAtRest(curve, t, moving.first, moving.second, Vector(d[2]))) return moving;
    Vector along, across;
    double curvature = 0;
    if (zq_eval_bs_frenet(t, &curve, along.data(), &curvature, across.data(), nullptr, nullptr) != 0)
        return {};
    // At speed 1 the second derivative is curvature times normal. Where the curvature is infinite
    // only the tangent can be followed.
    return std::isfinite(curvature) ? Onward{along, curvature * across, 2} : Onward{along, {}, 1};
}

Vector normalAt(const zq_surface& surface, double u, double v) {
    Vector normal;
    zq_eval2_normal(u, v, &surface, ZQ_AFTER, normal.data());
    return normal;
}

Point controlPoint(const zq_spline& curve, int i) {
    return unweighted(curve, curve.cv(i));
}

Point controlPoint(const zq_surface& surface, int i, int j) {
    return unweighted(surface, surface.cv(i, j));
}

}  // namespace nurbs
