/*
 * Checks how curves are cut, joined and blended, and what can be read off their knots and control
 * points. Most tests build a spline, derive a second one from it and evaluate both at matching
 * parameters, since the pieces may have other knots and control points than the original. Open and
 * periodic splines run through the same loops where the seam makes a difference: there a piece may
 * go past the end and continue at the start.
 */
#include "shapes/curves/segments.h"

#include "../nurbs/fixtures.h"
#include "geometry/on_surfaces/cos_shapes.h"
#include "nurbs/curves/conics.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/surfaces/surfaces.h"
#include "shapes/curves/picked_places.h"
#include "shapes/drawn/control_points.h"
#include "shapes/knots/end_knots.h"

using enum Kind::Ends;

TEST(Segments, RunFromOnePlaceToTheOther) {
    for (const bool rational : {false, true})
        for (const auto ends : {Clamped, Loose, Periodic}) {
            const Spline s = makeSpline({3, 3, rational, ends});
            const double start = s->start(), range = s->end() - start;
            const double a = start + 0.2 * range, b = start + 0.7 * range;
            for (const auto& [from, to] : {std::pair{a, b}, std::pair{b, a}}) {
                const Spline part(MC_bs_segment(from, to, s.get()));
                // From 0.7 to 0.2 of the range, an open curve is run backwards, while a periodic
                // one goes on through the seam to 1.2. Adding the range to the target expresses
                // that.
                const bool acrossSeam = from > to && ends == Periodic;
                for (const double share : {0.0, 0.3, 1.0}) {
                    double P[3], Q[3];
                    zq_eval_bs_0(std::lerp(part->start(), part->end(), share), part.get(), P);
                    zq_eval_bs_0(std::lerp(from, to + acrossSeam * range, share), s.get(), Q);
                    EXPECT_LT(zq_v_dist(P, Q, 3), 1e-10) << from << " " << to << " " << share;
                }
            }
            // Equal ends give a spline of one control point and one knot. Asking for the whole
            // range from end to start gives the original control points in their old order.
            const Spline point(MC_bs_segment(a, a, s.get())),
                whole(MC_bs_segment_or_copy(s->end(), start, s.get()));
            double P[3];
            zq_eval_bs_0(a, s.get(), P);
            ASSERT_EQ(point->cvCount(), 1);
            EXPECT_LT(zq_v_dist(P, point->cv(0), 3), 1e-12);
            EXPECT_EQ(point->knots, std::vector{a});
            EXPECT_EQ(whole->cvs, s->cvs);
        }
}

TEST(Segments, TheLongerPieceIsTakenByLength) {
    // The first span is short in its parameter and long in space.
    const Spline s(zq_bld_bs_kn(3, nullptr, nullptr, 0, 1, 2, 0, ZQ_FORM_OPEN, 1));
    s->cv(1)[0] = 10, s->cv(2)[0] = 12;
    zq_set_bs_unif_kn(0, 2, s.get());
    // The polyline has lengths 10 and 2, so half of the total, 6, is reached at t = 0.6. At 0.5
    // the later piece is longer, 7 against 5, and it starts at t, which is end 0. At 0.6 the
    // lengths are equal and the later piece is taken; at 0.61 the earlier one wins and ends at t.
    for (const auto& [t, end] :
         {std::pair{0.5, 0}, std::pair{0.6, 0}, std::pair{0.61, 1}, std::pair{1.5, 1}}) {
        int found;
        const Spline piece(MO_crv_longer_piece(s.get(), t, &found));
        EXPECT_EQ(found, end) << t;
        EXPECT_EQ(end ? piece->end() : piece->start(), t);
    }
}

TEST(ControlPoints, BlendAsPlacesWhateverTheirWeights) {
    const Spline a = makeSpline({3, 3, true, Clamped}), b = makeSpline({3, 3, true, Clamped}, 7, 9);
    const Spline mean(zq_bs_copy(b.get())), twice(MO_bs_cv_blend(2, a.get(), 0));
    // The second curve is also the destination, so it is read and overwritten in the same call.
    ASSERT_EQ(MO_bs_cv_blend(0.5, a.get(), 0.5, mean.get()), mean.get());
    const Spline same(
        MO_bs_cv_combine(a.get(), b.get(), [](double x, double y, double) { return (x + y) / 2; }));
    for (int i = 0; i < a->cvCount(); ++i)
        for (int c = 0; c < 3; ++c) {
            // Coordinates are stored multiplied by their weight. With 2 at weight 2 and 3 at
            // weight 1 the places are 1 and 3 and their middle is 2, while adding the stored
            // numbers would give 5 / 3.
            const double x = a->cv(i)[c] / a->cv(i)[3], y = b->cv(i)[c] / b->cv(i)[3];
            EXPECT_NEAR(mean->cv(i)[c] / mean->cv(i)[3], (x + y) / 2, 1e-12);
            EXPECT_NEAR(same->cv(i)[c] / same->cv(i)[3], (x + y) / 2, 1e-12);
            EXPECT_NEAR(twice->cv(i)[c] / twice->cv(i)[3], 2 * x, 1e-12);
        }
    EXPECT_EQ(MO_bs_cv_blend(1, a.get(), 1, makeSpline({3, 3, true, Clamped}, 8).get()), nullptr);

    const double low[] = {-1, -1e9, -1e9}, high[] = {2, 1e9, 1e9};
    EXPECT_TRUE(MO_bs_clamp_to_box(a.get(), low, high));
    // The result tells whether anything was moved, so a second pass has nothing to report.
    EXPECT_FALSE(MO_bs_clamp_to_box(a.get(), low, high));
    EXPECT_GE(zq_box(a.get())->min[0], -1 - 1e-12);
}

TEST(PickedPlaces, AreKnotsAndMiddlesOfSpans) {
    const Spline s(zq_bld_bs_kn(3, nullptr, nullptr, 0, 3, 4, 0, ZQ_FORM_OPEN, 1));
    // The knots are 0 to 4. 1.4 and 1.6 share the middle 1.5 but snap to different knots, and
    // values outside go to the first or last span.
    for (const auto& [t, knot, middle] : {std::tuple{-5.0, 0.0, 0.5}, std::tuple{1.4, 1.0, 1.5},
                                          std::tuple{1.6, 2.0, 1.5}, std::tuple{9.0, 4.0, 3.5}}) {
        EXPECT_EQ(MC_snap_param_to_knot_or_attribute(s.get(), t), knot);
        EXPECT_EQ(MC_span_middle(s.get(), t), middle);
    }
    // The control points were never set apart, so there is no length to divide by.
    EXPECT_EQ(MC_relative_arc_distance(s.get(), 0, 4, 1e-6), -1);
    const Spline arc = makeSpline({3, 3, true, Clamped});
    EXPECT_NEAR(MC_relative_arc_distance(arc.get(), arc->end(), arc->start(), 1e-6), 1, 1e-12);
}

TEST(CurveQuality, NamesWhatSpeaksForRebuilding) {
    EXPECT_EQ(MC_curve_quality_flags(nullptr), CURVE_IS_EMPTY);
    const Spline clean(zq_bld_bs_kn(3, nullptr, nullptr, 0, 3, 4, 1, ZQ_FORM_OPEN, 1));
    for (int i = 0; i < clean->cvCount(); ++i)
        clean->cv(i)[0] = i, clean->cv(i)[1] = i % 2, clean->cv(i)[3] = 1;
    EXPECT_EQ(MC_curve_quality_flags(clean.get()), 0);
    // Adding a knot leaves the shape as it is, and yet the flag is raised: it is about the knots
    // alone.
    zq_bs_add_kn(2, 2, clean.get());
    EXPECT_EQ(MC_curve_quality_flags(clean.get()), CURVE_HAS_MULTIPLE_KNOTS);
    zq_bs_add_kn(2, 3, clean.get());
    // With knot 2 present three times, a cubic passes through control point 4. Lifting it bends
    // the curve there and makes its speed jump.
    clean->cv(4)[1] += 1;
    EXPECT_EQ(MC_curve_quality_flags(clean.get()),
              CURVE_HAS_MULTIPLE_KNOTS | CURVE_HAS_CORNERS | CURVE_CHANGES_SPEED);
    const double A[] = {1, 0, 0}, B[] = {0, 1, 0}, C[] = {-1, 0, 0};
    const Spline arc(zq_bs_carc_3pt(A, B, C));
    EXPECT_TRUE(MC_curve_quality_flags(arc.get()) & CURVE_HAS_WEIGHTS);
}

TEST(SurfaceRows, AreCurvesOfTheirOwn) {
    const double from[3] = {}, to[3] = {0, 0, 10};
    const ZqOwned<zq_surface> cylinder(zq_srf_cyl(from, to, 2));
    // On the border the row of control points is the control polygon of the border curve itself,
    // so it can be compared with the curve taken at the start of v.
    const Spline rim(MC_srf_row_spline(cylinder.get(), false, 0, cylinder->u.start(), cylinder->u.end())),
        edge(zq_bs_srf_v(cylinder->v.start(), cylinder.get()));
    EXPECT_LT(deviation(*rim, *edge), 1e-12);
    EXPECT_EQ(MC_srf_row_spline(cylinder.get(), true, 0, 0, 0), nullptr);
    EXPECT_EQ(MC_srf_row_spline(cylinder.get(), true, 99, 0, 1), nullptr);
}

TEST(Segments, LieBetweenTheCutsNextToAPlace) {
    for (const auto ends : {Clamped, Periodic}) {
        const Spline s = makeSpline({3, 3, false, ends});
        const double start = s->start(), range = s->end() - start;
        const std::vector<double> cuts{start + 0.2 * range, start + 0.6 * range};
        const auto check = [&](double at, double from, double to) {
            const Spline piece(MC_piece_between_cuts(s.get(), start + at * range, cuts));
            for (const int end : {0, 1}) {
                double P[3], Q[3];
                zq_eval_bs_0(end ? piece->end() : piece->start(), piece.get(), P);
                zq_eval_bs_0(start + (end ? to : from) * range, s.get(), Q);
                EXPECT_LT(zq_v_dist(P, Q, 3), 1e-10) << at << " " << end;
            }
        };
        const bool open = ends == Clamped;
        check(0.4, 0.2, 0.6);
        // An open curve ends at its own start here; a periodic one reaches back through the seam
        // to the cut at 0.6.
        check(0.1, open ? 0 : 0.6, 0.2);
        check(0.7, 0.6, open ? 1 : 0.2);
        EXPECT_EQ(MC_piece_between_cuts(s.get(), start, {}), nullptr);
    }
}

TEST(Merging, HalvesOfASmoothCurveMakeItAgain) {
    const Spline s(zq_bs_copy(makeSpline({3, 3, true, Clamped}).get()));
    const double middle = s->start() + 0.45 * (s->end() - s->start());
    const Spline a(MC_bs_segment(s->start(), middle, s.get())), b(MC_bs_segment(middle, s->end(), s.get()));
    zq_bs_chv_ln(b.get(), 0, 1);
    // In a cubic one copy of the knot leaves two continuous derivatives and three copies leave
    // none, so the joint itself has to fit ever less by its knots.
    for (const int copies : {1, 2, 3}) {
        const Spline merged(MC_merge_with_continuity(a.get(), b.get(), copies, true));
        EXPECT_EQ(std::count(merged->knots.begin(), merged->knots.end(), middle), copies);
        EXPECT_LT(deviation(*s, *merged), 1e-9) << copies;
    }
    const Spline corner(MC_merge_with_continuity(a.get(), b.get(), 3, true));
    EXPECT_LT(deviation(*s, *Spline(MC_remerge_at_knot(corner.get(), middle))), 1e-9);
    // At the very start there is no second side to merge.
    EXPECT_EQ(MC_remerge_at_knot(a.get(), a->start()), nullptr);
}

TEST(EndKnots, AreSpreadInTheSameShape) {
    // A cubic has three knots piled up at each end, hence two distances to spread them by. They
    // move outwards, so the curve's own range stays.
    const double distances[] = {0.5, 0.7};
    for (const bool rational : {false, true}) {
        const Spline s = makeSpline({3, 3, rational, Clamped}), spread(zq_bs_copy(s.get()));
        ASSERT_TRUE(MO_bs_unpile_end_knots(spread.get(), 3, distances));
        EXPECT_LT(deviation(*s, *spread), 1e-10);
        EXPECT_LT(spread->knots[0], spread->knots[1]);
        EXPECT_GT(spread->knots.back(), spread->end());
    }
}
