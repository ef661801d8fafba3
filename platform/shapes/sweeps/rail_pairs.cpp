// Sections that are led by a direction or a spine stand at the same angle to it all along, or at one that runs from profile to
// profile. From a profile on they are followed place by place, see followed_root.h.
#include "shapes/sweeps/rail_pairs.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <iterator>
#include <numeric>
#include <utility>

#include "nurbs/closest/closest.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/queries.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/fitting/function_fit.h"
#include "nurbs/numbers/tolerances.h"
#include "shapes/curves/bends.h"
#include "shapes/sweeps/mean_pairs.h"

using qxLinear::Point, qxLinear::Vector;

namespace {

constexpr double kCorner = 1;  ///< degrees
constexpr int kInSpan = 16;    ///< places that are looked at

void placeAt(const zq_spline& rail, double t, Point& at, Vector& way) {
    double place[4], along[4];
    zq_eval1_0tk(t, &rail, t >= rail.end() ? -1 : 1, place, along);
    at.set(place), way.set(along);
}

double valueOf(const MO_ValueLaw& law, double x) {
    const zq_spline* const spline = law.spline();
    double value[2] = {};
    if (spline) zq_eval_bs_0(std::clamp(x, spline->start(), spline->end()), spline, value);
    return value[0];
}

/// Where a rail stands still, as at an end with two control points in one place, nothing tells where to search. Just beside it something
/// does.
double besideRest(const zq_spline& rail, double t, double meanSpeed) {
    constexpr double kStill = 1e-9, kBeside = 1e-3;
    Point at;
    Vector way;
    placeAt(rail, t, at, way);
    if (way.length() > kStill * meanSpeed) return t;
    return std::lerp(t, std::midpoint(rail.start(), rail.end()), kBeside);
}

/// Whether its parameters run at another speed all at once, though it goes on smoothly: those of joined curves do.
bool hasLeapingParameters(const zq_spline& rail) {
    constexpr double kSame = 1e-3;
    return std::ranges::any_of(
        nurbs::softKnots(rail.knots, rail.degree, rail.start(), rail.end()), [&](double t) {
            double at[4], before[4], behind[4];
            zq_eval1_0tk(t, &rail, -1, at, before), zq_eval1_0tk(t, &rail, 1, at, behind);
            const Vector in(before), out(behind);
            const double most = std::max(in.length(), out.length());
            return std::abs(in.length() - out.length()) > kSame * most && angle(in, out) <= kSame;
        });
}

/// A cosine: 0 where the way from one rail to the other stands across the spine.
double leanTo(const zq_spline& spine, const zq_spline& first, const zq_spline& second, const RailPair& at) {
    const Point from = nurbs::pointAt(first, at.first);
    double foot = 0;
    if (zq_cls_pt_bs(&spine, from.data(), &foot) != 1) return HUGE_VAL;
    Vector way = nurbs::wayAt(spine, foot), across = nurbs::pointAt(second, at.second) - from;
    return way.normalize() && across.normalize() ? dot(way, across) : HUGE_VAL;
}

/// Rails turn corners together with their spine. Sections across that lead from end to end, or those that lean as the nearest profile does:
/// on a slope, what is straight in plan leans a little.
bool turnWithSpine(const zq_spline& first, const zq_spline& second, const zq_spline& spine,
                   const std::vector<RailPair>& profiles) {
    constexpr double kSame = 0.05, kAcross = 1e-3;
    const auto leanOf = [&](const RailPair& at) { return leanTo(spine, first, second, at); };
    const auto isSection = [&](const RailPair& end, const RailPair& profile) {
        const double lean = leanOf(end);
        return std::abs(lean) <= kSame || std::abs(lean - leanOf(profile)) <= kSame;
    };
    const auto leans = [&](const RailPair& profile) { return std::abs(leanOf(profile)) > kAcross; };
    const bool turnsSharply = haveSameCorners(first, second) && haveSameCorners(first, spine);
    // What stands across the spine is the same from either rail, also in round ones.
    return (turnsSharply || (std::ranges::any_of(profiles, leans) && haveSameRounds(first, second) &&
                             haveSameRounds(first, spine))) &&
           isSection({first.start(), second.start()}, profiles.front()) &&
           isSection({first.end(), second.end()}, profiles.back());
}

/// By parameters that leap, sections would as well, and the surface be creased. Such parameters come from how a rail was put together:
/// then the ways tell what belongs together. So they do where rails turn corners together: what leads sections past sharp ones would have
/// to take them from one to the other at once, and what stands across one rail in a round one doesn't stand across the other.
SweepMode modeFor(const zq_spline& first, const zq_spline& second, SweepMode asked, const zq_spline* spine,
                  const std::vector<RailPair>& profiles, bool staysUpright) {
    const auto turns = [&] {
        return asked == SweepMode::Spine
                   ? turnWithSpine(first, second, *spine, profiles)
                   : haveSameCorners(first, second) || (!staysUpright && haveSameRounds(first, second));
    };
    const auto leaps = [&] { return hasLeapingParameters(first) || hasLeapingParameters(second); };
    const bool isLed = asked == SweepMode::Direction || asked == SweepMode::Spine;
    return (asked == SweepMode::Parameters && leaps()) || (isLed && turns()) ? SweepMode::Lengths : asked;
}

/// By all of its bends, to either side.
double turnOf(const zq_spline& rail) {
    constexpr int kInSpan = 8;
    constexpr double kLeast = 1e-6;  // so that two lines are alike
    const int looks = kInSpan * rail.spans;
    double sum = kLeast;
    Vector before = MC_way_beside(rail, rail.start(), nurbs::Side::Right);
    for (int i = 1; i <= looks; ++i) {
        const double t = std::lerp(rail.start(), rail.end(), double(i) / looks);
        const Vector way = MC_way_beside(rail, t, nurbs::Side::Left);
        sum += angle(before, way), before = way;
    }
    return sum;
}

/// Where it turns, or bends, otherwise all at once.
std::vector<double> leapsOf(const zq_spline& rail) {
    std::vector<double> leaps = nurbs::kinks(&rail, ZQ_tol_parall);
    for (const CurveBend& bend : MC_bends_along(rail)) leaps.push_back(bend.t);
    return leaps;
}

}  // namespace

RailPairs::RailPairs(const zq_spline& first, const zq_spline& second, std::vector<RailPair> pairs,
                     const SweepOptions& options, const zq_spline* spine, bool staysUpright, bool isEven)
    : m_first(first),
      m_second(second),
      m_mode(modeFor(first, second, options.mode, spine, pairs, staysUpright)),
      m_ways{RailWays(first), RailWays(second)},
      m_direction([&] {
          Vector direction = options.direction;
          direction.normalize();
          return direction;
      }()),
      m_leader(m_mode == SweepMode::Spine ? *spine : first),
      m_lead(m_leader),
      m_known(pairs.front()) {
    if (m_mode != SweepMode::Spine) addEnds(pairs);
    m_given = pairs;
    if (isLed()) {
        followLead();
        if (!isEven || m_mode != SweepMode::Direction) return;
        for (RailPair& pair : pairs) std::swap(pair.first, pair.second);
        // It is followed from the first one on.
        std::ranges::rotate(pairs, std::ranges::find(pairs, m_known.second, &RailPair::first));
        m_other = std::make_unique<RailPairs>(second, first, pairs, options, spine, staysUpright);
        if (standBetween()) return;
    }
    pairByWays();
    if (m_mode != SweepMode::Parameters && m_bends.empty()) standAcrossOffset();
    m_stretch = Stretch{first.start(), first.end()};
}

void RailPairs::pairByWays() {
    std::vector<RailPair> pairs = m_given;
    // Where sections have to go by parameters, only rails with the same corners turn them together.
    addFacingCorners(m_first, m_second, m_ways, pairs, m_mode != SweepMode::Parameters);
    if (m_mode != SweepMode::Parameters) {
        addRounds(pairs);
        for (RailPair& pair : pairs)
            pair = {m_ways[0].wayTo(pair.first), m_ways[1].wayTo(pair.second), pair.isCorner};
    }
    const bool beginInBends = std::ranges::count(m_bends, m_first.start()) > 0;
    if (zq_q_bs_clsd(&m_first) == 1 && zq_q_bs_clsd(&m_second) == 1 && !beginInCorners() && !beginInBends)
        goRound(pairs);
    m_laws.clear();
    buildLaws(std::move(pairs));
}

void RailPairs::followLead() {
    m_leans.clear();
    for (const RailPair& pair : m_given)
        if (const auto lean = leanOf(pair)) m_leans.add(m_ways[0].wayTo(pair.first), *lean);
    m_leans.buildSpline(false);
    m_partners = FollowedRoot([this](double t, double guess) { return solve(t, guess); }, m_known.first,
                              m_known.second, m_first.start(), m_first.end(), kInSpan * m_first.spans);
    m_stretch.reset();
    if (m_partners.to() > m_partners.from()) m_stretch = Stretch{m_partners.from(), m_partners.to()};
}

/// By ways. Nothing where they don't lead from end to end, and through all profiles.
std::vector<RailPair> RailPairs::followedPairs() const {
    constexpr double kSame = 1e-3;
    const auto isMet = [&](const RailPair& pair) {
        const double off = m_ways[1].wayTo(plainSecondAt(pair.first)) - m_ways[1].wayTo(pair.second);
        return std::abs(off) <= kSame * m_ways[1].length();
    };
    // Two places may stand upright near a profile. They meet further on, and from the other profile one comes to the wrong one.
    const auto turnsAlike = [&, side = slopeAt(m_given.front())](const RailPair& pair) {
        return slopeAt(pair) * side >= 0;
    };
    if (!isLed() || !m_stretch || m_stretch->from > m_first.start() || m_stretch->to < m_first.end() ||
        !std::ranges::all_of(m_given, isMet) || !std::ranges::all_of(m_given, turnsAlike))
        return {};
    std::vector<RailPair> pairs;
    const auto add = [&](double t, double second, bool isCorner) {
        pairs.push_back({m_ways[0].wayTo(t), m_ways[1].wayTo(second), isCorner});
    };
    for (const FollowedRoot::Found& found : m_partners.found()) add(found.t, found.value, false);
    for (const double t : leapsOf(m_first)) add(t, plainSecondAt(t), true);
    for (const double second : leapsOf(m_second))
        if (const auto t = firstAt(second)) add(*t, second, true);
    std::ranges::sort(pairs, {}, &RailPair::first);
    pairs.front() = {0, 0}, pairs.back() = {m_ways[0].length(), m_ways[1].length()};
    return std::ranges::is_sorted(pairs, {}, &RailPair::second) ? pairs : std::vector<RailPair>();
}

/// As where one rail is the other one's offset.
bool RailPairs::agreesWithOther() const {
    constexpr double kSame = 1e-4;
    return std::ranges::all_of(m_partners.found(), [&](const FollowedRoot::Found& found) {
        const double off = m_ways[0].wayTo(m_other->secondAt(found.value)) - m_ways[0].wayTo(found.t);
        return std::abs(off) <= kSame * m_ways[0].length();
    });
}

/// What stands upright across one rail doesn't across the other: sections lie between both answers, nearer to that of the rail that turns
/// less. So it makes no difference which was picked first. Where only one leads from end to end, that one does, as the first. False where
/// neither can: then they go by their lengths.
bool RailPairs::standBetween() {
    m_laws.clear();
    const std::vector<RailPair> own = followedPairs();
    if (!own.empty() && agreesWithOther()) return true;
    std::vector<RailPair> other = m_other->followedPairs();
    if (own.empty() && other.empty()) {
        m_mode = SweepMode::Lengths, m_other.reset();
        m_stretch = Stretch{m_first.start(), m_first.end()};
        return false;
    }
    if (own.empty()) m_stretch.reset();
    if (own.empty() || other.empty()) return true;
    for (RailPair& pair : other) std::swap(pair.first, pair.second);
    const double turns[] = {turnOf(m_first), turnOf(m_second)};
    m_laws = smoothWays(meanPairs(own, other, turns[0] / (turns[0] + turns[1])));
    return true;
}

/// Whether a section leans no more than this from the right angle to both rails, in radians.
bool RailPairs::isAcross(const RailPair& pair, double most) const {
    Point places[2];
    Vector ways[2];
    placeAt(m_first, pair.first, places[0], ways[0]), placeAt(m_second, pair.second, places[1], ways[1]);
    Vector across = places[1] - places[0];
    return across.length() > ZQ_tol_dist && across.normalize() && ways[0].normalize() &&
           ways[1].normalize() && std::abs(dot(across, ways[0])) <= most &&
           std::abs(dot(across, ways[1])) <= most;
}
bool RailPairs::areAcross(double most) const {
    const int looks = kInSpan * m_first.spans;
    for (int i = 0; i <= looks; ++i) {
        const double t = std::lerp(m_first.start(), m_first.end(), double(i) / looks);
        if (!isAcross({t, secondAt(t)}, most)) return false;
    }
    return true;
}

/// Where one rail is the other one's offset, sections stand across both, as they do along one of them. By the ways alone they would lean in
/// bends, which are longer on one side, and grow there. What leans by next to nothing stays as it is: no rail needs more knots for that.
void RailPairs::standAcrossOffset() {
    constexpr double kOffset = 0.02, kLeans = 0.05;  // radians
    const double cosine = std::cos(qxLinear::toRadians(kCorner));
    const auto isOffset = [&](const RailPair& pair) { return isAcross(pair, kOffset); };
    if (!std::ranges::all_of(m_given, isOffset) || areAcross(kLeans) ||
        !nurbs::kinks(&m_first, cosine).empty() || !nurbs::kinks(&m_second, cosine).empty())
        return;
    m_isOffset = true;
    followLead();
    const bool reachesEnds = m_partners.from() == m_first.start() && m_partners.to() == m_first.end();
    if (reachesEnds && areAcross(kOffset)) return;
    m_isOffset = false;
}

/// With the seam of a ring, as both of its ends.
std::vector<CurveBend> RailPairs::bendsOf(const zq_spline& rail) const {
    std::vector<CurveBend> bends = MC_bends_along(rail);
    const auto seam = zq_q_bs_clsd(&rail) == 1 ? MC_bend_at_seam(rail) : std::nullopt;
    if (seam) bends.insert(bends.begin(), {rail.start(), *seam}), bends.push_back({rail.end(), *seam});
    return bends;
}

bool RailPairs::areAcrossAtBends(bool mayLean) const {
    constexpr double kAcross = 1e-3;  // radians
    const auto areAlikeAt = [&](const RailPair& pair) {
        Point at;
        Vector ways[2];
        placeAt(m_first, pair.first, at, ways[0]), placeAt(m_second, pair.second, at, ways[1]);
        return angle(ways[0], ways[1]) <= kAcross;
    };
    const auto isAcrossAt = [&](const RailPair& pair) { return isAcross(pair, kAcross) && areAlikeAt(pair); };
    const auto isInRound = [&](double RailPair::*rail, double t) {
        return mayLean && std::ranges::any_of(m_rounds, [=](const FacingRounds& its) {
                   return its.from.*rail <= t && t <= its.to.*rail;
               });
    };
    // Beside a side that bends itself, as on a bent panel, what leans would have a crease there.
    const auto isSide = [&](const RailPair& end, double way) {
        constexpr double kBeside = 1e-6, kStraight = 1e-3;
        const double t = end.first + way * kBeside * (m_first.end() - m_first.start());
        Vector bend;
        const bool isRound = std::ranges::any_of(
            m_rounds, [t](const FacingRounds& its) { return its.from.first <= t && t <= its.to.first; });
        return isRound || t < m_first.start() || t > m_first.end() ||
               (zq_curva_V_bs(t, &m_first, bend.data()) == 0 &&
                bend.length() * m_ways[0].length() <= kStraight);
    };
    const auto leans = [&](const FacingRounds& its) {
        return areAlikeAt(its.from) && areAlikeAt(its.to) && isSide(its.from, -1) && isSide(its.to, 1);
    };
    if (mayLean && !std::ranges::all_of(m_rounds, leans)) return false;
    return std::ranges::all_of(
               bendsOf(m_first),
               [&](const CurveBend& bend) {
                   return isInRound(&RailPair::first, bend.t) || isAcrossAt({bend.t, secondAt(bend.t)});
               }) &&
           std::ranges::all_of(bendsOf(m_second), [&](const CurveBend& bend) {
               if (isInRound(&RailPair::second, bend.t)) return true;
               const auto partner = firstAt(bend.t);
               return !partner || isAcrossAt({*partner, bend.t});
           });
}

std::optional<std::vector<RailPair>> RailPairs::sharedCorners() const {
    std::vector<double> first = MC_corners_along(m_first), second = MC_corners_along(m_second);
    for (const FacingRounds& round : m_rounds)
        for (const RailPair& corner : round.corners)
            std::erase(first, corner.first), std::erase(second, corner.second);
    constexpr double kSame = 1e-6;
    const auto isTogether = [&](double t, double other) {
        return std::abs(secondAt(t) - other) < kSame * (m_second.end() - m_second.start());
    };
    if (!std::ranges::equal(first, second, isTogether)) return std::nullopt;
    const bool areRings = zq_q_bs_clsd(&m_first) == 1 && zq_q_bs_clsd(&m_second) == 1;
    if (areRings && (!isTogether(m_first.start(), m_second.start()) ||
                     MC_has_corner_at_seam(m_first) != MC_has_corner_at_seam(m_second)))
        return std::nullopt;
    std::vector<RailPair> shared;
    for (size_t i = 0; i < first.size(); ++i) shared.push_back({first[i], second[i], true});
    return shared;
}

void RailPairs::easeBends() {
    m_isEased = true;
    if (isLed() && !m_isOffset) {
        m_laws.clear();
        m_lead.emplace(m_leader, RailWay::Evenly);
        followLead();
        if (!m_other) return;
        m_other->easeBends();
        if (standBetween()) return;
    }
    if (!m_isOffset) {
        m_rounds.clear(), m_bends.clear();
        pairByWays();
        if (m_bends.empty()) return;
    }
    constexpr double kStep = 1e-5;
    const double length = m_ways[0].length(), step = kStep * length;
    const auto partnerAt = [&](double way) { return plainSecondAt(m_ways[0].parameterAt(way)); };
    const auto rateBeside = [&](double way, double side) {
        return (m_ways[1].wayTo(partnerAt(way + side * step)) - m_ways[1].wayTo(partnerAt(way))) /
               (side * step);
    };
    std::vector<double> bends;  // by the way
    for (const CurveBend& bend : bendsOf(m_first)) bends.push_back(m_ways[0].wayTo(bend.t));
    for (const double bend : m_bends) bends.push_back(m_ways[0].wayTo(bend));
    for (const CurveBend& bend : bendsOf(m_second)) {
        const auto partner = firstAt(bend.t);
        const double way = partner ? m_ways[0].wayTo(*partner) : 0;
        const auto isThere = [=](double its) { return std::abs(its - way) < step; };
        if (partner && std::ranges::none_of(bends, isThere)) bends.push_back(way);
    }
    std::ranges::sort(bends);
    bends.erase(std::ranges::unique(bends).begin(), bends.end());
    // What belongs together further on has to stay so.
    std::vector<double> stops{0, length};
    std::ranges::copy(bends, std::back_inserter(stops));
    for (const PairedWays& law : m_laws) stops.push_back(std::clamp(law.end(), 0., length));
    std::ranges::sort(stops);
    for (const double way : bends) {
        const double before = rateBeside(way > 0 ? way : length, -1),
                     behind = rateBeside(way < length ? way : 0, 1),
                     even = std::sqrt(std::max(before * behind, 0.));
        const double width = distance(nurbs::pointAt(m_first, m_ways[0].parameterAt(way)),
                                      nurbs::pointAt(m_second, partnerAt(way)));
        const auto ease = [&](double stop, double rate) {
            if (!(rate > 0)) return;
            // On neither rail it reaches further than these are apart.
            const double most = width / std::max(1., rate), reach = std::clamp((stop - way) / 2, -most, most);
            m_easings.push_back({way, way + reach, reach * rate, (even - rate) / (even + rate)});
        };
        const auto last = std::ranges::lower_bound(stops, way - step),
                   next = std::ranges::upper_bound(stops, way + step);
        if (last != stops.begin()) ease(last[-1], before);
        if (next != stops.end()) ease(*next, behind);
    }
}

/// The ends of both rails belong together, whatever lies between.
void RailPairs::addEnds(std::vector<RailPair>& pairs) const {
    const double near = 1e-9 * (m_first.end() - m_first.start());
    const RailPair start{m_first.start(), m_second.start()}, end{m_first.end(), m_second.end()};
    std::erase_if(pairs, [&](const RailPair& pair) {
        return pair.first <= start.first + near || pair.first >= end.first - near ||
               pair.second <= start.second || pair.second >= end.second;
    });
    pairs.insert(pairs.begin(), start);
    pairs.push_back(end);
}

/// Sections go from where one round corner begins to where the other one does, and from end to end.
void RailPairs::addRounds(std::vector<RailPair>& pairs) {
    const auto isSame = [&](const RailPair& a, const RailPair& b) {
        constexpr double kSame = 1e-9;
        return std::abs(a.first - b.first) <= kSame * (m_first.end() - m_first.start()) &&
               std::abs(a.second - b.second) <= kSame * (m_second.end() - m_second.start());
    };
    const auto isBefore = [](const RailPair& a, const RailPair& b) {
        return a.first < b.first && a.second < b.second;
    };
    const auto isAside = [](const RailPair& a, const RailPair& b) {
        return (a.first < b.first) != (a.second < b.second) || (a.first > b.first) != (a.second > b.second);
    };
    std::vector<double> corners[] = {MC_corners_along(m_first), MC_corners_along(m_second)};
    if (beginInCorners()) corners[0].push_back(m_first.start()), corners[0].push_back(m_first.end());
    const auto isCorner = [&](const RailPair& pair) {
        return std::ranges::count(corners[0], pair.first) + std::ranges::count(corners[1], pair.second) > 0;
    };
    const auto mayLean = [this](const RailPair& end) {
        constexpr double kAcross = 0.5;  // radians
        return !m_isEased || isAcross(end, kAcross);
    };
    for (FacingRounds& round : facingRounds(m_first, m_second)) {
        // A profile may stand where one begins or ends, but for rounding.
        for (const RailPair& end : {round.from, round.to})
            for (RailPair& pair : pairs)
                if (isSame(pair, end)) pair.first = end.first, pair.second = end.second;
        // Or where only one of them does: then the other one does so there, too.
        for (const RailPair& pair : pairs) {
            if (round.uneven >= 0) continue;
            const RailPair profile{pair.first, pair.second, true};
            if (isBefore(round.from, pair) && isAside(pair, round.to)) round.to = profile;
            if (isBefore(pair, round.to) && isAside(pair, round.from)) round.from = profile;
        }
        // What leans far, as between sharp corners and round ones, would need many knots to pass their ends evenly.
        const bool hasEnds = round.uneven < 0 || !m_isEased;
        std::vector<RailPair> joined = pairs;
        if (round.uneven >= 0)
            std::erase_if(joined, [&](const RailPair& its) {
                return isBefore(round.from, its) && isBefore(its, round.to);
            });
        // Profiles may have been drawn within it.
        const auto first = std::ranges::upper_bound(joined, round.from.first, {}, &RailPair::first),
                   next = std::ranges::lower_bound(first, joined.end(), round.to.first, {}, &RailPair::first);
        if (first == joined.begin() || next == joined.end()) continue;
        const bool begins = isSame(first[-1], round.from), ends = isSame(round.to, *next);
        if (!(begins || isBefore(first[-1], round.from)) || !(ends || isBefore(round.to, *next))) continue;
        if (!std::all_of(first, next, [&](const RailPair& its) {
                return isBefore(round.from, its) && isBefore(its, round.to);
            }))
            continue;
        std::vector<RailPair> found = round.corners;
        if (hasEnds && !begins && mayLean(round.from)) found.insert(found.begin(), round.from);
        if (hasEnds && !ends && mayLean(round.to)) found.push_back(round.to);
        // There it parts what lies before and behind it. So does the seam of a ring, see below.
        const auto partAt = [&](RailPair& profile) {
            const bool isInside = &profile != &joined.front() && &profile != &joined.back();
            if (isInside && hasEnds && mayLean(profile))
                profile.isCorner = true, m_bends.push_back(profile.first);
        };
        if (begins) partAt(first[-1]);
        if (ends) partAt(*next);
        joined.insert(next, found.begin(), found.end());
        std::ranges::sort(joined, {}, &RailPair::first);
        pairs = std::move(joined);
        if (!hasEnds) continue;
        for (const RailPair& its : found) m_bends.push_back(its.first);
        // A ring may begin where one begins or ends.
        if (isSame(pairs.front(), round.from) || isSame(round.to, pairs.back()))
            m_bends.push_back(m_first.start()), m_bends.push_back(m_first.end());
        if (!isCorner(round.from) && !isCorner(round.to)) m_rounds.push_back(round);
    }
}

void RailPairs::buildLaws(std::vector<RailPair> pairs) {
    std::ranges::sort(pairs, {}, &RailPair::first);
    m_laws.emplace_back();
    for (const RailPair& pair : pairs) {
        m_laws.back().add(pair);
        if (pair.isCorner) m_laws.emplace_back().add(pair);
    }
    for (PairedWays& law : m_laws) law.build();
}
double RailPairs::pairedWith(double way) const {
    const auto isBefore = [way](const PairedWays& law) { return law.end() < way; };
    return std::partition_point(m_laws.begin(), m_laws.end() - 1, isBefore)->secondAt(way);
}

/// Both rings have a corner at their seam: like any other, it parts what lies before and behind it.
bool RailPairs::beginInCorners() const {
    const Vector turns[] = {MC_turn_at_seam(m_first), MC_turn_at_seam(m_second)};
    return std::min(turns[0].length(), turns[1].length()) > qxLinear::toRadians(kCorner) &&
           dot(turns[0], turns[1]) > 0;
}

/// What lies beyond the seam of two rings counts at both ends, so that nobody sees where they begin.
void RailPairs::goRound(std::vector<RailPair>& pairs) {
    const RailPair start = pairs.front(), end = pairs.back(), next = pairs[1], last = pairs[pairs.size() - 2];
    const double once[] = {end.first - start.first, end.second - start.second};
    pairs.push_back({next.first + once[0], next.second + once[1]});
    pairs.push_back({last.first - once[0], last.second - once[1]});
}

/// What sections stand across.
Vector RailPairs::leadAt(double t, const Point& at) const {
    const double foot = &m_leader == &m_first ? t : m_lead->footOf(at);
    Vector way = m_lead->at(foot);
    if (m_mode == SweepMode::Direction) way -= m_direction * dot(way, m_direction);
    way.normalize();
    return way;
}

/// The cosine between the lead and the way from one rail to the other, seen along the direction where there is one. Nothing where
/// the rails meet.
std::optional<double> RailPairs::leanOf(const RailPair& pair) const {
    Point places[2];
    Vector way;
    placeAt(m_first, pair.first, places[0], way), placeAt(m_second, pair.second, places[1], way);
    Vector across = places[1] - places[0];
    if (m_mode == SweepMode::Direction) across -= m_direction * dot(across, m_direction);
    if (!(across.length() > ZQ_tol_dist) || !across.normalize()) return std::nullopt;
    return dot(leadAt(pair.first, places[0]), across);
}

/// How far a section is from its lean, and how that changes along the second rail, which goes on straight beyond its ends.
std::array<double, 2> RailPairs::offAt(const Point& from, const Vector& lead, double lean,
                                       double second) const {
    Point to;
    Vector way;
    const double inside = std::clamp(second, m_second.start(), m_second.end());
    placeAt(m_second, inside, to, way);
    Vector across = to + way * (second - inside) - from;
    if (m_mode == SweepMode::Direction)
        across -= m_direction * dot(across, m_direction), way -= m_direction * dot(way, m_direction);
    const double length = across.length();
    return {dot(lead, across) - length * lean,
            dot(lead, way) - (length > 0 ? lean * dot(across, way) / length : 0)};
}
double RailPairs::slopeAt(const RailPair& pair) const {
    const Point from = nurbs::pointAt(m_first, pair.first);
    return offAt(from, leadAt(pair.first, from), leanOf(pair).value_or(0), pair.second)[1];
}

/// Newton's method from a guess. Nothing where it leads off the second rail.
std::optional<double> RailPairs::solve(double t, double guess) const {
    const Point from = nurbs::pointAt(m_first, t);
    const Vector lead = leadAt(t, from);
    const double lean = valueOf(m_leans, m_ways[0].wayTo(t)), range = m_second.end() - m_second.start();
    const auto isOnRail = [&](double s) {
        const double room = 1e-9 * range;
        return s >= m_second.start() - room && s <= m_second.end() + room;
    };
    constexpr int kSteps = 30;
    // Far from the origin, places are rounded more.
    const double noise = 1e-15 * std::max({std::abs(from.x()), std::abs(from.y()), std::abs(from.z())});
    double s = besideRest(m_second, guess, m_ways[1].length() / range);
    for (int i = 0; i < kSteps; ++i) {
        const auto [off, slope] = offAt(from, lead, lean, s);
        if (!(std::abs(slope) > 0)) return std::nullopt;
        const double step = std::clamp(-off / slope, -0.1 * range, 0.1 * range);
        s += step;
        if (std::abs(step) < 1e-14 * range + noise / std::abs(slope))
            return isOnRail(s) ? std::optional(s) : std::nullopt;
        if (s < m_second.start() - range || s > m_second.end() + range) return std::nullopt;
    }
    return std::nullopt;
}

/// It goes by the mean of both shares, so it makes no difference which rail was picked first.
double RailPairs::Easing::at(double way) const {
    const double share = (way - from) / (to - from);
    if (!(share > 0 && share < 1)) return 0;
    constexpr int kSteps = 6;  // of Newton's method
    double ahead = 0;
    for (int i = 0; i < kSteps; ++i) {
        const double mean = share + ahead / 2, rest = 1 - mean;
        ahead -=
            (ahead - 2 * sooner * mean * rest * rest * rest) / (1 - sooner * rest * rest * (1 - 4 * mean));
    }
    return second * ahead;
}

double RailPairs::secondAt(double t) const {
    const double second = plainSecondAt(t);
    if (m_easings.empty()) return second;
    const double way = m_ways[0].wayTo(t);
    double further = 0;
    for (const Easing& easing : m_easings) further += easing.at(way);
    return further == 0 ? second : m_ways[1].parameterAt(m_ways[1].wayTo(second) + further);
}

std::optional<double> RailPairs::firstAt(double second) const {
    if (!m_stretch) return std::nullopt;
    auto [low, high] = *m_stretch;
    const bool ascends = secondAt(low) < second;
    if (ascends == (secondAt(high) < second)) return std::nullopt;
    constexpr int kHalvings = 50;
    for (int i = 0; i < kHalvings; ++i) {
        const double middle = std::midpoint(low, high);
        ((secondAt(middle) < second) == ascends ? low : high) = middle;
    }
    return high;
}

double RailPairs::shareBetween(const RailPair& from, const RailPair& to, const RailPair& at) const {
    const auto wayTo = [this](const RailPair& its) {
        return m_ways[0].wayTo(its.first) + m_ways[1].wayTo(its.second);
    };
    const double start = wayTo(from), length = wayTo(to) - start;
    return length != 0 ? std::clamp((wayTo(at) - start) / length, 0., 1.) : 0;
}

double RailPairs::plainSecondAt(double t) const {
    double second;
    if (m_mode == SweepMode::Parameters) {
        second = pairedWith(t);
    } else if (!isLed() || (m_other && !m_laws.empty())) {
        second = m_ways[1].parameterAt(pairedWith(m_ways[0].wayTo(t)));
    } else {
        second = m_partners.at(t);
    }
    return std::clamp(second, m_second.start(), m_second.end());
}
