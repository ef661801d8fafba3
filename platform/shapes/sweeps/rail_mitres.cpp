#include "shapes/sweeps/rail_mitres.h"

#include <algorithm>
#include <cmath>

#include "nurbs/curves/forms.h"
#include "nurbs/curves/queries.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/numbers/tolerances.h"
#include "shapes/curves/bends.h"
#include "shapes/sweeps/rail_way.h"

using nurbs::Side;
using qxLinear::Vector;

namespace {

Vector between(const Vector (&ways)[2], double share) {
    Vector way = ways[0] * (1 - share) + ways[1] * share;
    way.normalize();
    return way;
}

}  // namespace

RailMitres::RailMitres(const zq_spline& first, const zq_spline& second, const RailPairs& partners, bool grows)
    : m_first(first), m_second(second), m_grows(grows) {
    const std::vector<double> corners = nurbs::kinks(&first, ZQ_tol_parall),
                              others = nurbs::kinks(&second, ZQ_tol_parall);
    constexpr double kSame = 1e-6;
    const auto isTogether = [&](double t, double other) {
        return std::abs(partners.secondAt(t) - other) < kSame * (second.end() - second.start());
    };
    if (!std::ranges::equal(corners, others, isTogether)) return;

    const auto add = [&](const RailPair& before, const RailPair& behind) {
        m_corners.push_back({nurbs::pointAt(second, behind.second) - nurbs::pointAt(first, behind.first),
                             {MC_way_beside(first, before.first, Side::Left),
                              MC_way_beside(second, before.second, Side::Left)},
                             {MC_way_beside(first, behind.first, Side::Right),
                              MC_way_beside(second, behind.second, Side::Right)}});
    };
    const RailPair start{first.start(), second.start()}, end{first.end(), second.end()};
    std::vector<RailPair> ends{start};
    for (size_t i = 0; i < corners.size(); ++i) {
        ends.push_back({corners[i], others[i]});
        add(ends.back(), ends.back());
    }
    ends.push_back(end);
    const bool areRings =
        zq_q_bs_clsd(&first) == 1 && zq_q_bs_clsd(&second) == 1 && isTogether(start.first, start.second);
    if (areRings) add(end, start);
    constexpr double kSeen = 1e-4;
    const auto turns = [](const Corner& its, int rail) {
        return (its.behind[rail] - its.before[rail]).length() > kSeen;
    };
    const auto turnsTogether = [&](const Corner& its) { return turns(its, 0) == turns(its, 1); };
    const auto turnsAtAll = [&](const Corner& its) { return turns(its, 0); };
    if (!std::ranges::all_of(m_corners, turnsTogether) || std::ranges::none_of(m_corners, turnsAtAll)) return;
    const int seam = areRings ? static_cast<int>(corners.size()) : -1;
    const std::vector<CurveBend> bends = MC_bends_along(first);
    for (size_t i = 0; i + 1 < ends.size(); ++i) {
        const RailPair &from = ends[i], &to = ends[i + 1];
        const auto next = std::ranges::upper_bound(bends, from.first, {}, &CurveBend::t),
                   last = std::ranges::lower_bound(bends, to.first, {}, &CurveBend::t);
        const bool isBent = next < last;
        m_stretches.push_back(
            {from,
             to,
             {i == 0 ? seam : static_cast<int>(i) - 1, i == corners.size() ? seam : static_cast<int>(i)},
             {isBent ? next->t : to.first, isBent ? last[-1].t : from.first}});
    }
}

RailMitres::Place RailMitres::placeAt(double t, double second, const Vector& x, double width) const {
    const auto next = std::partition_point(m_stretches.begin() + 1, m_stretches.end(),
                                           [t](const Stretch& its) { return its.from.first <= t; });
    const Stretch& here = next[-1];
    // Partners are rounded: beside a corner, one may lie behind it already.
    const auto wayOn = [](const zq_spline& rail, double place, double from, double to) {
        return MC_way_beside(rail, std::clamp(place, from, to), place >= to ? Side::Left : Side::Right);
    };
    const auto shareOf = [t](double corner, double bend) {
        return std::clamp((t - bend) / (corner - bend), 0., 1.);
    };
    return {here,
            {shareOf(here.from.first, here.bends[0]), shareOf(here.to.first, here.bends[1])},
            m_grows ? x * width : x,
            {wayOn(m_first, t, here.from.first, here.to.first),
             wayOn(m_second, second, here.from.second, here.to.second)}};
}

/// As long as the rails are apart, seen along the way, or 1.
Vector RailMitres::upright(const Vector& across, const Vector& way) const {
    Vector up = cross(across, way);
    if (!m_grows) up.normalize();
    return up;
}

RailMitres::Lean RailMitres::leanAt(int corner, bool isBehind, double across) const {
    if (corner < 0) return {};
    const Corner& its = m_corners[static_cast<size_t>(corner)];
    const Vector ways[] = {between(its.before, across), between(its.behind, across)},
                 through = ways[0] + ways[1];
    double along[2];
    Vector met[2];
    for (const int k : {0, 1}) {
        const Vector up = upright(its.across, ways[k]);
        const double ahead = dot(ways[k], through);
        along[k] = ahead > ZQ_tol_dist ? -dot(up, through) / ahead : 0;
        met[k] = up + ways[k] * along[k];
    }
    return {along[isBehind], (met[!isBehind] - met[isBehind]) / 2};
}

Vector RailMitres::heightAt(const Place& place, double across) const {
    const Lean start = leanAt(place.stretch.corners[0], true, across),
               end = leanAt(place.stretch.corners[1], false, across);
    const Vector way = between(place.ways, across);
    const auto& [atStart, atEnd] = place.shares;
    return upright(place.across, way) + way * (start.along * atStart + end.along * atEnd) +
           start.rest * atStart + end.rest * atEnd;
}
