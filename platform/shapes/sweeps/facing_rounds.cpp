#include "shapes/sweeps/facing_rounds.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <utility>

#include "nurbs/curves/forms.h"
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

struct SharpCorner {
    double t;
    double share;  ///< of the turn that it belongs to, up to its middle
};
/// Where a rail bends more than beside it. Both places of a sharp corner are the same.
struct Round {
    double from, to, middle;
    Point at;
    Vector turn;
    std::vector<SharpCorner> sharp = {};
    bool areTwo = false;  ///< that may stand for one

    bool isSharp() const { return from == to; }
    bool isUneven() const { return isSharp() || areTwo; }
};

class Rounds {
 public:
    explicit Rounds(const zq_spline& rail) : m_rail(rail), m_ways(rail) {
        const std::vector<double> corners = MC_corners_along(rail);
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
    /// Where a ring begins in one, both parts of that are one again.
    void joinAtSeam() {
        if (m_all.size() < 2 || zq_q_bs_clsd(&m_rail) != 1 || MC_bend_at_seam(m_rail) ||
            MC_has_corner_at_seam(m_rail))
            return;
        Round& first = m_all.front();
        const Round& last = m_all.back();
        if (!isStart(first.from) || !isEnd(last.to)) return;
        first = {last.from, first.to, first.from, nurbs::pointAt(m_rail, first.from), last.turn + first.turn};
        m_all.pop_back();
    }
    bool isStart(double t) const { return t == m_rail.start(); }
    bool isEnd(double t) const { return t == m_rail.end(); }

    /// By its way.
    double within(const Round& round, double share) const {
        return m_ways.parameterAt(std::lerp(m_ways.wayTo(round.from), m_ways.wayTo(round.to), share));
    }
    /// Where the first of them is.
    Point placeOf(const Round& corners) const { return nurbs::pointAt(m_rail, corners.from); }
    /// Of these, neighbours that turn the same way.
    std::vector<Round> twosOf(const std::vector<Round>& ones) const {
        std::vector<Round> twos;
        for (size_t i = 1; i < ones.size(); ++i) {
            const Round &a = ones[i - 1], &b = ones[i];
            const auto isBetween = [&](const Round& its) {
                return its.middle > a.middle && its.middle < b.middle;
            };
            if (!(dot(a.turn, b.turn) > -0.1) || std::ranges::any_of(m_all, isBetween)) continue;
            Round two{a.from, b.to, std::midpoint(a.middle, b.middle), a.at + (b.at - a.at) / 2,
                      a.turn + b.turn};
            if (a.isSharp()) two.sharp.push_back({a.from, 0.25});
            if (b.isSharp()) two.sharp.push_back({b.from, 0.75});
            two.areTwo = true;
            twos.push_back(std::move(two));
        }
        return twos;
    }

    /// How far from a sharp corner of the other rail the sections go that lead to this round one's start and end. They stand across where
    /// the other one runs inside, and lean as in a mitre where it runs outside.
    double reachBeside(const Round& round, const Point& corner) const {
        const Vector chord = nurbs::pointAt(m_rail, round.to) - nurbs::pointAt(m_rail, round.from),
                     way = MC_way_beside(m_rail, round.from, Side::Right),
                     ways = way + MC_way_beside(m_rail, round.to, Side::Left);
        const double ahead = dot(corner - nurbs::pointAt(m_rail, round.from), way);
        // Round a slot's end there is no mitre.
        if (!(ways.length() > ZQ_tol_dist)) return std::max(ahead, 0.);
        constexpr double kLeast = 0.05;  // or an edge would stand still
        const double most = chord.length() / ways.length();
        return std::clamp(ahead, kLeast * most, most);
    }
    /// As far before sharp corners and behind them.
    std::pair<double, double> endsOf(const Round& corners, double reach) const {
        const auto isSharpAt = [&](double t) {
            return std::ranges::count(corners.sharp, t, &SharpCorner::t) > 0;
        };
        return {isSharpAt(corners.from) ? beside(corners.from, -reach) : corners.from,
                isSharpAt(corners.to) ? beside(corners.to, reach) : corners.to};
    }

 private:
    /// At most where what lies beside it leaves room for the next corner.
    double beside(double corner, double reach) const {
        constexpr double kShare = 0.4;
        const double way = m_ways.wayTo(corner);
        const auto next =
            reach > 0 ? std::ranges::upper_bound(m_stops, way) : std::ranges::lower_bound(m_stops, way) - 1;
        const double room = kShare * (*next - way);
        return m_ways.parameterAt(way + (std::abs(reach) < std::abs(room) ? reach : room));
    }
    void add(double from, double to) {
        const double middle =
            from < to ? m_ways.parameterAt(std::midpoint(m_ways.wayTo(from), m_ways.wayTo(to))) : from;
        const Side in = from < to ? Side::Right : Side::Left, out = from < to ? Side::Left : Side::Right;
        m_all.push_back({from, to, middle, nurbs::pointAt(m_rail, middle),
                         MC_way_beside(m_rail, to, out) - MC_way_beside(m_rail, from, in)});
        if (from == to) m_all.back().sharp.push_back({from, 0.5});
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

/// On both rails.
using Facing = std::pair<Round, Round>;

/// Each has to be the other one's nearest, or it would matter which rail was picked first. Those that are taken leave their rows.
std::vector<Facing> takeFacing(std::vector<Round>& first, std::vector<Round>& second) {
    std::vector<Facing> facing;
    for (const Round& its : first) {
        const Round* const other = nearestTo(its, second);
        if (other && nearestTo(*other, first) == &its) facing.emplace_back(its, *other);
    }
    for (const auto& [its, other] : facing) {
        std::erase_if(first, [at = its.middle](const Round& round) { return round.middle == at; });
        std::erase_if(second, [at = other.middle](const Round& round) { return round.middle == at; });
    }
    return facing;
}

std::vector<Facing> facingOf(const Rounds (&rails)[2]) {
    std::vector<Round> left[] = {rails[0].all(), rails[1].all()};
    std::vector<Facing> all = takeFacing(left[0], left[1]);
    for (const int uneven : {0, 1}) {
        std::vector<Round> twos = rails[uneven].twosOf(left[uneven]), ones = left[1 - uneven];
        std::erase_if(ones, &Round::isSharp);
        for (const Facing& its : uneven ? takeFacing(ones, twos) : takeFacing(twos, ones)) all.push_back(its);
    }
    std::ranges::sort(all, {}, [](const Facing& its) { return its.first.middle; });
    return all;
}

}  // namespace

std::vector<FacingRounds> facingRounds(const zq_spline& first, const zq_spline& second) {
    const Rounds rails[] = {Rounds(first), Rounds(second)};
    std::vector<FacingRounds> facing;
    for (const auto& [its, other] : facingOf(rails)) {
        if (its.isSharp() && other.isSharp()) continue;
        FacingRounds both{{its.from, other.from, true}, {its.to, other.to, true}};
        if (its.isUneven() || other.isUneven()) {
            both.uneven = its.isUneven() ? 0 : 1;
            const Round &corners = both.uneven ? other : its, &round = both.uneven ? its : other;
            const Rounds &sharp = rails[both.uneven], &even = rails[1 - both.uneven];
            const auto [from, to] = sharp.endsOf(corners, even.reachBeside(round, sharp.placeOf(corners)));
            (both.uneven ? both.from.second : both.from.first) = from;
            (both.uneven ? both.to.second : both.to.first) = to;
            for (const auto& [corner, share] : corners.sharp) {
                const double partner = even.within(round, share);
                both.corners.push_back(both.uneven ? RailPair{partner, corner, true}
                                                   : RailPair{corner, partner, true});
            }
        }
        if (!facing.empty() && both.from.second < facing.back().to.second) continue;
        facing.push_back(std::move(both));
    }
    return facing;
}

bool haveSameRounds(const zq_spline& first, const zq_spline& second) {
    Rounds rails[] = {Rounds(first), Rounds(second)};
    for (Rounds& its : rails) its.joinAtSeam();
    size_t found[2] = {};
    for (const auto& [its, other] : facingOf(rails))
        found[0] += its.areTwo ? 2 : 1, found[1] += other.areTwo ? 2 : 1;
    return found[0] > 0 && found[0] == rails[0].all().size() && found[1] == rails[1].all().size();
}
