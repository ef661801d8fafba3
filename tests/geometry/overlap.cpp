#include "shapes/regions/overlap.h"

#include <numbers>

#include "../nurbs/fixtures.h"
#include "../scene/scene.h"
#include "../shapes/drawn_curves.h"
#include "base/linear/points.h"
#include "geometry/on_surfaces/cos_shapes.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/conics.h"
#include "nurbs/curves/curves.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/transform.h"
#include "scene/described/described_curves.h"
#include "scene/edits.h"
#include "scene/shapes/geometry.h"
#include "shapes/blends/align.h"
#include "shapes/curves/segments.h"
#include "shapes/rebuild/refit.h"
#include "universe/universe.h"

using enum Kind::Ends;
using qxLinear::Vector;

namespace {

Spline line(double x0, double y0, double x1, double y1) {
    const double from[] = {x0, y0, 0}, to[] = {x1, y1, 0};
    return Spline(zq_bs_line_2pt(from, to));
}

}  // namespace

TEST(Overlap, IsFoundWhicheverWayTheCurvesRun) {
    const Spline a = makeSpline({3, 3, true, Clamped}, 9);
    const double start = a->start(), range = a->end() - start;
    for (const bool turned : {false, true}) {
        const Spline b(MC_bs_segment(start + 0.3 * range, start + 0.8 * range, a.get()));
        if (turned) zq_bs_dir_rev(b.get());
        const auto found = MC_curve_overlap_ranges(a.get(), b.get(), {.tolerance = 1e-6});
        ASSERT_TRUE(found);
        EXPECT_NEAR((found->onA.from - start) / range, 0.3, 1e-5);
        EXPECT_NEAR((found->onA.to - start) / range, 0.8, 1e-5);
        EXPECT_NEAR(found->onB.from, b->start(), 1e-5);
        EXPECT_NEAR(found->onB.to, b->end(), 1e-5);
    }
}

TEST(Overlap, OfARingWithItselfIsTheWholeRing) {
    const double centre[] = {1, 2, 3}, normal[] = {0, 0, 1};
    const Spline ring(zq_bs_cir_CrN(centre, 5, normal));
    const auto found = MC_curve_overlap_ranges(ring.get(), ring.get(), {.tolerance = 1e-6});
    ASSERT_TRUE(found);
    for (const CurveStretch& each : {found->onA, found->onB}) {
        EXPECT_NEAR(each.from, ring->start(), 1e-6);
        EXPECT_NEAR(each.to, ring->end(), 1e-6);
    }
    // One that starts elsewhere has two stretches, up to its seam and behind it.
    const Spline turned(zq_bs_copy(ring.get()));
    const double range = ring->end() - ring->start(), angle = 0.5 * std::numbers::pi;
    zq_rotate(turned.get(), centre, normal, angle);
    const auto longer = MC_curve_overlap_ranges(ring.get(), turned.get(), {.tolerance = 1e-6});
    ASSERT_TRUE(longer);
    for (const CurveStretch& each : {longer->onA, longer->onB})
        EXPECT_NEAR(each.to - each.from, 0.75 * range, 1e-6);
}

TEST(Overlap, TellsTheGapAndFindsATouch) {
    const Spline a = line(0, 0, 10, 0), beside = line(0, 0.2, 10, 0.2), across = line(3.3, -5, 3.3, 5);
    double gap;
    EXPECT_FALSE(MC_curve_overlap_ranges(a.get(), beside.get(), {.tolerance = 0.1}, {}, &gap));
    EXPECT_NEAR(gap, 0.2, 1e-9);
    const auto touch =
        MC_curve_overlap_ranges(a.get(), across.get(), {.tolerance = 0.01, .inSpan = 1, .intersect = false});
    ASSERT_TRUE(touch);
    EXPECT_NEAR(touch->onA.from, 0.329, 1e-6);
    EXPECT_NEAR(touch->onA.to, 0.331, 1e-6);
}

TEST(Overlap, EndsBetweenTwoCrossings) {
    using shapes_test::polyline;
    const Spline a(polyline({{10, -20, 0}, {10, 20, 0}, {0, 10, 0}})),
        b(polyline({{10, 10, 0}, {20, 0, 0}, {0, 20, 0}, {10, 0, 0}, {0, 0, 0}}));
    const auto touch = MC_curve_overlap_ranges(a.get(), b.get(), {.tolerance = 0.01});
    ASSERT_TRUE(touch);
    EXPECT_LT(touch->onA.to - touch->onA.from, 1e-3);
}

TEST(CurveOnSurfaceQueries, TheNearestPlaceCountsWhereNothingMeets) {
    const double centre[3] = {};
    const ZqOwned<zq_surface> ball(zq_srf_sph(centre, 5));
    const Spline through = line(-9, 1, 9, 1);
    EXPECT_EQ(MC_intersect_bs_srf_or_closest(ball.get(), through.get(), 1e-3).size(), 2u);
    const Spline above = line(-9, 5.01, 7, 5.01);
    const auto near = MC_intersect_bs_srf_or_closest(ball.get(), above.get(), 0.1);
    ASSERT_EQ(near.size(), 1u);
    EXPECT_NEAR(near[0].distance, 0.01, 1e-9);
    EXPECT_NEAR(near[0].curvePoint[0], 0, 1e-3);
    EXPECT_TRUE(MC_intersect_bs_srf_or_closest(ball.get(), above.get(), 1e-3).empty());
}

TEST(Meetings, CommonPlacesAreFoundInTwoSearches) {
    std::vector<zq_ccxd> a(50), b(50);
    for (int i = 0; i < 50; ++i) {
        a[i].point[0] = i, a[i].t1 = i;
        b[i].point[0] = 2 * (49 - i) + 0.01, b[i].t2 = i;
    }
    const zq_cpl common = MC_cpl_intersection_midpoints(a, b, 0.1);
    ASSERT_EQ(common.count(), 25);
    const double place[] = {7.9, 0, 0};
    const double* row = common.point(MC_cpl_nearest_point(common, place));
    EXPECT_NEAR(row[0], 8.005, 1e-12);
    EXPECT_EQ(row[3], 8);
    EXPECT_EQ(row[6], 45);
    EXPECT_EQ(MC_cpl_nearest_point({}, place), -1);
}

TEST(AlignToReference, MovesOnlyWhereItMay) {
    const Spline reference = makeSpline({3, 3, false, Clamped}, 5);
    for (const bool along : {false, true}) {
        const Spline s(zq_bs_copy(reference.get()));
        for (int i = 1; i + 1 < s->cvCount(); ++i) s->cv(i)[2] += 0.1 * (i % 3);
        const std::vector<double> before = s->cvs;
        const double up[] = {0, 0, 2};
        EXPECT_LE(MC_mvls_align_to_curve(s.get(), reference.get(), 1e-5, along ? up : nullptr),
                  along ? 0.01 : 5e-3);
        for (int i = 0; i < s->cvCount() && along; ++i)
            for (const int c : {0, 1}) EXPECT_NEAR(s->cv(i)[c], before[3 * i + c], 1e-12);
        EXPECT_TRUE(std::equal(before.begin(), before.begin() + 3, s->cvs.begin()));
    }
}

TEST(AlignToContact, CurvesLeaveSurfacesWithTheirCurvature) {
    using Contact = MO_SurfaceContact;
    const double centre[3] = {};
    for (const double radius : {5.0, 5e-4}) {
        const ZqOwned<zq_surface> ball(zq_srf_sph(centre, radius));
        const double u = (ball->u.start() + ball->u.end()) / 2,
                     v0 = std::lerp(ball->v.start(), ball->v.end(), 0.3),
                     v1 = std::lerp(ball->v.start(), ball->v.end(), 0.7), from[] = {u, v0}, to[] = {u, v1};
        const Spline uv(zq_bs_line_2pt(from, to, 2));
        double P[3];
        zq_eval_srf_0(u, std::lerp(v0, v1, 0.4), ball.get(), P);
        for (const auto leave :
             {Contact::ACROSS_IN_PARAMETERS, Contact::ACROSS, Contact::AT_ANGLE, Contact::AS_IT_DOES})
            for (const bool mayLean : {false, true}) {
                const Spline s = makeSpline({3, 3, true, Clamped}, 5, 3);
                double way[3];
                zq_V_aApbB(1, P, -1 / s->cv(0)[3], s->cv(0), way, 3);
                zq_translate(s.get(), way);
                ASSERT_EQ(MO_align_crv_to_contact(s.get(), 0, {ball.get(), uv.get(), leave, 60, mayLean}, 3),
                          ALIGN_DONE);
                Vector at, first, second;
                zq_eval_bs_2(s->start(), s.get(), at.data(), first.data(), second.data());
                EXPECT_LT((at - Vector(P)).length(), 1e-12);
                EXPECT_NEAR(dot(first, at) / first.length() / radius, 0, 1e-9);  // along the ball
                // Its curvature towards the centre is the ball's.
                EXPECT_NEAR(-dot(second, at) / first.length2(), 1, 1e-6) << leave << mayLean;
            }
    }
    const Spline s = makeSpline({3, 3, false, Clamped}), contact = makeSpline({3, 3, false, Clamped}, 7, 9);
    EXPECT_EQ(MO_align_crv_to_contact(s.get(), 1, contact.get(), 1), ALIGN_DONE);
    EXPECT_EQ(MO_align_crv_to_contact(s.get(), 1, nullptr, 1), ALIGN_NO_CURVE);
}

class KeyPoints : public scene_test::Scene {};

TEST_F(KeyPoints, LieAtParametersOfTheirCurve) {
    // Three lines, the last one across the first
    const double corners[][3] = {{0, 0, 0}, {10, 0, 0}, {10, 5, 0}, {3, -2, 0}};
    Attributes* list = nullptr;
    for (int i = 0; i < 3; ++i)
        VO_ll_append<Attributes>(list, MO_line_attribute_from_points(corners[i], corners[i + 1]));
    zq_spline* spline = MO_spline_from_attributes(list);
    ASSERT_TRUE(spline);
    ASSERT_TRUE(MO_attach_attribute(spline, list));
    Dag_node* node = DAG_new_spline_node(spline);
    DAG_insert_below(VO_getWorld(), node);
    for (const Attributes* record = list; record; record = record->next)
        for (const Keypoint* key = record->keyPoints; key; key = key->next) {
            const auto t = MO_attribute_point_param(key, node);
            ASSERT_TRUE(t);
            double P[3];
            zq_eval_bs_0(*t, spline, P);
            EXPECT_LT(zq_v_dist(P, key->position, 3), 1e-6);
        }
    EXPECT_EQ(MO_attribute_point_param(MO_find_key_point(list, KEY_START), node), spline->start());
    const double beside[] = {5, 1, 0};
    MO_add_key_point(list, KEY_CENTRE, false, 0, beside);
    EXPECT_FALSE(MO_attribute_point_param(MO_find_key_point(list, KEY_CENTRE), node));
    EXPECT_FALSE(MO_attribute_point_param(nullptr, node));
}
