/*
 * Builds a table that leads from a parameter share on one curve to the share on another where the
 * same part of the length has been passed. The constructor measures both curves, makes stops of
 * the knots of both, and joins neighbouring stops by stretches, halving those that don't follow
 * closely enough. Lookups read the finished stretches alone, so neither curve is needed after
 * construction.
 */
#include "shapes/curves/same_places.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "nurbs/numbers/tolerances.h"
#include "nurbs/records.h"
#include "shapes/curves/rail_ways.h"

namespace {

/// A curve's shares of its parameters and of its way.
struct Passage {
    explicit Passage(const zq_spline& its) : curve(its), ways(its) {}
    double wayAt(double share) const { return ways.shareAt(std::lerp(curve.start(), curve.end(), share)); }
    double shareAt(double way) const { return shareOf(ways.parameterAt(way * ways.length())); }
    double shareOf(double t) const { return (t - curve.start()) / (curve.end() - curve.start()); }

    const zq_spline& curve;
    const RailWays ways;
};

}  // namespace

SamePlaces::SamePlaces(const zq_spline& curve, const zq_spline& other) {
    const Passage own(curve), its(other);
    const auto exact = [&](double share) { return its.shareAt(own.wayAt(share)); };
    const auto off = [&](double share, double there) {
        return std::abs(its.wayAt(there) - own.wayAt(share));
    };
    std::vector<Stop> stops;
    // Knots of both curves become stops, since the speed may change abruptly there. Those of the
    // other curve are led back by way the opposite direction.
    for (const double t : curve.knots) stops.push_back({own.shareOf(t), exact(own.shareOf(t))});
    for (const double t : other.knots)
        stops.push_back({own.shareAt(its.wayAt(its.shareOf(t))), its.shareOf(t)});
    std::ranges::sort(stops, {}, &Stop::share);
    Stop last{0, 0};
    const auto goTo = [&](const Stop& next) {
        add(last, next, exact, off);
        last = next;
    };
    // Drops repeated knots and those at the ends, on either curve. So both shares grow over each
    // stretch, and add() may divide by their differences.
    const auto isBetween = [](double low, double t, double high) {
        return t - low > ZQ_tol_knot && high - t > ZQ_tol_knot;
    };
    for (const Stop& stop : stops)
        if (isBetween(last.share, stop.share, 1) && isBetween(last.other, stop.other, 1)) goTo(stop);
    goTo({1, 1});
}

void SamePlaces::add(const Stop& start, const Stop& end, const Way& exact,
                     const std::function<double(double, double)>& off, int depth) {
    constexpr double kSame = 1e-9;
    constexpr int kDeepest = 30;  // beside a standstill each half is followed as badly as the whole
    const auto shareAt = [&](double x) { return std::lerp(start.share, end.share, x); };
    const auto otherAt = [&](double x) {
        return (exact(shareAt(x)) - start.other) / (end.other - start.other);
    };
    // It runs through the places at both thirds.
    const double y[] = {otherAt(1 / 3.), otherAt(2 / 3.)}, r[] = {0.5 - 2.5 * y[0], 2 - 2.5 * y[1]};
    Stretch stretch{start, end};
    // Solves two linear equations for the slopes, one from each third. At even speed y is 1/3 and
    // 2/3, r is -1/3 and 1/3, and both slopes come out as 1.
    stretch.atStart = (r[0] * y[1] - r[1] * y[0]) / (y[0] - y[1]);
    stretch.atEnd = (r[1] - (y[1] - 1) * stretch.atStart) / y[1];
    const auto isRightAt = [&](double x) { return off(shareAt(x), stretch.at(shareAt(x))) < kSame; };
    // With both slopes above 0 the quotient rises all along and its denominator stays above 0.5. A
    // NaN fails here too.
    const bool isRight =
        stretch.atStart > 0 && stretch.atEnd > 0 && std::ranges::all_of(std::array{0.1, 0.5, 0.9}, isRightAt);
    if (!isRight && depth < kDeepest) {
        const double half = shareAt(0.5);
        const Stop middle{half, exact(half)};
        if (middle.other > start.other && middle.other < end.other) {
            add(start, middle, exact, off, depth + 1);
            return add(middle, end, exact, off, depth + 1);
        }
    }
    // With slopes of 1 the quotient is x itself, a straight line between the stops.
    if (!isRight) stretch.atStart = stretch.atEnd = 1;
    // The first half is added before the second, so the stretches stand in ascending order, as the
    // search in at() needs.
    m_stretches.push_back(stretch);
}

double SamePlaces::Stretch::at(double share) const {
    const double x = std::clamp((share - start.share) / (end.share - start.share), 0., 1.),
                 both = x * (1 - x);
    return std::lerp(start.other, end.other, (x * x + atStart * both) / (1 + (atStart + atEnd - 2) * both));
}

double SamePlaces::at(double share) const {
    const auto next = std::upper_bound(m_stretches.begin() + 1, m_stretches.end(), share,
                                       [](double at, const Stretch& its) { return at < its.start.share; });
    return next[-1].at(share);
}
