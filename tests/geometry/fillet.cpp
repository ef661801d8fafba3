#include "shapes/fillets/fillet.h"

#include "../nurbs/fixtures.h"
#include "geometry/line_arc_offset.h"
#include "nurbs/curves/conics.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/measure.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/transform.h"
#include "scene/described/described_curves.h"
#include "shapes/drawn/point_fit.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

const Vector kUp(0, 0, 1);

Spline line(const Point& from, const Point& to) {
    return Spline(zq_bs_line_2pt(from.data(), to.data()));
}

}  // namespace

TEST(Fillet, TouchesBothCurvesAtItsRadius) {
    for (const double size : {1e-2, 1.0, 1e4})
        for (const bool turnA : {false, true})
            for (const bool turnB : {false, true}) {
                Spline a = line({-9 * size, 0, 0}, {4 * size, 0, 0});
                const double start[] = {0, -2 * size, 0}, middle[] = {3 * size, 4 * size, 0},
                             end[] = {0, 9 * size, 0};
                Spline b(zq_bs_carc_3pt(start, middle, end));
                if (turnA) zq_bs_dir_rev(a.get());
                if (turnB) zq_bs_dir_rev(b.get());
                // Picked on the left of the arc and above the line
                MO_FilletSide sideA{a.get(), turnA ? 0.5 : 0.5, size},
                    sideB{b.get(), std::lerp(b->start(), b->end(), turnB ? 0.3 : 0.7), size};
                const Spline fillet(MO_fillet_crv_circular(sideA, sideB, kUp, true));
                ASSERT_TRUE(fillet) << size << turnA << turnB;
                for (const auto& [side, t] :
                     {std::pair{&sideA, fillet->start()}, std::pair{&sideB, fillet->end()}}) {
                    Vector P, T, Q, U;
                    zq_eval_bs_1(side->t, side->curve, P.data(), T.data());
                    zq_eval_bs_1(t, fillet.get(), Q.data(), U.data());
                    EXPECT_LT((P - Q).length(), 1e-8 * size);
                    EXPECT_LT(cross(T / T.length(), U / U.length()).length(), 1e-8);
                }
                double centre[3], radius;
                ASSERT_EQ(zq_cen_rad_bs(fillet.get(), (fillet->start() + fillet->end()) / 2, centre, &radius),
                          0);
                EXPECT_NEAR(radius, size, 1e-6 * size);
            }
    const Spline a = line({0, 0, 0}, {1, 0, 0}), b = line({0, 1, 0}, {1, 1, 0});
    MO_FilletSide sideA{a.get(), 0.5, 0.2}, sideB{b.get(), 0.5, 0.2};
    EXPECT_EQ(MO_fillet_crv_circular(sideA, sideB, kUp, true), nullptr);
    EXPECT_EQ(sideA.radius, 0.2);
}

/// It uses up the whole gap between a line's end and the other line, ten kilometres off the origin.
TEST(Fillet, BeginsWhereALineEnds) {
    for (int radius = 5; radius < 45; ++radius) {
        const double x = 1e6, top = 60. + radius;
        const Spline upright = line({x, 0, 0}, {x, 60, 0}), level = line({x, top, 0}, {x - 100, top, 0});
        const auto near = MO_fillet_places(*upright, *level, {1. * radius, 1. * radius});
        MO_FilletSide a{upright.get(), near[0], 1. * radius}, b{level.get(), near[1], 1. * radius};
        const Spline fillet(MO_fillet_crv_circular(a, b, {0, 0, 1}, true));
        ASSERT_TRUE(fillet) << radius;
        EXPECT_NEAR(fillet->cv(0)[1] / fillet->weight(0), 60, 1e-6);
    }
}

TEST(Fillet, TheKneeIsTheRadiusInTheMiddle) {
    const Spline a = line({0, 0, 0}, {10, 0, 0}), b = line({10, 0, 0}, {10, 10, 0});
    for (const double knee : {0.0, 1.5, 2.0, 5.0}) {
        MO_FilletSide sideA{a.get(), 0.5, 2}, sideB{b.get(), 0.5, 2};
        double least = knee, centre[3], radius;
        const Spline s(MO_fillet_crv_freeform(sideA, sideB, kUp, true, least));
        ASSERT_TRUE(s);
        ASSERT_EQ(zq_cen_rad_bs(s.get(), 0.5, centre, &radius), 0);
        EXPECT_NEAR(radius, std::max(knee, least), knee == 2 ? 0.02 : 1e-9);
    }
}

TEST(LineArcOffset, MakesLinesAndArcsAgain) {
    // A slot: two lines and two half circles, counter-clockwise
    const auto list = [] {
        Attributes* records = nullptr;
        const double corners[4][3] = {{0, 0, 0}, {10, 0, 0}, {10, 4, 0}, {0, 4, 0}}, right[] = {12, 2, 0},
                     left[] = {-2, 2, 0};
        Attributes *bottom = nullptr, *top = nullptr, *east = nullptr, *west = nullptr;
        zq_spline* made[] = {MO_line_spline(corners[0], corners[1], &bottom),
                             MO_arc_3pt(corners[1], right, corners[2], &east, false),
                             MO_line_spline(corners[2], corners[3], &top),
                             MO_arc_3pt(corners[3], left, corners[0], &west, false)};
        for (zq_spline* s : made) zq_delete(&s);
        for (Attributes* record : {bottom, east, top, west}) VO_ll_append(records, record);
        return records;
    }();
    const double pi = 3.14159265358979;
    for (const double distance : {1.0, -3.0}) {
        const Spline s(MC_offset_line_arc_curve(list, distance, kUp));
        ASSERT_TRUE(s) << distance;
        EXPECT_NEAR(zq_len_bs(s.get(), 1e-9), 20 + 2 * pi * (2 - distance), 1e-8);
        EXPECT_TRUE(zq_q_bs_clsd(s.get()));
        EXPECT_TRUE(MO_spline_first_attribute(s.get()));
        MO_free_attribute_list(MO_detach_attributes(s.get()));
    }
    EXPECT_EQ(MC_offset_line_arc_curve(list, 2.5, kUp), nullptr);
    MO_free_attribute_list(list);
    EXPECT_EQ(MC_offset_line_arc_curve(nullptr, 1, kUp), nullptr);
}

/// High degrees passed all points and swung up to 40 wide in between.
TEST(PointFit, FewSpansOfAnyDegreeStayNearLongSidesWithoutPoints) {
    std::mt19937 random(1);
    std::uniform_real_distribution<double> noise(-0.01, 0.01);
    for (int round = 0; round < 100; ++round) {
        std::vector<qxLinear::Point> points;
        for (const int side : {0, 1})
            for (int i = 0; i <= 14; ++i)
                points.emplace_back(side + noise(random), 0.4 * std::abs(side - i / 14.), 0.);
        MO_FitRecord record;
        record.method = FIT_HULL, record.degree = 4 + round % 6, record.mostSpans = 38;
        const MO_FittedCurve fit = MO_fit_curve_geometry(points, record);
        ASSERT_TRUE(fit.curve);
        EXPECT_LT(zq_len_bs(fit.curve.get(), 1e-3), 4) << round;
    }
}

TEST(PointFit, EveryMethodTellsItsTrueDeviation) {
    std::vector<Point> points;
    for (int i = 0; i <= 80; ++i) points.push_back({0.1 * i, std::sin(0.1 * i), std::cos(0.07 * i)});
    for (const MO_FitMethod method : {FIT_CUBIC, FIT_UNIFORM, FIT_LEAST_SQUARES, FIT_HULL, FIT_REBUILT})
        for (const int degree : {3, 5}) {
            const MO_FitRecord record{
                .method = method, .degree = degree, .mostSpans = 300, .tolerance = 1e-3};
            const MO_FittedCurve fit = MO_fit_curve_geometry(points, record);
            ASSERT_TRUE(fit.curve) << method;
            EXPECT_LE(fit.deviation, 1e-3) << method;
            EXPECT_EQ(fit.deviation, MO_fit_curve_deviation(fit.curve.get(), points));
            EXPECT_LT(distance(points.back(), Point(fit.curve->cv(fit.curve->cvCount() - 1))), 1e-9);
            if (method == FIT_LEAST_SQUARES || method == FIT_HULL) {
                EXPECT_LT(fit.curve->spans, 25) << method;
            }
        }
    const Vector up(1, 0, 1), back(-2, 0, 1);
    for (const MO_FitMethod method : {FIT_LEAST_SQUARES, FIT_HULL}) {
        const MO_FittedCurve fit = MO_fit_curve_geometry(
            points,
            {.method = method, .mostSpans = 4, .tolerance = 1e-9, .startTangent = &up, .endTangent = &back});
        ASSERT_TRUE(fit.curve);
        EXPECT_LE(fit.curve->spans, 4);
        EXPECT_GT(fit.deviation, 1e-9);
        const zq_spline& s = *fit.curve;
        const Vector leaving = Point(s.cv(1)) - Point(s.cv(0)),
                     entering = Point(s.cv(s.cvCount() - 2)) - Point(s.cv(s.cvCount() - 1));
        EXPECT_LT(angle(leaving, up), method == FIT_HULL ? 1e-6 : 0.3);
        EXPECT_LT(angle(entering, back), method == FIT_HULL ? 1e-6 : 0.3);
    }
    // The nearest polyline with six lines, and the nearest curve with six spans
    for (const MO_FitMethod method : {FIT_UNIFORM, FIT_LEAST_SQUARES, FIT_HULL, FIT_REBUILT})
        for (const int degree : {1, 3, 5}) {
            const MO_FittedCurve fit = MO_fit_curve_geometry(
                points, {.method = method, .degree = degree, .mostSpans = 6, .tolerance = 0});
            ASSERT_TRUE(fit.curve) << method << " " << degree;
            EXPECT_LE(fit.curve->spans, 6);
            EXPECT_LT(fit.deviation, degree == 1 ? 0.4 : 0.1) << method << " " << degree;
        }
    EXPECT_EQ(MO_fit_curve_geometry({}, {}).deviation, HUGE_VAL);
}
