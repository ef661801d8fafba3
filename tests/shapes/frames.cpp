// Mouldings that go round a frame, along one rail or between two.
#include <gtest/gtest.h>

#include <cmath>
#include <utility>

#include "drawn_curves.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/places.h"
#include "shapes/offsets/offset_surface.h"
#include "shapes/sweeps/sweep.h"

using qxLinear::Point;
using shapes_test::arc, shapes_test::polyline, shapes_test::roundSquare;
using Spline = ZqOwned<zq_spline>;

namespace {

// Gap between the inner and the outer rail along the straight sides, shared by several tests: a
// profile that runs from y to y - kWide reaches from one rail to the other.
constexpr double kWide = 15;

/// From the middle of one side on.
zq_spline* rectangle(double x, double y) {
    // The first point is named again at the end, so the seam lies at (0, -y) on a straight side
    // and the four corners all stand inside the curve.
    return polyline({{0, -y, 0}, {x, -y, 0}, {x, y, 0}, {-x, y, 0}, {-x, -y, 0}, {0, -y, 0}});
}
/// From a corner on.
zq_spline* frame(double half) {
    // Here the seam falls on a corner, (-half, -half), so only three corners are left inside the
    // curve.
    return polyline(
        {{-half, -half, 0}, {half, -half, 0}, {half, half, 0}, {-half, half, 0}, {-half, -half, 0}});
}
zq_spline* slot(double x, double y) {
    // The half circles have radius y and reach out to x + y. That makes slot(40, 20) 60 long from
    // its middle, which is why the rectangle round it below is 60 + kWide wide.
    return shapes_test::joined({polyline({{0, -y, 0}, {x, -y, 0}}), arc({x, -y, 0}, {x + y, 0, 0}, {x, y, 0}),
                                polyline({{x, y, 0}, {-x, y, 0}}),
                                arc({-x, y, 0}, {-x - y, 0, 0}, {-x, -y, 0}),
                                polyline({{-x, -y, 0}, {0, -y, 0}})});
}

}  // namespace

/// Whatever radii it has, wherever its profile was drawn on a side, and whichever rail was picked first: its crest goes round at one height,
/// and only sharp corners crease it.
TEST(Frames, KeepTheirMouldingAllRound) {
    const struct {
        const char* name;
        Spline inner, outer;
        // Taken from the inner rail as half its size less its radius: 50 - 5 = 45, or 50 - 20 =
        // 30.
        double side;  ///< half of what is straight
        // Creases expected across the moulding: none while both rails are round, four as soon as
        // the outer one is sharp, even round a rounded inner one.
        size_t corners;
    } cases[] = {
        {"equal radii", Spline(roundSquare(50, 5, 0)), Spline(roundSquare(50 + kWide, 5, 0)), 45, 0},
        {"rounder inside", Spline(roundSquare(50, 20, 0)), Spline(roundSquare(50 + kWide, 5, 0)), 30, 0},
        {"sharp outside", Spline(roundSquare(50, 5, 0)), Spline(rectangle(50 + kWide, 50 + kWide)), 45, 4},
        {"sharp", Spline(rectangle(50, 50)), Spline(rectangle(50 + kWide, 50 + kWide)), 50, 4},
        {"a slot", Spline(slot(40, 20)), Spline(rectangle(60 + kWide, 20 + kWide)), 40, 4}};
    for (const auto& [name, inner, outer, side, corners] : cases)
        for (const double rise : {0., 10.}) {
            // Raised as a copy, since the same outer rail serves both values of rise.
            const Spline raised(zq_bs_copy(outer.get()));
            // Control points hold their coordinates times their weight. A point of weight 0.7
            // needs 7 added to rise by 10; adding a plain 10 would lift the arcs unevenly.
            for (int i = 0; i < raised->cvCount(); ++i) raised->cv(i)[2] += rise * raised->weight(i);
            // The inner rail tells where the side lies: for rectangle(50, 50) y is -50, and the
            // profile runs from (x, -50, 0) to (x, -65, rise).
            const double y = nurbs::pointAt(*inner, inner->start()).y();
            // Once in the middle of the side and once right where its straight part ends.
            for (const double x : {0., side})
                for (const bool isSwapped : {false, true}) {
                    SCOPED_TRACE(testing::Message() << name << ", rises by " << rise << ", drawn at " << x
                                                    << (isSwapped ? ", swapped" : ""));
                    const Spline profile(
                        arc({x, y, 0}, {x, y - kWide / 2, rise / 2 + 4}, {x, y - kWide, rise}));
                    SweepCurves curves{.profiles = {{profile.get()}}, .rails = {inner.get(), raised.get()}};
                    if (isSwapped) std::swap(curves.rails[0], curves.rails[1]);
                    const Swept made = MO_sweep(curves, {.mode = SweepMode::Lengths});
                    ASSERT_TRUE(made.surface);
                    EXPECT_EQ(made.message.number, 0U);
                    constexpr double kSeen = 0.005;  // radians
                    EXPECT_EQ(MS_creases(*made.surface, false, kSeen).size(), corners);
                    const nurbs::SurfaceSearch search(made.surface.get());
                    // Wherever the surface begins, it has to pass within 2e-3 of the drawn profile
                    // itself, checked at three places along it.
                    for (const double share : {0.2, 0.5, 0.8}) {
                        nurbs::SurfacePoint nearest;
                        const Point drawn =
                            nurbs::pointAt(*profile, std::lerp(profile->start(), profile->end(), share));
                        EXPECT_TRUE(search.closest(drawn.data(), nearest, 2e-3)) << share;
                    }
                    // The crest where the surface begins is the measure for the other places: 81
                    // sections from u = 0 to 1, both ends included.
                    const double height = nurbs::pointAt(*made.surface, 0., 0.5).z();
                    for (int i = 0; i <= 80; ++i)
                        EXPECT_NEAR(nurbs::pointAt(*made.surface, i / 80., 0.5).z(), height, 2e-3) << i;
                }
        }
}

/// So it closes, whichever profile was picked first and whichever way its rails run.
TEST(Frames, GrowFromACornerToTheOppositeOneAndBack) {
    constexpr double kInner = 50, kOuter = kInner + kWide, kMiddle = (kInner + kOuter) / 2;
    // A roof on the diagonal through a corner: with side -1 it goes from (-50, -50) over its crest
    // at (-57.5, -57.5) to (-65, -65).
    const auto roof = [&](double side, double height) {
        return polyline({{side * kInner, side * kInner, 0},
                         {side * kMiddle, side * kMiddle, height},
                         {side * kOuter, side * kOuter, 0}});
    };
    const Spline low(roof(-1, 4)), high(roof(1, 10));
    for (const size_t count : {1, 2})
        for (const bool isTurned : {false, true})
            for (const bool isHighFirst : {false, true}) {
                SCOPED_TRACE(testing::Message() << count << " rails" << (isTurned ? ", turned" : "")
                                                << (isHighFirst ? ", the high one first" : ""));
                // Made anew in each pass, as turning them below changes them in place. The sweep's
                // curves only point to them.
                const Spline rails[] = {Spline(frame(kInner)), Spline(frame(kOuter))};
                SweepCurves curves{.profiles = {{low.get()}, {high.get()}}};
                if (isHighFirst) std::swap(curves.profiles[0], curves.profiles[1]);
                // With two rails the ring is closed by naming its first profile again as the last.
                // This has to follow the swap, or the ring would end with the other one.
                if (count == 2) curves.profiles.push_back(curves.profiles[0]);
                for (size_t i = 0; i < count; ++i) {
                    if (isTurned) zq_bs_dir_rev(rails[i].get());
                    curves.rails.push_back(rails[i].get());
                }
                const Swept made =
                    MO_sweep(curves, {.mode = count == 1 ? SweepMode::Rail : SweepMode::Lengths});
                ASSERT_TRUE(made.surface);
                EXPECT_EQ(made.message.number, 0U);
                const nurbs::SurfaceSearch search(made.surface.get());
                // The two drawn roofs keep their heights of 4 and 10, and the corners halfway
                // between them get the average, 7.
                for (const Point& crest : {Point(-kMiddle, -kMiddle, 4), Point(kMiddle, -kMiddle, 7),
                                           Point(kMiddle, kMiddle, 10), Point(-kMiddle, kMiddle, 7)}) {
                    nurbs::SurfacePoint nearest;
                    EXPECT_TRUE(search.closest(crest.data(), nearest, 2e-3)) << crest.x() << " " << crest.y();
                }
                EXPECT_LT(
                    distance(nurbs::pointAt(*made.surface, 0, 0.5), nurbs::pointAt(*made.surface, 1, 0.5)),
                    1e-6);
            }
}

/// Where a round corner ends and a side begins, sections go on straight across, whichever profile begins the ring.
TEST(Frames, HoldProfilesThatStandWhereARoundCornerEnds) {
    // The straight sides of both rails end at the same place, 50 - 5 = 45 and 65 - 20 = 45, so a
    // profile at kSide stands square to both.
    constexpr double kInner = 50, kRadius = 5, kSide = kInner - kRadius;
    const Spline inner(roundSquare(kInner, kRadius, 0)),
        outer(roundSquare(kInner + kWide, kRadius + kWide, 0));
    const auto roof = [&](double way, double height) {
        return polyline({{way * kSide, way * kInner, 0},
                         {way * kSide, way * (kInner + kWide / 2), height},
                         {way * kSide, way * (kInner + kWide), 0}});
    };
    const Spline low(roof(-1, 4)), high(roof(1, 10));
    for (const bool isHighFirst : {false, true}) {
        SCOPED_TRACE(isHighFirst ? "the high one first" : "the low one first");
        SweepCurves curves{.profiles = {{low.get()}, {high.get()}, {low.get()}},
                           .rails = {inner.get(), outer.get()}};
        if (isHighFirst) curves.profiles = {{high.get()}, {low.get()}, {high.get()}};
        const Swept made = MO_sweep(curves, {.mode = SweepMode::Lengths});
        ASSERT_TRUE(made.surface);
        EXPECT_EQ(made.message.number, 0U);
        // The corner arcs share their centre and have radii 5 and 20, so straight across the rails
        // are kWide apart all round. A section that leaned would be longer.
        for (int i = 0; i <= 80; ++i)
            EXPECT_NEAR(distance(nurbs::pointAt(*made.surface, i / 80., 0),
                                 nurbs::pointAt(*made.surface, i / 80., 1)),
                        kWide, 0.1)
                << i;
    }
}

/// What was fitted, as an edge of a bent panel, often has a knot in the middle of a side. A profile stands there but for rounding.
TEST(Frames, HoldProfilesThatStandAllButAtAKnot) {
    constexpr double kX = 50, kY = 25, kBow = 4, kRounding = 1e-12;
    // With way 1 the side runs from x = 50 to -50 at y = -25, with way -1 back at y = 25, so that
    // the four pieces below join end to end.
    const auto bowed = [](double way) {
        zq_spline* const side = shapes_test::bezier({{way * kX, -way * kY, 0},
                                                     {way * kX / 3, -way * kY, kBow},
                                                     {-way * kX / 3, -way * kY, kBow},
                                                     {-way * kX, -way * kY, 0}});
        zq_bs_add_kn(0.5, 1, side);
        return side;
    };
    const Spline rail(shapes_test::joined({polyline({{kX, kY, 0}, {kX, -kY, 0}}), bowed(1),
                                           polyline({{-kX, -kY, 0}, {-kX, kY, 0}}), bowed(-1)}));
    for (const double x : {-kRounding, 0., kRounding}) {
        // Halfway along, the two inner control points count for 3/8 each, so the side is 0.75 * 4
        // = 3 high there, and the profile starts on it.
        const double z = 0.75 * kBow;
        const Spline profile(polyline({{x, -kY, z}, {x, 11 - kY, z + 5}}));
        const Swept made = MO_sweep({.profiles = {{profile.get()}}, .rails = {rail.get()}}, {});
        ASSERT_TRUE(made.surface);
        EXPECT_EQ(made.message.number, 0U) << x;
        // A profile 1e-12 away from the knot mustn't lead to a much finer surface than one right
        // on it.
        EXPECT_LT(made.surface->u.spans, 40) << x;
    }
}

/// Drawn on a side, a profile makes its rails begin there, but not their spine.
TEST(Frames, TurnTheirCornersWithASpineThatBeginsInOne) {
    constexpr double kInner = 50, kHeight = 6;
    const Spline inner(frame(kInner)), outer(frame(kInner + kWide));
    const Spline profile(
        polyline({{20, -kInner, 0}, {20, -kInner - kWide / 2, kHeight}, {20, -kInner - kWide, 0}}));
    // The same curve is rail and spine. The profile stands at x = 20 on a side, while the spine
    // still starts at the corner (-50, -50).
    const Swept made =
        MO_sweep({.profiles = {{profile.get()}}, .rails = {inner.get(), outer.get()}, .spine = inner.get()},
                 {.mode = SweepMode::Spine});
    ASSERT_TRUE(made.surface);
    EXPECT_EQ(made.message.number, 0U);
    for (int i = 0; i <= 80; ++i)
        EXPECT_NEAR(nurbs::pointAt(*made.surface, i / 80., 0.5).z(), kHeight, 2e-3) << i;
}

/// So does one in a round corner: both parts of that are still one, though the spine has it whole. Sections that stood across the spine
/// would end too soon, or crease the surface where the outer corners do.
TEST(Frames, TurnRoundCornersWithASpineThatBeginsElsewhere) {
    constexpr double kInner = 35, kOuter = 50, kRadius = 5, kRise = 3, kAside = 12;
    const Spline inner(roundSquare(kInner, kRadius, 0)), outer(roundSquare(kOuter, kRadius, kRise));
    // Moves the outer rail aside, again by weight. The gap is then 27 on the right, 3 on the left
    // and 15 on the other sides.
    for (int i = 0; i < outer->cvCount(); ++i) outer->cv(i)[0] += kAside * outer->weight(i);
    const auto lineIn = [&](double side) {  // from the middle of one corner to that of the other
        // The middle of a corner arc lies 5 * (1 - 0.707) = 1.46 inside the sharp corner in x and
        // in y, so the first line goes from (33.54, -33.54, 0) to (60.54, -48.54, 3).
        const double cut = kRadius * (1 - std::sqrt(0.5)), near = side * (kInner - cut),
                     far = side * (kOuter - cut);
        return Spline(polyline({{near, -near, 0}, {far + kAside, -far, kRise}}));
    };
    const Spline first = lineIn(1), opposite = lineIn(-1);
    for (const bool isAlone : {true, false}) {
        SCOPED_TRACE(isAlone ? "one profile" : "two of them");
        SweepCurves curves{
            .profiles = {{first.get()}}, .rails = {inner.get(), outer.get()}, .spine = inner.get()};
        // The first profile is named again at the end to close the ring.
        if (!isAlone) curves.profiles = {{first.get()}, {opposite.get()}, {first.get()}};
        const Swept made = MO_sweep(curves, {.mode = SweepMode::Spine, .fit = SweepFit::ScaledAcross});
        ASSERT_TRUE(made.surface);
        EXPECT_EQ(made.message.number, 0U);
        constexpr double kSeen = 0.002;  // radians
        EXPECT_TRUE(MS_creases(*made.surface, false, kSeen).empty());
    }
}
