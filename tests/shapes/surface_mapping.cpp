/*
 * Checks how drawn curves are carried onto a surface, by parameters or by shares of the lengths
 * measured on it. A box picks two axes of the drawing and the range on either that is spread over
 * the surface. MO_map_onto_surface gives no value for a box it can't use, an empty list for a
 * curve beside the box, and otherwise pieces in the surface's u and v. The tests work out the
 * expected places from the drawing alone and compare them with evaluated ones, mostly on a surface
 * where parameters and lengths disagree.
 */
#include "shapes/regions/surface_mapping.h"

#include <gtest/gtest.h>

#include <utility>

#include "../nurbs/face_fixtures.h"
#include "drawn_curves.h"
#include "nurbs/curves/conics.h"
#include "nurbs/curves/curves.h"
#include "nurbs/surfaces/primitives.h"
#include "shapes/regions/uv_clip.h"

namespace {

using face_tests::at;
using qxLinear::Point;

/// 10 by 10, with parameters that run ever faster.
Surface makeUneven() {
    // With places 0, 2 and 10 a row of control points runs as 4t + 6t², so t = 0.5 lies at 3.5 and
    // not at 5. On an even plane a mapping by parameters could pass for one by lengths.
    Surface plane(zq_bld_srf(3, 2, 2, 1, 1, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN));
    plane->u.knots = plane->v.knots = {0, 0, 1, 1};
    for (int j = 0; j < 3; ++j)
        for (int i = 0; i < 3; ++i) {
            constexpr double kPlaces[] = {0, 2, 10};
            plane->cv(i, j)[0] = kPlaces[i], plane->cv(i, j)[1] = kPlaces[j];
        }
    return plane;
}

TEST(SurfaceMapping, CurvesLieWhereTheirCoordinatesSay) {
    const Surface plane = makeUneven();
    const double centre[] = {3, 7, 5}, normal[] = {0, 0, 1};
    const ZqOwned<zq_spline> circle(zq_bs_cir_CrN(centre, 1, normal, 3));
    // Here u comes from y and v from x. The circle's y of 6 to 8 becomes shares 0.25 to 0.75 of u,
    // and its x of 2 to 4 becomes 0.2 to 0.4 of v.
    const MappedBox box{.axisU = 1, .axisV = 0, .minU = 5, .maxU = 9, .minV = 0, .maxV = 10};
    for (const bool byLength : {false, true}) {
        const auto mapped = MO_map_onto_surface(*circle, *plane, box, byLength, 1e-4);
        ASSERT_TRUE(mapped);
        ASSERT_EQ(mapped->size(), 1u);
        for (int i = 0; i <= 40; ++i) {
            const zq_spline& curve = *(*mapped)[0].spline;
            const double t = std::lerp(curve.start(), curve.end(), i / 40.0);
            double uv[3], p[3];
            zq_eval_bs_0(t, &curve, uv);
            zq_eval_bs_0(t, circle.get(), p);
            const double shares[] = {(p[1] - 5) / 4, p[0] / 10};
            const auto place = at(plane.get(), uv[0], uv[1]);
            // By parameters the map is linear, so uv equals the shares up to rounding. By lengths
            // it is the place on the 10 wide surface that has to, and there the curve is fitted to
            // 1e-4, which is 1e-5 as a share.
            for (const int c : {0, 1})
                EXPECT_NEAR(byLength ? place[c] / 10 : uv[c], shares[c], byLength ? 2e-5 : 1e-12);
        }
    }
}

TEST(SurfaceMapping, WhatLiesBesideTheBoxIsCutOff) {
    const Surface plane = makeUneven();
    const double from[] = {-1, 0.5, 0}, to[] = {3, 0.5, 0}, far[] = {-1, 4, 0}, farther[] = {3, 4, 0};
    const ZqOwned<zq_spline> line(zq_bs_line_2pt(from, to)), beside(zq_bs_line_2pt(far, farther));
    for (const bool byLength : {false, true}) {
        const auto mapped = MO_map_onto_surface(*line, *plane, {}, byLength, 1e-4);
        ASSERT_TRUE(mapped);
        ASSERT_EQ(mapped->size(), 1u);
        double uv[3];
        zq_eval_bs_0((*mapped)[0].spline->end(), (*mapped)[0].spline.get(), uv);
        EXPECT_NEAR(uv[0], 1, 1e-6);
        // Lying beside the box is no failure: there is a value, and it has no pieces. An axis that
        // doesn't exist or a box without width gives no value at all.
        EXPECT_TRUE(MO_map_onto_surface(*beside, *plane, {}, byLength, 1e-4)->empty());
        EXPECT_FALSE(MO_map_onto_surface(*line, *plane, {.axisU = 3}, byLength, 1e-4));
        EXPECT_FALSE(MO_map_onto_surface(*line, *plane, {.minU = 1, .maxU = 1}, byLength, 1e-4));
    }
}

TEST(SurfaceMapping, WhatFillsItsBoxStaysWhole) {
    const Surface uneven = makeUneven(),
                  barrel = makeSheet(6, 10, [](double x, double) { return std::sin(x / 3); });
    // Both curves touch the limits of the default box, the frame along its whole way. Rounding at
    // these limits must not cut them into pieces or push them outside.
    const double foot[] = {0, 0, 0}, top[] = {0, 0, 5}, centre[] = {0.5, 0.5, 0}, normal[] = {0, 0, 1};
    const ZqOwned<zq_surface> pipe(zq_srf_cyl(foot, top, 2));
    const ZqOwned<zq_spline> frame(
        shapes_test::polyline({{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}, {0, 0, 0}})),
        circle(zq_bs_cir_CrN(centre, 0.5, normal, 3));
    for (const zq_surface* surface : {uneven.get(), barrel.get(), pipe.get()})
        for (const zq_spline* curve : {frame.get(), circle.get()})
            for (const bool byLength : {false, true}) {
                const auto mapped = MO_map_onto_surface(*curve, *surface, {}, byLength, 1e-3);
                ASSERT_TRUE(mapped);
                ASSERT_EQ(mapped->size(), 1u);
                EXPECT_EQ(MO_uv_curve_place(mapped->front().spline.get(), surface), UvPlace::Inside);
            }
}

TEST(SurfaceMapping, CurvesRunStraightIntoPoles) {
    const Surface fan = makeUneven();
    // Row i shrinks with its x, so the one at x = 10 has all its points at y = 0: a pole, where
    // lines along v have no length to take shares of.
    for (int j = 0; j < 3; ++j)
        for (int i = 0; i < 3; ++i) fan->cv(i, j)[1] *= 1 - fan->cv(i, j)[0] / 10;
    const double from[] = {0, 0.3, 0}, to[] = {1, 0.3, 0};
    const ZqOwned<zq_spline> line(zq_bs_line_2pt(from, to));
    const auto mapped = MO_map_onto_surface(*line, *fan, {}, true, 1e-4);
    ASSERT_TRUE(mapped);
    ASSERT_EQ(mapped->size(), 1u);
    const zq_spline& curve = *mapped->front().spline;
    double first[3], last[3];
    zq_eval_bs_0(curve.start(), &curve, first);
    zq_eval_bs_0(curve.end(), &curve, last);
    EXPECT_NEAR(last[0], 1, 1e-6);
    // At the pole any v gives the same place, so only the limit tells which one is right. The line
    // starts at 4v + 6v² = 3, about v = 0.448, and has to end with that v too.
    EXPECT_NEAR(last[1], first[1], 1e-4);
}

TEST(SurfaceMapping, SharesOfLengthsAreFoundOnTwistedSurfaces) {
    const Surface hill = makeSheet(8, 10, [](double x, double y) { return std::sin(x) * y; });
    double uv[2];
    // The two shares depend on each other: the length along u is measured at the v that is found,
    // and the one along v at that u.
    ASSERT_TRUE(MS_arclen_params_at_fractions(*hill, 0.3, 0.6, 1e-9, uv));
    const auto lengthTo = [&](bool v, double end) {
        constexpr int kSteps = 4000;
        const double from = hill->u.start();
        double sum = 0;
        Point last = v ? at(hill.get(), uv[0], from) : at(hill.get(), from, uv[1]);
        for (int i = 1; i <= kSteps; ++i) {
            const double t = std::lerp(from, end, double(i) / kSteps);
            const Point next = v ? at(hill.get(), uv[0], t) : at(hill.get(), t, uv[1]);
            // The exchange hands out the former point while the new one takes its place, so one
            // call measures a chord and moves on.
            sum += distance(std::exchange(last, next), next);
        }
        return sum;
    };
    EXPECT_NEAR(lengthTo(false, uv[0]) / lengthTo(false, hill->u.end()), 0.3, 1e-5);
    EXPECT_NEAR(lengthTo(true, uv[1]) / lengthTo(true, hill->v.end()), 0.6, 1e-5);
}

}  // namespace
