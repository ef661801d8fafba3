/*
 * Tells whether two curves are the same line in space by comparing places, not knots. Quick tests
 * of ends and extents come first, then the direction, then samples of each curve against the
 * closest place on the other.
 */
#include "shapes/patchworks/matching_edges.h"

#include <algorithm>
#include <cmath>

#include "base/linear/points.h"
#include "nurbs/build.h"
#include "nurbs/closest/closest.h"
#include "nurbs/evaluate/places.h"

using nurbs::pointAt;
using qxLinear::Point;

namespace {

/// Places in every span, so that no bend between two knots is missed.
bool staysNear(const zq_spline* curve, const zq_spline* other, double tolerance) {
    constexpr int kInSpan = 4;
    for (int span = 0; span < curve->spans; ++span) {
        const double from = curve->knots[curve->degree - 1 + span], to = curve->knots[curve->degree + span];
        // Repeated knots leave empty spans, which have nothing to sample.
        if (!(to > from)) continue;
        for (int i = 0; i < kInSpan; ++i) {
            double t;
            const Point place = pointAt(*curve, std::lerp(from, to, (i + 0.5) / kInSpan));
            if (zq_cls_pt_bs(other, place.data(), &t) != 1) return false;
            if (!(distance(place, pointAt(*other, t)) <= tolerance)) return false;
        }
    }
    return true;
}

/// Ends don't tell which way closed curves run.
bool runsBackwards(const zq_spline* curve, const zq_spline* other) {
    double t[2] = {};
    for (const int i : {0, 1}) {
        // Places at one and two thirds: on the same line run the other way they fall at about 2/3
        // and 1/3, so the second is smaller.
        const Point place = pointAt(*curve, std::lerp(curve->start(), curve->end(), (i + 1) / 3.0));
        zq_cls_pt_bs(other, place.data(), &t[i]);
    }
    return t[1] < t[0];
}

}  // namespace

bool MS_check_matching_edges_no_knots(const zq_spline* a, const zq_spline* b, bool reversed,
                                      double tolerance) {
    if (!a || !b) return false;
    const Point start = pointAt(*b, b->start()), end = pointAt(*b, b->end());
    if (!(distance(pointAt(*a, a->start()), reversed ? end : start) <= tolerance) ||
        !(distance(pointAt(*a, a->end()), reversed ? start : end) <= tolerance))
        return false;
    for (const zq_spline* curve : {a, b}) {
        const zq_mmbox* box = zq_box(curve);
        double extent = 0;
        for (int i = 0; box && i < 3; ++i) extent = std::max(extent, box->max[i] - box->min[i]);
        // A curve within the tolerance in x, y and z counts as a point, as does one without a box.
        if (!(extent > tolerance)) return false;
    }
    // Both ways are needed: a straight curve stays near one that has an additional spike, but the
    // spike doesn't stay near it.
    return runsBackwards(a, b) == reversed && staysNear(a, b, tolerance) && staysNear(b, a, tolerance);
}
