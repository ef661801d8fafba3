/*
 * Keeps a table of stations along a curve, with the parameter, the way so far and the speed at
 * each, and answers from it in both directions. The constructor fills it span by span in ascending
 * order, which the lookups rely on. A lookup finds the station before the place and adds what is
 * left: a product where the curve runs evenly, otherwise an integral of the speed. From way to
 * parameter it searches between two stations, starting from a guess.
 */
#include "shapes/curves/rail_ways.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "nurbs/numbers/integrate.h"
#include "nurbs/numbers/rounding.h"
#include "nurbs/numbers/vectors.h"

namespace {

double speedAt(const nurbs::SplineView& rail, double t) {
    double d[2 * 5];
    nurbs::evaluate(rail, t, 1, d);
    return zq_v_len(d + rail.dim, rail.dim);
}

/// Whether it runs straight on at one speed there, as lines do that were joined with arcs.
bool isEven(const nurbs::SplineView& rail, int span) {
    // On an even run each leg of the control polygon is as long as the knots it reaches over. With
    // degree 2 and knots 0, 0, 1, 3 the legs reach over 1 and 3, so the second has to be three
    // times the first. Weights pass through the same loop: the first two are equal, so all have to
    // be. The span must not be empty, or the divisor may be 0.
    const int degree = rail.degree, stride = rail.stride;
    const double *const knots = rail.knots + span, *const first = rail.cvs + span * stride;
    if (stride > rail.dim && first[rail.dim] != first[stride + rail.dim]) return false;
    for (int i = 1; i < degree; ++i)
        for (int c = 0; c < stride; ++c) {
            const double *const cv = first + i * stride + c, step = cv[stride] - cv[0],
                                like = (first[stride + c] - first[c]) * (knots[i + degree] - knots[i]) /
                                       (knots[degree] - knots[0]);
            if (std::abs(step - like) > nurbs::kRounding * std::max(std::abs(cv[0]), std::abs(cv[stride])))
                return false;
        }
    return true;
}

}  // namespace

double RailWays::behind(const Station& from, double t) const {
    if (from.isEven) return from.speed * (t - from.t);
    return nurbs::gauss16([&](double at) { return speedAt(m_rail, at); }, from.t, t);
}

RailWays::RailWays(const zq_spline& rail) : m_rail(rail) {
    constexpr int kInSpan = 4;
    const double* knot = m_rail.knots + m_rail.degree - 1;
    m_stations.push_back({knot[0], 0, speedAt(m_rail, knot[0])});
    for (int i = 0; i < m_rail.spans; ++i) {
        if (!(knot[i + 1] > knot[i])) continue;
        const bool isStraight = isEven(m_rail, i);
        for (int k = 1, steps = isStraight ? 1 : kInSpan; k <= steps; ++k) {
            Station& last = m_stations.back();
            // Has to be set before behind() reads it. The reference is good only until the push
            // below, which may move the stations.
            last.isEven = isStraight;
            const double t = std::lerp(knot[i], knot[i + 1], static_cast<double>(k) / steps);
            m_stations.push_back({t, last.way + behind(last, t), speedAt(m_rail, t)});
        }
    }
}

double RailWays::wayTo(double t) const {
    // The first and the last station are left out of the search, so next[-1] exists for whatever
    // t, and the curve's end is measured from the last station but one.
    const auto next = std::partition_point(m_stations.begin() + 1, m_stations.end() - 1,
                                           [&](const Station& station) { return station.t <= t; });
    return next[-1].way + behind(next[-1], t);
}

/// Hardly slower at its ends than all along.
bool RailWays::isSteady(const Station& from, const Station& to) {
    constexpr double kSteady = 0.3;
    return to.way > from.way &&
           std::min(from.speed, to.speed) * (to.t - from.t) > kSteady * (to.way - from.way);
}

/// By the cubic that runs through both stations as fast as the curve does: then hardly more than one step is left to do.
double RailWays::guessBetween(const Station& from, const Station& to, double way) {
    const double whole = to.way - from.way, x = whole > 0 ? std::clamp((way - from.way) / whole, 0., 1.) : 0,
                 y = 1 - x;
    // A steady stretch has no speed of 0 to divide by. With speeds 2 and 4, a way of 3 and
    // parameters from 0 to 1, half the way gives 0.5 + 3 * 0.25 * (0.5 / 2 - 0.5 / 4), about
    // 0.594.
    if (!isSteady(from, to)) return std::lerp(from.t, to.t, x);
    return std::clamp(
        from.t + (to.t - from.t) * x * x * (1 + 2 * y) + whole * x * y * (y / from.speed - x / to.speed),
        from.t, to.t);
}

double RailWays::parameterAt(double way) const {
    const auto next = std::partition_point(m_stations.begin() + 1, m_stations.end() - 1,
                                           [&](const Station& station) { return station.way <= way; });
    const Station &from = next[-1], &to = *next;
    if (from.isEven && from.speed > 0)
        return std::clamp(from.t + (way - from.way) / from.speed, from.t, to.t);
    double low = from.t, high = to.t, t = guessBetween(from, to, way), off = from.way + behind(from, t) - way;
    // Newton's method, and halves where that would leave the stretch. Each step squares what is left.
    constexpr int kSteps = 40;
    constexpr double kNoise = 2e-16;  // no way is known any better
    constexpr double kLast = 1e-10, kShort = 1e-3;
    for (int i = 0; i < kSteps && std::abs(off) > kNoise * length(); ++i) {
        (off > 0 ? high : low) = t;
        const double speed = speedAt(m_rail, t), before = t;
        // At a standstill there is no step to take: low fails the test below, and the stretch is
        // halved.
        t = speed > 0 ? t - off / speed : low;
        if (!(t > low && t < high)) t = std::midpoint(low, high);
        const double step = t - before;
        if (std::abs(step) <= kLast * (to.t - from.t)) break;
        if (isSteady(from, to) && std::abs(step) < kShort * (to.t - from.t))  // Simpson's rule has all digits
            off += step / 6 * (speed + 4 * speedAt(m_rail, before + step / 2) + speedAt(m_rail, t));
        else
            off = from.way + behind(from, t) - way;
    }
    return t;
}
