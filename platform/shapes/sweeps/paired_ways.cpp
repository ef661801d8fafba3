#include "shapes/sweeps/paired_ways.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <utility>

#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/roots.h"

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

double PairedWays::secondAt(double first) const {
    const double low = m_first.spline()->start(), high = m_first.spline()->end();
    const double from = valueAt(m_first, low)[0];
    const double share = m_end > from ? std::clamp((first - from) / (m_end - from), 0., 1.) : 0;
    const auto off = [&](double sum) {
        const auto [value, slope] = valueAt(m_first, sum);
        return std::pair(value - first, slope);
    };
    constexpr double kSame = 1e-15;
    double sum = std::lerp(low, high, share);
    if (share > 0 && share < 1) sum = nurbs::rootNear(off, low, high, sum, kSame * std::abs(high));
    return valueAt(m_second, sum)[0];
}
