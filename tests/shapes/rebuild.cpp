/*
 * Checks curves and surfaces rebuilt on new knots against the shapes they came from. The curve
 * tests rebuild a sample spline or an arc on even spans, on the knots of a reference or without
 * its multiple knots, then measure distance, ends and spans. The ring tests look at the seam of
 * circles, ovals, a rounded frame and closed surfaces, where the result has to be smooth, or with
 * very few spans may have a corner or be null. The last tests ask surfaces without weights to stay
 * within a tolerance on few spans. No state passes from one test to the next.
 */
#include "shapes/rebuild/curve_rebuild.h"

#include "../nurbs/fixtures.h"
#include "base/linear/points.h"
#include "nurbs/curves/conics.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/measure.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/surfaces/primitives.h"
#include "shapes/curves/samples.h"
#include "shapes/rebuild/rebuilt_curve.h"
#include "shapes/rebuild/rebuilt_surface.h"

using qxLinear::Vector;
using enum Kind::Ends;

namespace {

// Adds the gap at the start to the gap at the end, so one bound covers both. The curves need the
// same dimension, at most 3, since that of the first is used for both.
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
            // Infinity lets the first count of spans pass with any finite deviation. After that
            // each count is four times the last and must more than halve the deviation: 0.4 at 8
            // spans asks for less than 0.2 at 32.
            double before = HUGE_VAL;
            for (const int spans : {8, 32, 128}) {
                const Spline s(MC_rebuild_curve_uniform(curve.get(), spans, 4, true));
                ASSERT_TRUE(s);
                EXPECT_EQ(s->form == ZQ_FORM_PERIODIC, ends == Periodic);
                EXPECT_EQ(s->end(), spans);
                // The rebuilt curve runs from 0 to the number of spans, so parameters of the
                // original are scaled before the two are compared. With 32 spans, the middle of
                // the original is held against 16.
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

TEST(Rebuild, DoubledPointsDontCount) {
    const double points[] = {0, 0, 0, 0, 0, 0, 10, 0, 0, 10, 5, 0, 10, 5, 0}, knots[] = {0, 1, 2, 3, 4},
                 once[] = {0, 0, 0, 10, 0, 0, 10, 5, 0};
    const Spline doubled(zq_bs_data(3, 1, 4, 0, knots, points)), single(zq_bs_data(3, 1, 2, 0, knots, once)),
        a(MC_rebuild_curve_uniform(doubled.get(), 5, 3, true)),
        b(MC_rebuild_curve_uniform(single.get(), 5, 3, true));
    ASSERT_TRUE(a && b);
    // Both results have five even spans, so equal parameters can be compared directly. If the two
    // sides without length took a share of the spans, the points would be spread differently and
    // the curves would part.
    EXPECT_LT(deviation(*a, *b, [](double t) { return t; }), 1e-9);
}

TEST(Rebuild, PolylinesHaveEvenSides) {
    const Spline curve = makeSpline({3, 3, true, Clamped}),
                 line(MC_rebuild_curve_uniform(curve.get(), 4, 1, true));
    ASSERT_EQ(line->cvCount(), 5);
    const double length = zq_len_bs(curve.get(), 1e-6);
    // Corner i has to lie at i quarters of the length measured along the original, so corner 2 is
    // halfway along it. Control points of degree 1 are the corners themselves.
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
    // Inserting knots leaves a shape as it is, so this copy is the curve itself on the finer knots
    // and shows what a match without loss must give. Both splines are put on the interval from 5
    // to 6 first, because their knots can be merged sensibly only where the intervals agree.
    const Spline finer(zq_bs_copy(curve.get()));
    zq_bs_chv_ln(finer.get(), 5, 6);
    zq_bs_kn_refine_eps(finer.get(), reference.get(), 1e-9);
    zq_bs_knmlt_compat_eps(finer.get(), reference.get(), 1e-9);
    // The reference has all the curve's knots now: nothing is lost.
    const Spline same(MC_rebuild_curve_match(curve.get(), reference.get(), true));
    EXPECT_EQ(same->knots, reference->knots);
    EXPECT_LT(deviation(*same, *finer), 1e-8);
}

/// The weights of the reference are a part of what it can be.
TEST(Rebuild, ArcsStayArcsWhenTheyAreMatched) {
    const double centre[] = {0, 0, 0}, up[] = {0, 0, 1}, x[] = {1, 0, 0};
    const Spline small(zq_bs_carc_ang(centre, up, 10, x, 0, M_PI / 2)),
        large(zq_bs_carc_ang(centre, up, 100, x, 0, M_PI / 2));
    // The weights of an arc depend on its angle and not on its radius, so the quarter arc of
    // radius 10 can hold the one of radius 100 as well as that arc itself can.
    for (const zq_spline* reference : {small.get(), large.get()}) {
        const Spline made(MC_rebuild_curve_match(large.get(), reference, true));
        for (int i = 0; i <= 20; ++i) {
            double P[4];
            zq_eval_bs_0(std::lerp(made->start(), made->end(), i / 20.), made.get(), P);
            EXPECT_NEAR(std::hypot(P[0], P[1]), 100, 1e-6);
        }
    }
}

/// Weights stay where they serve: even spans hold an arc of one piece exactly. Longer ones lose them, but not their roundness.
TEST(Rebuild, ArcsStayArcsOnEvenSpans) {
    const double centre[] = {0, 0, 0}, up[] = {0, 0, 1}, x[] = {1, 0, 0};
    struct Case {
        double degrees;
        int degree, spans;
        double most;  ///< without weights
    };
    for (const Case& each :
         {Case{90, 3, 1, 0.3}, Case{90, 2, 1, 2}, Case{-30, 5, 4, 1e-7}, Case{60, 3, 7, 1e-4},
          Case{180, 3, 8, 5e-3}, Case{360, 3, 8, 0.1}, Case{360, 5, 12, 1e-4}, Case{-270, 5, 8, 1e-3}}) {
        const Spline arc(zq_bs_carc_ang(centre, up, 100, x, 0, each.degrees * M_PI / 180)),
            even(MC_rebuild_curve_uniform(arc.get(), each.spans, each.degree, true)),
            plain(zq_bld_bs_kn(3, nullptr, nullptr, 0, each.degree, each.spans, 0, ZQ_FORM_OPEN, 1)),
            matched(MC_rebuild_curve_match(arc.get(), plain.get(), true));
        for (const zq_spline* made : {even.get(), matched.get()}) {
            ASSERT_TRUE(made);
            EXPECT_EQ(made->degree, each.degree);
            EXPECT_EQ(made->spans, each.spans);
            EXPECT_LT(endsApart(*arc, *made), 1e-9);
            double off = 0;
            for (int i = 0; i <= 200; ++i) {
                double P[4];
                zq_eval_bs_0(std::lerp(made->start(), made->end(), i / 200.), made, P);
                off = std::max(off, std::abs(std::hypot(P[0], P[1]) - 100));
            }
            // Only the even rebuild of an arc of up to 90 degrees is held to 1e-9. The quarter arc
            // of degree 3 on one span has to be exact there, while its matched twin, whose
            // reference has no weights, may be off by 0.3. At 180 degrees both get the looser
            // bound of 5e-3.
            const bool hasWeights = made == even.get() && std::abs(each.degrees) <= 90;
            EXPECT_LT(off, hasWeights ? 1e-9 : each.most) << each.degrees;
        }
    }
}

TEST(Rebuild, MultipleKnotsBecomeSingle) {
    const Spline curve = makeSpline({3, 3, false, Clamped}), once(MC_remove_multiknots(curve.get(), true));
    // A double knot encloses a span of no length, so taking one copy away lowers the count by one.
    EXPECT_EQ(once->spans, curve->spans - 1);
    EXPECT_LT(endsApart(*curve, *once), 1e-12);
    // With no multiple knot left there is nothing to do, and the control points must come back
    // exactly equal, not just close.
    const Spline again(MC_remove_multiknots(once.get(), true));
    EXPECT_EQ(again->cvs, once->cvs);
    EXPECT_EQ(MC_remove_multiknots(nullptr, true), nullptr);
}

/// 200 by 100, with corners of 20, from where one of them ends.
ZqOwned<zq_spline> frame() {
    const double up[] = {0, 0, 1}, sizes[] = {80, 30};
    ZqOwned<zq_spline> all;
    for (int side = 0; side < 4; ++side) {
        // Side 0 has along (1, 0) and out (0, -1), so it runs from (-80, -50) to (80, -50), and
        // its corner turns about (80, -30) to (100, -30). Side 1 starts just there, which lets the
        // pieces be appended in order, and the fourth corner ends where side 0 began.
        const double turn = side * M_PI / 2, half = sizes[side % 2], far = sizes[1 - side % 2] + 20;
        const Vector along(std::cos(turn), std::sin(turn), 0), out(along[1], -along[0], 0);
        const Vector from = out * far - along * half, to = out * far + along * half, centre = to - out * 20;
        const ZqOwned<zq_spline> line(zq_bs_line_2pt(from.data(), to.data())),
            corner(zq_bs_carc_ang(centre.data(), up, 20, to.data(), 0, M_PI / 2));
        if (!all)
            all.reset(zq_copy(line.get()));
        else
            zq_bs_tmerge(all.get(), line.get());
        zq_bs_tmerge(all.get(), corner.get());
    }
    zq_set_deg_bs(all.get(), 3);
    return all;
}

/// What runs on into itself smoothly does so afterwards.
TEST(Rebuild, RingsGetNoCornerAtTheirSeam) {
    const double centre[] = {0, 0, 0}, up[] = {0, 0, 1}, top[] = {0, 0, 5}, x[] = {3, 0, 0};
    // The arc tangent of both products needs no unit vectors and stays accurate for tiny angles,
    // where an arc cosine would lose digits. The result is in degrees.
    const auto between = [](const Vector& a, const Vector& b) {
        return qxLinear::toDegrees(std::atan2(cross(a, b).length(), dot(a, b)));
    };
    const ZqOwned<zq_spline> circle(zq_bs_carc_ang(centre, up, 3, x, 0, 2 * M_PI)),
        oval(zq_bs_copy(circle.get())), wide = frame();
    // Halving y and leaving the weights alone turns the circle into an exact ellipse. The box is
    // dropped afterwards, since the control points were written directly and one kept from before
    // would be that of the circle.
    for (int i = 0; i < oval->cvCount(); ++i) oval->cv(i)[1] /= 2;
    zq_boxdel(oval.get());
    const struct {
        const zq_spline* ring;
        CurveRebuildWay way;
        double spans;
    } cases[] = {
        {circle.get(), CurveRebuildWay::Curvature, 20},   {circle.get(), CurveRebuildWay::Uniform, 12},
        {circle.get(), CurveRebuildWay::SingleKnots, 12}, {oval.get(), CurveRebuildWay::Curvature, 20},
        {oval.get(), CurveRebuildWay::Uniform, 12},       {oval.get(), CurveRebuildWay::SingleKnots, 12},
        {wide.get(), CurveRebuildWay::Uniform, 4},  // too few for its corners
        {wide.get(), CurveRebuildWay::Uniform, 8},
    };
    constexpr double kTolerance = 0.02;
    for (const auto& [ring, way, spans] : cases) {
        SCOPED_TRACE(std::to_string(int(way)) + ", " + std::to_string(spans) + " spans");
        const ZqOwned<zq_spline> made =
            MC_rebuilt(*ring, {.way = way, .tolerance = kTolerance, .spans = spans});
        ASSERT_TRUE(made);
        Vector place, start, end;
        zq_eval_bs_1(made->start(), made.get(), place.data(), start.data());
        zq_evalb1_1(made->end(), made.get(), place.data(), end.data());
        EXPECT_LT(between(start, end), 1e-3);
        if (way != CurveRebuildWay::Curvature) continue;
        EXPECT_LE(MC_apart_at_most(made.get(), ring), kTolerance);
    }
    for (const ZqOwned<zq_surface>& shape :
         {ZqOwned<zq_surface>(zq_srf_sph(centre, 3)), ZqOwned<zq_surface>(zq_srf_cyl(centre, top, 3)),
          ZqOwned<zq_surface>(zq_srf_tor(centre, up, 5, 2))})
        for (int way = int(SurfaceRebuildWay::Uniform); way <= int(SurfaceRebuildWay::Plain); ++way) {
            const auto made = MS_rebuilt(*shape, {.way = SurfaceRebuildWay(way), .tolerance = 0.01});
            ASSERT_TRUE(made);
            // The u direction runs round each of these surfaces, so its two ends meet at the seam.
            // The shares keep away from the ends of v, where a sphere has its poles and the
            // derivative along u has no direction.
            for (const double share : {0.2, 0.5, 0.9}) {
                const double v = std::lerp(made->v.start(), made->v.end(), share);
                Vector place, start, end, aside;
                zq_eval2_1(made->u.start(), v, made.get(), place.data(), start.data(), aside.data());
                zq_eval2_1(made->u.end(), v, made.get(), place.data(), end.data(), aside.data());
                EXPECT_LT(between(start, end), 1e-3) << way << ' ' << share;
            }
        }
}

/// With few spans they get a corner there instead of lying flat on themselves, and with too few there is nothing.
TEST(Rebuild, RingsOfFewSpansStayWide) {
    constexpr double kRadius = 3;
    const double centre[] = {0, 0, 0}, up[] = {0, 0, 1}, top[] = {0, 0, 5}, x[] = {kRadius, 0, 0};
    const ZqOwned<zq_spline> circle(zq_bs_carc_ang(centre, up, kRadius, x, 0, 2 * M_PI));
    const ZqOwned<zq_surface> pipe(zq_srf_cyl(centre, top, kRadius));
    struct {
        int degree, spans;
        bool isWide;
    } const cases[] = {{1, 2, false}, {1, 3, true}, {2, 1, false}, {2, 2, true},
                       {3, 1, true},  {3, 2, true}, {5, 1, true}};
    // Null is the expected answer where the ring would collapse: two sides of degree 1 can only
    // run out and back along the same line, while three make a triangle.
    for (const auto& [degree, spans, isWide] : cases) {
        SCOPED_TRACE(std::to_string(degree) + " " + std::to_string(spans));
        const auto line =
            MC_rebuilt(*circle, {.way = CurveRebuildWay::Uniform, .degree = degree, .spans = double(spans)});
        ASSERT_EQ(line != nullptr, isWide);
        for (int i = 0; i <= 24 && line; ++i) {
            Vector on, from;
            zq_eval_bs_0(std::lerp(line->start(), line->end(), i / 24.0), line.get(), on.data());
            zq_eval_bs_0(std::lerp(circle->start(), circle->end(), i / 24.0), circle.get(), from.data());
            // The limit is 1.8 for the radius of 3. A triangle in the circle has the middles of
            // its sides 1.5 from the centre, so 1.5 from the circle, and passes; a ring that fell
            // in on the centre would be 3 off.
            EXPECT_LT((on - from).length(), 0.6 * kRadius) << i;
        }
        // Chosen so that the first limit below, 1.1 * off, is 1.8 as for the curve. Then off
        // becomes what the uniform way achieved: if that is 1.5, the plain way has to stay below
        // 1.65.
        double off = 0.6 * kRadius / 1.1;
        for (const SurfaceRebuildWay way : {SurfaceRebuildWay::Uniform, SurfaceRebuildWay::Plain}) {
            SurfaceRebuild how{.way = way, .tolerance = 0.01};
            how.degreeU = degree, how.spansU = spans;
            const auto made = MS_rebuilt(*pipe, how);
            ASSERT_EQ(made != nullptr, isWide);
            if (!made) continue;
            const double its = MS_apart_at_most(*pipe, *made).distance;
            EXPECT_LT(its, 1.1 * off) << int(way);  // weights help little here
            off = its;
        }
    }
}

TEST(Rebuild, SpansComeWhereTheyAreNeeded) {
    const double base[] = {0, 0, 0}, top[] = {0, 0, 5};
    const ZqOwned<zq_surface> pipe(zq_srf_cyl(base, top, 3));
    const auto plain = MS_rebuilt(*pipe, {.way = SurfaceRebuildWay::NonRational, .tolerance = 1e-3});
    ASSERT_TRUE(plain);
    EXPECT_GT(plain->u.spans, pipe->u.spans);
    EXPECT_EQ(plain->v.spans, 1);
}

/// Its parameters leap from the line to the arc, so that no even spans follow both.
TEST(Rebuild, SurfacesWithoutWeightsBendAsTheirArcs) {
    const Spline outline(zq_bld_bs_kn(3, nullptr, nullptr, 0, 2, 3, 1, ZQ_FORM_OPEN, 0));
    outline->knots = {0, 0, 1, 1, 2, 2};
    const double w = std::sqrt(0.5);
    const double cvs[][4] = {
        {0, 0, 0, 1}, {50, 0, 0, 1}, {100, 0, 0, 1}, {110 * w, 0, 0, w}, {110, 10, 0, 1}};
    for (int i = 0; i < 5; ++i) std::copy_n(cvs[i], 4, outline->cv(i));
    const double up[] = {0, 0, 1};
    const ZqOwned<zq_surface> wall(zq_srf_extr_bs(outline.get(), up, 30, 0, 1));
    ASSERT_TRUE(wall);
    for (const int degree : {0, 3, 5}) {
        SurfaceRebuild how{.way = SurfaceRebuildWay::NonRational, .tolerance = 1e-3};
        how.degreeU = how.degreeV = degree;
        const auto plain = MS_rebuilt(*wall, how);
        ASSERT_TRUE(plain) << degree;
        EXPECT_FALSE(plain->rational);
        EXPECT_LT(MS_apart_at_most(*wall, *plain).distance, 1e-3) << degree;
        // This keeps the tolerance from being reached by sheer number of spans.
        EXPECT_LT(plain->u.spans * plain->v.spans, 64) << degree;
    }
}
