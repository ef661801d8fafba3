#include "shapes/rebuild/curve_rebuild.h"

#include "../nurbs/fixtures.h"
#include "nurbs/curves/measure.h"
#include "nurbs/numbers/vectors.h"

using enum Kind::Ends;

namespace {

double endsApart(const zq_spline& a, const zq_spline& b) {
    double P[3], Q[3], R[3], S[3];
    zq_set_pt_soe_bs(&a, 0, P), zq_set_pt_soe_bs(&b, 0, Q), zq_set_pt_soe_bs(&a, 1, R),
        zq_set_pt_soe_bs(&b, 1, S);
    return zq_v_dist(P, Q, a.dim) + zq_v_dist(R, S, a.dim);
}

}  // namespace

TEST(Rebuild, EvenSpansComeNearer) {
    for (const auto ends : {Clamped, Loose, Periodic})
        for (const bool rational : {false, true}) {
            const Spline curve = makeSpline({3, 3, rational, ends});
            double before = HUGE_VAL;
            for (const int spans : {8, 32, 128}) {
                const Spline s(MC_rebuild_curve_uniform(curve.get(), spans, 4, true));
                ASSERT_TRUE(s);
                EXPECT_EQ(s->form == ZQ_FORM_PERIODIC, ends == Periodic);
                EXPECT_EQ(s->end(), spans);
                const double off = deviation(*curve, *s, [&](double t) {
                    return spans * (t - curve->start()) / (curve->end() - curve->start());
                });
                EXPECT_LT(off, before / 2);
                before = off;
                if (ends != Periodic) {
                    EXPECT_LT(endsApart(*curve, *s), 1e-12);
                }
            }
        }
}

TEST(Rebuild, PolylinesHaveEvenSides) {
    const Spline curve = makeSpline({3, 3, true, Clamped}),
                 line(MC_rebuild_curve_uniform(curve.get(), 4, 1, true));
    ASSERT_EQ(line->cvCount(), 5);
    const double length = zq_len_bs(curve.get(), 1e-6);
    for (int i = 0; i < 5; ++i) {
        double P[3];
        zq_crvp_fs_bs(curve.get(), length * i / 4, 1e-6, P, nullptr);
        EXPECT_LT(zq_v_dist(P, line->cv(i), 3), 1e-4);
    }
}

TEST(Rebuild, MatchingFindsWhatFits) {
    const Spline curve = makeSpline({3, 3, false, Clamped}),
                 reference = makeSpline({3, 2, true, Clamped}, 11, 9);
    zq_bs_chv_ln(reference.get(), 5, 6);
    const Spline finer(zq_bs_copy(curve.get()));
    zq_bs_chv_ln(finer.get(), 5, 6);
    zq_bs_kn_refine_eps(finer.get(), reference.get(), 1e-9);
    zq_bs_knmlt_compat_eps(finer.get(), reference.get(), 1e-9);
    // The reference has all the curve's knots now: nothing is lost.
    const Spline same(MC_rebuild_curve_match(curve.get(), reference.get(), true));
    EXPECT_EQ(same->knots, reference->knots);
    EXPECT_LT(deviation(*same, *finer), 1e-8);
}

TEST(Rebuild, MultipleKnotsBecomeSingle) {
    const Spline curve = makeSpline({3, 3, false, Clamped}), once(MC_remove_multiknots(curve.get(), true));
    EXPECT_EQ(once->spans, curve->spans - 1);
    EXPECT_LT(endsApart(*curve, *once), 1e-12);
    const Spline again(MC_remove_multiknots(once.get(), true));
    EXPECT_EQ(again->cvs, once->cvs);
    EXPECT_EQ(MC_remove_multiknots(nullptr, true), nullptr);
}
