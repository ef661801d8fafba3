/*
 * Checks the operations that change a surface in place: opening, raising the degree, tagging
 * forms, repairing, subdividing, snapping to knots and rebuilding. The usual pattern is to copy
 * the surface, change it, and bound the deviation between both, so that a change of the
 * representation can't pass if it moves the shape. Functions that report failure do so by a return
 * value, and a rebuild that fails has to leave its surface as it was. The last test covers
 * rotation matrices and their inverses.
 */
#include "shapes/surfaces.h"

#include "../nurbs/surface_fixtures.h"
#include "nurbs/numbers/polygon.h"
#include "shapes/matrices.h"
#include "shapes/weights.h"

using enum Kind::Ends;

TEST(ShapeSurfaces, OneDirectionOpensAndTheOtherStays) {
    const Surface s = makeSurface({3, 3, true, Periodic}, {2, 3, true, Periodic});
    const Surface before(MS_copy(s.get()));
    EXPECT_EQ(MS_periodic_convert_to_open_U(s.get()), 0);
    EXPECT_NE(s->u.form, ZQ_FORM_PERIODIC);
    EXPECT_EQ(s->v.form, ZQ_FORM_PERIODIC);
    EXPECT_LT(deviation(*before, *s), 1e-12);
    // The v direction is still periodic here, so its degree is raised without being opened first
    // by the caller. The u direction has to keep its degree meanwhile.
    EXPECT_EQ(MS_raise_degree_V(s.get(), 5), 0);
    EXPECT_EQ(s->u.degree, 3);
    EXPECT_EQ(s->v.degree, 5);
    EXPECT_LT(deviation(*before, *s), 1e-11);
}

TEST(ShapeSurfaces, FormsFollowTheTolerance) {
    const Surface s = makeSurface({3, 3, false, Clamped}, {3, 3, false, Clamped});
    for (int j = 0; j < s->v.cvCount(); ++j) {
        // The last row is made equal to the first one before that is lifted, which leaves a gap of
        // exactly the 1e-3 in z. It lies between the two tolerances below, so the same surface is
        // open for 1e-5 and closed for 1e-2.
        std::copy_n(s->cv(0, j), 3, s->cv(s->u.cvCount() - 1, j));
        s->cv(0, j)[2] += 1e-3;
    }
    EXPECT_EQ(MS_set_formuv(s.get(), 1e-5), 0);
    EXPECT_EQ(s->u.form, ZQ_FORM_OPEN);
    EXPECT_EQ(MS_set_formuv(s.get(), 1e-2), 0);
    EXPECT_EQ(s->u.form, ZQ_FORM_CLOSED);
    EXPECT_EQ(MS_set_formuv(nullptr, 1e-2), -1);
}

TEST(ShapeSurfaces, SurplusRowsGoAndFallenKnotsAreMirrored) {
    const Surface s = makeSurface({3, 3, false, Clamped}, {3, 3, false, Clamped});
    const Surface before(MS_copy(s.get()));
    nurbs::Polygon p = nurbs::polygonOf(*s, true);
    // One knot more than a clamped start needs, and a row of sevens that goes with it. That row
    // has no influence on the shape, so the repair may drop it without moving anything.
    p.knots.insert(p.knots.begin(), p.knots.front());
    p.cvs.insert(p.cvs.begin(), p.size, 7.0);
    ++p.spans;
    nurbs::setPolygon(*s, true, std::move(p));
    MS_verify_surface(s.get());
    EXPECT_LT(deviation(*before, *s), 1e-14);

    // The knot now falls 0.25 below its predecessor. The repair mirrors it at that one, so it
    // comes to lie 0.25 above and the order is restored.
    s->u.knots[4] = s->u.knots[3] - 0.25;
    MS_verify_surface(s.get());
    EXPECT_EQ(s->u.knots[4], s->u.knots[3] + 0.25);
}

TEST(ShapeSurfaces, EverySpanIsHalved) {
    const Surface s = makeSurface({3, 3, true, Clamped}, {2, 3, true, Periodic});
    const Surface before(MS_copy(s.get()));
    // Counted before the call, as the surface is changed in place. The return value is the number
    // of spans that were added, which is the former sum over both directions.
    const int spans = zq_n_spu_in_srf(s.get()) + zq_n_spv_in_srf(s.get());
    EXPECT_EQ(MS_subdivide_spans(s.get()), spans);
    EXPECT_EQ(zq_n_spu_in_srf(s.get()) + zq_n_spv_in_srf(s.get()), 2 * spans);
    EXPECT_LT(deviation(*before, *s), 1e-12);
}

TEST(ShapeSurfaces, ParametersFindTheirKnots) {
    const Surface s = makeSurface({3, 3, false, Clamped}, {2, 2, false, Clamped});
    const double inner = s->u.knots[3], next = s->u.knots[4];
    // The 2 is the multiplicity that is wanted, not the number of knots to add: the knot is there
    // once, so one is inserted and 1 returned. The count just below then finds two.
    ASSERT_EQ(zq_srf_add_knu(inner, 2, s.get(), 1e-9), 1);
    EXPECT_EQ(MS_knot_count_near(inner + 1e-4, s.get(), false, 1e-3), 2);
    EXPECT_EQ(MS_knot_count_near(s->v.start(), s.get(), true, 1e-3), 2);
    EXPECT_EQ(MS_snap_to_knot(s.get(), inner + 1e-8, 1e-6, false), inner);
    EXPECT_EQ(MS_snap_to_knot(s.get(), next - 1e-8, 1e-6, false), next);
    // Halfway between two knots nothing is near enough, and the parameter comes back unchanged.
    // One far outside, as 1e9 below, is brought to the end of the range.
    EXPECT_EQ(MS_snap_to_knot(s.get(), (inner + next) / 2, 1e-6, false), (inner + next) / 2);
    EXPECT_EQ(MS_snap_to_knot(s.get(), 1e9, 1e-6, true), s->v.end());
}

TEST(ShapeSurfaces, NodesAreFoundByTheirKnot) {
    const Surface s = makeSurface({3, 3, false, Clamped}, {2, 3, false, Clamped});
    for (const bool v : {false, true}) {
        const auto& d = nurbs::directionOf(*s, v);
        // Knots are stored without a surplus one at the ends, so a clamped start takes the indices
        // up to degree - 1, and index degree is the first knot inside.
        const double knot = d.knots[d.degree], half = (knot + d.start()) / 2;
        const auto knotAt = [&](double t) {
            const zq_snode* node = MS_find_snode_less_or_equal(s.get(), v, t);
            return v ? *node->knotv : *node->knotu;
        };
        EXPECT_EQ(knotAt(knot), knot);
        EXPECT_EQ(knotAt(half), d.start());
        EXPECT_EQ(knotAt(d.end() + 1), d.end());
        // Below the start no node is less or equal, so there is none to return. Beyond the end it
        // is the last one.
        EXPECT_EQ(MS_find_snode_less_or_equal(s.get(), v, d.start() - 1), nullptr);
    }
}

TEST(ShapeSurfaces, RebuiltOnesHaveEvenSpans) {
    const Surface s = makeSurface({5, 3, true, Clamped}, {3, 3, true, Clamped}, 3, 4);
    const Surface near(MS_copy(s.get())), given(MS_copy(s.get()));
    EXPECT_EQ(MS_rebuild_surface(near.get(), 1e-2, 3, 3, 0, 0, 3), 0);
    EXPECT_LT(deviation(*s, *near), 1e-2);
    EXPECT_EQ(near->rational, 0);
    // Four and six are degree and spans along u, and the last argument of 1 leaves v alone. A
    // rebuild that misses its tolerance returns -1 without having touched the knots; with a
    // tolerance of 10 the same request goes through.
    EXPECT_EQ(MS_rebuild_surface(given.get(), 1e-2, 4, 0, 6, 0, 1), -1) << "so few come nowhere near";
    EXPECT_EQ(given->u.knots, s->u.knots);
    EXPECT_EQ(MS_rebuild_surface(given.get(), 10, 4, 0, 6, 0, 1), 0);
    EXPECT_EQ(given->u.degree, 4);
    EXPECT_EQ(given->u.spans, 6);
    EXPECT_EQ(given->v.knots, s->v.knots);
    EXPECT_EQ(MS_rebuild_surface(nullptr, 1e-2, 3, 3, 1, 1, 3), -1);
}

TEST(ShapeSurfaces, MeasuredPointsAreMetAndNotTheLinesBetweenThem) {
    // 30 by 20 points, whose facets lie up to 0.028 off the shape.
    const auto height = [](double x, double y) { return 5 * std::sin(x / 12) * std::cos(y / 15); };
    const Surface points(zq_bld_srf(3, 1, 1, 29, 19, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN));
    // Knots are set to the x and y of the points, so a parameter is a place. That is what allows
    // evaluating at (x, y) and comparing with height(x, y) further down.
    for (int i = 0; i < 30; ++i) points->u.knots[i] = 2 * i;
    for (int j = 0; j < 20; ++j) points->v.knots[j] = 2 * j;
    for (int i = 0; i < 30; ++i)
        for (int j = 0; j < 20; ++j) {
            const double point[] = {2. * i, 2. * j, height(2 * i, 2 * j)};
            std::copy_n(point, 3, points->cv(i, j));
        }
    for (const int spans : {0, 6}) {
        const Surface smooth(MS_copy(points.get()));
        ASSERT_EQ(MS_rebuild_surface(smooth.get(), 0.004, 3, 3, spans, spans, 3), 0) << spans;
        // A surface that followed the flat facets would need far more spans than this. Together
        // with the bound of 0.006, well below the 0.028 of the facets, it shows that the shape
        // behind the points was met.
        EXPECT_LE(smooth->u.spans, 8);
        for (double x = 0; x <= 58; x += 0.7)
            for (double y = 0; y <= 38; y += 0.7) {
                double on[3];
                zq_eval_srf_0(x, y, smooth.get(), on);
                EXPECT_NEAR(on[2], height(x, y), 0.006);
            }
    }
}

TEST(Matrices, RotationsCarryOneDirectionToAnother) {
    const double from[] = {0, 2, 0};
    // Besides two ordinary directions there are the same one and the opposite one. For these the
    // cross product of both vectors is zero and gives no axis to turn about.
    for (const auto& to : {std::array{0.0, 0.0, 3.0}, {0.3, -0.8, 0.1}, {0.0, 1.0, 0.0}, {0.0, -1.0, 0.0}}) {
        double m[4][4], P[] = {0, 1, 0};
        GM_get_vector_rotation(from, to.data(), m);
        GM_trans_Pw3(m, P);
        const double length = std::hypot(to[0], to[1], to[2]);
        // The vectors have lengths other than 1, which must not scale the matrix: the unit vector
        // P has to arrive as a unit vector.
        for (int c = 0; c < 3; ++c) EXPECT_NEAR(P[c], to[c] / length, 1e-14);
        double inverse[4][4], one[4][4];
        ASSERT_TRUE(GM_matrix_invert(m, inverse));
        GM_matrix_multiply(m, inverse, one);
        for (int i = 0; i < 4; ++i)
            for (int j = 0; j < 4; ++j) EXPECT_NEAR(one[i][j], i == j, 1e-14);
    }
}
