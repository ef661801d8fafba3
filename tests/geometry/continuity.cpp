/*
 * Holds the continuity functions against formulas written out here. Derivatives are read from a
 * spline's start or composed from a target and factors, and their curvature vectors are compared,
 * since these do not depend on the speed of the parameter. The deviation measure is a setting that
 * outlasts a call, so the first test puts back what it found.
 */
#include "shapes/chains/continuity.h"

#include "../nurbs/fixtures.h"
#include "nurbs/numbers/vectors.h"
#include "shapes/curves/end_derivatives.h"

using enum Kind::Ends;
using qxLinear::Vector;

namespace {

// The double cross product drops the part of the second derivative along the tangent: (2, 0, 0)
// and (5, 4, 0) give (0, 16, 0) / 16 = (0, 1, 0). The first derivative must not be zero, as it
// divides.
Vector curvature(const MO_EndDerivatives& d) {
    const double speed2 = d.first.length2();
    return cross(cross(d.first, d.second), d.first) / (speed2 * speed2);
}

MO_EndDerivatives startOf(const zq_spline& s) {
    double P[3], first[3], second[3];
    zq_eval_bs_2(s.start(), &s, P, first, second);
    return {Vector(first), Vector(second)};
}

}  // namespace

TEST(G2Deviation, HasThreeMeasures) {
    const int before = MO_get_G2_deviation_mode();
    struct Case {
        int mode;
        double a, b, deviation;
    };
    // Signs do not count: 0.5 and -0.5 differ by 0. For 2 and 1 the difference over the larger is
    // 0.5, for 3 and 1 the difference over the mean is 2 / 2 = 1. Mode 7 is none of the three and
    // has to act like the mean.
    for (const Case& c :
         {Case{G2_DIFFERENCE, 0.5, -0.5, 0}, Case{G2_DIFFERENCE, 2, 1, 1}, Case{G2_LARGER, 2, 1, 0.5},
          Case{G2_LARGER, 1, 1 + 1e-10, 0}, Case{G2_MEAN, 3, 1, 1}, Case{G2_MEAN, 0, 0, 0},
          Case{G2_MEAN, 1e6, 3e6, 0}, Case{7, 3, 1, 1}}) {
        MO_set_G2_deviation_mode(c.mode);
        EXPECT_NEAR(MO_G2_deviation(c.a, c.b), c.deviation, 1e-15);
        EXPECT_NEAR(MO_G2_deviation(c.b, c.a), c.deviation, 1e-15);
    }
    // The loop leaves mode 7 set, and the 1 expected here depends on that; the plain difference
    // would be 2.
    double deviation;
    EXPECT_FALSE(MO_G2_within(3, 1, 0.5, &deviation));
    EXPECT_EQ(deviation, 1);
    EXPECT_TRUE(MO_G2_within(3, 1, 0.5, nullptr, 0.9));
    MO_set_G2_deviation_mode(before);
}

TEST(Continuity, EndsTakeTheTargetsTangentAndCurvature) {
    for (const bool rational : {false, true})
        for (unsigned seed = 1; seed < 9; ++seed) {
            const Spline s = makeSpline({3, 3, rational, Clamped}, 7, seed),
                         other = makeSpline({3, 3, rational, Clamped}, 7, seed + 20);
            const MO_EndDerivatives present = startOf(*s);
            const MO_ContinuityTarget target{startOf(*other), {}};
            const SplineEnd end = MO_spline_end(*s, 0);
            // Checks that the composed derivatives keep the target's direction and curvature, then
            // returns how far the second and third vertices have to move for them.
            const auto moved = [&](const MO_ContinuityFactors& factors) {
                const MO_EndDerivatives made = MO_continuity_compose(target, factors);
                EXPECT_LT(cross(made.first, target.along.first).length(),
                          1e-9 * made.first.length() * target.along.first.length());
                EXPECT_LT((curvature(made) - curvature(target.along)).length(),
                          1e-9 * (1 + curvature(made).length()));
                double cvs[2][4], sum = 0;
                for (const int i : {0, 1}) std::copy_n(s->cv(i + 1), s->stride(), cvs[i]);
                MO_cv2_from_deriv2(end, s->cv(0), made.first.data(), made.second.data(), cvs[0], cvs[1]);
                for (const int i : {0, 1}) {
                    const double w = rational ? cvs[i][3] : 1;
                    // Rational vertices are stored multiplied by their weight, so the distance is
                    // divided by it to be one in space.
                    sum += zq_v_dist(cvs[i], s->cv(i + 1), 3) / w;
                }
                return sum;
            };
            const double plain = moved(MO_continuity_target_derivs(present, target, 2));
            const double searched =
                moved(MO_continuity_target_search(end, s->cv(0), s->cv(1), s->cv(2), target));
            // The search may not move the vertices further than the direct solution does, apart
            // from rounding.
            EXPECT_LE(searched, plain * (1 + 1e-6)) << seed;
        }
}

TEST(Continuity, SurfacesLeaveRoomAcross) {
    // An end that lies on the surface keeps what it has.
    const MO_ContinuityTarget target{{{1, 0, 0}, {0, 0, 1}},
                                     MO_ContinuityTarget::Across{{0, 2, 0}, {0, 0, 3}, {0, 0, 0.5}}};
    // The factors go in by composing and must come out again from the derivatives alone.
    const MO_ContinuityFactors own{0.7, -0.4, 0.3, 0.2};
    const MO_EndDerivatives present = MO_continuity_compose(target, own);
    const MO_ContinuityFactors found = MO_continuity_target_derivs(present, target, 2);
    EXPECT_NEAR(found.alpha, own.alpha, 1e-12);
    EXPECT_NEAR(found.beta, own.beta, 1e-12);
    EXPECT_NEAR(found.gamma, own.gamma, 1e-12);
    EXPECT_NEAR(found.kappa, own.kappa, 1e-12);
    // At right angles to the target there is nothing to follow.
    const MO_ContinuityTarget curve{target.along, {}};
    EXPECT_EQ(MO_continuity_target_derivs({{0, 1, 0}, {0, 0, 0}}, curve, 2).alpha, 0);
}
