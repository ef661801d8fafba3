#include "shapes/curves/reversals.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "base/linear/points.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/records.h"

using qxLinear::Vector;

namespace {

/// A curve runs along the legs of its control polygon, mixed: back only where these don't all go the same way.
bool mayRunBack(const zq_spline& curve, int span) {
    const auto point = [&](int i) { return nurbs::controlPoint(curve, i); };
    const Vector chord = point(span + curve.degree) - point(span);
    for (int i = span; i < span + curve.degree; ++i)
        if (!(dot(point(i + 1) - point(i), chord) > 0)) return true;
    return false;
}

/// Halves a stretch at whose ends the curve runs against itself. Where it only bends, some place between goes with both.
void addReversal(const zq_spline& curve, double from, double to, std::vector<double>& found) {
    Vector before = nurbs::wayAt(curve, from), behind = nurbs::wayAt(curve, to);
    // Of the speed beside it: what has a direction there comes from rounding.
    constexpr double kStill = 1e-12;
    const double still = kStill * std::min(before.length(), behind.length());
    while (dot(before, behind) < 0) {
        const double middle = std::midpoint(from, to);
        const Vector there = nurbs::wayAt(curve, middle);
        if (!(there.length() > still && from < middle && middle < to)) {
            found.push_back(middle);
            return;
        }
        if (dot(before, there) < 0)
            to = middle, behind = there;
        else
            from = middle, before = there;
    }
}

}  // namespace

std::vector<double> MC_reversals(const zq_spline& curve) {
    std::vector<double> found;
    if (curve.degree < 2 || curve.dim > 3) return found;
    for (int span = 0; span < curve.spans; ++span) {
        const double* knots = curve.knots.data() + curve.degree - 1 + span;
        if (!(knots[0] < knots[1]) || !mayRunBack(curve, span)) continue;
        // Neither at the knots nor in the middle, where the curve may stand still.
        constexpr int kPlaces = 8;
        const auto place = [&](int i) { return std::lerp(knots[0], knots[1], (i + 0.5) / kPlaces); };
        for (int i = 0; i + 1 < kPlaces; ++i) addReversal(curve, place(i), place(i + 1), found);
    }
    return found;
}
