/*
 * Tests the combining of two flat drawings, one seen along x and one along y, into curves in space
 * that match both. Helpers build drawings from control points and flatten results along an axis,
 * so that what was made can be measured against what was drawn, from the result to the drawing and
 * back. Heights are what ties the two drawings together: the cases differ in where these meet, run
 * level, turn back or don't overlap. Another helper counts crossings of a height, which shows up
 * branches that are missing.
 */
#include "shapes/drawn/two_drawings.h"

#include <gtest/gtest.h>

#include <array>
#include <cmath>
#include <random>

#include "base/linear/points.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/conics.h"
#include "nurbs/curves/forms.h"
#include "nurbs/evaluate/evaluate.h"
#include "shapes/curves/samples.h"

using qxLinear::Point, qxLinear::Vector;

namespace {

// One span takes degree + 1 points, so there must be more points than the degree: four points of
// degree 3 give one span, five give two.
ZqOwned<zq_spline> curve(int degree, const std::vector<Point>& points) {
    const int spans = int(points.size()) - degree;
    ZqOwned<zq_spline> made(zq_bld_bs_kn(3, nullptr, nullptr, 0, degree, spans, 0, ZQ_FORM_OPEN, 1));
    for (size_t i = 0; i < points.size(); ++i) std::copy_n(points[i].data(), 3, made->cv(int(i)));
    return made;
}

/// As it looks along an axis.
ZqOwned<zq_spline> seen(const zq_spline& curve, int axis) {
    ZqOwned<zq_spline> flat(zq_bs_copy(&curve));
    // Zero stays zero with a weight, so rational curves are flattened rightly too.
    for (int i = 0; i < flat->cvCount(); ++i) flat->cv(i)[axis] = 0;
    // A box kept with the copy would still reach along the axis that was removed.
    zq_boxdel(flat.get());
    return flat;
}

constexpr double kTolerance = 1e-3;

/// What is combined looks like each drawing, and covers it.
void expectLooksLike(const std::vector<ZqOwned<zq_spline>>& combined, const zq_spline& drawing, int axis) {
    ASSERT_FALSE(combined.empty());
    const auto flat = seen(drawing, axis);
    std::vector<ZqOwned<zq_spline>> views;
    for (const auto& each : combined) {
        views.push_back(seen(*each, axis));
        EXPECT_LE(MC_off_at_most(views.back().get(), flat.get()), kTolerance);
    }
    // Backwards as well: a result that left out part of the drawing would pass the check above, so
    // 201 places of the drawing have to find a view nearby.
    for (int i = 0; i <= 200; ++i) {
        double point[4], least = HUGE_VAL;
        zq_eval1_0(std::lerp(flat->start(), flat->end(), i / 200.), flat.get(), point);
        for (const auto& view : views) {
            double t, at[4];
            zq_cls_pt_bs(view.get(), point, &t);
            zq_eval1_0(t, view.get(), at);
            least = std::min(least, distance(Point(at), Point(point)));
        }
        EXPECT_LE(least, kTolerance) << i;
    }
}

TEST(TwoDrawings, MakeACurveThatLooksLikeBoth) {
    // Seen along x and along y; both rise from 0 to 10
    const auto side = curve(3, {{0, 0, 0}, {0, 3, 2}, {0, -3, 7}, {0, 1, 10}});
    const auto front = curve(3, {{0, 0, 0}, {6, 0, 3}, {2, 0, 4}, {-4, 0, 8}, {1, 0, 10}});
    const auto combined = MC_combine_drawings(*side, 0, *front, 1, kTolerance);
    ASSERT_EQ(combined.size(), 1u);
    expectLooksLike(combined, *side, 0);
    expectLooksLike(combined, *front, 1);
    EXPECT_LT(combined[0]->spans, 40);
}

TEST(TwoDrawings, WorkFarFromTheOriginAndInAnySize) {
    for (const double size : {0.1, 1000.}) {
        const auto at = [&](double x, double y, double z) {
            // Doubles near 1e6 are about 1e-10 apart, while the tolerance stays at 1e-3 for
            // drawings 1 high as well as 10000 high.
            return Point(1e6 + size * x, 1e6 + size * y, size * z);
        };
        const auto side = curve(3, {at(0, 0, 0), at(0, 3, 2), at(0, -3, 7), at(0, 1, 10)});
        const auto front = curve(2, {at(0, 0, 0), at(6, 0, 3), at(1, 0, 10)});
        const auto combined = MC_combine_drawings(*side, 0, *front, 1, kTolerance);
        expectLooksLike(combined, *side, 0);
        expectLooksLike(combined, *front, 1);
    }
}

TEST(TwoDrawings, ClosedOnesGiveLoops) {
    const double centre[] = {0, 0, 5}, x[] = {1, 0, 0}, start[] = {0, 5, 5};
    const ZqOwned<zq_spline> circle(zq_bs_carc_ang(centre, x, 5, start, 0, 2 * M_PI));
    // Reaches from -1 to 11, past the circle's heights of 0 to 10. Its ends have no counterpart,
    // so below it is compared from the result's side only.
    const auto front = curve(3, {{0, 0, -1}, {3, 0, 3}, {-3, 0, 7}, {0, 0, 11}});
    const auto combined = MC_combine_drawings(*circle, 0, *front, 1, kTolerance);
    expectLooksLike(combined, *circle, 0);
    for (const auto& each : combined)
        EXPECT_LE(MC_off_at_most(seen(*each, 1).get(), front.get()), kTolerance);
}

/// Arcs end where they should but for roundings, and have no side of their own there.
TEST(TwoDrawings, SidesAtTheEndOfTheOtherDrawingBelongToBoth) {
    const auto outline = curve(1, {{0, 0, 0}, {0, 5, 0}, {0, 5, 10}, {0, 0, 10}, {0, 0, 0}});
    // A positive value stops the front short of the level sides at 0 and 10, a negative one takes
    // it past them.
    for (const double off : {0., 2e-15, -2e-15, 1e-3 * kTolerance}) {
        const auto front = curve(2, {{0, 0, off}, {3, 0, 5}, {0, 0, 10 - off}});
        const auto combined = MC_combine_drawings(*outline, 0, *front, 1, kTolerance);
        ASSERT_EQ(combined.size(), 1u) << off;
        EXPECT_EQ(zq_q_bs_clsd(combined[0].get()), 1) << off;
        expectLooksLike(combined, *outline, 0);
    }
}

/// The other one has a single place there, whichever of both is the first.
TEST(TwoDrawings, OneOfThemMayRunLevel) {
    // At height 4 the slope is at x = 1 + 5 * 0.4 = 3, so one straight span there is the answer.
    const auto level = curve(1, {{0, 0, 4}, {0, 5, 4}}), slope = curve(1, {{1, 0, 0}, {6, 0, 10}});
    for (const bool isFirst : {false, true}) {
        const auto combined = isFirst ? MC_combine_drawings(*level, 0, *slope, 1, kTolerance)
                                      : MC_combine_drawings(*slope, 1, *level, 0, kTolerance);
        ASSERT_EQ(combined.size(), 1u) << isFirst;
        EXPECT_EQ(combined[0]->spans, 1) << isFirst;
        // The slope isn't checked for cover: the result shows a single point of it.
        expectLooksLike(combined, *level, 0);
    }
}

TEST(TwoDrawings, StepsAtTheSameHeightAreJoined) {
    const auto side = curve(1, {{0, 0, 0}, {0, 1, 5}, {0, 4, 5}, {0, 5, 10}});
    const auto front = curve(1, {{2, 0, 0}, {2, 0, 5}, {7, 0, 5}, {8, 0, 10}});
    const auto combined = MC_combine_drawings(*side, 0, *front, 1, kTolerance);
    ASSERT_EQ(combined.size(), 1u);
    expectLooksLike(combined, *side, 0);
    expectLooksLike(combined, *front, 1);

    // Only one has a step: that is no trouble.
    const auto slope = curve(1, {{0, 0, 0}, {6, 0, 10}});
    const auto simple = MC_combine_drawings(*side, 0, *slope, 1, kTolerance);
    ASSERT_EQ(simple.size(), 1u);
    EXPECT_EQ(simple[0]->degree, 1) << "of polylines comes a polyline";
    expectLooksLike(simple, *side, 0);
}

/// How often a curve passes a height.
int timesAt(const zq_spline& curve, double height) {
    int times = 0;
    // Zero makes the first product zero, so nothing is counted before there are two samples. A
    // sample right on the height would hide its crossing in the same way.
    double last = 0;
    for (int i = 0; i <= 2000; ++i) {
        double point[4];
        zq_eval1_0(std::lerp(curve.start(), curve.end(), i / 2000.), &curve, point);
        times += last * (point[2] - height) < 0;
        last = point[2] - height;
    }
    return times;
}

/// On a grid drawings stop, run back, turn at the same height and run level for a while.
TEST(TwoDrawings, WhateverIsDrawnIsThereAtEachHeight) {
    std::mt19937 random(3);
    // Taken straight from the generator, whose sequence the standard fixes, so the trials are the
    // same everywhere.
    const auto below = [&](int count) { return static_cast<int>(random() % static_cast<unsigned>(count)); };
    for (int trial = 0; trial < 60; ++trial) {
        SCOPED_TRACE(trial);
        ZqOwned<zq_spline> drawn[2];
        for (const int view : {0, 1}) {
            const int degree = std::array{1, 2, 3, 5}[below(4)];
            std::vector<Point> points;
            for (int i = degree + 1 + below(4); i > 0; --i) {
                Point p(0, 0, 5 * below(7));
                p[1 - view] = 5 * below(9);
                if (points.empty() || distance(points.back(), p) > 0) points.push_back(p);
            }
            // Skipped duplicates may leave too few points for the degree. These steps also go
            // along the view's own axis, which is flattened afterwards.
            while (static_cast<int>(points.size()) <= degree)
                points.push_back(points.back() + Vector(1, 1, 2));
            drawn[view] = curve(degree, points);
            for (int i = 0; i < drawn[view]->cvCount(); ++i) drawn[view]->cv(i)[view] = 0;
        }
        const auto combined = MC_combine_drawings(*drawn[0], 0, *drawn[1], 1, 0.01);
        int wrong = 0;
        // These heights end in 17 thousandths, so none falls on the grid of 5, where level
        // stretches lie.
        for (double height = 0.517; height < 30; height += 1.3) {
            int times = 0;
            for (const auto& each : combined) times += timesAt(*each, height);
            // Each passage of one drawing goes with each of the other: two and three make six.
            wrong += times != timesAt(*drawn[0], height) * timesAt(*drawn[1], height);
        }
        EXPECT_LE(wrong, 1) << "within the tolerance of a top";
        for (const auto& each : combined)
            for (const int view : {0, 1})
                EXPECT_LE(MC_off_at_most(seen(*each, view).get(), drawn[view].get()), 0.01);
    }
}

TEST(TwoDrawings, WithNothingInCommonGiveNothing) {
    const auto low = curve(1, {{0, 0, 0}, {0, 1, 5}}), high = curve(1, {{0, 0, 6}, {6, 0, 10}});
    EXPECT_TRUE(MC_combine_drawings(*low, 0, *high, 1, kTolerance).empty());
    // Both are seen along the same axis here: even equal drawings then give nothing.
    EXPECT_TRUE(MC_combine_drawings(*low, 0, *low, 0, kTolerance).empty());
}

}  // namespace
