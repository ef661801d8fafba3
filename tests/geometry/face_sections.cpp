#include "shapes/regions/face_sections.h"

#include <gtest/gtest.h>

#include "../nurbs/face_fixtures.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/rings.h"
#include "nurbs/surfaces/surfaces.h"
#include "nurbs/transform.h"
#include "shapes/surfaces.h"

TEST(FaceSections, StayInsideBothFaces) {
    // Two squares of 10 that cross along x = 5; both have parameters from 0 to 2.
    const Surface floor = makePlane(), wall = makePlane();
    const double middle[3] = {5, 5, 0}, along[3] = {0, 1, 0};
    zq_rotate(wall.get(), middle, along, 1.5);
    const Face low = makeFace(floor.get(), {makeLoop({{0.5, 0.2}, {1.5, 0.2}, {1.5, 1.2}, {0.5, 1.2}})});
    const Face high =
        makeFace(wall.get(), {makeLoop({{0, 0}, {2, 0}, {2, 2}, {0, 2}}), makeCircle(1, 0.7, 0.1)});
    for (const auto& [a, b, pieces, length] : {std::tuple{low.get(), high.get(), 2, 4.0},
                                               {low.get(), nullptr, 1, 5.0},
                                               {nullptr, nullptr, 1, 10.0}}) {
        const FaceSections found = MS_intersect_surfaces_on_faces(floor.get(), a, wall.get(), b);
        ASSERT_TRUE(found.onFirst && found.onSecond);
        ASSERT_EQ(found.onFirst->pieces, pieces);
        ASSERT_EQ(found.onSecond->pieces, pieces);
        double sum = 0;
        const zq_spline *one = found.onFirst->first, *other = found.onSecond->first;
        for (int i = 0; i < pieces; ++i, one = one->next, other = other->next) {
            double ends[2][3];
            for (const int end : {0, 1}) {
                const double t = end ? one->end() : one->start();
                double uv[2], place[3];
                ASSERT_EQ(zq_eval_bs_0(t, one, uv), 0);
                zq_eval_srf_0(uv[0], uv[1], floor.get(), ends[end]);
                ASSERT_EQ(zq_eval_bs_0(t, other, uv), 0);
                zq_eval_srf_0(uv[0], uv[1], wall.get(), place);
                EXPECT_LT(zq_v_dist(place, ends[end], 3), 1e-4) << "one parameter for both";
            }
            sum += zq_v_dist(ends[0], ends[1], 3);
        }
        EXPECT_NEAR(sum, length, 1e-3);
    }
    const Surface above = makePlane();
    const double up[3] = {0, 0, 3};
    zq_translate(above.get(), up);
    EXPECT_FALSE(MS_intersect_surfaces_on_faces(floor.get(), nullptr, above.get(), nullptr).onFirst);
}

TEST(FaceSections, GoOnBehindCreases) {
    const Surface floor = makePlane();
    const double knots[] = {0, 1, 2}, ends[] = {0, 1},
                 points[] = {1, 1, -1, 5, 4, -1, 9, 1, -1, 1, 1, 1, 5, 4, 1, 9, 1, 1};
    const Surface roof(zq_srf_from_array(3, 0, 1, 1, 2, 1, ZQ_FORM_OPEN, ZQ_FORM_OPEN, points, knots, ends));
    const FaceSections found = MS_intersect_surfaces_on_faces(roof.get(), nullptr, floor.get(), nullptr);
    ASSERT_TRUE(found.onFirst);
    double reach = 0;
    zq_for_ring(found.onFirst->first, [&](const zq_spline* piece) {
        reach += std::abs(nurbs::controlPoint(*piece, 0)[0] -
                          nurbs::controlPoint(*piece, piece->cvCount() - 1)[0]);
    });
    EXPECT_NEAR(reach, 2, 1e-6);
}

TEST(FaceSections, FoldedSpansAreHalved) {
    Surface s = makePlane(4, 9);
    EXPECT_FALSE(MS_single_span_folds(s.get(), 0, 1e-3));
    s->cv(2, 1)[0] = s->cv(1, 1)[0] - 1;
    MS_split_folded_single_span(s.get(), 1e-3);
    EXPECT_EQ(s->u.spans, 2);
    EXPECT_EQ(s->v.spans, 1);
    MS_split_folded_single_span(s.get(), 1e-3);
    EXPECT_EQ(s->u.spans, 2) << "only lone spans are";
}
