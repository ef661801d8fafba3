/*
 * Spreads the piled-up end knots of curves and surfaces without changing the shape. A curve or one
 * direction of a surface becomes a Polygon, on which unpileStart moves the outer knots and
 * pointOver finds the control points that belong to them. An end is treated as a start by
 * reversing the polygon before and after. The work is done on a rational copy, which replaces the
 * original only when each end asked for has succeeded.
 */
#include "shapes/knots/end_knots.h"

#include <algorithm>
#include <cmath>

#include "nurbs/build.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/knots.h"
#include "nurbs/numbers/polygon.h"
#include "nurbs/surfaces/surface_forms.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/surfaces/surfaces.h"

namespace {

using nurbs::Polygon;

/// The control point that the first span's polynomial has over these knots, as many as the degree.
void pointOver(const Polygon& polygon, const double* knots, double* out) {
    // Blossoming: each round mixes neighbouring points at one of the new knots until one point is
    // left. `from` lies at the domain's start or before it and `to` behind it, so the first span
    // needs a length, or the share divides by 0.
    const int degree = polygon.degree, size = polygon.size;
    std::vector<double> points(polygon.cv(0), polygon.cv(0) + static_cast<size_t>(degree + 1) * size);
    for (int round = 1; round <= degree; ++round)
        for (int i = 0; i <= degree - round; ++i) {
            const double from = polygon.knots[i + round - 1], to = polygon.knots[i + degree];
            const double share = (knots[round - 1] - from) / (to - from);
            double* point = points.data() + static_cast<size_t>(i) * size;
            for (int k = 0; k < size; ++k) point[k] = std::lerp(point[k], point[k + size], share);
        }
    std::copy_n(points.begin(), size, out);
}

bool unpileStart(Polygon& polygon, const double* distances, int stride) {
    // Each try that brings a weight to 0 or below is repeated with half the distances; the polygon
    // changes only on success.
    constexpr int kMostHalvings = 40;
    const int degree = polygon.degree;
    double factor = 1;
    for (int halving = 0; halving < kMostHalvings; ++halving, factor /= 2) {
        Polygon spread = polygon;
        // Outward from the domain's start, which stays: with degree 3, a start at 0 and distances
        // 1 and 2, the knots become -3, -1, 0.
        for (int i = degree - 2; i >= 0; --i)
            spread.knots[i] = spread.knots[i + 1] - factor * distances[degree - 2 - i];
        bool isSound = true;
        for (int i = 0; i < degree - 1; ++i) {
            // Taken from the old polygon, since spread mixes old and new points by now. Points
            // from degree - 1 on depend on no moved knot and stay.
            pointOver(polygon, &spread.knots[i], spread.cv(i));
            for (int k = stride - 1; k < spread.size; k += stride) isSound = isSound && spread.cv(i)[k] > 0;
        }
        if (!isSound) continue;
        polygon = std::move(spread);
        return true;
    }
    return false;
}

}  // namespace

bool MO_srf_unpile_end_knots(zq_surface* surface, int ends, const double* distances) {
    if (!nurbs::isSound(surface) || !distances) return false;
    zq_surface* changed = zq_copy(surface);
    zq_srf_to_rat(changed);  // so that every point has its weight
    bool done = true;
    for (const bool v : {false, true}) {
        const bool start = ends & (v ? MO_V_START : MO_U_START), end = ends & (v ? MO_V_END : MO_U_END);
        if (!start && !end) continue;
        done = done && nurbs::directionOf(*changed, v).form != ZQ_FORM_PERIODIC;
        Polygon polygon = nurbs::polygonOf(*changed, v);
        if (start) done = done && unpileStart(polygon, distances, changed->stride());
        if (end) {
            reverse(polygon);
            done = done && unpileStart(polygon, distances, changed->stride());
            reverse(polygon);
        }
        if (done) nurbs::setPolygon(*changed, v, std::move(polygon));
    }
    if (!done || zq_srf_transfer(&changed, surface) != 0) return zq_delete(&changed), false;
    return true;
}

bool MO_bs_unpile_end_knots(zq_spline* spline, int ends, const double* distances) {
    if (!nurbs::isSound(spline) || !distances || spline->form == ZQ_FORM_PERIODIC) return false;
    zq_spline* changed = zq_bs_copy(spline);
    zq_bs_make_rat(changed);
    Polygon polygon = nurbs::polygonOf(*changed);
    bool done = true;
    if (ends & 1) done = done && unpileStart(polygon, distances, changed->stride());
    if (ends & 2) {
        reverse(polygon);
        done = done && unpileStart(polygon, distances, changed->stride());
        reverse(polygon);
    }
    // After a failure this only reaches the copy, which is deleted below.
    nurbs::setPolygon(*changed, std::move(polygon));
    if (!done || zq_bs_transfer(&changed, spline) != 0) return zq_delete(&changed), false;
    return true;
}
