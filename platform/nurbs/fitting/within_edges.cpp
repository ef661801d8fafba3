#include "nurbs/fitting/within_edges.h"

#include <algorithm>
#include <cmath>

#include "nurbs/build.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/records.h"

void nurbs::keepWithin(zq_spline& s, int direction, double from, double to, double most) {
    // Those that lie next to the edge may as well lie on it. Beside an end the curve follows them only halfway.
    bool isInside = true;
    for (int i = 0; i < s.cvCount(); ++i) {
        double& value = s.cv(i)[direction];
        const double weight = s.weight(i), off = value / weight - std::clamp(value / weight, from, to);
        const bool isBesideEnd = i == 1 || i == s.cvCount() - 2;
        if (std::abs(off) <= (isBesideEnd ? 2 * most : most))
            value -= weight * off;
        else
            isInside = false;
    }
    zq_boxdel(&s);

    // What bulges over an edge between them is pressed back by all points around, but for those at the ends.
    const auto at = [&](double t) {
        double uv[4];
        zq_eval_bs_0(t, &s, uv);
        return uv[direction];
    };
    const auto pressBack = [&](int span, double edge, double out) {
        constexpr int kSteps = 8, kHalvings = 30;
        const double start = s.knots[s.degree - 1 + span], length = s.knots[s.degree + span] - start;
        if (!(length > 0)) return false;
        const auto beyond = [&](double step) { return out * (at(start + length * step / kSteps) - edge); };
        double farthest = 0, height = beyond(0);
        for (int k = 1; k <= kSteps; ++k)
            if (const double here = beyond(k); here > height) farthest = k, height = here;
        // Most keep away from the edge, whatever they do between the places looked at.
        double low = std::clamp(farthest - 1, 0., kSteps - 2.), high = low + 2;
        if (height + std::max(height - beyond(low), height - beyond(high)) <= 0) return false;
        for (int k = 0; k < kHalvings; ++k) {
            const double a = low + (high - low) / 3, b = high - (high - low) / 3;
            (beyond(a) > beyond(b) ? high : low) = beyond(a) > beyond(b) ? b : a;
        }
        height = std::max(height, beyond(0.5 * (low + high)));
        if (!(height > 1e-12 * (to - from) && height <= most)) return false;
        for (int i = std::max(span, 1); i <= std::min(span + s.degree, s.cvCount() - 2); ++i)
            s.cv(i)[direction] -= out * (height + 0.02 * most) * s.weight(i);
        return true;
    };
    constexpr int kRounds = 20;
    for (int round = 0; !isInside && round < kRounds; ++round) {
        isInside = true;
        for (int span = 0; span < s.spans; ++span)
            if (pressBack(span, from, -1) || pressBack(span, to, 1)) isInside = false;
    }
    zq_boxdel(&s);
}
