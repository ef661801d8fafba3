/*
 * Finds out where a profile has room between two rails, and whether it lies on a surface.
 * wayToRoom takes the rail's way on either side of the place, checks that the profile stands
 * across it, and measures with straightOn how far both rails run straight ahead and back. The
 * result is a move, or a zero vector where none is needed or possible.
 */
#include "shapes/sweeps/room_on_side.h"

#include <algorithm>
#include <numeric>
#include <utility>
#include <vector>

#include "nurbs/closest/closest.h"
#include "nurbs/curves/queries.h"
#include "nurbs/numbers/tolerances.h"
#include "shapes/curves/bends.h"
#include "shapes/sweeps/sweep_steps.h"

using nurbs::Side;

namespace sweeping {
namespace {

/// How far the rail runs straight on from its place along a way, also over its seam.
double straightOn(const MetRail& met, const Vector& way) {
    const zq_spline& rail = met.rail;
    const Point from = pointAt(rail, met.at);
    const auto isAhead = [&](double t) {
        const Vector to = pointAt(rail, t) - from;
        // `way` has length 1, so the cross product is as long as the place is away from the line.
        return dot(to, way) > ZQ_tol_dist && cross(to, way).length() <= ZQ_tol_dist10;
    };
    std::vector<double> stops = MC_corners_along(rail);
    for (const CurveBend& bend : MC_bends_along(rail)) stops.push_back(bend.t);
    stops.push_back(rail.start()), stops.push_back(rail.end()), stops.push_back(met.at);
    std::ranges::sort(stops);
    stops.erase(std::ranges::unique(stops).begin(), stops.end());
    const int last = static_cast<int>(stops.size()) - 1,
              here = static_cast<int>(std::ranges::lower_bound(stops, met.at) - stops.begin());
    double most = 0;
    for (const int step : {-1, 1})
        for (int i = here, left = last; left > 0; --left) {
            // On a ring the walk goes on at the other end, and `left` stops it after one round.
            // With the seam 2 ahead and a corner 5 behind that, the result is 7.
            if (isRound(rail) && i == (step > 0 ? last : 0)) i = last - i;
            if (i + step < 0 || i + step > last) break;
            const double next = stops[static_cast<size_t>(i + step)];
            // The middle is tested as well, since an arc may begin and end on the line.
            if (!isAhead(next) || !isAhead(std::midpoint(next, stops[static_cast<size_t>(i)]))) break;
            most = std::max(most, dot(pointAt(rail, next) - from, way));
            i += step;
        }
    return most;
}

/// At the seam of a ring, its end is before the place, and its start behind it.
Vector wayBeside(const MetRail& met, Side side) {
    const zq_spline& rail = met.rail;
    const auto [from, to] =
        side == Side::Left ? std::pair(rail.start(), rail.end()) : std::pair(rail.end(), rail.start());
    return MC_way_beside(rail, isRound(rail) && met.at == from ? to : met.at, side);
}

}  // namespace

Vector wayToRoom(const zq_spline& profile, const MetRail& first, const MetRail& second) {
    const Point from = pointAt(first.rail, first.at);
    const double width = distance(from, pointAt(second.rail, second.at));
    for (const Side side : {Side::Left, Side::Right}) {
        const Vector way = wayBeside(first, side);
        const auto isAcross = [&](const Point& point) {
            return std::abs(dot(point - from, way)) <= ZQ_tol_dist10;
        };
        // With positive weights a curve stays within the hull of its control points, so these are
        // enough to test.
        if (!std::ranges::all_of(controlPoints(profile), isAcross)) continue;
        const double ahead = std::min(straightOn(first, way), straightOn(second, way)),
                     behind = std::min(straightOn(first, way * -1.), straightOn(second, way * -1.));
        // At width 4, with 1 ahead and 9 behind, the move is -4 along the way, which leaves 5 on
        // both sides. With at least the width on either side the profile may stay.
        if (std::min(ahead, behind) < width && ahead + behind > 0) return way * ((ahead - behind) / 2);
    }
    return {};
}

bool liesOn(const zq_spline& profile, const zq_surface& surface, double reach) {
    // Both ends are looked at too: 3 spans give 25 looks.
    constexpr int kInSpan = 8;
    const nurbs::SurfaceSearch search(&surface);
    const int looks = kInSpan * profile.spans;
    for (int i = 0; i <= looks; ++i) {
        nurbs::SurfacePoint nearest;
        const Point at = pointAt(profile, std::lerp(profile.start(), profile.end(), double(i) / looks));
        if (!search.closest(at.data(), nearest, reach)) return false;
    }
    return true;
}

}  // namespace sweeping
