#include "shapes/sweeps/rail_way.h"

#include <algorithm>

#include "nurbs/curves/forms.h"
#include "nurbs/curves/queries.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/records.h"

using nurbs::Side;
using qxLinear::Vector;

Vector MC_way_beside(const zq_spline& curve, double t, Side side) {
    const int k = side == Side::Left ? -1 : 1;
    const double range = curve.end() - curve.start();
    double point[5], way[5];
    zq_eval1_0tk(t, &curve, k, point, way);
    Vector along(way);
    constexpr double kAhead = 1e-6;
    if (!(along.length() * range > ZQ_tol_dist)) {
        zq_eval1_0tk(std::clamp(t + k * kAhead * range, curve.start(), curve.end()), &curve, k, point, way);
        along.set(way);
    }
    along.normalize();
    return along;
}

RailWay::RailWay(const zq_spline& rail) : m_rail(&rail) {
    std::vector<double> ends = nurbs::kinks(&rail, ZQ_tol_parall);
    const bool isRing = zq_q_bs_clsd(&rail) == 1;
    if (ends.empty() && !isRing) return;
    ends.insert(ends.begin(), rail.start()), ends.push_back(rail.end());
    for (size_t i = 1; i < ends.size(); ++i) m_stretches.push_back({ends[i - 1], ends[i], {}, {}});
    const auto join = [&](Stretch& before, Stretch& behind) {
        const Vector in = MC_way_beside(rail, before.to, Side::Left),
                     out = MC_way_beside(rail, behind.from, Side::Right);
        Vector middle = in + out;
        if (middle.normalize()) before.atEnd = middle - in, behind.atStart = middle - out;
    };
    for (size_t i = 1; i < m_stretches.size(); ++i) join(m_stretches[i - 1], m_stretches[i]);
    if (!isRing) return;
    Stretch &first = m_stretches.front(), &last = m_stretches.back();
    join(last, first);
    constexpr double kSeen = 1e-4;
    if (m_stretches.size() == 1 || first.atStart.length() > kSeen) return;
    // Without a corner at the seam, the last one goes on as the first one.
    const double round = rail.end() - rail.start();
    first.from = last.from - round, first.atStart = last.atStart;
    last.to = first.to + round, last.atEnd = first.atEnd;
}

Vector RailWay::at(double t) const {
    if (m_stretches.empty()) return MC_way_beside(*m_rail, t, t >= m_rail->end() ? Side::Left : Side::Right);
    const Stretch& here = std::partition_point(m_stretches.begin() + 1, m_stretches.end(),
                                               [&](const Stretch& its) { return its.from <= t; })[-1];
    const double share = std::clamp((t - here.from) / (here.to - here.from), 0., 1.);
    Vector way = MC_way_beside(*m_rail, t, t >= std::min(here.to, m_rail->end()) ? Side::Left : Side::Right) +
                 here.atStart * (1 - share) + here.atEnd * share;
    way.normalize();
    return way;
}
