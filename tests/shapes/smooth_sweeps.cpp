// Sweeps along rails that bend all at once, as where a line becomes an arc: nobody drew a crease there.
#include <gtest/gtest.h>

#include <array>
#include <cmath>
#include <utility>
#include <vector>

#include "drawn_curves.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/forms.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/fitting/function_fit.h"
#include "shapes/curves/seams.h"
#include "shapes/offsets/offset_surface.h"
#include "shapes/sweeps/rail_way.h"
#include "shapes/sweeps/skin.h"
#include "shapes/sweeps/sweep.h"

using qxLinear::Point, qxLinear::Vector;
using shapes_test::arc, shapes_test::polyline, shapes_test::rounded;
using Spline = ZqOwned<zq_spline>;

namespace {

Spline line(const Point& from, const Point& to) {
    return Spline(polyline({from, to}));
}
Spline bend(double y, double x, double radius, double end) {
    return Spline(shapes_test::bend(y, x, radius, end));
}

}  // namespace

/// Lines and arcs that were joined to rails and profiles lead to no creases, though they turn at other places, and at other heights. Nor do
/// their parameters, which leap at each joint.
TEST(SmoothSweeps, FollowJoinedRails) {
    const auto raised = [](Spline rail, double z) {
        for (int i = 0; i < rail->cvCount(); ++i) rail->cv(i)[2] += z * rail->weightOf(rail->cv(i));
        return rail;
    };
    const Spline inner = bend(0, 60, 5, 80), outer = bend(-10, 70, 5, 80),
                 upper = raised(bend(0, 60, 5, 80), 8), rising(polyline({{0, -10, 0}, {70, -20, 30}})),
                 straight = line({0, 0, 0}, {60, 0, 0}), round(arc({0, 0, 0}, {0, -5, 5}, {0, -10, 0})),
                 steep(arc({0, 0, 8}, {0, -7, 7}, {0, -10, 0}));
    const std::array<const zq_spline*, 3> cases[] = {{&*inner, &*outer, &*round},
                                                     {&*outer, &*inner, &*round},
                                                     {&*straight, &*rising, &*round},
                                                     {&*upper, &*outer, &*steep},
                                                     {&*outer, &*upper, &*steep}};
    for (const auto& [first, second, profile] : cases)
        for (const SweepMode mode : {SweepMode::Lengths, SweepMode::Parameters}) {
            const Swept made = MO_sweep({.profiles = {{profile}}, .rails = {first, second}}, {.mode = mode});
            ASSERT_TRUE(made.surface);
            constexpr double kSeen = 0.005;  // radians
            for (const bool inV : {false, true})
                EXPECT_TRUE(MS_creases(*made.surface, inV, kSeen).empty()) << inV;
        }
}

/// On a panel, lines and arcs are fitted one by one, and turn a little where they are joined. Behind the last one there is a corner.
TEST(SmoothSweeps, FollowFittedPieces) {
    const auto onPanel = [](double out) {
        const double in = std::sqrt(0.5) * (15 + out);
        const Spline pieces[] = {line({0, -out, 0}, {45, -out, 0}),
                                 Spline(arc({45, -out, 0}, {45 + in, 15 - in, 0}, {60 + out, 15, 0})),
                                 line({60 + out, 15, 0}, {60 + out, 80 + out, 0}),
                                 line({60 + out, 80 + out, 0}, {0, 80 + out, 0})};
        zq_spline* whole = nullptr;
        for (const Spline& piece : pieces) {
            nurbs::FittedFunction lifted;
            lifted.value = [&piece, out](double t, double* at) {
                const Point flat = nurbs::pointAt(*piece, std::lerp(piece->start(), piece->end(), t));
                const double place[] = {flat[0], flat[1], flat[0] * (flat[0] - flat[1]) / 500 + out / 2};
                std::copy_n(place, 3, at);
                return true;
            };
            zq_spline* const fitted = nurbs::asSpline(std::move(*nurbs::fitFunction(lifted, 1e-4)), false);
            whole = whole ? shapes_test::joined({whole, fitted}) : fitted;
        }
        return Spline(whole);
    };
    const Spline inner = onPanel(0), outer = onPanel(10), round(arc({0, 0, 0}, {1, -5, 7}, {0, -10, 5}));
    const std::vector<const zq_spline*> cases[] = {
        {inner.get()}, {inner.get(), outer.get()}, {outer.get(), inner.get()}};
    // Where sections stand upright they lean to what was drawn across a panel.
    for (const SweepOptions& options :
         {SweepOptions{.twist = 30}, {.mode = SweepMode::Direction, .direction = {0, 0, 1}}})
        for (const auto& rails : cases) {
            const Swept made = MO_sweep({.profiles = {{round.get()}}, .rails = rails}, options);
            ASSERT_TRUE(made.surface);
            constexpr double kSeen = 0.002;  // radians
            EXPECT_EQ(MS_creases(*made.surface, false, kSeen).size(), 1U) << rails.size();
        }
}

/// On a panel, two rings that were joined of quarters have their joints side by side, but for what these were fitted to. In a span between
/// both, sections would turn over.
TEST(SmoothSweeps, PassJointsThatLieNextToEachOther) {
    const auto place = [](double radius, double angle) {
        const double x = radius * std::cos(angle), y = radius * std::sin(angle);
        return Point(x, y, 0.2 * x + y * y / 1000);
    };
    const auto ring = [&](double radius) {
        zq_spline* whole = nullptr;
        for (int quarter = 0; quarter < 4; ++quarter) {
            nurbs::FittedFunction arc;
            arc.value = [&](double t, double* at) {
                std::copy_n(place(radius, (quarter + t) * M_PI / 2).data(), 3, at);
                return true;
            };
            zq_spline* const fitted = nurbs::asSpline(std::move(*nurbs::fitFunction(arc, 1e-4)), false);
            whole = whole ? shapes_test::joined({whole, fitted}) : fitted;
        }
        return Spline(whole);
    };
    const Spline inner = ring(50), outer = ring(62);
    std::vector<Spline> roofs;
    SweepCurves curves{.rails = {inner.get(), outer.get()}};
    for (const int third : {0, 1, 2, 0}) {
        const double angle = (third * 4 - 3) * M_PI / 6;
        const Point from = place(50, angle);
        roofs.emplace_back(polyline({from, from + Vector(0, 0, 4 + 3 * third), place(62, angle)}));
        curves.profiles.push_back({roofs.back().get()});
    }
    const Swept made = MO_sweep(curves, {.mode = SweepMode::Direction, .direction = {0, 0, 1}});
    ASSERT_TRUE(made.surface);
    const std::vector<double>& knots = made.surface->u.knots;
    for (size_t i = 1; i < knots.size(); ++i)
        if (knots[i] > knots[i - 1]) {
            EXPECT_GT(knots[i] - knots[i - 1], 1e-4) << knots[i];
        }
}

/// Sections that stand upright, or across a spine, turn evenly where round corners begin.
TEST(SmoothSweeps, AreLed) {
    const Spline inner(shapes_test::roundSquare(40, 15, 0)), outer(shapes_test::roundSquare(50, 15, 5)),
        round(arc({0, -40, 0}, {0, -45, 5}, {0, -50, 5}));
    const std::array<const zq_spline*, 2> orders[] = {{&*inner, &*outer}, {&*outer, &*inner}};
    for (const auto& [first, second] : orders)
        for (const SweepMode mode : {SweepMode::Direction, SweepMode::Spine}) {
            const Swept made =
                MO_sweep({.profiles = {{round.get()}}, .rails = {first, second}, .spine = outer.get()},
                         {.mode = mode, .direction = {0, 0, 1}});
            ASSERT_TRUE(made.surface);
            EXPECT_EQ(made.message.number, 0U);
            constexpr double kSeen = 0.002;  // radians
            EXPECT_TRUE(MS_creases(*made.surface, false, kSeen).empty());
        }
}

/// Where the spine begins to bend, what stands across it passes at another speed.
TEST(SmoothSweeps, AreLedAlongOneRail) {
    const Spline spine = bend(-50, 140, 60, 100), aslant(arc({0, 0, 0}, {2, -3, 5}, {4, -8, 5}));
    for (const double radius : {10., 24.}) {
        const Spline rail = bend(0, 90, radius, 100);
        const Swept made =
            MO_sweep({.profiles = {{aslant.get()}}, .rails = {rail.get()}, .spine = spine.get()},
                     {.mode = SweepMode::Spine});
        ASSERT_TRUE(made.surface);
        EXPECT_EQ(made.message.number, 0U);
        constexpr double kSeen = 0.002;  // radians
        EXPECT_TRUE(MS_creases(*made.surface, false, kSeen).empty()) << radius;
    }
}

/// A ring may also begin where a line goes on into an arc, with less room on one side of that than on the other.
TEST(SmoothSweeps, AreLedAlikeWhereverARingBegins) {
    const Spline whole(shapes_test::roundSquare(50, 7, 0)), begun(zq_bs_copy(whole.get()));
    double start = 0;
    zq_cls_pt_bs(begun.get(), Point(43, -50, 0).data(), &start);
    zq_set_form_bs_value(begun.get(), ZQ_FORM_CLOSED);
    ASSERT_TRUE(MO_bs_open_at(begun.get(), start));
    const RailWay ways[] = {RailWay(*whole, RailWay::Evenly), RailWay(*begun, RailWay::Evenly)};
    for (int i = 0; i <= 40; ++i) {
        const Point beside(40 + 0.15 * i, -58, 5);
        const Vector way = ways[0].at(ways[0].footOf(beside));
        EXPECT_LT(angle(way, ways[1].at(ways[1].footOf(beside))), 1e-6) << beside.x();
    }
}

/// An arc that becomes a line on its way passes the ends of round corners evenly.
TEST(SmoothSweeps, ChangeBetweenTwoRails) {
    const Spline inner = bend(0, 60, 10, 80), outer = bend(-42, 102, 52, 80),
                 round(arc({0, 0, 0}, {0, -21, 10}, {0, -42, 0})), flat = line({60, 80, 0}, {102, 80, 0});
    const Swept made =
        MO_sweep({.profiles = {{round.get()}, {flat.get()}}, .rails = {inner.get(), outer.get()}},
                 {.mode = SweepMode::Lengths});
    ASSERT_TRUE(made.surface);
    constexpr double kSeen = 0.002;  // radians
    EXPECT_TRUE(MS_creases(*made.surface, false, kSeen).empty());
}

/// Where a slope widens a frame on two of its sides, both rails begin to bend next to each other, and not together.
TEST(SmoothSweeps, ChangeBetweenFramesOnASlope) {
    const auto onSlope = [](Spline curve) {
        for (int i = 0; i < curve->cvCount(); ++i) curve->cv(i)[2] += 0.2 * curve->cv(i)[0];
        return curve;
    };
    const Spline inner = onSlope(Spline(shapes_test::roundSquare(80, 17, 0))),
                 outer = onSlope(Spline(shapes_test::roundSquare(92, 29, 0)));
    std::vector<Spline> lines;
    SweepCurves curves{.rails = {inner.get(), outer.get()}, .spine = inner.get(), .tolerance = 0.01};
    for (const Vector& side : {Vector(0, -1, 0), {1, 0, 0}, {0, 1, 0}, {0, -1, 0}})
        curves.profiles.push_back(
            {lines.emplace_back(onSlope(line(Point() + side * 80, Point() + side * 92))).get()});
    for (const SweepMode mode : {SweepMode::Direction, SweepMode::Spine}) {
        const Swept made = MO_sweep(curves, {.mode = mode, .direction = {0, 0, 1}, .maxSpans = 100});
        ASSERT_TRUE(made.surface);
        EXPECT_EQ(made.message.number, 0U);
        constexpr double kSeen = 0.002;  // radians
        EXPECT_TRUE(MS_creases(*made.surface, false, kSeen).empty());
    }
}

/// The same along one rail, where a section grows on its way, also where that leaves the plane of its first corner.
TEST(SmoothSweeps, Grow) {
    const Spline rail = bend(0, 60, 10, 80);
    const auto ring = [](const Point& middle, double radius, const Vector& along) {
        return Spline(shapes_test::circle(middle, radius, along));
    };
    const Spline thin = ring({0, 0, 0}, 4, {1, 0, 0}), thick = ring({60, 80, 0}, 7, {0, 1, 0});
    const Swept made = MO_sweep({.profiles = {{thin.get()}, {thick.get()}}, .rails = {rail.get()}}, {});
    ASSERT_TRUE(made.surface);
    constexpr double kSeen = 0.002;  // radians
    EXPECT_TRUE(MS_creases(*made.surface, false, kSeen).empty());

    const Spline leaving(rounded({{0, 0, 0}, {60, 0, 0}, {60, 40, 0}, {80, 40, 30}}, 10)),
        strip = line({0, -4, 0}, {0, 4, 0});
    const Swept grown = MO_sweep({.profiles = {{strip.get()}}, .rails = {leaving.get()}}, {.scale = 2});
    ASSERT_TRUE(grown.surface);
    EXPECT_TRUE(MS_creases(*grown.surface, false, kSeen).empty());
}

/// Along the rail, be they drawn so or held upright where that climbs; or they turn to touch something.
TEST(SmoothSweeps, Lean) {
    const Spline flat = bend(0, 60, 10, 80), climbing(rounded({{0, 0, 0}, {60, 0, 20}, {60, 60, 60}}, 15)),
                 leaning = line({-4, 0, -8}, {4, 0, 8}), upright = line({0, 0, 0}, {0, 5, 10}),
                 across = line({0, 0, 0}, {0, -10, 5}),
                 beside(rounded({{0, -10, 5}, {75, -10, 25}, {75, 90, 5}}, 40)),
                 edges[] = {line({-50, -50, 0}, {100, -50, 0}), line({-50, 100, 0}, {100, 100, 0})};
    const std::vector<const zq_spline*> sides{edges[0].get(), edges[1].get()};
    const ZqOwned<zq_surface> ground = MO_skin_surface(sides, {});
    const SweepCurves drawnSo{.profiles = {{leaning.get()}}, .rails = {flat.get()}, .ground = {ground.get()}},
        heldUpright{.profiles = {{upright.get()}}, .rails = {climbing.get()}},
        touching{.profiles = {{across.get()}}, .rails = {flat.get()}, .target = {.curve = beside.get()}};
    const std::pair<const SweepCurves*, SweepMode> cases[] = {{&drawnSo, SweepMode::Rail},
                                                              {&drawnSo, SweepMode::Ground},
                                                              {&heldUpright, SweepMode::Direction},
                                                              {&touching, SweepMode::Rail}};
    for (const auto& [curves, mode] : cases) {
        const Swept made = MO_sweep(*curves, {.mode = mode, .direction = {0, 0, 1}});
        ASSERT_TRUE(made.surface);
        constexpr double kSeen = 0.002;  // radians
        EXPECT_TRUE(MS_creases(*made.surface, false, kSeen).empty());
    }
}

/// The rail comes to each of them from another side.
TEST(SmoothSweeps, PassThroughProfilesBesideTheirRail) {
    const Spline rail = bend(0, 60, 10, 80), first = line({0, -5, 2}, {0, -12, 6}),
                 last = line({65, 80, 2}, {72, 80, 6});
    const Swept made = MO_sweep({.profiles = {{first.get()}, {last.get()}}, .rails = {rail.get()}}, {});
    ASSERT_TRUE(made.surface);
    EXPECT_EQ(made.message.number, 0U);
    constexpr double kSeen = 0.002;  // radians
    EXPECT_TRUE(MS_creases(*made.surface, false, kSeen).empty());
}

/// On a panel both sides of a corner bulge, and what stands on them passes each other there. Where a profile was drawn, sections have come
/// back to their shape without a crease, also where they grow on their way. Only what is seen is told.
TEST(SmoothSweeps, ComeBackFromCornersOfBentRails) {
    const struct {
        double bulge;
        bool grows;
        uint32_t told;
    } cases[] = {{1, false, 0}, {6, false, 41}, {1, true, 0}};
    for (const auto& [bulge, grows, told] : cases) {
        SCOPED_TRACE(testing::Message() << bulge << (grows ? " grows" : ""));
        const auto channel = [](const Point& at, const Vector& aside, double height) {
            const Point top = at + Vector(0, 0, height);
            return Spline(polyline({at, top, top + aside}));
        };
        const Spline rail(shapes_test::joined(
            {arc({0, 0, 0}, {40, 0, bulge}, {80, 0, 0}), arc({80, 0, 0}, {80, 40, -bulge}, {80, 80, 0})})),
            low = channel({0, 0, 0}, {0, -12, 0}, 3), middle = channel({40, 0, bulge}, {0, -12, 0}, 6),
            high = channel({80, 80, 0}, {12, 0, 0}, 12);
        SweepCurves curves{.profiles = {{middle.get()}}, .rails = {rail.get()}};
        if (grows) curves.profiles = {{low.get()}, {middle.get()}, {high.get()}};
        const Swept made = MO_sweep(curves, {});
        ASSERT_TRUE(made.surface);
        constexpr double kSeen = 0.002;  // radians
        EXPECT_EQ(MS_creases(*made.surface, false, kSeen).size(), 1U);
        EXPECT_EQ(made.message.number, told);
    }
}
