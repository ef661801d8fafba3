#include "shapes/sweeps/rail_way.h"

#include <algorithm>

#include "nurbs/curves/queries.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/records.h"

using qxLinear::Vector;

RailWay::RailWay(const zq_spline& rail) : m_rail(&rail) {
    std::vector<double> ends = nurbs::kinks(&rail, ZQ_tol_parall);
    if (ends.empty()) return;
    ends.insert(ends.begin(), rail.start()), ends.push_back(rail.end());
    for (size_t i = 1; i < ends.size(); ++i) m_stretches.push_back({ends[i - 1], ends[i], {}, {}});
    for (size_t i = 1; i < m_stretches.size(); ++i) {
        Stretch &before = m_stretches[i - 1], &behind = m_stretches[i];
        const Vector in = sideAt(before.to, -1), out = sideAt(behind.from, 1);
        Vector middle = in + out;
        if (middle.normalize()) before.atEnd = middle - in, behind.atStart = middle - out;
    }
}

Vector RailWay::at(double t) const {
    if (m_stretches.empty()) return sideAt(t, t >= m_rail->end() ? -1 : 1);
    const Stretch& here = std::partition_point(m_stretches.begin() + 1, m_stretches.end(),
                                               [&](const Stretch& its) { return its.from <= t; })[-1];
    const double share = std::clamp((t - here.from) / (here.to - here.from), 0., 1.);
    Vector way = sideAt(t, t >= here.to ? -1 : 1) + here.atStart * (1 - share) + here.atEnd * share;
    way.normalize();
    return way;
}

Vector RailWay::sideAt(double t, int side) const {
    double point[5], way[5];
    zq_eval1_0tk(t, m_rail, side, point, way);
    Vector along(way);
    along.normalize();
    return along;
}
