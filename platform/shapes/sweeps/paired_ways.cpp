#include "shapes/sweeps/paired_ways.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>
#include <utility>

#include "nurbs/curves/curves.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/fitting/fit.h"
#include "nurbs/numbers/roots.h"

namespace {

/// With the slope.
std::array<double, 2> valueAt(const zq_spline& law, double sum) {
    double value[4], slope[4];
    zq_eval1_0tk(sum, &law, sum < law.end() ? 1 : -1, value, slope);
    return {value[0], slope[0]};
}

/// The cubic with continuous curvature, where that ascends. It leaves its ends as the parabola through the three places there.
ZqOwned<zq_spline> cubicThrough(const std::vector<MO_ValueLaw::Sample>& samples) {
    const size_t last = samples.size() - 1;
    std::vector<double> steps, rates;
    for (size_t i = 0; i < last; ++i) {
        steps.push_back(samples[i + 1].parameter - samples[i].parameter);
        rates.push_back((samples[i + 1].value - samples[i].value) / steps[i]);
    }
    const auto slopeAtEnd = [&](size_t end, size_t next) {
        return last < 2 ? rates[0]
                        : rates[end] + (rates[end] - rates[next]) * steps[end] / (steps[end] + steps[next]);
    };
    std::vector<double> slopes(last + 1), shares(last + 1);
    slopes[0] = slopeAtEnd(0, 1), slopes[last] = slopeAtEnd(last - 1, last - 2);
    for (size_t i = 1; i < last; ++i) {
        const double before = steps[i], behind = steps[i - 1],
                     whole = 2 * (before + behind) - before * shares[i - 1];
        shares[i] = behind / whole;
        slopes[i] = (3 * (before * rates[i - 1] + behind * rates[i]) - before * slopes[i - 1]) / whole;
    }
    for (size_t i = last; i-- > 1;) slopes[i] -= shares[i] * slopes[i + 1];
    // Beside places where the rate changes quickly one of both rails would run back.
    for (size_t i = 0; i <= last; ++i) {
        const auto [least, most] = std::minmax({rates[i ? i - 1 : 0], rates[std::min(i, last - 1)]});
        const double low = std::max(0., 3 * most - 2), high = std::min(1., 3 * least);
        slopes[i] = low < high ? std::clamp(slopes[i], low, high) : std::midpoint(least, most);
    }
    std::vector<double> parameters, values;
    for (size_t i = 0; i <= last; ++i) {
        parameters.push_back(samples[i].parameter);
        values.insert(values.end(), {samples[i].value, slopes[i]});
    }
    return ZqOwned<zq_spline>(
        zq_bs_hrm_intp(1, 1, static_cast<int>(last) + 1, parameters.data(), values.data()));
}

}  // namespace

void PairedWays::add(const RailPair& pair) {
    m_first.add(pair.first + pair.second, pair.first);
    m_second.add(pair.first + pair.second, pair.second);
}

void PairedWays::build() {
    m_splines[0].reset(zq_bs_copy(m_first.buildSpline(false)));
    m_splines[1].reset(zq_bs_copy(m_second.buildSpline(false)));
    m_end = firstAtSum(endSum());
}

void PairedWays::buildSmoothly() {
    if (m_first.samples.size() < 2) return build();
    m_splines[0] = cubicThrough(m_first.sorted()), m_splines[1] = cubicThrough(m_second.sorted());
    m_end = firstAtSum(endSum());
}

double PairedWays::firstAtSum(double sum) const {
    return valueAt(*m_splines[0], std::clamp(sum, m_splines[0]->start(), endSum()))[0];
}

double PairedWays::secondAt(double first) const {
    const double low = m_splines[0]->start(), high = endSum();
    const double from = valueAt(*m_splines[0], low)[0];
    const double share = m_end > from ? std::clamp((first - from) / (m_end - from), 0., 1.) : 0;
    const auto off = [&](double sum) {
        const auto [value, slope] = valueAt(*m_splines[0], sum);
        return std::pair(value - first, slope);
    };
    constexpr double kSame = 1e-15;
    double sum = std::lerp(low, high, share);
    if (share > 0 && share < 1) sum = nurbs::rootNear(off, low, high, sum, kSame * std::abs(high));
    return valueAt(*m_splines[1], sum)[0];
}
