/*
 * Turns rows of points into chains, each point with the length of way up to it, and fits splines
 * to them by least squares. A search starts from the lengths as parameters, or from what follow
 * makes of them, and fit then alternates between solving for control points and moving the
 * parameters to nearer places on the spline. Distances are measured in tolerances, so 1 is just
 * good enough. The feet that strays and widestGap read come from farthest, or from a fit that got
 * down to 1, so one of these has to run first.
 */
#include "nurbs/fitting/point_search.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "nurbs/fitting/fit.h"
#include "nurbs/numbers/normal_equations.h"
#include "nurbs/numbers/polynomials.h"
#include "nurbs/numbers/rounding.h"
#include "nurbs/numbers/vectors.h"

namespace nurbs {

// Chains

Chain chainOf(const zq_cpl* points, double apart) {
    Chain chain{distinctPoints(points, apart), {}};
    if (chain.count() < 3) chain.points = distinctPoints(points);  // small beside the tolerance, but a curve
    double length = 0;
    for (int i = 0; i < chain.count(); ++i) {
        if (i > 0) length += zq_v_dist(chain.points.point(i), chain.points.point(i - 1), chain.points.dim);
        chain.lengths.push_back(length);
    }
    return chain;
}

// The result ends with an exact copy of its first point, whose length is the period: the corners
// of a unit square get 0, 1, 2, 3 and 4. A last point that already lies on the first is dropped
// before, so that it isn't there twice. With fewer than three points the chain stays open.
Chain periodicChainOf(const zq_cpl* points, double apart, double closing) {
    Chain chain = chainOf(points, apart);
    if (chain.count() < 3) return chain;
    chain.isPeriodic = true;
    const int last = chain.count() - 1, dim = chain.points.dim;
    // Copied, since adding to the chain may move its values while this point is still needed.
    const std::vector<double> first(chain.points.point(0), chain.points.point(0) + dim);
    if (zq_v_dist(chain.points.point(last), first.data(), dim) <=
        std::max(closing, kRounding * chain.lengths.back())) {
        zq_cpl_set_n(&chain.points, last);
        chain.lengths.pop_back();
    }
    const double closingLeg = zq_v_dist(chain.points.point(chain.count() - 1), first.data(), dim);
    chain.add(first.data(), chain.lengths.back() + closingLeg);
    return chain;
}

// The last point stays whatever the step: of 8 points, a step of 3 keeps 0, 3, 6 and 7.
Chain thinned(const Chain& chain, int step) {
    Chain thin{{chain.points.dim, {}}, {}, chain.isPeriodic};
    const int last = chain.count() - 1;
    for (int i = 0; i < last; i += step) thin.add(chain.points.point(i), chain.lengths[i]);
    thin.add(chain.points.point(last), chain.lengths[last]);
    return thin;
}

// Lengths grow only by the straight way from the last point that was left by more than `within`,
// so that jitter doesn't add up. Points at 0, 1, 0.9 and 2 on a line get 0, 1, 1, 2 for a `within`
// of 1.5, instead of 0, 1, 1.1, 2.2. Lengths never fall, but neighbours may become equal.
void calmDown(Chain& chain, double within) {
    const zq_cpl& points = chain.points;
    for (int i = 1, before = 0; i < chain.count(); ++i) {
        const double way = zq_v_dist(points.point(i), points.point(before), points.dim);
        chain.lengths[i] = std::max(chain.lengths[i - 1], chain.lengths[before] + way);
        if (way > within) before = i;
    }
}

// Both ends stay, and a point between them only if it is farther than the limit from the last one
// kept and from the end. An eighth of the length caps the limit, so that a short chain isn't
// stripped bare: length 8 and `apart` 3 give 1.
Chain spaced(const Chain& chain, double apart) {
    Chain some{{chain.points.dim, {}}, {}, chain.isPeriodic};
    const double length = chain.lengths.back(), atLeast = std::min(apart, length / 8);
    some.add(chain.points.point(0), 0);
    for (int i = 1; i + 1 < chain.count(); ++i)
        if (std::min(chain.lengths[i] - some.lengths.back(), length - chain.lengths[i]) > atLeast)
            some.add(chain.points.point(i), chain.lengths[i]);
    some.add(chain.points.point(chain.count() - 1), length);
    return some;
}

// Each index answered stands for a corner at that point or the next one, as a corner may fall
// between two points. Indices are at least kBeside apart.
std::vector<int> cornersOf(const Chain& chain) {
    constexpr double kSharp = 0.3, kStandsOut = 5;
    constexpr int kBeside = 3;  // points that tell how the way runs on either side
    const int count = chain.count(), dim = chain.points.dim;
    if (chain.isPeriodic || count < 2 * kBeside) return {};
    std::vector<double> turns(count), before(dim), behind(dim);
    for (int i = 0; i + 1 < count; ++i, before.swap(behind)) {
        zq_V_AmB(chain.points.point(i + 1), chain.points.point(i), behind.data(), dim);
        zq_V_unit_eps(behind.data(), dim, 0);
        // The distance between unit directions is twice the sine of half the angle: 0.3 is about
        // 17 degrees, a right angle 1.41.
        if (i > 0) turns[i] = zq_v_dist(before.data(), behind.data(), dim);
    }
    const auto bend = [&](int from, int to) {  // of the way between two points, their own turns included
        double turn = 0;
        for (int i = from; i <= to; ++i) turn += turns[i];
        return turn / (chain.lengths[to + 1] - chain.lengths[from - 1]);
    };
    std::vector<int> corners;
    // The bounds keep bend, which reads one point farther on either side, within the chain: i - 2
    // and i + 3 have to exist.
    for (int i = kBeside - 1; i + kBeside < count; ++i) {
        if (turns[i] + turns[i + 1] < kSharp || (!corners.empty() && i - corners.back() < kBeside)) continue;
        if (turns[i + 2] > turns[i]) continue;  // it rather lies behind the next point
        const double beside = std::max(bend(i - 1, i - 1), bend(i + 2, i + 2));
        // Turning per length is compared, so that an even curve has no corners: with legs of 1 and
        // turns of 0.4 all along, 0.8 / 3 = 0.27 is far from 5 * 0.4 / 2 = 1.
        if (bend(i, i + 1) > kStandsOut * beside) corners.push_back(i);
    }
    return corners;
}

// A leg longer than `apart` gets two points of the guide, at its thirds, however long it is. The
// chain's own points stay as they are.
Chain denser(const Chain& chain, const Polygon& guide, double apart) {
    Chain dense{{chain.points.dim, {}}, {}, chain.isPeriodic};
    dense.points.values.reserve(3 * chain.points.values.size());
    dense.lengths.reserve(3 * chain.lengths.size());
    std::vector<double> between(chain.points.dim);
    for (int i = 0; i < chain.count(); ++i) {
        if (i > 0 && chain.lengths[i] - chain.lengths[i - 1] > apart)
            for (const double share : {1 / 3.0, 2 / 3.0}) {
                const double t = std::lerp(chain.lengths[i - 1], chain.lengths[i], share);
                evaluatePolygon(guide, t, between.data());
                dense.add(between.data(), t);
            }
        dense.add(chain.points.point(i), chain.lengths[i]);
    }
    return dense;
}

// The search

void PointSearch::follow(const Course& course) {
    // Linear between the entries of the course: with lengths 0, 2, 4 and parameters 0, 1, 4, a
    // point at 3 goes to 2.5. `next` never goes back, which needs ascending lengths.
    const std::vector<double>&from = course.lengths, &to = course.parameters;
    size_t next = 1;
    for (size_t i = 0; i < m_chordal.size(); ++i) {
        while (next + 1 < from.size() && from[next] < m_chordal[i]) ++next;
        const double share = (m_chordal[i] - from[next - 1]) / (from[next] - from[next - 1]);
        m_parameters[i] = std::lerp(to[next - 1], to[next], share);
    }
}

// Inner knots are means of as many neighbouring places as the degree, which makes as many control
// points as there are conditions; a direction counts as one more place at its end. Five points and
// degree 3 give one inner knot, so two spans and five control points.
std::optional<Polygon> PointSearch::through() {
    std::vector<double> places = m_chordal;
    if (startDirection) places.insert(places.begin(), m_from);
    if (endDirection) places.push_back(m_to);
    std::vector<double> bounds{m_from};
    for (size_t i = 1; i + m_degree < places.size(); ++i)
        bounds.push_back(std::accumulate(&places[i], &places[i] + m_degree, 0.0) / m_degree);
    bounds.push_back(m_to);
    Polygon spline = polygonOver(bounds, m_degree, m_size, false);
    if (!solve(spline, m_chordal)) return std::nullopt;
    return spline;
}

std::optional<Polygon> PointSearch::throughAlong(const Chain& dense) const {
    // Those of even degrees swing when their knots lie at the points.
    std::vector<double> bounds = m_chordal;
    if (m_degree % 2 == 0 && bounds.size() > 3) {
        // Knots go midway between points, and the one left over is erased: 0, 1, 2, 3, 4 becomes
        // 0, 1.5, 2.5, 4.
        for (size_t i = 1; i + 2 < bounds.size(); ++i) bounds[i] = (bounds[i] + bounds[i + 1]) / 2;
        bounds.erase(bounds.end() - 2);
    }
    Polygon spline = polygonOver(bounds, m_degree, m_size, m_periodic);
    PointSearch along(dense, m_tolerance, m_degree);
    along.startDirection = startDirection, along.endDirection = endDirection;
    if (!along.solve(spline, dense.lengths)) return std::nullopt;

    // What is missing at the points is small, and taken up with as little bending as can be.
    Chain missing{m_points, m_chordal, m_periodic};
    std::vector<double> at(m_size), none(m_size);
    for (int i = 0; i < missing.count(); ++i) {
        evaluatePolygon(spline, m_chordal[i], at.data());
        zq_V_AmB(m_points.point(i), at.data(), missing.points.point(i), m_size);
    }
    PointSearch rest(missing, m_tolerance, m_degree);
    // Zero derivatives at the ends let the sum below keep the directions the first fit has met.
    rest.startDirection = startDirection ? none.data() : nullptr;
    rest.endDirection = endDirection ? none.data() : nullptr;
    Polygon step = spline;
    if (!rest.solve(step, m_chordal)) return std::nullopt;
    // Both splines have the same knots, so adding control points adds the curves.
    for (size_t i = 0; i < step.cvs.size(); ++i) spline.cvs[i] += step.cvs[i];
    return spline;
}

double PointSearch::farthest(const Polygon& spline) {
    std::vector<double> errors(spline.spans);
    m_feet = m_parameters;
    return measure(spline, m_feet, errors);
}

bool PointSearch::strays(const Polygon& spline) const {
    std::vector<double> at(m_size), middle(m_size);
    for (int i = 1; i < m_points.count(); ++i) {
        const double *from = m_points.point(i - 1), *to = m_points.point(i);
        evaluatePolygon(spline, inDomain((m_feet[i - 1] + m_feet[i]) / 2), at.data());
        zq_V_aApbB(0.5, from, 0.5, to, middle.data(), m_size);
        // Halfway between two feet the curve may be off the middle of the leg by the leg's length
        // and two tolerances: by 1.02 for a leg of 1 and a tolerance of 0.01.
        if (zq_v_dist(at.data(), middle.data(), m_size) > zq_v_dist(from, to, m_size) + 2 * m_tolerance)
            return true;
    }
    return false;
}

// The largest step between neighbouring feet, in units of the shortest span it touches. With knots
// 0, 1, 1.5, 4, feet at 0.5 and 3 give 2.5 / 0.5 = 5.
double PointSearch::widestGap(const Polygon& spline) const {
    double widest = 0;
    const double* bound = &spline.knots[m_degree];  // where the span of the point before ends
    for (size_t i = 1; i < m_feet.size(); ++i) {
        // On periodic splines a foot may lie beyond the end, where `bound` would run past the
        // domain.
        const double foot = std::min(m_feet[i], m_to);
        double shortest = *bound - bound[-1];
        for (; *bound < foot; ++bound) shortest = std::min(shortest, bound[1] - bound[0]);
        widest = std::max(widest, (foot - m_feet[i - 1]) / shortest);
    }
    return widest;
}

bool PointSearch::fit(Polygon& spline, std::vector<double>& errors) {
    constexpr int kRounds = 8;
    constexpr double kHopeless = 30;  // moving parameters gains no more than that
    // Once it gains as little as that, the next splines needn't try again.
    constexpr double kSettled = 0.98;
    if (startDirection && endDirection && spline.cvCount() < 4) {  // too few to hold both
        // Every span is reported as out of tolerance, instead of a failure.
        std::fill(errors.begin(), errors.end(), 2.0);
        return true;
    }
    std::vector<double> parameters = m_parameters;
    double worst = 0, before = HUGE_VAL;
    for (int round = 0; round < kRounds; ++round, before = worst) {
        if (!solve(spline, parameters)) return false;
        worst = measure(spline, parameters, errors);
        // This outlasts the call: once a round gains less than 2 percent, later fits make do with
        // one round.
        m_isSettled = m_isSettled || worst > kSettled * before;
        if (worst <= 1 || worst > kHopeless || worst > 0.9 * before || m_isSettled) break;
    }
    // The next spline has other knots, but runs much the same way.
    if (worst <= kHopeless)
        for (size_t i = 1; i < parameters.size(); ++i)
            m_parameters[i] = std::max(parameters[i], m_parameters[i - 1]);
    if (worst <= 1) m_feet = m_parameters;
    return true;
}

bool PointSearch::solve(Polygon& spline, const std::vector<double>& parameters) const {
    NormalEquations equations(spline, m_periodic);
    const int count = m_points.count(), last = spline.cvCount() - 1;
    // The first point of a periodic chain is also its last, and would count twice.
    for (int i = m_periodic ? 1 : 0; i < count; ++i)
        equations.add(inDomain(parameters[i]), 0, m_points.point(i), 1.0 / count);
    if (m_periodic) return equations.solve(spline);

    std::copy_n(m_points.point(0), m_size, spline.cv(0));
    std::copy_n(m_points.point(count - 1), m_size, spline.cv(last));
    equations.hold(0), equations.hold(last);
    if (startDirection) {
        const double span = spline.knots[m_degree] - spline.knots[m_degree - 1];
        // The derivative at the end is the degree times the first leg of control points over the
        // first span, so the direction's length matters too: span 0.6, degree 3 and length 10 put
        // the second control point 2 away.
        zq_V_ApbB(spline.cv(0), span / m_degree, startDirection, spline.cv(1), m_size);
        equations.hold(1);
    }
    if (endDirection) {
        const double* end = &spline.knots[spline.spans + m_degree - 1];
        zq_V_AmbB(spline.cv(last), (end[0] - end[-1]) / m_degree, endDirection, spline.cv(last - 1), m_size);
        equations.hold(last - 1);
    }
    return equations.solve(spline);
}

double PointSearch::measure(const Polygon& spline, std::vector<double>& parameters,
                            std::vector<double>& errors) const {
    return m_size == 3 ? measureIn<3>(spline, parameters, errors) : measureIn<0>(spline, parameters, errors);
}

/// With a number of coordinates that is known beforehand it takes half the time.
template <int Size>
double PointSearch::measureIn(const Polygon& spline, std::vector<double>& parameters,
                              std::vector<double>& errors) const {
    const int size = Size > 0 ? Size : m_size;
    constexpr double kNearEnough = 0.3;
    std::fill(errors.begin(), errors.end(), 0.0);
    const Polynomials polynomials(spline);
    const int last = m_points.count() - 1;
    std::vector<double> at(3 * static_cast<size_t>(size)), away(size);
    for (int i = 0, span = 0; i <= last; ++i) {
        double t = parameters[i], nearest = HUGE_VAL;
        for (const bool isLastStep : {false, true}) {
            const int there = polynomials.at(inDomain(t), at.data(), span);
            zq_V_AmB(m_points.point(i), at.data(), away.data(), size);
            const double distance = zq_v_len(away.data(), size) / m_tolerance;
            // Put this way round, it also stops at a distance that isn't a number; on the first
            // pass the error then stays infinite.
            if (!(distance < nearest)) break;  // a step too far
            nearest = distance, parameters[i] = t, span = there;
            if (isLastStep || distance <= errors[span])
                break;  // others are off by more, so that it doesn't count
            if (distance < kNearEnough || !(m_periodic || (i > 0 && i < last))) break;
            const double* first = at.data() + size;
            const double along = zq_v_dot(away.data(), first, size), speed2 = zq_v_dot(first, first, size);
            const double bend = speed2 - zq_v_dot(away.data(), first + size, size);
            // A Newton step towards the foot. Half the squared speed as the least divisor keeps it
            // from turning round or leaping where the curve bends strongly: with `along` 1,
            // `speed2` 4 and `bend` 1 it is 0.5, not 1.
            t += along / std::max(bend, speed2 / 2);
            if (!m_periodic) t = std::clamp(t, m_from, m_to);
            if (!(std::abs(t - parameters[i]) > kSameParameter * (m_to - m_from))) break;
        }
        errors[span] = std::max(errors[span], nearest);
    }
    return *std::max_element(errors.begin(), errors.end());
}

/// Every part has to hold points, or nothing would tell it where to go.
std::vector<double> PointSearch::cuts(double from, double to, int parts) const {
    const auto at = [this](double t) { return std::upper_bound(m_chordal.begin(), m_chordal.end(), t); };
    const auto first = at(from), end = std::lower_bound(first, m_chordal.end(), to);
    // Only points strictly between the two bounds count; fewer than two can't fill two parts.
    if (end - first < 2) return {};
    std::vector<double> even = SpanSearch::cuts(from, to, parts);
    auto before = first;
    for (const double t : even) {
        const auto next = at(t);
        // A part without points, the last one included, gives up the even cuts for a single one
        // amid the points: for points at 1, 1.1, 1.2 and 5, cuts at 3 and 6 would leave nothing
        // behind 6, and 1.15 is answered.
        if (next == before || next == end) {
            const auto middle = first + (end - first) / 2;
            return {(middle[-1] + middle[0]) / 2};
        }
        before = next;
    }
    return even;
}

// Periodic parameters may run past either end and are folded back: in a domain from 0 to 10, 12
// becomes 2 and -1 becomes 9.
double PointSearch::inDomain(double t) const {
    const double period = m_to - m_from;
    return m_periodic ? t - period * std::floor((t - m_from) / period) : t;
}

}  // namespace nurbs
