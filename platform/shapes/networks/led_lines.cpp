/*
 * Compares lines that climb from one outline to another and makes new ones from what they have in
 * common. A pair of lines is first resampled at matching places, by length or by height, and
 * fitted together so that both get the same knots. LedLines then turns each control point into
 * shares of the way aside and of the way up, and applies these shares, mixed by weight, to other
 * end points. Throughout, `up` has to be of unit length, since heights are plain dot products with
 * it.
 */
#include "shapes/networks/led_lines.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <utility>

#include "nurbs/closest/closest.h"
#include "nurbs/fitting/function_fit.h"
#include "nurbs/numbers/roots.h"
#include "shapes/curves/even_speed.h"

using qxLinear::Vector;

namespace curvenet {
namespace {

// Compares the sine of the angle between chord and `up` with 1e-6, so size doesn't matter. A line
// that ends where it begins counts as upright too, as both sides are then 0.
bool isUpright(const zq_spline& line, const Vector& up) {
    constexpr double kUpright = 1e-6;
    const Vector way = derivativesAt(line, 1)[0] - derivativesAt(line, 0)[0];
    return cross(way, up).length() <= kUpright * way.length();
}

/// Passed by `parameterAt(i, t)`, for each of them.
std::array<ZqOwned<zq_spline>, 2> passedBy(const std::array<const zq_spline*, 2>& lines, double tolerance,
                                           const auto& parameterAt) {
    // Both lines are fitted as one function with six numbers, three for each, so they get the same
    // degree, knots and number of control points, which LedLines relies on.
    nurbs::FittedFunction both;
    both.size = 6, both.degree = 5;
    both.value = [&](double t, double* out) {
        for (const int i : {0, 1})
            std::copy_n(derivativesAt(*lines[i], parameterAt(i, t))[0].data(), 3, out + 3 * i);
        return true;
    };
    // What goes on behind an end does so the way that each line was drawn there.
    const auto slopesAt = [&](double end, double beside) {
        std::array<double, 6> slopes, next;
        both.value(end, slopes.data()), both.value(beside, next.data());
        // At the end 1 both differences change sign, so the quotient still points towards growing
        // t.
        for (int k = 0; k < both.size; ++k) slopes[k] = (next[k] - slopes[k]) / (beside - end);
        return slopes;
    };
    constexpr double kBeside = 1e-6;
    const std::array<double, 6> start = slopesAt(0, kBeside), end = slopesAt(1, 1 - kBeside);
    // Only pointers are handed over: both arrays have to live until the fit is done.
    both.startDerivative = start.data(), both.endDerivative = end.data();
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

/// By the height above where it begins, as a share of the whole.
class Climb {
 public:
    Climb(const zq_spline& line, const Vector& up)
        : m_line(line), m_up(up), m_start(heightAt(0)), m_rise(heightAt(1) - m_start) {}
    bool isSteady() const {
        constexpr int kSteps = 16;
        constexpr double kClimbs = 0.1;
        // Multiplying by the rise lets lines that lead downwards pass as well. With no rise at
        // all, 0 > 0 fails, so `parameterAt` never divides by 0 once this has held.
        for (int k = 0; k <= kSteps; ++k)
            if (!(dot(unit(derivativesAt(m_line, double(k) / kSteps)[1]), m_up) * m_rise >
                  kClimbs * std::abs(m_rise)))
                return false;
        return true;
    }
    double parameterAt(double share) const {
        constexpr double kSame = 1e-12;
        // From height 2 to height 6, a share of 0.25 is found where the height is 3: (3 - 2) / 4 -
        // 0.25 = 0. The second number is the derivative.
        const auto off = [&](double t) {
            const auto d = derivativesAt(m_line, t);
            return std::pair((dot(d[0], m_up) - m_start) / m_rise - share, dot(d[1], m_up) / m_rise);
        };
        return nurbs::rootNear(off, 0, 1, share, kSame);
    }

 private:
    double heightAt(double t) const { return dot(derivativesAt(m_line, t)[0], m_up); }

    const zq_spline& m_line;
    Vector m_up;
    double m_start, m_rise;
};

}  // namespace

std::array<ZqOwned<zq_spline>, 2> inStep(const zq_spline& one, const zq_spline& other, double tolerance) {
    // With lengths 4 and 10, t = 0.5 takes the places 2 and 5 along them.
    const EvenSpeed speeds[] = {EvenSpeed(one), EvenSpeed(other)};
    return passedBy({&one, &other}, tolerance,
                    [&](int i, double t) { return speeds[i].parameterAt(t * speeds[i].length()); });
}
std::array<ZqOwned<zq_spline>, 2> inStepUpwards(const zq_spline& one, const zq_spline& other,
                                                const Vector& up, double tolerance) {
    const Climb climbs[] = {Climb(one, up), Climb(other, up)};
    if (!climbs[0].isSteady() || !climbs[1].isSteady()) return {};
    return passedBy({&one, &other}, tolerance, [&](int i, double t) { return climbs[i].parameterAt(t); });
}

ZqOwned<zq_spline> calmLine(const Vector& up, const Vector& aside, const std::array<bool, 2>& goesOn) {
    constexpr double kThird = 1 / 3., kHalf = 1 / 2.;
    // Heights are spaced by thirds, so the line rises evenly and only the way aside varies. If it
    // goes on just below, the shares aside are 0, 0, 1/2, 1: upright at the start, and with no
    // bend left at the free end, as 1 - 2 * 1/2 + 0 = 0.
    const double low = goesOn[0]   ? 0
                       : goesOn[1] ? kHalf
                                   : kThird,
                 high = goesOn[1]   ? 1
                        : goesOn[0] ? kHalf
                                    : 2 * kThird;
    const Vector places[] = {Vector(), kThird * up + low * aside, 2 * kThird * up + high * aside, up + aside};
    ZqOwned<zq_spline> line(zq_bld_bs_kn(3, nullptr, nullptr, 0, 3, 1, 0, ZQ_FORM_OPEN, 1));
    for (int k = 0; k <= 3; ++k) std::copy_n(places[k].data(), 3, line->cv(k));
    return line;
}

// Shares are paired by index, so both lines need equally many control points. If both are upright,
// the first takes over the last one's shares aside, which are then those of its height.
LedLines::LedLines(const zq_spline& first, const zq_spline& last, const Vector& up,
                   const std::array<Vector, 2>& sides)
    : m_first(zq_bs_copy(&first)),
      m_up(up),
      m_sides(sides),
      m_shares{sharesOf(first, up), sharesOf(last, up)} {
    // Where a line goes straight up, the other one tells how others go aside.
    for (const int i : {0, 1})
        if (isUpright(i ? last : first, up))
            for (int k = 0; k < count(); ++k) m_shares[i][k].aside = m_shares[!i][k].aside;
}
Vector LedLines::between(const Vector& low, const Vector& high, const Weight& weight, int k) const {
    const Vector way = high - low, rise = dot(way, m_up) * m_up, aside = way - rise;
    const Share &first = m_shares[0][k], &last = m_shares[1][k];
    Vector along;  // the first line's side
    // Splits the way aside into parts along both sides, which needn't be square to each other: (3,
    // 4) with sides (1, 0) and (1, 1) gives -1 along the first and leaves (4, 4). With equal
    // weights the split would cancel out, and sides left at zero would give 0 / 0.
    if (weight.across != weight.along)
        along = dot(m_up, cross(aside, m_sides[1])) / dot(m_up, cross(m_sides[0], m_sides[1])) * m_sides[0];
    return low + std::lerp(first.aside, last.aside, weight.across) * (aside - along) +
           std::lerp(first.aside, last.aside, weight.along) * along +
           std::lerp(first.up, last.up, weight.across) * rise;
}
// Degree and knots come from the first line. The shares run from 0 to 1, so the result begins at
// `low` and ends at `high`.
ZqOwned<zq_spline> LedLines::lineBetween(const Vector& low, const Vector& high, const Weight& weight) const {
    ZqOwned<zq_spline> made(zq_bs_copy(m_first.get()));
    for (int k = 0; k < count(); ++k) std::copy_n(between(low, high, weight, k).data(), 3, made->cv(k));
    return made;
}
// A spline stays within the hull of its control points, so checking these is enough. A line
// without any rise has NaN among its shares, which fails here too.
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
    const ZqOwned<zq_spline> led =
        lineBetween(derivativesAt(line, 0)[0], derivativesAt(line, 1)[0], {weight, weight});
    for (int k = 1; k < kSteps; ++k) {
        const Vector place = derivativesAt(line, double(k) / kSteps)[0];
        double at = double(k) / kSteps;
        // Measured at the closest place, not at the same parameter, so a line that takes the same
        // way at another pace still passes.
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
        // From (0, 0, 0) to (4, 0, 8), a control point at (1, 0, 4) has come 4 / 16 = 0.25 aside
        // and 4 / 8 = 0.5 up. An upright line has hardly any way aside to divide by, so its height
        // stands in.
        shares.push_back({isUpright(line, up) ? risen : dot(gone, aside) / aside.length2(), risen});
    }
    return shares;
}

}  // namespace curvenet
