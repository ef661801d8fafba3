/*
 * Checks the lines along which a function of a surface's two parameters is zero. A task with
 * surface, function and tolerance goes to the tracer, which returns a chain of curves in the
 * parameter plane, and sample() turns that into counts, a length and a dense row of places. The
 * first test compares these with lines known by formula. The second has no formulas and compares
 * the places with the signs of the function on a grid, in both directions: no change of sign
 * without a line nearby, and no line without a change of sign nearby.
 */
#include "nurbs/meeting/zero_lines.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

#include "meeting_fixtures.h"
#include "nurbs/curves/queries.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/surfaces/surface_measure.h"

using nurbs::ZeroLineTask;

namespace {

constexpr double kPi = std::numbers::pi;

/// Places all along every line, with what the next one adds to its length.
struct Sampled {
    int lines = 0, closed = 0;
    double length = 0;
    std::vector<std::array<double, 2>> places;
};
// Walks the chain by its count of pieces; a null curve gives no lines at all. The length is a sum
// of chords, which at 2000 steps falls short of a circle by less than a millionth.
Sampled sample(const zq_curve* curve, int steps = 2000) {
    Sampled s;
    const zq_spline* piece = curve ? curve->first : nullptr;
    for (int k = 0; curve && k < curve->pieces; ++k, piece = piece->next) {
        ++s.lines;
        // Two numbers each, u and v, so the curves must have two dimensions.
        std::array<double, 2> first, last, at;
        for (int i = 0; i <= steps; ++i) {
            EXPECT_EQ(
                zq_eval_bs_0(std::lerp(piece->start(), piece->end(), double(i) / steps), piece, at.data()),
                0);
            if (i > 0) s.length += std::hypot(at[0] - last[0], at[1] - last[1]);
            if (i == 0) first = at;
            last = at;
            s.places.push_back(at);
        }
        s.closed += std::hypot(first[0] - last[0], first[1] - last[1]) < 1e-12;
    }
    return s;
}

}  // namespace

TEST(ZeroLines, NoneIsMissedAndNoneInvented) {
    const Surface plane = makePlane(6, 3);  // as long in space as in its parameters
    struct Case {
        const char* name;
        std::function<double(double, double)> value;
        int lines, closed;
        double length;
    };
    const auto circle = [](double u, double v, double r) {
        return [=](double x, double y) { return std::hypot(x - u, y - v) - r; };
    };
    // The product is zero wherever one of its factors is, which puts two outlines into one
    // function.
    const auto both = [](auto a, auto b) { return [=](double x, double y) { return a(x, y) * b(x, y); }; };
    // Lengths follow from parameters that run from 0 to 3 each way. The corner, for instance, goes
    // from (0, 2.1) down to (1, 1.1) and up to (2.9, 3), always at 45 degrees. Touching zero
    // without a change of sign makes no line, nor does a change of sign that skips zero.
    const Case cases[] = {
        {"a circle", circle(1.3, 1.4, 1), 1, 1, 2 * kPi},
        {"a tiny one", circle(1.31, 1.42, 0.02), 1, 1, 0.04 * kPi},
        {"one that leaves at two sides", circle(0, 0, 2), 1, 0, kPi},
        {"two that nearly touch", both(circle(1, 1, 0.5), circle(2.01, 1, 0.5)), 2, 2, 2 * kPi},
        {"two that touch, as an eight", both(circle(1, 1, 0.5), circle(2, 1, 0.5)), 1, 1, 2 * kPi},
        {"a cross on knots", [](double u, double v) { return (u - 1) * (v - 1); }, 2, 0, 6},
        {"a cross beside them", [](double u, double v) { return (u - 1.23) * (v - u); }, 2, 0,
         3 + 3 * std::sqrt(2)},
        {"a knot line", [](double u, double) { return u - 2; }, 1, 0, 3},
        {"along an edge", [](double u, double) { return u; }, 1, 0, 3},
        {"along another one", [](double, double v) { return v - 3; }, 1, 0, 3},
        {"a corner across a knot", [](double u, double v) { return v - 1.1 - std::abs(u - 1); }, 1, 0,
         1.9 * std::sqrt(2) + std::sqrt(2)},
        {"up to zero and back", [](double u, double v) { return -(u - v) * (u - v); }, 0, 0, 0},
        {"over zero in a leap", [](double u, double) { return u < 1 ? -1.0 : 1.0; }, 0, 0, 0},
        {"broken off at a knot", [](double u, double v) { return v - (u < 1 ? 1 : 2); }, 2, 0, 3},
        {"nothing but rounding", [](double u, double v) { return 1e-12 * std::sin(1e5 * u * v); }, 0, 0, 0},
        {"no numbers", [](double, double) { return std::nan(""); }, 0, 0, 0},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.name);
        ZeroLineTask task;
        task.surface = plane.get(), task.value = c.value, task.tolerance = 1e-4;
        const auto curve = MS_trace_contour(task);
        const Sampled found = sample(curve.get());
        EXPECT_EQ(found.lines, c.lines);
        EXPECT_EQ(found.closed, c.closed);
        EXPECT_NEAR(found.length, c.length, 0.02);
        double worst = 0;
        // A line that ends at a leap belongs to the side before it. In the case broken off at u =
        // 1, the place (1, 1) has the value 1 - 2 = -1, but just left of it 1 - 1 = 0, so the
        // smaller of the two counts.
        for (const auto& [u, v] : found.places)
            worst = std::max(worst, std::min(std::abs(c.value(u, v)), std::abs(c.value(u - 1e-9, v))));
        EXPECT_LT(worst, 1e-3);
    }
}

/// Signs on a fine grid tell where lines have to be, and nowhere else may they run.
TEST(ZeroLines, FollowTheSignsOnWildSurfaces) {
    for (unsigned seed = 1; seed <= 16; ++seed) {
        SCOPED_TRACE(seed);
        const bool isCurvature = seed > 8;  // which leaps across knots
        const auto kinds = meeting::wildKinds();
        // Picks the kinds 2 to 9, each of them once for the normal and once for the curvature:
        // seeds 1 and 9 both take kind 3.
        const Surface s = meeting::makeWild(kinds[2 + seed % 8], seed);
        const double u0 = s->u.start(), u1 = s->u.end(), v0 = s->v.start(), v1 = s->v.end();
        ZeroLineTask task;
        task.surface = s.get(), task.tolerance = 1e-3;
        // Where the surface can't be evaluated this is no number, which the grid below counts as
        // not positive.
        task.value = [&](double u, double v) {
            double n[3], k1, k2;
            if (isCurvature)
                return zq_curva_srf(u, v, s.get(), &k1, &k2) == 0 ? (k1 + k2) / 2 - 0.1 : std::nan("");
            return zq_eval2_normal(u, v, s.get(), ZQ_AFTER, n) == 0 ? n[0] - 0.3 : std::nan("");
        };
        const auto curve = MS_trace_contour(task);
        // A line straight across the domain gets 100 places in each of the 200 cells on its way,
        // so that it marks the cells it runs through.
        const Sampled found = sample(curve.get(), 20000);

        constexpr int kGrid = 200;
        // Signs belong to the 201 by 201 corners, marks to the 200 by 200 cells between them, so
        // the two have different strides.
        std::vector<char> isPositive((kGrid + 1) * (kGrid + 1)), isRun(kGrid * kGrid);
        for (int i = 0; i <= kGrid; ++i)
            for (int j = 0; j <= kGrid; ++j)
                isPositive[i * (kGrid + 1) + j] = task.value(std::lerp(u0, u1, double(i) / kGrid),
                                                             std::lerp(v0, v1, double(j) / kGrid)) > 0;
        // A place on the far edge would get index 200; it belongs to the last cell, 199.
        const auto cell = [](double t, double from, double to) {
            return std::clamp(int((t - from) / (to - from) * kGrid), 0, kGrid - 1);
        };
        for (const auto& [u, v] : found.places) isRun[cell(u, u0, u1) * kGrid + cell(v, v0, v1)] = 1;
        // Looks at a cell and its up to eight neighbours, as a line close to a border may be
        // marked on the other side of it.
        const auto isAround = [&](int i, int j, auto test) {
            for (int k = std::max(i - 1, 0); k <= std::min(i + 1, kGrid - 1); ++k)
                for (int l = std::max(j - 1, 0); l <= std::min(j + 1, kGrid - 1); ++l)
                    if (test(k, l)) return true;
            return false;
        };
        const auto isMixed = [&](int i, int j) {
            const char* p = &isPositive[i * (kGrid + 1) + j];
            const int sum = p[0] + p[1] + p[kGrid + 1] + p[kGrid + 2];
            return sum > 0 && sum < 4;
        };
        // The smallest loops slip through the grid.
        const auto isMixedInside = [&](int i, int j) {
            // Tests 41 by 41 places within one cell, to find a change of sign that its four
            // corners don't show.
            constexpr int kFiner = 40;
            int positive = 0;
            for (int k = 0; k <= kFiner; ++k)
                for (int l = 0; l <= kFiner; ++l)
                    positive += task.value(std::lerp(u0, u1, (i + double(k) / kFiner) / kGrid),
                                           std::lerp(v0, v1, (j + double(l) / kFiner) / kGrid)) > 0;
            return positive > 0 && positive < (kFiner + 1) * (kFiner + 1);
        };
        const auto isAtKnot = [&](int i, int j) {
            const auto isNear = [](const zq_surface::Direction& d, int i) {
                return std::ranges::any_of(d.knots, [&](double knot) {
                    // True for the two cells on either side of a knot: one at 100 takes in the
                    // cells 98 to 101. The curvature may leap there, changing sign without a zero.
                    return std::abs((knot - d.start()) / (d.end() - d.start()) * kGrid - i - 0.5) < 2;
                });
            };
            return isNear(s->u, i) || isNear(s->v, j);
        };
        int missed = 0, invented = 0, all = 0;
        for (int i = 0; i < kGrid; ++i)
            for (int j = 0; j < kGrid; ++j) {
                if (isCurvature && isAtKnot(i, j)) continue;
                all += isMixed(i, j);
                missed +=
                    isMixed(i, j) && !isAround(i, j, [&](int k, int l) { return isRun[k * kGrid + l]; });
                // The order matters for speed: the fine search, up to 9 * 1681 evaluations, only
                // starts if the corners around explain nothing.
                invented +=
                    isRun[i * kGrid + j] && !isAround(i, j, isMixed) && !isAround(i, j, isMixedInside);
            }
        // Without any change of sign, the zero for missed lines would prove nothing.
        EXPECT_GT(all, 0);
        EXPECT_EQ(missed, 0) << "of " << all;
        EXPECT_EQ(invented, 0) << "of " << all;
    }
}
