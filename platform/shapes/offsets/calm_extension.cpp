#include "shapes/offsets/calm_extension.h"

#include <algorithm>
#include <cmath>

#include "nurbs/numbers/polygon.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/surfaces/surface_knots.h"

namespace {

/// How many control points lie on each other at the end of a span, at most all but one.
int pointsAtEnd(const nurbs::Polygon& span) {
    const double* const end = span.cv(span.degree);
    int count = 1;
    while (count < span.degree &&
           std::equal(end, end + span.size, span.cv(span.degree - count),
                      [](double a, double b) { return std::abs(a - b) <= ZQ_tol_dist; }))
        ++count;
    return count;
}

/// From the end of the polygon to t, of its degree, by so many of its derivatives.
nurbs::Polygon goingOn(const nurbs::Polygon& polygon, double t, int derivatives) {
    const double end = polygon.end();
    const double before = *(std::ranges::lower_bound(polygon.knots, end) - 1);
    const nurbs::Polygon last = nurbs::part(polygon, before, end);
    const int degree = polygon.degree, order = std::min(degree, derivatives);
    const double length = end - before, way = t - end;
    nurbs::Polygon added{order, 1, polygon.size, {}, {}};
    added.knots.assign(order, end), added.knots.insert(added.knots.end(), order, t);
    added.cvs.resize(size_t(order + 1) * polygon.size);
    const double *p = last.cv(degree), *q = last.cv(degree - 1), *r = last.cv(std::max(degree - 2, 0));
    // Where the end stands still, only its direction goes on.
    const int still = pointsAtEnd(last) - 1;
    for (int i = 0; i < polygon.size; ++i) {
        const double first =
            still > 0 ? (p[i] - last.cv(degree - 1 - still)[i]) / length : degree * (p[i] - q[i]) / length;
        const double second =
            order < 2 || still > 0 ? 0 : degree * (degree - 1) * (p[i] - 2 * q[i] + r[i]) / (length * length);
        added.cv(0)[i] = p[i], added.cv(1)[i] = p[i] + first * way / order;
        if (order == 2) added.cv(2)[i] = p[i] + first * way + second * way * way / 2;
    }
    while (added.degree < degree) added = nurbs::raised(added);
    return added;
}

}  // namespace

void MS_join(nurbs::Polygon& polygon, const nurbs::Polygon& added) {
    const double joint = polygon.end();
    nurbs::append(polygon, added);
    constexpr double kSame = 1e-10;  // of the size: what rounding leaves of the knot
    double size = 0;
    for (const double x : polygon.cvs) size = std::max(size, std::abs(x));
    while (nurbs::multiplicity(polygon, joint, ZQ_tol_knot) > 1) {
        const int knot =
            int(std::ranges::lower_bound(polygon.knots, joint - ZQ_tol_knot) - polygon.knots.begin());
        if (nurbs::removeKnot(polygon, knot, kSame * size) < 0) break;
    }
}

namespace {

template <class Append>
void extend(zq_surface& surface, bool inV, bool atEnd, double t, int derivatives, Append append) {
    nurbs::Polygon polygon = nurbs::polygonOf(surface, inV);
    if (!atEnd) nurbs::reverse(polygon), t = -t;
    nurbs::clampEnd(polygon);
    if (!(t > polygon.end())) return;
    append(polygon, goingOn(polygon, t, derivatives));
    if (!atEnd) nurbs::reverse(polygon);
    nurbs::setPolygon(surface, inV, std::move(polygon));
}

/// Weights that fall towards the end would lead to no more than a place at infinity, or from beyond it.
void keepWeights(nurbs::Polygon& line, int stride) {
    double before = 0, behind = 0;
    for (int i = stride - 1; i < line.size; i += stride)
        before += line.cv(0)[i], behind += line.cv(line.degree)[i];
    for (int k = 1; k <= line.degree; ++k)
        for (int i = 0; i < line.size; ++i)
            line.cv(k)[i] -= (behind / before - 1) * k / line.degree * line.cv(0)[i];
}

}  // namespace

void MS_extend_calmly(zq_surface& surface, bool inV, bool atEnd, double t) {
    extend(surface, inV, atEnd, t, 2, MS_join);
}
void MS_extend_straight(zq_surface& surface, bool inV, bool atEnd, double t) {
    extend(surface, inV, atEnd, t, 1, MS_join);
}
void MS_extend_evenly(zq_surface& surface, bool inV, bool atEnd, double t) {
    extend(surface, inV, atEnd, t, 1, [&](nurbs::Polygon& polygon, nurbs::Polygon line) {
        if (surface.rational > 0) keepWeights(line, surface.stride());
        nurbs::append(polygon, line);
    });
}
