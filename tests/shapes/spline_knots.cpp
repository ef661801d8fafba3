/*
 * Damages or refines the knots of splines and checks that the functions under test mend them
 * without moving the curve further than each case allows. Those functions change a spline in
 * place, so many tests take a copy first and measure the result against it with deviation. Span
 * counts tell whether knots went or stayed, and a second call returning 0 tells that nothing was
 * left to do. Throughout, a spline has degree + spans points and degree - 1 more knots than
 * points.
 */
#include "shapes/knots/spline_knots.h"

#include "../nurbs/fixtures.h"
#include "nurbs/curves/conics.h"

using enum Kind::Ends;

namespace {

/// Puts one more copy of a knot, and of its point, into a spline.
void addCopy(zq_spline& s, int knot, int point) {
    s.knots.insert(s.knots.begin() + knot, s.knots[knot]);
    // A vector may not insert a range of its own elements, so the point goes through a copy. The
    // single knot value above needs none.
    const std::vector<double> cv(s.cv(point), s.cv(point) + s.stride());
    s.cvs.insert(s.cvs.begin() + static_cast<std::ptrdiff_t>(point) * s.stride(), cv.begin(), cv.end());
    // Points number degree + spans, so one more point needs one more span, even though a repeated
    // knot gives it no length.
    ++s.spans;
}

}  // namespace

TEST(SplineKnots, KnotsInExcessGoAndTheShapeStays) {
    const Spline original = makeSpline({3, 3, true, Clamped});
    // With three copies of a knot a cubic passes through one of its control points there, so
    // doubling that point along with the knot leaves the shape alone.
    zq_bs_add_kn(original->knots[5], 3, original.get());
    struct Case {
        const char* where;
        int knot, point;
    };
    const int last = original->knotCount() - 1;
    const int inner =
        static_cast<int>(std::find(original->knots.begin(), original->knots.end(), original->knots[5]) -
                         original->knots.begin());
    // At degree 3 there are two points fewer than knots, so the last point has index last - 2: 12
    // knots go with 10 points, and 9 = 11 - 2. Inside, the point on the curve has the index of the
    // full knot's first copy, such as 3 in 0 0 0 1 1 1 2 2 2.
    for (const Case& c : {Case{"start", 0, 0}, {"end", last, last - 2}, {"inside", inner, inner}}) {
        const Spline s(zq_bs_copy(original.get()));
        addCopy(*s, c.knot, c.point);
        addCopy(*s, c.knot, c.point);
        // The result tells that knots went, not how many: two copies were added and 1 comes back.
        EXPECT_EQ(MC_remove_excess_knots_rel(s.get()), 1) << c.where;
        EXPECT_EQ(s->spans, original->spans) << c.where;
        EXPECT_LT(deviation(*original, *s), 1e-12) << c.where;
        EXPECT_EQ(MC_remove_excess_knots_rel(s.get()), 0) << c.where;
    }
}

TEST(SplineKnots, CloseKnotsBecomeOneThoughNoneGoes) {
    for (const auto ends : {Clamped, Periodic}) {
        const Spline s = makeSpline({3, 3, false, ends});
        const Spline original(zq_bs_copy(s.get()));
        // The new knot is 1e-7 from its neighbour, inside the tolerance of 1e-6, so the two values
        // become equal. Neither is dropped, hence the result 0 and the unchanged span count.
        zq_bs_add_kn(s->knots[4] + 1e-7, 1, s.get());
        const int spans = s->spans;
        EXPECT_EQ(MC_remove_excess_knots(s.get(), 1e-6), 0);
        EXPECT_EQ(s->spans, spans);
        EXPECT_TRUE(nurbs::isSound(s.get()));
        for (size_t i = 1; i < s->knots.size(); ++i) {
            const double step = s->knots[i] - s->knots[i - 1];
            EXPECT_TRUE(step == 0 || step > 1e-6) << i;
        }
        EXPECT_LT(deviation(*original, *s), 1e-6);
    }
}

TEST(SplineKnots, FallenKnotsAreMirrored) {
    const Spline s = makeSpline({3, 3, true, Clamped});
    // The fifth knot, 1, falls short of the 2 before it by 1 and is mirrored to the other side: 2
    // + (2 - 1) = 3.
    s->knots = {0, 0, 0, 2, 1, 4, 5, 6, 7, 8, 8, 8};
    // Places are found by dividing by the weight, so zero and nearly zero weights both have to
    // become 1.
    s->cv(4)[3] = 0, s->cv(5)[3] = 9e-7;
    MC_verify_spline(s.get());
    EXPECT_EQ(s->knots[4], 3);
    EXPECT_EQ(s->cv(4)[3], 1);
    EXPECT_EQ(s->cv(5)[3], 1);
    EXPECT_TRUE(nurbs::isSound(s.get()));
}

TEST(SplineKnots, MultipleKnotsGoWhereTheShapeDoesntNeedThem) {
    for (const auto ends : {Clamped, Periodic}) {
        const Spline original = makeSpline({3, 3, false, ends});
        const Spline s(zq_bs_copy(original.get()));
        const double simple = s->knots[3];
        // Further copies of a simple knot add nothing to the shape, so the removal within 1e-8
        // must take them back.
        zq_bs_add_kn(simple, 3, s.get());
        MC_remove_redundant_knots(s.get(), 1e-8);
        EXPECT_EQ(s->spans, original->spans);  // the original's own double knot means something
        EXPECT_LT(deviation(*original, *s), 1e-7);

        // This removal also takes copies that shape the curve, so the whole is no longer compared.
        // Equal counts mean that no span is empty.
        MC_remove_multiple_knots(s.get());
        EXPECT_EQ(MC_count_spans(s.get()), s->spans);
        EXPECT_TRUE(nurbs::isSound(s.get()));
        double P[3], Q[3];
        zq_eval_bs_0(s->start(), s.get(), P), zq_eval_bs_0(s->start(), original.get(), Q);
        // Clamped ends hold the first point in place; a periodic spline has no such fixed point.
        if (ends == Clamped) {
            EXPECT_LT(std::abs(P[0] - Q[0]), 1e-12);
        }
    }
}

TEST(SplineKnots, CurvesStayNearWithoutTheirCorners) {
    // Corners of any weight, also where taking knots away one by one would have the curve run to infinity
    for (const int degree : {2, 3, 5, 7})
        for (const double weight : {1., 0.1, 10., 100.}) {
            const int spans = 8;
            const Spline s(zq_bld_bs_kn(3, nullptr, nullptr, 0, degree, spans, 1, ZQ_FORM_OPEN, 1));
            // Full knots at 1 to 7 part the spline into 8 pieces, with 8 * degree + 1 points
            // altogether.
            for (int i = 1; i < spans; ++i) zq_bs_add_kn(i, degree, s.get());
            for (int i = 0; i < s->cvCount(); ++i) {
                // The second point of each piece gets the weight. Coordinates are stored
                // multiplied by it, so the point stays at (i, i * 7 % 5) whatever the weight is.
                const double w = i % degree == 1 ? weight : 1;
                s->cv(i)[0] = w * i, s->cv(i)[1] = w * (i * 7 % 5), s->cv(i)[3] = w;
            }
            const Spline original(zq_bs_copy(s.get()));
            ASSERT_TRUE(MC_remove_multiple_knots(s.get()));
            EXPECT_EQ(s->spans, spans);
            // Positive weights keep the denominator from reaching zero, and so the curve from
            // running to infinity.
            for (int i = 0; i < s->cvCount(); ++i) EXPECT_GT(s->cv(i)[3], 0) << weight;
            EXPECT_LT(deviation(*original, *s), 5) << degree << " " << weight;
        }
}

TEST(SplineKnots, EvenSpansAreTold) {
    Spline s = makeSpline({3, 3, false, Clamped});
    EXPECT_EQ(MC_query_knot_uniform(s.get()), 0);
    for (const int form : {ZQ_FORM_OPEN, ZQ_FORM_PERIODIC}) {
        s->form = static_cast<ZqForm>(form);
        zq_set_bs_unif_kn(0, 0.7, s.get());
        EXPECT_EQ(MC_query_knot_uniform(s.get()), 1);
    }
}

TEST(SplineKnots, ParametersSnapToNeighbours) {
    const Spline s = makeSpline({3, 3, false, Clamped});
    const double knot = s->knots[4], near = 1e-5 * s->end();
    // The same offset snaps from either side under 1e-4 and is left alone under 1e-6. A parameter
    // past the end becomes the end, however far off it is.
    EXPECT_EQ(MC_snap_to_knot(s.get(), knot + near, 1e-4), knot);
    EXPECT_EQ(MC_snap_to_knot(s.get(), knot - near, 1e-4), knot);
    EXPECT_EQ(MC_snap_to_knot(s.get(), knot + near, 1e-6), knot + near);
    EXPECT_EQ(MC_snap_to_knot(s.get(), s->end() + 5, 1e-6), s->end());
}

TEST(SplineKnots, RaisedDegreesKeepTheShape) {
    const Spline a = makeSpline({1, 3, false, Clamped}), b = makeSpline({4, 3, true, Loose});
    const Spline before(zq_bs_copy(a.get()));
    EXPECT_EQ(MC_raise_to_common_degree(a.get(), b.get()), 1);
    EXPECT_EQ(a->degree, 4);
    EXPECT_LT(deviation(*before, *a), 1e-12);
    // Asking for less than the present degree succeeds and changes nothing; degrees are not
    // lowered here.
    EXPECT_EQ(MC_raise_degree_to(2, a.get()), 1);
    EXPECT_EQ(a->degree, 4);
    EXPECT_EQ(MC_raise_degree_to(3, nullptr), 0);
}

TEST(SplineKnots, EndsBecomeAsMultipleAsTheDegree) {
    for (const auto ends : {Clamped, Loose}) {
        const Spline original = makeSpline({3, 3, true, ends}), s(zq_bs_copy(original.get()));
        // The clamped spline gets one copy too many at each end, while the loose one has too few.
        // The second call reads its counts after the first has changed them.
        if (ends == Clamped) addCopy(*s, 0, 0), addCopy(*s, s->knotCount() - 1, s->cvCount() - 1);
        EXPECT_EQ(MC_fix_end_multiplicity(s.get()), 1);
        EXPECT_EQ(s->spans, original->spans);
        EXPECT_LT(deviation(*original, *s), 1e-12);
        EXPECT_EQ(MC_fix_end_multiplicity(s.get()), 0);
    }
    const Spline loose = makeSpline({3, 3, true, Loose}), collapsed(zq_bs_copy(loose.get()));
    // With true, the points stay and the outer knots collapse onto the first one, so the domain
    // starts there. This alters the shape, which is why no deviation is measured.
    EXPECT_EQ(MC_fix_end_multiplicity(collapsed.get(), true), 1);
    EXPECT_EQ(collapsed->start(), loose->knots.front());
    EXPECT_EQ(collapsed->cvs, loose->cvs);
}

TEST(SplineKnots, NeighboursTooCloseMoveApart) {
    const Spline s = makeSpline({1, 3, false, Clamped}, 3);
    s->knots = {0, 1, 1.0000001, 2};
    MC_spread_knots(s.get(), 0.0005);
    // The least gap is a share of the domain's length, 0.0005 * 2 = 0.001. The third knot and
    // those after it move on by that much, so the last span keeps its length: 2.001 - 1.0010001 =
    // 2 - 1.0000001.
    const double expected[] = {0, 1, 1.0010001, 2.001};
    for (int i = 0; i < 4; ++i) EXPECT_NEAR(s->knots[i], expected[i], 1e-12);

    const Spline doubled = makeSpline({3, 3, false, Clamped});
    // With true, copies of a knot are pulled apart as well, leaving no empty span.
    MC_spread_knots(doubled.get(), 1e-3, true);
    EXPECT_EQ(MC_count_spans(doubled.get()), doubled->spans);
}

TEST(SplineKnots, PointsNextToAKnotLineMoveOntoIt) {
    const ZqOwned<zq_surface> surface(zq_bld_srf(3, 1, 1, 2, 1, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN));
    surface->u.knots = {0, 1, 2}, surface->v.knots = {0, 1};
    const double from[] = {1.00005, 0.5}, to[] = {1.01, -0.00005};
    const Spline line(zq_bs_line_2pt(from, to, 2));
    zq_bs_make_rat(line.get()), zq_bs_wtab(line.get(), 2);
    // Coordinates are stored times the weight 2. 1.00005 is close enough to the knot 1 and is
    // stored as 2, while 1.01 is too far off and stays as 2.02. In v, -0.00005 goes to 0 and 0.5
    // stays, stored as 1.
    MC_snap_uv_cvs_to_surface_knots(line.get(), surface.get());
    EXPECT_EQ(line->cv(0)[0], 2);
    EXPECT_EQ(line->cv(0)[1], 1);
    EXPECT_NEAR(line->cv(1)[0], 2.02, 1e-12);
    EXPECT_EQ(line->cv(1)[1], 0);
}
