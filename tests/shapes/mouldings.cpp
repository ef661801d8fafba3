// Between a rail and its offset, a moulding is the same as along the one of them: wherever it was drawn, and whatever tells which places
// belong together.
#include <gtest/gtest.h>

#include <utility>
#include <vector>

#include "drawn_curves.h"
#include "nurbs/closest/closest.h"
#include "nurbs/evaluate/places.h"
#include "shapes/sweeps/sweep.h"

using qxLinear::Point, qxLinear::Vector;
using shapes_test::joined, shapes_test::polyline, shapes_test::rounded;
using Spline = ZqOwned<zq_spline>;

namespace {

constexpr double kWide = 8, kHigh = 5;

/// Up, across and down again: its end isn't what is farthest from where it begins.
Spline channel(const Point& from, const Vector& across) {
    const Vector up(0, 0, kHigh);
    return Spline(polyline({from, from + up, from + across * kWide + up, from + across * kWide}));
}
/// To the left and back, `out` of it to the right.
Spline twoRoundCorners(double out) {
    const double x = 100 + out, y = 100 - out;
    const auto corner = [](const Point& from, const Point& centre, double radius, double turn) {
        const double up[] = {0, 0, turn};
        return zq_bs_carc_ang(centre.data(), up, radius, from.data(), 0, M_PI / 2);
    };
    return Spline(
        joined({polyline({{0, -out, 0}, {75, -out, 0}}), corner({75, -out, 0}, {75, 25, 0}, 25 + out, 1),
                polyline({{x, 25, 0}, {x, 75, 0}}), corner({x, 75, 0}, {125, 75, 0}, 25 - out, -1),
                polyline({{125, y, 0}, {200, y, 0}})}));
}
/// A section near a corner meets each rail at another share of its side.
Spline frame(double out) {
    const double low = -out, x = 60 + out, y = 120 + out;
    return Spline(polyline({{low, low, 0}, {x, low, 0}, {x, y, 0}, {low, y, 0}, {low, low, 0}}));
}

TEST(Mouldings, AreTheSameAlongOneRailAndBesideItsOffset) {
    const double turned = 0.3;  // in the first round corner
    const Vector inArc(std::sin(turned), -std::cos(turned), 0);
    const Point round = Point(75, 25, 0) + inArc * 25;
    // The other rail may be a little nearer than the profile is wide.
    const double near = kWide - 1e-7;
    const struct {
        const char* name;
        Spline first, second, profile;
        SweepOptions options;
    } cases[] = {
        {"drawn in a round corner", twoRoundCorners(0), twoRoundCorners(kWide), channel(round, inArc), {}},
        {"by parameters",
         frame(0),
         frame(kWide),
         channel({60, 20, 0}, {1, 0, 0}),
         {.mode = SweepMode::Parameters}},
        {"turned to the other rail",
         Spline(polyline({{0, 0, 0}, {90, 0, 0}})),
         Spline(polyline({{0, -near, 0}, {90, -near, 0}})),
         channel({40, 0, 0}, {0, -1, 0}),
         {.fit = SweepFit::Turned}},
        {"turned round sharp corners",
         frame(0),
         frame(kWide),
         channel({60, 50, 0}, {1, 0, 0}),
         {.fit = SweepFit::Turned}},
        {"turned and cut there",
         frame(0),
         frame(kWide),
         channel({60, 50, 0}, {1, 0, 0}),
         {.mode = SweepMode::Lengths, .fit = SweepFit::TurnedAndCut}}};
    for (const auto& [name, first, second, profile, options] : cases)
        for (const bool isSwapped : {false, true}) {
            SCOPED_TRACE(testing::Message() << name << (isSwapped ? " swapped" : ""));
            const Swept alone = MO_sweep({.profiles = {{profile.get()}}, .rails = {first.get()}}, {});
            ASSERT_TRUE(alone.surface);
            const nurbs::SurfaceSearch search(alone.surface.get());
            SweepCurves curves{.profiles = {{profile.get()}}, .rails = {first.get(), second.get()}};
            if (isSwapped) std::swap(curves.rails[0], curves.rails[1]);
            const Swept made = MO_sweep(curves, options);
            ASSERT_TRUE(made.surface);
            EXPECT_EQ(made.message.number, 0U);
            double most = 0;
            for (int i = 0; i <= 100; ++i)
                for (const double v : {0., 0.2, 0.5, 0.8, 1.}) {
                    nurbs::SurfacePoint nearest;
                    ASSERT_TRUE(search.closest(nurbs::pointAt(*made.surface, i / 100., v).data(), nearest));
                    most = std::max(most, nearest.distance);
                }
            EXPECT_LT(most, 3e-3);
        }
}

}  // namespace
