/*
 * Tests where a knot goes when a curve is to be split: at the wanted parameter if that is free, or
 * else in the middle of a neighbouring span, and the same in a parameter curve and its space
 * curve.
 */
#include "shapes/knots/split_knots.h"

#include <gtest/gtest.h>

#include "nurbs/build.h"

namespace {
ZqOwned<zq_spline> curve() {
    // Spans of length 1, 3 and 1, so the longer neighbour of either inner knot is the middle one.
    const double knots[] = {0, 1, 4, 5}, points[12] = {0, 0, 1, 0, 2, 1, 3, 1, 4, 0, 5, 0};
    return ZqOwned<zq_spline>(zq_bs_data(2, 3, 3, 0, knots, points));
}
}  // namespace

TEST(SplitKnots, HalveTheLongerSpanBesideAKnot) {
    const auto c = curve();
    // 0.9 is nearest to knot 1, whose neighbours are 0 to 1 and 1 to 4; the longer one is halved
    // at 2.5. An end has one neighbour: 5 gives 4.5.
    for (const auto& [t, middle] : {std::pair(0., 0.5), {0.9, 2.5}, {1.2, 2.5}, {3.9, 2.5}, {5., 4.5}})
        EXPECT_DOUBLE_EQ(*MC_knot_split_param(c.get(), t), middle) << t;
    EXPECT_FALSE(MC_knot_split_param(nullptr, 0));
}

TEST(SplitKnots, GoIntoBothCurves) {
    // 2 lies inside a span and is taken as it is, unless the middle is asked for. 1 and 5 are
    // knots already, so their longer neighbour is halved.
    const struct {
        double t;
        bool inTheMiddle;
        double knot;
    } cases[] = {{2, false, 2}, {2, true, 2.5}, {1, false, 2.5}, {5, false, 4.5}};
    for (const auto& [t, inTheMiddle, knot] : cases) {
        const auto uv = curve(), space = curve();
        EXPECT_TRUE(MC_insert_split_knot(t, uv.get(), space.get(), inTheMiddle));
        for (const auto& c : {uv.get(), space.get()}) {
            EXPECT_EQ(c->spans, 4);
            EXPECT_EQ(std::count(c->knots.begin(), c->knots.end(), knot), 1) << t;
        }
    }
}
