/*
 * Checks how loose curves are put end to end. The sides are straight splines from one helper; they
 * go, turned or shuffled, to the orienting functions, and a second helper then evaluates the ends
 * of whatever curve an entry points to. Entries hold bare pointers, so the splines stay in owners
 * beside them until a test is done. The last test asks which way curves turn about an axis.
 */
#include "shapes/chains/chains.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <random>

#include "nurbs/build.h"
#include "nurbs/curves/conics.h"
#include "nurbs/curves/curves.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/vectors.h"

namespace {

using Spline = ZqOwned<zq_spline>;
using Point = std::array<double, 3>;

Spline line(const Point& from, const Point& to) {
    return Spline(zq_bs_line_2pt(from.data(), to.data()));
}
Point end(const MC_ChainEntry& side, bool last) {
    Point P;
    zq_eval_bs_0(last ? side.curve->end() : side.curve->start(), side.curve, P.data());
    return P;
}

}  // namespace

TEST(Chains, SidesInAnyOrderBecomeARound) {
    const Point corners[] = {{1e6, 0, 0}, {1e6 + 4, 0, 0}, {1e6 + 4, 3, 1}, {1e6, 3, 0}};
    std::mt19937 random(2);
    for (int n = 0; n < 50; ++n) {
        std::vector<Spline> owned;
        std::array<MC_ChainEntry, 4> sides;
        for (int i = 0; i < 4; ++i) {
            const bool turned = random() % 2;
            // With i = 1 the side runs from corner 1 to corner 2, or from 2 to 1 if turned.
            owned.push_back(line(corners[(i + turned) % 4], corners[(i + !turned) % 4]));
            sides[i].curve = owned.back().get();
        }
        std::shuffle(sides.begin(), sides.end(), random);
        // Copied before the first call, so that the second starts from the same shuffle.
        auto facing = sides;
        EXPECT_TRUE(MC_chain_orient_curves(sides, 1e-3));
        for (int i = 0; i < 4; ++i) EXPECT_EQ(end(sides[i], true), end(sides[(i + 1) % 4], false));
        EXPECT_TRUE(MC_chain_orient_four(facing, 1e-3));
        // Opposite sides run alike here, not head to tail, and sides 0 and 3 leave the same
        // corner.
        EXPECT_FALSE(MC_curves_run_opposite(facing[0].curve, facing[2].curve));
        EXPECT_FALSE(MC_curves_run_opposite(facing[1].curve, facing[3].curve));
        EXPECT_EQ(end(facing[0], false), end(facing[3], false));
    }
}

TEST(Chains, ThreeSidesMeetInTheirCorners) {
    const Point A{0, 0, 0}, B{4, 0, 0}, C{1, 3, 0};
    const Spline first = line(B, A), second = line(C, B), third = line(C, A);
    std::array<MC_ChainEntry, 3> sides{
        {{nullptr, first.get()}, {nullptr, second.get()}, {nullptr, third.get()}}};
    EXPECT_TRUE(MC_chain_orient_three(sides, 1e-6));
    EXPECT_EQ(end(sides[0], true), B);
    EXPECT_EQ(end(sides[1], true), B);
    EXPECT_EQ(end(sides[2], false), A);
}

TEST(Chains, GapsAreTold) {
    // The gaps are 0.009 and 0.011 at a tolerance of 0.001: the first still counts as closed, the
    // second does not.
    for (const double gap : {9.0, 11.0}) {
        const Spline there = line({0, 0, 0}, {1, 0, 0}), back = line({gap * 1e-3, 0, 0}, {1, 0, 0});
        std::array<MC_ChainEntry, 2> sides{{{nullptr, there.get()}, {nullptr, back.get()}}};
        EXPECT_EQ(MC_chain_orient_curves(sides, 1e-3), gap < 10);
        EXPECT_EQ(end(sides[1], false)[0], 1) << "in order all the same";
    }
}

TEST(Chains, CurvesTurnAboutAnAxis) {
    const double centre[3] = {}, up[3] = {0, 0, 1}, down[3] = {0, 0, -1};
    // The line across leaves the axis at a right angle and does not turn, yet gets false; the one
    // along the axis gets no answer.
    const ZqOwned<zq_curve> circle(zq_crv_bs(zq_bs_cir_CrN(centre, 1, up))),
        across(zq_crv_bs(line({0, 0, 0}, {1, 0, 0}).release())),
        along(zq_crv_bs(line({0, 0, 0}, {0, 0, 1}).release()));
    EXPECT_EQ(MC_turning_sense(circle.get(), up), true);
    EXPECT_EQ(MC_turning_sense(circle.get(), down), false);
    EXPECT_EQ(MC_turning_sense(across.get(), up), false);
    EXPECT_EQ(MC_turning_sense(along.get(), up), std::nullopt);
    EXPECT_EQ(MC_turning_sense(nullptr, up), std::nullopt);
}
