#include "shapes/rebuild/unweighted.h"

#include <cmath>
#include <utility>

#include "../nurbs/fixtures.h"
#include "base/linear/offset_matrix.h"
#include "geometry/tolerance_record.h"
#include "nurbs/build.h"
#include "nurbs/curves/conics.h"
#include "nurbs/evaluate/evaluate.h"
#include "options/global.h"
#include "shapes/weights.h"

namespace {

TEST(Weights, ACircleWithoutThemStaysWithinTheTolerance) {
    const double centre[3] = {1, 2, 3}, normal[3] = {0, 0, 1};
    for (const double radius : {0.01, 10.0}) {
        zq_spline* exact = zq_bs_cir_CrN(centre, radius, normal);
        zq_spline* circle = zq_copy(exact);
        ASSERT_TRUE(MO_make_curve_nonrational(circle, 0.01));
        EXPECT_EQ(MC_is_rational(circle, 0), 0);
        EXPECT_EQ(circle->degree, 3);
        EXPECT_EQ(circle->stride(), 4);
        const double tolerance = std::min(radius, 0.01) / 3;
        for (double t = 0; t <= 1; t += 1.0 / 256) {
            double P[3], Q[3];
            ASSERT_EQ(zq_eval_bs_0(t, circle, P), 0);
            zq_eval_bs_0(t, exact, Q);
            EXPECT_LT(std::hypot(P[0] - Q[0], P[1] - Q[1], P[2] - Q[2]), tolerance) << t;
        }
        zq_delete(&exact);
        zq_delete(&circle);
    }
}

TEST(Weights, ThoseNextToOneBecomeOne) {
    const double from[3] = {0, 0, 0}, to[3] = {1, 0, 0};
    zq_spline* line = zq_bs_line_2pt(from, to);
    MC_make_rational(line);
    line->cv(1)[3] = 1.00005;
    ASSERT_TRUE(MO_make_curve_nonrational(line, 0.01));
    EXPECT_EQ(line->cv(1)[3], 1);
    EXPECT_EQ(line->degree, 1);
    zq_delete(&line);
    EXPECT_FALSE(MO_make_curve_nonrational(nullptr, 0.01));
}

TEST(Weights, PlainCurvesBecomeCubicsExactly) {
    for (const int degree : {1, 2, 3})
        for (const bool rational : {false, true})
            for (const auto ends : {Kind::Clamped, Kind::Periodic}) {
                const Spline before = makeSpline({degree, 3, false, ends}), cubic(zq_copy(before.get()));
                if (rational) MC_make_rational(cubic.get());
                ASSERT_TRUE(MO_make_curve_cubic(cubic.get(), 1e-3));
                EXPECT_EQ(cubic->degree, 3);
                EXPECT_EQ(cubic->stride(), 3);
                EXPECT_LT(deviation(*before, *cubic), 1e-12) << degree << rational << ends;
            }
}

TEST(Weights, StayOrGoAsTheUserWantsIt) {
    const double centre[3] = {}, normal[3] = {0, 0, 1};
    zq_spline* circle = zq_bs_cir_CrN(centre, 1, normal);
    constexpr const char* kOption = "mo_allow_rat_curves_surfaces";
    for (const int allowed : {1, 0}) {
        tuiSetIntegerOption(kOption, allowed);
        MO_apply_rational_curve_option(circle);
        EXPECT_EQ(MC_is_rational(circle, 0), allowed);
    }
    tuiSetIntegerOption(kOption, 1);
    zq_delete(&circle);
}

TEST(OffsetMatrix, CountsFromWhereItsMakerSays) {
    OffsetMatrix m = alloc_double_matrix(1, 3, -1, 2);
    double next = 0;
    for (int i = 1; i <= 3; ++i)
        for (int j = -1; j <= 2; ++j) m[i][j] = ++next;
    EXPECT_EQ(m[1][-1], 1);
    EXPECT_EQ(std::as_const(m)[2][-1], 5);
    EXPECT_EQ(m[3][2], 12);

    const double turn[2][2] = {{0, 1}, {-1, 0}};
    OffsetMatrix turned = alloc_double_matrix(1, 3, 0, 1);
    MO_matrix_rows_product(m, turn, {1, 2}, {0, 1}, {0, 1}, turned);
    EXPECT_EQ(turned[2][0], -7);
    EXPECT_EQ(turned[2][1], 6);
    EXPECT_EQ(turned[3][1], 0) << "outside the range";
}

}  // namespace
