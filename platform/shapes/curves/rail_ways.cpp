#include "shapes/curves/rail_ways.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "nurbs/numbers/integrate.h"
#include "nurbs/numbers/vectors.h"

namespace {

double speedAt(const nurbs::SplineView& rail, double t) {
    double d[2 * 5];
    nurbs::evaluate(rail, t, 1, d);
    return zq_v_len(d + rail.dim, rail.dim);
}

}  // namespace

double RailWays::between(double from, double to) const {
    return nurbs::gauss16([&](double t) { return speedAt(m_rail, t); }, from, to);
}

RailWays::RailWays(const zq_spline& rail) : m_rail(rail) {
    constexpr int kInSpan = 4;
    const double* knot = m_rail.knots + m_rail.degree - 1;
    m_stations.push_back({knot[0], 0});
    for (int i = 0; i < m_rail.spans; ++i)
        for (int k = 1; knot[i + 1] > knot[i] && k <= kInSpan; ++k) {
            const Station& last = m_stations.back();
            const double t = std::lerp(knot[i], knot[i + 1], static_cast<double>(k) / kInSpan);
            m_stations.push_back({t, last.way + between(last.t, t)});
        }
}

double RailWays::wayTo(double t) const {
    const auto next = std::partition_point(m_stations.begin() + 1, m_stations.end() - 1,
                                           [&](const Station& station) { return station.t <= t; });
    return next[-1].way + between(next[-1].t, t);
}

double RailWays::parameterAt(double way) const {
    const auto next = std::partition_point(m_stations.begin() + 1, m_stations.end() - 1,
                                           [&](const Station& station) { return station.way <= way; });
    double low = next[-1].t, high = next->t;
    const double share = next->way > next[-1].way ? (way - next[-1].way) / (next->way - next[-1].way) : 0;
    double t = std::lerp(low, high, std::clamp(share, 0.0, 1.0));
    // Newton's method, and halves where that would leave the stretch.
    constexpr int kSteps = 40;
    constexpr double kNoise = 2e-16;  // no way is known any better
    for (int i = 0; i < kSteps; ++i) {
        const double off = next[-1].way + between(next[-1].t, t) - way;
        if (std::abs(off) <= kNoise * length()) break;
        (off > 0 ? high : low) = t;
        const double speed = speedAt(m_rail, t);
        double to = speed > 0 ? t - off / speed : low;
        if (!(to > low && to < high)) to = std::midpoint(low, high);
        const bool isThere = std::abs(to - t) <= 1e-15 * (std::abs(t) + next->t - next[-1].t);
        t = to;
        if (isThere) break;
    }
    return t;
}
