/*
 * Checks that a curve starting on a tube is turned into the surface's tangent plane there and bent
 * as the surface bends in that direction. The call changes the curve in place and returns an angle
 * only on success, so the last part works on the curve already turned.
 */
#include "shapes/blends/leaving_angle.h"

#include <gtest/gtest.h>

#include <cmath>

#include "nurbs/build.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/surfaces/surface_measure.h"

TEST(LeavingAngle, FindsTheSurfacesNearestDirection) {
    const double bottom[3] = {}, top[3] = {0, 0, 20};
    const ZqOwned<zq_surface> tube(zq_srf_cyl(bottom, top, 5));
    double place[3], su[3], sv[3];
    ASSERT_EQ(zq_eval2_1(1, 10, tube.get(), place, su, sv), 0);
    // It leaves the tube at 30 degrees between its two directions, lifted a little off it and straight.
    const double knots[] = {0, 1};
    // Equal steps make the cubic straight, so any curvature found later comes from the call.
    double points[12];
    for (int i = 0; i < 4; ++i)
        for (int c = 0; c < 3; ++c)
            points[3 * i + c] = place[c] + i * (std::sqrt(0.75) * su[c] / zq_v_len(su, 3) + 0.5 * sv[c] +
                                                0.02 * place[c] * (c < 2));
    const ZqOwned<zq_spline> curve(zq_bs_data(3, 3, 1, 0, knots, points));
    const auto angle = MS_sweep_direction_angle(curve.get(), 0, tube.get(), 1, 10);
    ASSERT_TRUE(angle);
    double tangent[3], k[3], along;
    ASSERT_EQ(zq_eval1_t(0, curve.get(), tangent), 0);
    EXPECT_NEAR(tangent[2], 0.5, 0.1) << "about where it went";
    EXPECT_NEAR(tangent[0] * place[0] + tangent[1] * place[1], 0, 1e-9) << "in the tangent plane";
    ASSERT_EQ(zq_curva_V_bs(0, curve.get(), k), 0);
    ASSERT_EQ(zq_curva_srf_ns(1, 10, tube.get(), tangent, 0, &along), 0);
    EXPECT_NEAR(zq_v_len(k, 3), std::abs(along), 1e-3) << "bent as the surface is";

    const std::vector<double> before = curve->cvs;
    AngleSweep narrow;
    // The range shrinks to one angle that doesn't fit, and a refusal has to leave the control
    // points untouched.
    narrow.from = narrow.to = 10;
    EXPECT_FALSE(MS_sweep_direction_angle(curve.get(), 0, tube.get(), 1, 10, narrow));
    EXPECT_EQ(curve->cvs, before);
}
