/*
 * Checks what is read off curves (sample points, deviation, gaps, crossings, plane normals)
 * against values worked out by hand for circles and lines, or against the curve itself. Sample
 * points travel as a flat list of doubles with a fixed number per point, and the same lists feed
 * the interpolation and fitting tests. Curves tested at several scales are built near the origin
 * and then moved, so their tolerances have one part for the size and one for the distance.
 */
#include "shapes/curves/samples.h"

#include "../nurbs/fixtures.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/conics.h"
#include "nurbs/transform.h"

using enum Kind::Ends;

namespace {

/// Sizes and places that geometry has to work at: tiny, and ten kilometres away in millimetres.
struct Place {
    double size, away;
};
// At 1e7 neighbouring doubles lie about 2e-9 apart, so the last place cannot meet the tolerances
// that suit the others.
constexpr Place kPlaces[] = {{1e-3, 0}, {1, 0}, {1000, 0}, {100, 1e7}};

// Scales first and moves afterwards; the other way round, 1e7 at size 100 would end up at 1e9.
void put(zq_spline* spline, const Place& place) {
    const double factors[] = {place.size, place.size, place.size}, way[] = {place.away, -place.away, 0};
    zq_tr_bs_scl(spline, factors);
    zq_tr_bs_trn(spline, way);
}

}  // namespace

TEST(Samples, SpansHaveTheirKnotsAndSoManyPointsBetween) {
    for (const auto ends : {Clamped, Loose, Periodic}) {
        const Spline s = makeSpline({3, 3, true, ends});
        const int spans = zq_n_sp_in_bs(s.get());
        const zq_cpl points = MC_cpl_sample_bs(s.get(), 2, {.parameter = 4, .size = 5});
        // Each span gives its first knot and two points after it, and the curve's end adds one:
        // seven spans make 22.
        ASSERT_EQ(points.count(), 3 * spans + 1);
        EXPECT_EQ(points.point(0)[4], s->start());
        EXPECT_EQ(points.point(3 * spans)[4], s->end());
        for (int i = 0; i < points.count(); ++i) {
            double P[3];
            zq_eval_bs_0(points.point(i)[4], s.get(), P);
            EXPECT_LT(zq_v_dist(P, points.point(i), 3), 1e-12);
        }
    }
    // With three doubles per point, index 2 already holds z, so nothing is sampled at all.
    EXPECT_EQ(
        MC_cpl_sample_bs(makeSpline({3, 3, true, Clamped}).get(), 2, {.parameter = 2, .size = 3}).count(), 0)
        << "no room for the parameter";
}

TEST(Samples, StepsAlongACurveAreEquallyLong) {
    const double centre[3] = {}, normal[3] = {0, 0, 1};
    const ZqOwned<zq_curve> circle(zq_crv_bs(zq_bs_cir_CrN(centre, 1, normal)));
    for (const bool fromEnd : {false, true}) {
        const zq_cpl points = MC_cpl_sample_crv_by_length(circle.get(), 0.1, {}, fromEnd);
        // The circumference 6.283 holds 62 whole steps of 0.1, which makes 63 points. The end of
        // the curve is the 64th, after a shorter step, so the loop below leaves that one out.
        ASSERT_EQ(points.count(), 64);
        for (int i = 1; i < 63; ++i)
            EXPECT_NEAR(zq_v_dist(points.point(i), points.point(i - 1), 3), 2 * std::sin(0.05), 1e-9);
        EXPECT_NEAR(points.point(1)[1], (fromEnd ? -1 : 1) * std::sin(0.1), 1e-9);
        EXPECT_NEAR(points.point(63)[0], 1, 1e-9);
    }
    EXPECT_EQ(MC_cpl_sample_crv_by_length(circle.get(), 0).count(), 0);
    // This step would ask for about 6e12 points; the list stops after 100000 steps.
    EXPECT_EQ(MC_cpl_sample_crv_by_length(circle.get(), 1e-12).count(), 100001) << "it has to end";
}

TEST(Samples, TheDeviationIsTheLargestDistance) {
    const double centre[3] = {}, normal[3] = {0, 0, 1};
    for (const Place& place : kPlaces) {
        const Spline inner(zq_bs_cir_CrN(centre, 1, normal)), outer(zq_bs_cir_CrN(centre, 1.25, normal));
        put(inner.get(), place), put(outer.get(), place);
        double at = -1;
        EXPECT_NEAR(MO_crv_deviation(inner.get(), outer.get(), 9, &at), 0.25 * place.size,
                    1e-12 * place.size + 4e-16 * place.away * 10);
        EXPECT_GE(at, 0);
    }
    EXPECT_EQ(MO_crv_deviation(nullptr, nullptr, 3), -1);
}

TEST(Samples, CurvesTellTheGapBetweenThem) {
    for (const Place& place : kPlaces) {
        const double a[] = {-1, 0, 0}, b[] = {1, 0, 0}, centre[] = {0, 1.5, 0}, normal[] = {0, 0, 1};
        const Spline line(zq_bs_line_2pt(a, b)), apart(zq_bs_cir_CrN(centre, 1, normal)),
            across(zq_bs_cir_CrN(b, 1, normal));
        for (const Spline* s : {&line, &apart, &across}) put(s->get(), place);
        const double rounding = 1e-11 * place.size + 1e-15 * place.away;
        const auto none = MO_intersect_curves_scaled(line.get(), apart.get(), 1e-4 * place.size);
        EXPECT_TRUE(none.hits.empty());
        EXPECT_NEAR(none.gap, 0.5 * place.size, rounding) << place.size;
        // Before scaling, the circle crosses the x axis at 0 and 2, but the line ends at 1. One
        // hit is left, at the origin, which moves to place.away.
        const auto one = MO_intersect_curves_scaled(line.get(), across.get(), 1e-4 * place.size);
        ASSERT_EQ(one.hits.size(), 1u) << place.size << " " << place.away;
        EXPECT_NEAR(one.hits[0].point[0], place.away, rounding);
        EXPECT_LT(one.gap, 1e-4 * place.size);
    }
}

TEST(Samples, TheLeastGapMayLieBetweenSamples) {
    for (unsigned seed = 1; seed < 8; ++seed) {
        const Spline a = makeSpline({3, 3, false, Clamped}, 6, seed),
                     b = makeSpline({2, 3, true, Clamped}, 6, seed + 100);
        const double dense = [&] {
            const nurbs::CurveSearch search(b.get());
            const zq_cpl places = MC_cpl_sample_bs(a.get(), 1000);
            nurbs::CurvePoint nearest{0, 1e300};
            for (int i = 0; i < places.count(); ++i)
                search.closest(places.point(i), nearest, nearest.distance);
            return nearest.distance;
        }();
        for (const auto& [first, second] : {std::pair{&a, &b}, std::pair{&b, &a}}) {
            const double gap = MO_intersect_curves_scaled(first->get(), second->get(), 1e-6).gap;
            // The distance from samples of one curve can only overstate the least gap, so dense is
            // an upper bound that may be slightly too large.
            EXPECT_LE(gap, dense + 1e-12) << seed;
            EXPECT_GT(gap, dense - 1e-3) << seed;
        }
    }
}

TEST(Samples, PointsMakeCurves) {
    const Spline original = makeSpline({3, 3, true, Clamped});
    zq_bs_rem_kn_mult(original.get());
    const Spline s = makeSpline({3, 3, false, Clamped});
    s->knots = {0, 0, 0, 1, 2, 3, 5, 6, 7, 8, 8, 8}, s->spans = 7;
    ASSERT_TRUE(nurbs::isSound(s.get()));
    const Spline through(zq_bs_copy(s.get())), near(zq_bs_copy(s.get()));
    zq_bs_make_rat(through.get()), zq_bs_make_rat(near.get());
    // Clears the first control point together with its weight, so the fit below has to write it
    // anew.
    zq_V_aA(0, near->cvs.data(), near->cvs.data(), 4);

    double P[3], start[3], end[3];
    zq_eval_bs_1(0, s.get(), P, start);
    zq_eval_bs_1(8, s.get(), P, end);
    // Eight points at the knots and two end tangents give ten conditions for ten control points,
    // so the result has to be the original curve.
    ASSERT_TRUE(MC_bs_cubic_interp_cpl(through.get(), MC_cpl_sample_bs(s.get(), 0), start, end));
    EXPECT_LT(MO_crv_deviation(through.get(), s.get(), 5), 1e-12);
    ASSERT_TRUE(MC_bs_fit_cpl(near.get(), MC_cpl_sample_bs(s.get(), 4), true));
    EXPECT_LT(MO_crv_deviation(near.get(), s.get(), 5), 1e-9);
    EXPECT_FALSE(MC_bs_cubic_interp_cpl(through.get(), MC_cpl_sample_bs(s.get(), 1)));
}

TEST(Samples, PlanesHoldCurves) {
    const double centre[3] = {1, 2, 3}, normal[3] = {0, 0.6, 0.8}, a[3] = {}, b[3] = {3, 4, 5};
    const Spline circle(zq_bs_cir_CrN(centre, 2, normal)), line(zq_bs_line_2pt(a, b));
    double found[3];
    ASSERT_EQ(MO_bs_plane_normal(circle.get(), found, 1e-9), 1);
    EXPECT_NEAR(std::abs(zq_v_dot(found, normal, 3)), 1, 1e-12);
    circle->cv(2)[2] += 0.1;
    EXPECT_EQ(MO_bs_plane_normal(circle.get(), found, 1e-3), 0);
    // A straight line lies in many planes, which is reported apart from lying in none.
    EXPECT_EQ(MO_bs_plane_normal(line.get(), found, 1e-3), -1);
}
