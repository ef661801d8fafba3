/*
 * Bends surfaces and curves by moving their control points with a warp, and measures how far the
 * result is from the warped shape itself. Most checks use a flat sheet whose parameters are its
 * coordinates in hundredths, so the true place for any u and v is found by warping one point. That
 * pairing of sheet() and offOf() has to stay: with another sheet offOf() would measure against the
 * wrong goal.
 */
#include "nurbs/fitting/control_warp.h"

#include <gtest/gtest.h>

#include <cmath>

#include "nurbs/curves/conics.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/surfaces/primitives.h"

using nurbs::ControlWarpKnots, qxLinear::Point, qxLinear::Vector;

namespace {

/// A hill of this height and width in the middle of a sheet of 100 by 100.
nurbs::Warp hill(double height, double width) {
    // The numbers are captured by value because the warp outlives this call. True says the points
    // were moved; a warp that gives false leaves warpControls without a result.
    return [=](std::span<Point> points) {
        for (Point& p : points) {
            const double x = p.x() - 50, y = p.y() - 50;
            p += Vector(0, 0, height * std::exp(-(x * x + y * y) / (width * width)));
        }
        return true;
    };
}
ZqOwned<zq_surface> sheet() {
    ZqOwned<zq_surface> made(zq_bld_srf(3, 3, 3, 1, 1, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN));
    for (zq_surface::Direction* along : {&made->u, &made->v}) along->knots = {0, 0, 0, 1, 1, 1};
    for (int i = 0; i < 4; ++i)
        for (int j = 0; j < 4; ++j) {
            // Controls evenly spaced at thirds make a cubic run evenly: u = 0.5 lies at x = 50.
            // offOf() relies on this when it takes 100 * u as the place.
            const double place[] = {100 * i / 3., 100 * j / 3., 0};
            std::copy_n(place, 3, made->cv(i, j));
        }
    return made;
}
/// From the flat sheet under the warp, by its height.
double offOf(const zq_surface& made, const nurbs::Warp& warp) {
    double most = 0;
    for (double u = 0; u <= 1; u += 0.02)
        for (double v = 0; v <= 1; v += 0.02) {
            double P[4];
            zq_eval_srf_0(u, v, &made, P);
            Point goal(100 * u, 100 * v, 0);
            warp({&goal, 1});
            most = std::max(most, distance(goal, Point(P)));
        }
    return most;
}

TEST(ControlWarp, FollowsWithinTheTolerance) {
    const ZqOwned<zq_surface> flat = sheet();
    const nurbs::Warp warp = hill(10, 40);
    // Moving just the 16 controls flattens the hill: at its top, u = v = 0.5, they give a height
    // of about 4.7 where the warp has 10.
    EXPECT_GT(offOf(*nurbs::warpControls(*flat, warp), warp), 1);
    EXPECT_LT(offOf(*nurbs::warpControls(*flat, warp, 20), warp), 0.2);
    for (const auto knots : {ControlWarpKnots::Evenly, ControlWarpKnots::AtWorst}) {
        double told = -1;
        const ZqOwned<zq_surface> made = nurbs::warpControlsWithin(*flat, warp, 0.3, knots, told);
        ASSERT_TRUE(made);
        EXPECT_LE(told, 0.3);
        // This is measured apart from the value told, on a grid of its own, and may exceed the
        // tolerance of 0.3 by a fifth.
        EXPECT_LT(offOf(*made, warp), 0.36);
    }
    const double from[] = {0, 50, 0}, to[] = {100, 50, 0};
    const ZqOwned<zq_spline> line(zq_bs_line_2pt(from, to));
    double told = -1;
    const auto curve = nurbs::warpControlsWithin(*line, warp, 0.05, ControlWarpKnots::Evenly, told);
    ASSERT_TRUE(curve);
    EXPECT_LE(told, 0.05);
    EXPECT_FALSE(nurbs::warpControls(*flat, [](std::span<Point>) { return false; }));
}

TEST(ControlWarp, MovesRoundShapesAsTheyAre) {
    const double from[] = {0, 0, 0}, to[] = {0, 0, 20};
    const ZqOwned<zq_surface> tube(zq_srf_cyl(from, to, 5));
    const ZqOwned<zq_surface> made = nurbs::warpControls(*tube, [](std::span<Point> points) {
        // A shift of the controls must shift the round shape exactly. Added to coordinates still
        // multiplied by a weight below 1, it would move those controls too far and spoil the
        // circle.
        for (Point& p : points) p += Vector(10, 0, 0);
        return true;
    });
    ASSERT_TRUE(made);
    for (int i = 0; i <= 8; ++i) {
        const double u = std::lerp(made->u.start(), made->u.end(), i / 8.),
                     v = std::lerp(made->v.start(), made->v.end(), i / 8.);
        double P[4];
        zq_eval_srf_0(u, v, made.get(), P);
        EXPECT_NEAR(std::hypot(P[0] - 10, P[1]), 5, 1e-9);
    }
}

TEST(ControlWarp, FitsPlacesAndNormals) {
    const ZqOwned<zq_surface> flat = sheet();
    const nurbs::Warp warp = hill(10, 40);
    const ZqOwned<zq_surface> made = nurbs::fitWarpedNormals(*flat, warp, 6);
    ASSERT_TRUE(made);
    EXPECT_LT(offOf(*made, warp), 0.05) << "nearer than by control points alone";
    double P[4], N[3];
    ASSERT_EQ(zq_eval2_0normal(0.3, 0.5, made.get(), P, N), 0);
    // The slope of the hill at x = 30, y = 50, 20 from its middle: 7.788 * 40 / 1600, about 0.195.
    // For a surface that is a height over x, this is the ratio of the normal's x to its z,
    // whichever way the normal points.
    const double slope = 10 * std::exp(-400 / 1600.) * 2 * 20 / 1600;
    EXPECT_NEAR(std::abs(N[0] / N[2]), slope, 0.01);
}

}  // namespace
