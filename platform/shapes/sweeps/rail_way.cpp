/*
 * Finds the way that sections on a rail have to face. The constructor measures the rail once:
 * corners and joints become stretches with a vector to add at either end, bends become easings
 * with a limited reach. Queries start from the rail's tangent, add the stretches' part by length
 * along the rail and the easings by distance, and normalize the sum. footOf goes the other way,
 * from a place to a parameter. The rail is only pointed to, so the tables hold as long as it
 * doesn't change.
 */
#include "shapes/sweeps/rail_way.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "nurbs/closest/closest.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/queries.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/records.h"
#include "shapes/chains/turned_alike.h"
#include "shapes/curves/bends.h"

using nurbs::Side;
using qxLinear::Point, qxLinear::Vector;

// For small angles the difference of two unit vectors is as long as the angle in radians, so
// lengths can be compared with it.
constexpr double kSeen = 1e-4;  ///< radians, where a ring begins

Vector MC_way_beside(const zq_spline& curve, double t, Side side) {
    const int k = side == Side::Left ? -1 : 1;
    const double range = curve.end() - curve.start();
    double point[5], way[5];
    zq_eval1_0tk(t, &curve, k, point, way);
    Vector along(way);
    constexpr double kAhead = 1e-6;
    // Derivative times range is a length, whatever the parametrization. The second look goes a
    // millionth of the range to the side asked for, and not past the curve's ends.
    if (!(along.length() * range > ZQ_tol_dist)) {
        zq_eval1_0tk(std::clamp(t + k * kAhead * range, curve.start(), curve.end()), &curve, k, point, way);
        along.set(way);
    }
    along.normalize();
    return along;
}

Vector MC_turn_at_seam(const zq_spline& ring) {
    return MC_way_beside(ring, ring.start(), Side::Right) - MC_way_beside(ring, ring.end(), Side::Left);
}

bool MC_has_corner_at_seam(const zq_spline& ring) {
    return MC_turn_at_seam(ring).length() > kSeen;
}

RailWay::RailWay(const zq_spline& rail, Turns turns)
    : m_rail(&rail), m_goesRound(zq_q_bs_clsd(&rail) == 1 && !MC_has_corner_at_seam(rail)) {
    joinCorners();
    if (turns == Evenly) easeBends();
}

std::vector<RailWay::Stretch> RailWay::stretchesBetween(std::vector<double> ends) const {
    // Needs m_lengths and ascending ends. On a rail from 0 to 1, 0.3 and 0.7 give three stretches:
    // 0 to 0.3, 0.3 to 0.7 and 0.7 to 1.
    ends.insert(ends.begin(), m_rail->start()), ends.push_back(m_rail->end());
    std::vector<Stretch> stretches;
    for (size_t i = 1; i < ends.size(); ++i)
        stretches.push_back(
            {ends[i - 1], ends[i], {m_lengths->wayTo(ends[i - 1]), m_lengths->wayTo(ends[i])}, {}, {}});
    return stretches;
}

void RailWay::join(Stretch& before, Stretch& behind) const {
    const Vector in = MC_way_beside(*m_rail, before.to, Side::Left),
                 out = MC_way_beside(*m_rail, behind.from, Side::Right);
    // From (1, 0) to (0, 1) the middle is (0.71, 0.71), so atEnd is (-0.29, 0.71) and atStart
    // (0.71, -0.29). Where the rail turns right back, the sum has no direction and nothing is
    // added.
    Vector middle = in + out;
    if (middle.normalize()) before.atEnd = middle - in, behind.atStart = middle - out;
}

void RailWay::joinCorners() {
    const zq_spline& rail = *m_rail;
    const std::vector<double> joints = nurbs::kinks(&rail, ZQ_tol_parall), corners = MC_corners_along(rail);
    const bool isRing = zq_q_bs_clsd(&rail) == 1;
    // Without stretches plainAt returns the bare tangent and doesn't touch m_lengths, which stays
    // empty here.
    if (joints.empty() && !isRing) return;
    m_lengths.emplace(rail);
    // A way that turns towards a corner passes such joints evenly.
    if (joints.size() > corners.size()) m_pieces = stretchesBetween(joints);
    // Corners are left to m_stretches: plainAt adds both lists, so a corner joined in both would
    // be turned twice.
    for (size_t i = 1; i < m_pieces.size(); ++i)
        if (std::ranges::count(corners, m_pieces[i].from) == 0) join(m_pieces[i - 1], m_pieces[i]);
    m_stretches = stretchesBetween(corners);
    for (size_t i = 1; i < m_stretches.size(); ++i) join(m_stretches[i - 1], m_stretches[i]);
    if (!isRing) return;
    Stretch &first = m_stretches.front(), &last = m_stretches.back();
    join(last, first);
    // A single stretch is first and last at once and has both additions from the seam already.
    if (m_stretches.size() == 1 || first.atStart.length() > kSeen) return;
    // Without a corner at the seam, the last one goes on as the first one.
    first.lengths[0] = last.lengths[0] - m_lengths->length(), first.atStart = last.atStart;
    // With length 10 and corners at 3 and 8, the first stretch now counts from -2 to 3 and the
    // last from 8 to 13, so the share is 0.4 on both sides of the seam.
    last.lengths[1] = first.lengths[1] + m_lengths->length(), last.atEnd = first.atEnd;
}

/// Where the curve has come so far from its place at `from`, on the way to another one.
static double placeBehind(const zq_spline& curve, double from, double to, double way) {
    // Bisection: `far` only moves to places at least `way` off, and `to` comes back if none is
    // found. `to` may also lie before `from`.
    const Point start = nurbs::pointAt(curve, from);
    double near = from, far = to;
    constexpr int kHalves = 40;
    for (int i = 0; i < kHalves; ++i) {
        const double middle = std::midpoint(near, far);
        (distance(nurbs::pointAt(curve, middle), start) < way ? near : far) = middle;
    }
    return far;
}

/// As if the way was the mean of what lies around a place.
void RailWay::easeBends() {
    const zq_spline& rail = *m_rail;
    std::vector<double> stops = MC_corners_along(rail);
    std::vector<CurveBend> bends = MC_bends_along(rail);
    // So far `stops` holds only corners, where the stretches turn the way already.
    std::erase_if(bends, [&](const CurveBend& bend) { return std::ranges::count(stops, bend.t) > 0; });
    for (const CurveBend& bend : bends) stops.push_back(bend.t);
    stops.push_back(rail.start()), stops.push_back(rail.end());
    std::ranges::sort(stops);
    const auto placeAt = [&](double t) { return nurbs::pointAt(rail, t); };
    const auto ease = [&](const Vector& leap, double t, double from, double to, double room) {
        m_easings.push_back({from, to, placeAt(t), leap, room});
        for (const double stop : {from, to})
            if (stop != t) m_easingEnds.push_back(placeBehind(rail, t, stop, room));
    };
    const auto roomBetween = [&](const CurveBend& bend, double before, double behind) {
        constexpr double kMost = 0.25;  // of the radius
        const Point at = placeAt(bend.t);
        // Half the distance keeps neighbouring easings apart. A leap of 0.01 allows 25; with the
        // nearer stop 40 away the room is 20.
        return std::min({kMost / bend.leap.length(), distance(at, placeAt(before)) / 2,
                         distance(at, placeAt(behind)) / 2});
    };
    for (const CurveBend& bend : bends) {
        const auto here = std::ranges::lower_bound(stops, bend.t);
        ease(bend.leap, bend.t, here[-1], here[1], roomBetween(bend, here[-1], here[1]));
    }
    // The seam lies at both ends of the parameters, so its bend is entered once for each of them.
    if (const std::optional<Vector> leap = m_goesRound ? MC_bend_at_seam(rail) : std::nullopt) {
        const double next = stops[1], last = stops[stops.size() - 2],
                     room = roomBetween({rail.start(), *leap}, last, next);
        ease(*leap, rail.start(), rail.start(), next, room);
        ease(*leap, rail.end(), last, rail.end(), room);
    }
    // On a short side one turn ends where the next one begins.
    const double same = ZQ_tol_knot * (rail.end() - rail.start());
    std::ranges::sort(m_easingEnds);
    const auto again =
        std::ranges::unique(m_easingEnds, [=](double before, double t) { return t - before <= same; });
    m_easingEnds.erase(again.begin(), again.end());
}

Vector RailWay::at(double t) const {
    Vector way = plainAt(t) + easingAt(t);
    way.normalize();
    return way;
}

Vector RailWay::easingAt(double t) const {
    Vector sum;
    for (const Easing& easing : m_easings) {
        // Reach is measured straight through space, so without this test other parts of the rail
        // that pass close by would turn too.
        if (t < easing.from || t > easing.to) continue;
        const double inside = easing.reach - distance(nurbs::pointAt(*m_rail, t), easing.at);
        // A mean over `reach` to both sides adds just this where the rate of turn jumps by `leap`.
        // With reach 20 and leap 0.01 it is 0.05 at the bend, 0.0125 at a distance of 10, and it
        // fades to nothing without a crease.
        if (inside > 0) sum += inside * inside / (4 * easing.reach) * easing.leap;
    }
    return sum;
}

RailFrame RailWay::eased(const RailFrame& frame, double t) const {
    const Vector easing = easingAt(t);
    Vector along = frame.along + easing;
    if (easing.length2() == 0 || !along.normalize()) return frame;
    const Vector x = MC_turned_along(frame.x, frame.along, along);
    return {frame.origin, along, x, cross(along, x)};
}

double RailWay::footOf(const Point& place) const {
    double foot = 0;
    zq_cls_pt_bs(m_rail, place.data(), &foot);
    if (!(easingAt(foot).length() > 0)) return foot;
    const double low = m_rail->start(), high = m_rail->end(), range = high - low;
    const auto onRail = [&](double t) {
        return m_goesRound ? t - std::floor((t - low) / range) * range : std::clamp(t, low, high);
    };
    const auto ahead = [&](double beyond) {
        const double t = onRail(beyond);
        // The result is zero where the place lies in the section at t. The way's length doesn't
        // move that zero, so it isn't normalized.
        const Vector way = MC_way_beside(*m_rail, t, t >= high ? Side::Left : Side::Right) + easingAt(t);
        return dot(place - nurbs::pointAt(*m_rail, t), way);
    };
    // The secant method
    constexpr int kSteps = 30;
    constexpr double kBeside = 1e-6, kExact = 1e-13;
    double last = foot, lastAhead = ahead(last);
    // At the rail's end the second guess steps inwards, as the secant needs two different
    // parameters.
    foot += foot + kBeside * range > high ? -kBeside * range : kBeside * range;
    for (int i = 0; i < kSteps && std::abs(foot - last) > kExact * range; ++i) {
        const double here = ahead(foot), slope = (here - lastAhead) / (foot - last);
        if (!(std::abs(slope) > 0)) break;
        last = foot, lastAhead = here;
        foot -= here / slope;
        // On a ring the guess may pass the seam. Wrapped here, foot - last would jump by a whole
        // range and spoil the slope; the return wraps it.
        if (!m_goesRound) foot = onRail(foot);
    }
    return onRail(foot);
}

Vector RailWay::plainAt(double t) const {
    const Vector way = MC_way_beside(*m_rail, t, t >= m_rail->end() ? Side::Left : Side::Right);
    if (m_stretches.empty()) return way;
    const double length = m_lengths->wayTo(t);
    Vector turned = way;
    for (const std::vector<Stretch>* const all : {&m_stretches, &m_pieces}) {
        if (all->empty()) continue;
        const Stretch& here = std::partition_point(all->begin() + 1, all->end(),
                                                   [&](const Stretch& its) { return its.from <= t; })[-1];
        const auto& [from, to] = here.lengths;
        // Just behind a corner the share is 0 and just before one it is 1, so both sides reach the
        // middle that join found. Between lengths 2 and 10, a place at 4 has the share 0.25.
        const double share = to > from ? std::clamp((length - from) / (to - from), 0., 1.) : 0;
        turned += here.atStart * (1 - share) + here.atEnd * share;
    }
    return turned;
}
