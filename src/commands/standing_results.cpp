#include "commands/standing_results.h"

#include <map>

#include "nurbs/build.h"
#include "nurbs/evaluate/places.h"

using qxLinear::Point, qxLinear::Vector;

namespace {

constexpr double kShares[] = {0, 0.5, 1};
using Points = std::vector<Point>;

Point middleOf(const Points& points) {
    Vector sum;
    for (const Point& point : points) sum += point - Point();
    return Point() + sum / double(std::max<size_t>(points.size(), 1));
}

/// How far the points of one lie from the other, on the whole.
double farBetween(const Points& a, const Points& b) {
    const auto far = [](const Points& from, const Points& to) {
        double sum = 0;
        for (const Point& point : from) {
            double least = HUGE_VAL;
            for (const Point& other : to) least = std::min(least, distance(point, other));
            sum += least;
        }
        return sum / double(from.size());
    };
    return a.empty() || b.empty() ? HUGE_VAL : std::max(far(a, b), far(b, a));
}
double farBetween(const StandingPlace& now, const StandingPlace& before) {
    return std::min(farBetween(now.points, before.points), farBetween(now.points, before.moved));
}

/// Each takes what stands in its place. There may be thousands, so only neighbours are compared.
void matchUnmoved(const std::vector<StandingPlace>& now, const std::vector<StandingPlace>& before,
                  std::vector<int>& matches, std::vector<bool>& isTaken) {
    constexpr double kThere = 1e-4;
    std::multimap<double, size_t> alongX;
    for (size_t i = 0; i < before.size(); ++i)
        if (!before[i].points.empty()) alongX.emplace(middleOf(before[i].points).x(), i);
    for (size_t i = 0; i < now.size(); ++i) {
        const Points& its = now[i].points;
        if (its.empty()) continue;
        const Point middle = middleOf(its);
        const double near = kThere * (1 + distance(middle, its.front()));
        const auto end = alongX.upper_bound(middle.x() + near);
        const auto there = std::find_if(alongX.lower_bound(middle.x() - near), end, [&](const auto& at) {
            const Points& others = before[at.second].points;
            return !isTaken[at.second] && distance(middle, middleOf(others)) <= near &&
                   farBetween(its, others) <= near;
        });
        if (there != end) matches[i] = int(there->second), isTaken[there->second] = true;
    }
}

/// Seen from the middle of those that are left.
void matchMoved(const std::vector<StandingPlace>& now, const std::vector<StandingPlace>& before,
                std::vector<int>& matches, std::vector<bool>& isTaken) {
    Points open, left;
    for (size_t i = 0; i < now.size(); ++i)
        if (matches[i] < 0) open.push_back(middleOf(now[i].points));
    for (size_t i = 0; i < before.size(); ++i)
        if (!isTaken[i]) left.push_back(middleOf(before[i].points));
    const Vector step = open.size() == left.size() ? middleOf(left) - middleOf(open) : Vector();
    const auto far = [&](size_t i, size_t j) {
        Points moved = now[i].points;
        for (Point& point : moved) point += step;
        return std::min(farBetween(moved, before[j].points), farBetween(now[i], before[j]));
    };
    MO_match_nearest(matches, isTaken, far, [&](size_t i, size_t j) {
        return before[j].reach == HUGE_VAL || farBetween(now[i], before[j]) <= before[j].reach;
    });
}

}  // namespace

StandingPlace::StandingPlace(const zq_surface& surface) {
    for (const double u : kShares)
        for (const double v : kShares)
            points.push_back(nurbs::pointAt(surface, std::lerp(surface.u.start(), surface.u.end(), u),
                                            std::lerp(surface.v.start(), surface.v.end(), v)));
}
StandingPlace::StandingPlace(const zq_spline& curve) {
    for (const double share : kShares)
        points.push_back(nurbs::pointAt(curve, std::lerp(curve.start(), curve.end(), share)));
}
StandingPlace::StandingPlace(const qxLinear::AffineMatrix& copy)
    : points{Point() * copy, Point(1, 0, 0) * copy, Point(0, 2, 0) * copy, Point(0, 0, 3) * copy} {}

std::vector<int> MO_find_standing(const std::vector<StandingPlace>& now,
                                  const std::vector<StandingPlace>& before, bool areAsMany) {
    std::vector<int> matches(now.size(), -1);
    std::vector<bool> isTaken(before.size());
    matchUnmoved(now, before, matches, isTaken);
    if (areAsMany && std::ranges::find(matches, -1) != matches.end()) return {};
    matchMoved(now, before, matches, isTaken);
    return matches;
}
