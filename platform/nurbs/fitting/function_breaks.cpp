#include "nurbs/fitting/function_breaks.h"

#include <cmath>
#include <numeric>

#include "nurbs/numbers/rounding.h"
#include "nurbs/numbers/vectors.h"

namespace nurbs {
namespace {

/// How much the first two derivatives at t differ between its sides, in shares of their length. They are taken from four
/// points a step apart.
struct Jumps {
    double first = 0, second = 0;
};
Jumps jumpsAt(const FittedFunction& f, double t, double step) {
    constexpr double first[] = {-11 / 6.0, 3, -1.5, 1 / 3.0}, second[] = {2, -5, 4, -1};
    std::vector<double> point(f.size), slopes[2], bends[2];
    double size = 0;
    for (const int side : {0, 1}) {
        slopes[side].resize(f.size), bends[side].resize(f.size);
        for (int k = 0; k < 4; ++k) {
            if (!f.value(t + (side ? k : -k) * step, point.data())) return {};
            size = std::max(size, zq_v_len(point.data(), f.size));
            zq_V_ApbB(slopes[side].data(), side ? first[k] : -first[k], point.data(), slopes[side].data(),
                      f.size);
            zq_V_ApbB(bends[side].data(), second[k], point.data(), bends[side].data(), f.size);
        }
    }
    const auto jump = [&](const std::vector<double>* sides) {
        const double length = zq_v_len(sides[0].data(), f.size) + zq_v_len(sides[1].data(), f.size);
        const double jump = zq_v_dist(sides[0].data(), sides[1].data(), f.size);
        return jump > kRounding * size ? jump / length : 0;
    };
    return {jump(slopes), jump(bends)};
}

/// Joints in their order. Of two with next to nothing between them, as where a curve has a knot and crosses a line of its surface
/// a little beside it, the second is left out: a span of its own would point anywhere.
std::vector<double> distinctJoints(const FittedFunction& f, double tolerance) {
    constexpr double kNear = 1e-4, kNothing = 0.1;
    std::vector<double> joints = f.joints, point(f.size), last(f.size);
    std::ranges::sort(joints);
    const auto isSame = [&](double before, double t) {
        return t - before < kNear * (f.to - f.from) && f.value(before, last.data()) &&
               f.value(t, point.data()) &&
               zq_v_dist(last.data(), point.data(), f.size) < kNothing * tolerance;
    };
    joints.erase(std::ranges::unique(joints, isSame).begin(), joints.end());
    return joints;
}

/// How far the function leaves a straight way over such a stretch, on the side of the place where it bends more.
double bendBeside(const FittedFunction& f, double t, double stretch) {
    double most = 0;
    std::vector<double> point(f.size);
    for (const double step : {-stretch / 2, stretch / 2}) {
        std::vector<double> sum(f.size);
        for (int i = 0; i < 3; ++i) {
            const double at = t + i * step;
            if (at < f.from || at > f.to || !f.value(at, point.data())) return HUGE_VAL;
            zq_V_ApbB(sum.data(), i == 1 ? -2 : 1, point.data(), sum.data(), f.size);
        }
        most = std::max(most, zq_v_len(sum.data(), f.size));
    }
    return most;
}

/// Places where the bend leaps, in their order. A span that bends by less than the spline may be off would bend anyhow, as between the
/// joints of two outlines that go together: one place stands for both of its ends, and a corner or joint for what is that near.
std::vector<double> withRoomBetween(const FittedFunction& f, const std::vector<double>& leaps,
                                    const std::vector<Break>& breaks, double tolerance) {
    const auto isBeside = [&](double t, double other) {
        constexpr double kNear = 1e-2;
        const double apart = std::abs(other - t);
        return apart < kNear * (f.to - f.from) && bendBeside(f, t, apart) < tolerance;
    };
    std::vector<double> kept;
    for (const double t : leaps) {
        if (std::ranges::any_of(breaks, [&](const Break& its) { return isBeside(t, its.t); })) continue;
        if (!kept.empty() && isBeside(t, kept.back()))
            kept.back() = std::midpoint(kept.back(), t);
        else
            kept.push_back(t);
    }
    return kept;
}

}  // namespace

std::vector<Break> breaksOf(const FittedFunction& f, double tolerance) {
    const std::vector<double> places = distinctJoints(f, tolerance);
    // Shares of the derivatives' length, above what differences of smooth functions come to: second ones lose more digits.
    constexpr double kCorner = 1e-6, kBend = 1e-2;
    const double apart = 1e-7 * (f.to - f.from);  // room for steps on both sides
    std::vector<Break> breaks;
    for (size_t i = 0; i < places.size(); ++i) {
        const double t = places[i], before = i ? places[i - 1] : f.from,
                     behind = i + 1 < places.size() ? places[i + 1] : f.to;
        if (t - f.from <= apart || f.to - t <= apart || (i && t - before <= apart)) continue;
        const double room = std::min(t - before, behind - t);
        const Jumps jumps = jumpsAt(f, t, 1e-3 * (room > apart ? room : std::min(t - f.from, f.to - t)));
        if (jumps.first > kCorner)
            breaks.push_back({t, 1});
        else if (jumps.second > kBend)
            breaks.push_back({t, 2});
    }
    const auto isFree = [&](double t) {
        return t - f.from > apart && f.to - t > apart &&
               std::ranges::none_of(breaks, [&](const Break& b) { return std::abs(b.t - t) <= apart; });
    };
    constexpr double kBeside = 1e-5;
    std::vector<double> leaps;
    for (const double t : f.leaps)
        if (isFree(t) && jumpsAt(f, t, kBeside * (f.to - f.from)).second > kBend) leaps.push_back(t);
    std::ranges::sort(leaps);
    for (const double t : withRoomBetween(f, leaps, breaks, tolerance)) breaks.push_back({t, 2});
    for (const double t : f.knots)
        if (isFree(t)) breaks.push_back({t, f.degree});
    std::ranges::sort(breaks, {}, &Break::t);
    return breaks;
}

}  // namespace nurbs
