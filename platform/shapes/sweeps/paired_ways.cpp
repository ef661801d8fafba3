/*
 * Keeps matching positions on two rails as two functions of their sum, so equal sums belong
 * together and one rail can be read from the other. Pairs go into both laws first; a build then
 * turns these into splines and notes the first rail's last position, which the look-ups need. The
 * smoother build passes cubics through the pairs, then limits their slopes so that neither rail
 * runs back.
 */
#include "shapes/sweeps/paired_ways.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>
#include <utility>

#include "nurbs/curves/curves.h"
#include "nurbs/curves/points.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/fitting/fit.h"
#include "nurbs/fitting/function_fit.h"
#include "nurbs/numbers/roots.h"

namespace {

/// With the slope.
std::array<double, 2> valueAt(const zq_spline& law, double sum) {
    double value[4], slope[4];
    zq_eval1_0tk(sum, &law, sum < law.end() ? 1 : -1, value, slope);
    return {value[0], slope[0]};
}

/// The cubic with continuous curvature, where that ascends. It leaves its ends as the parabola through the three places there.
ZqOwned<zq_spline> risingCubic(const std::vector<MO_ValueLaw::Sample>& samples) {
    std::vector<double> parameters, rates;
    zq_cpl values{1, {}};
    for (const auto& [parameter, value] : samples) {
        if (!parameters.empty())
            rates.push_back((value - values.values.back()) / (parameter - parameters.back()));
        parameters.push_back(parameter), values.values.push_back(value);
    }
    const size_t last = rates.size();
    // With steps of 1 and rates of 0.4 and 0.6 the curve starts at 0.4 - 0.2 / 2 = 0.3. With two
    // samples both indices are the same, which leaves their one rate.
    const auto slopeAtEnd = [&](size_t end, size_t next) {
        const double step = parameters[end + 1] - parameters[end],
                     other = parameters[next + 1] - parameters[next];
        return rates[end] + (rates[end] - rates[next]) * step / (step + other);
    };
    const double ends[] = {slopeAtEnd(0, std::min<size_t>(1, last - 1)),
                           slopeAtEnd(last - 1, last < 2 ? 0 : last - 2)};
    const ZqOwned<zq_spline> smooth(
        nurbs::asSpline(nurbs::cubicThrough(parameters, values, false, &ends[0], &ends[1])));
    // Beside places where the rate changes quickly one of both rails would run back.
    std::vector<double> places;
    for (size_t i = 0; i <= last; ++i) {
        const auto [least, most] = std::minmax({rates[i ? i - 1 : 0], rates[std::min(i, last - 1)]});
        // Both ways add up to the sum, so their slopes add up to 1. A cubic piece can't turn back
        // while its end slopes lie between 0 and three times its rate: that gives the upper limit
        // here, and for the other rail the lower one. Rates of 0.5 and 0.8 allow 0.4 to 1; rates
        // of 0.1 and 0.9 leave no room and get 0.5.
        const double low = std::max(0., 3 * most - 2), high = std::min(1., 3 * least);
        const double slope = valueAt(*smooth, parameters[i])[1];
        places.insert(places.end(), {samples[i].value,
                                     low < high ? std::clamp(slope, low, high) : std::midpoint(least, most)});
    }
    return ZqOwned<zq_spline>(
        zq_bs_hrm_intp(1, 1, static_cast<int>(samples.size()), parameters.data(), places.data()));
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
    // Slopes need at least one stretch between two samples.
    if (m_first.samples.size() < 2) return build();
    m_splines[0] = risingCubic(m_first.sorted()), m_splines[1] = risingCubic(m_second.sorted());
    m_end = firstAtSum(endSum());
}

double PairedWays::firstAtSum(double sum) const {
    return valueAt(*m_splines[0], std::clamp(sum, m_splines[0]->start(), endSum()))[0];
}

double PairedWays::secondAt(double first) const {
    const double low = m_splines[0]->start(), high = endSum();
    const double from = valueAt(*m_splines[0], low)[0];
    // A straight line between the ends gives the first guess for the sum. Positions at or beyond
    // an end skip the search and get that end's partner.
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
