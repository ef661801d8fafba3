#include "shapes/networks/turned_space.h"

#include <Eigen/Dense>
#include <algorithm>
#include <cmath>
#include <numbers>

#include "nurbs/curves/conics.h"
#include "nurbs/fitting/function_fit.h"
#include "nurbs/numbers/basis.h"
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
    its.m_pointsByPlaces = placesByPoints(its.m_spans).inverse();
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

std::vector<double> TurnedSpace::knotsOf(int spans) {
    std::vector<double> knots(kDegree, 0.);
    for (int i = 1; i < spans; ++i) knots.push_back(double(i) / spans);
    knots.insert(knots.end(), kDegree, 1.);
    return knots;
}

/// What control points make of an arc: its places at all knots, its slopes and its bends at both ends.
Eigen::MatrixXd TurnedSpace::placesByPoints(int spans) {
    const std::vector<double> knots = knotsOf(spans);
    const Eigen::Index count = kDegree + spans;
    Eigen::MatrixXd all = Eigen::MatrixXd::Zero(count, count);
    Eigen::Index row = 0;
    for (int i = 0; i <= spans; ++i) {
        const bool isEnd = i == 0 || i == spans;
        const int span = std::min(i, spans - 1), order = isEnd ? 2 : 0;
        double table[3 * (kDegree + 1)];
        nurbs::basisDerivatives(knots.data(), kDegree, span, double(i) / spans, order, table);
        for (int k = 0; k <= order; ++k, ++row)
            all.row(row).segment<kDegree + 1>(span) =
                Eigen::Map<const Eigen::RowVector<double, kDegree + 1>>(table + k * (kDegree + 1));
    }
    return all;
}

std::vector<Vector> TurnedSpace::arcBetween(const Vector& from, const Vector& to) const {
    const double turn = (to - from)[1] / m_radius, widens = (to - from)[0];
    Eigen::MatrixX3d told(m_pointsByPlaces.cols(), 3);
    Eigen::Index row = 0;
    const auto tell = [&](const Vector& its) { told.row(row++) << its[0], its[1], its[2]; };
    for (int i = 0; i <= m_spans; ++i) {
        const Vector its = from + double(i) / m_spans * (to - from);
        const double angle = its[1] / m_radius;
        const Vector out = std::cos(angle) * m_out + std::sin(angle) * m_round, round = cross(m_axis, out);
        tell(m_centre + its[0] * out + its[2] * m_axis);
        if (i > 0 && i < m_spans) continue;
        tell(widens * out + its[0] * turn * round + (to - from)[2] * m_axis);
        tell(2 * widens * turn * round - its[0] * turn * turn * out);
    }
    const Eigen::MatrixX3d points = m_pointsByPlaces * told;
    std::vector<Vector> all;
    for (const auto& its : points.rowwise()) all.emplace_back(its[0], its[1], its[2]);
    return all;
}

}  // namespace curvenet
