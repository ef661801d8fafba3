#include "shapes/joints/joint_knots.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace {

double helpfulKnot(const zq_surface::Direction& along, double from, double to,
                   const std::vector<Crossing>& crossings) {
    // Knots right beside each other would leave a span too short to bend.
    const double near = 0.05 * (to - from), middle = (from + to) / 2;
    double best = middle, distance = std::numeric_limits<double>::infinity();
    for (const Crossing& crossing : crossings) {
        double t = std::lerp(along.start(), along.end(), crossing.share);
        if (t < from - near || t > to + near) continue;
        const auto own = std::ranges::find_if(along.knots, [&](double k) { return std::abs(k - t) < near; });
        if (own != along.knots.end()) {
            t = *own;
            // The surface itself gets no crease for it, and is as smooth as the ground.
            const int smooth = along.degree - static_cast<int>(std::ranges::count(along.knots, t));
            if (smooth <= std::max(1, crossing.smooth)) continue;
        }
        if (std::abs(t - middle) < distance) best = t, distance = std::abs(t - middle);
    }
    return best;
}

}  // namespace

std::vector<double> helpfulKnots(const zq_surface::Direction& along, const std::vector<char>& isOff,
                                 const std::vector<Crossing>& crossings) {
    const double* ends = &along.knots[along.degree - 1];
    const auto length = [&](int i) { return ends[i + 1] - ends[i]; };
    // A longer span next to one that is off goes as well: its error would swing on into the shorter one.
    const auto isLonger = [&](int i, int than) {
        return than >= 0 && than < along.spans && isOff[than] && length(i) > 1.5 * length(than);
    };
    std::vector<double> knots;
    for (int i = 0; i < along.spans; ++i)
        if (length(i) > 0 && (isOff[i] || isLonger(i, i - 1) || isLonger(i, i + 1)))
            knots.push_back(helpfulKnot(along, ends[i], ends[i + 1], crossings));
    knots.erase(std::ranges::unique(knots).begin(), knots.end());  // two spans can share one
    return knots;
}
