#include "shapes/sweeps/held_profile.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <optional>
#include <vector>

#include "nurbs/closest/closest.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/queries.h"
#include "nurbs/numbers/tolerances.h"
#include "shapes/curves/seams.h"
#include "shapes/splines.h"
#include "shapes/sweeps/sweep_steps.h"

using nurbs::Side;

namespace sweeping {
namespace {

constexpr int kLooksInSpan = 16;

std::vector<double> cornersOf(const zq_spline& rail) {
    std::vector<double> corners = nurbs::kinks(&rail, std::cos(qxLinear::toRadians(1)));
    corners.push_back(rail.start()), corners.push_back(rail.end());
    return corners;
}

/// On the plane in which it lies, or nearly so. A straight one has none.
std::optional<Vector> uprightOf(const zq_spline& profile) {
    Vector upright;
    const bool hasPlane = MC_cv_polygon_normal(&profile, upright.data()) && upright.normalize();
    return hasPlane ? std::optional(upright) : std::nullopt;
}

/// Whether it lies in a plane across that way, or nearly so.
bool standsAcross(const zq_spline& profile, const Vector& way) {
    constexpr double kAcross = 0.9;  // a cosine
    if (const auto upright = uprightOf(profile)) return std::abs(dot(way, *upright)) >= kAcross;
    Vector straight = pointAt(profile, profile.end()) - pointAt(profile, profile.start());
    return straight.normalize() && cross(way, straight).length() >= kAcross;
}

/// With a place of the rail, and where the profile comes nearest to it.
std::optional<NearestPair> pairAt(const zq_spline& profile, const Point& onRail, double t) {
    NearestPair pair{.t2 = t};
    if (zq_cls_pt_bs(&profile, onRail.data(), &pair.t1) != 1) return std::nullopt;
    const Point from = pointAt(profile, pair.t1);
    pair.distance = distance(from, onRail);
    std::copy_n(from.data(), 3, pair.places[0]), std::copy_n(onRail.data(), 3, pair.places[1]);
    return pair;
}

/// It touches a corner or is drawn round it, across one of its sides, and the other side runs through it or nearly touches it.
std::optional<NearestPair> heldAtCorner(const zq_spline& profile, const zq_spline& rail, double reach) {
    for (const double corner : cornersOf(rail))
        for (const Side side : {Side::Left, Side::Right}) {
            const Vector way = MC_way_beside(rail, corner, side);
            const auto pair =
                standsAcross(profile, way) ? pairAt(profile, pointAt(rail, corner), corner) : std::nullopt;
            if (!pair) continue;
            const Vector aside = Point(pair->places[0]) - Point(pair->places[1]);
            const bool isRoundIt = isRound(profile) && std::abs(dot(aside, way)) <= reach;
            if (pair->distance <= reach || (isRoundIt && surrounds(profile, *pair, reach))) return pair;
        }
    return std::nullopt;
}

/// Pipes that are thinner than what counts as touching have a far side, too.
bool liesWithin(const zq_spline& profile, const NearestPair& pair) {
    if (!(pair.distance > ZQ_tol_dist10)) return false;
    const Point rail(pair.places[1]);
    const Vector near = Point(pair.places[0]) - rail;
    const int steps = kLooksInSpan * profile.spans;
    for (int i = 0; i <= steps; ++i) {
        const Vector way =
            pointAt(profile, std::lerp(profile.start(), profile.end(), double(i) / steps)) - rail;
        constexpr double kFar = 1.5, kOpposite = -0.7;
        if (way.length() < kFar * pair.distance && dot(way, near) < kOpposite * way.length() * pair.distance)
            return true;
    }
    return false;
}

/// A ring goes round the place, though not evenly, as a handle's section does whose rail runs near its flat side.
bool goesRound(const zq_spline& profile, const Point& place, double reach) {
    const auto upright = uprightOf(profile);
    if (!isRound(profile) || !upright) return false;
    double turned = 0, low = HUGE_VAL, high = -HUGE_VAL;
    Vector before;
    const int steps = kLooksInSpan * profile.spans;
    for (int i = 0; i <= steps; ++i) {
        const Vector way =
            pointAt(profile, std::lerp(profile.start(), profile.end(), double(i) / steps)) - place;
        const double above = dot(way, *upright);
        const Vector aside = way - *upright * above;
        if (i > 0) turned += std::atan2(dot(cross(before, aside), *upright), dot(before, aside));
        before = aside, low = std::min(low, above), high = std::max(high, above);
    }
    return std::abs(turned) > std::numbers::pi && low <= reach && high >= -reach;
}

/// Where the rail runs through a ring, however that leans.
std::optional<NearestPair> heldWithin(const zq_spline& profile, const zq_spline& rail, double reach) {
    constexpr double kAlong = 0.3;  // a cosine: the rail would lie in the ring's plane, or nearly so
    const auto upright = uprightOf(profile);
    if (!isRound(profile) || !upright) return std::nullopt;
    const std::vector<Point> points = controlPoints(profile);
    Vector middle;
    for (const Point& point : points) middle += (point - Point()) / double(points.size());
    const auto crossing = MC_nearest_crossing(rail, (Point() + middle).data(), upright->data(), reach);
    if (!crossing || std::abs(dot(directionAt(rail, crossing->t), *upright)) < kAlong) return std::nullopt;
    const auto pair = pairAt(profile, Point(crossing->place), crossing->t);
    return pair && surrounds(profile, *pair, reach) ? pair : std::nullopt;
}

/// From t on, where the profile comes nearest to a place within a step to either side.
Point nearestBeside(const zq_spline& profile, const Point& place, double t, double step) {
    constexpr double kExact = 1e-5;
    Point best = pointAt(profile, t);
    for (double by = step / 2; by > kExact * step; by /= 2)
        for (const double other : {t - by, t + by}) {
            if (other < profile.start() || other > profile.end()) continue;
            const Point next = pointAt(profile, other);
            if (distance(next, place) >= distance(best, place)) continue;
            best = next, t = other;
            break;
        }
    return best;
}

}  // namespace

NearestPair heldPlace(const zq_spline& profile, const zq_spline& rail, double reach) {
    if (const auto held = heldAtCorner(profile, rail, reach)) return *held;
    if (const auto held = heldWithin(profile, rail, reach)) return *held;
    const NearestPair pair = MC_nearest_pair(profile, rail);
    if (isRound(profile) || pair.distance > reach) return pair;
    const auto touches = [&](const Point& place) {
        double t = 0;
        return zq_cls_pt_bs(&rail, place.data(), &t) == 1 && distance(place, pointAt(rail, t)) <= reach;
    };
    for (const double end : {profile.start(), profile.end()}) {
        const Point from = pointAt(profile, end);
        if (!touches(pointAt(profile, std::midpoint(end, pair.t1)))) continue;
        for (const double corner : cornersOf(rail)) {
            const Point to = pointAt(rail, corner);
            if (distance(from, to) > reach) continue;
            NearestPair held{.t1 = end, .t2 = corner, .distance = distance(from, to)};
            std::copy_n(from.data(), 3, held.places[0]), std::copy_n(to.data(), 3, held.places[1]);
            return held;
        }
    }
    return pair;
}

/// Of the box that stands as the profile does, however that is turned.
NearestPair heldByMiddle(const zq_spline& profile, const zq_spline& rail) {
    const std::vector<Point> points = controlPoints(profile);
    const Vector up = uprightOf(profile).value_or(directionAt(profile, profile.start()).orthogonalVector());
    const Vector out = directionAt(profile, profile.start());
    Vector x = out - up * dot(out, up);
    if (!x.normalize()) x = up.orthogonalVector();
    Point middle = points[0];
    for (const Vector& axis : {x, cross(up, x), up}) {
        const auto along = [&](const Point& point) { return dot(point - points[0], axis); };
        const auto [low, high] = std::ranges::minmax(points, {}, along);
        middle += axis * std::midpoint(along(low), along(high));
    }
    NearestPair pair;
    if (zq_cls_pt_bs(&rail, middle.data(), &pair.t2) != 1) return pair;
    const Point onRail = pointAt(rail, pair.t2);
    pair.distance = distance(middle, onRail);
    std::copy_n(middle.data(), 3, pair.places[0]), std::copy_n(onRail.data(), 3, pair.places[1]);
    return pair;
}

bool surrounds(const zq_spline& profile, const NearestPair& pair, double reach) {
    const double apart = pair.distance, near = apart + reach;
    if (!(apart > reach)) return liesWithin(profile, pair);
    if (goesRound(profile, Point(pair.places[1]), reach)) return true;
    // On a straight profile, what is as near lies within this.
    const double beside = 10 * std::sqrt(near * near - apart * apart);
    const Point on(pair.places[0]), rail(pair.places[1]);
    const int steps = kLooksInSpan * profile.spans;
    const double step = (profile.end() - profile.start()) / steps;
    for (int i = 0; i <= steps; ++i) {
        const Point at =
            nearestBeside(profile, rail, std::lerp(profile.start(), profile.end(), double(i) / steps), step);
        if (distance(at, rail) > near) continue;
        // Thin pipes are no wider than that, but only they go round: a straight profile stays within 60 degrees.
        constexpr double kRound = 0.4;
        if (distance(at, on) > beside || dot(at - rail, on - rail) < kRound * apart * apart) return true;
    }
    return false;
}

void beginAtProfile(zq_spline& ring, const zq_spline& profile, double reach) {
    double place = heldPlace(profile, ring, reach).t2;
    const Point held = pointAt(ring, place);
    for (const double corner : cornersOf(ring))
        if (distance(pointAt(ring, corner), held) <= reach) place = corner;
    if (place > ring.start() && place < ring.end()) {
        if (ring.form == ZQ_FORM_OPEN) zq_set_form_bs_value(&ring, ZQ_FORM_CLOSED);
        ring.form == ZQ_FORM_PERIODIC ? MO_bs_move_seam(&ring, place) : MO_bs_open_at(&ring, place);
    }
    setOutAcross(ring, profile, reach);
}

void setOutAcross(zq_spline& ring, const zq_spline& profile, double reach) {
    const auto lengthAlong = [&](const Vector& way) {
        double low = HUGE_VAL, high = -HUGE_VAL;
        for (const Point& point : controlPoints(profile)) {
            const double along = dot(point - Point(), way);
            low = std::min(low, along), high = std::max(high, along);
        }
        return high - low;
    };
    if (lengthAlong(directionAt(ring, ring.end())) < lengthAlong(directionAt(ring, ring.start())) - reach)
        zq_bs_rev_dir(&ring);
}

}  // namespace sweeping
