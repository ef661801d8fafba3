/*
 * Finds where boundary polygons that cross were meant only to touch, and tells whether triangles
 * cover the area the loops enclose. `findTouch` compares one piece with all pieces of all loops,
 * scaled by the domain's size so that one tolerance fits both directions. `isCrossed` works on
 * unscaled parameters instead and needs only areas.
 */
#include "nurbs/triangles/touches.h"

#include <algorithm>
#include <cmath>

namespace nurbs {
namespace {

using Place = std::array<double, 2>;

// Twice the signed area of the triangle, positive where p lies left of the way from a to b.
double cross(const Place& a, const Place& b, const Place& p) {
    return (b[0] - a[0]) * (p[1] - a[1]) - (b[1] - a[1]) * (p[0] - a[0]);
}

/// Where a line comes nearest to a point beside it.
struct Foot {
    double along, off;
};
// For a = (0,0), b = (2,0), p = (1,3) this gives along 0.5 and off 3. Feet at or beyond the ends
// are refused, as is a piece without length, whose 0/0 is NaN.
std::optional<Foot> footOn(const Place& a, const Place& b, const Place& p) {
    const Place way{b[0] - a[0], b[1] - a[1]};
    const double length2 = way[0] * way[0] + way[1] * way[1];
    const double along = ((p[0] - a[0]) * way[0] + (p[1] - a[1]) * way[1]) / length2;
    if (!(along > 0 && along < 1)) return {};
    return Foot{along, std::abs(cross(a, b, p)) / std::sqrt(length2)};
}

bool doCross(const Place& a, const Place& b, const Place& c, const Place& d) {
    return (cross(a, b, c) > 0) != (cross(a, b, d) > 0) && (cross(c, d, a) > 0) != (cross(c, d, b) > 0);
}

double areaOf(const BoundaryLoop& loop) {
    double twice = 0;
    for (size_t i = 0; i < loop.size(); ++i) {
        const double *a = loop[i].uv, *b = loop[(i + 1) % loop.size()].uv, *first = loop[0].uv;
        // Measuring from the loop's first point keeps rounding small for loops far from the
        // origin.
        twice += (a[0] - first[0]) * (b[1] - first[1]) - (b[0] - first[0]) * (a[1] - first[1]);
    }
    return 0.5 * std::abs(twice);
}

}  // namespace

bool areTouching(const double* a, const double* b, const std::array<double, 2>& size) {
    return std::hypot((a[0] - b[0]) / size[0], (a[1] - b[1]) / size[1]) <= kTouching;
}

std::optional<Touch> findTouch(const std::vector<BoundaryLoop>& loops, int loop, int piece,
                               const std::array<double, 2>& size) {
    const auto placeOf = [&](const BoundaryPoint& p) { return Place{p.uv[0] / size[0], p.uv[1] / size[1]}; };
    // The index wraps, so the last piece closes the loop.
    const auto endOf = [&](int l, int i) -> const BoundaryPoint& { return loops[l][i % loops[l].size()]; };
    const Place a = placeOf(endOf(loop, piece)), b = placeOf(endOf(loop, piece + 1));
    std::optional<Touch> best;
    std::pair<bool, double> least{true, HUGE_VAL};  // pieces that do cross come first
    for (int l = 0; l < static_cast<int>(loops.size()); ++l)
        for (int i = 0; i < static_cast<int>(loops[l].size()); ++i) {
            const Place c = placeOf(endOf(l, i)), d = placeOf(endOf(l, i + 1));
            // Pieces with a common end meet there anyway; this also skips the piece itself.
            if (a == c || a == d || b == c || b == d) continue;
            const bool isBeside = !doCross(a, b, c, d);
            const auto tryEnd = [&](const Place& from, const Place& to, Touch touch,
                                    const BoundaryPoint& end) {
                const std::optional<Foot> foot = footOn(from, to, placeOf(end));
                // Pairs compare the flag first, so a crossing piece wins over a nearer one that
                // doesn't cross.
                if (!foot || std::pair(isBeside, foot->off) > least) return;
                least = {isBeside, foot->off}, touch.along = foot->along, touch.place = end.place,
                best = touch;
            };
            for (const int end : {0, 1}) {
                tryEnd(a, b, {loop, piece}, endOf(l, i + end));
                tryEnd(c, d, {l, i}, endOf(loop, piece + end));
            }
        }
    return least.second <= kTouching ? best : std::nullopt;
}

bool isCrossed(const std::vector<BoundaryLoop>& loops, const std::vector<bool>& isHole, double covered) {
    double enclosed = 0, smallest = HUGE_VAL;
    for (size_t i = 0; i < loops.size(); ++i) {
        const double area = areaOf(loops[i]);
        enclosed += isHole[i] ? -area : area, smallest = std::min(smallest, area);
    }
    constexpr double kOverlap = 0.01;  // of the smallest loop
    return std::abs(covered - enclosed) > kOverlap * smallest;
}

}  // namespace nurbs
