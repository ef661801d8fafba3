// Sections that stay parallel to their profile, whichever way the rail runs.
#include <gtest/gtest.h>

#include <vector>

#include "drawn_curves.h"
#include "far_from.h"
#include "nurbs/evaluate/places.h"
#include "shapes/sweeps/sweep.h"

using qxLinear::Point, qxLinear::Vector;
using shapes_test::arc, shapes_test::bezier, shapes_test::circle, shapes_test::farFrom, shapes_test::polyline,
    shapes_test::rounded;
using Spline = ZqOwned<zq_spline>;

namespace {

// A sweep with this message still gives a surface, so the cases below assert the surface first and
// compare the number after it.
constexpr uint32_t kMayFold = 202;

}  // namespace

/// Where they move along themselves, no surface is left, and where they come back over their own way, it turns over.
TEST(ParallelSweeps, TellWhereTheyLoseTheirShape) {
    // Two runs along x, joined by a middle side that climbs 90 in y and moves by `slope` in x.
    // With 0 that side lies exactly along y, so a profile drawn along y slides along itself there;
    // with 30 the same profile cuts across it and sweeps out an area.
    const auto steps = [](double slope) {
        return rounded({{0, 0, 0}, {66, 0, 0}, {66 + slope, 90, 0}, {132 + slope, 90, 0}}, 7);
    };
    // The cases hold plain pointers to these rails, so the owners have to outlive them. The ring
    // has its centre at y = 50 and a radius of 50, which takes it through the origin, where the
    // profiles are drawn.
    const Spline step(steps(0)), slanting(steps(30)), ring(circle({0, 50, 0}, 50, {0, 0, 1})),
        sharp(polyline({{0, 0, 0}, {66, 0, 0}, {66, 90, 0}})),
        leaning(polyline({{0, 0, 0}, {66, 0, 13}, {66, 90, 20}}));
    struct Case {
        const char* name;
        const zq_spline* rail;
        Spline profile;
        uint32_t message;
    } cases[] = {
        {"a line along the middle side", step.get(), Spline(polyline({{0, 0, 0}, {0, -15, 0}})), kMayFold},
        {"the top of an angle along it", step.get(), Spline(polyline({{0, 0, 0}, {0, 0, 5}, {0, -15, 5}})),
         kMayFold},
        {"an upright line", step.get(), Spline(polyline({{0, 0, 0}, {0, 0, 5}})), 0},
        {"a ridge that is nearly as sharp as a knife", sharp.get(),
         Spline(polyline({{0, 0, 0}, {-1, -1, 16}, {-2, -2, 0}})), 0},
        {"a line across a slanting side", slanting.get(), Spline(polyline({{0, 0, 0}, {0, -15, 0}})), 0},
        {"a pipe that lies flat behind a corner", sharp.get(), Spline(circle({0, 0, 0}, 5, {1, 0, 0})),
         kMayFold},
        {"a pipe that turns inside out", ring.get(), Spline(circle({0, 0, 0}, 5, {1, 0, 0})), kMayFold},
        {"a pipe on a slope", slanting.get(), Spline(circle({0, 0, 0}, 5, {1, 0, 0})), 0},
        {"a wave that turns over about single places", ring.get(),
         Spline(bezier({{0, 0, 0}, {0, -7, 14}, {0, -14, -14}, {0, -20, 0}})), kMayFold},
        {"an arc that all but turns back behind a corner on a slope", leaning.get(),
         Spline(arc({0.5, -2.5, 2.5}, {0, 0, 0}, {0.5, 2.5, 2.5})), kMayFold},
    };
    for (const Case& its : cases) {
        SCOPED_TRACE(its.name);
        const Swept made =
            MO_sweep({.profiles = {{its.profile.get()}}, .rails = {its.rail}}, {.mode = SweepMode::Parallel});
        ASSERT_TRUE(made.surface);
        EXPECT_EQ(made.message.number, its.message);
    }
}

/// Seen from the world, those on opposite sides are mirror images: they still run away from the rail, and pipes go on with it.
TEST(ParallelSweeps, PassThroughProfilesOnAllSidesOfAFrame) {
    // It starts and ends halfway along a straight side, so the seam lies away from the rounded
    // corners.
    const Spline rail(
        rounded({{60, 0, 0}, {120, 0, 0}, {120, 80, 0}, {0, 80, 0}, {0, 0, 0}, {60, 0, 0}}, 15));
    struct Place {
        Point on;
        Vector out;
    };
    // In the order in which the rail, running counterclockwise, comes by them.
    const Place places[] = {{{60, 0, 0}, {0, -1, 0}},
                            {{120, 40, 0}, {1, 0, 0}},
                            {{60, 80, 0}, {0, 1, 0}},
                            {{0, 40, 0}, {-1, 0, 0}}};
    for (const bool arePipes : {false, true}) {
        SCOPED_TRACE(arePipes ? "pipes" : "angles");
        std::vector<Spline> profiles;
        SweepCurves curves{.rails = {rail.get()}};
        double height = 5;
        for (const auto& [on, out] : places) {
            // Heights run 6, 7, 8 and 9, so the profiles differ and the surface has to change on
            // its way from one to the next.
            const Vector up = Vector(0, 0, height += 1);
            // The height serves as the radius of a pipe, whose axis, square to `out` and `up`,
            // lies along the rail.
            profiles.emplace_back(arePipes ? circle(on, height, cross(out, up))
                                           : polyline({on, on + up, on + out * 8}));
            curves.profiles.push_back({profiles.back().get()});
        }
        const Swept made = MO_sweep(curves, {.mode = SweepMode::Parallel});
        ASSERT_TRUE(made.surface);
        EXPECT_EQ(made.message.number, 0U);
        for (const Spline& profile : profiles) EXPECT_LT(farFrom(*profile, *made.surface), 2e-3);
        // An angle begins on the rail, so the rail has to lie on its surface. A pipe has the rail
        // as its axis, a whole radius away, and isn't asked.
        EXPECT_LT(arePipes ? 0 : farFrom(*rail, *made.surface), 2e-3);
    }
}
