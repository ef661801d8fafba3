// Sections beside sharp corners of their rails: they come there as a bar is cut, wherever profiles were drawn and whatever leads them.
#include <gtest/gtest.h>

#include <array>
#include <tuple>
#include <utility>
#include <vector>

#include "drawn_curves.h"
#include "far_from.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/surfaces/surface_measure.h"
#include "shapes/offsets/offset_surface.h"
#include "shapes/sweeps/sweep.h"

using qxLinear::Point, qxLinear::Vector;
using shapes_test::arc, shapes_test::bezier, shapes_test::farFrom, shapes_test::polyline;
using Spline = ZqOwned<zq_spline>;

namespace {

// Tolerance that the tests hand to MS_creases wherever they look for creases, about 0.11 degrees.
constexpr double kSeen = 0.002;  // radians
// Message number expected when a profile has no room beside the corner. A surface still comes back
// with it, so the number is the only sign that the profile was not kept.
constexpr uint32_t kLeavesMode = 41;

}  // namespace

/// Outside of a corner there is always room for a profile, inside as far as the other side of the corner leaves it.
TEST(SweepsRoundCorners, HoldUnlikeProfilesThatStandCloseToThem) {
    struct Case {
        double aside, behind;
        bool hasRoom;
    };
    // The rail turns left at (100, 0, 0), so a positive aside puts the profiles outside the turn
    // and a negative one inside.
    const Spline rail(polyline({{0, 0, 0}, {100, 0, 0}, {100, 100, 0}}));
    for (const auto& [aside, behind, hasRoom] : {Case{10, 15, true},
                                                 {10, 5, true},
                                                 {-10, 15, true},
                                                 {-10, 11, true},
                                                 {-10, 5, false},
                                                 {-10, 0, false}}) {
        SCOPED_TRACE(std::to_string(aside) + " aside, " + std::to_string(behind) + " behind the corner");
        // All three stand square to their side of the rail, but the middle one is narrower and
        // taller. With aside -10 it reaches from x = 100 to x = 92, where the mitre of the corner
        // lies at y = 8. Standing 11 behind, it is wholly past the mitre; at 5 or 0 its far end
        // would lie across it.
        const Spline flat(arc({0, 0, 0}, {0, -aside / 2, 1}, {0, -aside, 0})),
            high(arc({100, behind, 0}, {100 + 0.4 * aside, behind, 5}, {100 + 0.8 * aside, behind, 0})),
            last(arc({100, 100, 0}, {100 + aside / 2, 100, 1}, {100 + aside, 100, 0}));
        const Swept made =
            MO_sweep({.profiles = {{flat.get()}, {high.get()}, {last.get()}}, .rails = {rail.get()}}, {});
        // An assertion rather than an expectation, because the lines below dereference the
        // surface. A failure here also ends the remaining cases.
        ASSERT_TRUE(made.surface);
        EXPECT_EQ(made.message.number, hasRoom ? 0 : kLeavesMode);
        EXPECT_EQ(MS_creases(*made.surface, false, kSeen).size(), 1U);
        // Without room the surface need not pass through the middle profile, so its distance is
        // measured only here.
        if (hasRoom) {
            EXPECT_LT(farFrom(*high, *made.surface), 2e-3);
        }
    }
}

/// Sections that stand upright slide level into a corner, but a profile is drawn as the rail leans there.
TEST(SweepsRoundCorners, PassThroughAProfileThatLeansInOne) {
    struct Case {
        SweepMode mode;
        double slope;
        Vector up, out;
    };
    // In the first and third cases up is square to both sides of the rail, and out is the first
    // side less the second: (1, 0, 0.3) - (0, 1, 0) = (1, -1, 0.3). Such a profile leans with the
    // climbing side instead of standing upright.
    for (const auto& [mode, slope, up, out] :
         {Case{SweepMode::Direction, 0.3, {-0.3, 0, 1}, {1, -1, 0.3}},
          Case{SweepMode::Direction, 0.1, {0, 0, 1}, {0, -1, 0}},  // across one side
          Case{SweepMode::Spine, 0.2, {-0.2, 0, 1}, {1, -1, 0.2}},
          Case{SweepMode::Rail, 0.1, {0, 0, 1}, {1, -1, 0}}}) {
        SCOPED_TRACE("mode " + std::to_string(static_cast<int>(mode)) + ", slope " + std::to_string(slope));
        const Point corner(80, 0, 80 * slope);
        // The rail climbs to the corner and runs level after it. The spine is its plan at z = 0,
        // with its own corner right below, and is passed in every mode.
        const Spline rail(polyline({{0, 0, 0}, corner, {80, 90, 80 * slope}})),
            spine(polyline({{0, 0, 0}, {80, 0, 0}, {80, 90, 0}})),
            profile(polyline({corner, corner + up * 10, corner + out * 20}));
        const Swept made =
            MO_sweep({.profiles = {{profile.get()}}, .rails = {rail.get()}, .spine = spine.get()},
                     {.mode = mode, .direction = {0, 0, 1}});
        ASSERT_TRUE(made.surface);
        EXPECT_EQ(made.message.number, 0);
        EXPECT_LT(farFrom(*profile, *made.surface), 0.2);  // a hundredth of its size
    }
}

/// Each of its places belongs to a section of its own there, but not each of its control points.
TEST(SweepsRoundCorners, KeepCurvedProfilesThatWereDrawnInOne) {
    // The upright plane x + y = 80 halves the corner in plan, and lean is how far points are moved
    // off it. The arc's middle and end both move by lean; the cubic's inner control points move by
    // lean and -lean, so that curve starts and ends in the plane but swings to both sides of it
    // between.
    for (const auto& [mode, slope, lean, isArc] : {std::tuple{SweepMode::Rail, 0.1, -1., true},
                                                   {SweepMode::Direction, 0.3, -3., true},
                                                   {SweepMode::Rail, 0.1, 1., false},
                                                   {SweepMode::Direction, 0., 1., false}}) {
        SCOPED_TRACE("mode " + std::to_string(static_cast<int>(mode)) + ", slope " + std::to_string(slope) +
                     (isArc ? ", arc" : ", cubic"));
        const Point corner(80, 0, 80 * slope);
        const Vector up(6 + lean, -6, 10);
        const Spline rail(polyline({{0, 0, 0}, corner, {80, 90, 80 * slope}})),
            profile(isArc ? arc(corner, corner + up, corner + Vector(14, -14 + lean, 0))
                          : bezier({corner, corner + up, corner + Vector(9, -9 - lean, -10),
                                    corner + Vector(14, -14, 0)}));
        const Swept made = MO_sweep({.profiles = {{profile.get()}}, .rails = {rail.get()}},
                                    {.mode = mode, .direction = {0, 0, 1}});
        ASSERT_TRUE(made.surface);
        EXPECT_EQ(made.message.number, 0);
        EXPECT_LT(farFrom(*profile, *made.surface), 0.2);  // a hundredth of its size
        // The other tests pass false and count one crease for each corner of the rail. With true
        // none may appear, since the profile is smooth itself.
        EXPECT_TRUE(MS_creases(*made.surface, true, kSeen).empty());
    }
}

/// Nothing but their corners tells there which places of two rails belong together.
TEST(SweepsRoundCorners, TurnBothRailsTogetherWhateverLeadsThem) {
    // A closed loop: three straight sides and a half circle about (0, 30) of radius 30 + out. The
    // arc meets the straight sides in their own direction, so only the two corners at x = 40 + out
    // are sharp.
    const auto frame = [](double out, double slope) {
        zq_spline* const made = shapes_test::joined(
            {polyline({{0, -out, 0}, {40 + out, -out, 0}, {40 + out, 60 + out, 0}, {0, 60 + out, 0}}),
             arc({0, 60 + out, 0}, {-30 - out, 30, 0}, {0, -out, 0})});
        // Tilts the loop into the plane z = slope * x. Its straight sides stay straight and its
        // smooth joints smooth, so the number of corners is unchanged.
        for (int i = 0; i < made->cvCount(); ++i) made->cv(i)[2] = slope * made->cv(i)[0];
        return Spline(made);
    };
    for (const double slope : {0., 0.3}) {
        const Spline inner = frame(0, slope), outer = frame(12, slope);
        for (const double x : {5., 30.}) {
            const double z = slope * x;
            // Spans the gap from the inner rail at y = 0 to the outer at y = -12, both at the same
            // x. From there the inner corner is at x = 40 but the outer at x = 52, so equal
            // lengths along the rails would not reach the corners together.
            const Spline round(arc({x, 0, z}, {x, -6, z + 4}, {x, -12, z}));
            for (const SweepMode mode : {SweepMode::Direction, SweepMode::Spine})
                for (const auto& [first, second] :
                     {std::pair(&*inner, &*outer), std::pair(&*outer, &*inner)}) {
                    SCOPED_TRACE(std::to_string(slope) + " at " + std::to_string(x) + ", mode " +
                                 std::to_string(int(mode)));
                    // The spine is the inner loop in either order of the rails, so it coincides
                    // with the first rail in one run and the second in the other.
                    const Swept made = MO_sweep(
                        {.profiles = {{round.get()}}, .rails = {first, second}, .spine = inner.get()},
                        {.mode = mode, .direction = {0, 0, 1}});
                    ASSERT_TRUE(made.surface);
                    EXPECT_EQ(made.message.number, 0U);
                    EXPECT_EQ(MS_creases(*made.surface, false, kSeen).size(), 2U);
                    for (const zq_spline* rail : {first, second})
                        EXPECT_LT(farFrom(*rail, *made.surface), 2e-3);
                }
        }
    }
}

/// A spine that turns the same corners leaves the mitre that the rail alone would, on whichever side it lies and wherever it begins.
TEST(SweepsRoundCorners, AreLedRoundThemByASpineOnEitherSide) {
    // A positive out moves the path outside the turn, a negative one inside. The open path keeps
    // its ends at y = 40 and x = 0, level with those of the rail; the frame is offset on all four
    // sides and starts and closes on a corner.
    const auto draw = [](double out, double height, bool isFrame) {
        const double high = 40 + (isFrame ? out : 0);
        std::vector<Point> corners{{60 + out, high, height}, {60 + out, -out, height}, {0, -out, height}};
        // The braced list copies the old corners before the assignment replaces them.
        if (isFrame)
            corners = {corners[0], corners[1], {-out, -out, height}, {-out, high, height}, corners[0]};
        return Spline(polyline(corners));
    };
    // Drawn across the side along y = 0, a third of the way from its end at x = 0, not where the
    // rail begins.
    const Spline profile(polyline({{20, 0, 0}, {20, 0, 8}, {20, -5, 8}}));
    for (const bool isFrame : {false, true}) {
        const Spline rail = draw(0, 0, isFrame);
        // The reference, swept without a spine and with default options, once for each shape of
        // rail.
        const Swept bar = MO_sweep({.profiles = {{profile.get()}}, .rails = {rail.get()}}, {});
        ASSERT_TRUE(bar.surface);
        for (const auto& [out, height] : {std::pair(0, 0), {10, 0}, {-10, 0}, {10, 30}, {-10, 30}}) {
            SCOPED_TRACE(std::to_string(out) + " outside, " + std::to_string(height) + " above");
            const Spline spine = draw(out, height, isFrame);
            const Swept led =
                MO_sweep({.profiles = {{profile.get()}}, .rails = {rail.get()}, .spine = spine.get()},
                         {.mode = SweepMode::Spine});
            ASSERT_TRUE(led.surface);
            EXPECT_EQ(led.message.number, 0U);
            // Area does not depend on how either surface is parametrised, but changes if the
            // sections meet differently at a corner. For the open rail a true mitre gives 100 * 8
            // for the upright part and 100 * 5 + 5 * 5 for the flange outside it, 1325 in all.
            EXPECT_NEAR(zq_area_srf(led.surface.get(), 1e-5), zq_area_srf(bar.surface.get(), 1e-5), 1e-3);
        }
    }
}
