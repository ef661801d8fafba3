#include "nurbs/closest/pullback.h"

#include <gtest/gtest.h>

#include "meeting_fixtures.h"
#include "nurbs/curves/curves.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/faces/face_edit.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/rings.h"

namespace {

/// A curve of two turns round a tube of radius 1, drawn on it.
Spline helix(double height) {
    return makeLine({0.5, 0.2, 0}, {8.5, 0.2 + height, 0}, 2);
}

double apart(const zq_surface& surface, const zq_spline& uvSpline, const zq_spline& spline) {
    double worst = 0, uv[2], p[3], q[3];
    const double period = surface.u.end() - surface.u.start();
    for (int i = 0; i <= 500; ++i) {
        const double t = spline.start() + (spline.end() - spline.start()) * i / 500;
        EXPECT_EQ(zq_eval_bs_0(t, &uvSpline, uv), 0);
        EXPECT_EQ(zq_eval_bs_0(t, &spline, p), 0);
        EXPECT_EQ(zq_eval_srf_0(uv[0] - period * std::floor(uv[0] / period), uv[1], &surface, q), 0);
        worst = std::max(worst, zq_v_dist(p, q, 3));
    }
    return worst;
}

TEST(Pullback, RunsAcrossTheSeamAndBack) {
    const Surface tube = makeTube(1, -3, 3);
    const Spline drawn = helix(0.6);
    zq_spline* made = nullptr;
    ASSERT_EQ(rma_pushforward(tube.get(), drawn.get(), 1e-6, &made), 0);
    const Spline inSpace(made);
    EXPECT_LE(apart(*tube, *drawn, *inSpace), 1e-6);

    ASSERT_EQ(
        rma_pullback(tube.get(), inSpace.get(), 0, nullptr, nullptr, 1, nullptr, nullptr, 1e-5, 0, &made), 0);
    const Spline back(made);
    EXPECT_LE(apart(*tube, *back, *inSpace), 1.1e-5);
    double from[2], to[2];
    zq_eval_bs_0(0, back.get(), from);
    zq_eval_bs_0(1, back.get(), to);
    EXPECT_NEAR(to[0] - from[0], 8, 1e-5);

    // The other side of the seam, as the caller says.
    const double uv0[2] = {from[0] - 4, from[1]};
    ASSERT_EQ(rma_pullback(tube.get(), inSpace.get(), 0, uv0, nullptr, 1, nullptr, nullptr, 1e-5, 0, &made),
              0);
    const Spline moved(made);
    zq_eval_bs_0(1, moved.get(), to);
    EXPECT_NEAR(to[0], uv0[0] + 8, 1e-5);
}

TEST(Pullback, ChainsAreDrawnPieceByPiece) {
    const Surface tube = makeTube(1, -3, 3);
    const Spline drawn = helix(0.6);
    zq_curve* chain = zq_crv_bs(zq_copy(drawn.get()));
    zq_curve* behind = zq_crv_div(chain, 0.4);  // hands the part before it over
    ASSERT_TRUE(behind);
    zq_crv_app_bs(behind, zq_bs_crv(chain));
    zq_curve* inSpace = zq_crv_srf_xyz_uv(tube.get(), behind, 1e-6);
    ASSERT_TRUE(inSpace);
    EXPECT_EQ(inSpace->pieces, 2);
    zq_for_ring(inSpace->first,
                [&](const zq_spline* piece) { EXPECT_LE(apart(*tube, *drawn, *piece), 1e-6); });
    for (zq_curve* curve : {chain, behind, inSpace}) zq_delete(&curve);
}

TEST(Pullback, OfACurveAboveTheSurfaceIsItsShadow) {
    const Surface sheet = makePlane(6, 10);
    const Spline above = makeSpline({3, 3, false, Kind::Clamped});
    for (int i = 0; i < above->cvCount(); ++i)
        for (int c = 0; c < 2; ++c) above->cv(i)[c] = 5 + 0.8 * above->cv(i)[c];
    zq_spline* made = nullptr;
    ASSERT_EQ(rma_pullback(sheet.get(), above.get(), above->start(), nullptr, nullptr, above->end(), nullptr,
                           nullptr, 1e-6, 0, &made),
              0);
    const Spline shadow(made);
    for (int i = 0; i <= 100; ++i) {
        const double t = above->start() + (above->end() - above->start()) * i / 100;
        double uv[2], p[3], q[3];
        zq_eval_bs_0(t, shadow.get(), uv);
        zq_eval_bs_0(t, above.get(), p);
        zq_eval_srf_0(uv[0], uv[1], sheet.get(), q);
        EXPECT_LE(zq_v_dist(p, q, 2), 1e-6);
    }
}

TEST(Pullback, FailsWithoutAResult) {
    const Surface tube = makeTube(1, -3, 3);
    const Spline line = makeLine({1, 0, 0}, {1, 0, 1}), inPlane = makeLine({0, 0}, {1, 1}, 2);
    const struct {
        const zq_surface* surface;
        const zq_spline* spline;
        double t1, tolerance;
    } cases[] = {{nullptr, line.get(), 1, 1e-6},
                 {tube.get(), nullptr, 1, 1e-6},
                 {tube.get(), inPlane.get(), 1, 1e-6},
                 {tube.get(), line.get(), 2, 1e-6},
                 {tube.get(), line.get(), 1, 0}};
    for (const auto& c : cases) {
        zq_spline* result = nullptr;
        EXPECT_EQ(rma_pullback(c.surface, c.spline, 0, nullptr, nullptr, c.t1, nullptr, nullptr, c.tolerance,
                               0, &result),
                  -1);
        EXPECT_EQ(result, nullptr);
    }
    const Spline circle = makeCircle(1);
    zq_spline* result = nullptr;
    EXPECT_EQ(
        rma_pullback(tube.get(), circle.get(), 0, nullptr, nullptr, 4, nullptr, nullptr, 1e-9, 2, &result),
        -1);
    EXPECT_EQ(result, nullptr);
    SearchEffort little{20};
    const auto pullLine = [&] {
        return rma_pullback(tube.get(), line.get(), 0, nullptr, nullptr, 1, nullptr, nullptr, 1e-6, 0,
                            &result, nullptr, &little);
    };
    EXPECT_EQ(pullLine(), -1);
    EXPECT_EQ(result, nullptr);
    little = {100'000};
    EXPECT_EQ(pullLine(), 0);
    zq_delete(&result);
}

}  // namespace
