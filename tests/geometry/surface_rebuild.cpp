/*
 * Tests rebuilding surfaces on other knots and degrees: taking over a layout, spacing spans
 * evenly, removing multiple knots and turning shapes into cubics without weights. A test usually
 * copies or rebuilds a surface and measures the greatest distance between old and new with
 * deviation, through a map of the parameters where the domains differ. Some calls return a new
 * surface and report their error through a pointer; the cubic rebuilds change their argument in
 * place and return whether the tolerance was met. Expected bounds often lie a little above the
 * tolerance passed in, because the test measures at places of its own.
 */
#include "shapes/rebuild/surface_rebuild.h"

#include "../nurbs/surface_fixtures.h"
#include "nurbs/faces/faces.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/surfaces/primitives.h"
#include "shapes/patchworks/join_surfaces.h"
#include "shapes/rebuild/plain_cubic.h"
#include "shapes/weights.h"

using namespace surface_tests;
using enum Kind::Ends;

namespace {

const double O[] = {0, 0, 0}, Z[] = {0, 0, 1};
constexpr double kNear = 1e-3;

// Counts the inner knots that equal the one before them, so a triple knot adds 2 and a double one
// adds 1. The loop leaves out the repeated knots at both clamped ends.
int multipleKnots(const zq_surface::Direction& d) {
    int count = 0;
    for (int i = d.degree; i < d.knotCount() - d.degree; ++i) count += d.knots[i] == d.knots[i - 1];
    return count;
}

}  // namespace

TEST(SurfaceRebuild, TakesOverAnotherLayout) {
    // On finer knots the shape stays, weights and all; on coarser ones the corners do.
    for (const bool rational : {false, true}) {
        const Surface s = makeSurface({3, 3, rational, Clamped}, {2, 3, rational, Clamped});
        Surface finer(zq_srf_copy(s.get()));
        // Raising the degree and adding a knot change the layout but not the shape, so a surface
        // on this layout can match the old one to rounding.
        zq_srf_up_mu_mv(finer.get(), 4, 3);
        zq_srf_add_kn(0.3 * finer->u.end() + 0.7 * finer->u.start(), 1, 0, finer.get(), 1e-9);
        // Spoils the model's own points and weights. A rebuild that took more from it than the
        // knots and degrees would miss the source shape.
        for (double& c : finer->cvs) c += 1;
        zq_srf_chv_lnu(finer.get(), 5, 7);
        double off = 1;
        const auto same = MS_rebuild_srf_match(s.get(), finer.get(), kNear, &off);
        ASSERT_TRUE(same);
        EXPECT_LT(off, 1e-9);
        EXPECT_EQ(same->u.knots, finer->u.knots);
        const auto toDomain = [&](double u, double v) {
            return std::pair(std::lerp(5, 7, (u - s->u.start()) / (s->u.end() - s->u.start())), v);
        };
        EXPECT_LT(deviation(*s, *same, toDomain), 1e-9);

        // Degree 3 with two spans in u; the empty layout leaves v as it is, which the knots of v
        // confirm.
        const auto coarse = MS_rebuild_srf_uniform(s.get(), {3, 2}, {}, kNear, &off);
        EXPECT_EQ(coarse->u.spans, 2);
        EXPECT_EQ(coarse->v.knots, s->v.knots);
        // The reported error is an estimate, so it may differ from the measured one by half its
        // own size.
        EXPECT_NEAR(off, deviation(*s, *coarse), 0.5 * off);
        double P[3], Q[3];
        // However coarse the layout, this corner has to stay in place.
        zq_eval_srf_0(s->u.end(), s->v.start(), s.get(), P);
        zq_eval_srf_0(s->u.end(), s->v.start(), coarse.get(), Q);
        EXPECT_LT(zq_v_dist(P, Q, 3), 1e-9);
    }
    EXPECT_FALSE(MS_rebuild_srf_match(nullptr, nullptr, kNear));
}

/// Waves of height 1 take more than that. Edges that kept their slopes would throw the inside 5 high.
TEST(SurfaceRebuild, TooFewSpansStayNear) {
    // Degree 3 with 6 spans has 6 + 3 = 9 control points each way, which is kRows.
    const Surface waves = makeSurface({3, 3, false, Clamped}, {3, 3, false, Clamped}, 6, 6);
    constexpr int kRows = 9;
    for (int i = 0; i < kRows; ++i)
        for (int j = 0; j < kRows; ++j) {
            const double x = 10. * i / (kRows - 1), y = 10. * j / (kRows - 1);
            double* cv = waves->cv(i, j);
            cv[0] = x, cv[1] = y, cv[2] = std::sin(x) * std::cos(y / 2);
        }
    zq_boxdel(waves.get());
    double off = 0;
    // One cubic span each way can't follow sin(x) over 10 units. The error may reach about the
    // height of the waves, but not more.
    ASSERT_TRUE(MS_rebuild_srf_uniform(waves.get(), {3, 1}, {3, 1}, kNear, &off));
    EXPECT_LT(off, 1.1);
}

TEST(SurfaceRebuild, PolesAndSeamsStay) {
    const Surface sphere(zq_srf_sph(O, 3));
    double off = 0;
    // An even cubic without the sphere's layout comes within 0.045 on a radius of 3. The flags for
    // the poles and the closed direction must survive.
    const auto even = MS_rebuild_srf_uniform(sphere.get(), {3, 8}, {3, 6}, kNear, &off);
    ASSERT_TRUE(even);
    EXPECT_LT(off, 0.045);
    EXPECT_EQ(even->v.pole, 3);
    EXPECT_EQ(even->u.form, ZQ_FORM_CLOSED);
}

TEST(SurfaceRebuild, MultipleKnotsGo) {
    Surface s = makeSurface({3, 3, false, Clamped}, {3, 3, false, Clamped});
    // Simple knots first, so the ones added below are the sole multiple knots. The copy taken next
    // is the shape to compare with, as adding knots moves nothing.
    zq_set_srf_sim_knu(s.get()), zq_set_srf_sim_knv(s.get());
    const Surface simple(zq_srf_copy(s.get()));
    zq_srf_add_kn(2, 3, 0, s.get(), 1e-9);
    zq_srf_add_kn(3, 2, 1, s.get(), 1e-9);
    double off = 1;
    // Cleans u and leaves v, where the double knot at 3 still counts as 1.
    const auto inU = MS_remove_multiknots(s.get(), true, false, kNear, &off);
    EXPECT_LT(off, 1e-9);
    EXPECT_EQ(multipleKnots(inU->u), 0);
    EXPECT_EQ(multipleKnots(inU->v), 1);
    EXPECT_LT(deviation(*simple, *inU), 1e-9);

    // One by one: where a surface was cut and joined again, and where only one side has moved since, which stays as it is
    const Surface moved(zq_srf_copy(s.get()));
    zq_srf_add_kn(2, 3, 0, moved.get(), 1e-9);
    // Lifts the control points before the knot at 2, more the nearer they are to it. The point on
    // the triple knot stays, so the surface gets a crease there but no gap.
    for (int j = 0; j < moved->v.cvCount(); ++j)
        for (int i = 0; moved->u.knots[i] < 2; ++i) moved->cv(i, j)[2] += 0.1 * i;
    for (const bool keepsBehind : {false, true}) {
        // Nothing has moved in this surface, so the knot can become simple within 1e-9 whichever
        // side is kept.
        const auto smooth = MS_smooth_multiple_knot(s.get(), 2, false, keepsBehind, 1e-9);
        ASSERT_TRUE(smooth);
        EXPECT_LT(deviation(*simple, *smooth), 1e-9);
        EXPECT_EQ(multipleKnots(smooth->u), 0);

        // Here the crease has to be smoothed out, so one side must give way, by less than 0.5.
        const auto beside = MS_smooth_multiple_knot(moved.get(), 2, false, keepsBehind, 0.5);
        ASSERT_TRUE(beside);
        EXPECT_EQ(multipleKnots(beside->u), 0);
        // Both copies are cut down to the side that was to be kept: from 2 to the end if
        // keepsBehind, otherwise from the start to 2. There they must agree to 1e-9, while the
        // whole may differ by up to 0.5.
        const Surface kept(zq_srf_copy(beside.get())), was(zq_srf_copy(moved.get()));
        for (const Surface* each : {&kept, &was})
            nurbs::partIn(**each, false, keepsBehind ? 2 : moved->u.start(),
                          keepsBehind ? moved->u.end() : 2);
        EXPECT_LT(deviation(*was, *kept), 1e-9);
        EXPECT_LT(deviation(*moved, *beside), 0.5);
    }
    // Neither a parameter without a multiple knot nor the end of the domain can be smoothed, and
    // both give null even with a wide tolerance.
    EXPECT_FALSE(MS_smooth_multiple_knot(s.get(), 1, false, false, 1));
    EXPECT_FALSE(MS_smooth_multiple_knot(s.get(), s->u.end(), false, false, 1));
    for (const bool inV : {false, true}) {
        const Surface a(zq_srf_copy(simple.get())), b(zq_srf_copy(simple.get()));
        // Cuts inside a span, at 2.5, where the surface had no knot. Joining has to bring back the
        // shape in both directions.
        nurbs::partIn(*a, inV, 0, 2.5), nurbs::partIn(*b, inV, 2.5, nurbs::directionOf(*simple, inV).end());
        EXPECT_LT(deviation(*simple, *MS_join_surfaces(a.get(), b.get(), inV, 3)), 1e-9);
        // With 1 as the last argument the seam must also have no multiple knot left; with 3 just
        // the shape is checked.
        const auto joined = MS_join_surfaces(a.get(), b.get(), inV, 1);
        EXPECT_LT(deviation(*simple, *joined), 1e-9);
        EXPECT_EQ(multipleKnots(nurbs::directionOf(*joined, inV)), 0);
    }
}

TEST(PlainCubic, KeepsShapesWithinTheTolerances) {
    // The second value limits how far normals may turn, in radians. Two normals never differ by
    // more than pi, so 4 leaves the distance as the sole limit.
    const PlainCubicTask task{1e-3, 4}, withAngle{1e-3, 0.01};
    const Surface shapes[] = {Surface(zq_srf_tor(O, Z, 10, 3)),
                              makeSurface({5, 3, false, Clamped}, {3, 3, false, Clamped})};
    for (const Surface& s : shapes)
        for (const PlainCubic how : {PlainCubic::Fit, PlainCubic::Hermite}) {
            const Surface plain(zq_srf_copy(s.get()));
            EXPECT_TRUE(MS_rebuild_nonrat_cubic(plain.get(), how, s->rational ? withAngle : task));
            EXPECT_EQ(MS_query_rational(plain.get(), 0), 0);
            // The result still stores weights, though the query above finds none that matter. Code
            // that reads the points must go by this field.
            EXPECT_EQ(plain->rational, 1);
            // One direction may end up below degree 3, so the larger of the two is checked.
            EXPECT_EQ(std::max(plain->u.degree, plain->v.degree), 3);
            EXPECT_LT(deviation(*s, *plain), 1.2e-3) << int(how);
        }
    // What is plain already stays, but for weights that mean nothing.
    const Surface bicubic = makeSurface({3, 3, false, Clamped}, {1, 3, false, Clamped}),
                  same(zq_srf_copy(bicubic.get()));
    zq_srf_to_rat(same.get());
    // A weight that differs from 1 by 5e-6 counts as noise: it is set to exactly 1 and the knots
    // are not touched.
    same->cvs[3] = 1 + 5e-6;
    EXPECT_TRUE(MS_rebuild_nonrat_cubic(same.get(), PlainCubic::Hermite, task));
    EXPECT_EQ(same->u.knots, bicubic->u.knots);
    EXPECT_EQ(same->cvs[3], 1);
    // A tolerance that can't be met is told.
    const Surface torus(zq_srf_copy(shapes[0].get()));
    // 1e-15 is below the rounding of doubles at this size, so the answer is false. The surface is
    // changed all the same and is left as a cubic.
    EXPECT_FALSE(MS_rebuild_nonrat_cubic(torus.get(), PlainCubic::Hermite, {1e-15, 4}));
    EXPECT_EQ(torus->u.degree, 3);
    EXPECT_FALSE(MS_shell_rebuild_nonrat_cubic(nullptr, PlainCubic::Fit, task));
}

/// A knot more where it is needed, and no more than that.
TEST(PlainCubic, TakesFewPatches) {
    // The last number is the largest count of spans allowed in each direction: 45 for 10 spans of
    // degree 5, 125 for 24 spans of degree 7.
    for (const auto& [degree, spans, most] : {std::tuple{5, 10, 45}, {7, 24, 125}}) {
        const Surface s(zq_bld_srf(3, degree, degree, spans, spans, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN));
        zq_set_srf_sim_knu(s.get()), zq_set_srf_sim_knv(s.get());
        // Both directions have the same degree and spans, so one count serves for both: 10 + 5 =
        // 15 points in the first case.
        const int last = s->u.cvCount() - 1;
        for (int j = 0; j <= last; ++j)
            for (int i = 0; i <= last; ++i) {
                double* cv = s->cv(i, j);
                cv[0] = 100. * i / last, cv[1] = 100. * j / last;
                cv[2] = 5 * std::sin(0.1 * cv[0]) * std::cos(0.08 * cv[1]);
            }
        const Surface plain(zq_srf_copy(s.get()));
        EXPECT_TRUE(MS_rebuild_nonrat_cubic(plain.get(), PlainCubic::Hermite, {1e-3, 4}));
        EXPECT_LT(deviation(*s, *plain), 1.1e-3);
        EXPECT_LE(zq_n_spu_in_srf(plain.get()), most);
        EXPECT_LE(zq_n_spv_in_srf(plain.get()), most);
    }
}

TEST(PlainCubic, FilletsKeepTheirRails) {
    // A quarter of a tube: u runs along it, v across.
    const double start[] = {1, 0, 0};
    const Surface tube(zq_srf_tor_seg(O, Z, 10, 2, start, 0, 2, 0, M_PI / 2)), plain(zq_srf_copy(tube.get()));
    ASSERT_TRUE(MS_rebuild_nonrat_cubic(plain.get(), PlainCubic::Fillet, {1e-4, 0.01}));
    EXPECT_EQ(zq_n_spv_in_srf(plain.get()), zq_n_spv_in_srf(tube.get())) << "nothing is added across";
    // Checks both long borders, the rails, where a fillet touches its neighbours: places within
    // the distance, and normals within the angle so the join stays smooth.
    for (int i = 0; i <= 200; ++i)
        for (const double v : {tube->v.start(), tube->v.end()}) {
            const double u = std::lerp(tube->u.start(), tube->u.end(), i / 200.0);
            double P[3], Q[3], M[3], N[3];
            zq_eval_srf_0_n(u, v, tube.get(), P, M), zq_eval_srf_0_n(u, v, plain.get(), Q, N);
            EXPECT_LT(zq_v_dist(P, Q, 3), 1.1e-4);
            // For small angles the distance between two unit normals is nearly the angle in
            // radians, so 0.011 belongs to the 0.01 asked for.
            EXPECT_LT(zq_v_dist(M, N, 3), 0.011);
        }
}
