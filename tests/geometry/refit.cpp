/*
 * Checks how curves are fitted to others while their knots or control point counts stay, and the
 * end formulas and line searches in the same area. Expected values come from direct evaluation,
 * from simple shapes such as half circles, or from dense sampling. The fits change the given curve
 * in place and return the deviation that is left, with -1 for input they can't use. A result is
 * therefore tested for being at least 0 before its size means anything.
 */
#include "shapes/rebuild/refit.h"

#include "../nurbs/fixtures.h"
#include "nurbs/curves/conics.h"
#include "nurbs/transform.h"
#include "shapes/curves/end_derivatives.h"
#include "shapes/curves/samples.h"

using enum Kind::Ends;

TEST(EndDerivatives, AreThoseOfTheCurveAndGiveItsPointsBack) {
    for (const int degree : {1, 2, 3, 5})
        for (const bool rational : {false, true})
            for (const int end : {0, 1}) {
                const Spline s = makeSpline({degree, 3, rational, Clamped});
                const SplineEnd at = MO_spline_end(*s, end);
                const int last = s->cvCount() - 1;
                const double* P[3];
                // Counted inwards from the tested end: P[0] is the end point itself, whichever end
                // it is.
                for (int i = 0; i < 3; ++i) P[i] = s->cv(end ? last - i : i);
                double place[3], expected[3], expected2[3], first[3], second[3];
                zq_eval_bs_2(end ? s->end() : s->start(), s.get(), place, expected, expected2);
                MO_end_deriv1(at, P[0], P[1], first);
                MO_end_deriv2(at, P[0], P[1], P[2], second);
                EXPECT_LT(zq_v_dist(first, expected, 3), 1e-10) << degree << rational << end;
                EXPECT_LT(zq_v_dist(second, expected2, 3), 1e-9) << degree << rational << end;

                double cvs[3][4];
                // Copies the full stride, so a rational point keeps its weight. Only the three
                // coordinates are spoiled with 99 below, and the calls have to find them again.
                for (int i = 0; i < 3; ++i) std::copy_n(P[i], s->stride(), cvs[i]);
                std::fill_n(cvs[1], 3, 99.0);
                // With degree 1 there is no free third point to carry a second derivative, so the
                // answer is false, but the second point must still come out right.
                EXPECT_EQ(MO_cv2_from_deriv2(at, P[0], first, second, cvs[1], cvs[2]), degree > 1);
                for (const int i : {1, 2}) EXPECT_LT(zq_v_dist(cvs[i], P[i], 3), 1e-10);
                // The same relation solved for the other unknown: the end point from its
                // neighbour, and then the neighbour from the end point.
                std::fill_n(cvs[0], 3, 99.0);
                MO_cv0_from_deriv1(at, P[1], first, cvs[0]);
                EXPECT_LT(zq_v_dist(cvs[0], P[0], 3), 1e-10);
                std::fill_n(cvs[1], 3, 99.0);
                MO_cv1_from_deriv1(at, P[0], first, cvs[1]);
                EXPECT_LT(zq_v_dist(cvs[1], P[1], 3), 1e-10);
            }
}

TEST(Refit, TheKnotsStayAndTheTargetIsFollowed) {
    for (const double size : {1e-2, 1.0, 1e4})
        for (const bool byLength : {false, true}) {
            // A half circle about the origin with size as its radius.
            const double from[] = {size, 0, 0}, through[] = {0, size, 0}, to[] = {-size, 0, 0};
            // Only the largest circle is moved away, where its radius of 1e4 is still large beside
            // the rounding at 1e7.
            const double way[] = {size > 1 ? 1e7 : 0, 0, 0};
            const Spline target(zq_bs_carc_3pt(from, through, to)), source(zq_bs_copy(target.get()));
            for (const Spline* s : {&target, &source}) zq_tr_bs_trn(s->get(), way);
            const Spline s = makeSpline({3, 3, true, Clamped}, 12);
            // Takes over the source's parameter range before the knots are noted, so the exact
            // comparison below covers the fit alone.
            zq_bs_chv_ln(s.get(), source->start(), source->end());
            const std::vector<double> knots = s->knots;
            std::vector<MC_Correspondence> pairs;
            const double off = MC_refit_to_curve(s.get(), target.get(), source.get(), byLength, 2, &pairs);
            // The bound goes with the size: 2e-5 for a radius of 0.01 and 20 for 1e4.
            EXPECT_TRUE(off >= 0 && off < 2e-3 * size) << off;
            EXPECT_EQ(s->knots, knots);
            // One pair for each span boundary, and so one more than there are spans.
            EXPECT_EQ(pairs.size(), static_cast<size_t>(zq_n_sp_in_bs(s.get()) + 1));
            // Relative slack, so that the check is equally strict at all sizes.
            EXPECT_NEAR(off, MO_crv_deviation(s.get(), target.get(), 40), 0.2 * off);
        }
    EXPECT_EQ(MC_refit_to_curve(nullptr, nullptr, nullptr, true, 2), -1);
}

TEST(Refit, TheSourceIsFollowedByItsLength) {
    const double from[] = {1e4, 0, 0}, through[] = {0, 1e4, 0}, to[] = {-1e4, 0, 0};
    const Spline source(zq_bs_carc_3pt(from, through, to));
    double off[2];
    for (const int pass : {0, 1}) {
        const Spline s = makeSpline({3, 3, false, Clamped}, 8);
        // The last argument is 1 at first and then 4; the larger one must not give a worse fit.
        off[pass] = MC_bs_mvls_fit_crv(source.get(), s.get(), 1 + 3 * pass);
        EXPECT_TRUE(off[pass] >= 0 && off[pass] < 20) << off[pass];
        // Eight spans of degree 3 have 8 + 3 control points, and the fit adds none.
        EXPECT_EQ(s->cvCount(), 11);
        double P[3];
        // Evaluated at the source's own end parameter, so this also requires the fitted curve to
        // have taken over that range.
        zq_eval_bs_0(source->end(), s.get(), P);
        EXPECT_LT(zq_v_dist(P, to, 3), 1e-6);
    }
    EXPECT_LE(off[1], off[0]);
    // A curve in two dimensions can't follow a source in three.
    const Spline flat = makeSpline({3, 2, false, Clamped});
    EXPECT_EQ(MC_bs_mvls_fit_crv(source.get(), flat.get(), 1), -1);
}

TEST(Refit, EndsThatStayCountAsWell) {
    const double from[] = {0, 0, 0}, to[] = {10, 0, 0}, away[] = {0, 0, 0.5};
    const Spline reference(zq_bs_line_2pt(from, to)), s(zq_bs_copy(reference.get()));
    // Degree 5 gives the straight line inner control points that can move while its ends stay.
    zq_set_deg_bs(s.get(), 5);
    zq_tr_bs_trn(s.get(), away);
    // The ends remain 0.5 away however well the inside is aligned, and the returned deviation must
    // include them.
    EXPECT_NEAR(MC_mvls_align_to_curve(s.get(), reference.get(), 1e-3), 0.5, 1e-9);
}

TEST(Refit, LinesFindTheNearestPlaceOfAll) {
    for (const unsigned seed : {1u, 2u, 3u, 4u}) {
        const Spline s = makeSpline({3, 3, true, Clamped}, 9, seed);
        const double point[] = {1, 2, 30}, direction[] = {0.2, 0.1 * seed, 2};
        double t, onCurve[3], onLine[3], unit[3], P[3];
        ASSERT_TRUE(MO_cls_pt_bs_along_dir(s.get(), point, direction, &t, onCurve, onLine));
        // The search takes a direction of any length, but the projection below needs a unit
        // vector.
        zq_V_copy(direction, unit, 3), zq_V_unit(unit, 3);
        const double found = zq_v_dist(onCurve, onLine, 3);
        for (int i = 0; i <= 1000; ++i) {
            zq_eval_bs_0(std::lerp(s->start(), s->end(), i / 1000.0), s.get(), P);
            double foot[3];
            // The foot of the perpendicular from P: the point plus the part of P - point that runs
            // along the line.
            zq_V_ApbB(point, zq_v_difdot(P, point, unit, 3), unit, foot, 3);
            // No sample may be closer than the answer, so a merely local minimum fails. It asserts
            // to stop at the first miss instead of reporting up to 1001.
            ASSERT_GE(zq_v_dist(P, foot, 3), found - 1e-12);
        }
    }
}
