// Sections that are led by a direction or a spine stand at the same angle to it all along, or at one that runs from profile to
// profile. From a profile on they are followed place by place, see followed_root.h.
#include "shapes/sweeps/rail_pairs.h"

#include <algorithm>
#include <cmath>

#include "nurbs/closest/closest.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/queries.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/tolerances.h"

using qxLinear::Point, qxLinear::Vector;

namespace {

void placeAt(const zq_spline& rail, double t, Point& at, Vector& way) {
    double place[4], along[4];
    zq_eval1_0tk(t, &rail, t >= rail.end() ? -1 : 1, place, along);
    at.set(place), way.set(along);
}

}  // namespace

RailPairs::RailPairs(const zq_spline& first, const zq_spline& second, std::vector<RailPair> pairs,
                     const SweepOptions& options, const zq_spline* spine)
    : m_first(first),
      m_second(second),
      m_mode(options.mode),
      m_ways{RailWays(first), RailWays(second)},
      m_direction([&] {
          Vector direction = options.direction;
          direction.normalize();
          return direction;
      }()),
      m_spine(spine),
      m_lead(m_mode == SweepMode::Spine ? *spine : first) {
    const RailPair known = pairs.front();
    if (m_mode != SweepMode::Spine) addEnds(pairs);
    if (!isLed()) {
        if (m_mode != SweepMode::Parameters) {
            addCorners(pairs);
            for (RailPair& pair : pairs)
                pair = {m_ways[0].wayTo(pair.first), m_ways[1].wayTo(pair.second), pair.isCorner};
        }
        if (zq_q_bs_clsd(&first) == 1 && zq_q_bs_clsd(&second) == 1) goRound(pairs);
        buildLaws(std::move(pairs));
        m_stretch = Stretch{first.start(), first.end()};
        return;
    }
    std::vector<RailPair> leans;
    for (const RailPair& pair : pairs)
        if (const auto lean = leanOf(pair)) leans.push_back({m_ways[0].wayTo(pair.first), *lean});
    buildLaws(std::move(leans));
    constexpr int kInSpan = 16;
    m_partners = FollowedRoot([this](double t, double guess) { return solve(t, guess); }, known.first,
                              known.second, first.start(), first.end(), kInSpan * first.spans);
    if (m_partners.to() > m_partners.from()) m_stretch = Stretch{m_partners.from(), m_partners.to()};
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

/// Between two profiles, corners that turn alike belong together: sections from a corner to a place beside the other one would lie in folds.
void RailPairs::addCorners(std::vector<RailPair>& pairs) const {
    constexpr double kCorner = 1;  // degrees
    const double cosine = std::cos(qxLinear::toRadians(kCorner));
    const std::vector<double> first = nurbs::kinks(&m_first, cosine),
                              second = nurbs::kinks(&m_second, cosine);
    const auto between = [](const std::vector<double>& corners, double from, double to) {
        return std::vector<double>(std::ranges::upper_bound(corners, from),
                                   std::ranges::lower_bound(corners, to));
    };
    const auto turnAt = [](const zq_spline& rail, double t) {
        return MC_way_beside(rail, t, nurbs::Side::Right) - MC_way_beside(rail, t, nurbs::Side::Left);
    };
    const auto turnsAlike = [&](double a, double b) {
        return dot(turnAt(m_first, a), turnAt(m_second, b)) > 0;
    };
    for (size_t i = pairs.size() - 1; i > 0; --i) {
        const std::vector<double> one = between(first, pairs[i - 1].first, pairs[i].first),
                                  other = between(second, pairs[i - 1].second, pairs[i].second);
        if (!std::ranges::equal(one, other, turnsAlike)) continue;
        for (size_t k = one.size(); k-- > 0;)
            pairs.insert(pairs.begin() + static_cast<ptrdiff_t>(i), {one[k], other[k], true});
    }
}

void RailPairs::buildLaws(std::vector<RailPair> pairs) {
    std::ranges::sort(pairs, {}, &RailPair::first);
    m_laws.emplace_back();
    for (const RailPair& pair : pairs) {
        m_laws.back().add(pair.first, pair.second);
        if (pair.isCorner) m_laws.emplace_back().add(pair.first, pair.second);
    }
    for (MO_ValueLaw& law : m_laws) law.buildSpline(false);
}
double RailPairs::lawAt(double x) const {
    const auto isBefore = [x](const MO_ValueLaw& law) { return law.spline()->end() < x; };
    const zq_spline& spline = *std::partition_point(m_laws.begin(), m_laws.end() - 1, isBefore)->spline();
    double value[2] = {};
    zq_eval_bs_0(std::clamp(x, spline.start(), spline.end()), &spline, value);
    return value[0];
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
    double foot = t;
    if (m_mode == SweepMode::Spine && m_spine != &m_first) zq_cls_pt_bs(m_spine, at.data(), &foot);
    Vector way = m_lead.at(foot);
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

/// Newton's method from a guess. Nothing where it leads off the second rail.
std::optional<double> RailPairs::solve(double t, double guess) const {
    Point from, to;
    Vector way;
    placeAt(m_first, t, from, way);
    const Vector lead = leadAt(t, from);
    const double lean = lawAt(m_ways[0].wayTo(t)), range = m_second.end() - m_second.start();
    const auto isOnRail = [&](double s) {
        const double room = 1e-9 * range;
        return s >= m_second.start() - room && s <= m_second.end() + room;
    };
    constexpr int kSteps = 30;
    // Far from the origin, places are rounded more.
    const double noise = 1e-15 * std::max({std::abs(from.x()), std::abs(from.y()), std::abs(from.z())});
    double s = guess;
    for (int i = 0; i < kSteps; ++i) {
        placeAt(m_second, std::clamp(s, m_second.start(), m_second.end()), to, way);
        // Beyond its ends the rail goes on straight.
        to += way * (s - std::clamp(s, m_second.start(), m_second.end()));
        Vector across = to - from;
        if (m_mode == SweepMode::Direction) {
            across -= m_direction * dot(across, m_direction), way -= m_direction * dot(way, m_direction);
        }
        const double length = across.length();
        const double off = dot(lead, across) - length * lean;
        const double slope = dot(lead, way) - (length > 0 ? lean * dot(across, way) / length : 0);
        if (!(std::abs(slope) > 0)) return std::nullopt;
        const double step = std::clamp(-off / slope, -0.1 * range, 0.1 * range);
        s += step;
        if (std::abs(step) < 1e-14 * range + noise / std::abs(slope))
            return isOnRail(s) ? std::optional(s) : std::nullopt;
        if (s < m_second.start() - range || s > m_second.end() + range) return std::nullopt;
    }
    return std::nullopt;
}

double RailPairs::secondAt(double t) const {
    double second;
    if (m_mode == SweepMode::Parameters) {
        second = lawAt(t);
    } else if (!isLed()) {
        second = m_ways[1].parameterAt(lawAt(m_ways[0].wayTo(t)));
    } else {
        second = m_partners.at(t);
    }
    return std::clamp(second, m_second.start(), m_second.end());
}
