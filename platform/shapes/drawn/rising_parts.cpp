/*
 * Cuts a drawing into stretches whose height doesn't turn back, and makes one space curve from two
 * such stretches, one of each drawing. The curve takes its height from the first and one further
 * coordinate from each. Its parameter runs from 0 to 2: the sum of the shares covered of both.
 * Common answers for places, possible corners and end derivatives along that sum, and the fit is
 * built from these. Stretches only point at their drawing.
 */
#include "shapes/drawn/rising_parts.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>
#include <optional>
#include <utility>

#include "base/linear/points.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/fitting/function_fit.h"
#include "nurbs/numbers/roots.h"

using qxLinear::Point, qxLinear::Vector;

namespace {

/// 1 where a drawing rises, -1 where it falls, 0 where it is level but for roundings.
int climbAt(const zq_spline& drawing, int up, double t) {
    // Measured against the derivative's own length, so the drawing's size and speed don't matter.
    // A derivative of length 0 counts as level.
    const Vector way = nurbs::wayAt(drawing, t);
    constexpr double kLevel = 1e-11;
    if (std::abs(way[up]) <= kLevel * way.length()) return 0;
    return way[up] > 0 ? 1 : -1;
}

/// What two rising stretches have in common, over the sum of the shares that it has run through of each: that sum grows all along, also
/// where one of them turns.
class Common {
 public:
    struct Side {
        const RisingPart& part;
        int axis;
        double from, to;  ///< parameters at the lowest and the highest place in common

        double at(double share) const { return std::lerp(from, to, share); }
        bool isPlace() const { return from == to; }  ///< the other drawing runs level there
        double shareAt(double height) const {
            const double range = to - from;
            return range == 0 ? 0 : std::clamp((part.parameterAt(height) - from) / range, 0., 1.);
        }
    };

    Common(const Side& a, const Side& b) : m_sides{a, b} {}

    void at(double sum, double* place) const {
        const Side &a = m_sides[0], &b = m_sides[1];
        // With the sum fixed, a larger x raises a and lowers b, so the difference in height
        // changes sign once. The bounds keep both shares between 0 and 1. If a's height is its
        // share and b's the square of its share, the sum 0.75 gives 0.25 for a and 0.5 for b, both
        // at height 0.25. Where one side stays at a place there is nothing to balance, and the sum
        // is halved.
        const double share =
            a.isPlace() || b.isPlace()
                ? sum / 2
                : nurbs::rootBetween(
                      [&](double x) { return a.part.heightAt(a.at(x)) - b.part.heightAt(b.at(sum - x)); },
                      std::max(0., sum - 1), std::min(1., sum));
        const Point onA = nurbs::pointAt(*a.part.drawing, a.at(share)),
                    onB = nurbs::pointAt(*b.part.drawing, b.at(sum - share));
        place[a.part.up] = onA[a.part.up], place[a.axis] = onA[a.axis], place[b.axis] = onB[b.axis];
    }

    /// Where a drawing has a knot, the curve may have a corner.
    std::vector<double> joints() const {
        std::vector<double> found;
        for (const int k : {0, 1}) {
            const Side &side = m_sides[k], &other = m_sides[1 - k];
            for (const double knot : side.part.drawing->knots) {
                // A side that stays at one place divides by 0 here. The result is infinite or not
                // a number, and the negated test below drops it.
                const double share = (knot - side.from) / (side.to - side.from);
                constexpr double kAtEnd = 1e-9;
                if (!(share > kAtEnd && share < 1 - kAtEnd)) continue;
                // A knot at 0.25 of its own side, at a height that the other reaches at 0.5, gives
                // the joint 0.75.
                const double sum =
                    share + (other.isPlace() ? share : other.shareAt(side.part.heightAt(knot)));
                if (sum > kAtEnd && sum < 2 - kAtEnd) found.push_back(sum);
            }
        }
        std::ranges::sort(found);
        constexpr double kSame = 1e-9;
        const auto isSame = [](double x, double y) { return y - x <= kSame; };
        found.erase(std::ranges::unique(found, isSame).begin(), found.end());
        return found;
    }

    /// The derivative at the lowest place or the highest one. Nothing where the curve stops there.
    std::optional<Vector> wayAt(bool isHighest) const {
        std::array<Vector, 2> ways;
        std::array<double, 2> climbs, bends;
        for (const int k : {0, 1}) {
            const Side& side = m_sides[k];
            const double t = isHighest ? side.to : side.from, range = side.to - side.from;
            double d[3][5];
            if (zq_eval_bs_2(t, side.part.drawing, d[0], d[1], d[2]) != 0) return std::nullopt;
            // At a knot the derivative may jump, so it is taken from where the stretch lies: for
            // the highest place from smaller parameters, or from larger ones if the stretch runs
            // backwards.
            zq_eval1_0tk(t, side.part.drawing, (range > 0) == isHighest ? -1 : 1, d[0], d[1]);
            ways[k] = Vector(d[1]) * range;
            climbs[k] = std::abs(ways[k][side.part.up]);
            bends[k] = std::sqrt(std::abs(d[2][side.part.up])) * std::abs(range);
        }
        // Both climb alike. Where both turn, they leave their tops alike.
        constexpr double kTurns = 1e-6;
        const double size = ways[0].length() + ways[1].length();
        // The shares advance in inverse ratio to these speeds, and their rates add up to 1. Climbs
        // of 3 and 1 give the rates 0.25 and 0.75, so both rise by 0.75. If just one side turns,
        // its climb is 0 and it gets the whole rate.
        const std::array<double, 2>& speeds = climbs[0] + climbs[1] > kTurns * size ? climbs : bends;
        const double sum = speeds[0] + speeds[1];
        if (!(sum > 0)) return std::nullopt;
        const Side &a = m_sides[0], &b = m_sides[1];
        Vector way;
        way[a.part.up] = ways[0][a.part.up] * speeds[1] / sum;
        way[a.axis] = ways[0][a.axis] * speeds[1] / sum, way[b.axis] = ways[1][b.axis] * speeds[0] / sum;
        // A side that stays at one place has speed 0 and derivative 0, which makes this vector 0:
        // the fit then gets no derivative there.
        return way.length() > kTurns * size ? std::optional(way) : std::nullopt;
    }

 private:
    const std::array<Side, 2> m_sides;
};

}  // namespace

double RisingPart::heightAt(double t) const {
    return nurbs::pointAt(*drawing, t)[up];
}

double RisingPart::parameterAt(double height) const {
    return std::lerp(
        from, to,
        nurbs::rootBetween([&](double x) { return heightAt(std::lerp(from, to, x)) - height; }, 0, 1));
}

std::vector<RisingPart> MC_rising_parts(const zq_spline& drawing, int up) {
    std::vector<RisingPart> parts;
    double begun = drawing.start(), last = begun;
    int way = 0;  // 1 rises, -1 falls, 0 has been level so far
    const auto add = [&](double to) {
        RisingPart part{&drawing, up, begun, to, 0, 0};
        // Now from is the lowest place, also of a falling stretch. If no sample climbed, high is
        // set to low, so that isLevel() holds in spite of roundings.
        if (way < 0) std::swap(part.from, part.to);
        part.low = part.heightAt(part.from), part.high = way ? part.heightAt(part.to) : part.low;
        parts.push_back(part);
        begun = to;
    };
    const int steps = 16 * drawing.degree;
    for (int span = 0; span < drawing.spans; ++span) {
        const double *knots = drawing.knots.data() + drawing.degree - 1 + span, length = knots[1] - knots[0];
        if (!(length > 0)) continue;
        for (int i = 0; i < steps; ++i) {
            const double t = knots[0] + (i + 0.5) / steps * length;
            const int now = climbAt(drawing, up, t);
            if (now == 0) continue;
            if (way != 0 && now != way) {
                // Halves until no number lies between both. A level middle moves the upper bound,
                // so the cut comes where the old climb ends, and a level top goes to the next
                // stretch.
                double from = last, to = t;
                while (true) {
                    const double middle = std::midpoint(from, to);
                    if (!(from < middle && middle < to)) break;
                    (climbAt(drawing, up, middle) == way ? from : to) = middle;
                }
                add(to);
            }
            way = now, last = t;
        }
    }
    add(drawing.end());
    return parts;
}

ZqOwned<zq_spline> MC_between_drawings(const RisingPart& a, int sideA, const RisingPart& b, int sideB,
                                       int degree, double tolerance) {
    const double low = std::max(a.low, b.low), high = std::min(a.high, b.high);
    // What is level at the end of the other one only touches it.
    const auto holds = [&](const RisingPart& its, const RisingPart& other) {
        return !its.isLevel() || (its.low > other.low + tolerance && its.low < other.high - tolerance);
    };
    if (!(low <= high) || !holds(a, b) || !holds(b, a)) return nullptr;
    // Both may end at the same height but for roundings, and one of them run level there: then that belongs to it.
    const double same = 10 * tolerance;
    // With a tolerance of 0.001, heights from 0 to 5 and from 4.995 to 9 share 0.005, which is
    // less than 0.01: they only touch.
    const bool doTouch = high - low <= same && std::min(a.high - a.low, b.high - b.low) > same;
    if (doTouch) return nullptr;
    const auto side = [&](const RisingPart& part, int axis) {
        // Near its own end a stretch starts or stops at that end itself. A search by height might
        // halt anywhere on a level run there.
        return Common::Side{part, axis, low > part.low + same ? part.parameterAt(low) : part.from,
                            high < part.high - same ? part.parameterAt(high) : part.to};
    };
    const Common common(side(a, sideA), side(b, sideB));
    const std::optional<Vector> ends[] = {common.wayAt(false), common.wayAt(true)};
    nurbs::FittedFunction curve;
    curve.value = [&](double sum, double* place) { return common.at(sum, place), true; };
    curve.to = 2;
    curve.joints = common.joints();
    curve.degree = degree;
    if (degree > 2 && ends[0]) curve.startDerivative = ends[0]->data();
    if (degree > 2 && ends[1]) curve.endDerivative = ends[1]->data();
    auto fitted = nurbs::fitFunction(curve, tolerance);
    if (!fitted) return nullptr;
    ZqOwned<zq_spline> made(nurbs::asSpline(std::move(*fitted)));
    const Point start = nurbs::pointAt(*made, made->start()), middle = nurbs::pointAt(*made, 1),
                end = nurbs::pointAt(*made, made->end());
    return distance(start, middle) + distance(middle, end) > tolerance ? std::move(made) : nullptr;
}
