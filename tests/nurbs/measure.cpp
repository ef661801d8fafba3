/*
 * Measures the lengths of curves and checks them against closed forms for a circle, parabolas and
 * a cusp. Other tests go from a length to its parameter and back, and run through a curve of two
 * pieces. Lengths once measured are kept with the spline, so a change to its control points needs
 * zq_boxdel before the next one. The last two tests take weights and positions at which rounding
 * or uneven speed makes measuring hard.
 */
#include "nurbs/curves/measure.h"

#include <numbers>

#include "fixtures.h"
#include "nurbs/curves/curves.h"

namespace {

constexpr double kPi = std::numbers::pi;

/// A quarter of the unit circle as a quadratic arc.
Spline quarterCircle() {
    Spline s(zq_bld_bs_kn(2, nullptr, nullptr, 0, 2, 1, 1, ZQ_FORM_OPEN, 1));
    const double w = std::numbers::sqrt2 / 2;
    // Control points (1, 0), (1, 1) and (0, 1), stored times their weights 1, w and 1. Halfway
    // this gives (w, w), on the circle.
    s->cvs = {1, 0, 1, w, w, w, 0, 1, 1};
    return s;
}

/// y = x^2 from 0 to `end`.
Spline parabola(double end) {
    Spline s(zq_bld_bs_kn(2, nullptr, nullptr, 0, 2, 1, 0, ZQ_FORM_OPEN, 1));
    // x grows evenly with t. For end = 1 the points are (0, 0), (0.5, 0) and (1, 1), and t = 0.5
    // gives (0.5, 0.25).
    s->cvs = {0, 0, end / 2, 0, end, end * end};
    return s;
}

// The integral of sqrt(1 + 4x^2) from 0 to x, about 1.479 for x = 1.
double parabolaLength(double x) {
    return x * std::sqrt(1 + 4 * x * x) / 2 + std::asinh(2 * x) / 4;
}

TEST(Lengths, AgreeWithClosedForms) {
    const Spline arc = quarterCircle();
    EXPECT_NEAR(zq_len_bs(arc.get(), 0.1), kPi / 2, 4e-16 * 4);
    for (const double x : {0.5, 3.0, 100.0})
        EXPECT_NEAR(zq_len_bs(parabola(x).get(), 0) / parabolaLength(x), 1, 2e-15);

    // Knots that lie close together far from zero.
    const Spline late = quarterCircle();
    // Doubles near 1000 are about 1.1e-13 apart, 1e-10 of this domain of 0.001, hence the looser
    // bound.
    ASSERT_EQ(zq_bs_chv_ln(late.get(), 1000, 1000.001), 0);
    EXPECT_NEAR(zq_len_bs(late.get(), 0), kPi / 2, 1e-9);

    // The semicubical parabola (t^2, t^3) from -1 to 1 stops dead in the middle of its span.
    Spline cusp(zq_bld_bs_kn(2, nullptr, nullptr, 0, 3, 1, 0, ZQ_FORM_OPEN, 1));
    cusp->cvs = {1, -1, -1. / 3, 1, -1. / 3, -1, 1, 1};
    EXPECT_NEAR(zq_len_bs(cusp.get(), 0), 2 * (13 * std::sqrt(13.0) - 8) / 27, 1e-13);
}

TEST(Lengths, OfAPoleAreNothingButRounding) {
    const Spline pole = quarterCircle();
    for (int i = 0; i < 3; ++i)
        for (int c = 0; c < 2; ++c) pole->cv(i)[c] = pole->cv(i)[2] * 5.1;
    pole->cv(1)[0] = std::nextafter(pole->cv(1)[0], 9);
    EXPECT_LT(zq_len_bs(pole.get(), 0), 1e-14);
}

TEST(Lengths, LeadBackToTheirParameters) {
    for (const Kind kind :
         {Kind{1, 2, false, Kind::Clamped}, {3, 3, true, Kind::Clamped}, {5, 3, false, Kind::Periodic}}) {
        SCOPED_TRACE(testing::Message() << kind);
        const Spline s = makeSpline(kind);
        const double whole = zq_len_bs(s.get(), 0);
        double before = s->start();
        for (const double f : {0.01, 0.2, 0.5, 0.77, 0.999}) {
            double t = 0, p[4], q[4];
            int error = 1;
            EXPECT_EQ(zq_crvp_fs_bs(s.get(), f * whole, 0.1, p, &t, &error), 0);
            EXPECT_EQ(error, 0);
            EXPECT_GT(t, before);
            EXPECT_NEAR(zq_crvd_fs_bs(s.get(), t, 0.1), f * whole, 1e-14 * whole);
            EXPECT_NEAR(zq_len_seg_Rom(s.get(), before, t, 0) + zq_crvd_fs_bs(s.get(), before, 0), f * whole,
                        1e-13 * whole);
            zq_eval_bs_0(t, s.get(), q);
            for (int c = 0; c < kind.dim; ++c) EXPECT_EQ(p[c], q[c]);
            before = t;
        }
        double t = 0;
        // Lengths beyond either end give that end's parameter, with -1 before the start and 1
        // after the end.
        EXPECT_EQ(zq_crvp_fs_bs(s.get(), -1, 0, nullptr, &t), -1);
        EXPECT_EQ(t, s->start());
        EXPECT_EQ(zq_crvp_fs_bs(s.get(), 2 * whole, 0, nullptr, &t), 1);
        EXPECT_EQ(t, s->end());
    }
}

TEST(Lengths, OfACurveRunThroughItsPieces) {
    zq_curve* curve = zq_crv_bs(parabola(1).release());
    zq_crv_app_bs(curve, parabola(2).release());
    zq_crv_re_par(0, curve);
    const double first = parabolaLength(1), whole = first + parabolaLength(2);
    EXPECT_NEAR(zq_len_crv(curve, 0), whole, 1e-14);
    double t = 0, p[2];
    // The second parabola starts at x = 0 again, so the way to x = 0.5 on it comes after all of
    // the first. The leap from (1, 1) back to (0, 0) counts nothing.
    EXPECT_EQ(zq_crvp_fs_crv(curve, first + parabolaLength(0.5), 0, p, &t), 0);
    EXPECT_NEAR(p[0], 0.5, 1e-14);
    EXPECT_NEAR(zq_crvd_fs_crv(curve, t, 0), first + parabolaLength(0.5), 1e-14);
    // A single piece ends where it ends, whatever follows it.
    EXPECT_EQ(zq_crvp_fs_bs(curve->first, first + 0.1, 0, p, &t), 1);
    zq_delete(&curve);
}

TEST(Lengths, AreForgottenWithTheBox) {
    const Spline s = parabola(1);
    EXPECT_EQ(zq_sub_str_get(s.get()), nullptr);
    zq_len_bs(s.get(), 0);
    EXPECT_EQ(zq_sub_str_get(s.get())->size(), 1u);
    // The same points as parabola(3), written while the length of parabola(1) is still stored.
    s->cvs = {0, 0, 1.5, 0, 3, 9};
    zq_boxdel(s.get());
    EXPECT_NEAR(zq_len_bs(s.get(), 0), parabolaLength(3), 1e-13);
}

TEST(Lengths, SpreadParametersOverBezierPieces) {
    const Spline s = makeSpline({3, 3, false, Kind::Clamped});
    // Runs over a copy of the knots, since inserting changes the original. Each ends up threefold,
    // which cuts the cubic into Bezier pieces.
    for (const double t : std::vector<double>(s->knots)) zq_bs_add_kn(t, 3, s.get());
    const Spline before(zq_copy(s.get()));
    EXPECT_EQ(zq_bs_Bez_to_pc_al(s.get(), 2), 0);
    const double whole = zq_len_bs(before.get(), 0);
    // The domain has become 0 to 2 and t grows with the length: t = 1 is halfway.
    for (const double t : s->knots) EXPECT_NEAR(zq_crvd_fs_bs(s.get(), t, 0), whole * t / 2, 1e-13 * whole);
    EXPECT_NEAR(zq_len_bs(s.get(), 0), whole, 1e-13 * whole);
}

TEST(Lengths, OfNothingAreAnError) {
    int error = 0;
    EXPECT_EQ(zq_len_bs(nullptr, 0, &error), 0);
    EXPECT_EQ(error, -1);
    const Spline s = parabola(1);
    s->cvs[2] = NAN;
    double t = 7;
    EXPECT_EQ(zq_crvp_fs_bs(s.get(), 1, 0, nullptr, &t, &error), 0);
    EXPECT_EQ(error, -1);
    // A failed search leaves t alone.
    EXPECT_EQ(t, 7);
}

}  // namespace

TEST(Lengths, FarFromTheOriginRoundingIsNotMeasured) {
    // A million times as far away as it is long, with weights, half of the speed's digits are noise.
    const Spline line(zq_bld_bs_kn(3, nullptr, nullptr, 0, 1, 1, 1, ZQ_FORM_OPEN, 1));
    const double weights[] = {1, 3};
    for (int i = 0; i < 2; ++i) {
        const double point[4] = {1e6 + i, 2e6, -3e6, 1};
        for (int c = 0; c < 4; ++c) line->cv(i)[c] = weights[i] * point[c];
    }
    EXPECT_NEAR(zq_len_bs(line.get(), 1e-6), 1, 1e-7);
}

TEST(Lengths, DontMissWhatWeightsHide) {
    // Nearly all of the way lies within a billionth of the domain.
    const Spline line(zq_bld_bs_kn(3, nullptr, nullptr, 0, 1, 2, 1, ZQ_FORM_OPEN, 1));
    // The points are 0, 2 and 4 along x. In the first span, half the way is done where t / (1 - t)
    // = 1e-9.
    const double weights[] = {1, 1e9, 1};
    for (int i = 0; i < 3; ++i) line->cv(i)[0] = 2 * i * weights[i], line->cv(i)[3] = weights[i];
    EXPECT_NEAR(zq_len_bs(line.get(), 1e-6), 4, 1e-6);
}
