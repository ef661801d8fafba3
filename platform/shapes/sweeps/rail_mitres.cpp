#include "shapes/sweeps/rail_mitres.h"

#include <algorithm>
#include <cmath>

#include "nurbs/curves/forms.h"
#include "nurbs/curves/queries.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/numbers/tolerances.h"
#include "shapes/curves/bends.h"

using nurbs::Side;
using qxLinear::Point, qxLinear::Vector;

namespace {

Vector between(const Vector (&ways)[2], double share) {
    Vector way = ways[0] * (1 - share) + ways[1] * share;
    way.normalize();
    return way;
}

}  // namespace

RailMitres::RailMitres(const zq_spline& first, const zq_spline& second, std::span<const RailWay> ways,
                       const RailPairs& partners, const std::vector<double>& profiles, bool grows)
    : m_first(first), m_second(second), m_ways(ways), m_grows(grows) {
    std::vector<RailPair> ends{{first.start(), second.start()}};
    if (!findCorners(partners, ends)) return;
    ends.push_back({first.end(), second.end()});
    const bool areRings = zq_q_bs_clsd(&first) == 1 && zq_q_bs_clsd(&second) == 1;
    if (m_corners.empty() && (areRings || !(endsInMitre(ends.front()) || endsInMitre(ends.back())))) return;

    const int inside = static_cast<int>(ends.size()) - 2, seam = areRings ? inside : -1;
    const std::vector<double> upright = uprightPlaces(profiles);
    for (int i = 0; i <= inside; ++i) {
        const RailPair &from = ends[static_cast<size_t>(i)], &to = ends[static_cast<size_t>(i) + 1];
        const auto next = std::ranges::upper_bound(upright, from.first),
                   last = std::ranges::lower_bound(upright, to.first);
        const bool standsBetween = next < last;
        m_stretches.push_back({from,
                               to,
                               {i == 0 ? seam : i - 1, i == inside ? seam : i},
                               {standsBetween ? *next : to.first, standsBetween ? last[-1] : from.first}});
    }
}

RailMitres::Corner RailMitres::cornerOf(const RailPair& before, const RailPair& behind) const {
    const Point at = nurbs::pointAt(m_first, behind.first);
    return {at,
            nurbs::pointAt(m_second, behind.second) - at,
            {MC_way_beside(m_first, before.first, Side::Left),
             MC_way_beside(m_second, before.second, Side::Left)},
            {MC_way_beside(m_first, behind.first, Side::Right),
             MC_way_beside(m_second, behind.second, Side::Right)}};
}

/// Those within the rails join the places. What both rings have at their seam comes last. False where one rail turns alone: heights would
/// leap there.
bool RailMitres::findCorners(const RailPairs& partners, std::vector<RailPair>& places) {
    const std::vector<double> corners = nurbs::kinks(&m_first, ZQ_tol_parall),
                              others = nurbs::kinks(&m_second, ZQ_tol_parall);
    constexpr double kSame = 1e-6, kSeen = 1e-4;
    const auto isTogether = [&](double t, double other) {
        return std::abs(partners.secondAt(t) - other) < kSame * (m_second.end() - m_second.start());
    };
    if (!std::ranges::equal(corners, others, isTogether)) return false;
    for (size_t i = 0; i < corners.size(); ++i) {
        places.push_back({corners[i], others[i]});
        m_corners.push_back(cornerOf(places.back(), places.back()));
    }
    if (zq_q_bs_clsd(&m_first) != 1 || zq_q_bs_clsd(&m_second) != 1) return true;
    const RailPair start{m_first.start(), m_second.start()}, end{m_first.end(), m_second.end()};
    const Corner seam = cornerOf(end, start);
    const auto turns = [&](int rail) { return (seam.behind[rail] - seam.before[rail]).length() > kSeen; };
    if (turns(0) || !corners.empty()) m_corners.push_back(seam);
    return isTogether(start.first, start.second) && turns(0) == turns(1);
}

/// Rails that run side by side begin or end in a section that leans, as one side of a frame does.
bool RailMitres::endsInMitre(const RailPair& end) const {
    constexpr double kSeen = 0.02;  // radians
    const Corner here = cornerOf(end, end);
    const Vector(&ways)[2] = end.first > m_first.start() ? here.before : here.behind;
    Vector across = here.across;
    return across.length() > ZQ_tol_dist && across.normalize() && (ways[1] - ways[0]).length() < kSeen &&
           std::abs(dot(across, ways[0])) > kSeen;
}

/// Without room for it, what was drawn close to a corner slides as well.
std::vector<double> RailMitres::uprightPlaces(const std::vector<double>& profiles) const {
    std::vector<double> places;
    for (const CurveBend& bend : MC_bends_along(m_first)) places.push_back(bend.t);
    for (const double place : profiles) {
        const auto hasRoom = [at = nurbs::pointAt(m_first, place)](const Corner& its) {
            return distance(at, its.at) > its.across.length();
        };
        if (std::ranges::all_of(m_corners, hasRoom)) places.push_back(place);
    }
    std::ranges::sort(places);
    return places;
}

RailMitres::Place RailMitres::placeAt(double t, double second, const Vector& x, double width) const {
    const auto next = std::partition_point(m_stretches.begin() + 1, m_stretches.end(),
                                           [t](const Stretch& its) { return its.from.first <= t; });
    const Stretch& here = next[-1];
    // Partners are rounded: beside a corner, one may lie behind it already.
    const auto wayOn = [this](int number, double place, double from, double to) {
        const zq_spline& rail = number ? m_second : m_first;
        Vector way =
            MC_way_beside(rail, std::clamp(place, from, to), place >= to ? Side::Left : Side::Right) +
            m_ways[number].easingAt(place);
        way.normalize();
        return way;
    };
    // Sections begin to slide little by little: behind an arc they would have a crease.
    const auto shareOf = [t](double corner, double upright) {
        const double share = std::clamp((t - upright) / (corner - upright), 0., 1.);
        return share * share;
    };
    return {
        here,
        {shareOf(here.from.first, here.upright[0]), shareOf(here.to.first, here.upright[1])},
        m_grows ? x * width : x,
        {wayOn(0, t, here.from.first, here.to.first), wayOn(1, second, here.from.second, here.to.second)}};
}

/// As long as the rails are apart, seen along their way, or 1.
Vector RailMitres::upright(const Vector& across, const Vector (&ways)[2], double share) const {
    Vector up = cross(across, between(ways, share));
    up.normalize();
    return m_grows ? up * cross(across, between(ways, 0.5)).length() : up;
}

RailMitres::Lean RailMitres::leanAt(int corner, bool isBehind, double across) const {
    if (corner < 0) return {};
    const Corner& its = m_corners[static_cast<size_t>(corner)];
    const Vector ups[] = {upright(its.across, its.before, across), upright(its.across, its.behind, across)},
                 ways[] = {between(its.before, across), between(its.behind, across)},
                 through = ways[0] + ways[1];
    double along[2];
    Vector met[2];
    for (const int k : {0, 1}) {
        const double ahead = dot(ways[k], through);
        along[k] = ahead > ZQ_tol_dist ? -dot(ups[k], through) / ahead : 0;
        met[k] = ups[k] + ways[k] * along[k];
    }
    return {along[isBehind], (met[!isBehind] - met[isBehind]) / 2};
}

Vector RailMitres::heightAt(const Place& place, double across) const {
    const Lean start = leanAt(place.stretch.corners[0], true, across),
               end = leanAt(place.stretch.corners[1], false, across);
    const Vector way = between(place.ways, across);
    const auto& [atStart, atEnd] = place.shares;
    return upright(place.across, place.ways, across) + way * (start.along * atStart + end.along * atEnd) +
           start.rest * atStart + end.rest * atEnd;
}
