/*
 * Keeps values at parameters and turns them into a smooth function of one variable. Samples stay
 * in the order they were added, and sorted copies are made where the order of parameters matters.
 * Adding and clearing only mark the law as modified: a function built before stays until
 * buildSpline replaces it.
 */
#include "shapes/curves/value_law.h"

#include <algorithm>
#include <cmath>

#include "base/rounding.h"
#include "nurbs/fitting/fit.h"

MO_ValueLaw::MO_ValueLaw(const MO_ValueLaw& other) {
    *this = other;
}

MO_ValueLaw& MO_ValueLaw::operator=(const MO_ValueLaw& other) {
    if (this == &other) return *this;
    samples = other.samples;
    isModified = other.isModified;
    // Each law owns its function, so the copy gets one of its own.
    m_spline.reset(other.m_spline ? zq_bs_copy(other.m_spline.get()) : nullptr);
    return *this;
}

void MO_ValueLaw::add(double parameter, double value) {
    samples.push_back({parameter, value});
    isModified = true;
}

void MO_ValueLaw::clear() {
    samples.clear();
    isModified = true;
}

// Gives the first match in the order of adding. The pointer goes stale once samples are added or
// cleared.
MO_ValueLaw::Sample* MO_ValueLaw::find(double parameter) {
    const auto found = std::ranges::find_if(samples, [&](const Sample& sample) {
        return std::abs(sample.parameter - parameter) <= qx::kNothing;
    });
    return found == samples.end() ? nullptr : &*found;
}

double MO_ValueLaw::maxValue() const {
    return samples.empty() ? 0 : std::ranges::max(samples, {}, &Sample::value).value;
}

std::vector<MO_ValueLaw::Sample> MO_ValueLaw::sorted() const {
    std::vector<Sample> result = samples;
    // Stable, so samples at one parameter stay in the order of adding, which buildSpline relies
    // on.
    std::ranges::stable_sort(result, {}, &Sample::parameter);
    return result;
}

MO_ValueLaw MO_ValueLaw::onRing() const {
    MO_ValueLaw ring = *this;
    if (samples.size() < 2) return ring;
    const std::vector<Sample> places = sorted();
    const Sample &first = places.front(), &last = places.back();
    const double before = first.parameter, behind = 1 - last.parameter;
    if (!(before + behind > 0)) return ring;
    // The seam lies in the gap from the last sample round to the first. With 2 at 0.1 and 6 at
    // 0.7, the gap is 0.1 + 0.3, so the value there is a quarter of the way from 2 to 6: 3.
    const double start = std::lerp(first.value, last.value, before / (before + behind));
    if (before > 0) ring.add(0, start);
    if (behind > 0) ring.add(1, start);
    return ring;
}

const zq_spline* MO_ValueLaw::buildSpline(bool closed) {
    m_spline.reset();
    std::vector<Sample> places = sorted();
    // Of samples in one place the latest counts.
    const auto repeated = std::ranges::unique(places.rbegin(), places.rend(), {}, &Sample::parameter);
    // Seen from behind, the latest of equal ones comes first and is kept. Those kept gather at the
    // back, so what is left over is erased at the front.
    places.erase(places.begin(), repeated.begin().base());
    if (places.empty()) return nullptr;
    // A second sample of the same value makes the function constant, as one place alone has no
    // slope.
    if (places.size() == 1) places.push_back({places[0].parameter + 1, places[0].value});

    const size_t last = places.size() - 1;
    const auto slopeAfter = [&](size_t i) {
        return (places[i + 1].value - places[i].value) / (places[i + 1].parameter - places[i].parameter);
    };
    // No steeper than twice the flatter side, and level at peaks: so the function never swings beyond its samples.
    const auto slopeBetween = [](double before, double behind) {
        // The harmonic mean: slopes of 1 and 3 give 1.5.
        return before * behind > 0 ? 2 * before * behind / (before + behind) : 0;
    };
    // Only where both end values are exactly equal do the ends share one slope, taken from the
    // last and the first stretch. Otherwise each end takes the slope of its own stretch.
    const bool runsOn = closed && places.front().value == places.back().value;
    std::vector<double> parameters, values;
    for (size_t i = 0; i <= last; ++i) {
        const bool isInside = i > 0 && i < last;
        const double slope = isInside ? slopeBetween(slopeAfter(i - 1), slopeAfter(i))
                             : runsOn ? slopeBetween(slopeAfter(last - 1), slopeAfter(0))
                                      : slopeAfter(i ? last - 1 : 0);
        parameters.push_back(places[i].parameter);
        values.insert(values.end(), {places[i].value, slope, 0});
    }
    m_spline.reset(zq_bs_hrm_intp(1, 2, static_cast<int>(places.size()), parameters.data(), values.data()));
    // Still owned by the law, and valid only until the next build or assignment.
    return m_spline.get();
}
