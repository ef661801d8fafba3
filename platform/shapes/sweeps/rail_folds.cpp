#include "shapes/sweeps/rail_folds.h"

#include "nurbs/numbers/tolerances.h"
#include "shapes/chains/turned_alike.h"
#include "shapes/sweeps/rail_pairs.h"
#include "shapes/sweeps/sweep_steps.h"

namespace sweeping {
namespace {

/// The surface turns over there, often so near to a common end that it has no places of its own behind it.
bool railsCross(const zq_spline& first, const zq_spline& second, const RailPairs& partners) {
    constexpr int kInSpan = 16;
    const int looks = kInSpan * first.spans;
    Vector before, wayBefore;
    for (int i = 0; i < looks; ++i) {
        const double t = std::lerp(first.start(), first.end(), (i + 0.5) / looks), s = partners.secondAt(t);
        const Vector way = directionAt(first, t) + directionAt(second, s),
                     side = cross(pointAt(second, s) - pointAt(first, t), way);
        // A rail above the other one has them turn with the corner.
        if (dot(MC_turned_along(before, wayBefore, way), side) < 0) return true;
        before = side, wayBefore = way;
    }
    return false;
}

/// Sections that stand upright to something may meet the second rail further on, and then further back again.
bool runsBack(const zq_spline& first, const RailPairs& partners) {
    constexpr int kLooks = 64;
    constexpr double kNothing = 1e-9;
    bool isUp = false, isDown = false;
    double before = partners.secondAt(first.start());
    for (int i = 1; i <= kLooks; ++i) {
        const double second = partners.secondAt(std::lerp(first.start(), first.end(), double(i) / kLooks));
        isUp |= second > before + kNothing, isDown |= second < before - kNothing;
        before = second;
    }
    return isUp && isDown;
}

/// Where both ends of a section go to opposite sides of it, it turns about a place in between.
bool turnsWithin(const zq_spline& first, const zq_spline& second, const RailPairs& partners) {
    constexpr double kOpposite = -0.98, kLeast = 0.01;
    const auto turnsAt = [&](double t) {
        const double s = partners.secondAt(t);
        Vector across = pointAt(second, s) - pointAt(first, t);
        if (!(across.length() > ZQ_tol_dist)) return false;
        across.normalize();
        Vector ways[2] = {directionAt(first, t), directionAt(second, s)};
        for (Vector& way : ways) way -= across * dot(way, across);
        const double lengths[2] = {ways[0].length(), ways[1].length()};
        return std::min(lengths[0], lengths[1]) > kLeast &&
               dot(ways[0], ways[1]) < kOpposite * lengths[0] * lengths[1];
    };
    const double* knot = first.knots.data() + first.degree - 1;
    const auto mayBeCorner = [&](int i) { return first.degree == 1 || knot[i] == knot[i + 1]; };
    for (int i = 0; i < first.spans; ++i) {
        if (!(knot[i + 1] > knot[i])) continue;
        // It begins beside corners.
        constexpr double kBeside = 0.01;
        const auto at = [&](double share) { return turnsAt(std::lerp(knot[i], knot[i + 1], share)); };
        if (at(0.5) || (i > 0 && mayBeCorner(i - 1) && at(kBeside)) ||
            (i + 1 < first.spans && mayBeCorner(i + 1) && at(1 - kBeside)))
            return true;
    }
    return false;
}

}  // namespace

bool foldsBetween(const zq_spline& first, const zq_spline& second, const RailPairs& partners, bool areLed) {
    return railsCross(first, second, partners) ||
           (areLed ? runsBack(first, partners) : turnsWithin(first, second, partners));
}

}  // namespace sweeping
