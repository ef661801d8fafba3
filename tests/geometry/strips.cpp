/*
 * Tests strips, which are pairs of curves made from a line in a surface's parameters: one holds
 * the places, the other a direction at each place. Sides that meet are chained into one strip or,
 * on request, kept as strips whose ends still meet and that can be joined later. A strip made from
 * a single contact carries the direction across the line instead of the normal.
 */
#include "shapes/joints/strips.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

#include "../nurbs/face_fixtures.h"
#include "nurbs/curves/conics.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/surfaces/surfaces.h"
#include "nurbs/transform.h"

namespace {

using Spline = ZqOwned<zq_spline>;

Spline line(double u0, double v0, double u1, double v1) {
    const double from[2] = {u0, v0}, to[2] = {u1, v1};
    return Spline(zq_bs_line_2pt(from, to, 2));
}
struct Point {
    double at[3];
};
Point at(const Spline& spline, double t) {
    Point p;
    EXPECT_EQ(zq_eval_bs_0(t, spline.get(), p.at), 0);
    return p;
}

}  // namespace

TEST(Strips, FollowTheirChainOnOneSide) {
    // Two squares of 10 side by side, the second one with its normal down and a little off, and a third one far away.
    const Surface first = makePlane(), second = makePlane(), far = makePlane();
    const double beside[3] = {10, 0.002, 0}, away[3] = {0, 50, 0};
    zq_translate(second.get(), beside);
    // Swapping u and v turns the normal over, so the strip has to turn it back to agree with the
    // first square.
    zq_srf_trns(second.get());
    zq_translate(far.get(), away);
    // On the second square v falls from 2 to 0, which is x from 20 down to 10. Its line runs
    // against the first one and must be reversed in the chain.
    const Spline along = line(0, 0, 2, 0), back = line(0, 2, 0, 0);  // the second one's x runs along its v
    // The empty side at the end has neither surface nor curve and must add no strip.
    const StripSide sides[] = {
        {first.get(), along.get()}, {second.get(), back.get()}, {far.get(), along.get()}, {}};

    const auto strips = MO_build_strips(sides, 0.01, 0.01);
    // The two touching squares make one strip and the far one another.
    ASSERT_EQ(strips.size(), 2u);
    for (int i = 0; i <= 100; ++i) {
        const Point place = at(strips[0].along, i / 100.), normal = at(strips[0].vectors, i / 100.);
        EXPECT_NEAR(place.at[0], i / 5., 0.02);
        // The gap of 0.002 is shared: the first side rises by 1e-4 per unit to 0.001 at x = 10,
        // and the second goes on from 0.001 to 0.002 at x = 20.
        EXPECT_NEAR(place.at[1], place.at[0] < 10 ? place.at[0] * 1e-4 : 0.002 - (20 - place.at[0]) * 1e-4,
                    0.006);
        EXPECT_NEAR(normal.at[2], 1, 1e-4) << "as the first one has it";
    }

    // With the last argument true each side keeps its own strip, yet the gap between neighbours is
    // still closed.
    const auto each = MO_build_strips(sides, 0.01, 0.01, true);
    ASSERT_EQ(each.size(), 3u);
    EXPECT_LT(zq_v_dist(at(each[0].along, 1).at, at(each[1].along, 0).at, 3), 1e-12) << "they meet";
    const Spline joined = MO_strip_list_join(std::span(each).first(2), false);
    ASSERT_TRUE(joined);
    EXPECT_NEAR(at(joined, joined->end()).at[0], 20, 1e-9);
    EXPECT_FALSE(MO_strip_list_join({}, true));
}

TEST(Strips, CarryTheDirectionAcross) {
    const Surface ball = makeSphere(100);
    const Spline equator = line(0, 1, 4, 1);
    const auto strip = MO_strip_from_contact({ball.get(), equator.get()});
    ASSERT_TRUE(strip);
    for (int i = 0; i <= 100; ++i) {
        const Point place = at(strip->along, i / 100.), across = at(strip->vectors, i / 100.);
        EXPECT_NEAR(std::hypot(place.at[0], place.at[1]), 100, 0.006);
        // Across the equator and within the surface means along z. Either sign will do.
        EXPECT_NEAR(std::abs(across.at[2]), 1, 1e-3) << "the normal turned about the equator would leave it";
    }
    EXPECT_FALSE(MO_strip_from_contact({ball.get(), nullptr}));
}
