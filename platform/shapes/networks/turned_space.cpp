#include "shapes/networks/turned_space.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "nurbs/curves/conics.h"
#include "nurbs/fitting/function_fit.h"
#include "shapes/curves/bends.h"
#include "shapes/networks/graph.h"

using qxLinear::Vector;

namespace curvenet {

std::optional<TurnedSpace> TurnedSpace::round(const zq_spline& arc, double tolerance) {
    constexpr int kSteps = 8;
    constexpr double kLeastBow = 20;  // else it doesn't tell its axis
    const auto placeAt = [&](int k) { return derivativesAt(arc, double(k) / kSteps)[0]; };
    const Vector start = placeAt(0), middle = placeAt(kSteps / 2), end = placeAt(kSteps);
    TurnedSpace its;
    if (!nurbs::circleThrough(start.data(), middle.data(), end.data(), its.m_centre.data(), its.m_axis.data(),
                              &its.m_radius))
        return std::nullopt;
    its.m_out = unit(middle - its.m_centre), its.m_round = cross(its.m_axis, its.m_out);
    if (dot(end - start, its.m_round) < 0) its.m_axis = -its.m_axis, its.m_round = -its.m_round;
    const double bow = its.m_radius - dot(start - its.m_centre, its.m_out);
    if (bow < kLeastBow * tolerance) return std::nullopt;
    for (int k = 1; k < kSteps; ++k) {
        const Vector place = its.rolledOut(placeAt(k));
        if (std::hypot(place[0] - its.m_radius, place[2]) > tolerance) return std::nullopt;
    }
    constexpr double kMostTurn = std::numbers::pi / 6;  // of a span
    const double turn = (its.rolledOut(end) - its.rolledOut(start))[1] / its.m_radius;
    its.m_spans = std::max(1, static_cast<int>(std::ceil(turn / kMostTurn)));
    return its;
}

Vector TurnedSpace::rolledOut(const Vector& place) const {
    const Vector off = place - m_centre;
    const double out = dot(off, m_out), round = dot(off, m_round);
    return {std::hypot(out, round), m_radius * std::atan2(round, out), dot(off, m_axis)};
}

ZqOwned<zq_spline> TurnedSpace::rolledOut(const zq_spline& curve, double tolerance) const {
    constexpr double kNear = 1e-3;
    constexpr int kMostSpans = 100;
    nurbs::FittedFunction fitted;
    fitted.degree = kDegree;
    for (const CurveBend& bend : MC_bends_along(curve)) fitted.leaps.push_back(bend.t);
    fitted.value = [&](double t, double* out) {
        const Vector its = rolledOut(derivativesAt(curve, t)[0]);
        std::copy_n(its.data(), 3, out);
        return its[0] > kNear * m_radius;
    };
    std::optional<nurbs::Polygon> made = nurbs::fitFunction(fitted, tolerance, kMostSpans);
    return ZqOwned<zq_spline>(made ? nurbs::asSpline(std::move(*made)) : nullptr);
}

std::vector<double> TurnedSpace::knots() const {
    constexpr int kEach = 3;
    std::vector<double> knots(kDegree, 0.);
    for (int i = 1; i < m_spans; ++i) knots.insert(knots.end(), kEach, double(i) / m_spans);
    knots.insert(knots.end(), kDegree, 1.);
    return knots;
}

std::vector<Vector> TurnedSpace::arcBetween(const Vector& from, const Vector& to) const {
    // Each span has the place, the way and the bend of the arc at both of its ends.
    const Vector step = (to - from) / m_spans;
    const double turn = step[1] / m_radius;
    const auto pointsAt = [&](int i, int side) {
        const Vector its = from + i * step;
        const double angle = its[1] / m_radius;
        const Vector out = std::cos(angle) * m_out + std::sin(angle) * m_round, round = cross(m_axis, out);
        const Vector place = m_centre + its[0] * out + its[2] * m_axis,
                     slope = step[0] * out + its[0] * turn * round + step[2] * m_axis,
                     bend = 2 * step[0] * turn * round - its[0] * turn * turn * out;
        return std::array{place, place + side * slope / kDegree,
                          place + 2 * side * slope / kDegree + bend / (kDegree * (kDegree - 1))};
    };
    std::vector<Vector> points;
    for (int i = 0; i < m_spans; ++i) {
        const std::array first = pointsAt(i, 1), last = pointsAt(i + 1, -1);
        if (i == 0)
            points.assign(first.begin(), first.end());
        else
            points.push_back(2 * first[1] - first[2]), points.push_back(first[2]);
        points.push_back(last[2]);
        if (i + 1 == m_spans) points.push_back(last[1]), points.push_back(last[0]);
    }
    return points;
}

}  // namespace curvenet
