#include "shapes/networks/led_lines.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "nurbs/closest/closest.h"
#include "nurbs/fitting/function_fit.h"
#include "shapes/curves/even_speed.h"

using qxLinear::Vector;

namespace curvenet {
namespace {

bool isUpright(const zq_spline& line, const Vector& up) {
    constexpr double kUpright = 1e-6;
    const Vector way = derivativesAt(line, 1)[0] - derivativesAt(line, 0)[0];
    return cross(way, up).length() <= kUpright * way.length();
}

}  // namespace

std::array<ZqOwned<zq_spline>, 2> inStep(const zq_spline& one, const zq_spline& other, double tolerance) {
    const EvenSpeed speeds[] = {EvenSpeed(one), EvenSpeed(other)};
    nurbs::FittedFunction both;
    both.size = 6, both.degree = 5;
    both.value = [&](double t, double* out) {
        const zq_spline* const lines[] = {&one, &other};
        for (const int i : {0, 1}) {
            const double at = speeds[i].parameterAt(t * speeds[i].length());
            std::copy_n(derivativesAt(*lines[i], at)[0].data(), 3, out + 3 * i);
        }
        return true;
    };
    constexpr int kMostSpans = 40;
    const std::optional<nurbs::Polygon> fitted = nurbs::fitFunction(both, tolerance, kMostSpans);
    if (!fitted) return {};
    std::array<ZqOwned<zq_spline>, 2> made;
    for (const int i : {0, 1}) {
        made[i].reset(zq_bld_bs(3, nullptr, nullptr, 0, fitted->degree, fitted->spans, 0, ZQ_FORM_OPEN));
        made[i]->knots = fitted->knots;
        for (int k = 0; k < fitted->cvCount(); ++k) std::copy_n(fitted->cv(k) + 3 * i, 3, made[i]->cv(k));
    }
    return made;
}

LedLines::LedLines(const zq_spline& first, const zq_spline& last, const Vector& up)
    : m_first(zq_bs_copy(&first)), m_up(up), m_shares{sharesOf(first, up), sharesOf(last, up)} {
    // Where a line goes straight up, the other one tells how others go aside.
    for (const int i : {0, 1})
        if (isUpright(i ? last : first, up))
            for (int k = 0; k < count(); ++k) m_shares[i][k].aside = m_shares[!i][k].aside;
}
Vector LedLines::between(const Vector& low, const Vector& high, double weight, int k) const {
    const Vector way = high - low, rise = dot(way, m_up) * m_up;
    const Share &first = m_shares[0][k], &last = m_shares[1][k];
    return low + std::lerp(first.aside, last.aside, weight) * (way - rise) +
           std::lerp(first.up, last.up, weight) * rise;
}
ZqOwned<zq_spline> LedLines::lineBetween(const Vector& low, const Vector& high, double weight) const {
    ZqOwned<zq_spline> made(zq_bs_copy(m_first.get()));
    for (int k = 0; k < count(); ++k) std::copy_n(between(low, high, weight, k).data(), 3, made->cv(k));
    return made;
}
bool LedLines::areSteady() const {
    constexpr double kSlightly = 1e-3;
    const auto isBetween = [](double share) { return share > -kSlightly && share < 1 + kSlightly; };
    return std::ranges::all_of(m_shares, [&](const std::vector<Share>& its) {
        return std::ranges::all_of(
            its, [&](const Share& share) { return isBetween(share.aside) && isBetween(share.up); });
    });
}
bool LedLines::leads(const zq_spline& line, double weight, double tolerance) const {
    constexpr int kSteps = 16;
    const ZqOwned<zq_spline> led = lineBetween(derivativesAt(line, 0)[0], derivativesAt(line, 1)[0], weight);
    for (int k = 1; k < kSteps; ++k) {
        const Vector place = derivativesAt(line, double(k) / kSteps)[0];
        double at = double(k) / kSteps;
        zq_cls_pt_bs(led.get(), place.data(), &at);
        if (!((derivativesAt(*led, at)[0] - place).length() <= tolerance)) return false;
    }
    return true;
}
std::vector<LedLines::Share> LedLines::sharesOf(const zq_spline& line, const Vector& up) {
    const Vector start(line.cv(0)), way = Vector(line.cv(line.cvCount() - 1)) - start,
                                    aside = way - dot(way, up) * up;
    std::vector<Share> shares;
    for (int k = 0; k < line.cvCount(); ++k) {
        const Vector gone = Vector(line.cv(k)) - start;
        const double risen = dot(gone, up) / dot(way, up);
        shares.push_back({isUpright(line, up) ? risen : dot(gone, aside) / aside.length2(), risen});
    }
    return shares;
}

}  // namespace curvenet
