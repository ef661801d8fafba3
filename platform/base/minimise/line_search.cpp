#include "base/minimise/line_search.h"

#include <algorithm>
#include <cmath>

namespace {

/// Of the first slope's promise, what a step has to keep at least.
constexpr double kDecrease = 0.01;
/// Bracketing goes on by this many times the last stretch at most.
constexpr double kGrowth = 9;
/// Sectioning keeps away from the ends of the interval, by these fractions of it.
constexpr double kFromLow = 0.1, kFromHigh = 0.5;

/// Where the cubic with the values and slopes of both points is lowest. NaN when it is so nowhere.
double cubicMinimum(const LinePoint& a, const LinePoint& b) {
    const double h = b.step - a.step;
    const double z = 3 * (a.value - b.value) / h + a.slope + b.slope;
    const double root = std::sqrt(z * z - a.slope * b.slope);
    const double w = std::copysign(root, h);
    return b.step - h * (b.slope + w - z) / (b.slope - a.slope + 2 * w);
}

class Search {
 public:
    Search(const LineRange& range, const LinePoint& start, const std::function<LinePoint(double)>& at)
        : m_range(range), m_start(start), m_at(at) {
        // Farther on, a function that keeps its promise would lie below its floor.
        if (std::isfinite(range.floor))
            m_longest = std::min(m_longest, (range.floor - start.value) / (kDecrease * start.slope));
    }

    LinePoint run() {
        LinePoint previous = m_start;
        double step = std::min(m_range.first, m_longest);
        for (;;) {
            const LinePoint point = m_at(step);
            if (isTooHigh(point) || !(point.value < previous.value)) return section(previous, point);
            if (isLevel(point) || point.value <= m_range.floor || step >= m_longest) return point;
            if (point.slope >= 0) return section(point, previous);
            step = std::min(next(previous, point), m_longest);
            previous = point;
        }
    }

 private:
    bool isTooHigh(const LinePoint& point) const {
        return !std::isfinite(point.value) || !std::isfinite(point.slope) ||
               point.value > m_start.value + kDecrease * point.step * m_start.slope;
    }
    bool isLevel(const LinePoint& point) const {
        return std::abs(point.slope) <= -m_range.levelled * m_start.slope;
    }
    static double next(const LinePoint& previous, const LinePoint& point) {
        const double stretch = point.step - previous.step;
        const double lowest = cubicMinimum(previous, point);
        const double nearest = point.step + stretch;
        return lowest > nearest ? std::min(lowest, point.step + kGrowth * stretch) : nearest;
    }

    /// `low` is the lowest place that will do, and the function falls from there towards `high`.
    LinePoint section(LinePoint low, LinePoint high) const {
        while (std::abs(high.step - low.step) > m_range.shortest) {
            const double width = high.step - low.step;
            double fraction = (cubicMinimum(low, high) - low.step) / width;
            fraction = std::isfinite(fraction) ? std::clamp(fraction, kFromLow, 1 - kFromHigh) : kFromHigh;
            const LinePoint point = m_at(low.step + fraction * width);
            if (isTooHigh(point) || !(point.value < low.value)) {
                high = point;
                continue;
            }
            if (isLevel(point) || point.value <= m_range.floor) return point;
            if (width * point.slope >= 0) high = low;
            low = point;
        }
        return low;
    }

    const LineRange& m_range;
    const LinePoint& m_start;
    const std::function<LinePoint(double)>& m_at;
    double m_longest = m_range.longest;
};

}  // namespace

LinePoint searchLine(const LineRange& range, const LinePoint& start,
                     const std::function<LinePoint(double)>& at) {
    return Search(range, start, at).run();
}
