/*
 * Finds on which side of curves in the parameter plane the region they enclose lies. Curves are
 * linked at their ends into chains, and chains that don't close are passed over. The sign of a
 * closed chain's area gives its sense of turning, which is then translated back to the curve's own
 * direction.
 */
#include "shapes/regions/rings_in_parameters.h"

#include <algorithm>
#include <cmath>

#include "nurbs/evaluate/places.h"
#include "shapes/chains/curve_ends.h"

using qxLinear::Point;

namespace {

/// What lies between the curve and the origin: above 0 where that is to the left.
double areaBeside(const zq_spline& curve) {
    // Sums the triangles between the origin and short chords: the one from (1, 0) to (0, 1) adds
    // 0.5. For an open curve the sum depends on where the origin is; round a closed chain it
    // becomes the enclosed area.
    const int steps = 8 * curve.spans;
    double area = 0;
    Point last = nurbs::pointAt(curve, curve.start());
    for (int i = 1; i <= steps; ++i) {
        const Point next = nurbs::pointAt(curve, std::lerp(curve.start(), curve.end(), double(i) / steps));
        area += (last[0] * next[1] - next[0] * last[1]) / 2;
        last = next;
    }
    return area;
}

}  // namespace

std::vector<CosInside> MO_insides_in_parameters(std::span<const zq_spline* const> uvCurves) {
    constexpr double kNear = 0.01;  // of the shortest one: each is fitted by itself
    std::vector<MC_CurveEnds> ends;
    double shortest = HUGE_VAL;
    for (const zq_spline* curve : uvCurves) {
        ends.push_back(MC_ends_of(curve));
        // A curve closed in itself has no distance between its ends and would bring the tolerance
        // down to 0.
        if (const double length = distance(ends.back()[0], ends.back()[1]); length > 0)
            shortest = std::min(shortest, length);
    }
    const double near = std::isfinite(shortest) ? kNear * shortest : 0;
    std::vector<CosInside> insides(uvCurves.size());
    for (const MC_Chain& chain : MC_find_chains(ends, near, true)) {
        const MC_Link &first = chain.front(), &last = chain.back();
        if (distance(ends[first.piece][first.reversed], ends[last.piece][!last.reversed]) > near) continue;
        double area = 0;
        for (const MC_Link& link : chain)
            area += areaBeside(*uvCurves[link.piece]) * (link.reversed ? -1 : 1);
        // In a ring of positive area, a curve run through forwards has the inside on its left, a
        // reversed one on its right.
        for (const MC_Link& link : chain)
            insides[link.piece] = (area > 0) != link.reversed ? CosInside::Left : CosInside::Right;
    }
    return insides;
}
