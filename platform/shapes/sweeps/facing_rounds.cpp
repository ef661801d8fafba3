#include "shapes/sweeps/facing_rounds.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "nurbs/curves/queries.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/numbers/tolerances.h"
#include "shapes/curves/bends.h"
#include "shapes/curves/rail_ways.h"
#include "shapes/sweeps/rail_way.h"

using nurbs::Side;
using qxLinear::Point, qxLinear::Vector;

namespace {

/// Where a rail bends more than beside it. Both places of a sharp corner are the same.
struct Round {
    double from, to, middle;
    Point at;
    Vector turn;

    bool isSharp() const { return from == to; }
};

class Rounds {
 public:
    explicit Rounds(const zq_spline& rail) : m_rail(rail), m_ways(rail) {
        const std::vector<double> corners = nurbs::kinks(&rail, ZQ_tol_parall);
        std::vector<CurveBend> bends = MC_bends_along(rail);
        std::erase_if(bends, [&](const CurveBend& its) { return std::ranges::count(corners, its.t) > 0; });
        const bool areRound = !bends.empty();
        // Where a side ends in a corner, or with the rail, either may lie before it.
        for (const double corner : corners) bends.push_back({corner, {}, 0}), add(corner, corner);
        bends.push_back({rail.start(), {}, 0}), bends.push_back({rail.end(), {}, 0});
        std::ranges::sort(bends, {}, &CurveBend::t);
        for (const CurveBend& bend : bends) m_stops.push_back(m_ways.wayTo(bend.t));
        constexpr double kOpposite = 0.1, kSeen = 0.02;  // radians
        for (size_t i = 1; areRound && i < bends.size(); ++i)
            if (bends[i - 1].tightens >= -kOpposite && bends[i].tightens <= kOpposite &&
                MC_turn_between(rail, bends[i - 1].t, bends[i].t) >= kSeen)
                add(bends[i - 1].t, bends[i].t);
        std::ranges::sort(m_all, {}, &Round::middle);
    }

    const std::vector<Round>& all() const { return m_all; }
    bool isStart(double t) const { return t == m_rail.start(); }
    bool isEnd(double t) const { return t == m_rail.end(); }

    /// How far from a sharp corner of the other rail the sections go that lead to this round one's start and end. They stand across where
    /// the other one runs inside, and lean as in a mitre where it runs outside.
    double reachBeside(const Round& round, const Point& corner) const {
        const Vector chord = nurbs::pointAt(m_rail, round.to) - nurbs::pointAt(m_rail, round.from),
                     way = MC_way_beside(m_rail, round.from, Side::Right),
                     ways = way + MC_way_beside(m_rail, round.to, Side::Left);
        if (!(ways.length() > ZQ_tol_dist)) return HUGE_VAL;
        constexpr double kLeast = 0.05;  // or an edge would stand still
        const double most = chord.length() / ways.length();
        return std::clamp(dot(corner - nurbs::pointAt(m_rail, round.from), way), kLeast * most, most);
    }
    /// As far before a corner or behind it, and at most where what lies beside it leaves room for the next one.
    double beside(const Round& corner, double reach) const {
        constexpr double kShare = 0.4;
        const double way = m_ways.wayTo(corner.middle);
        const auto next =
            reach > 0 ? std::ranges::upper_bound(m_stops, way) : std::ranges::lower_bound(m_stops, way) - 1;
        const double room = kShare * (*next - way);
        return m_ways.parameterAt(way + (std::abs(reach) < std::abs(room) ? reach : room));
    }

 private:
    void add(double from, double to) {
        const double middle =
            from < to ? m_ways.parameterAt(std::midpoint(m_ways.wayTo(from), m_ways.wayTo(to))) : from;
        const Side in = from < to ? Side::Right : Side::Left, out = from < to ? Side::Left : Side::Right;
        m_all.push_back({from, to, middle, nurbs::pointAt(m_rail, middle),
                         MC_way_beside(m_rail, to, out) - MC_way_beside(m_rail, from, in)});
    }

    const zq_spline& m_rail;
    const RailWays m_ways;
    std::vector<double> m_stops;  ///< by the way
    std::vector<Round> m_all;
};

double farness(const Round& a, const Round& b) {
    constexpr double kAlike = 0.3;
    return (a.turn - b.turn).length() > kAlike * std::max(a.turn.length(), b.turn.length())
               ? HUGE_VAL
               : distance(a.at, b.at);
}
const Round* nearestTo(const Round& its, const std::vector<Round>& others) {
    const auto nearest =
        std::ranges::min_element(others, {}, [&](const Round& other) { return farness(its, other); });
    return nearest == others.end() || farness(its, *nearest) == HUGE_VAL ? nullptr : &*nearest;
}

}  // namespace

std::vector<FacingRounds> facingRounds(const zq_spline& first, const zq_spline& second) {
    const Rounds rails[] = {Rounds(first), Rounds(second)};
    std::vector<FacingRounds> facing;
    for (const Round& its : rails[0].all()) {
        const Round* const other = nearestTo(its, rails[1].all());
        // Each has to be the other one's nearest, or it would matter which rail was picked first.
        if (!other || nearestTo(*other, rails[0].all()) != &its || (its.isSharp() && other->isSharp()))
            continue;
        FacingRounds both{{its.from, other->from, true}, {its.to, other->to, true}, {}};
        if (its.isSharp()) {
            const double reach = rails[1].reachBeside(*other, its.at);
            both.from.first = rails[0].beside(its, -reach), both.to.first = rails[0].beside(its, reach);
            both.sharp = 0;
        } else if (other->isSharp()) {
            const double reach = rails[0].reachBeside(its, other->at);
            both.from.second = rails[1].beside(*other, -reach),
            both.to.second = rails[1].beside(*other, reach);
            both.sharp = 1;
        }
        if (both.sharp >= 0) both.corner = RailPair{its.middle, other->middle, true};
        // Where a rail begins or ends in one, the other one has to do so as well.
        if (rails[0].isStart(both.from.first) != rails[1].isStart(both.from.second) ||
            rails[0].isEnd(both.to.first) != rails[1].isEnd(both.to.second) ||
            (!facing.empty() && both.from.second < facing.back().to.second))
            continue;
        facing.push_back(both);
    }
    return facing;
}
