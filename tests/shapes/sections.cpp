#include "shapes/sweeps/sections.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

#include "base/linear/points.h"
#include "nurbs/curves/conics.h"
#include "nurbs/evaluate/evaluate.h"

namespace {

using qxLinear::Point;
using qxLinear::Vector;
using Spline = ZqOwned<zq_spline>;

Spline arc(double radius, double sweep) {
    const double centre[3] = {0, 0, 0}, normal[3] = {0, 0, 1}, x[3] = {1, 0, 0};
    return Spline(zq_bs_carc_ang(centre, normal, radius, x, 0, sweep));
}

/// A round section about each place of a rail, in the plane across it.
std::function<bool(double, double*)> tubeAbout(const Spline& section,
                                               std::function<void(double, Point&, Vector&, Vector&)> frame) {
    return [&section, frame](double t, double* out) {
        Point at;
        Vector x, y;
        frame(t, at, x, y);
        for (int i = 0; i < section->cvCount(); ++i) {
            const double weight = section->weight(i);
            const Point place = at + section->cv(i)[0] / weight * x + section->cv(i)[1] / weight * y;
            std::copy_n(place.data(), 3, out + 3 * i);
        }
        return true;
    };
}

template <class AwayOf>
double worst(const zq_surface& s, const AwayOf& awayOf) {
    double most = 0;
    for (int i = 0; i <= 20; ++i)
        for (int j = 0; j <= 200; ++j) {
            double P[3];
            zq_eval_srf_0(std::lerp(s.u.start(), s.u.end(), i / 20.),
                          std::lerp(s.v.start(), s.v.end(), j / 200.), &s, P);
            most = std::max(most, std::abs(awayOf(Point(P))));
        }
    return most;
}

TEST(FittedSections, GiveTubesAlongLinesAndCircles) {
    const Spline section = arc(2, std::numbers::pi), circle = arc(10, 2 * std::numbers::pi);
    const JointDeviation tolerances{1e-4};
    const auto straight = tubeAbout(section, [](double t, Point& at, Vector& x, Vector& y) {
        at = Point(0, 0, t), x = Vector(1, 0, 0), y = Vector(0, 1, 0);
    });
    const SectionFit cylinder = fitSections({*section, straight, 0, 50}, tolerances);
    ASSERT_TRUE(cylinder.surface);
    EXPECT_LT(worst(*cylinder.surface, [](const Point& p) { return std::hypot(p[0], p[1]) - 2; }), 1e-9);
    EXPECT_LE(cylinder.surface->v.cvCount(), 6);

    // On a rail with weights the torus is exact.
    const auto round = tubeAbout(section, [&](double t, Point& at, Vector& x, Vector& y) {
        zq_eval_bs_0(t, circle.get(), at.data());
        x = Vector(at) / 10, y = Vector(0, 0, 1);
    });
    const auto torus = [](const Point& p) { return std::hypot(std::hypot(p[0], p[1]) - 10, p[2]) - 2; };
    SectionFit fit =
        fitSections({*section, round, circle->start(), circle->end(), true, circle.get()}, tolerances);
    ASSERT_TRUE(fit.surface);
    EXPECT_LT(worst(*fit.surface, torus), 1e-9);
    EXPECT_EQ(fit.surface->v.spans, circle->spans);
    // Without one it is fitted, and closes smoothly.
    fit = fitSections({*section, round, circle->start(), circle->end(), true}, tolerances);
    ASSERT_TRUE(fit.surface);
    EXPECT_LT(worst(*fit.surface, torus), 1e-4);
    EXPECT_LT(fit.deviation, 1e-4);
    EXPECT_EQ(fit.surface->v.form, ZQ_FORM_PERIODIC);
}

TEST(FittedSections, ThatCantBeHadAreNone) {
    const Spline section = arc(2, 1);
    EXPECT_FALSE(fitSections({*section, [](double, double*) { return false; }}, {.gap = 1e-3}).surface);
    EXPECT_FALSE(
        fitSections({*section, [](double, double* out) { return out[0] = std::nan(""), true; }}, {.gap = 1e-3})
            .surface);
    const auto leaps = tubeAbout(section, [](double t, Point& at, Vector& x, Vector& y) {
        at = Point(t > 0.37 ? 5 : 0, 0, t), x = Vector(1, 0, 0), y = Vector(0, 1, 0);
    });
    EXPECT_FALSE(fitSections({*section, leaps}, {.gap = 1e-3}, 200).surface);
}

}  // namespace
