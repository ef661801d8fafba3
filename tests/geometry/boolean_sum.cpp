/*
 * Builds wavy surfaces, makes cubic and quintic boolean sums from them or from their edge curves,
 * and compares the sums with their sources at equal parameters. One helper measures the greatest
 * distance on four lines, on the edges or inside them. Inset 0 asks whether the edges are kept,
 * two small insets ask how fast the surfaces part, and a large one reaches the interior. The
 * helper has the builder's ranges written into it, so the two must change together.
 */
#include "shapes/joints/boolean_sum.h"

#include <gtest/gtest.h>

#include <cmath>
#include <utility>

#include "nurbs/build.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/fitting/fit.h"
#include "nurbs/surfaces/surface_forms.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/surfaces/surfaces.h"

namespace {
/// A wavy surface on [1, 4] x [-2, 3], with weights where asked for.
ZqOwned<zq_surface> wavy(int degreeU, int degreeV, int spansU, int spansV, bool rational) {
    ZqOwned<zq_surface> s(
        zq_bld_srf(3, degreeU, degreeV, spansU, spansV, rational, ZQ_FORM_OPEN, ZQ_FORM_OPEN));
    zq_set_srf_sim_knu(s.get());
    zq_set_srf_sim_knv(s.get());
    zq_srf_chv_lnu(s.get(), 1, 4);
    zq_srf_chv_lnv(s.get(), -2, 3);
    for (int j = 0; j < s->v.cvCount(); ++j)
        for (int i = 0; i < s->u.cvCount(); ++i) {
            // Weights stay between 0.7 and 1.3, so none comes near zero. Coordinates are stored
            // already multiplied by their weight.
            const double w = rational ? 1 + 0.3 * std::sin(i + 2 * j) : 1;
            double* P = s->cv(i, j);
            P[0] = w * (i + 0.2 * std::sin(3 * j)), P[1] = w * (j + 0.2 * std::cos(2 * i));
            P[2] = w * std::sin(1.3 * i + 0.7 * i * j);
            if (rational) P[3] = w;
        }
    return s;
}

/// The farthest that points are apart, on lines this far inside each edge.
double apartBeside(const zq_surface& a, const zq_surface& b, double inside) {
    double apart = 0;
    const auto compare = [&](double u, double v) {
        double P[3], Q[3];
        zq_eval_srf_0(u, v, &a, P);
        zq_eval_srf_0(u, v, &b, Q);
        apart = std::max(apart, std::hypot(P[0] - Q[0], P[1] - Q[1], P[2] - Q[2]));
    };
    // Both ends are sampled too: k = 0 gives u = 1, k = 100 gives 2.5 and k = 200 gives 4.
    for (int k = 0; k <= 200; ++k) {
        const double u = 1 + 3 * k / 200., v = -2 + 5 * k / 200.;
        compare(u, -2 + inside), compare(u, 3 - inside), compare(1 + inside, v), compare(4 - inside, v);
    }
    return apart;
}
}  // namespace

// Surfaces that agree in k derivatives part with the power k + 1 of the way from the edge.
TEST(BooleanSum, KeepsDerivativesAlongAllEdges) {
    for (const bool rational : {false, true}) {
        const auto s = wavy(5, 4, 3, 2, rational);
        const ZqOwned<zq_surface> cubic(MS_boolean_sum_cubic(s.get())),
            quintic(MS_boolean_sum_quintic(s.get()));
        ASSERT_TRUE(cubic && quintic);
        for (const auto& [sum, power] : {std::pair(cubic.get(), 2), std::pair(quintic.get(), 3)}) {
            EXPECT_LT(apartBeside(*s, *sum, 0), 1e-12);
            // Doubling the inset multiplies the distance by 2 to the given power: about 4 for the
            // cubic sum, 8 for the quintic one. The logarithm turns that back into 2 or 3.
            const double near = apartBeside(*s, *sum, 1e-3), far = apartBeside(*s, *sum, 2e-3);
            // The ratio below means something only if the distances stand well above rounding
            // error.
            EXPECT_GT(far, 1e-9);
            EXPECT_NEAR(std::log2(far / near), power, 0.05) << "rational " << rational;
        }
    }
}

// Edges and first derivatives fix a single bicubic span, and second derivatives as well fix a
// biquintic one, so the source must come back with as many numbers. Inset 1.1 compares in the
// interior, for instance at u = 2.1 and 2.9.
TEST(BooleanSum, IsTheSurfaceWhereThatHasNothingElse) {
    const auto bicubic = wavy(3, 3, 1, 1, true), biquintic = wavy(5, 5, 1, 1, false);
    const ZqOwned<zq_surface> a(MS_boolean_sum_cubic(bicubic.get())),
        b(MS_boolean_sum_quintic(biquintic.get()));
    ASSERT_TRUE(a && b);
    EXPECT_EQ(a->cvs.size(), bicubic->cvs.size());
    EXPECT_LT(apartBeside(*a, *bicubic, 1.1), 1e-12);
    EXPECT_EQ(b->cvs.size(), biquintic->cvs.size());
    EXPECT_LT(apartBeside(*b, *biquintic, 1.1), 1e-11);
}

TEST(BooleanSum, HandsItsPartsOver) {
    const auto s = wavy(3, 3, 2, 1, false);
    // The slot goes in filled, and the test keeps no other pointer to this copy, so dealing with
    // it is left to the call.
    zq_surface *old = zq_srf_copy(s.get()), *corners = nullptr;
    const double onlyV[] = {-1, 1, 0};
    const ZqOwned<zq_surface> sum(MS_boolean_sum_cubic(s.get(), nullptr, onlyV, {nullptr, &old, &corners}));
    // Owners take the parts before the assertion, which would otherwise leave the test without
    // freeing them.
    const ZqOwned<zq_surface> loftV(old), patch(corners);
    ASSERT_TRUE(sum && loftV && patch);
    EXPECT_EQ(sum->cvs, loftV->cvs);

    // A call that fails for want of a surface must still clear the slot, or the caller would go on
    // using the old pointer.
    zq_surface* stale = zq_srf_copy(s.get());
    EXPECT_EQ(MS_boolean_sum_cubic(nullptr, nullptr, nullptr, {&stale}), nullptr);
    EXPECT_EQ(stale, nullptr);
}

TEST(BooleanSum, RunsBetweenFourCurves) {
    for (const bool rational : {false, true}) {
        const auto s = wavy(3, 4, 2, 3, rational);
        // The edge numbers go round the surface, while the sum takes both u curves first and then
        // both v curves.
        const ZqOwned<zq_spline> startV(zq_bs_srf_e(s.get(), 0)), endU(zq_bs_srf_e(s.get(), 1)),
            endV(zq_bs_srf_e(s.get(), 2)), startU(zq_bs_srf_e(s.get(), 3));
        const double from[] = {0}, to[] = {1}, still[] = {0};
        // The blend has a single coordinate that rises from 0 to 1 with no slope at either end.
        const ZqOwned<zq_spline> blend(zq_bs_cub_ph(from, still, to, still, 1));
        const ZqOwned<zq_surface> sum(MS_boolean_sum_from_curves(startU.get(), endU.get(), startV.get(),
                                                                 endV.get(), blend.get(), blend.get()));
        ASSERT_TRUE(sum);
        EXPECT_LT(apartBeside(*s, *sum, 0), 1e-12);
        // A curve in space cannot stand in for the blend with one coordinate, so no surface comes
        // back.
        EXPECT_FALSE(MS_boolean_sum_from_curves(startU.get(), endU.get(), startV.get(), endV.get(),
                                                startU.get(), blend.get()));
    }
}
