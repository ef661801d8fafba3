#include "shapes/joints/joint_knots.h"

#include <algorithm>
#include <cmath>
#include <limits>

std::vector<Crossing> crossedKnots(const JointNeighbour& neighbour) {
    std::vector<Crossing> found;
    for (const int c : {0, 1}) {
        const auto& d = c == 0 ? neighbour.surface->u : neighbour.surface->v;
        const auto parameter = [&](double share) {
            double uv[2];
            neighbour.at(share, uv);
            return uv[c];
        };
        const int steps = 4 * (neighbour.surface->u.spans + neighbour.surface->v.spans) + 16;
        double before = parameter(0);
        for (int i = 1; i <= steps; ++i) {
            const double after = parameter(static_cast<double>(i) / steps);
            const auto [low, high] = std::minmax(before, after);
            auto knot = std::ranges::upper_bound(d.knots, std::max(low, d.start()));
            while (knot != d.knots.end() && *knot <= high && *knot < d.end()) {
                const auto next = std::upper_bound(knot, d.knots.end(), *knot);
                double from = static_cast<double>(i - 1) / steps, to = static_cast<double>(i) / steps;
                for (int k = 0; k < 50; ++k) {
                    const double middle = (from + to) / 2;
                    ((parameter(middle) < *knot) == (before < after) ? from : to) = middle;
                }
                if (to < 1) found.push_back({to, d.degree - static_cast<int>(next - knot), c == 1});
                knot = next;
            }
            before = after;
        }
    }
    return found;
}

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
            // The surface itself doesn't get a crease for it.
            if (crossing.smooth > 1 || std::ranges::count(along.knots, t) >= along.degree - 1) continue;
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
