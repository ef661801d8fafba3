// What designers sweep, each judged by its area, by how far it is from its curves, and by the edges that it has.
#include <gtest/gtest.h>

#include <cmath>
#include <cstdlib>
#include <functional>
#include <numbers>
#include <random>

#include "drawn_curves.h"
#include "far_from.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/conics.h"
#include "nurbs/curves/curves.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/fitting/function_fit.h"
#include "nurbs/surfaces/surface_measure.h"
#include "shapes/offsets/offset_surface.h"
#include "shapes/sweeps/extrude.h"
#include "shapes/sweeps/revolve.h"
#include "shapes/sweeps/sweep.h"
#include "shapes/sweeps/tube.h"

using qxLinear::Point, qxLinear::Vector;
using shapes_test::arc, shapes_test::circle, shapes_test::farFrom, shapes_test::joined, shapes_test::polyline;
using Spline = ZqOwned<zq_spline>;

namespace {

constexpr double kPi = std::numbers::pi;

// Fits the function to within 1e-5, a hundredth of the tightest sweep tolerance used in these
// tests, so the fitting error doesn't show in the distances that are checked. The caller owns the
// raw spline that comes back, and here that means wrapping it in a Spline.
zq_spline* curve(const std::function<Point(double)>& at) {
    nurbs::FittedFunction f;
    f.value = [&](double t, double* out) {
        std::copy_n(at(t).data(), 3, out);
        return true;
    };
    return nurbs::asSpline(std::move(*nurbs::fitFunction(f, 1e-5)), false);
}
/// A whole turn about z from a place over the x axis; its ends only happen to meet.
zq_spline* arcRound(double x, double z) {
    // The sign of x picks the side on which the arc begins, while the radius takes its absolute
    // value: arcRound(-40, 20) is a circle of radius 40 that starts at (-40, 0, 20), half a turn
    // away from where arcRound(50, 0) starts.
    const double centre[] = {0, 0, z}, up[] = {0, 0, 1}, start[] = {x, 0, z};
    return zq_bs_carc_ang(centre, up, std::abs(x), start, 0, 2 * kPi);
}

// The splines are raw pointers that a Case doesn't free. The test that walks the cases hands them
// to owners, so a Case can be run once and its pointers must not be wrapped a second time.
struct Case {
    const char* name;
    std::vector<zq_spline*> profiles, rails;
    SweepOptions options;
    double area;             ///< -1: nobody knows
    size_t edges = 0;        ///< across the rail
    bool holdsRails = true;  ///< they lie in the surface
};

// Expected areas come from geometry, not from an earlier result. A ring swept square to a rail
// through its centre covers its circumference times the rail's length: the handrail has 100 + 80
// of straight rail and a quarter turn of radius 20, which is 10 pi, so its area is 2 pi * 4 * (180
// + 10 pi). Where a rail runs through the middle of a ring of radius 4 it can't lie in the
// surface, hence holdsRails is false there. The bent wire keeps it true, because its radius of
// 5e-4 is below the 3e-3 that is allowed.
std::vector<Case> cases() {
    const double r = 4;
    // A closed outline of two straight sides, each 2 * half long, and two half circles. A strip 5
    // wide around slot(0, 50, 20) has 200 * 5 along the sides and a ring between radii 20 and 25
    // at the ends, about 1707 together.
    const auto slot = [](double z, double half, double radius) {
        return joined({polyline({{-half, -radius, z}, {half, -radius, z}}),
                       arc({half, -radius, z}, {half + radius, 0, z}, {half, radius, z}),
                       polyline({{half, radius, z}, {-half, radius, z}}),
                       arc({-half, radius, z}, {-half - radius, 0, z}, {-half, -radius, z})});
    };
    // The spring makes two turns, and each climbs 40 while going round a circle of radius 30.
    // Unrolled, a turn is the long side of a right triangle, about 192.7, so the whole helix is
    // about 385.4 long.
    const double helixLength = std::hypot(2 * kPi * 30, 40) * 2;
    // The lampshade is a cone cut off between radii 50 and 40, so its area is pi * (50 + 40) times
    // the slant hypot(10, 20). The picture frame has 86 * 66 - 80 * 60 = 876 of flat and 2 * 304 =
    // 608 of wall. One of its four corners is where the rail begins and ends, which leaves 3 edges
    // within the surface.
    return {
        {"handrail round a corner",
         {circle({0, 0, 0}, r, {1, 0, 0})},
         {joined({polyline({{0, 0, 0}, {100, 0, 0}}),
                  arc({100, 0, 0}, {100 + 20 * std::sqrt(0.5), 20 - 20 * std::sqrt(0.5), 0}, {120, 20, 0}),
                  polyline({{120, 20, 0}, {120, 100, 0}})})},
         {.fit = SweepFit::Turned},
         2 * kPi * r * (180 + 10 * kPi),
         0,
         false},
        {"tyre",
         {circle({50, 0, 0}, r, {0, 1, 0})},
         {circle({0, 0, 0}, 50, {0, 0, 1})},
         {.fit = SweepFit::Turned},
         2 * kPi * r * 2 * kPi * 50,
         0,
         false},
        {"tyre of rings that begin anywhere",
         {circle({50, 0, 0}, r, {0, 1, 0}), circle({0, 50, 0}, r, {-1, 0, 0}),
          circle({-50, 0, 0}, r, {0, -1, 0})},
         {circle({0, 0, 0}, 50, {0, 0, 1})},
         {},
         2 * kPi * r * 2 * kPi * 50,
         0,
         false},
        {"bent wire, thinner than what counts as touching",
         {circle({0, 0, 0}, 5e-4, {0, 0, 1})},
         {arc({0, 0, 0}, {20 - 20 * std::sqrt(0.5), 0, 20 * std::sqrt(0.5)}, {20, 0, 20})},
         {},
         2 * kPi * 5e-4 * 10 * kPi},
        {"lampshade between rings that begin on other sides",
         {polyline({{50, 0, 0}, {40, 0, 20}})},
         {arcRound(50, 0), arcRound(-40, 20)},
         {.mode = SweepMode::Lengths},
         kPi * 90 * std::hypot(10, 20)},
        {"spring",
         {circle({30, 0, 0}, r, {0, 2 * kPi * 30, 40})},
         {curve(
             [](double t) { return Point(30 * std::cos(4 * kPi * t), 30 * std::sin(4 * kPi * t), 80 * t); })},
         {.fit = SweepFit::Turned},
         2 * kPi * r * helixLength,
         0,
         false},
        {"picture frame",
         {polyline({{0, 0, 0}, {-3, 0, 0}, {-3, 0, 2}})},
         {polyline({{0, 0, 0}, {0, 60, 0}, {80, 60, 0}, {80, 0, 0}, {0, 0, 0}})},
         {},
         // 3 wide outside of the frame, and 2 high along its outer edge
         (86 * 66 - 80 * 60) + 2 * (2 * 86 + 2 * 66),
         3},
        {"skirting of a slot",
         {polyline({{0, -20, 0}, {0, -25, 0}})},
         {slot(0, 50, 20)},
         {},
         200 * 5 + kPi * (25 * 25 - 20 * 20)},
        {"arched roof between eaves that drift apart",
         {arc({0, 0, 0}, {0, 10, 10}, {0, 20, 0})},
         {polyline({{0, 0, 0}, {50, 0, 0}}), polyline({{0, 20, 0}, {50, 40, 0}})},
         {.mode = SweepMode::Lengths},
         -1},
        {"plain between a line and an arc",
         {polyline({{0, 0, 0}, {0, 30, 0}})},
         {polyline({{0, 0, 0}, {100, 0, 0}}), arc({0, 30, 0}, {50, 40, 0}, {100, 30, 0})},
         {.mode = SweepMode::Direction, .direction = {0, 0, 1}},
         100 * 30 +
             [] {
                 // The arc rises 10 over a chord of 100, so its radius is (50² + 10²) / (2 * 10) =
                 // 130. What it adds to the rectangle is the sector less its triangle, about 672,
                 // for 3672 in total.
                 const double radius = (50 * 50 + 10 * 10) / 20., half = std::asin(50 / radius);
                 return radius * radius * (half - std::sin(half) * std::cos(half));
             }()},
        {"duct from a wide end to a narrow one",
         {circle({0, 0, 0}, 20, {1, 0, 0}), circle({60, 0, 0}, 10, {1, 0, 0})},
         {polyline({{0, 20, 0}, {60, 10, 0}})},
         {.mode = SweepMode::Parallel},
         -1},
        {"sail between rails that meet",
         {arc({0, 0, 0}, {10, 0, 4}, {20, 0, 0})},
         {polyline({{0, 0, 0}, {10, 60, 0}}), polyline({{20, 0, 0}, {10, 60, 0}})},
         {.mode = SweepMode::Lengths},
         -1},
        {"gutter with a corner",
         {arc({0, 0, 0}, {0, 5, -5}, {0, 10, 0})},
         {polyline({{0, 0, 0}, {60, 0, 0}, {60, -50, 0}}),
          polyline({{0, 10, 0}, {70, 10, 0}, {70, 10 - 70 * 50 / 60., 0}})},
         {.mode = SweepMode::Lengths},
         -1,
         1},
    };
}

TEST(SweptDrawings, HaveTheirAreasAndEdgesAndHoldTheirCurves) {
    for (Case& its : cases()) {
        SCOPED_TRACE(its.name);
        // SweepCurves holds plain pointers, so the owners have to outlive both the sweep and the
        // distance checks below. The vector may move its owners as it grows, but the splines they
        // point to stay where they are.
        std::vector<Spline> owned;
        SweepCurves curves{.tolerance = 1e-3};
        for (zq_spline* profile : its.profiles)
            curves.profiles.push_back({owned.emplace_back(profile).get()});
        for (zq_spline* rail : its.rails) curves.rails.push_back(owned.emplace_back(rail).get());
        const Swept made = MO_sweep(curves, its.options);
        EXPECT_EQ(made.message.number, 0u) << MO_construction_text(made.message.number);
        // A failed case is reported and skipped instead of asserted, since an ASSERT would leave
        // the test and hide the results of the cases after it.
        if (!made.surface) {
            ADD_FAILURE() << "no surface";
            continue;
        }
        const zq_surface& s = *made.surface;
        // The unknown areas are -1 and drop out here; those cases are still judged by their edges
        // and distances. The allowance is relative, a thousandth, because the areas range from the
        // thin wire's to the tyre's.
        if (its.area > 0) {
            EXPECT_NEAR(zq_area_srf(&s, 1e-4), its.area, 1e-3 * its.area);
        }
        // The count is for one direction alone. The picture frame's profile has a corner of its
        // own, whose crease runs along the rail and isn't among the 3.
        EXPECT_EQ(MS_creases(s, false, 1e-3).size(), its.edges);
        for (const SweepCurves::Profile& profile : curves.profiles)
            EXPECT_LT(farFrom(*profile.curve, s), 3e-3);
        for (const zq_spline* rail : curves.rails) {
            if (its.holdsRails) {
                EXPECT_LT(farFrom(*rail, s), 3e-3);
            }
        }
        // A surface could hold its curves closely by having a great many knots, so the number of
        // spans is bounded as well.
        EXPECT_LT(s.u.spans, 150);
    }
}

TEST(SweptDrawings, ProfilesThatRunAlongTheirRailMakeNoSurface) {
    // A line, an open arc and a ring, each of which serves as profile and rail at once. Nothing
    // then leads away from the rail, and the sweep has to say so with an error instead of
    // returning a surface without width.
    const Spline shapes[] = {Spline(polyline({{0, 0, 0}, {10, 0, 0}})),
                             Spline(arc({0, 0, 0}, {5, 2, 0}, {10, 0, 0})),
                             Spline(circle({0, 0, 0}, 5, {0, 0, 1}))};
    for (const Spline& shape : shapes) {
        const SweepCurves curves{.profiles = {{shape.get()}}, .rails = {shape.get()}, .tolerance = 0.01};
        const Swept made = MO_sweep(curves, {});
        EXPECT_FALSE(made.surface);
        EXPECT_EQ(made.message.kind, ConstructionMessage::Error);
    }
}

/// One that is drawn from a frame's corner inwards lies on the rail for a while. What it is held by doesn't depend on how either runs.
TEST(SweptDrawings, ProfilesInsideAFrameAreHeldByItsCorner) {
    // The band is 3 wide and lies inside a frame of 40 by 50, so the hole is 34 by 44 and the band
    // covers 2000 - 1496 = 504. With a height of 2, a wall stands on the edge of the hole and adds
    // 2 * 2 * (34 + 44) = 312.
    const double flat = 40 * 50 - 34 * 44;
    for (const double height : {0., 2.})
        for (const bool isProfileTurned : {false, true})
            for (const bool isRailTurned : {false, true}) {
                std::vector<Point> corners{{0, 0, 0}, {3, 0, 0}};
                // Without a height this corner would fall on the one before it and give the
                // polyline a side of no length.
                if (height > 0) corners.emplace_back(3, 0, height);
                const Spline profile(polyline(corners)),
                    frame(polyline({{0, 0, 0}, {40, 0, 0}, {40, 50, 0}, {0, 50, 0}, {0, 0, 0}}));
                // Reversing swaps the profile's ends, so that it begins at the inner one and ends
                // on the rail. The frame is closed and keeps its beginning at the origin, but goes
                // round the other way.
                if (isProfileTurned) zq_bs_dir_rev(profile.get());
                if (isRailTurned) zq_bs_dir_rev(frame.get());
                const Swept made = MO_sweep({.profiles = {{profile.get()}}, .rails = {frame.get()}}, {});
                ASSERT_TRUE(made.surface);
                EXPECT_NEAR(zq_area_srf(made.surface.get(), 1e-4), flat + 2 * height * (34 + 44), 0.1);
            }
}

/// Smooth curves of any kind: whatever is said to be a success holds its rails and profiles.
/// Its last side runs through the ring, or nearly touches it.
TEST(SweptDrawings, RingsMayBeDrawnRoundTheCornerWhereAFrameBegins) {
    // The numbers are the lengths of the frames. The ring stands in the plane x = 0, in which the
    // rectangle's last side also lies, so that side cuts the ring at (0, 5, 0). The arc of the
    // third frame comes in along the y axis and is still only 0.25 from that plane at a distance
    // of 5.
    const std::pair<zq_spline*, double> frames[] = {
        {polyline({{0, 0, 0}, {100, 0, 0}, {100, 60, 0}, {0, 60, 0}, {0, 0, 0}}), 320},
        {polyline({{0, 0, 0}, {100, 0, 0}, {50, 80, 0}, {0, 0, 0}}), 100 + 2 * std::hypot(50, 80)},
        {joined({polyline({{0, 0, 0}, {100, 0, 0}}), arc({100, 0, 0}, {50, 50, 0}, {0, 0, 0})}),
         100 + 50 * kPi}};
    const Spline ring(circle({0, 0, 0}, 5, {1, 0, 0}));
    for (const auto& [frame, length] : frames) {
        const Spline owned(frame);
        const Swept made = MO_sweep({.profiles = {{ring.get()}}, .rails = {frame}, .tolerance = 1e-3}, {});
        ASSERT_TRUE(made.surface) << length;
        // The ring's circumference is 10 pi, and the area is that times the length, corners
        // included. The allowance of 0.1 * length is about 0.3 percent of it.
        EXPECT_NEAR(zq_area_srf(made.surface.get(), 1e-4), 10 * kPi * length, 10 * length * 0.01) << length;
    }
}

TEST(SweptDrawings, AtRandom) {
    std::mt19937 random(11);
    std::uniform_real_distribution<double> any(-1, 1);
    const char* const trials = std::getenv("VOREL_TRIALS");
    // The seed is fixed, so raising the number of trials keeps the first ones as they were and
    // adds new ones after them. A trial can be found again by its number i in the trace.
    for (int i = 0; i < (trials ? std::atoi(trials) : 12); ++i) {
        double a[12];
        for (double& x : a) x = any(random);
        // Both rails sway by at most 12 to the side. The first stays below y = 12 and the second
        // above y = 28, so they can't meet, whatever numbers are drawn.
        const auto rail = [&](double y, const double* w) {
            return Spline(curve([&](double t) {
                return Point(100 * t, y + 12 * w[0] * std::sin(3 * t + w[1]),
                             12 * w[2] * std::sin(4 * t + 2 * w[1]));
            }));
        };
        const Spline first = rail(0, a), second = rail(40, a + 3);
        // Joins the two rails at the same share of their parameters. The sine vanishes at t = 0
        // and t = 1, so the height bends the middle and leaves the ends on the rails, which the
        // distance checks depend on.
        const auto profile = [&](double share, double height) {
            const Point from = nurbs::pointAt(*first, share * first->end()),
                        to = nurbs::pointAt(*second, share * second->end());
            return Spline(curve([&](double t) {
                return from + (to - from) * t + Vector(0, 0, 1) * (height * std::sin(kPi * t));
            }));
        };
        // Trials take one, two and three profiles in turn. Three sit at shares 0, 0.5 and 1; a
        // single one sits at the start, and is treated apart below because k / (count - 1) would
        // be 0 / 0.
        const int count = 1 + i % 3;
        std::vector<Spline> profiles;
        SweepCurves curves{.rails = {first.get(), second.get()}, .tolerance = 0.01};
        for (int k = 0; k < count; ++k)
            curves.profiles.push_back(
                {profiles.emplace_back(profile(count > 1 ? double(k) / (count - 1) : 0, 15 * a[6 + k]))
                     .get()});
        // Runs 30 below the rails' middle and reaches past them at both ends, from x = -20 to 130
        // against their 0 to 100.
        const Spline spine = Spline(polyline({{-20, 20, -30}, {130, 20, -30}}));
        curves.spine = spine.get();
        for (const SweepMode mode :
             {SweepMode::Parameters, SweepMode::Lengths, SweepMode::Direction, SweepMode::Spine})
            for (const SweepFit fit : {SweepFit::Scaled, SweepFit::ScaledAcross}) {
                SCOPED_TRACE(std::to_string(i) + " mode " + std::to_string(int(mode)) + " fit " +
                             std::to_string(int(fit)));
                const Swept made = MO_sweep(curves, {.mode = mode, .fit = fit, .direction = {0, 0, 1}});
                ASSERT_TRUE(made.surface);
                EXPECT_EQ(made.message.number, 0u);
                // The limit is the sweep's tolerance of 0.01 and a tenth more, for profiles and
                // rails alike, whatever the mode and fit.
                for (const SweepCurves::Profile& its : curves.profiles)
                    EXPECT_LT(farFrom(*its.curve, *made.surface), 0.011);
                for (const zq_spline* its : curves.rails) EXPECT_LT(farFrom(*its, *made.surface), 0.011);
            }
    }
}

/// A pipe of any width along any way, and a body that turns about any axis.
TEST(SweptDrawings, TubesKeepTheirRadiusAndTurnedBodiesTheirArea) {
    std::mt19937 random(5);
    std::uniform_real_distribution<double> any(-1, 1);
    for (int i = 0; i < 10; ++i) {
        SCOPED_TRACE(i);
        double a[8];
        for (double& x : a) x = any(random);
        const Spline way(curve([&](double t) {
            return Point(100 * t, 15 * a[0] * std::sin(4 * t + a[1]), 15 * a[2] * std::sin(5 * t + a[3]));
        }));
        // Both radii fall between 1 and 5. In between, the radius changes evenly with the
        // parameter of the way, not with its length.
        const double start = 3 + 2 * a[4], end = 3 + 2 * a[5];
        const auto radius = [&](double t) {
            return std::lerp(start, end, (t - way->start()) / (way->end() - way->start()));
        };
        const auto tube = MO_tube_surface(*way, radius, {.tolerance = 0.01});
        ASSERT_TRUE(tube.surface);
        const nurbs::CurveSearch search(way.get());
        double most = 0;
        // The outer tenths along the tube are left out, as near an end the closest place on the
        // way could be the end itself. The radius is looked up at the place that the search finds,
        // so the check doesn't need the surface's v to agree with the way's parameter.
        for (int k = 2; k <= 18; ++k)
            for (int j = 0; j < 12; ++j) {
                const zq_surface& s = *tube.surface;
                Point P;
                zq_eval_srf_0(std::lerp(s.u.start(), s.u.end(), j / 12.),
                              std::lerp(s.v.start(), s.v.end(), k / 20.), &s, P.data());
                nurbs::CurvePoint nearest;
                search.closest(P.data(), nearest);
                most = std::max(most, std::abs(nearest.distance - radius(nearest.t)));
            }
        EXPECT_LT(most, 0.01);

        // x stays between 10 and 30, so the profile never reaches the axis it is turned about.
        const Spline profile(curve([&](double t) {
            return Point(20 + 10 * a[0] * std::sin(3 * t), 0, 50 * t + 10 * a[1] * std::sin(6 * t));
        }));
        // Sums the area swept per radian: each short chord times its mean distance from the z
        // axis. Multiplying by the turn gives the area of the body, so the sum is needed once for
        // both kinds of body.
        double area = 0;
        for (int k = 0; k < 2000; ++k) {
            const Point p = nurbs::pointAt(*profile, std::lerp(profile->start(), profile->end(), k / 2000.)),
                        q = nurbs::pointAt(*profile,
                                           std::lerp(profile->start(), profile->end(), (k + 1) / 2000.));
            area += distance(p, q) * (p.x() + q.x()) / 2;
        }
        for (const int sections : {0, 8}) {
            // Between 1 and 6 radians, which is less than a whole turn, so the body stays open.
            const double turn = 1 + 5 * (a[6] + 1) / 2;
            const auto body = MO_revolve_surface(
                *profile, {}, {.to = turn, .degree = sections ? 5 : 2, .sections = sections}, 0.01);
            ASSERT_TRUE(body);
            EXPECT_NEAR(zq_area_srf(body.get(), 1e-4), turn * area, 1e-4 * area);
        }
    }
}

/// Two lines part a ring into halves: whichever way the second ring was drawn, its half on the same side is meant.
TEST(SweptDrawings, BetweenTwoLinesRingsTakeTheSameHalf) {
    const Spline left(polyline({{0, -5, 0}, {40, -10, 0}})), right(polyline({{0, 5, 0}, {40, 10, 0}})),
        first(circle({0, 0, 0}, 5, {1, 0, 0}));
    // The sign flips the second ring's normal and with it the direction in which the ring is
    // drawn. The expected area is the same for both.
    for (const double side : {1., -1.}) {
        const Spline second(circle({40, 0, 0}, 10, {side, 0, 0}));
        const Swept made =
            MO_sweep({.profiles = {{first.get()}, {second.get()}}, .rails = {left.get(), right.get()}},
                     {.mode = SweepMode::Lengths});
        ASSERT_TRUE(made.surface);
        // Half of a cone cut off between radii 5 and 10: pi * (5 + 10) / 2 times the slant
        // hypot(40, 5), about 950. Taking opposite halves would twist the surface and miss it.
        const double half = kPi * 7.5 * std::hypot(40, 5);
        EXPECT_NEAR(zq_area_srf(made.surface.get(), 1e-4), half, 1e-3 * half);
    }
}

/// A beam that gets wider is flat on top, and its edges are round arcs all along, in however many pieces each section was drawn.
TEST(SweptDrawings, FlatSidesStayFlatWhereTheyGetLonger) {
    const auto section = [](double x, double half, std::vector<Point> top) {
        // The corner arcs have radius 4 and centres at (±half, 16), and s places their middle
        // points at 45 degrees. The points in top lie between the ends of the flat side, which are
        // added here; the second section gets one, so its top is two lines where the first has a
        // single one.
        const double s = 4 * std::sqrt(0.5);
        top.insert(top.begin(), {x, -half, 20}), top.push_back({x, half, 20});
        return Spline(joined({polyline({{x, -half - 4, 0}, {x, -half - 4, 16}}),
                              arc({x, -half - 4, 16}, {x, -half - s, 16 + s}, {x, -half, 20}), polyline(top),
                              arc({x, half, 20}, {x, half + s, 16 + s}, {x, half + 4, 16}),
                              polyline({{x, half + 4, 16}, {x, half + 4, 0}})}));
    };
    const Spline first = section(0, 15, {}), second = section(100, 40, {{100, 0, 20}}),
                 rail(polyline({{0, 0, 0}, {100, 0, 0}}));
    const Swept made = MO_sweep({.profiles = {{first.get()}, {second.get()}}, .rails = {rail.get()}},
                                {.fit = SweepFit::Turned});
    ASSERT_TRUE(made.surface);
    for (int i = 0; i <= 10; ++i)
        for (int j = 0; j <= 100; ++j) {
            const Point at = nurbs::pointAt(*made.surface, i / 10., j / 100.);
            // Measures from the centre of the corner arc at this x: at x = 20 it is at |y| = 20.
            // Past it in both directions the point belongs to the arc and must be 4 from the
            // centre. Elsewhere the larger of the two is 4, on the side by beyond and on the top
            // by up.
            const double beyond = std::abs(at.y()) - std::lerp(15, 40, at.x() / 100), up = at.z() - 16;
            if (beyond > 0 && up > 0)
                EXPECT_NEAR(std::hypot(beyond, up), 4, 1e-6);
            else
                EXPECT_NEAR(std::max(beyond, up), 4, 1e-6);
        }
}

/// There arcs are parts of ellipses, and have knots as multiple as those of corners.
TEST(SweptDrawings, PipesOnASlopeAreCreasedAtCornersAlone) {
    for (const bool isSharp : {false, true}) {
        // The middle of a quarter arc of radius 15 about (15, 15), used with y negated for the
        // other corner.
        const double bow = 15 + 15 * std::sqrt(0.5);
        const Spline rail(
            joined({polyline({{0, -30, 0}, {15, -30, 0}}), arc({15, -30, 0}, {bow, -bow, 0}, {30, -15, 0}),
                    polyline({{30, -15, 0}, {30, 15, 0}}),
                    isSharp ? polyline({{30, 15, 0}, {30, 30, 0}, {15, 30, 0}})
                            : arc({30, 15, 0}, {bow, bow, 0}, {15, 30, 0}),
                    polyline({{15, 30, 0}, {0, 30, 0}}), arc({0, 30, 0}, {-30, 0, 0}, {0, -30, 0})}));
        // Tilts the ring by adding 0.3 x to z. This is a linear map, so applying it to the control
        // points moves the whole curve in the same way, with weights or without.
        for (int i = 0; i < rail->cvCount(); ++i) rail->cv(i)[2] += 0.3 * rail->cv(i)[0];
        const Point start(0, -30, 0);
        // The start has x = 0 and isn't moved by the tilt, while the rail's direction there turns
        // from (1, 0, 0) to (1, 0, 0.3), which is the normal this circle needs to stand square to
        // it.
        const Spline round(circle(start, 8, {1, 0, 0.3}));
        const ZqOwned<zq_surface> pipes[] = {
            MO_tube_surface(*rail, [](double) { return 8; }).surface,
            MO_extrude_surface(*round, *rail, ExtrudeForm::Tube, start, 0.01).surface};
        for (const auto& pipe : pipes) {
            ASSERT_TRUE(pipe);
            constexpr double kSeen = 1e-3;  // radians
            EXPECT_EQ(MS_creases(*pipe, true, kSeen).size(), isSharp ? 1u : 0u);
            // The rail closes in the middle of a smooth stretch, so the pipe's normals at the two
            // ends of v must line up. Each is taken from the inner side of its end, and the length
            // of their cross product is the sine of the angle between them.
            for (int i = 0; i < 16; ++i) {
                const double u = std::lerp(pipe->u.start(), pipe->u.end(), i / 16.);
                Vector first, last;
                zq_eval2_normal(u, pipe->v.start(), pipe.get(), ZQ_AFTER, first.data());
                zq_eval2_normal(u, pipe->v.end(), pipe.get(), ZQ_BEFORE_V, last.data());
                EXPECT_LT(cross(first, last).length(), kSeen) << u;
            }
        }
    }
}

}  // namespace
