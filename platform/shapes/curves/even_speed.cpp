#include "shapes/curves/even_speed.h"

#include <algorithm>
#include <cmath>

#include "nurbs/fitting/function_fit.h"
#include "nurbs/numbers/integrate.h"
#include "nurbs/numbers/vectors.h"

using nurbs::Side;

namespace {

double lengthOf(const nurbs::SplineView& curve, double from, double to) {
    return nurbs::gauss16(
        [&](double t) {
            double d[2 * 5];
            nurbs::evaluate(curve, t, 1, d);
            return zq_v_len(d + curve.dim, curve.dim);
        },
        from, to);
}

double valueOf(const double* coefficients, double share) {
    double value = coefficients[5];
    for (int i = 4; i >= 0; --i) value = value * share + coefficients[i];
    return value;
}

}  // namespace

EvenSpeed::EvenSpeed(const zq_spline& curve) : m_curve(curve) {
    const double* knots = m_curve.knots + m_curve.degree - 1;
    for (int i = 0; i < m_curve.spans; ++i) {
        if (!(knots[i] < knots[i + 1])) continue;
        if (length() > 0) m_joints.push_back(length());
        addStretch(knots[i], knots[i + 1], lengthOf(m_curve, knots[i], knots[i + 1]));
    }
}

void EvenSpeed::addStretch(double from, double to, double length, int depth) {
    if (!(length > 0)) return;
    // Both ends with the first two derivatives of the parameter by the way's share.
    double value[2] = {from, to}, first[2], second[2];
    for (const int end : {0, 1}) {
        double d[3 * 5];
        nurbs::evaluate(m_curve, value[end], 2, d, end ? Side::Left : Side::Right);
        const double *d1 = d + m_curve.dim, *d2 = d1 + m_curve.dim, speed2 = zq_v_dot(d1, d1, m_curve.dim);
        first[end] = length / std::sqrt(speed2);
        second[end] = -first[end] * first[end] * zq_v_dot(d1, d2, m_curve.dim) / speed2;
    }
    const double step = to - from - first[0] - second[0] / 2, slope = first[1] - first[0] - second[0],
                 bend = second[1] - second[0];
    Stretch stretch{{from, first[0], second[0] / 2, 10 * step - 4 * slope + bend / 2,
                     -15 * step + 7 * slope - bend, 6 * step - 3 * slope + bend / 2}};

    // One place alone is right by chance now and then: the middle where a curve runs back as it came.
    constexpr double kUneven = 6e-4;
    constexpr int kDeepest = 8;
    const auto isRightAt = [&](double share) {
        const double there = valueOf(stretch.coefficients, share);
        return there > from && there < to &&
               std::abs(lengthOf(m_curve, from, there) - share * length) < kUneven * length;
    };
    const bool isEven = isRightAt(0.3) && isRightAt(0.7);
    if (!isEven && depth < kDeepest) {
        const double half = (from + to) / 2, before = lengthOf(m_curve, from, half),
                     behind = lengthOf(m_curve, half, to);
        addStretch(from, half, before, depth + 1);
        return addStretch(half, to, behind, depth + 1);
    }
    // Where the curve all but stops, the parameter can't keep up.
    if (!isEven) stretch = {{from, to - from, 0, 0, 0, 0}};
    m_stretches.push_back(stretch);
    m_ways.push_back(this->length() + length);
}

double EvenSpeed::parameterAt(double way) const {
    const auto end = std::upper_bound(m_ways.begin() + 1, m_ways.end() - 1, way);
    const double share = std::clamp((way - end[-1]) / (end[0] - end[-1]), 0.0, 1.0);
    return valueOf(m_stretches[end - m_ways.begin() - 1].coefficients, share);
}

std::optional<nurbs::Polygon> EvenSpeed::fit(int degree, double tolerance, int mostSpans) const {
    if (m_stretches.empty()) return std::nullopt;
    const int dim = m_curve.dim;
    nurbs::FittedFunction curve;
    curve.value = [&](double way, double* place) {
        return nurbs::evaluate(m_curve, parameterAt(way), 0, place);
    };
    curve.to = length();
    curve.size = curve.dim = dim;
    curve.joints = m_joints;
    curve.degree = degree;

    double tangents[2][2 * 5];
    const double ends[2] = {m_curve.knots[m_curve.degree - 1],
                            m_curve.knots[m_curve.degree - 1 + m_curve.spans]};
    bool hasTangents = degree > 2;
    for (const int end : {0, 1}) {
        nurbs::evaluate(m_curve, ends[end], 1, tangents[end], end ? Side::Left : Side::Right);
        hasTangents &= zq_V_unit_eps(tangents[end] + dim, dim, 0) == 0;
    }
    if (hasTangents) curve.startDerivative = tangents[0] + dim, curve.endDerivative = tangents[1] + dim;
    return nurbs::fitFunction(curve, tolerance, mostSpans);
}
