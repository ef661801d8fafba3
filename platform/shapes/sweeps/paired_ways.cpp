#include "shapes/sweeps/paired_ways.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>

#include "nurbs/evaluate/evaluate.h"

namespace {

/// With the slope.
std::array<double, 2> valueAt(const MO_ValueLaw& law, double sum) {
    double value[4], slope[4];
    zq_eval1_0tk(sum, law.spline(), sum < law.spline()->end() ? 1 : -1, value, slope);
    return {value[0], slope[0]};
}

}  // namespace

void PairedWays::add(const RailPair& pair) {
    m_first.add(pair.first + pair.second, pair.first);
    m_second.add(pair.first + pair.second, pair.second);
}

void PairedWays::build() {
    m_first.buildSpline(false), m_second.buildSpline(false);
    m_end = valueAt(m_first, m_first.spline()->end())[0];
}

/// Newton's method, between limits that close in.
double PairedWays::secondAt(double first) const {
    double low = m_first.spline()->start(), high = m_first.spline()->end();
    const double from = valueAt(m_first, low)[0];
    const double share = m_end > from ? std::clamp((first - from) / (m_end - from), 0., 1.) : 0;
    double sum = std::lerp(low, high, share);
    constexpr int kSteps = 60;
    for (int i = 0; i < kSteps && share > 0 && share < 1; ++i) {
        const auto [value, slope] = valueAt(m_first, sum);
        (value < first ? low : high) = sum;
        const double next = sum + (first - value) / slope, last = sum;
        sum = next >= low && next <= high ? next : std::midpoint(low, high);
        if (std::abs(sum - last) <= 1e-15 * std::abs(high)) break;
    }
    return valueAt(m_second, sum)[0];
}
