/*
 * Builds models from curves and surfaces, adds conditions and solves them, then evaluates the same
 * objects, since solving writes the result back into them. Hard conditions have to hold to
 * rounding, soft ones only pull with their weight, and a pull towards the old shape settles
 * whatever the others leave open. The tests go from single curves over held edges, periodic forms
 * and poles to two joined surfaces and a solved model that goes on following its symbols. Refused
 * input comes back as -1, and a condition that adds nothing as ZQ_MVLS_DEPENDENT.
 */
#include "nurbs/fitting/least_squares.h"

#include "nurbs/fitting/fit.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/surfaces/primitives.h"
#include "surface_fixtures.h"

using enum Kind::Ends;

namespace {

double distanceAt(const zq_surface* s, double u, double v, const double* target) {
    double P[3];
    return zq_eval_srf_0(u, v, s, P) == 0 ? zq_v_dist(P, target, 3) : HUGE_VAL;
}

}  // namespace

TEST(LeastSquares, HardConditionsHoldAndSoftOnesComeNear) {
    for (const bool rational : {false, true}) {
        const Spline s = makeSpline({3, 3, rational, Clamped}, 12);
        const double a = s->start(), b = s->end(), middle = 0.37 * a + 0.63 * b;
        const double P[] = {5, 6, 7}, D[] = {1, 0, -2}, along[] = {0, 1, 1};
        const auto model = zq_mvls_ob(s.get());
        // The braces hold the object's number, u, v and the order of the derivative in u. A curve
        // has no v, so 0 stands there.
        EXPECT_EQ(zq_mvls_hc_dp(model.get(), {0, a, 0}, P), 0);
        EXPECT_EQ(zq_mvls_hc_dp(model.get(), {0, a, 0, 1}, D), 0);
        EXPECT_EQ(zq_mvls_hc_dp(model.get(), {0, middle, 0, 2}, D), 0);
        // A soft condition, but with a weight of 1e6 against 1 for the targets below. It asks for
        // a direction and no length, so the check at the end looks only for x near 0 and y near z.
        EXPECT_EQ(zq_mvls_parallel_s(model.get(), {0, b, 0, 1}, along, 1e6), 0);
        for (int i = 0; i <= 60; ++i) {
            // These pull against the hard conditions: at the start they want z = 0, where P has 7.
            const double t = a + (b - a) * i / 60, target[] = {10 * t, std::sin(t), 0};
            EXPECT_EQ(zq_mvls_sc_dp(model.get(), {0, t, 0}, target, 1), 0);
        }
        EXPECT_EQ(zq_mvls_solve(model.get()), 0);

        double at[9];
        nurbs::evaluate(nurbs::SplineView(*s), a, 1, at);
        EXPECT_LT(zq_v_dist(at, P, 3) + zq_v_dist(at + 3, D, 3), 1e-10);
        nurbs::evaluate(nurbs::SplineView(*s), middle, 2, at);
        EXPECT_LT(zq_v_dist(at + 6, D, 3), 1e-10);
        nurbs::evaluate(nurbs::SplineView(*s), b, 1, at, nurbs::Side::Left);
        EXPECT_LT(std::abs(at[3]) + std::abs(at[4] - at[5]), 1e-3);
    }
}

TEST(LeastSquares, AgreeWithTheFitOnGivenKnots) {
    const Spline s = makeSpline({3, 3, false, Clamped}, 9), fitted(zq_bs_copy(s.get()));
    std::mt19937 engine(1);
    std::uniform_real_distribution<double> unit(-1, 1);
    std::vector<std::array<double, 3>> targets(80);
    std::vector<const double*> points;
    std::vector<double> parameters;
    const auto model = zq_mvls_ob(s.get());
    for (size_t i = 0; i < targets.size(); ++i) {
        targets[i] = {10 * unit(engine), unit(engine), unit(engine)};
        points.push_back(targets[i].data());
        parameters.push_back(s->start() + (s->end() - s->start()) * (i + 0.5) / 80);
        zq_mvls_at_pt_s(model.get(), {0, parameters[i]}, points[i], 1);
    }
    // The same smoothing weight as in the fit below; with another one the two would minimise
    // different sums.
    EXPECT_EQ(zq_haze_bs_smooth(model.get(), 0, 0.01), 0);
    EXPECT_EQ(zq_mvls_solve(model.get()), 0);
    EXPECT_EQ(zq_bs_lsq_fit_1(fitted.get(), 80, points.data(), parameters.data(), {}, 0.01), 0);
    EXPECT_LT(deviation(*s, *fitted), 1e-7);
}

TEST(LeastSquares, PointsMoveWhileEdgesStay) {
    for (const int rows : {1, 2, 3}) {
        const Surface s = makeSurface({3, 3, true, Clamped}, {4, 3, true, Clamped}, 9, 8),
                      before(zq_srf_copy(s.get()));
        const double u = (s->u.start() + s->u.end()) / 2, v = (s->v.start() + s->v.end()) / 2,
                     target[] = {1, 2, 30};
        const auto model = zq_mvls_ob(s.get());
        // Holds rows of control points along three sides. The 0 leaves the side at the start of u
        // free, as the check below spells out.
        EXPECT_EQ(zq_mvls_con_srf_bnd_1(model.get(), 0, rows, rows, rows, 0), 0);
        EXPECT_EQ(zq_mvls_fix(model.get()), 0);
        EXPECT_EQ(zq_mvls_at_pt_h(model.get(), {0, u, v}, target), 0);
        EXPECT_EQ(zq_mvls_haze_same(model.get(), 0, 1), 0);
        EXPECT_EQ(zq_mvls_solve(model.get()), 0);
        EXPECT_LT(distanceAt(s.get(), u, v, target), 1e-10);
        for (int j = 0; j < s->v.cvCount(); ++j)
            for (int i = 0; i < s->u.cvCount(); ++i) {
                const bool held = j < rows || j >= s->v.cvCount() - rows || i >= s->u.cvCount() - rows;
                if (held) {
                    // Four numbers, so the weights of the held points have to stay as well.
                    EXPECT_LT(zq_v_dist(s->cv(i, j), before->cv(i, j), 4), 1e-13);
                }
            }
    }
}

TEST(LeastSquares, WithoutAPullNothingMoves) {
    const Surface s = makeSurface({3, 3, true, Periodic}, {3, 3, true, Clamped}),
                  before(zq_srf_copy(s.get()));
    const auto model = zq_mvls_ob(s.get());
    zq_mvls_haze_same(model.get(), 0, 1);
    EXPECT_EQ(zq_mvls_solve(model.get()), 0);
    EXPECT_LT(deviation(*before, *s), 1e-12);
}

TEST(LeastSquares, FormsAndPolesStay) {
    const double O[] = {0, 0, 0}, out[] = {0, 15, 2};
    const Surface sphere(zq_srf_sph(O, 10)),
        ring = makeSurface({3, 3, true, Periodic}, {3, 3, true, Periodic}, 8, 7);
    for (zq_surface* s : {sphere.get(), ring.get()}) {
        const int formU = s->u.form, formV = s->v.form;
        const auto model = zq_mvls_ob(s);
        EXPECT_EQ(zq_mvls_eq_srf_form_pole(model.get(), 0), 0);
        // The pull is right at the start of u, on the seam, where both ends of the surface have to
        // move together to stay closed.
        EXPECT_EQ(zq_mvls_at_pt_h(model.get(), {0, s->u.start(), 0.4 * s->v.start() + 0.6 * s->v.end()}, out),
                  0);
        zq_mvls_haze_same(model.get(), 0, 1);
        EXPECT_EQ(zq_mvls_solve(model.get()), 0);
        EXPECT_LT(distanceAt(s, s->u.start(), 0.4 * s->v.start() + 0.6 * s->v.end(), out), 1e-10);
        int u, v;
        zq_q_srfp(s, 1e-9, 1e-9, &u, &v);
        EXPECT_EQ(u, formU);
        EXPECT_EQ(v, formV);
        if (s == sphere.get()) {
            EXPECT_EQ(zq_q_srf_sing(s, 0) + zq_q_srf_sing(s, 2), 2);
        }
    }
}

TEST(LeastSquares, NormalsTurnWhereAsked) {
    const Surface s = makeSurface({3, 3, false, Clamped}, {3, 3, false, Clamped});
    const double u = 1.1, v = 1.3, normal[] = {0.6, 0, 0.8};
    const auto model = zq_mvls_ob(s.get());
    EXPECT_EQ(zq_mvls_srf_N_h(model.get(), {0, u, v}, normal), 0);
    zq_mvls_haze_same(model.get(), 0, 1);
    EXPECT_EQ(zq_mvls_solve(model.get()), 0);
    double N[3];
    zq_eval_srf_n(u, v, s.get(), N);
    // Either direction will do: the normal may come out as the opposite of the one asked for.
    EXPECT_NEAR(std::abs(zq_v_dot(N, normal, 3)), 1, 1e-12);
}

TEST(LeastSquares, NeighboursStayTangentWhileOneIsPulled) {
    // Two halves of one surface, with different knots along the joint.
    Surface a = makeSurface({3, 3, false, Clamped}, {3, 3, false, Clamped}, 8, 5);
    // Ownership is given up because the division gets the pointer's address and may replace it.
    // Afterwards a takes over the first half again, and b the second.
    zq_surface *whole = a.release(), *behind = nullptr;
    ASSERT_EQ(zq_srf_div(whole->u.knots[6], 1, &whole, &behind), 0);
    a.reset(whole);
    const Surface b(behind);
    // Only b gets this knot, so the control points on both sides of the joint no longer pair up.
    zq_srf_add_knv(0.9, 1, b.get(), 1e-9);

    zq_ob* const both[] = {a.get(), b.get()};
    const auto model = zq_mvls_obs(both);
    const double joint = a->u.end(), target[] = {3, 3, 20};
    for (int i = 0; i <= 40; ++i)
        for (const int order : {0, 1}) {
            const double v = a->v.start() + (a->v.end() - a->v.start()) * i / 40;
            ZqEquation equal;
            // a's value times 1 plus b's times -1 is 0: the places agree for order 0, the
            // derivatives across the joint for order 1.
            zq_mvls_peq_dPi(equal, {0, joint, v, order}, 1);
            zq_mvls_peq_dPi(equal, {1, joint, v, order}, -1);
            const int status = zq_mvls_submit_hc(model.get(), equal);
            // Past some number of places, a further one follows from those before it and is
            // reported as dependent.
            ASSERT_TRUE(status == 0 || status == ZQ_MVLS_DEPENDENT);
        }
    ASSERT_EQ(zq_mvls_at_pt_h(model.get(), {0, joint, 2}, target), 0);
    for (const int object : {0, 1})
        zq_mvls_haze_same(model.get(), object, 1), zq_haze_srf_smooth(model.get(), object, 1e-9);
    ASSERT_EQ(zq_mvls_solve(model.get()), 0);
    EXPECT_LT(distanceAt(b.get(), joint, 2, target), 1e-9);
    // 98 places that, but for the two ends, fall between the 41 where equality was asked for.
    for (int i = 0; i <= 97; ++i) {
        const double v = a->v.start() + (a->v.end() - a->v.start()) * i / 97;
        double P[9], Q[9];
        nurbs::evaluate(nurbs::SurfaceView(*a), joint, v, 1, P, nurbs::Side::Left);
        nurbs::evaluate(nurbs::SurfaceView(*b), joint, v, 1, Q);
        ASSERT_LT(zq_v_dist(P, Q, 9), 1e-8) << v;
    }
}

TEST(LeastSquares, SymbolsMoveASolvedModel) {
    const Spline s = makeSpline({3, 3, true, Clamped}, 10), before(zq_bs_copy(s.get()));
    const double at[] = {2.2, 6.1};
    auto model = zq_mvls_ob(s.get());
    for (const int k : {0, 1}) {
        ZqEquation follows;
        // The point at at[k] minus symbol k is 0, so the curve goes where the symbol says.
        zq_mvls_peq_dPi(follows, {0, at[k]}, 1);
        zq_mvls_peq_sym(follows, k, -1);
        ASSERT_EQ(zq_mvls_submit_hc(model.get(), follows), 0);
        // Another one for the same place has nothing left to move.
        follows.symbols[0].number = 7;
        EXPECT_EQ(zq_mvls_submit_hc(model.get(), follows), ZQ_MVLS_DEPENDENT);
    }
    zq_mvls_haze_same(model.get(), 0, 1);
    const ZqModification modification = zq_mvls_solve_sym(model.get());
    ASSERT_TRUE(modification);
    model.reset();
    // Solving alone moves nothing, not even by rounding. Only setting a symbol does, and that has
    // to work without the model.
    EXPECT_EQ(deviation(*before, *s), 0);

    double P[3], stays[3];
    zq_eval_bs_0(at[1], before.get(), stays);
    // Targets are places, not steps: the second has to give (-4, 0, 9), not (-3, 2, 12).
    for (const auto& target : {std::array{1.0, 2.0, 3.0}, {-4.0, 0.0, 9.0}}) {
        EXPECT_EQ(zq_mvls_mod_set(modification.get(), 0, target.data()), 0);
        zq_eval_bs_0(at[0], s.get(), P);
        EXPECT_LT(zq_v_dist(P, target.data(), 3), 1e-10);
        zq_eval_bs_0(at[1], s.get(), P);
        EXPECT_LT(zq_v_dist(P, stays, 3), 1e-10);
    }
    EXPECT_EQ(zq_mvls_mod_set(modification.get(), 12, P), -1);
}

TEST(LeastSquares, WhatMakesNoSenseIsRefused) {
    EXPECT_EQ(zq_mvls_ob(nullptr), nullptr);
    const Spline s = makeSpline({3, 3, false, Clamped});
    const auto model = zq_mvls_ob(s.get());
    const double P[] = {1, 2, 3}, nan[] = {0, NAN, 0};
    // The curve has 7 + 3 = 10 control points, so 99 is none of them.
    EXPECT_EQ(zq_mvls_con_mx(model.get(), 0, 99), -1);
    EXPECT_EQ(zq_mvls_con_mx(model.get(), 1, 0), -1);
    EXPECT_EQ(zq_mvls_sc_dp(model.get(), {0, 1}, nan, 1), -1);
    EXPECT_EQ(zq_mvls_sc_dp(model.get(), {0, NAN}, P, 1), -1);
    EXPECT_EQ(zq_mvls_sc_dp(model.get(), {0, 1}, P, -1), -1);
    EXPECT_EQ(zq_mvls_srf_N_s(model.get(), {0, 1}, P, 1), -1);
    // Holds the whole curve: with nothing left to solve for, fixing gives -1 and even a hard point
    // is only dependent, yet solving still succeeds.
    EXPECT_EQ(zq_mvls_con_mvs(model.get(), 0), 0);
    EXPECT_EQ(zq_mvls_fix(model.get()), -1);
    EXPECT_EQ(zq_mvls_hc_dp(model.get(), {0, 1}, P), ZQ_MVLS_DEPENDENT);
    EXPECT_EQ(zq_mvls_var_mx(model.get(), 0, 0), -1);  // too late
    EXPECT_EQ(zq_mvls_solve(model.get()), 0);
}
