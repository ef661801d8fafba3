// By double reflection: mirrored in the plane halfway between two places, and again so that the tangents agree, a frame is right to
// the fourth power of the step. (Wang, Jüttler, Zheng, Liu: Computation of rotation minimizing frames.)
#include "shapes/curves/rail_frames.h"

#include <algorithm>
#include <cmath>

#include "base/rounding.h"

using qxLinear::Point, qxLinear::Vector;

namespace {

Vector mirrored(const Vector& v, const Vector& across) {
    return v - across * (2 * dot(across, v) / across.length2());
}

/// The shortest turn between two directions of length 1.
Vector turned(const Vector& v, const Vector& from, const Vector& to) {
    const Vector middle = from + to;
    constexpr double kBack = 1e-12;
    if (middle.length2() < kBack) return v;
    return mirrored(mirrored(v, from), middle);
}

Vector turnedAbout(const Vector& v, const Vector& axis, double angle) {
    return v * std::cos(angle) + cross(axis, v) * std::sin(angle);
}

/// Which way the rail runs. Where it rests, as between control points in one place, it is the way on from there or up to there. False
/// for a rail that goes nowhere.
bool place(const nurbs::SplineView& rail, double t, nurbs::Side side, Point& at, Vector& along) {
    double out[9];
    if (!nurbs::evaluate(rail, t, 1, out, side)) return false;
    at.set(out), along.set(out + 3);
    const double* knots = rail.knots + rail.degree - 1;
    const double range = knots[rail.spans] - knots[0], speed = along.length();
    if (speed * range > qx::kNothing * std::max(1.0, Vector(at - Point()).length())) return along.normalize();
    const double step = 1e-4 * range / rail.spans * (side == nurbs::Side::Right ? 1 : -1);
    double beside[3];
    if (!nurbs::evaluate(rail, std::clamp(t + step, knots[0], knots[rail.spans]), 0, beside, side))
        return false;
    along = (Point(beside) - at) * (step > 0 ? 1 : -1);
    return along.normalize();
}

}  // namespace

RailFrame RailFrames::carried(const RailFrame& from, double t, nurbs::Side side) const {
    RailFrame to = from;
    if (!place(m_rail, t, side, to.origin, to.along)) to.along = from.along;
    constexpr double kBack = -0.995;
    if (dot(to.along, from.along) < kBack) to.along = to.along * -1;
    const Vector step = to.origin - from.origin;
    // Where it stands still, as at a knot, only the direction changes. What is left of a step then points anywhere.
    if (step.length() <= qx::kNoise * std::max(1.0, Vector(to.origin - Point()).length())) {
        to.x = turned(from.x, from.along, to.along);
    } else {
        const Vector x = mirrored(from.x, step), along = mirrored(from.along, step), rest = to.along - along;
        constexpr double kStraight = 1e-30;
        to.x = rest.length2() > kStraight ? mirrored(x, rest) : x;
    }
    to.x -= to.along * dot(to.along, to.x);
    if (!to.x.normalize()) to.x = to.along.orthogonalVector();
    to.y = cross(to.along, to.x);
    return to;
}

RailFrames::RailFrames(const zq_spline& rail) : m_rail(rail) {
    constexpr int kInSpan = 16;
    RailFrame frame;
    const double *knots = m_rail.knots + m_rail.degree - 1, start = knots[0], end = knots[m_rail.spans];
    if (!place(m_rail, start, nurbs::Side::Right, frame.origin, frame.along)) {
        // From a point that it leaves slowly the rail runs where it comes to.
        Vector away;
        for (int i = 1; i <= kInSpan && !away.normalize(); ++i) {
            Point next;
            place(m_rail, std::lerp(start, end, i / 1024.0), nurbs::Side::Right, next, frame.along);
            away = next - frame.origin;
        }
        frame.along = away.length2() > 0 ? away : Vector(1, 0, 0);
    }
    frame.x = frame.along.orthogonalVector();
    frame.y = cross(frame.along, frame.x);

    m_stations.push_back({start, 0, frame});
    for (int span = 0; span < m_rail.spans; ++span) {
        const double from = knots[span], to = knots[span + 1];
        if (!(to > from)) continue;
        // Behind a corner.
        m_stations.back().frame = carried(m_stations.back().frame, from, nurbs::Side::Right);
        for (int i = 1; i <= kInSpan; ++i) {
            const Station& last = m_stations.back();
            const double t = std::lerp(from, to, static_cast<double>(i) / kInSpan);
            const RailFrame next =
                carried(last.frame, t, i == kInSpan ? nurbs::Side::Left : nurbs::Side::Right);
            m_stations.push_back({t, last.way + distance(last.frame.origin, next.origin), next});
        }
    }
    const RailFrame &first = m_stations.front().frame, &last = m_stations.back().frame;
    if (length() > 0 && distance(first.origin, last.origin) <= qx::kNothing * length()) {
        const Vector x = turned(last.x, last.along, first.along);
        m_turn = std::atan2(dot(cross(x, first.x), first.along), dot(x, first.x));
    }
}

const RailFrames::Station& RailFrames::stationBefore(double t, nurbs::Side side) const {
    const auto isBefore = [&](const Station& station) {
        return side == nurbs::Side::Right ? station.t <= t : station.t < t;
    };
    const auto next = std::partition_point(m_stations.begin() + 1, m_stations.end(), isBefore);
    return next[-1];
}

double RailFrames::wayTo(double t) const {
    const Station& station = stationBefore(t, nurbs::Side::Right);
    Point point;
    Vector along;
    place(m_rail, t, nurbs::Side::Right, point, along);
    return station.way + distance(station.frame.origin, point);
}

RailFrame RailFrames::at(double t, nurbs::Side side) const {
    const bool isLast = t >= m_stations.back().t;
    const Station& station = stationBefore(t, isLast ? nurbs::Side::Left : side);
    RailFrame frame = carried(station.frame, t, isLast ? nurbs::Side::Left : side);
    if (m_turn == 0) return frame;
    const double way = station.way + distance(station.frame.origin, frame.origin);
    frame.x = turnedAbout(frame.x, frame.along, m_turn * way / length());
    frame.y = cross(frame.along, frame.x);
    return frame;
}
