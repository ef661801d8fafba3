/*
 * Checks vector, ray, box, spline-end, curve-list and dump routines against answers small enough
 * to work out by hand. Status codes are compared along with the numbers, so the return values for
 * degenerate input are part of what is pinned down. The geometry cases run on literal arrays,
 * while the later ones build splines with makeSpline and hand them to the library.
 */
#include "nurbs/numbers/vectors.h"

#include <cstring>

#include "fixtures.h"
#include "nurbs/boxes.h"
#include "nurbs/curves/queries.h"
#include "nurbs/lists.h"
#include "nurbs/write.h"

namespace {

TEST(Vectors, UnitVectorsOfAnySizeButNone) {
    // The squares of 1e-200 and 1e200 underflow and overflow a double, so a plain sum of squares
    // fails here. The 3-4-5 triangle makes the result 0.6 and -0.8 at every size.
    for (const double size : {1e-200, 1e-3, 1.0, 1e200}) {
        double v[3] = {3 * size, 0, -4 * size};
        EXPECT_EQ(zq_V_unit_eps(v, 3, 0), 0);
        EXPECT_NEAR(v[0], 0.6, 1e-15);
        EXPECT_NEAR(v[2], -0.8, 1e-15);
    }
    double none[3] = {}, wild[3] = {1, NAN, 0};
    EXPECT_EQ(zq_V_norm(none, 3), -1);
    EXPECT_EQ(zq_V_norm(wild, 3), -1);
}

TEST(Vectors, TellDirectionsAndLines) {
    const double x[3] = {2, 0, 0}, almost[3] = {-5, 1e-8, 0}, y[3] = {0, 3, 0};
    EXPECT_EQ(zq_q_V_parallel(x, x, 3), 1);
    // Opposite directions give -1, and a tilt of about 2e-9 radians still counts as parallel.
    EXPECT_EQ(zq_q_V_parallel(x, almost, 3), -1);
    EXPECT_EQ(zq_q_V_parallel(x, y, 3), 0);
    double n[3] = {7, 7, 7};
    EXPECT_EQ(zq_V_AxB_ok(x, almost, n), 4);
    // The refused cross product must leave its output as it was.
    EXPECT_EQ(n[0], 7);
    EXPECT_EQ(zq_V_AxB_ok(x, y, n), 0);
    EXPECT_EQ(n[2], 6);

    // Collinear whichever point lies between the others, also when two coincide.
    const double a[2] = {0, 0}, b[2] = {1, 1}, c[2] = {5, 5}, d[2] = {5, 5.1};
    for (const auto& p : {std::array{a, b, c}, std::array{b, a, c}, std::array{a, c, b}, std::array{a, a, c}})
        EXPECT_TRUE(zq_q_3pt_colin(p[0], p[1], p[2], 2));
    EXPECT_FALSE(zq_q_3pt_colin(a, b, d, 2));
}

TEST(Vectors, RaysMeetOrDoNot) {
    const double p[3] = {0, 0, 0}, along[3] = {2, 0, 0}, q[3] = {3, -4, 0}, up[3] = {0, 1, 0},
                 above[3] = {3, 0, 1};
    double x[3], onA[3], onB[3];
    // From (3, -4) the second ray climbs 4 units to meet the first at (3, 0).
    ASSERT_EQ(zq_x_ray_ray(p, along, q, up, x, 3), 0);
    EXPECT_NEAR(x[0], 3, 1e-15);
    EXPECT_EQ(zq_x_ray_ray(p, along, q, along, x, 3), -1);
    EXPECT_EQ(zq_x_ray_ray(p, along, above, up, x, 3), -1);
    // These rays are skew, one unit apart in z, so they have nearest points but no intersection.
    ASSERT_EQ(zq_dist_ray_ray(p, along, above, up, onA, onB, 3), 0);
    EXPECT_NEAR(zq_v_dist(onA, onB, 3), 1, 1e-15);
}

TEST(Boxes, LieToEachOther) {
    const double low[2] = {0, 0}, high[2] = {2, 2}, low2[2] = {3, 1}, high2[2] = {4, 6};
    // The corners of b are passed in swapped order, yet it must span 3..4 by 1..6.
    zq_mmbox *a = zq_bld_mmbox(low, high, 2), *b = zq_bld_mmbox(high2, low2, 2);
    EXPECT_FALSE(zq_box_Xover(a, b, 2, 0.9));
    EXPECT_TRUE(zq_box_Xover(a, b, 2, 1));
    // The boxes overlap in y and are 1 apart in x; the farthest corners are (0, 0) and (4, 6).
    EXPECT_EQ(zq_box_Xld2(a, b, 2), 1);
    EXPECT_EQ(zq_box_Xgd2(a, b, 2), 16 + 36);
    zq_tr_box_scl(a, 0.5, 2);
    // Scaling is about the centre: 0..2 shrinks to 0.5..1.5.
    EXPECT_EQ(a->min[0], 0.5);
    EXPECT_FALSE(zq_box_Xin(b, a, 2));
    EXPECT_TRUE(zq_box_Xin(a, a, 2));
    zq_db_mmbox(&a);
    zq_db_mmbox(&b);
}

TEST(Ends, TakeADerivative) {
    for (const bool rational : {false, true})
        for (const auto ends : {Kind::Clamped, Kind::Loose})
            for (const int end : {0, 1}) {
                const Spline s = makeSpline({3, 2, rational, ends});
                const double wanted[2] = {3, -7};
                double before[2], p[2], d[2];
                // Taken before the derivative is set, because that call changes the spline and
                // must not move its end point.
                zq_set_pt_soe_bs(s.get(), end, before);
                ASSERT_EQ(zq_bs_set_end_der(s.get(), end, wanted), 0);
                zq_eval_bs_1(end ? s->end() : s->start(), s.get(), p, d);
                for (int c = 0; c < 2; ++c) {
                    EXPECT_NEAR(p[c], before[c], 1e-13);
                    EXPECT_NEAR(d[c], wanted[c], 1e-12);
                }
            }
}

TEST(Lists, TurnIntoCurvesAndBack) {
    // release() gives up the smart pointer's ownership, leaving zq_delete on the curve to free the
    // spline.
    zq_curve* curve = zq_crv_bs(makeSpline({3, 2, false, Kind::Clamped}).release());
    zq_crv_app_bs(curve, makeSpline({1, 2, false, Kind::Clamped}).release());
    zq_crvl* list = zq_crvl_crv(curve);
    ASSERT_EQ(zq_count(list), 2);
    EXPECT_EQ(static_cast<zq_curve*>(zq_index(list, 1))->first->degree, 1);
    EXPECT_EQ(zq_index(list, 2), nullptr);
    zq_curve* again = zq_crv_crvl(list);
    EXPECT_EQ(zq_compare(curve, again), 0);
    zq_db_crvl(&list);
    zq_delete(&curve);
    zq_delete(&again);
}

TEST(Dumps, NameEveryNumberInFull) {
    zq_curve* curve = zq_crv_bs(makeSpline({1, 1, false, Kind::Clamped}, 1).release());
    curve->first->knots = {0, 0.1};
    curve->first->cvs = {1. / 3, 1e300};
    // Static, so that the lambda can use it without a capture and still convert to a plain
    // function pointer.
    static std::string text;
    zq_init_prstr([](const char* line) { text += line; });
    EXPECT_EQ(zq_print(curve, -1), 0);
    zq_init_prstr(nullptr);
    // Numbers appear with the fewest digits that read back as the same double, hence 0.1 and
    // sixteen 3s.
    EXPECT_EQ(text,
              "curve 1\n  spline dim 1 degree 1 spans 1 rational 0 form 0\n    knots 0 0.1\n"
              "    point 0.3333333333333333\n    point 1e+300\n");
    FILE* file = std::tmpfile();
    EXPECT_EQ(zq_write(curve, file), 0);
    EXPECT_EQ(std::ftell(file), static_cast<long>(text.size()));
    std::fclose(file);
    EXPECT_EQ(zq_write(nullptr, stdout), -1);
    zq_delete(&curve);
}

}  // namespace
