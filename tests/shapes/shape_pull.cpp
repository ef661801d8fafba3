#include "shapes/rebuild/shape_pull.h"

#include <gtest/gtest.h>

#include <cmath>

#include "base/linear/points.h"
#include "nurbs/curves/forms.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/surfaces/surface_knots.h"

using qxLinear::Point, qxLinear::Vector;

namespace {

ZqOwned<zq_spline> wave(int spans, int form = ZQ_FORM_OPEN) {
    ZqOwned<zq_spline> wave(zq_bld_bs_kn(3, nullptr, nullptr, 0, 3, spans, 0, form, 1));
    for (int i = 0; i < wave->cvCount(); ++i) {
        const int k = form == ZQ_FORM_PERIODIC ? i % spans : i;
        wave->cv(i)[0] = 10 * std::cos(0.7 * k), wave->cv(i)[1] = 10 * std::sin(0.7 * k);
    }
    return wave;
}

/// Of 16 by 16 spans, over a square of 10.
ZqOwned<zq_surface> sheet() {
    ZqOwned<zq_surface> sheet(zq_bld_srf(3, 3, 3, 16, 16, 0, 0, 0));
    zq_set_srf_sim_knu(sheet.get()), zq_set_srf_sim_knv(sheet.get());
    for (int j = 0; j < 19; ++j)
        for (int i = 0; i < 19; ++i)
            sheet->cv(i, j)[0] = i / 1.8, sheet->cv(i, j)[1] = j / 1.8,
                         sheet->cv(i, j)[2] = std::sin(0.5 * i) * std::cos(0.4 * j);
    return sheet;
}

TEST(ShapePull, CurvesReachTheirTargets) {
    const auto curve = wave(12);
    const PullPlace places[] = {{.u = 2.3}, {.u = 7, .hasTangents = true}};
    ShapePull pull(*curve, places);
    ASSERT_EQ(pull.status(), PullStatus::Ready);
    const double first[] = {1, 2, 3}, second[] = {4, 5, 6}, along[] = {7, -8, 9};
    pull.setPoint(0, first), pull.setPoint(1, second), pull.setTangentU(1, along);
    double point[4], derivative[4];
    zq_eval_bs_0(2.3, &pull.curve(), point);
    EXPECT_LT(distance(Point(point), Point(first)), 1e-9);
    zq_eval1_1(7, &pull.curve(), point, derivative);
    EXPECT_LT(distance(Point(point), Point(second)), 1e-9);
    EXPECT_LT((Vector(derivative) - Vector(along)).length(), 1e-9);
    for (const int held : {0, 1, 6, 11, 12, 13, 14})
        for (int c = 0; c < 3; ++c) EXPECT_EQ(pull.curve().cv(held)[c], curve->cv(held)[c]) << held;
}

TEST(ShapePull, PeriodicCurvesStaySmoothAtTheirSeam) {
    const auto ring = wave(9, ZQ_FORM_PERIODIC);
    const PullPlace places[] = {{.u = 0.2}};
    ShapePull pull(*ring, places);
    ASSERT_EQ(pull.status(), PullStatus::Ready);
    const double target[] = {20, 1, 3};
    pull.setPoint(0, target);
    for (int i = 0; i < 3; ++i)
        for (int c = 0; c < 3; ++c) EXPECT_EQ(pull.curve().cv(i)[c], pull.curve().cv(i + 9)[c]);
    EXPECT_NE(pull.curve().cv(9)[0], ring->cv(9)[0]);
}

TEST(ShapePull, SurfacesTurnToNormalsAndKeepTheirEdges) {
    const auto surface = sheet();
    const PullPlace places[] = {{.u = 1.2, .v = 8.5, .hasTangents = true}, {.u = 9, .v = 9}};
    ShapePull pull(*surface, places, {0, 0, 0, 1});
    ASSERT_EQ(pull.status(), PullStatus::Ready);
    const double point[] = {1, 5, 2}, alongU[] = {0.5, 0, 0.5}, alongV[] = {0, 0.5, 0};
    pull.setPoint(0, point), pull.setTangentU(0, alongU), pull.setTangentV(0, alongV);
    double values[3][4];
    zq_eval2_1(1.2, 8.5, &pull.surface(), values[0], values[1], values[2]);
    EXPECT_LT(distance(Point(values[0]), Point(point)), 1e-9);
    EXPECT_LT((Vector(values[1]) - Vector(alongU)).length(), 1e-9);
    EXPECT_LT((Vector(values[2]) - Vector(alongV)).length(), 1e-9);
    for (int j = 0; j < 19; ++j)
        for (int c = 0; c < 3; ++c) EXPECT_EQ(pull.surface().cv(0, j)[c], surface->cv(0, j)[c]);
}

TEST(ShapePull, RefusesWhatContradicts) {
    const auto curve = wave(12);
    const PullPlace twice[] = {{.u = 3}, {.u = 3}}, outside[] = {{.u = 13}};
    EXPECT_EQ(ShapePull(*curve, twice).status(), PullStatus::Contradicts);
    EXPECT_EQ(ShapePull(*curve, outside).status(), PullStatus::Unusable);
    const auto surface = sheet();
    const PullPlace edge[] = {{.u = 0, .v = 8}};
    EXPECT_EQ(ShapePull(*surface, edge, {0, 0, 0, 1}).status(), PullStatus::Contradicts);
}

}  // namespace
