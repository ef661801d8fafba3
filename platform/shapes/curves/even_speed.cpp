/*
 * Turns the way along a curve into its parameter. The constructor measures the span between two
 * knots by integrating the speed and hands it to addStretch, which halves it until a polynomial
 * from stretchOver follows it closely enough. The lengths add up in m_ways, which starts at 0 and
 * so has one entry more than m_stretches. parameterAt looks a way up there, and wayTo inverts that
 * by bisection. EvenSpeed::fit samples the curve through parameterAt, and MC_steady_curve uses
 * this to replace curves that rest at an end.
 */
#include "shapes/curves/even_speed.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/standstills.h"
#include "nurbs/fitting/function_fit.h"
#include "nurbs/numbers/integrate.h"
#include "nurbs/numbers/vectors.h"

using nurbs::Side;

namespace {

// Integrates from the right throughout, so no knot may lie between the two limits.
double lengthOf(const EvenPassage::Speed& speed, double from, double to) {
    return nurbs::gauss16([&](double t) { return speed(t, Side::Right, nullptr); }, from, to);
}

EvenPassage::Speed speedOf(const nurbs::SplineView& curve) {
    return [curve](double t, Side side, double* change) {
        double d[3 * 5];
        nurbs::evaluate(curve, t, change ? 2 : 1, d, side);
        const double speed = zq_v_len(d + curve.dim, curve.dim);
        // The derivative of |C'| is C'·C'' / |C'|. At rest that is 0/0, so the callers have to
        // cope with NaN.
        if (change) *change = zq_v_dot(d + curve.dim, d + 2 * curve.dim, curve.dim) / speed;
        return speed;
    };
}

std::span<const double> knotsOf(const nurbs::SplineView& curve) {
    return {curve.knots + curve.degree - 1, static_cast<size_t>(curve.spans) + 1};
}

double valueOf(const double* coefficients, double share) {
    double value = coefficients[5];
    for (int i = 4; i >= 0; --i) value = value * share + coefficients[i];
    return value;
}

}  // namespace

EvenPassage::EvenPassage(const Speed& speed, std::span<const double> knots, double accuracy) {
    for (size_t i = 0; i + 1 < knots.size(); ++i) {
        if (!(knots[i] < knots[i + 1])) continue;
        // The first span that has a length finds 0 here, so the curve's start is no joint.
        if (length() > 0) m_joints.push_back(length());
        addStretch(speed, knots[i], knots[i + 1], lengthOf(speed, knots[i], knots[i + 1]), accuracy);
    }
}

double EvenPassage::Stretch::parameterAt(double share) const {
    if (power == 1) return valueOf(coefficients, share);
    // With power 2, a quarter of the way from the resting end gives the root 0.5. Where the curve
    // stops at the end, the share is counted from there.
    return valueOf(coefficients, std::pow(stopsAtEnd ? 1 - share : share, 1.0 / power));
}

EvenPassage::Stretch EvenPassage::stretchOver(const Speed& speed, double from, double to, double length) {
    // Both ends with the first two derivatives of the parameter by the way's share.
    constexpr double kStill = 1e-4;  // of the mean speed, which may be measured over a short step
    const double value[2] = {from, to};
    double first[2], second[2];
    bool stops[2];
    for (const int end : {0, 1}) {
        double change = 0;
        const double here = speed(value[end], end ? Side::Left : Side::Right, &change);
        // The parameter changes with the share by length / speed. Differentiating that once more
        // gives the second derivative on the next line.
        first[end] = length / here;
        second[end] = -first[end] * first[end] * change / here;
        stops[end] = here * (to - from) < kStill * length;
    }
    if (stops[0] != stops[1]) {
        // The flags serve as indices: stops[1] picks the end at rest, stops[0] the other. `way` is
        // signed: from 0 to 1 with the stop at 1, rest is 1, way -1 and half 0.5.
        const double rest = value[stops[1]], way = value[stops[0]] - rest, half = rest + way / 2;
        const double covered = lengthOf(speed, std::min(rest, half), std::max(rest, half)) / length;
        constexpr double kMost = 10;
        // If the way grows as the p-th power of the parameter, the half beside the rest covers
        // 2^-p of it: a quarter gives 2, an eighth 3. Nothing covered gives infinity, which the
        // clamp brings down to 10.
        const int power = static_cast<int>(std::lround(std::clamp(-std::log2(covered), 2.0, kMost)));
        // Derivatives at the other end, by the root of the share.
        const double slope = power * (stops[1] ? -first[0] : first[1]),
                     bend = power * power * second[stops[0]] + (power - 1) * slope;
        // Solves for the cubic in the root that begins at the rest and has the place, slope and
        // bend of the other end. Nothing is asked of the derivatives at the rest, where they are
        // unbounded.
        const double cubic = bend / 2 - slope + way, square = slope - way - 2 * cubic;
        return {{rest, way - square - cubic, square, cubic, 0, 0}, power, stops[1]};
    }
    // What the terms up to the square leave over at the far end, in place, slope and bend. The
    // three upper coefficients make up for it. At constant speed all three are 0 and the stretch
    // is linear.
    const double step = to - from - first[0] - second[0] / 2, slope = first[1] - first[0] - second[0],
                 bend = second[1] - second[0];
    return {{from, first[0], second[0] / 2, 10 * step - 4 * slope + bend / 2, -15 * step + 7 * slope - bend,
             6 * step - 3 * slope + bend / 2}};
}

void EvenPassage::addStretch(const Speed& speed, double from, double to, double length, double accuracy,
                             int depth) {
    if (!(length > 0)) return;
    Stretch stretch = stretchOver(speed, from, to, length);
    // One place alone is right by chance now and then: the middle where a curve runs back as it came.
    constexpr int kDeepest = 8;
    const auto isRightAt = [&](double share) {
        const double there = stretch.parameterAt(share);
        // NaN fails these comparisons, so a span that rests at both ends is halved, and then each
        // half has one resting end to take a root from.
        return there > from && there < to &&
               std::abs(lengthOf(speed, from, there) - share * length) < accuracy * length;
    };
    constexpr double kPlaces[] = {0.3, 0.7, 0.1, 0.9};  // a root is followed less closely beside the rest
    const bool isEven = std::ranges::all_of(std::span(kPlaces).first(stretch.power == 1 ? 2 : 4), isRightAt);
    if (!isEven && depth < kDeepest) {
        // Halved by parameter, not by way. The first half must be added first, since m_ways grows
        // from the last entry.
        const double half = (from + to) / 2, before = lengthOf(speed, from, half),
                     behind = lengthOf(speed, half, to);
        addStretch(speed, from, half, before, accuracy, depth + 1);
        return addStretch(speed, half, to, behind, accuracy, depth + 1);
    }
    // Where the curve all but stops, the parameter can't keep up.
    if (!isEven) stretch = {{from, to - from, 0, 0, 0, 0}};
    // The two grow together: stretch i covers the ways from m_ways[i] to m_ways[i + 1].
    m_stretches.push_back(stretch);
    m_ways.push_back(this->length() + length);
}

// Relies on parameterAt growing with the way. Parameters before the start end up at 0, those
// behind the end at the length.
double EvenPassage::wayTo(double parameter) const {
    double low = 0, high = length();
    constexpr int kHalvings = 50;
    for (int i = 0; i < kHalvings; ++i) {
        const double middle = std::midpoint(low, high);
        (parameterAt(middle) < parameter ? low : high) = middle;
    }
    return low;
}

double EvenPassage::parameterAt(double way) const {
    // The outer ways are left out of the search, so a way beyond them falls into the first or last
    // stretch and is clamped there. With ways 0, 2, 5, the way 2 opens the second stretch and 5
    // closes it. There has to be a stretch, which fit checks by isEmpty.
    const auto end = std::upper_bound(m_ways.begin() + 1, m_ways.end() - 1, way);
    const double share = std::clamp((way - end[-1]) / (end[0] - end[-1]), 0.0, 1.0);
    return m_stretches[end - m_ways.begin() - 1].parameterAt(share);
}

EvenSpeed::EvenSpeed(const zq_spline& curve, double accuracy)
    : EvenPassage(speedOf(nurbs::SplineView(curve)), knotsOf(nurbs::SplineView(curve)), accuracy),
      m_curve(curve) {}

std::optional<nurbs::Polygon> EvenSpeed::fit(int degree, double tolerance, int mostSpans) const {
    if (isEmpty()) return std::nullopt;
    const int dim = m_curve.dim;
    const nurbs::SplineView view(m_curve);
    nurbs::FittedFunction curve;
    curve.value = [&](double way, double* place) {
        return nurbs::evaluate(view, parameterAt(way), 0, place);
    };
    curve.to = length();
    curve.size = curve.dim = dim;
    curve.joints = joints();
    curve.degree = degree;

    double places[2][5], tangents[2][5];
    const bool hasTangents =
        degree > 2 && nurbs::unitTangent(m_curve, m_curve.start(), Side::Right, places[0], tangents[0]) &&
        nurbs::unitTangent(m_curve, m_curve.end(), Side::Left, places[1], tangents[1]);
    // By the way along it, a curve's derivative is its unit tangent, so these need no scaling.
    // They are set for both ends or for neither, and the arrays must outlive the call below.
    if (hasTangents) curve.startDerivative = tangents[0], curve.endDerivative = tangents[1];
    return nurbs::fitFunction(curve, tolerance, mostSpans);
}

ZqOwned<zq_spline> MC_steady_curve(const zq_spline& given, double tolerance) {
    constexpr double kAtRest = 0.01;  // of the mean speed
    constexpr int kDegree = 3, kMostSpans = 100;
    const double start = given.start(), size = given.end() - start;
    const EvenPassage::Speed speed = speedOf(nurbs::SplineView(given));
    const double slowest =
        std::min(speed(start, Side::Right, nullptr), speed(given.end(), Side::Left, nullptr));
    constexpr double kAccuracy = 1e-5;  // or the fit has spans that follow errors
    const EvenSpeed even(given, kAccuracy);
    // Speed times range against length compares with the mean speed: at length 10 over a range of
    // 2, an end faster than 0.05 doesn't count as resting.
    if (slowest * size > kAtRest * even.length()) return nullptr;
    std::optional<nurbs::Polygon> fitted = even.fit(kDegree, tolerance, kMostSpans);
    if (!fitted) return nullptr;
    ZqOwned<zq_spline> curve(nurbs::asSpline(std::move(*fitted)));
    zq_bs_chv_ln(curve.get(), start, given.end());
    return curve;
}
