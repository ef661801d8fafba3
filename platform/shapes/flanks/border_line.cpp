/*
 * Keeps a polyline with the running length up to each of its points, and answers by that length:
 * places on its sides or on a smooth cubic, directions, how rough it is, and where corners cut it
 * into parts. Sides go by the number of their end point, so side 1 joins points 0 and 1. A line
 * needs two points at least.
 */
#include "shapes/flanks/border_line.h"

#include <algorithm>
#include <cmath>
#include <cstddef>

#include "nurbs/numbers/median.h"

using qxLinear::Point;
using qxLinear::Vector;

BorderLine::BorderLine(std::vector<Point> points, bool startsInCorner)
    : m_points(std::move(points)), m_ways{0}, m_startsInCorner(startsInCorner) {
    // m_ways[i] is the way to point i. Equal neighbours would make a side of length 0, by which
    // at() and slopeAt() divide.
    for (size_t i = 1; i < m_points.size(); ++i)
        m_ways.push_back(m_ways.back() + distance(m_points[i], m_points[i - 1]));
}

size_t BorderLine::sideAt(double way) const {
    // With ways 0, 2 and 5, a way of 2 belongs to side 2 already, and 5 would give 3 but is held
    // at 2.
    return std::clamp<size_t>(std::ranges::upper_bound(m_ways, way) - m_ways.begin(), 1, m_points.size() - 1);
}

Point BorderLine::at(double way) const {
    // On a closed line of length 10, a way of -1 becomes 9. An open one goes on straight beyond
    // its ends.
    if (isClosed()) way -= std::floor(way / length()) * length();
    const size_t i = sideAt(way);
    return m_points[i - 1] +
           (m_points[i] - m_points[i - 1]) * ((way - m_ways[i - 1]) / (m_ways[i] - m_ways[i - 1]));
}

/// The line turns there, and both sides take a part of that. How much the shorter one bends shows at its other end: a longer one may be
/// straight, and run into an arc.
Vector BorderLine::slopeAt(size_t point) const {
    const size_t last = m_points.size() - 1;
    const auto lengthOf = [&](size_t end) { return m_ways[end] - m_ways[end - 1]; };
    const auto slopeOf = [&](size_t end) { return (m_points[end] - m_points[end - 1]) / lengthOf(end); };
    // Side 0 stands for none. In a ring the last side comes before point 0.
    const auto sideBefore = [&](size_t i) { return i > 0 ? i : isRing() ? last : 0; };
    const auto sideBehind = [&](size_t i) { return i < last ? i + 1 : isRing() ? 1 : 0; };
    const size_t before = sideBefore(point), behind = sideBehind(point);
    // Has to come first: with a single side, the two cases below would call each other without
    // end.
    if (last == 1) return slopeOf(1);
    // The mean of this slope and the next point's is the slope of the side between them.
    if (before == 0) return slopeOf(1) * 2 - slopeAt(1);
    if (behind == 0) return slopeOf(last) * 2 - slopeAt(last - 1);

    const bool isFirstShorter = lengthOf(before) <= lengthOf(behind);
    const size_t shorter = isFirstShorter ? before : behind, longer = isFirstShorter ? behind : before,
                 beyond = isFirstShorter ? sideBefore(before - 1) : sideBehind(behind);
    const Vector turn = slopeOf(longer) - slopeOf(shorter);
    // With lengths 1 and 3, the slope is the shorter side's and a quarter of the turn.
    double share = lengthOf(shorter) / (lengthOf(shorter) + lengthOf(longer));
    if (beyond > 0 && turn.length2() > 0) {
        // Say a straight line runs smoothly into an arc whose short, equal sides turn by a small d
        // each. The turn here is d/2, and itsTurn is half of d, too: the share becomes 1, and the
        // slope is that of the straight line.
        const Vector itsTurn = (slopeOf(shorter) - slopeOf(beyond)) *
                               (lengthOf(shorter) / (lengthOf(shorter) + lengthOf(beyond)));
        share = std::clamp(dot(itsTurn, turn) / turn.length2(), 0., 1.);
    }
    return slopeOf(shorter) + turn * share;
}

Point BorderLine::smoothAt(double way) const {
    const size_t i = sideAt(way);
    const double length = m_ways[i] - m_ways[i - 1], t = std::clamp((way - m_ways[i - 1]) / length, 0., 1.);
    const Vector chord = m_points[i] - m_points[i - 1];
    // A cubic Hermite piece. Slopes are per unit of way, hence the factor `length`. Both sides of
    // a point use the same slope, so they join without a kink.
    return m_points[i - 1] + chord * (t * t * (3 - 2 * t)) +
           (slopeAt(i - 1) * (1 - t) - slopeAt(i) * t) * (t * (1 - t) * length);
}

Vector BorderLine::directionAt(double way, double reach) const {
    double from = way - reach, to = way + reach;
    // A closed line that starts in a corner is cut off here, too, so the two sides of that corner
    // don't mix.
    if (!isRing()) from = std::max(from, 0.), to = std::min(to, length());
    Vector direction = at(to) - at(from);
    direction.normalize();
    return direction;
}

Vector BorderLine::jumpAt(size_t point) const {
    const double share = (m_ways[point] - m_ways[point - 1]) / (m_ways[point + 1] - m_ways[point - 1]);
    return m_points[point] - (m_points[point - 1] + (m_points[point + 1] - m_points[point - 1]) * share);
}

double BorderLine::vagueness() const {
    constexpr double kOfJump = 1. / 15;  // where a straight line runs into an arc
    double squares = 0, cubes = 0;
    for (size_t i = 1; i + 1 < m_points.size(); ++i) {
        const double jump = jumpAt(i).length();
        squares += jump * jump, cubes += jump * jump * jump;
    }
    // A mean in which big jumps weigh more: 1, 1 and 4 give 66 / 18, about 3.7, instead of 2. For
    // a straight line it would be 0 / 0.
    return squares > 0 ? kOfJump * cubes / squares : 0;
}

double BorderLine::raggedness() const {
    std::vector<double> jumps;
    size_t turns = 0;
    Vector last;
    for (size_t i = 1; i + 1 < m_points.size(); ++i) {
        const Vector jump = jumpAt(i);
        if (dot(jump, last) < 0) ++turns;
        last = jump;
        jumps.push_back(jump.length());
    }
    constexpr size_t kFewest = 8;
    // Ten jumps need five reversals at least. A plain bend jumps to the same side each time and
    // gets 0.
    if (jumps.size() < kFewest || turns < jumps.size() / 2) return 0;
    return 0.8 * nurbs::median(jumps);
}

/// Borders turn from triangle to triangle, and bends turn over a while: a corner does so at once, and for good.
std::vector<size_t> BorderLine::corners(double side, double tolerance, double noise) const {
    constexpr double kTurn = 0.6, kForGood = 0.6;
    // The caps keep `far` at no less than twice `near`.
    const double near = std::min(std::max({4 * tolerance, side / 50, 15 * noise}), length() / 16),
                 far = std::min(std::max(3 * side, 2 * near), length() / 8);
    const auto turnAt = [&](size_t i, double reach) {
        const double way = m_ways[i];
        if (!isClosed() && (way < near || way > length() - near)) return 0.;
        const double before = isClosed() ? reach : std::min(reach, way),
                     behind = isClosed() ? reach : std::min(reach, length() - way);
        return angle(m_points[i] - at(way - before), at(way + behind) - m_points[i]);
    };
    std::vector<size_t> corners;
    for (size_t i = isClosed() ? 0 : 1; i + 1 < m_points.size(); ++i) {
        const double turn = turnAt(i, near);
        // A turn of 1 close by has to be at least 0.6 further out, which a mere jag isn't.
        if (turn < kTurn || turnAt(i, far) < kForGood * turn) continue;
        // Of two candidates closer together than `near`, the sharper one stays.
        if (corners.empty() || m_ways[i] - m_ways[corners.back()] >= near)
            corners.push_back(i);
        else if (turn > turnAt(corners.back(), near))
            corners.back() = i;
    }
    if (isClosed() && corners.size() > 1 && length() - m_ways[corners.back()] + m_ways[corners[0]] < near)
        corners.pop_back();
    return corners;
}

std::vector<BorderLine> BorderLine::parts(double side, double tolerance, double noise) const {
    std::vector<size_t> stops = corners(side, tolerance, noise);
    if (stops.empty()) return {*this};
    std::vector<Point> points = m_points;
    if (isClosed()) {
        points.pop_back();
        std::ranges::rotate(points, points.begin() + std::ptrdiff_t(stops[0]));
        points.push_back(points.front());
        // Backwards, as stops[0] has to keep its value until the others are moved: 3 and 7 become
        // 0 and 4.
        for (size_t i = stops.size(); i-- > 0;) stops[i] -= stops[0];
    } else {
        stops.insert(stops.begin(), 0);
    }
    stops.push_back(points.size() - 1);
    std::vector<BorderLine> parts;
    // Neighbours share the corner's point. A closed line with one corner gives one part, closed
    // but no ring.
    for (size_t i = 1; i < stops.size(); ++i)
        parts.emplace_back(std::vector<Point>(points.begin() + std::ptrdiff_t(stops[i - 1]),
                                              points.begin() + std::ptrdiff_t(stops[i]) + 1),
                           true);
    return parts;
}
