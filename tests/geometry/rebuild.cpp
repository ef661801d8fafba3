/*
 * Checks curves rebuilt within a tolerance at an even speed, by measuring the result against its
 * source instead of against stored numbers. The rebuild tests make a source curve, let
 * AM_curvature_rebuild build a new one or AM_rebuild_curve change it in place, and then look at
 * the status, the reported deviation and the spans. Distances come from MO_crv_deviation, where
 * the order of the curves matters, since one may lie wholly on the other and still miss part of
 * it. A new curve is the caller's to free, through a Spline or zq_delete.
 */
#include "shapes/rebuild/curvature_rebuild.h"

#include "../nurbs/fixtures.h"
#include "nurbs/curves/conics.h"
#include "nurbs/curves/measure.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/transform.h"
#include "shapes/curves/even_speed.h"
#include "shapes/curves/samples.h"

using enum Kind::Ends;

namespace {

/// The largest distance between places at the same share of both curves' lengths.
double unevenness(const zq_spline& rebuilt, const zq_spline& curve) {
    // P is taken at a share of the curve's length, Q at the same share of the rebuilt curve's
    // parameter range. They agree only if the rebuilt parameter grows in proportion to length, so
    // the right shape at an uneven speed still gives a large value.
    double worst = 0;
    for (int i = 0; i <= 100; ++i) {
        double P[3], Q[3];
        zq_crvp_fract_bs(&curve, i / 100.0, 1e-9, P, nullptr);
        zq_eval_bs_0(std::lerp(rebuilt.start(), rebuilt.end(), i / 100.0), &rebuilt, Q);
        worst = std::max(worst, zq_v_dist(P, Q, 3));
    }
    return worst;
}

}  // namespace

TEST(CurvatureRebuild, KeepsWithinTheToleranceAtAnEvenSpeed) {
    for (const int degree : {1, 2, 3, 5})
        for (const bool rational : {false, true})
            for (const auto ends : {Clamped, Periodic})
                for (const double away : {0.0, 1e7}) {
                    // A fresh source for each combination, because the translation below changes
                    // it in place.
                    const Spline s = makeSpline({3, 3, rational, ends}, 12);
                    const double way[] = {away, 0, 0}, tolerance = 1e-2;
                    // At 1e7 neighbouring doubles lie about 2e-9 apart, so this shows whether the
                    // rebuild copes with coarse coordinates.
                    zq_tr_bs_trn(s.get(), way);
                    double off;
                    zq_spline* made;
                    ASSERT_EQ(AM_curvature_rebuild(s.get(), &made, {degree, 0, tolerance}, &off), REBUILT);
                    const Spline rebuilt(made);
                    EXPECT_EQ(rebuilt->degree, degree);
                    EXPECT_LE(off, tolerance);
                    // The reported deviation must be honest as well as small: a measurement of its
                    // own may differ from it by 0.002 at most.
                    EXPECT_NEAR(off, MO_crv_deviation(made, s.get(), 43), 0.2 * tolerance);
                    // The other direction finds parts of the source that the rebuilt curve leaves
                    // out; it gets 5% of slack.
                    EXPECT_LE(MO_crv_deviation(s.get(), made, 43), 1.05 * tolerance);
                    EXPECT_LT(unevenness(*made, *s), 0.05) << degree << rational << ends;
                    // End directions are only compared from degree 3 upwards.
                    if (degree < 3) continue;
                    double P[3], T[3], U[3];
                    for (const int end : {0, 1}) {
                        // The side is -1 at the end and 1 at the start, so that the tangent is
                        // taken from within the curve. P is just a place to write to.
                        zq_eval1_0tk(end ? s->end() : s->start(), s.get(), end ? -1 : 1, P, T);
                        zq_eval1_0tk(end ? made->end() : made->start(), made, end ? -1 : 1, P, U);
                        zq_V_unit(T, 3), zq_V_unit(U, 3);
                        // The slack grows with the distance from the origin: 1e-8 near it, 1.1e-7
                        // at 1e7.
                        EXPECT_LT(zq_v_dist(T, U, 3), 1e-8 + 1e-14 * away);
                    }
                }
}

/// Two or more control points lie in one place: from there the way grows with a power of the parameter.
TEST(CurvatureRebuild, LeavesPlacesWhereTheCurveStopsInItsDirection) {
    const double ends[2][3] = {{0, 0, 0}, {1000, 0, 0}}, inner[3] = {600, 0, 100};
    for (const int together : {2, 3})
        for (const bool atEnd : {false, true}) {
            // Degree 4 with one span has five control points. With the first two in one place the
            // way starts off with the square of the parameter, with three with its cube.
            const Spline s(zq_bld_bs_kn(3, nullptr, nullptr, 0, 4, 1, 0, ZQ_FORM_OPEN, 1));
            for (int i = 0; i < 5; ++i)
                std::copy_n(i < together ? ends[atEnd]
                            : i < 4      ? inner
                                         : ends[!atEnd],
                            3, s->cv(atEnd ? 4 - i : i));
            zq_spline* made;
            ASSERT_EQ(AM_curvature_rebuild(s.get(), &made, {3, 0, 2.5e-4}), REBUILT);
            const Spline rebuilt(made);
            // An even speed is hard to follow where the source starts from rest; the limit keeps
            // the rebuild from piling up spans there.
            EXPECT_LT(made->spans, 50) << together;
            const int end = atEnd ? made->cvCount() - 1 : 0;
            double leg[3], way[3];
            // Where control points coincide, the curve leaves towards the first one that differs,
            // here inner. The rebuilt curve's first leg must point the same way, seen from
            // whichever end is tested.
            zq_V_AmB(made->cv(atEnd ? end - 1 : 1), made->cv(end), leg, 3),
                zq_V_AmB(inner, ends[atEnd], way, 3);
            zq_V_unit(leg, 3), zq_V_unit(way, 3);
            EXPECT_LT(zq_v_dist(leg, way, 3), 0.01) << together;
        }
}

TEST(EvenSpeeds, HoldUpToAnEndWhereTheCurveStops) {
    constexpr double kPlaces[][2] = {{0, 0}, {0, 0}, {0, 0}, {7, -4}, {10, 0}, {19, 4}};
    for (const bool atEnd : {false, true}) {
        const Spline s(zq_bld_bs_kn(3, nullptr, nullptr, 0, 5, 1, 0, ZQ_FORM_OPEN, 1));
        for (int i = 0; i < 6; ++i) std::copy_n(kPlaces[i], 2, s->cv(atEnd ? 5 - i : i));
        const EvenSpeed speed(*s);
        // Goes from a length along the curve to a parameter and on to a place, so equal steps in
        // way should give equal steps in space.
        const auto placeAt = [&](double way) { return nurbs::pointAt(*s, speed.parameterAt(way)); };
        constexpr int kSteps = 1000;
        const double step = speed.length() / kSteps;
        double gone = 0;
        for (int i = 1; i <= kSteps; ++i) {
            // Chords are summed from the start, so an error made near the stopping end stays in
            // the sum and shows at the later steps too.
            gone += distance(placeAt((i - 1) * step), placeAt(i * step));
            EXPECT_NEAR(gone, i * step, 1e-3 * speed.length()) << atEnd;
        }
    }
}

TEST(CurvatureRebuild, IsNeverRefusedForItsTolerance) {
    // Nine tolerances for each seed, from 1e-2 down to about 1.5e-6, the last one above the limit.
    for (const unsigned seed : {1, 2, 3, 4})
        for (double tolerance = 1e-2; tolerance > 1e-6; tolerance /= 3) {
            const Spline s = makeSpline({3, 3, false, Clamped}, 8, seed);
            zq_spline* made;
            EXPECT_EQ(AM_curvature_rebuild(s.get(), &made, {5, 0, tolerance}), REBUILT) << tolerance;
            zq_delete(&made);
        }
}

TEST(CurvatureRebuild, TakesNoMoreSpansThanAllowed) {
    const Spline s = makeSpline({3, 3, false, Clamped}, 12);
    zq_spline* made;
    EXPECT_EQ(AM_curvature_rebuild(s.get(), &made, {3, 5, 1e-5}), REBUILD_NEEDS_SPANS);
    // A refusal hands out no curve, so there is nothing to free.
    EXPECT_EQ(made, nullptr);
    const std::vector<double> before = s->cvs;
    // In place, a refusal must leave the control points exactly as they were.
    EXPECT_EQ(AM_rebuild_curve(s.get(), {3, 14, 1e-9}), REBUILD_NEEDS_SPANS);  // it has a double knot
    EXPECT_EQ(s->cvs, before);

    const Spline clean(zq_bld_bs_kn(3, nullptr, nullptr, 0, 3, 3, 0, ZQ_FORM_OPEN, 1));
    for (int i = 0; i < clean->cvCount(); ++i) clean->cv(i)[0] = i, clean->cv(i)[1] = i * i % 3;
    // Starts at -1, so that the 0 expected below can only have been written by the call.
    double off = -1;
    EXPECT_EQ(AM_rebuild_curve(clean.get(), {3, 10, 1e-9}, &off), REBUILT);
    // Exactly 0, with the 3 spans kept: this curve needs no approximation, even at 1e-9.
    EXPECT_EQ(off, 0);
    EXPECT_EQ(clean->spans, 3);

    const Spline point(zq_bld_bs_kn(3, nullptr, nullptr, 0, 3, 3, 0, ZQ_FORM_OPEN, 1));
    // Neither a curve whose control points were never set nor a null pointer can be rebuilt, and
    // both get a status of their own.
    for (zq_spline* bad : {point.get(), static_cast<zq_spline*>(nullptr)})
        EXPECT_EQ(AM_rebuild_curve(bad, {}), NOT_REBUILT);
}

TEST(CurvatureRebuild, CornersStayAndStraightPartsAreOneSpan) {
    const Spline corner(zq_bld_bs_kn(3, nullptr, nullptr, 0, 1, 5, 0, ZQ_FORM_OPEN, 1));
    // The only corner is at (4, 0). The points (1, 0), (4, 2) and (4, 3) lie on straight runs, so
    // five spans can become two.
    const double places[][2] = {{0, 0}, {1, 0}, {4, 0}, {4, 2}, {4, 3}, {4, 9}};
    for (int i = 0; i < 6; ++i) std::copy_n(places[i], 2, corner->cv(i));
    for (const int degree : {1, 3}) {
        zq_spline* made;
        ASSERT_EQ(AM_curvature_rebuild(corner.get(), &made, {degree, 0, 1e-6}), REBUILT);
        const Spline rebuilt(made);
        EXPECT_EQ(zq_n_sp_in_bs(made), 2);
        // Far below the tolerance of 1e-6: the corner is kept and not rounded off within what is
        // allowed.
        EXPECT_LT(MO_crv_deviation(corner.get(), made, 9), 1e-9);
    }
}

TEST(CurvatureRebuild, TellsWhatItLacks) {
    // There and back: what falls short of the turn still lies on the curve.
    const double places[][3] = {{0, 0, 0}, {10, 0, 0}, {1, 0, 0}}, knots[] = {0, 1};
    // Along x this is 20t - 19t², which turns at t = 10/19 near x = 5.26 and comes back to 1.
    const Spline s(zq_bs_data(3, 2, 1, 0, knots, places[0]));
    double off;
    zq_spline* made;
    ASSERT_EQ(AM_curvature_rebuild(s.get(), &made, {1, 0, 0.5}, &off), REBUILT);
    const Spline rebuilt(made);
    // Measured from the source to the result. The other way round, a line that turns back too
    // early would seem to fit perfectly.
    EXPECT_NEAR(off, MO_crv_deviation(s.get(), made, 99), 0.02);
}
