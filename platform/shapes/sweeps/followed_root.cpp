/*
 * Samples a root along a range, walking both ways from the one known place, and starts each solve
 * from the root beside it. Later calls of at() interpolate a guess between samples and solve once
 * more.
 */
#include "shapes/sweeps/followed_root.h"

#include <algorithm>
#include <cmath>

FollowedRoot::FollowedRoot(Solve solve, double knownAt, double value, double from, double to, int steps)
    : m_solve(std::move(solve)) {
    const double step = (to - from) / steps;
    std::vector<Found> before{{knownAt, value}}, behind = before;
    follow(before, from, -step), follow(behind, to, step);
    m_found.assign(before.rbegin(), before.rend());
    m_found.insert(m_found.end(), behind.begin() + 1, behind.end());
}

void FollowedRoot::follow(std::vector<Found>& found, double to, double step) const {
    while (found.back().t != to) {
        const Found last = found.back();
        double t = last.t + step;
        // Lands exactly on the end, as the loop compares for equality; the product works for steps
        // of either sign.
        if ((to - t) * step <= 0) t = to;
        if (const auto value = m_solve(t, last.value)) {
            found.push_back({t, *value});
            continue;
        }
        // Halving between the last root and the failed place ends the range close to where the
        // root is lost.
        Found good = last;
        double bad = t;
        constexpr int kHalvings = 45;
        for (int i = 0; i < kHalvings; ++i) {
            const double middle = (good.t + bad) / 2;
            if (const auto value = m_solve(middle, good.value))
                good = {middle, *value};
            else
                bad = middle;
        }
        if (good.t != last.t) found.push_back(good);
        return;
    }
}

double FollowedRoot::at(double t) const {
    if (m_found.size() < 2) return m_found.front().value;
    // Leaving out the first and last gives t a sample on both sides, even outside the range.
    const auto next = std::partition_point(m_found.begin() + 1, m_found.end() - 1,
                                           [&](const Found& found) { return found.t <= t; });
    const double share = std::clamp((t - next[-1].t) / (next->t - next[-1].t), 0.0, 1.0);
    const double guess = std::lerp(next[-1].value, next->value, share);
    return m_solve(t, guess).value_or(guess);
}
