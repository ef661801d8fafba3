/*
 * Checks surfaces that are swept from profiles along one or two rails, and the tubes, extrusions
 * and joints related to them. A test draws its curves, hands bare pointers to them to MO_sweep,
 * and compares places on the result with a formula, with the curves themselves or with another
 * surface. In the results u runs along the rails and v along the profiles, both from 0 to 1. Input
 * that can't be swept gives no surface and a message number; other numbers come along with a
 * surface as warnings. The curves must live until the call is over.
 */
#include "shapes/sweeps/sweep.h"

#include <gtest/gtest.h>

#include <array>
#include <cmath>
#include <functional>
#include <numbers>

#include "drawn_curves.h"
#include "far_from.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/conics.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/fitting/fit.h"
#include "nurbs/fitting/function_fit.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/surfaces/surface_forms.h"
#include "nurbs/surfaces/surface_measure.h"
#include "nurbs/transform.h"
#include "shapes/chains/turned_alike.h"
#include "shapes/curves/samples.h"
#include "shapes/curves/seams.h"
#include "shapes/curves/segments.h"
#include "shapes/offsets/offset_surface.h"
#include "shapes/sweeps/extrude.h"
#include "shapes/sweeps/facing_rows.h"
#include "shapes/sweeps/tube.h"

using qxLinear::Point, qxLinear::Vector;
using shapes_test::farFrom;
using Spline = ZqOwned<zq_spline>;

namespace {

constexpr double kPi = std::numbers::pi;

// Fits a spline to a function of t, from 0 to 1, up to the tolerance. The result is near the
// formula and not on it, so a test that asks for 1e-9 has to measure against the spline, and one
// that compares with the formula needs a wider bound. A periodic fit also closes smoothly, while a
// closed function that is fitted without it merely has ends that meet.
Spline curve(const std::function<Point(double)>& at, bool periodic = false, double tolerance = 1e-6) {
    nurbs::FittedFunction f;
    f.value = [&](double t, double* out) {
        std::copy_n(at(t).data(), 3, out);
        return true;
    };
    f.periodic = periodic;
    return Spline(nurbs::asSpline(std::move(*nurbs::fitFunction(f, tolerance)), periodic));
}
Spline line(const Point& from, const Point& to) {
    return Spline(zq_bs_line_2pt(from.data(), to.data()));
}
// Takes the points as control points, with clamped ends. The spans follow from their number: 5
// points of degree 1 give 4 spans, 11 points of degree 3 give 8. There have to be more points than
// the degree.
Spline drawn(int degree, const std::vector<Point>& points) {
    Spline made(
        zq_bld_bs_kn(3, nullptr, nullptr, 0, degree, int(points.size()) - degree, 0, ZQ_FORM_OPEN, 1));
    for (int i = 0; i < made->cvCount(); ++i) std::copy_n(points[i].data(), 3, made->cv(i));
    return made;
}
// A circular arc that starts at a, passes b and ends at c. The order decides which way it runs,
// and so where v = 0 lies when it serves as a profile.
Spline arc(const Point& a, const Point& b, const Point& c) {
    return Spline(zq_bs_carc_3pt(a.data(), b.data(), c.data()));
}
Point at(const zq_surface& s, double u, double v) {
    Point point;
    zq_eval_srf_0(u, v, &s, point.data());
    return point;
}
// A search that finds nothing counts as infinitely far, so it fails any upper bound instead of
// passing with a distance that was not set.
double offCurve(const Point& point, const zq_spline& curve) {
    nurbs::CurvePoint nearest;
    return nurbs::CurveSearch(&curve).closest(point.data(), nearest) ? nearest.distance : HUGE_VAL;
}
double offSurface(const Point& point, const zq_surface& surface) {
    nurbs::SurfacePoint nearest;
    return nurbs::SurfaceSearch(&surface).closest(point.data(), nearest) ? nearest.distance : HUGE_VAL;
}
// Looks at 41 by 21 places spread over parameters 0 to 1, ends included, and keeps the largest
// absolute value. So off may return signed distances, and the surface must have that range in both
// directions.
template <class Off>
double largest(const zq_surface& s, Off off) {
    double most = 0;
    for (int i = 0; i <= 40; ++i)
        for (int j = 0; j <= 20; ++j) most = std::max(most, std::abs(off(at(s, i / 40., j / 20.))));
    return most;
}
}  // namespace

TEST(Sweep, ExactShapesAlongOneRail) {
    const Spline round = arc({5, 0, 0}, {0, 5, 0}, {-5, 0, 0});
    const Spline up = line({5, 0, 0}, {5, 0, 40});
    const Swept cylinder = MO_sweep({.profiles = {{round.get()}}, .rails = {up.get()}}, {});
    ASSERT_TRUE(cylinder.surface);
    // The rail is straight and nothing turns, so one span along it is enough for an exact
    // cylinder. More of them would tell that the shape was fitted.
    EXPECT_EQ(cylinder.surface->u.spans, 1);
    EXPECT_LT(largest(*cylinder.surface, [](const Point& p) { return std::hypot(p.x(), p.y()) - 5; }), 1e-9);

    // Scaled towards a point it is a cone. The profile's first point stays on the rail.
    const Swept cone = MO_sweep({.profiles = {{round.get()}}, .rails = {up.get()}}, {.scale = 0.5});
    ASSERT_TRUE(cone.surface);
    EXPECT_LT(largest(*cone.surface,
                      [](const Point& p) {
                          // The size falls from 1 at the bottom to 0.5 at z = 40. As the point at
                          // x = 5 stays on the rail, the middle moves to 5 · (1 - size): at the
                          // top the circle has radius 2.5 about x = 2.5 and still passes x = 5.
                          const double size = 1 - p.z() / 80;
                          return std::hypot(p.x() - 5 * (1 - size), p.y()) - 5 * size;
                      }),
              1e-3);

    // Round a circle: a torus.
    const Point centre(0, 0, 0);
    const double axis[] = {0, 0, 1}, way[] = {0, 1, 0}, start[] = {50, 0, 0};
    const Spline ring(zq_bs_cir_CrN(centre.data(), 50, axis)), tube(zq_bs_cir_CrN(start, 8, way));
    const Swept torus =
        MO_sweep({.profiles = {{tube.get()}}, .rails = {ring.get()}}, {.fit = SweepFit::Turned});
    ASSERT_TRUE(torus.surface);
    EXPECT_LT(largest(*torus.surface,
                      [](const Point& p) { return std::hypot(std::hypot(p.x(), p.y()) - 50, p.z()) - 8; }),
              1e-9);

    // Twisted it is a screw.
    const Spline blade = line({0, 0, 0}, {10, 0, 0}), axle = line({0, 0, 0}, {0, 0, 60});
    const Swept screw = MO_sweep({.profiles = {{blade.get()}}, .rails = {axle.get()}}, {.twist = 180});
    ASSERT_TRUE(screw.surface);
    EXPECT_LT(largest(*screw.surface,
                      [](const Point& p) {
                          // At height z the blade has turned by 180 degrees · z / 60, so at z = 30
                          // it lies along y. The expression below is the distance from the line
                          // through the axle in that direction, and is zero anywhere on the screw.
                          const double angle = kPi * p.z() / 60;
                          return p.x() * std::sin(angle) - p.y() * std::cos(angle);
                      }),
              1e-3);
}

TEST(Sweep, WhatLeadsASection) {
    const Spline rail =
        curve([](double t) { return Point(100 * t, 20 * std::sin(3 * t), 15 * std::sin(5 * t)); });
    // The profile stands on the start of the rail and points up. The spine runs along x, away from
    // the rail, so sections across it lie in planes of constant x.
    const Spline upright = line({0, 0, 0}, {0, 0, 10}), spine = line({0, 0, -50}, {100, 0, -50});
    const auto swept = [&](SweepMode mode) {
        Swept made = MO_sweep({.profiles = {{upright.get()}}, .rails = {rail.get()}, .spine = spine.get()},
                              {.mode = mode, .direction = {0, 0, 1}});
        EXPECT_TRUE(made.surface);
        EXPECT_LE(made.deviation, 1e-3);
        // The rail lies in it to the last digits, and so does the profile.
        EXPECT_LT(farFrom(*rail, *made.surface), 1e-9);
        EXPECT_LT(farFrom(*upright, *made.surface), 1e-9);
        return made;
    };
    // Parallel, and upright to a view: both walls stand.
    for (const SweepMode mode : {SweepMode::Parallel, SweepMode::Direction}) {
        const Swept wall = swept(mode);
        for (double u = 0; u <= 1; u += 0.05) {
            // Rail and upright are v = 0 and v = 1. The difference has to stay (0, 0, 10) all
            // along, which means that a section neither leans nor changes its length.
            const Vector edge = at(*wall.surface, u, 1) - at(*wall.surface, u, 0);
            EXPECT_LT((edge - Vector(0, 0, 10)).length(), 2e-3);
        }
    }
    // Across the spine.
    const Swept across = swept(SweepMode::Spine);
    for (double u = 0; u <= 1; u += 0.05)
        EXPECT_NEAR(at(*across.surface, u, 1).x() - at(*across.surface, u, 0).x(), 0, 2e-3);
    const Swept turned = swept(SweepMode::Rail);
    for (double u = 0; u <= 1; u += 0.05)
        EXPECT_NEAR(distance(at(*turned.surface, u, 1), at(*turned.surface, u, 0)), 10, 2e-3);
}

TEST(Sweep, SeveralProfilesLieInTheSurfaceWithoutACrease) {
    const Spline rail = curve([](double t) { return Point(100 * t, 0, 10 * std::sin(3 * t)); });
    std::vector<Spline> profiles;
    SweepCurves curves{.rails = {rail.get()}};
    for (int i = 0; i < 4; ++i) {
        const double x = 100 * i / 3., z = 10 * std::sin(3 * x / 100);
        // The profiles stand on the rail at a third of the way from each other, 30 wide, and their
        // bumps alternate between 4 and 7. A surface through them has to swing, which would show a
        // crease where it doesn't go on smoothly.
        profiles.push_back(
            curve([&](double t) { return Point(x, 30 * t, z + (4 + 3 * (i % 2)) * std::sin(kPi * t)); }));
        // The curves hold bare pointers. Those stay valid while the vector grows, as it moves the
        // owners and not the splines.
        curves.profiles.push_back({profiles.back().get()});
    }
    const Swept one = MO_sweep(curves, {.mode = SweepMode::Parallel});
    ASSERT_TRUE(one.surface);
    for (const Spline& profile : profiles) EXPECT_LT(farFrom(*profile, *one.surface), 2e-3);

    // The same between two rails.
    const Spline second = curve([](double t) { return Point(100 * t, 30, 10 * std::sin(3 * t)); });
    curves.rails.push_back(second.get());
    for (const SweepFit fit : {SweepFit::Scaled, SweepFit::ScaledAcross}) {
        const Swept two = MO_sweep(curves, {.mode = SweepMode::Lengths, .fit = fit});
        ASSERT_TRUE(two.surface) << two.message.number;
        for (const Spline& profile : profiles) EXPECT_LT(farFrom(*profile, *two.surface), 2e-3);
        EXPECT_LT(farFrom(*rail, *two.surface), 1e-9);
        EXPECT_LT(farFrom(*second, *two.surface), 2e-3);
        // Curvature goes on where the inner profiles lie.
        for (const double u : {1 / 3., 2 / 3.}) {
            // A second difference over steps of 2e-3, which stands for the bend at u. It is
            // compared 4e-3 before and behind a profile: these samples reach from 6e-3 to 2e-3
            // beside it, so neither of them straddles the profile itself.
            const auto bendAt = [&](double u) {
                return Vector(at(*two.surface, u + 2e-3, 0.5) - at(*two.surface, u, 0.5)) -
                       Vector(at(*two.surface, u, 0.5) - at(*two.surface, u - 2e-3, 0.5));
            };
            EXPECT_LT((bendAt(u - 4e-3) - bendAt(u + 4e-3)).length(), 2e-3);
        }
    }
    // Out of order, or missing a rail: told, and nothing made.
    std::swap(curves.profiles[1], curves.profiles[2]);
    const Swept crossed = MO_sweep(curves, {.mode = SweepMode::Lengths});
    EXPECT_FALSE(crossed.surface);
    EXPECT_EQ(crossed.message.number, 40U);
    // This one goes from y = 5 to y = 20 and the rails lie at 0 and 30, so it meets neither of
    // them. That is an error even for a lone profile.
    const Spline away = line({50, 5, 0}, {50, 20, 0});
    const Swept missed = MO_sweep({.profiles = {{away.get()}}, .rails = curves.rails}, {});
    EXPECT_EQ(missed.message.kind, ConstructionMessage::Error);
    EXPECT_EQ(missed.message.number, 4U);
}

TEST(Sweep, OneProfileBetweenRailsThatDriftApart) {
    // The distance between the rails grows from 30 to more than 50, and they also differ in length
    // and height. So a profile drawn at the start fits nowhere else without a change.
    const Spline left = curve([](double t) { return Point(100 * t, -5 * t, 8 * std::sin(2 * t)); }),
                 right = curve([](double t) { return Point(110 * t, 30 + 20 * t * t, 5 * t); });
    const Spline profile = arc({0, 0, 0}, {0, 15, 9}, {0, 30, 0});
    for (const SweepMode mode :
         {SweepMode::Parameters, SweepMode::Lengths, SweepMode::Direction, SweepMode::Spine})
        for (const SweepFit fit : {SweepFit::Scaled, SweepFit::ScaledAcross}) {
            const Swept made = MO_sweep(
                {.profiles = {{profile.get()}}, .rails = {left.get(), right.get()}, .spine = left.get()},
                {.mode = mode, .fit = fit, .direction = {0, 0, 1}});
            ASSERT_TRUE(made.surface) << int(mode) << " " << int(fit) << " " << made.message.number;
            EXPECT_LE(made.deviation, 1e-3);
            EXPECT_LT(farFrom(*profile, *made.surface), 1e-3);
            // Where one rail ends early, so does the surface.
            for (double u = 0; u <= 1; u += 0.05) {
                // The first rail leads and is met to the last digits. The second one is reached by
                // fitting the sections, so it is held to the tolerance of 1e-3 with a little to
                // spare.
                EXPECT_LT(offCurve(at(*made.surface, u, 0), *left), 1e-9);
                EXPECT_LT(offCurve(at(*made.surface, u, 1), *right), 1.1e-3);
            }
        }
    // At the end of one rail and inside of the other one, which runs the other way, too: both start there.
    const Spline early = line({100, 30, 0}, {-40, 30, 0});
    for (const SweepMode mode : {SweepMode::Parameters, SweepMode::Lengths}) {
        const Swept made =
            MO_sweep({.profiles = {{profile.get()}}, .rails = {left.get(), early.get()}}, {.mode = mode});
        ASSERT_TRUE(made.surface) << made.message.number;
        EXPECT_LT(farFrom(*profile, *made.surface), 1e-3);
    }
    // Turning, it keeps its size.
    const Spline longer = arc({0, -20, -13}, {0, 15, 9}, {0, 50, -13}), near = line({0, -1, 0}, {100, -1, 0});
    for (const SweepFit fit : {SweepFit::Turned, SweepFit::TurnedAndCut}) {
        const Spline a = line({0, 0, 0}, {100, 0, 0}),
                     b = curve([](double t) { return Point(100 * t, 30 + 4 * t, 6 * t * t); });
        // A wave that is zero at y = 0 and y = 30, so it passes the starts of both rails, and that
        // goes on beyond them to -10 and 50. The second rail moves off to a distance of about
        // 34.5, and a profile that keeps its size needs the surplus to reach it.
        const Spline bow =
            curve([](double t) { return Point(0, 60 * t - 10, 8 * std::sin(kPi * (60 * t - 10) / 30)); });
        const Swept made = MO_sweep({.profiles = {{bow.get()}}, .rails = {a.get(), b.get()}},
                                    {.mode = SweepMode::Lengths, .fit = fit});
        ASSERT_TRUE(made.surface) << int(fit) << " " << made.message.number;
        EXPECT_LT(farFrom(*b, *made.surface), 2e-3) << int(fit);
        EXPECT_LT(farFrom(*a, *made.surface), 2e-3) << int(fit);
    }
}

TEST(Sweep, BadInputIsToldApart) {
    const Spline rail = line({0, 0, 0}, {100, 0, 0}), beside = line({0, 10, 0}, {100, 10, 0}),
                 profile = line({0, 0, 0}, {0, 10, 0}), point = line({1, 1, 1}, {1, 1, 1});
    // Anything refused has to come without a surface and as an error, and both are checked here
    // for each use. The calls below then differ in the number alone.
    const auto told = [](const SweepCurves& curves, const SweepOptions& options = {}) {
        const Swept made = MO_sweep(curves, options);
        EXPECT_FALSE(made.surface);
        EXPECT_EQ(made.message.kind, ConstructionMessage::Error);
        return made.message.number;
    };
    EXPECT_EQ(told({}), 84U);
    EXPECT_EQ(told({.profiles = {{nullptr}}, .rails = {rail.get()}}), 84U);
    // The rail starts and ends in the same point and has no length, so there is no way to sweep
    // along.
    EXPECT_EQ(told({.profiles = {{profile.get()}}, .rails = {point.get()}}), 88U);
    // The direction is the rail's own, so it gives no upright to hold the sections by.
    EXPECT_EQ(told({.profiles = {{profile.get()}}, .rails = {rail.get()}},
                   {.mode = SweepMode::Direction, .direction = {1, 0, 0}}),
              35U);
    // The same profile is given twice. Both stand at the same place of the rails, which leaves no
    // way from one to the next.
    EXPECT_EQ(told({.profiles = {{profile.get()}, {profile.get()}}, .rails = {rail.get(), beside.get()}}),
              40U);
    // These rails cross in (50, 5, 0). The width between them goes to nothing there, in the middle
    // of the way, and that is refused, unlike rails that meet at their ends.
    const Spline across = line({0, 0, 0}, {100, 10, 0}), other = line({0, 10, 0}, {100, 0, 0});
    EXPECT_EQ(told({.profiles = {{profile.get()}}, .rails = {across.get(), other.get()}},
                   {.mode = SweepMode::Lengths}),
              57U);
    // A profile wider than the rail bends: there is a surface, and a warning.
    const Spline bent = arc({0, 0, 0}, {5, 5, 0}, {10, 0, 0}), wide = line({0, 0, 0}, {20, 0, 0});
    const Swept folded = MO_sweep({.profiles = {{wide.get()}}, .rails = {bent.get()}}, {});
    ASSERT_TRUE(folded.surface);
    EXPECT_EQ(folded.message.number, 202U);
    // Narrower sections beside a beak would cross it in the last corner, where their middles all go on.
    const Spline first = line({0, 0, 0}, {100, 0, 0}),
                 second = curve([](double t) { return Point(100 * t, 40 - 30 * std::pow(t, 6), 0); }),
                 beaked = curve([](double t) {
                     return Point(50 + 30 * std::exp(-std::pow((t - 0.1) / 0.05, 2)), 39.53125 * t, 0);
                 });
    const Swept crossed = MO_sweep({.profiles = {{beaked.get()}}, .rails = {first.get(), second.get()}},
                                   {.mode = SweepMode::Direction, .direction = {0, 0, 1}});
    ASSERT_TRUE(crossed.surface);
    EXPECT_EQ(crossed.message.number, 202U);
}

/// A path along x that turns back with a radius of 5, to the left.
TEST(Sweep, SectionsThatRunBackTellAlsoWhereNoPartOfThemRunsOn) {
    const Spline turning = curve(
        [](double t) {
            // The way runs from -20 to 20 + 5π. The angle takes up what falls into the bend, and
            // the remainder goes on straight along the direction there. At t = 0 that gives (-20,
            // 0, 0), and at t = 1 a straight 20 beyond the bend, (-20, 10, 0).
            const double way = t * (40 + 5 * kPi) - 20, angle = std::clamp(way / 5, 0., kPi);
            const Vector on = Vector(std::cos(angle), std::sin(angle), 0) * (way - 5 * angle);
            return Point(5 * std::sin(angle), 5 - 5 * std::cos(angle), 0) + on;
        },
        false, 1e-4);
    // The ring is the bend alone, about (0, 5, 0). The frame has straight sides with rounded
    // corners, so its direction stays the same for a while.
    const Spline ring = arc({0, 0, 0}, {5, 5, 0}, {0, 10, 0}),
                 frame(shapes_test::rounded({{0, 0, 0}, {50, 0, 0}, {50, 50, 0}, {0, 50, 0}}, 10));
    struct Case {
        const char* name;
        const zq_spline* path;
        Point from, to;
        ExtrudeForm form;
        bool folds;
    };
    constexpr auto kTube = ExtrudeForm::Tube, kFlat = ExtrudeForm::Flat;
    // The middle of the bend is at y = 5. What stands at y = 8 runs backwards in the bend but
    // forwards on the straight parts, and such a change makes folds. Along the ring alone it runs
    // back from start to end, so there is no change and no fold. A flat section along y collapses
    // where the path goes along y as well: in one point of the ring, and along a whole side of the
    // frame.
    const Case cases[] = {
        {"on the path", turning.get(), {-20, 0, 0}, {-20, 0, 1}, kTube, false},
        {"outside of the bend", turning.get(), {-20, -8, 0}, {-20, -8, 1}, kTube, false},
        {"beyond its middle, upright", turning.get(), {-20, 8, 0}, {-20, 8, 1}, kTube, true},
        {"beyond its middle, flat", turning.get(), {-20, 8, 0}, {-20, 9, 0}, kTube, true},
        {"beyond the middle all along", ring.get(), {0, 8, 0}, {0, 9, 0}, kTube, false},
        {"a parallel wall", ring.get(), {0, 0, 0}, {0, 0, 1}, kFlat, false},
        {"parallel, for a moment along its way", ring.get(), {0, 0, 0}, {0, 1, 0}, kFlat, true},
        {"parallel, for a while along its way", frame.get(), {0, 0, 0}, {0, 1, 0}, kFlat, true},
    };
    for (const Case& its : cases) {
        SCOPED_TRACE(its.name);
        const Spline shape = line(its.from, its.to);
        // The section is held relative to the start of the path, which is given as its base point.
        // So a shape at y = 8 keeps that distance from the path instead of being moved onto it.
        const Extruded made = MO_extrude_surface(*shape, *its.path, its.form,
                                                 nurbs::pointAt(*its.path, its.path->start()), 0.001);
        ASSERT_TRUE(made.surface);
        EXPECT_EQ(made.folds, its.folds);
    }
}

TEST(Sweep, AllEdgesMeetTheirNeighbours) {
    // A window in a body that bends both ways: what is swept from edge to edge becomes part of it again.
    const auto body = [](double x, double y) {
        return Point(x, y, 20 * std::cos(x / 60) * std::cos(y / 70) + 0.02 * x);
    };
    const auto patch = [&](double x0, double x1, double y0, double y1) {
        SweepCurves curves{.profiles = {}, .rails = {}};
        // Owns the curves of one patch while the sweep reads them through bare pointers. They are
        // gone once the patch is returned, which the finished surface has to survive.
        std::vector<Spline> kept;
        const auto add = [&](auto at) { return kept.emplace_back(curve(at, false, 1e-7)).get(); };
        kept.reserve(9);
        for (int i = 0; i < 7; ++i)
            curves.profiles.push_back(
                {add([&](double t) { return body(std::lerp(x0, x1, i / 6.), std::lerp(y0, y1, t)); })});
        for (const double y : {y0, y1})
            curves.rails.push_back(add([&](double t) { return body(std::lerp(x0, x1, t), y); }));
        Swept made = MO_sweep(curves, {.mode = SweepMode::Parameters});
        EXPECT_TRUE(made.surface);
        return std::move(made.surface);
    };
    // The four patches surround the square from -40 to 40 in x and y. In each of them u runs along
    // x and v along y, and this decides which of their edges faces the window.
    const ZqOwned<zq_surface> left = patch(-90, -40, -40, 40), right = patch(40, 90, -40, 40),
                              front = patch(-40, 40, -90, -40), back = patch(-40, 40, 40, 90);
    const Spline rails[] = {curve([&](double t) { return body(80 * t - 40, -40); }),
                            curve([&](double t) { return body(80 * t - 40, 40); })},
                 ends[] = {curve([&](double t) { return body(-40, 80 * t - 40); }),
                           curve([&](double t) { return body(40, 80 * t - 40); })};
    // Made from its four edges alone, the sweep knows nothing of how the body goes on beyond them.
    // So it meets its neighbours in place, but not yet in direction and curvature.
    const Swept made =
        MO_sweep({.profiles = {{ends[0].get()}, {ends[1].get()}}, .rails = {rails[0].get(), rails[1].get()}},
                 {.mode = SweepMode::Parameters});
    ASSERT_TRUE(made.surface);
    // Of the two flags for an edge, the first one says whether it bounds v instead of u, the
    // second whether it is the end instead of the start. The left patch ends in u at x = -40, so
    // its edge {false, true} goes with the start {false, false} of the sweep, and so on round the
    // window.
    const JointTask tasks[] = {{{false, false}, jointOnEdge(*left, {false, true})},
                               {{false, true}, jointOnEdge(*right, {false, false})},
                               {{true, false}, jointOnEdge(*front, {true, true})},
                               {{true, true}, jointOnEdge(*back, {true, false})}};
    const JointDeviation tolerances{1e-3, qxLinear::toRadians(0.05), 0.02, 1};
    const JointAlignment joined = MO_join_sweep(*made.surface, tasks, tolerances, 64);
    EXPECT_TRUE(joined.reached) << joined.left.gap << " " << joined.left.angle << " "
                                << joined.left.curvature;
    for (const JointTask& task : tasks) {
        // Measured again on the finished surface, one edge after the other. The edges share their
        // corners, so a later one could have spoiled what was reached at an earlier one.
        const JointDeviation off = measureJoint(*made.surface, task.edge, task.joint);
        EXPECT_LT(off.gap, tolerances.gap);
        EXPECT_LT(off.angle, tolerances.angle);
        EXPECT_LT(off.curvature, tolerances.curvature);
    }
    // In the middle it is the body's, about.
    const Point middle = at(*made.surface, 0.5, 0.5);
    // Only the edges were adjusted to the body, and the inside is free. A distance of 1 at a
    // height of about 20 tells that it doesn't bulge.
    EXPECT_NEAR(middle.z(), body(middle.x(), middle.y()).z(), 1);
}

TEST(Sweep, RoundRailsHaveNoSeam) {
    const auto ring = [](double radius, double height) {
        // An ellipse that rises and falls twice on its way round. It is fitted as periodic, so the
        // rail itself has no seam that the surface could inherit.
        return curve(
            [=](double t) {
                const double angle = 2 * kPi * t;
                return Point(radius * std::cos(angle), 0.8 * radius * std::sin(angle),
                             height + 3 * std::sin(2 * angle));
            },
            true);
    };
    const Spline inner = ring(50, 0), outer = ring(80, 10);
    const Spline one = arc({50, 0, 0}, {65, 0, 12}, {80, 0, 10});
    // Takes derivatives at u = 0 and u = 1, the two sides of the seam, and returns how much they
    // differ as a share of their own size. Being relative, one bound serves for any width of the
    // surface.
    const auto leapAt = [](const zq_surface& s, double v) {
        double d[2][6][3];
        for (const int end : {0, 1})
            zq_eval2_2(end, v, &s, d[end][0], d[end][1], d[end][2], d[end][3], d[end][4], d[end][5]);
        return std::max((Vector(d[0][1]) - Vector(d[1][1])).length() / Vector(d[0][1]).length(),
                        (Vector(d[0][3]) - Vector(d[1][3])).length() / Vector(d[0][3]).length());
    };
    for (const bool hasTwo : {false, true}) {
        SweepCurves curves{.profiles = {{one.get()}}, .rails = {inner.get()}};
        if (hasTwo) curves.rails.push_back(outer.get());
        const Swept made = MO_sweep(curves, {.mode = hasTwo ? SweepMode::Lengths : SweepMode::Rail});
        ASSERT_TRUE(made.surface) << made.message.number;
        // A surface whose ends merely meet would not do: the form has to say periodic, and the
        // leap in the derivatives has to be gone too.
        EXPECT_EQ(made.surface->u.form, ZQ_FORM_PERIODIC);
        for (const double v : {0.0, 0.4, 1.0}) EXPECT_LT(leapAt(*made.surface, v), 1e-6) << hasTwo;
        EXPECT_LT(farFrom(*inner, *made.surface), 1e-6);
    }
    // Three profiles on the way round, the seam between two of them.
    std::vector<Spline> profiles;
    SweepCurves curves{.profiles = {}, .rails = {inner.get()}};
    for (int i = 0; i < 3; ++i) {
        // With 0.4 added, the profiles stand at 48, 168 and 288 degrees. None of them lies at the
        // start of the rail, so the surface has to close between the last and the first one.
        const double angle = 2 * kPi * (i + 0.4) / 3, c = std::cos(angle), s = std::sin(angle);
        const Point start(50 * c, 40 * s, 3 * std::sin(2 * angle));
        profiles.push_back(line(start, start + Vector(10 * c, 10 * s, 4 + i)));
        curves.profiles.push_back({profiles.back().get()});
    }
    const Swept made = MO_sweep(curves, {.mode = SweepMode::Direction, .direction = {0, 0, 1}});
    ASSERT_TRUE(made.surface) << made.message.number;
    EXPECT_LT(leapAt(*made.surface, 0.7), 1e-6);
    for (const Spline& profile : profiles) EXPECT_LT(farFrom(*profile, *made.surface), 1.1e-3);
}

TEST(Sweep, AnySizeAndPlace) {
    const Spline left = curve([](double t) { return Point(100 * t, -5 * t, 8 * std::sin(2 * t)); }),
                 right = curve([](double t) { return Point(110 * t, 30 + 20 * t * t, 5 * t); }),
                 profile = arc({0, 0, 0}, {0, 15, 9}, {0, 30, 0});
    // Zero until the first place has been swept. That one, in its natural size, sets the number of
    // spans that the others have to match.
    int spans = 0;
    struct Place {
        double size, away;
    };
    for (const Place& place : {Place{1, 0}, {1e-3, 0}, {1e3, 0}, {1, 1e7}}) {
        Spline moved[3];
        const zq_spline* const from[] = {left.get(), right.get(), profile.get()};
        for (int i = 0; i < 3; ++i) {
            const double factors[] = {place.size, place.size, place.size},
                         way[] = {place.away, place.away, 0};
            moved[i].reset(zq_bs_copy(from[i]));
            // Scaled first and moved afterwards. The other way round the distance of 1e7 would be
            // scaled along with the curve.
            zq_tr_bs_scl(moved[i].get(), factors), zq_tr_bs_trn(moved[i].get(), way);
        }
        // Tolerance and reach grow with the drawing, so the task stays the same at any size. An
        // absolute limit hidden in the sweep would show as another number of spans or as a
        // failure.
        const SweepCurves curves{.profiles = {{moved[2].get()}},
                                 .rails = {moved[0].get(), moved[1].get()},
                                 .tolerance = 1e-3 * place.size,
                                 .reach = 1e-3 * place.size};
        const Swept made = MO_sweep(curves, {.mode = SweepMode::Lengths});
        ASSERT_TRUE(made.surface) << place.size << " " << made.message.number;
        const Swept led = MO_sweep(curves, {.mode = SweepMode::Direction, .direction = {0, 0, 1}});
        ASSERT_TRUE(led.surface);
        // The left rail ends at x = 100 times the size, so a sweep that gave up early would fall
        // short of 99.
        EXPECT_GT(at(*led.surface, 1, 0).x() - place.away, 99 * place.size) << "all along the first rail";
        if (!spans) spans = made.surface->u.spans;
        EXPECT_EQ(made.surface->u.spans, spans) << place.size;
        EXPECT_LT(farFrom(*moved[2], *made.surface), 1.1e-3 * place.size);
    }
}

TEST(Sweep, AProfileStandsOnWhatItsRailLiesOn) {
    // Round a cylinder.
    const Spline base = arc({50, 0, 0}, {0, 50, 0}, {-50, 0, 0}), upright = line({50, 0, 0}, {60, 0, 0});
    const double from[] = {0, 0, -20}, to[] = {0, 0, 20};
    const ZqOwned<zq_surface> cylinder(zq_srf_cyl(from, to, 50));
    const Swept made =
        MO_sweep({.profiles = {{upright.get()}}, .rails = {base.get()}, .ground = {cylinder.get()}},
                 {.mode = SweepMode::Ground});
    ASSERT_TRUE(made.surface) << made.message.number;
    for (double u = 0; u <= 1; u += 0.05) {
        const Point end = at(*made.surface, u, 1);
        EXPECT_NEAR(std::hypot(end.x(), end.y()), 60, 1e-3);
    }
}

TEST(Sweep, AProfileTouchesItsTarget) {
    const Spline rail = line({0, 0, 0}, {100, 0, 0}), profile = line({0, 0, 0}, {0, 8, 6});
    // The plane rises with x, from z = 2 at x = -10 to z = 8 at x = 120. Above the rail that is
    // about 2.5 to 7.1, less than the profile's length of 10, so a turn alone can bring its end
    // there.
    const double P[] = {-10, -50, 2}, Q[] = {120, -50, 8}, R[] = {-10, 50, 2};
    const ZqOwned<zq_surface> slope(zq_srf_pln(P, Q, R));
    // Without a surface it returns HUGE_VAL, so that the comparison fails and prints the message
    // number. The condition of the loop keeps it from looking at a surface that isn't there.
    const auto off = [&](const Swept& made) {
        double most = 0;
        for (double u = 0; made.surface && u <= 1; u += 0.02)
            most = std::max(most, offSurface(at(*made.surface, u, 1), *slope));
        return made.surface ? most : HUGE_VAL;
    };
    for (const SweepTarget::Way way : {SweepTarget::Turn, SweepTarget::Grow}) {
        const Swept made = MO_sweep({.profiles = {{profile.get()}},
                                     .rails = {rail.get()},
                                     .target = {.way = way, .surfaces = {slope.get()}}},
                                    {});
        EXPECT_LT(off(made), 1.1e-3) << way << " " << made.message.number;
        // A turn must not change the length, which was √(8² + 6²) = 10. Growing does, so the check
        // holds for this way alone.
        if (way == SweepTarget::Turn) {
            EXPECT_NEAR(distance(at(*made.surface, 0.5, 1), at(*made.surface, 0.5, 0)), 10, 2e-3);
        }
    }
    // The goal keeps changing its distance from the rail: 9 at the start, but about 12.2 halfway.
    // With its other end on the rail, a profile of length 10 can't get there by turning alone.
    const Spline goal = curve([](double t) { return Point(100 * t, 9 + 3 * std::sin(3 * t), 5 * t); });
    for (const SweepTarget::Way way : {SweepTarget::Turn, SweepTarget::GrowAcross}) {
        const Swept made = MO_sweep({.profiles = {{profile.get()}},
                                     .rails = {rail.get()},
                                     .target = {.way = way, .curve = goal.get()}},
                                    {});
        ASSERT_TRUE(made.surface) << made.message.number;
        for (double u = 0; u <= 1; u += 0.05) EXPECT_LT(offCurve(at(*made.surface, u, 1), *goal), 1.1e-3);
    }
    // Out of reach.
    const double far[] = {-10, -50, 80}, farQ[] = {120, -50, 80}, farR[] = {-10, 50, 80};
    const ZqOwned<zq_surface> lid(zq_srf_pln(far, farQ, farR));
    EXPECT_EQ(
        MO_sweep({.profiles = {{profile.get()}}, .rails = {rail.get()}, .target = {.surfaces = {lid.get()}}},
                 {})
            .message.number,
        102U);
}

TEST(Sweep, StationsGiveAProfileItsSizes) {
    const Spline rail = line({0, 0, 0}, {100, 0, 0});
    for (const SweepMode mode : {SweepMode::Rail, SweepMode::Parallel})
        for (const Vector& way : {Vector(0, 10, 0), Vector(0, 0, 10)}) {
            const Spline profile = line({0, 0, 0}, Point() + way);
            const Swept made =
                MO_sweep({.profiles = {{profile.get()}},
                          .rails = {rail.get()},
                          .stations = {{.at = 1, .width = 2}, {.at = 0}, {.at = 0.5, .turn = 90}}},
                         {.mode = mode});
            ASSERT_TRUE(made.surface) << made.message.number;
            EXPECT_NEAR(distance(at(*made.surface, 0, 1), Point() + way), 0, 1e-9);
            EXPECT_NEAR(distance(at(*made.surface, 1, 1), Point(100, 0, 0) + way * 2), 0, 1e-9);
            EXPECT_NEAR(distance(at(*made.surface, 0.5, 1), Point(50, 0, 0)), 10, 1e-3);
            // Both vectors are 10 long, so a product below 1e-2 means that the angle is right to
            // about 1e-4 radians.
            EXPECT_NEAR(dot(at(*made.surface, 0.5, 1) - Point(50, 0, 0), way), 0, 1e-2);
        }
}

TEST(Sweep, ARailInTheMiddleOfItsProfileStaysThere) {
    // A bar with a rounded bend, and a pipe drawn round its start: no place of the profile is nearer than others.
    const Spline bend = arc({0, 0, 0}, {20 * std::sin(kPi / 4), 20 - 20 * std::cos(kPi / 4), 0}, {20, 20, 0});
    const double start[] = {0, 0, 0}, along[] = {1, 0, 0};
    // The radii go from far thinner than the bend up to 12, which is still less than its 20, so no
    // pipe folds on its inner side. The bound is the same for all of them, so the places have to
    // be exact.
    for (const double radius : {0.005, 0.04, 0.5, 5.0, 12.0}) {
        const Spline ring(zq_bs_cir_CrN(start, radius, along));
        const Swept pipe = MO_sweep({.profiles = {{ring.get()}}, .rails = {bend.get()}}, {});
        ASSERT_TRUE(pipe.surface);
        EXPECT_LT(largest(*pipe.surface, [&](const Point& p) { return offCurve(p, *bend) - radius; }), 1e-9);
    }
    // Drawn at a slant, or aside, it still goes round the bar.
    for (const double lean : {0.0, 0.1, 0.2, 0.7})
        for (const double aside : {0.0, 0.1}) {
            const double radius = 0.5, centre[] = {0, 0, aside},
                         aslant[] = {std::cos(lean), std::sin(lean), 0};
            const Spline ring(zq_bs_cir_CrN(centre, radius, aslant));
            const Swept pipe = MO_sweep({.profiles = {{ring.get()}}, .rails = {bend.get()}}, {});
            ASSERT_TRUE(pipe.surface);
            // Seen along the bar, a ring that leans is narrower by the cosine of the angle: for
            // 0.2 and radius 0.5 that is about 0.01. So much is allowed, with 5 percent on top,
            // and the distance by which it was drawn aside.
            EXPECT_LT(largest(*pipe.surface, [&](const Point& p) { return offCurve(p, *bend) - radius; }),
                      1.05 * radius * (1 - std::cos(lean)) + aside + 1e-9)
                << lean << ", " << aside;
        }
}

TEST(Sweep, HasTheSpansThatWereAsked) {
    const Spline wave = curve([](double t) { return Point(100 * t, 20 * std::sin(9 * t), 0); });
    const Spline aside = line({0, 0, 0}, {0, 10, 0});
    // The wave has about one and a half swings. Two spans can't follow it and thirty easily can,
    // so the loop covers results that miss the tolerance as well as one that should keep it.
    for (const int spans : {2, 4, 30}) {
        const Swept made = MO_sweep({.profiles = {{aside.get()}}, .rails = {wave.get()}},
                                    {.isExplicit = true, .railDegree = 3, .railSpans = spans});
        ASSERT_TRUE(made.surface);
        EXPECT_EQ(made.surface->u.spans, spans);
        const double off = farFrom(*wave, *made.surface);  // told, though it is the rail that was made anew
        // The reported deviation must not be much smaller than what is measured here from the wave
        // as it was given. The next check adds that missing the default tolerance of 1e-3 can't go
        // without a message.
        EXPECT_GE(made.deviation, 0.9 * off);
        EXPECT_TRUE(made.message.number != 0 || off <= 1e-3);
    }
}

TEST(Sweep, RingsAlongABendBeginOnTheSameSide) {
    std::vector<Spline> rings;
    std::vector<zq_spline*> all;
    for (int i = 0; i < 8; ++i) {
        // The rings stand at every 45 degrees of a circle with radius 50, each across the way
        // there. Going round, their own directions turn by 315 degrees in the end, which could
        // carry the starts to other sides.
        const double angle = kPi / 4 * i, along[] = {-std::sin(angle), std::cos(angle), 0};
        const double centre[] = {50 * std::cos(angle), 50 * std::sin(angle), 0};
        all.push_back(rings.emplace_back(zq_bs_cir_CrN(centre, 10, along)).get());
    }
    // The curves are changed in place through these pointers, so the starts are read afterwards.
    MC_turn_alike(all);
    const auto start = [&](size_t i) { return nurbs::pointAt(*all[i], all[i]->start()); };
    const auto out = [](const Point& p) { return std::hypot(p.x(), p.y()); };
    for (size_t i = 1; i < all.size(); ++i) {
        // The distance from the z axis and the height don't depend on where along the bend a ring
        // stands. If both agree, the starts lie on the same side of their rings.
        EXPECT_NEAR(out(start(i)), out(start(0)), 1e-9);
        EXPECT_NEAR(start(i).z(), start(0).z(), 1e-9);
    }
}

/// Joined from pieces: they turn a little where these meet, or have real corners.
TEST(Sweep, RailsWithCornersLeadASurfaceToo) {
    const auto bent = [](double y, double corner, double degrees) {
        // How far the second part goes aside, so that it leaves the corner at the given angle. At
        // 45 degrees with the corner at 50 it ends 50 further in y.
        const double rise = std::tan(degrees * kPi / 180) * (100 - corner);
        Spline rail(zq_bld_bs_kn(3, nullptr, nullptr, 0, 1, 2, 0, ZQ_FORM_OPEN, 1));
        const Point points[] = {{0, y, 0}, {corner, y, 0}, {100, y + rise, 0}};
        for (int i = 0; i < 3; ++i) std::copy_n(points[i].data(), 3, rail->cv(i));
        return rail;
    };
    const Spline profile = arc({0, 0, 0}, {0, 10, 5}, {0, 20, 0});
    // The second corner lies either level with the first one or 10 behind it. In the latter case
    // one rail has its corner where the other one is still straight.
    for (const double degrees : {1e-3, 1., 3., 45.})
        for (const double other : {50., 60.}) {
            const Spline first = bent(0, 50, degrees), second = bent(20, other, degrees);
            for (const bool isRebuilt : {false, true}) {
                SCOPED_TRACE(std::to_string(degrees) + " " + std::to_string(other) +
                             (isRebuilt ? " rebuilt" : ""));
                const Swept made = MO_sweep({.profiles = {{profile.get()}},
                                             .rails = {first.get(), second.get()},
                                             .rebuildsRail = {isRebuilt, isRebuilt}},
                                            {});
                // A rebuilt rail is a smooth one. Up to 3 degrees it can still pass for the bent
                // one within the tolerance; a corner of 45 degrees it can't follow, and the sweep
                // refuses that with message 19.
                if (isRebuilt && degrees > 4) {
                    EXPECT_EQ(made.message.number, 19U);
                    continue;
                }
                ASSERT_TRUE(made.surface);
                EXPECT_EQ(made.message.number, 0U);
                EXPECT_LT(farFrom(*first, *made.surface), 2e-3);
                EXPECT_LT(farFrom(*second, *made.surface), 2e-3);
            }
        }
}

/// Though they lie at other shares of their rails, or the strip would lie in folds.
TEST(Sweep, CornersOfTwoRailsBelongTogether) {
    const auto polyline = [](const std::vector<Point>& points) {
        const int spans = static_cast<int>(points.size()) - 1;
        Spline made(zq_bld_bs_kn(3, nullptr, nullptr, 0, 1, spans, 0, ZQ_FORM_OPEN, 1));
        for (int i = 0; i <= spans; ++i) std::copy_n(points[i].data(), 3, made->cv(i));
        return made;
    };
    // A strip that is 10 wide throughout. Its first corner comes after 50 of 200 on one rail and
    // after 60 of 180 on the other, which is a share of 0.25 against 0.33. Joined by shares alone,
    // the sections would lean across the corners.
    const Spline first = polyline({{0, 0, 0}, {50, 0, 0}, {50, 50, 0}, {100, 50, 0}, {100, 0, 0}}),
                 second = polyline({{0, -10, 0}, {60, -10, 0}, {60, 40, 0}, {90, 40, 0}, {90, 0, 0}}),
                 start = line({0, 0, 0}, {0, -10, 0}), end = line({100, 0, 0}, {90, 0, 0});
    for (const bool hasEnd : {false, true}) {
        SweepCurves curves{.profiles = {{start.get()}}, .rails = {first.get(), second.get()}};
        if (hasEnd) curves.profiles.push_back({end.get()});
        const Swept made = MO_sweep(curves, {.mode = SweepMode::Lengths});
        ASSERT_TRUE(made.surface) << made.message.number;
        // The four parts are trapezoids of height 10, so their area is 10 times the mean length of
        // both rails: 10 · (200 + 180) / 2 = 1900. Sections that don't join corner with corner
        // would give another area.
        EXPECT_NEAR(zq_area_srf(made.surface.get(), 1e-6), 10 * (200 + 180) / 2., 1e-3);
    }
}

TEST(Sweep, TwoRailsThatMeetInPoints) {
    // Two halves of a circle, and half a circle across: a dome.
    const Spline halves[] = {arc({-5, 0, 0}, {0, 5, 0}, {5, 0, 0}), arc({-5, 0, 0}, {0, -5, 0}, {5, 0, 0})};
    // The profile stands at x = 0, halfway along the rails. From there it has to shrink to a point
    // both ways, as the rails meet at x = -5 and x = 5.
    const Spline across = arc({0, 5, 0}, {0, 0, 5}, {0, -5, 0});
    const SweepCurves curves{.profiles = {{across.get()}}, .rails = {halves[0].get(), halves[1].get()}};
    const Swept dome = MO_sweep(curves, {.mode = SweepMode::Lengths});
    ASSERT_TRUE(dome.surface);
    EXPECT_LT(largest(*dome.surface, [](const Point& p) { return distance(p, Point(0, 0, 0)) - 5; }), 1e-9);

    // Only its width goes to nothing: it stays as high up to the very ends.
    const Swept tent = MO_sweep(curves, {.mode = SweepMode::Lengths, .fit = SweepFit::ScaledAcross});
    ASSERT_TRUE(tent.surface);
    EXPECT_EQ(tent.message.kind, ConstructionMessage::None);
    for (const double u : {0.0, 0.3, 1.0}) EXPECT_NEAR(at(*tent.surface, u, 0.5).z(), 5, 1e-4);

    // What can't get smaller doesn't fit in.
    for (const SweepMode mode : {SweepMode::Parameters, SweepMode::Lengths}) {
        const Swept stiff = MO_sweep(curves, {.mode = mode, .fit = SweepFit::Turned});
        EXPECT_FALSE(stiff.surface);
        EXPECT_EQ(stiff.message.number, 57);
    }
}

TEST(Sweep, AnArcThatIsCutBetweenRailsStaysRound) {
    const Spline first = line({0, 0, 0}, {40, 0, 0}), second = line({0, 9, 3}, {40, 7, 3});
    // Radius 5 about (0, 5, 0). The second rail starts in (0, 9, 3), which lies on the arc, as 4²
    // + 3² = 5². It comes closer to the first one later, from about 9.5 down to 7.6, so less and
    // less of the arc is used.
    const Spline round = arc({0, 0, 0}, {0, 5, 5}, {0, 10, 0});
    const Swept cut = MO_sweep({.profiles = {{round.get()}}, .rails = {first.get(), second.get()}},
                               {.mode = SweepMode::Lengths, .fit = SweepFit::TurnedAndCut});
    ASSERT_TRUE(cut.surface);
    // In each section, seen from the first rail, three places tell the radius.
    for (const double u : {0.0, 0.4, 1.0}) {
        const Point a = at(*cut.surface, u, 0), b = at(*cut.surface, u, 0.5), c = at(*cut.surface, u, 1);
        const double area = cross(b - a, c - a).length() / 2;
        // The radius of the circle through three points: the product of the sides over four times
        // the area of the triangle. Since the profile keeps its size and is only cut, it remains
        // 5, whatever part of the arc is left.
        EXPECT_NEAR(distance(a, b) * distance(b, c) * distance(c, a) / (4 * area), 5, 5e-3);
    }
}

TEST(Sweep, FramesAreCutAtTheirCorners) {
    // Adds up the areas of 240 strips, for each of them half the cross product of its diagonals.
    // That is exact for flat parts with straight edges, as long as no corner falls inside a strip;
    // 240 can be divided by 3, 4 and 5, so evenly spread corners of as many sides fall between
    // strips.
    const auto areaOf = [](const zq_surface& s) {
        constexpr int kSteps = 240;
        double area = 0;
        for (int i = 0; i < kSteps; ++i) {
            const double u = double(i) / kSteps, next = double(i + 1) / kSteps;
            area += cross(at(s, next, 1) - at(s, u, 0), at(s, next, 0) - at(s, u, 1)).length() / 2;
        }
        return area;
    };
    const Spline frame = drawn(1, {{0, 0, 0}, {100, 0, 0}, {100, 60, 0}, {0, 60, 0}, {0, 0, 0}}),
                 step = drawn(1, {{0, 0, 0}, {100, 0, 0}, {100, 60, 0}, {200, 60, 0}});
    struct Case {
        const Spline& rail;
        Point from, to;
        double area;
    };
    // Drawn across a side, near a corner, across either side of one, and between them.
    for (const Case& c : {Case{frame, {50, 0, 0}, {50, 5, 0}, 1500},
                          {frame, {98, 0, 0}, {98, 5, 0}, 1500},
                          {frame, {0, 0, 0}, {0, -5, 0}, 1700},
                          {frame, {0, 0, 0}, {-5, 0, 0}, 1700},
                          {frame, {100, 60, 0}, {95, 55, 0}, 1500},
                          {frame, {50, 60, 0}, {50, 60, 5}, 1600},
                          {step, {100, 30, 0}, {95, 30, 0}, 1300},
                          {step, {30, 0, 0}, {30, 5, 0}, 1300},
                          {step, {100, 0, 0}, {100, 5, 0}, 1300}}) {
        const Spline profile = line(c.from, c.to);
        const Swept made = MO_sweep({.profiles = {{profile.get()}}, .rails = {c.rail.get()}}, {});
        ASSERT_TRUE(made.surface) << c.from.x() << " " << c.to.x();
        EXPECT_NEAR(areaOf(*made.surface), c.area, 1e-6) << c.from.x() << " " << c.to.x();
    }

    // Where sides are bent, the profile still lies in the surface.
    const Spline bend = arc({-300, 100, 0}, {0, 200, 0}, {300, 100, 0});
    Spline lens(zq_bs_copy(bend.get())), back = arc({300, 100, 0}, {0, 0, 0}, {-300, 100, 0});
    // Released first, because merging takes the address of the bare pointer and no owner here may
    // free that curve again. The merged rail consists of two arcs that meet in corners at x = -300
    // and x = 300.
    zq_spline* second = back.release();
    ASSERT_EQ(zq_bs_merge(lens.get(), &second), 0);
    const Spline inwards = line({0, 200, 0}, {0, 160, 0});
    const Swept bent = MO_sweep({.profiles = {{inwards.get()}}, .rails = {lens.get()}}, {});
    ASSERT_TRUE(bent.surface);
    EXPECT_LT(farFrom(*inwards, *bent.surface), 1e-3);
}

/// An arc that ends in a corner, beside a straight part that is too short for the cut, and beside one that has room for it.
TEST(Sweep, ArcsBesideCornersKeepTheirSections) {
    const double centre[] = {-50, 0, 0}, along[] = {1, 0, 0};
    // The ring stands about the start of the rail, which is a corner, or runs into one, of a
    // closed shape. The three values of side give an arc that meets the corner itself, a straight
    // part shorter than the radius of 5, and one with plenty of room.
    const Spline ring(zq_bs_cir_CrN(centre, 5, along));
    for (const double side : {0., 3., 30.}) {
        SCOPED_TRACE(side);
        Spline rail = line({-50, 0, 0}, {50, 0, 0});
        // Appends a part and gives it away by the release. It is a lambda without a result, as the
        // assertion inside returns from it with none.
        const auto goOn = [&](Spline part) {
            zq_spline* next = part.release();
            ASSERT_EQ(zq_bs_merge(rail.get(), &next), 0);
        };
        if (side > 0) goOn(line({50, 0, 0}, {50, side, 0}));
        goOn(arc({50, side, 0}, {0, 50 + side, 0}, {-50, side, 0}));
        if (side > 0) goOn(line({-50, side, 0}, {-50, 0, 0}));

        /// How far a place is off at best, where that goes by how far outside of a part of the rail it lies.
        const auto besideAny = [&](const Point& p, const std::function<double(double)>& off) {
            // The shape is a half circle on top of a straight base, with upright sides if there
            // are any. For each part this takes the signed distance outwards, and the smallest
            // result counts, since a place may belong to any of them.
            const double round = off(std::hypot(p.x(), p.y() - side) - 50), low = off(-p.y());
            return std::min({round, low, side > 0 ? off(std::abs(p.x()) - 50) : HUGE_VAL});
        };
        const auto offPipe = [&](const Point& p) {
            // The pipe is a circle in the plane of the distance outwards and the height, so its
            // places have a hypotenuse of 5 there.
            return besideAny(p, [&](double out) { return std::abs(std::hypot(out, p.z()) - 5); });
        };
        const SectionFit tube = MO_tube_surface(*rail, [](double) { return 5; }, {.tolerance = 0.01});
        ASSERT_TRUE(tube.surface);
        EXPECT_LT(largest(*tube.surface, offPipe), 0.01);
        const Extruded pipe = MO_extrude_surface(*ring, *rail, ExtrudeForm::Tube, Point(centre), 0.01);
        ASSERT_TRUE(pipe.surface);
        EXPECT_LT(largest(*pipe.surface, offPipe), 0.01);
        for (const int way : {1, -1}) {
            // The line rises by 45 degrees, outwards for 1 and inwards for -1. Along the whole
            // rail the height therefore equals the distance outwards times way, which offSlope
            // measures.
            const Spline slope = line({-50, 0, 0}, {-50, -5. * way, 5});
            const Swept made = MO_sweep(
                {.profiles = {{slope.get()}}, .rails = {rail.get()}, .tolerance = 0.01}, {.maxSpans = 200});
            ASSERT_TRUE(made.surface);
            EXPECT_EQ(made.message.number, 0U);
            const auto offSlope = [&](const Point& p) {
                return besideAny(p, [&](double out) { return std::abs(way * out - p.z()); });
            };
            EXPECT_LT(largest(*made.surface, offSlope), 0.01) << way;
        }
        // Nothing depends on where the ring begins, be it beside a corner.
        for (const double begin : {0.02, 0.98}) {
            const Spline other(zq_bs_copy(rail.get()));
            // The copy is marked as closed before it is opened elsewhere, as moving the start of a
            // ring makes sense only for a closed one. With 0.02 and 0.98 the new start lies close
            // behind or close before the old one, which is a corner.
            zq_set_form_bs_value(other.get(), ZQ_FORM_CLOSED);
            ASSERT_TRUE(MO_bs_open_at(other.get(), std::lerp(rail->start(), rail->end(), begin)));
            const SectionFit same = MO_tube_surface(*other, [](double) { return 5; }, {.tolerance = 0.01});
            ASSERT_TRUE(same.surface) << begin;
            EXPECT_LT(largest(*same.surface, offPipe), 0.01) << begin;
        }
        // One that was drawn between both sides is a part of the surface.
        const Spline between = line({-50, 0, 0}, {-55, -5, 5});
        const Swept held = MO_sweep({.profiles = {{between.get()}}, .rails = {rail.get()}}, {});
        ASSERT_TRUE(held.surface);
        EXPECT_LT(farFrom(*between, *held.surface), 1e-3);
    }
}

/// Behind a corner the rail leaves its plane at once: one side of the corner cuts the other.
TEST(Sweep, PipesAreCutWhereARailLeavesThePlaneOfItsCorner) {
    for (const double size : {1., 10.}) {
        SCOPED_TRACE(size);
        // The rail goes along x and then into an arc about (x, 0, bend). That starts along y, so
        // the plane of the corner is the one of x and y, but the arc rises out of it from the
        // first moment on. All lengths grow with size while the tolerance stays, which makes the
        // larger one the harder task.
        const double x = 40 * size, bend = 20 * size, radius = 5 * size, middle = bend * std::sqrt(0.5);
        Spline rail = line({0, 0, 0}, {x, 0, 0});
        zq_spline* up = arc({x, 0, 0}, {x, middle, bend - middle}, {x, bend, bend}).release();
        ASSERT_EQ(zq_bs_merge(rail.get(), &up), 0);
        const auto offPipe = [&](const Point& p) {
            // Distances from the straight part, taken as a whole line, and from the whole circle
            // of the arc. A place on either pipe is fine, since one side cuts the other where they
            // meet.
            const double first = std::hypot(p.y(), p.z()),
                         second = std::hypot(p.x() - x, std::hypot(p.y(), p.z() - bend) - bend);
            return std::min(std::abs(first - radius), std::abs(second - radius));
        };
        const SectionFit tube = MO_tube_surface(*rail, [=](double) { return radius; }, {.tolerance = 0.01});
        ASSERT_TRUE(tube.surface);
        EXPECT_LT(largest(*tube.surface, offPipe), 0.01);
        const double centre[] = {0, 0, 0}, along[] = {1, 0, 0};
        const Spline ring(zq_bs_cir_CrN(centre, radius, along));
        const Extruded pipe = MO_extrude_surface(*ring, *rail, ExtrudeForm::Tube, Point(), 0.01);
        ASSERT_TRUE(pipe.surface);
        EXPECT_FALSE(pipe.isOff);
        EXPECT_LT(largest(*pipe.surface, offPipe), 0.01);
        // The ends of an open section pass each other there, and that is told.
        const Spline slope = line({0, 0, 0}, {0, radius, radius});
        // Unlike a ring, an open section has two ends, and these can't meet their counterparts
        // behind the corner. The surface is made all the same, and isOff tells it here as message
        // 41 does for the sweep below.
        EXPECT_TRUE(MO_extrude_surface(*slope, *rail, ExtrudeForm::Tube, Point(), 0.01).isOff);
        const Swept made = MO_sweep({.profiles = {{slope.get()}}, .rails = {rail.get()}, .tolerance = 0.01},
                                    {.maxSpans = 200});
        ASSERT_TRUE(made.surface);
        EXPECT_EQ(made.message.number, 41U);
    }
    // What touches something slides straight on, though the rail is bent there.
    Spline rail = line({0, 0, 0}, {40, 0, 0});
    // This arc lies about (20, 0, 0) and stays in the plane of its corner, so an ordinary section
    // passes it without a message.
    zq_spline* round = arc({40, 0, 0}, {20 + std::sqrt(200), std::sqrt(200), 0}, {20, 20, 0}).release();
    ASSERT_EQ(zq_bs_merge(rail.get(), &round), 0);
    const Spline slope = line({0, 0, 0}, {0, -5, 5});
    const double P[] = {-50, -50, 4}, Q[] = {90, -50, 4}, R[] = {-50, 90, 4};
    const ZqOwned<zq_surface> lid(zq_srf_pln(P, Q, R));
    for (const bool touches : {false, true}) {
        SweepCurves curves{.profiles = {{slope.get()}}, .rails = {rail.get()}, .tolerance = 0.01};
        // With a lid at z = 4 to touch, the same sweep gets a target. Sliding straight on then no
        // longer fits the bend, so message 41 is expected although the surface is there.
        if (touches) curves.target.surfaces = {lid.get()};
        const Swept made = MO_sweep(curves, {.maxSpans = 200});
        ASSERT_TRUE(made.surface);
        EXPECT_EQ(made.message.number, touches ? 41U : 0U);
    }
}

TEST(Sweep, ArcsAtBothEndsStayArcs) {
    const Spline rails[] = {line({0, 0, 0}, {40, 0, 0}), line({0, 10, 0}, {40, 6, 0})},
                 ends[] = {arc({0, 0, 0}, {0, 5, 5}, {0, 10, 0}), arc({40, 0, 0}, {40, 3, 3}, {40, 6, 0})};
    const Swept cone =
        MO_sweep({.profiles = {{ends[0].get()}, {ends[1].get()}}, .rails = {rails[0].get(), rails[1].get()}},
                 {.mode = SweepMode::Lengths});
    ASSERT_TRUE(cone.surface);
    EXPECT_LT(largest(*cone.surface,
                      [](const Point& p) {
                          // The arcs have radius 5 at x = 0 and 3 at x = 40, which makes 5 - x /
                          // 20 in between. Both start on y = 0, so the middle lies at y = radius.
                          // The bound of 1e-9 demands round sections between the ends as well.
                          const double radius = 5 - p.x() / 20;
                          return std::hypot(p.y() - radius, p.z()) - radius;
                      }),
              1e-9);
}

/// Two rings that run against each other, and profiles between them: the surface takes the same quarter of both, or the rest.
TEST(Sweep, ClosedRailsAreUsedWhereTheyWerePicked) {
    const double up[] = {0, 0, 1}, down[] = {0, 0, -1}, low[] = {0, 0, 0}, high[] = {0, 0, 10};
    // The second ring has the opposite axis, so it runs the other way. A share of one ring
    // therefore means another place on the other, and shares have to be worked out for each of
    // them.
    const Spline first(zq_bs_cir_CrN(low, 20, up)), second(zq_bs_cir_CrN(high, 20, down));
    const Spline profiles[] = {line({20, 0, 0}, {20, 0, 10}), line({0, 20, 0}, {0, 20, 10})};
    const auto shareOf = [](const zq_spline& ring, const Point& place) {
        nurbs::CurvePoint nearest;
        nurbs::CurveSearch(&ring).closest(place.data(), nearest);
        return (nearest.t - ring.start()) / (ring.end() - ring.start());
    };
    const double side = 20 * std::sqrt(0.5);
    for (const double sign : {0., 1., -1.}) {
        SCOPED_TRACE(sign);
        SweepCurves curves{.profiles = {{profiles[0].get()}, {profiles[1].get()}},
                           .rails = {first.get(), second.get()}};
        if (sign != 0)
            curves.pickedRail = {shareOf(*first, {sign * side, sign * side, 0}),
                                 shareOf(*second, {sign * side, sign * side, 10})};
        const Swept made = MO_sweep(curves, {.mode = SweepMode::Lengths});
        ASSERT_TRUE(made.surface);
        EXPECT_EQ(made.message.number, 0U);
        EXPECT_LT(largest(*made.surface, [](const Point& p) { return std::hypot(p.x(), p.y()) - 20; }), 2e-3);
        const Point middle = at(*made.surface, 0.5, 0.5);
        // The middle of the quarter has x = 14.1, and the one of the rest has -14.1. With sign 0
        // nothing was picked, and the shorter way is expected.
        EXPECT_GT(middle.x() * (sign < 0 ? -1 : 1), 10);
    }
}

TEST(Sweep, AClosedProfileGivesTheHalfThatWasPicked) {
    const double along[] = {1, 0, 0}, centre[] = {0, 0, 0};
    const Spline ring(zq_bs_cir_CrN(centre, 10, along));
    const Spline rails[] = {line({0, -10, 0}, {50, -10, 0}), line({0, 10, 0}, {50, 10, 0})};
    for (const double z : {10., -10.}) {
        nurbs::CurvePoint top;
        const double place[] = {0, 0, z};
        // The parameter of the topmost or lowest place is searched and turned into a share of the
        // ring, since that is how a place is picked on a profile. It doesn't matter then where the
        // circle begins.
        ASSERT_TRUE(nurbs::CurveSearch(ring.get()).closest(place, top));
        const double picked = (top.t - ring->start()) / (ring->end() - ring->start());
        const Swept made = MO_sweep({.profiles = {{.curve = ring.get(), .picked = picked}},
                                     .rails = {rails[0].get(), rails[1].get()}},
                                    {.mode = SweepMode::Lengths});
        ASSERT_TRUE(made.surface);
        EXPECT_NEAR(at(*made.surface, 0.5, 0.5).z(), z, 1e-3);
    }
}

TEST(Sweep, CurvesAreNoHeavierThanTheyNeedToBe) {
    Spline profile = curve([](double t) { return Point(0, 10 * t, std::sin(3 * t)); });
    Spline rail = curve([](double t) { return Point(40 * t, 0, 3 * std::sin(2 * t)); });
    // Adds 28 knots to both curves without changing their shapes. They come out with at least 29
    // spans, far more than such simple curves need.
    for (int i = 1; i < 29; ++i)
        for (const Spline* heavy : {&profile, &rail}) zq_bs_add_kn(i / 29., 1, heavy->get());
    const Swept plain =
                    MO_sweep({.profiles = {{profile.get()}}, .rails = {rail.get()}, .tolerance = 0.01}, {}),
                light = MO_sweep({.profiles = {{.curve = profile.get(), .isThinned = true}},
                                  .rails = {rail.get()},
                                  .rebuildsRail = {true},
                                  .tolerance = 0.01},
                                 {});
    ASSERT_TRUE(plain.surface && light.surface);
    // Taken as it is, the profile hands its spans on to the surface. Thinned and rebuilt, both
    // directions have to get by with a few.
    EXPECT_GE(plain.surface->v.spans, 29);
    EXPECT_LE(light.surface->v.spans, 6);
    EXPECT_LE(light.surface->u.spans, 8);
    // Each surface may be off by the tolerance of 0.01, so between them there may be twice that.
    EXPECT_LT(largest(*light.surface, [&](const Point& p) { return offSurface(p, *plain.surface); }), 0.02);

    // A rebuilt rail has no more spans than it came with.
    for (const int spans : {9, 30}) {
        const Spline wave =
            curve([](double t) { return Point(100 * t, 10 * std::sin(12 * t), 0); }, false, 1e-2);
        const Swept made = MO_sweep(
            {.profiles = {{profile.get()}}, .rails = {wave.get()}, .rebuildsRail = {true}, .tolerance = 0.01},
            {.mode = SweepMode::Parallel});
        ASSERT_TRUE(made.surface);
        EXPECT_LE(made.surface->u.spans, wave->spans) << spans;
    }
}

/// A lone profile that turns between two rails shows only the part that was chosen. It meets them with what lies beside that.
TEST(Sweep, APartOfAProfileBetweenRails) {
    const Spline profile = line({0, 0, 0}, {0, 10, 0});
    const Spline rails[] = {line({0, 0, 0}, {50, 0, 0}), line({0, 10, 0}, {50, 10, 0})};
    const auto widthWith = [&](SweepFit fit) {
        // The part from 0.4 to 0.6 of a profile of length 10 is 2 wide. A profile that only turns
        // shows just that. Scaled, or cut at the rails, the surface has to reach from one rail to
        // the other, and they are 10 apart.
        const Swept made = MO_sweep({.profiles = {{.curve = profile.get(), .from = 0.4, .to = 0.6}},
                                     .rails = {rails[0].get(), rails[1].get()}},
                                    {.mode = SweepMode::Lengths, .fit = fit});
        EXPECT_TRUE(made.surface);
        return made.surface ? distance(at(*made.surface, 0.5, 0), at(*made.surface, 0.5, 1)) : 0;
    };
    EXPECT_NEAR(widthWith(SweepFit::Turned), 2, 1e-6);
    EXPECT_NEAR(widthWith(SweepFit::Scaled), 10, 1e-6);
    EXPECT_NEAR(widthWith(SweepFit::TurnedAndCut), 10, 1e-6);
}

TEST(Sweep, AProfileComesToItsRailWhereItWasPicked) {
    const Spline rail = line({0, 0, 0}, {0, 0, 50}), profile = line({5, 0, 0}, {15, 0, 0});
    // The profile lies beside the rail, from x = 5 to x = 15. Picked near its start, it moves by
    // -5 and begins on the rail; picked near its end, it moves by -15, so its start comes to lie
    // at x = -10.
    for (const double picked : {-1., 1.}) {
        const Swept made =
            MO_sweep({.profiles = {{.curve = profile.get(), .picked = picked}}, .rails = {rail.get()}},
                     {.mode = SweepMode::Parallel, .fit = SweepFit::ScaledAcross});
        ASSERT_TRUE(made.surface);
        EXPECT_NEAR(at(*made.surface, 0, 0).x(), picked < 0 ? 0 : -10, 1e-9);
    }
}

/// Wherever they were drawn, and however they lean: the rail comes to them, or they go to it.
TEST(Sweep, RingsBesideTheirRailGoRoundItByTheirMiddle) {
    const Spline rail = curve([](double t) { return Point(50 * std::cos(t), 50 * std::sin(t), 0); });
    const double centre[] = {60, 0, 7}, start[] = {63, 0, 7}, across[] = {0, 1, 0};
    const Spline ring(zq_bs_carc_ang(centre, across, 3, start, 0, 2 * kPi));
    // Scaled, the rail comes to the ring: the whole pipe lies 10 further in x and 7 higher. Scaled
    // across, the ring goes to the rail, and there is no shift. Either way the rail runs through
    // the middle of the ring and not along its edge.
    for (const auto& [fit, shift, height] :
         {std::tuple{SweepFit::Scaled, 10., 7.}, {SweepFit::ScaledAcross, 0., 0.}}) {
        const Swept made =
            MO_sweep({.profiles = {{.curve = ring.get(), .isHeldByMiddle = true}}, .rails = {rail.get()}},
                     {.fit = fit});
        ASSERT_TRUE(made.surface);
        for (const double u : {0., 0.4, 1.})
            for (const double v : {0., 0.3, 0.7}) {
                const Point p = at(*made.surface, u, v);
                // The distance from the rail's circle, once it has been shifted, has to be the
                // radius of 3.
                EXPECT_NEAR(std::hypot(std::hypot(p.x() - shift, p.y()) - 50, p.z() - height), 3, 2e-3);
            }
    }
}

/// By parameters, rails go as far from a profile between their ends as both have some, in the same measure. Across a spine, sections reach
/// as far as both rails do. What that leaves of a rail is told.
TEST(Sweep, RailsEndWithTheShorterOneAndThatIsTold) {
    // In the first case the rails have 50 and 25 behind the profile, so the second one goes half
    // as far as the first. Ahead, 50 on the first mean 25 on the second, which ends at 50. In the
    // third case the measure is 50 to 51. The second rail has 49 left, the first follows by 49 ·
    // 50 / 51 and ends at 5000 / 51, about 98. Rails without a rest bring no message.
    const struct {
        SweepMode mode;
        double profile[2], rails[2], ends[2];
        uint32_t message;
    } cases[] = {
        {SweepMode::Parameters, {50, 25}, {100, 100}, {100, 50}, 41},
        {SweepMode::Parameters, {25, 50}, {100, 100}, {50, 100}, 41},
        {SweepMode::Parameters, {50, 51}, {100, 100}, {5000. / 51, 100}, 41},
        {SweepMode::Parameters, {50, 50}, {100, 100}, {100, 100}, 0},
        {SweepMode::Lengths, {50, 25}, {100, 100}, {100, 100}, 0},
        {SweepMode::Spine, {50, 50}, {100, 80}, {80, 80}, 41},
        {SweepMode::Spine, {50, 50}, {100, 100}, {100, 100}, 0},
    };
    // The spine runs along x, so its sections have the same x on both rails. With rails of 100 and
    // 80 they stop at 80 on both.
    const Spline spine = line({0, 5, 0}, {100, 5, 0});
    for (const auto& its : cases) {
        SCOPED_TRACE(std::to_string(int(its.mode)) + " " + std::to_string(its.profile[1]));
        const Spline profile = line({its.profile[0], 0, 0}, {its.profile[1], 10, 0});
        const Spline rails[] = {line({0, 0, 0}, {its.rails[0], 0, 0}),
                                line({0, 10, 0}, {its.rails[1], 10, 0})};
        const Swept made = MO_sweep(
            {.profiles = {{profile.get()}}, .rails = {rails[0].get(), rails[1].get()}, .spine = spine.get()},
            {.mode = its.mode});
        ASSERT_TRUE(made.surface);
        for (const int k : {0, 1}) EXPECT_NEAR(at(*made.surface, 1, k).x(), its.ends[k], 1e-6);
        EXPECT_EQ(made.message.number, its.message);
    }
}

TEST(Sweep, MessagesTellWhichProfileIsAtFault) {
    const Spline good = line({0, 0, 0}, {0, 10, 0}), rounded = arc({50, 0, 0}, {50, 5, 5}, {50, 10, 0});
    const Spline rails[] = {line({0, 0, 0}, {50, 0, 0}), line({0, 10, 0}, {50, 10, 0})};
    // A line and an arc have different structures, and isRebuilt = false forbids changing the arc
    // to suit the line. So nothing can be made of them, and the message is 28.
    const Swept made = MO_sweep({.profiles = {{good.get()}, {.curve = rounded.get(), .isRebuilt = false}},
                                 .rails = {rails[0].get(), rails[1].get()}},
                                {.mode = SweepMode::Lengths});
    EXPECT_FALSE(made.surface);
    EXPECT_EQ(made.message.number, 28U);

    // A spine that ends halfway is taken as a straight line from there, and that is told.
    const Spline spine = line({0, 0, -20}, {25, 0, -20});
    const Swept led = MO_sweep({.profiles = {{good.get()}}, .rails = {rails[0].get()}, .spine = spine.get()},
                               {.mode = SweepMode::Spine});
    ASSERT_TRUE(led.surface);
    EXPECT_EQ(led.message.number, 42U);
}

TEST(Sweep, ATwistMayRaiseTheLimitOfSpans) {
    const Spline blade = line({0, 0, 0}, {10, 0, 0}), axle = line({0, 0, 0}, {0, 0, 60});
    const auto twisted = [&](bool hasSpans) {
        // 1440 degrees are four turns, far too much for 10 spans. With twistHasSpans the twist may
        // add its own to that limit, and then the same task has to succeed with at most 42.
        return MO_sweep({.profiles = {{blade.get()}}, .rails = {axle.get()}, .tolerance = 0.01},
                        {.twist = 1440, .maxSpans = 10, .twistHasSpans = hasSpans});
    };
    EXPECT_EQ(twisted(false).message.number, 201U) << "however often it goes round";
    const Swept made = twisted(true);
    ASSERT_TRUE(made.surface);
    EXPECT_EQ(made.message.number, 0U);
    EXPECT_LE(made.surface->u.spans, 42);
}

/// The end curves of a tunnel leave its rail in different directions: between them the direction turns evenly, whatever lies inside.
TEST(Sweep, EdgesTakeTheirDirectionFromTheCurvesAtTheirEnds) {
    // At t = 0 the first curve rises by 20 while going 10 aside, a slope of 2. The second one
    // falls at the same rate, which is -2.
    const Spline profiles[] = {curve([](double t) { return Point(0, 10 * t, 20 * t * (1 - t)); }),
                               curve([](double t) { return Point(50, 10 * t, -20 * t * (1 - t)); })};
    const Spline rails[] = {line({0, 0, 0}, {50, 0, 0}), line({0, 10, 0}, {50, 10, 0})};
    for (const bool hasWeights : {false, true}) {  // all 1, as in a scene
        Swept made = MO_sweep({.profiles = {{profiles[0].get()}, {profiles[1].get()}},
                               .rails = {rails[0].get(), rails[1].get()}},
                              {.mode = SweepMode::Lengths});
        ASSERT_TRUE(made.surface);
        zq_surface& s = *made.surface;
        if (hasWeights) zq_srf_to_rat(&s);
        // Lifts the second row of control points everywhere but at the ends, which spoils the
        // direction along the edge v = 0. Adding to z directly is right with weights as well,
        // since these are all 1.
        for (int i = 1; i + 1 < s.u.cvCount(); ++i) s.cv(i, 1)[2] += 3;  // it was bent there
        ASSERT_TRUE(MO_take_facing_rows(s, {.rows = {0, 0, 1, 0}}));
        double before = HUGE_VAL;
        for (const double u : {0., 0.25, 0.5, 0.75, 1.}) {
            double P[4], alongU[4], alongV[4];
            zq_eval2_1(u, 0, &s, P, alongU, alongV);
            // The rise in z for each unit in y, taken from the derivative across the edge. The
            // length of that derivative doesn't matter this way.
            const double slope = alongV[2] / alongV[1];
            EXPECT_LT(slope, before);
            before = slope;
            // At the ends and in the middle the slope has to be 2, 0 and -2. At the quarters only
            // the falling order is checked, by the comparison above.
            if (std::abs(u - 0.5) != 0.25) {
                EXPECT_NEAR(slope, 2 - 4 * u, 1e-3);
            }
        }
    }
}

TEST(Sweep, TheMiddleBetweenNeighboursCanBeMoved) {
    const Spline rail = line({0, 0, 0}, {100, 0, 0});
    std::vector<Spline> lines;
    std::vector<SweepCurves::Profile> profiles;
    for (const int i : {0, 1, 2, 3})
        lines.push_back(line({100. / 3 * i, 0, 0}, {100. / 3 * i, 0, 10. + 10 * i}));
    for (const Spline& profile : lines) profiles.push_back({profile.get()});
    for (const double middle : {0.4, 0.5, 0.6}) {
        const Swept made = MO_sweep({.profiles = profiles, .rails = {rail.get()}}, {.middle = middle});
        ASSERT_TRUE(made.surface);
        for (const int i : {0, 1, 2}) {
            // This is where the mean height is expected: with 0.4 the first one comes at u = 0.133
            // instead of 0.167. Moving it must not bring a crease at the profiles, which is looked
            // for below.
            const double height = at(*made.surface, (i + middle) / 3, 1).z();
            EXPECT_NEAR(height, 15 + 10 * i, 2e-3) << middle;
        }
        EXPECT_TRUE(MS_creases(*made.surface, false, 1e-4).empty());
    }
}

TEST(Sweep, ALoneProfileStartsWithBothRailsHoweverTheseLeaveIt) {
    const auto bezier = [](const std::vector<Point>& points) {
        const int degree = static_cast<int>(points.size()) - 1;
        Spline made(zq_bld_bs_kn(3, nullptr, nullptr, 0, degree, 1, 0, ZQ_FORM_OPEN, 1));
        for (int i = 0; i <= degree; ++i) std::copy_n(points[i].data(), 3, made->cv(i));
        return made;
    };
    // One rail goes up, and the other one down.
    const Spline up = bezier({{0, 0, 0}, {0, 1, 4}, {0, 14, 0}, {0, 20, 0}}),
                 down = bezier({{20, 0, 0}, {20, 1, -4}, {20, 14, 0}, {20, 20, 0}}),
                 profile = line({0, 0, 0}, {20, 0, 0});
    const Swept turned = MO_sweep({.profiles = {{profile.get()}}, .rails = {up.get(), down.get()}}, {});
    ASSERT_TRUE(turned.surface);
    for (const Spline* curve : {&profile, &up, &down}) EXPECT_LT(farFrom(**curve, *turned.surface), 2e-3);

    // A quintic rail takes more looks to find out whether the surface follows the other one.
    const Spline quintic = bezier({{19.66, 0.61, -0.45},
                                   {18.59, 2.75, -0.44},
                                   {18.05, 7.52, 0.1},
                                   {20.43, 14.07, 1.54},
                                   {19.02, 16.6, -0.7},
                                   {20.21, 20.1, 1}}),
                 cubic = bezier(
                     {{0.06, -0.15, -0.12}, {2.01, 8.38, 0.16}, {1.35, 13.17, 0.69}, {0.77, 20.26, -0.64}}),
                 between = line({0.06, -0.15, -0.12}, {19.66, 0.61, -0.45});
    const Swept followed = MO_sweep(
        {.profiles = {{between.get()}}, .rails = {quintic.get(), cubic.get()}, .tolerance = 0.01}, {});
    ASSERT_TRUE(followed.surface);
    EXPECT_LT(farFrom(*cubic, *followed.surface), 0.011);
}

/// The profile keeps its size, wherever on the rail it stands; from there the surface runs to a point, or nearly.
TEST(Sweep, SizesCountFromTheProfile) {
    const Spline rail = line({0, 0, 0}, {100, 0, 0});
    // The places include the ends, the middle and some between, and the scale of 0 runs to a
    // point. The profile itself can't have size 0 there: it is at most half the rail away from the
    // end it counts from, so its own size is at least 0.5.
    for (const double place : {0., 0.3, 0.5, 0.6, 1.})
        for (const double scale : {0., 0.001, 0.5, 2.}) {
            const Spline profile = line({100 * place, 0, 0}, {100 * place, 0, 10});
            const Swept made =
                MO_sweep({.profiles = {{profile.get()}}, .rails = {rail.get()}}, {.scale = scale});
            ASSERT_TRUE(made.surface) << place << " " << scale;
            const double near = place > 0.5 ? 1 : 0, far = 1 - near;
            // Sizes run evenly from 1 at the nearer end to scale at the farther one, and all are
            // divided by the one at the profile. For place 0.3 and scale 0.5 that is 0.85, so the
            // ends are 10 / 0.85 = 11.8 and 5 / 0.85 = 5.9 high, and the profile keeps its 10.
            const double own = std::lerp(1, scale, std::abs(place - near));
            EXPECT_NEAR(at(*made.surface, far, 1).z(), 10 * scale / own, 1e-9) << place << " " << scale;
            EXPECT_NEAR(at(*made.surface, near, 1).z(), 10 / own, 1e-9) << place << " " << scale;
            EXPECT_LT(farFrom(*profile, *made.surface), 1e-6);
        }
}

/// Turned about the first rail, a profile of its own size reaches the second one everywhere.
TEST(Sweep, WhatKeepsItsSizeReachesBothRails) {
    const Spline first = line({0, 0, 0}, {100, 0, 0}),
                 profile = curve([](double t) { return Point(0, 45 * t, 30 * t * (2. / 3 - t)); });
    const Spline seconds[] = {line({0, 30, 0}, {100, 30, 20}), line({0, 30, 0}, {100, 30, 0}),
                              line({0, 30, 0}, {100, 20, -15}), arc({0, 30, 0}, {50, 33, 12}, {100, 30, 0})};
    for (const Spline& second : seconds)
        for (const SweepFit fit : {SweepFit::Turned, SweepFit::TurnedAndCut})
            for (const SweepMode mode : {SweepMode::Lengths, SweepMode::Direction}) {
                const Swept made =
                    MO_sweep({.profiles = {{profile.get()}}, .rails = {first.get(), second.get()}},
                             {.mode = mode, .fit = fit, .direction = {0, 0, 1}});
                ASSERT_TRUE(made.surface);
                for (const Spline* rail : {&first, &second})
                    EXPECT_LT(farFrom(**rail, *made.surface), 3e-3)
                        << &second - seconds << " " << int(fit) << " " << int(mode);
            }
}

/// Also where a lone one stands at the end of one rail only, and whatever leads it.
TEST(Sweep, ProfilesLieInTheSurfaceWhereverTheyMeetTheirRails) {
    const Spline first = line({0, 0, 0}, {100, 0, 0}), second = line({0, 30, 0}, {100, 30, 0}),
                 profile = curve([](double t) { return Point(30 * t, 30 * t, 10 * t * (1 - t)); });
    for (int mode = 1; mode <= 7; ++mode) {
        if (mode == 3 || mode == 4) continue;
        const Swept made = MO_sweep({.profiles = {{profile.get()}}, .rails = {first.get(), second.get()}},
                                    {.mode = SweepMode(mode)});
        ASSERT_TRUE(made.surface) << mode;
        EXPECT_LT(farFrom(*profile, *made.surface), 2e-3) << mode;
    }
}

/// Between unlike profiles that stand close together the surface swings far beyond them only where its spans are given, and tells so.
TEST(Sweep, SeveralProfilesOnGivenSpansAndOnFreeOnes) {
    for (const bool hasTwoRails : {false, true})
        for (const std::vector<double>& places :
             {std::vector{0., 25., 50., 75., 100.}, std::vector{0., 10., 35., 50., 90., 100.},
              std::vector{0., 10., 100.}})
            for (const int spans : {0, 1, 5, 9}) {
                SCOPED_TRACE(std::to_string(places.size()) + " " + std::to_string(spans));
                std::vector<Spline> arcs;
                SweepCurves curves;
                for (const double x : places) {
                    // The peaks alternate between 3 and 15, since 4 · t · (1 - t) is 1 at t = 0.5.
                    // Where such neighbours are just 10 apart, a smooth surface tends to shoot
                    // over.
                    const double height = arcs.size() % 2 ? 15 : 3;
                    arcs.push_back(
                        curve([=](double t) { return Point(x, 40 * t, 4 * height * t * (1 - t)); }));
                    curves.profiles.push_back({arcs.back().get()});
                }
                const Spline rails[] = {line({0, 0, 0}, {100, 0, 0}), line({0, 40, 0}, {100, 40, 0})};
                // The flag counts as 0 or 1 here, so one or two rails are added.
                for (int i = 0; i <= hasTwoRails; ++i) curves.rails.push_back(rails[i].get());
                const Swept made =
                    MO_sweep(curves, {.mode = hasTwoRails ? SweepMode::Lengths : SweepMode::Rail,
                                      .isExplicit = spans > 0,
                                      .railSpans = spans,
                                      .profileSpans = 8});
                ASSERT_TRUE(made.surface);
                for (const Spline& its : arcs) EXPECT_LT(farFrom(*its, *made.surface), 0.01);
                const double highest = largest(*made.surface, [](const Point& p) { return p.z(); });
                // More than 19 is 4 above the highest profile. The comparison goes both ways: such
                // a swing has to bring message 203, and the message must not appear without one.
                EXPECT_EQ(highest > 19, made.message.number == 203U) << highest;
                if (spans == 0)
                    EXPECT_EQ(made.message.number, 0U);
                else
                    EXPECT_EQ(made.surface->u.spans, std::max<int>(spans, places.size() - 1));
            }
}

TEST(Sweep, TwoProfilesCountAlikeInTheirMiddle) {
    const Spline rail = line({0, 0, 0}, {100, 0, 0});
    // In three of the four pairs a part of the rail lies beyond a profile. The middle counts
    // between the profiles and not along the rail: from 20 to 70 with 0.3 it is x = 35.
    const double places[][2] = {{0, 100}, {0, 60}, {30, 100}, {20, 70}};
    for (const auto& [from, to] : places)
        for (const double middle : {0.3, 0.5, 0.7}) {
            const Spline low = line({from, 0, 0}, {from, 0, 10}), high = line({to, 0, 0}, {to, 0, 20});
            const Swept made = MO_sweep({.profiles = {{low.get()}, {high.get()}}, .rails = {rail.get()}},
                                        {.middle = middle});
            ASSERT_TRUE(made.surface);
            // The heights are 10 and 20, so neither counts for more if the place in the middle has
            // 15.
            EXPECT_NEAR(at(*made.surface, std::lerp(from, to, middle) / 100, 1).z(), 15, 2e-3)
                << from << " " << to << " " << middle;
        }
}

/// Whether the first profile is picked again as the last one or not.
TEST(Sweep, RingsOfProfilesCloseOnAnyClosedRail) {
    const double up[] = {0, 0, 1};
    const Spline round = curve(
                     [](double t) {
                         return Point(50 * std::cos(2 * kPi * t), 50 * std::sin(2 * kPi * t), 0);
                     },
                     true),
                 circle(zq_bs_cir_CrN(Point().data(), 50, up));
    // One rail is fitted and periodic, the other one an exact circle. Both are tried with the
    // first profile repeated at the end and without, and have to close the same way.
    for (const auto& [rail, comesAgain] :
         {std::pair{&round, true}, {&circle, true}, {&round, false}, {&circle, false}}) {
        std::vector<Spline> lines;
        SweepCurves curves{.rails = {rail->get()}};
        for (int i = 0; i < 4; ++i) {
            const double x = 50 * std::cos(kPi / 2 * i), y = 50 * std::sin(kPi / 2 * i);
            // The lines grow from 10 to 25 on the way round. In the last quarter the upper edge
            // has to come down again to 10, so the closing can't succeed by mere symmetry.
            lines.push_back(line({x, y, 0}, {x, y, 10. + 5 * i}));
            curves.profiles.push_back({lines.back().get()});
        }
        if (comesAgain) curves.profiles.push_back(curves.profiles[0]);
        const Swept made = MO_sweep(curves, {});
        ASSERT_TRUE(made.surface) << made.message.number;
        for (const Spline& its : lines) EXPECT_LT(farFrom(*its, *made.surface), 2e-3);
        EXPECT_LT(distance(at(*made.surface, 0, 1), at(*made.surface, 1, 1)), 1e-6);
        Vector ways[2];  // of the upper edge, which has no corner where it closes
        for (const int end : {0, 1}) {
            double place[3], across[3];
            zq_eval2_1(end, 1, made.surface.get(), place, ways[end].data(), across);
            ways[end].normalize();
        }
        // Both directions have length 1, so the cross product is the sine of the angle between
        // them. It would also accept opposite ones, but the edge has already been shown to meet in
        // place.
        EXPECT_LT(cross(ways[0], ways[1]).length(), 2e-3);
    }
}

/// Rings that were drawn upright lean on a rail that goes up and down, to one side and to the other. A pipe through them is as wide between
/// them as they are.
TEST(Sweep, PipesThroughLeaningRingsStayOpen) {
    constexpr double kRadius = 5;
    for (const double high : {0., 5., 15.})
        for (const int count : {2, 4, 5}) {
            SCOPED_TRACE(std::to_string(high) + " " + std::to_string(count));
            const auto onRail = [&](double t) {
                const double angle = 2 * kPi * t;
                return Point(80 * std::cos(angle), 80 * std::sin(angle), high * std::sin(2 * angle));
            };
            const Spline rail = curve(onRail, true);
            std::vector<Spline> rings;
            SweepCurves curves{.rails = {rail.get()}};
            for (int i = 0; i < count; ++i) {
                const double angle = 2 * kPi * i / count;
                const double along[] = {-std::sin(angle), std::cos(angle), 0};
                // The middle is moved outwards by the radius, so the rail touches each ring at its
                // inner side instead of running through its middle. The rings stand upright while
                // the rail climbs or falls through them: with 15 it does so by about 20 degrees
                // where u = 0.
                const Point middle =
                    onRail(double(i) / count) + Vector(std::cos(angle), std::sin(angle), 0) * kRadius;
                rings.emplace_back(zq_bs_cir_CrN(middle.data(), kRadius, along));
                curves.profiles.push_back({rings.back().get()});
            }
            curves.profiles.push_back(curves.profiles[0]);
            const Swept made = MO_sweep(curves, {});
            ASSERT_TRUE(made.surface) << made.message.number;
            for (double u = 0; u <= 1; u += 0.02)
                for (const double v : {0., 0.25})
                    EXPECT_GT(distance(at(*made.surface, u, v), at(*made.surface, u, v + 0.5)), 1.8 * kRadius)
                        << u;
            EXPECT_LT(farFrom(*rail, *made.surface), 2e-3);  // all rings touch it
        }
}

/// However many profiles there are, and however the rails run.
TEST(Sweep, RingsOfProfilesBetweenTwoRailsCloseWithoutACrease) {
    const auto onInner = [](double t) {
        return Point(50 * std::cos(2 * kPi * t), 50 * std::sin(2 * kPi * t), 0);
    };
    const auto onOuter = [](double t) {
        return Point(70 * std::cos(2 * kPi * t), 95 * std::sin(2 * kPi * t), 5);
    };
    const Spline inner = curve(onInner, true), outer = curve(onOuter, true);
    for (const int count : {1, 2, 3, 4})
        for (const bool isTurned : {false, true}) {
            SCOPED_TRACE(std::to_string(count) + (isTurned ? " turned" : ""));
            std::vector<Spline> arcs;
            SweepCurves curves{.rails = {inner.get(), outer.get()}};
            for (int i = 0; i < count; ++i) {
                // A tenth of a turn is added, so no profile stands where the rails begin. The
                // surface has to start at the profile and pass the rails' own seam on its way.
                const Point from = onInner(0.1 + double(i) / count), to = onOuter(0.1 + double(i) / count);
                arcs.push_back(arc(from, from + (to - from) * 0.5 + Vector(0, 0, 5 + 5 * i), to));
                curves.profiles.push_back({arcs.back().get()});
            }
            curves.profiles.push_back(curves.profiles[0]);
            // The outer rail is reversed in place after the profiles were drawn from the formula.
            // These don't change, so the sweep has to find out by itself that the rails run
            // against each other.
            if (isTurned) zq_bs_dir_rev(outer.get());
            const Swept made = MO_sweep(curves, {.mode = SweepMode::Lengths});
            ASSERT_TRUE(made.surface) << made.message.number;
            for (const Spline& its : arcs) EXPECT_LT(farFrom(*its, *made.surface), 2e-3);
            for (const double u : {0.1, 0.3, 0.6, 0.9}) {
                const Point middle = at(*made.surface, u, 0.5);
                // The inner rail has a radius of 50 and the outer one at least 70, so the middles
                // lie well outside of 55. A section that cut across the ring, from one rail to the
                // wrong side of the other, would come closer to the axis.
                EXPECT_GT(std::hypot(middle.x(), middle.y()), 55) << u;
            }
            for (const double v : {0.2, 0.5, 0.8}) {
                Vector normals[2];
                for (const int end : {0, 1}) zq_eval_srf_n(end, v, made.surface.get(), normals[end].data());
                // The same profile bounds both ends, so they meet anyway. That their normals are
                // parallel is what excludes a crease there.
                EXPECT_LT(cross(normals[0], normals[1]).length(), 2e-3) << v;
            }
        }
}

/// Its rails begin where no profile stands, and have weights that are all 1, as every curve of a scene.
TEST(Sweep, ASmallRingHasNoCreaseThoughItsToleranceIsCoarse) {
    const auto ring = [](double radius) {
        constexpr int kPlaces = 24;
        zq_cpl places;
        for (int i = 0; i <= kPlaces; ++i) {
            const double angle = 2 * kPi * i / kPlaces;
            places.values.insert(places.values.end(),
                                 {radius * std::cos(angle), 0.6 * radius * std::sin(angle), 0});
        }
        // The derivative of the ellipse by t, where a whole turn is t = 1. At angle 0 it points
        // along y with 2π · 0.6 · radius. Given at both ends, it makes the interpolated ring close
        // without a corner.
        const double way[] = {0, 2 * kPi * 0.6 * radius, 0};
        Spline made(zq_bs_cub_intp_cpl(&places, way, way));
        zq_bs_make_rat(made.get());
        return made;
    };
    const Spline inner = ring(0.5), outer = ring(0.6);
    std::vector<Spline> arcs;
    SweepCurves curves{.rails = {inner.get(), outer.get()}, .tolerance = 0.01};
    // The arcs stand at 36, 144 and 252 degrees, away from the start of the rings. They are only
    // 0.1 wide, so the tolerance of 0.01 is a tenth of the whole strip and would hide a crease
    // from a check that looks at distances alone.
    for (const int i : {1, 4, 7}) {
        const double x = std::cos(0.2 * kPi * i), y = 0.6 * std::sin(0.2 * kPi * i);
        arcs.push_back(arc({0.5 * x, 0.5 * y, 0}, {0.55 * x, 0.55 * y, 0.05}, {0.6 * x, 0.6 * y, 0}));
        curves.profiles.push_back({arcs.back().get()});
    }
    curves.profiles.push_back(curves.profiles[0]);
    const Swept made = MO_sweep(curves, {.mode = SweepMode::Parameters});
    ASSERT_TRUE(made.surface) << made.message.number;
    for (const double v : {0.2, 0.5, 0.8}) {
        Vector normals[2];
        for (const int end : {0, 1}) zq_eval_srf_n(end, v, made.surface.get(), normals[end].data());
        EXPECT_LT(cross(normals[0], normals[1]).length(), 2e-3) << v;
    }
}

/// Such a rail leaves its profiles, which are still swept.
TEST(Sweep, ProfilesMeetRailsThatWereMadeAnewOnFewSpans) {
    const Spline rails[] = {curve([](double t) { return Point(100 * t, 8 * std::sin(2 * t), 0); }),
                            curve([](double t) { return Point(100 * t, 30 + 5 * t, 6 * t); })};
    std::vector<Spline> arcs;
    SweepCurves curves{.rails = {rails[0].get(), rails[1].get()}};
    for (const double t : {0., 0.2, 0.6, 1.}) {
        const Point from(100 * t, 8 * std::sin(2 * t), 0), to(100 * t, 30 + 5 * t, 6 * t);
        arcs.push_back(arc(from, from + (to - from) * 0.5 + Vector(0, 0, 8), to));
        curves.profiles.push_back({arcs.back().get()});
    }
    // One span can't follow the first rail exactly, so the surface leaves both the rail and the
    // profiles that stand on it. That must not lead to the profiles being taken for missing ones.
    const Swept made = MO_sweep(
        curves, {.mode = SweepMode::Parameters, .isExplicit = true, .railSpans = 1, .profileSpans = 4});
    ASSERT_TRUE(made.surface) << made.message.number;
    // The profiles may be off by as much as the sweep itself reports, with 10 percent to spare. So
    // the reported deviation has to cover them as well.
    for (const Spline& its : arcs) EXPECT_LT(farFrom(*its, *made.surface), 1.1 * made.deviation);
    EXPECT_LT(made.deviation, 0.1);
}

/// Where a fitted ring closes it has a corner that nobody sees.
TEST(Sweep, LeaningProfilesStayWhereAFittedRingCloses) {
    // Fitted without being periodic, so the ends meet in place but not exactly in direction. The
    // sweep has to see through this tiny corner instead of cutting its sections there.
    const Spline ring = curve([](double t) {
        const double angle = 2 * kPi * t;
        return Point(50 * std::cos(angle), 40 * std::sin(angle), 2 * std::sin(2 * angle));
    });
    const Spline first = arc({50, 0, 0}, {60, 0, 5}, {70, 0, 5}),
                 second = arc({-50, 0, 0}, {-60, 0, 8}, {-70, 0, 5});
    const Swept made =
        MO_sweep({.profiles = {{first.get()}, {second.get()}, {first.get()}}, .rails = {ring.get()}}, {});
    ASSERT_TRUE(made.surface);
    // The first profile was also given as the last one, so the edges at u = 0 and u = 1 both have
    // to lie on it. A mitre at the closing would have moved them.
    for (int i = 0; i <= 20; ++i)
        for (const double u : {0., 1.}) EXPECT_LT(offCurve(at(*made.surface, u, i / 20.), *first), 1e-3);
    EXPECT_LT(distance(at(*made.surface, 0, 1), at(*made.surface, 1, 1)), 1e-9);
}

/// Control points that lie on each other: the rail stands still there, but leaves in a direction.
TEST(Sweep, RailsMayStandStillWhereAProfileStands) {
    const Spline profile = line({0, 0, 0}, {0, 30, 0});
    for (const std::array<bool, 2> standsStill : {std::array{true, false}, {false, true}, {true, true}})
        for (const bool isRebuilt : {false, true}) {
            std::vector<Spline> rails;
            for (const int i : {0, 1}) {
                Spline& rail =
                    rails.emplace_back(zq_bld_bs_kn(3, nullptr, nullptr, 0, 3, 1, 0, ZQ_FORM_OPEN, 1));
                const double points[][3] = {{0, 30. * i, 0},
                                            {standsStill[i] ? 0. : 30., 30. * i, 0},
                                            {60, 30. * i, 10},
                                            {100, 30. * i, 0}};
                for (int k = 0; k < 4; ++k) std::copy_n(points[k], 3, rail->cv(k));
            }
            // Both modes are tried, with the rails as they are and rebuilt. The pairs above
            // include one rail that stands still beside one that moves, where their speeds give no
            // common measure at the start.
            for (const SweepMode mode : {SweepMode::Lengths, SweepMode::Direction}) {
                const Swept made = MO_sweep({.profiles = {{profile.get()}},
                                             .rails = {rails[0].get(), rails[1].get()},
                                             .rebuildsRail = {isRebuilt, isRebuilt}},
                                            {.mode = mode, .direction = {0, 0, 1}});
                ASSERT_TRUE(made.surface) << made.message.number;
                for (const Spline& rail : rails) EXPECT_LT(farFrom(*rail, *made.surface), 5e-3);
                EXPECT_LT(farFrom(*profile, *made.surface), 5e-3);
            }
        }
}

TEST(Sweep, MoreKnotsOrAHigherDegreeMakeNoOtherSurface) {
    const Spline rails[] = {
        curve([](double t) { return Point(60 * t, -60 * t * (1 - t), 0); }),
        curve([](double t) { return Point(60 * t, 50 + 25 * t + 60 * t * (1 - t), -20 * t * t); })};
    const auto bump = [](double x, double end, double z, double lean) {
        return drawn(3, {{x, 0, 0}, {x, lean * end, 20}, {x, 0.8 * end, 20}, {x, end, z}});
    };
    const auto roof = [](double x, double end, double z, double ridge) {
        return drawn(1, {{x, 0, 0}, {x, ridge * end, 20}, {x, end, z}});
    };
    struct Case {
        const char* what;
        std::vector<Spline> profiles;
    } cases[5];
    // This bump stands at the far end of the rails: at x = 60 the second one has arrived at y = 75
    // and z = -20. The later cases have their profiles at the start or at both ends.
    cases[0].what = "bump", cases[0].profiles.push_back(bump(60, 75, -20, 0.2));
    cases[1].what = "half round", cases[1].profiles.push_back(arc({0, 0, 0}, {0, 25, 25}, {0, 50, 0}));
    cases[2].what = "roof", cases[2].profiles.push_back(roof(0, 50, 0, 0.2));
    cases[3].what = "two bumps", cases[3].profiles.push_back(bump(0, 50, 0, 0.1));
    cases[3].profiles.push_back(bump(60, 75, -20, 0.7));
    cases[4].what = "two roofs", cases[4].profiles.push_back(roof(0, 50, 0, 0.2));
    cases[4].profiles.push_back(roof(60, 75, -20, 0.7));
    for (const Case& c : cases) {
        // Collects the pointers anew and sweeps what the profiles are at the moment. So it can be
        // called again after one of them was changed in place.
        const auto sweep = [&] {
            SweepCurves curves{.rails = {rails[0].get(), rails[1].get()}};
            for (const Spline& profile : c.profiles) curves.profiles.push_back({profile.get()});
            return MO_sweep(curves, {.mode = SweepMode::Lengths}).surface;
        };
        const auto plain = sweep();
        ASSERT_TRUE(plain) << c.what;
        zq_spline& last = *c.profiles.back();
        const auto compare = [&](const char* change) {
            const auto made = sweep();
            ASSERT_TRUE(made) << c.what << change;
            // The degree and the spans of the changed profile have to arrive in the surface. This
            // excludes that the surfaces agree merely because the profile was simplified before.
            EXPECT_EQ(made->v.degree, last.degree) << c.what << change;
            EXPECT_EQ(made->v.spans, last.spans) << c.what << change;
            double most = 0;
            for (int i = 0; i <= 20; ++i)
                for (int j = 0; j <= 20; ++j)
                    most =
                        std::max(most, distance(at(*made, i / 20., j / 20.), at(*plain, i / 20., j / 20.)));
            // Compared at equal parameters and not by the nearest places. So the parametrization
            // has to stay the same too, and not just the shape.
            EXPECT_LT(most, 1e-6) << c.what << change;
        };
        for (const double share : {0.37, 0.61})
            zq_bs_add_kn(std::lerp(last.start(), last.end(), share), 1, &last);
        compare(" with more knots");
        // The degree is raised on the curve that already has the two knots, so the second
        // comparison covers both changes at once.
        zq_set_deg_bs(&last, last.degree + 1);
        compare(" of a higher degree as well");
    }
}

TEST(Sweep, ARidgeRunsFromCornerToCornerOfUnlikeProfiles) {
    const Spline rails[] = {line({0, 0, 0}, {100, 0, 0}), line({0, 30, 0}, {100, 30, 0})};
    const Spline roof = drawn(1, {{0, 0, 0}, {0, 6, 12}, {0, 30, 0}}),
                 bent = drawn(3, {{100, 0, 0}, {100, 6, 1}, {100, 12, 3}, {100, 20, 12}});
    // The last part is a straight line that goes down from the corner (100, 20, 12). It is raised
    // to degree 3 to match the curve it is joined to, and the ranges 0 to 3 and 3 to 4 make the
    // parameters run on through the corner.
    Spline side = line({100, 20, 12}, {100, 30, 0});
    zq_set_deg_bs(side.get(), 3);
    zq_bs_chv_ln(bent.get(), 0, 3), zq_bs_chv_ln(side.get(), 3, 4);
    zq_spline* rest = side.release();
    ASSERT_EQ(zq_bs_merge(bent.get(), &rest), 0);
    // The corner of the roof lies at its first inner knot, and that of the other profile at three
    // quarters of its range. A straight ridge between them shows that the corners were matched
    // with each other and not equal parameters.
    const Spline ridge = line({0, 6, 12}, {100, 20, 12});
    for (const bool isKept : {false, true}) {
        const Swept made = MO_sweep({.profiles = {{roof.get()}, {.curve = bent.get(), .isRebuilt = !isKept}},
                                     .rails = {rails[0].get(), rails[1].get()}},
                                    {.mode = SweepMode::Lengths});
        ASSERT_TRUE(made.surface);
        // Whether the second profile may be rebuilt or not, both profiles and the ridge have to
        // lie in the surface.
        for (const Spline* inside : {&roof, &bent, &ridge}) EXPECT_LT(farFrom(**inside, *made.surface), 2e-3);
    }
}

/// Where it is cut may lie on a limit between two steps of the search.
TEST(Sweep, AProfileThatTurnsIsCutWhateverItsParameters) {
    for (const double length : {50., 77., 100., 149.})
        for (const auto& [from, to] : {std::pair(0., 1.), {5., 17.}})
            for (const bool isTurned : {false, true}) {
                const Spline profile = line({0, 0, 0}, {0, 40, 0}), first = line({0, 0, 0}, {length, 0, 0}),
                             second = line({0, 25, 0}, {length, 22, 0});
                // The knots are added at eighths while the curves still have the range 0 to 1. The
                // change to other parameters comes afterwards, or these places would lie elsewhere
                // or outside.
                for (const Spline* each : {&first, &second})
                    for (int i = 1; i < 8; ++i) zq_bs_add_kn(i / 8., 1, each->get());
                for (const Spline* each : {&profile, &first, &second}) {
                    if (isTurned) zq_bs_dir_rev(each->get());
                    // The cut starts at 25 of 40, which is a share of 0.625 or exactly 5/8, and
                    // moves to 0.55. Turned round and with a range of 5 to 17, the same place has
                    // other digits, and rounding may put it on either side of a limit.
                    zq_bs_chv_ln(each->get(), from, to);
                }
                const Swept made =
                    MO_sweep({.profiles = {{profile.get()}}, .rails = {first.get(), second.get()}},
                             {.mode = SweepMode::Parameters, .fit = SweepFit::TurnedAndCut});
                ASSERT_TRUE(made.surface) << length << " " << to << isTurned;
                EXPECT_LT(farFrom(*second, *made.surface), 1e-3) << length << " " << to << isTurned;
            }
}

/// Its corners stay as far from the first rail as they were drawn. Where only some sections reach one, that is told.
TEST(Sweep, AProfileThatTurnsIsCutBehindItsCorners) {
    constexpr uint32_t kHasFewSpans = 203;
    // The corner lies 25 away from the first rail, as 20² + 15² = 25². The second part crosses y =
    // 40 at z = 0, where the other rail starts, and goes on far enough for a distance of 45.
    const Spline roof = drawn(1, {{0, 0, 0}, {0, 20, 15}, {0, 60, -15}});
    for (const double end : {45., 30., 20.}) {
        const Spline rails[] = {line({0, 0, 0}, {100, 0, 0}), line({0, 40, 0}, {100, end, 0})};
        const Swept made = MO_sweep({.profiles = {{roof.get()}}, .rails = {rails[0].get(), rails[1].get()}},
                                    {.mode = SweepMode::Parameters, .fit = SweepFit::TurnedAndCut});
        ASSERT_TRUE(made.surface) << end;
        // Ending at y = 20, the rail comes closer than the corner is. The sections there are cut
        // before it, so the corner can't be an edge along the whole surface, and message 203 tells
        // that.
        EXPECT_EQ(made.message.number, end < 25 ? kHasFewSpans : 0) << end;
        for (const double u : {0., 0.3, 0.7, 1.}) {
            // With degree 1 the knot at index 0 is the start and the one at index 1 the first
            // inside, which is where the corner was drawn. As the profile only turns, its distance
            // from the first rail has to remain 25 at any u.
            const Point corner = at(*made.surface, u, made.surface->v.knots[1]);
            if (end > 25) {
                EXPECT_NEAR(std::hypot(corner.y(), corner.z()), 25, 0.01) << end << " at " << u;
            }
        }
    }
}

/// Three control points in one place make a corner, in which the curve comes to rest, also where rounding has moved them apart. What runs
/// along it is the same as on a polyline.
TEST(Sweep, CornersMayBeEqualControlPoints) {
    const Spline sharp = drawn(1, {{0, 0, 0}, {40, 0, 0}, {60, 30, 0}, {110, 30, 0}}),
                 profile = line({0, 0, 0}, {0, 5, 3});
    // Places three control points at each corner, on each other or up to apart from the middle
    // one, along the two sides that meet there. For 5e-8 the first corner has points at x = 40 -
    // 5e-8, at 40, and at y = 5e-8.
    const auto resting = [](double apart) {
        return drawn(3, {{0, 0, 0},
                         {20, 0, 0},
                         {40 - apart, 0, 0},
                         {40, 0, 0},
                         {40, apart, 0},
                         {50, 15, 0},
                         {60, 30 - apart, 0},
                         {60, 30, 0},
                         {60 + apart, 30, 0},
                         {80, 30, 0},
                         {110, 30, 0}});
    };
    const Spline rails[] = {Spline(zq_bs_copy(sharp.get())), resting(0), resting(1e-9), resting(5e-8)};
    std::vector<ZqOwned<zq_surface>> tubes, strips;
    for (const Spline& rail : rails) {
        // The tube gets its rail with the rests taken out beforehand. The sweep below gets the
        // rail as it was drawn and has to cope with them by itself.
        const Spline moving(MC_without_rests(*rail));
        tubes.push_back(MO_tube_surface(*moving, [](double) { return 3.; }).surface);
        strips.push_back(MO_sweep({.profiles = {{profile.get()}}, .rails = {rail.get()}}, {}).surface);
    }
    for (const auto* made : {&tubes, &strips}) {
        // The first rail is the polyline, whose results serve as the measure for the others. It is
        // compared with itself as well, which does no harm.
        const zq_surface* const alongPolyline = (*made)[0].get();
        ASSERT_TRUE(alongPolyline);
        for (const ZqOwned<zq_surface>& each : *made) {
            ASSERT_TRUE(each);
            // Measured in both directions. One alone would accept a surface that covers merely a
            // part of the other, as its places would all lie on that.
            EXPECT_LT(largest(*each, [&](const Point& p) { return offSurface(p, *alongPolyline); }), 1e-3);
            EXPECT_LT(largest(*alongPolyline, [&](const Point& p) { return offSurface(p, *each); }), 1e-3);
        }
    }
}
