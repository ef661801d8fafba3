/*
 * Sweeps a profile along a rail, or fits a surface through sections that a function supplies, and
 * measures the result against shapes known by formula. The helpers build profiles and rails from
 * control points or circles, and a surface is then sampled on a grid or at chosen parameters.
 * Besides the distance, the tests limit the number of spans or control points in several places,
 * so that a fit can't pass by refining without end. Where parts meet, directions on both sides are
 * compared as well.
 */
#include "shapes/sweeps/sections.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

#include "nurbs/curves/conics.h"
#include "nurbs/evaluate/evaluate.h"
#include "shapes/curves/rail_frames.h"
#include "shapes/sweeps/extrude.h"

using qxLinear::Point, qxLinear::Vector;

namespace {

constexpr double kTurn = 2 * std::numbers::pi;

// The points become control points and are not interpolated. There must be more of them than the
// degree: 5 points of degree 1 give 4 spans, 6 points of degree 5 give one.
ZqOwned<zq_spline> spline(int degree, const std::vector<Point>& points) {
    const int spans = static_cast<int>(points.size()) - degree;
    ZqOwned<zq_spline> made(zq_bld_bs_kn(3, nullptr, nullptr, 0, degree, spans, 0, ZQ_FORM_OPEN, 1));
    for (size_t i = 0; i < points.size(); ++i)
        std::copy_n(points[i].data(), 3, made->cv(static_cast<int>(i)));
    return made;
}
ZqOwned<zq_spline> circle(const Point& centre, double radius, const Vector& normal) {
    return ZqOwned<zq_spline>(zq_bs_cir_CrN(centre.data(), radius, normal.data()));
}

/// The largest of what `off` says of places all over the surface, with their parameters and the normal.
template <class Off>
double largest(const zq_surface& s, Off off, int steps = 61) {
    // Signs are dropped, so lying inside the wanted shape counts as much as lying outside. Both
    // ends of each range are sampled, which makes 62 by 62 places for 61 steps.
    double most = 0;
    for (int i = 0; i <= steps; ++i)
        for (int j = 0; j <= steps; ++j) {
            const double u = std::lerp(s.u.start(), s.u.end(), i / double(steps));
            const double v = std::lerp(s.v.start(), s.v.end(), j / double(steps));
            double out[4];
            zq_eval_srf_0(u, v, &s, out);
            most = std::max(most, std::abs(off(Point(out), v)));
        }
    return most;
}

}  // namespace

TEST(Sections, AlongARailWhatTurnsWithItIsExact) {
    // A circle round a circle is a torus, and along a line a cylinder, far off and at any size.
    for (const double size : {0.001, 1.0, 1000.0}) {
        // The ring lies about 10440 * size from the origin. A limit of 1e-9 * size is then near
        // 1e-13 of the coordinates, which leaves room for rounding but not for an approximation,
        // although the sweep is allowed 1e-3 * size.
        const Vector aside(1e4 * size, -3e3 * size, 0);
        const ZqOwned<zq_spline> ring = circle(Point() + aside, 50 * size, {0, 0, 1});
        double start[4];
        zq_eval_bs_0(ring->start(), ring.get(), start);
        Vector way = Vector(0, 0, 1);
        // The ring's axis crossed with its radius at the start gives the tangent there, so the
        // profile stands square to the rail.
        way = cross(way, Point(start) - (Point() + aside));
        const ZqOwned<zq_spline> profile = circle(Point(start), 8 * size, way);
        const Extruded torus =
            MO_extrude_surface(*profile, *ring, ExtrudeForm::Tube, Point(start), 1e-3 * size);
        ASSERT_TRUE(torus.surface);
        // As many spans as the rail has: the sweep was not refined to come within its tolerance.
        EXPECT_EQ(torus.surface->v.spans, ring->spans);
        const auto offTorus = [&](const Point& at, double) {
            const Vector from = at - (Point() + aside);
            // The inner part is the distance from the ring's centre line: at the outermost place,
            // 58 * size from the axis, it is 8 * size and the result is 0.
            return std::hypot(std::hypot(from.x(), from.y()) - 50 * size, from.z()) - 8 * size;
        };
        EXPECT_LT(largest(*torus.surface, offTorus), 1e-9 * size) << size;
    }
}

TEST(Sections, HelixAndPolylineStayAsFarFromTheirRail) {
    std::vector<Point> coil;
    for (int i = 0; i < 60; ++i) coil.emplace_back(40 * std::cos(0.4 * i), 40 * std::sin(0.4 * i), 2.0 * i);
    const ZqOwned<zq_spline> helix = spline(3, coil);
    const RailFrames frames(*helix);
    // The frame at the start places the profile: its centre on the rail, its normal along it.
    const RailFrame first = frames.at(helix->start());
    const ZqOwned<zq_spline> round = circle(first.origin, 5, first.along);
    const Extruded tube = MO_extrude_surface(*round, *helix, ExtrudeForm::Tube, first.origin, 1e-3);
    ASSERT_TRUE(tube.surface);
    const auto offTube = [&](const Point& at, double v) {
        // Sections slide a little: the distance from the rail is what counts.
        double nearest = HUGE_VAL;
        // The surface shares its parameter v with the rail, so a narrow window round v is enough.
        // A step of 0.0005 is less than 0.01 along this rail, so the closest sample is at most
        // about 0.004 aside, which adds some 2e-6 to a distance of 5. The clamp keeps the window
        // on the rail at its ends.
        for (double t = v - 0.05; t < v + 0.05; t += 0.0005) {
            double point[4];
            zq_eval_bs_0(std::clamp(t, helix->start(), helix->end()), helix.get(), point);
            nearest = std::min(nearest, distance(Point(point), at));
        }
        return nearest - 5;
    };
    EXPECT_LT(largest(*tube.surface, offTube), 2e-3);
    // The rail itself has 60 control points, so the tube gets less than three times as many.
    EXPECT_LE(tube.surface->v.cvCount(), 160);

    // A square bar round three corners: all of it lies in the planes of its walls.
    const ZqOwned<zq_spline> bent =
        spline(1, {{0, 0, 0}, {100, 0, 0}, {100, 80, 0}, {100, 80, 60}, {0, 80, 60}});
    const ZqOwned<zq_spline> square =
        spline(1, {{0, -2, -2}, {0, 2, -2}, {0, 2, 2}, {0, -2, 2}, {0, -2, -2}});
    const Extruded bar = MO_extrude_surface(*square, *bent, ExtrudeForm::Tube, Point(), 1e-3);
    ASSERT_TRUE(bar.surface);
    // One span for each of the four legs: corners are mitred and add no rows of their own.
    EXPECT_EQ(bar.surface->v.spans, 4);
    // At the first bend, the wall y = -2 of the leg along x meets the wall x = 102 of the leg
    // along y, so this corner of the profile lands on the crossing of both. At the next bend the
    // leg turns up, and x = 102 stays while y becomes 82.
    EXPECT_LT(distance(Point(bar.surface->cv(0, 1)), Point(102, -2, -2)), 1e-12);
    EXPECT_LT(distance(Point(bar.surface->cv(0, 2)), Point(102, 82, -2)), 1e-12);
}

/// Round a slot, of which the straight sides may be short: at the knots between them and its arcs nothing turns, and no side costs the
/// others spans.
TEST(Sections, PartsOfARingRunOnIntoEachOther) {
    constexpr double kRadius = 50;
    const ZqOwned<zq_spline> section = spline(1, {{0, 0, 0}, {0, 0, 1}});
    for (const double straight : {30., 1.}) {
        // Parameters are lengths along the slot. With sides of 30 an arc is about 157.1 long, the
        // joints lie near 78.5, 108.5, 265.6 and 295.6, and the whole is about 374.2.
        const double arc = kTurn / 2 * kRadius, whole = 2 * (arc + straight);
        // It begins in the middle of an arc.
        const std::vector<double> joints = {arc / 2, arc / 2 + straight, 1.5 * arc + straight,
                                            1.5 * arc + 2 * straight};
        // The rail tells by its knots where the parts meet: each joint is repeated 5 times, as
        // often as the degree. The 21 spans include empty ones, and 5 have a length. That takes 30
        // knots: 5 at each end and 20 between them.
        ZqOwned<zq_spline> rail(zq_bld_bs(1, nullptr, nullptr, 0, 5, 21, 0, ZQ_FORM_OPEN));
        rail->knots.assign(5, 0);
        for (const double joint : joints) rail->knots.insert(rail->knots.end(), 5, joint);
        rail->knots.insert(rail->knots.end(), 5, whole);
        const auto placeAt = [&](double way) {
            if (way > joints[0] && way < joints[1]) return Point(joints[0] + straight / 2 - way, kRadius, 0);
            if (way > joints[2] && way < joints[3]) return Point(way - joints[2] - straight / 2, -kRadius, 0);
            const bool isBehind = way >= joints[1] && way <= joints[2];
            // Joints belong to the arcs, since the tests for the sides above are strict. The front
            // arc is split by the start: past the last joint, way - whole is negative and grows to
            // 0, so both ends of the ring give the same point, (65, 0) for sides of 30.
            const double angle = isBehind ? kTurn / 4 + (way - joints[1]) / kRadius
                                          : (way < joints[1] ? way : way - whole) / kRadius;
            return Point((isBehind ? -0.5 : 0.5) * straight + kRadius * std::cos(angle),
                         kRadius * std::sin(angle), 0);
        };
        // One point is written for each of the section's two control points, foot first. They are
        // 5 apart although the section itself is 1 high, so places come from here.
        Sections sections{*section, [&](double way, double* points) {
                              const Point foot = placeAt(way), top = foot + Vector(0, 0, 5);
                              std::copy_n(foot.data(), 3, points), std::copy_n(top.data(), 3, points + 3);
                              return true;
                          }};
        // The rail is handed over as a bare pointer and must outlive the fit.
        sections.to = whole, sections.closed = true, sections.rail = rail.get();
        const SectionFit fit = fitSections(sections, {1e-3, 0, 0, 0}, 60);
        ASSERT_TRUE(fit.surface);
        EXPECT_LT(fit.deviation, 1e-3) << straight;
        for (const double joint : joints) {
            Vector ways[2];
            for (const int i : {0, 1}) {
                double P[3], across[3];
                // Directions are taken a hair before and after the joint. The slot itself turns by
                // no more than about 4e-11 over that distance, so a difference near 1e-6 would be
                // a kink in the surface.
                zq_eval2_1(0, joint + (i ? 1e-9 : -1e-9), fit.surface.get(), P, across, ways[i].data());
                EXPECT_LT(distance(Point(P), placeAt(joint)), 1e-6) << straight << " " << joint;
                ways[i].normalize();
            }
            EXPECT_LT((ways[1] - ways[0]).length(), 1e-6) << straight << " " << joint;
        }

        // Nor does it where a ring begins with an arc and ends with a side.
        const double start = joints[1];
        const Sections shifted{*section,
                               [&](double way, double* points) {
                                   // Starting at the second joint, parameters beyond the whole go
                                   // round to the front: with sides of 30, a way of 300 becomes
                                   // about 408.5 and then 34.4. The lambda refers to `sections`,
                                   // which must stay alive while `shifted` is used.
                                   const double far = start + way;
                                   return sections.at(far > whole ? far - whole : far, points);
                               },
                               0, whole};
        const SectionFit open = fitSections(shifted, {1e-3, 0, 0, 0}, 200);
        ASSERT_TRUE(open.surface);
        Vector ways[2];
        for (const int i : {0, 1}) {
            double P[3], across[3];
            zq_eval2_1(0, i * whole, open.surface.get(), P, across, ways[i].data());
            ways[i].normalize();
        }
        EXPECT_LT((ways[1] - ways[0]).length(), 1e-6) << straight;
    }
}

TEST(Sections, ControlPointsInOnePlaceAreACorner) {
    // Three equal control points in a row force a cubic through that point, so the curve turns
    // sharply at (30, 0, 0) although its knots are single there.
    const ZqOwned<zq_spline> bent =
        spline(3, {{0, 0, 0}, {10, 0, 0}, {30, 0, 0}, {30, 0, 0}, {30, 0, 0}, {30, 20, 0}, {30, 40, 0}});
    const ZqOwned<zq_spline> square =
        spline(1, {{0, -2, -2}, {0, 2, -2}, {0, 2, 2}, {0, -2, 2}, {0, -2, -2}});
    const Extruded bar = MO_extrude_surface(*square, *bent, ExtrudeForm::Tube, Point(), 1e-3);
    ASSERT_TRUE(bar.surface);
    EXPECT_LE(bar.surface->v.cvCount(), 12);
    const auto offWalls = [](const Point& p, double) {
        // Near the bend and beyond it, the walls of either leg will do; before it, those of the
        // first leg alone. At (32, 20, 0) the wall x = 32 gives 0.
        const double aside = p.x() > 28 - p.y() && p.y() > -2
                                 ? std::min(std::abs(std::abs(p.x() - 30) - 2), std::abs(std::abs(p.y()) - 2))
                                 : std::abs(std::abs(p.y()) - 2);
        return std::min(std::abs(std::abs(p.z()) - 2), aside);
    };
    EXPECT_LT(largest(*bar.surface, offWalls), 2e-3);
}

TEST(Sections, RoundsBetweenPlanesMeetTheirContacts) {
    // A ball of growing radius rolls along the edge of two planes at right angles: sections are known, sides are met at an angle of 0.
    const ZqOwned<zq_spline> quintic = spline(5, std::vector<Point>(6));
    const auto at = [](double t, double* out) {
        // The radius goes from 10 up to 13 near t = 31 and down to 7 near t = 94, so the sections
        // both grow and shrink along the way.
        const double r = 10 + 3 * std::sin(t / 20), a = r * 0.34,
                     b = r * 0.06;  // leaves straight, and bends a little later
        const Point points[] = {{r, 0, t},     {r - a, 0, t}, {r - 2 * a + b, b, t}, {b, r - 2 * a + b, t},
                                {0, r - a, t}, {0, r, t}};
        // Each copy returns the place after its last number, so the six points fill 18 numbers and
        // the last one begins at 15.
        for (const Point& p : points) out = std::copy_n(p.data(), 3, out);
        return true;
    };
    const SectionFit fit = fitSections({.section = *quintic, .at = at, .to = 100},
                                       {.gap = 1e-3, .angle = qxLinear::toRadians(0.01), .curvature = 0.01});
    ASSERT_TRUE(fit.surface);
    EXPECT_LE(fit.deviation, 1e-3);
    EXPECT_LE(fit.surface->v.cvCount(), 20);
    double gap = 0, lean = 0;
    for (double v = 0; v <= 100; v += 0.37) {
        double point[3], normal[3], wanted[18];
        at(v, wanted);
        zq_eval_srf_0_n(fit.surface->u.start(), v, fit.surface.get(), point, normal);
        gap = std::max(gap, distance(Point(point), Point(wanted)));
        // The first contact lies in the plane y = 0, so the normal should have no x or z. What it
        // has of them is the sine of its lean, practically the angle in radians at this size. At
        // the other end the plane is x = 0.
        lean = std::max(lean, std::hypot(normal[0], normal[2]));
        zq_eval_srf_0_n(fit.surface->u.end(), v, fit.surface.get(), point, normal);
        gap = std::max(gap, distance(Point(point), Point(wanted + 15)));
        lean = std::max(lean, std::hypot(normal[1], normal[2]));
    }
    EXPECT_LT(gap, 1e-3);
    EXPECT_LT(lean, qxLinear::toRadians(0.01));
}
