/*
 * Checks offsets of curves that are given in the parameters of a surface but measured in space,
 * along that surface. Most tests build a surface and a 2D spline on it, call MO_cos_offset_spline,
 * and carry the result back into space to measure it. What they measure is held against a formula,
 * against a search for the nearest place of the old curve, or against MC_offset_bs of the same
 * shape laid out flat. A null result means that nothing is left; otherwise the pieces form a ring
 * that begins at "first". The last test makes the offset in a scene and undoes it.
 */
#include "geometry/on_surfaces/offset_on_surface.h"

#include <span>

#include "../nurbs/surface_fixtures.h"
#include "../scene/scene.h"
#include "nurbs/closest/closest.h"
#include "nurbs/closest/pullback.h"
#include "nurbs/curves/conics.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/measure.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/rings.h"
#include "nurbs/surfaces/primitives.h"
#include "scene/edits.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "shapes/regions/curves_on_surface.h"
#include "universe/universe.h"

using namespace surface_tests;

namespace {

const double O[] = {0, 0, 0};

/// A share of a surface's parameters.
struct Uv {
    double u, v;
};

// A higher degree leaves the line where it is but makes it a cubic instead of a polyline, so one
// helper serves tests of both kinds.
ZqOwned<zq_spline> line(double u0, double v0, double u1, double v1, int degree = 3) {
    const double from[] = {u0, v0}, to[] = {u1, v1};
    ZqOwned<zq_spline> made(zq_bs_line_2pt(from, to, 2));
    zq_set_deg_bs(made.get(), degree);
    return made;
}

}  // namespace

TEST(OffsetOnSurface, KeepsItsDistanceOverASphere) {
    // What lies at a distance from the equator is a smaller circle.
    const Surface sphere(zq_srf_sph(O, 3));
    const double middle = (sphere->v.start() + sphere->v.end()) / 2;
    const auto equator = line(0.5, middle, 5, middle);
    for (const auto way : {MO_CosOffset::AlongParameters, MO_CosOffset::Straight})
        for (const double distance : {1.2, -1.2}) {
            // Starts far above the tolerance, so the check below fails if the call doesn't write
            // it.
            double off = 1;
            const auto made = MO_cos_offset_spline(
                equator.get(), *sphere, {.way = way, .distance = distance, .tolerance = 1e-5}, &off);
            ASSERT_TRUE(made && made->pieces == 1);
            EXPECT_LE(off, 1e-5);
            for (int i = 0; i <= 50; ++i) {
                double uv[2], P[3];
                zq_eval_bs_0(std::lerp(made->first->start(), made->first->end(), i / 50.0), made->first, uv);
                zq_eval_srf_0(uv[0], uv[1], sphere.get(), P);
                // A way of d along a meridian from the equator turns by d / 3 on this radius of 3,
                // which gives the height: 3 sin 0.4 = 1.168 for 1.2. The sign counts too, as a
                // positive distance has to lie to the left of the curve, here above the equator.
                EXPECT_NEAR(P[2], 3 * std::sin(distance / 3), 3e-5);
            }
        }
    // Beside any other line, the nearest place of that is at the distance.
    const auto slanted = line(1, middle - 0.5, 3, middle + 0.6);
    const auto made =
        MO_cos_offset_spline(slanted.get(), *sphere, {.distance = 0.5, .tolerance = 1e-5, .spanFactor = 60});
    ASSERT_TRUE(made);
    // Leaves out the first and last fifth of the offset, and compares its middle with 2001 places
    // of the slanted line.
    for (int i = 10; i <= 40; ++i) {
        double uv[2], P[3], Q[3], least = 10;
        zq_eval_bs_0(std::lerp(made->first->start(), made->first->end(), i / 50.0), made->first, uv);
        zq_eval_srf_0(uv[0], uv[1], sphere.get(), P);
        for (int k = 0; k <= 2000; ++k) {
            zq_eval_bs_0(std::lerp(slanted->start(), slanted->end(), k / 2000.0), slanted.get(), uv);
            zq_eval_srf_0(uv[0], uv[1], sphere.get(), Q);
            // Turns the straight distance into the way over the sphere: a chord c belongs to an
            // arc of 2r asin(c / 2r), with 2r = 6. For an arc of 0.5 the chord is 0.4994, which
            // the tolerance of 1e-4 would already tell apart.
            least = std::min(least, 6 * std::asin(zq_v_dist(P, Q, 3) / 6));
        }
        EXPECT_NEAR(least, 0.5, 1e-4);
    }
    EXPECT_FALSE(MO_cos_offset_spline(nullptr, *sphere, {.distance = 1}));
}

TEST(OffsetOnSurface, WhatHasNoRoomIsGone) {
    // A plane with parameters that run unevenly, and an ellipse with sharp bends
    const double A[] = {0, 0, 0}, B[] = {0, 10, 0}, C[] = {40, 0, 0}, D[] = {40, 10, 0};
    const Surface plane(zq_srf_bilin(A, B, C, D));
    // In shares of the parameters these half axes are 0.125 of 40 and 0.2 of 10, so 5 and 2 in
    // space, the same as those of the flat ellipse below. Both begin at an angle of 0.3, away from
    // the sharp ends.
    const double centre[] = {0.5 * plane->u.end(), 0.5 * plane->v.end()}, a[] = {0.125 * plane->u.end(), 0},
                 b[] = {0, 0.2 * plane->v.end()}, flat[] = {20, 5, 0}, long5[] = {5, 0, 0},
                 short2[] = {0, 2, 0};
    const ZqOwned<zq_spline> onPlane(zq_bs_ell(centre, a, b, 0.3, 0.3 + 2 * M_PI, 2)),
        inPlane(zq_bs_ell(flat, long5, short2, 0.3, 0.3 + 2 * M_PI));
    // The ellipses run counterclockwise, so positive distances go inward. At its ends the ellipse
    // has a radius of only 2 * 2 / 5 = 0.8, so from 1.0 on the plain offset would cross itself
    // there and has to be cut.
    for (const double distance : {-1.0, 0.5, 1.0, 1.8, 2.1, 6.0}) {
        const auto made =
            MO_cos_offset_spline(onPlane.get(), *plane, {.distance = distance, .spanFactor = 50});
        const auto expected = MC_offset_bs(inPlane.get(), {.distance = distance, .spanFactor = 50});
        // The ellipse is 2 from its centre line at the widest place: 1.8 leaves something, 2.1 and
        // 6.0 don't.
        ASSERT_EQ(made != nullptr, distance < 2) << distance;
        if (!made) continue;
        EXPECT_EQ(made->pieces, 1);
        EXPECT_TRUE(zq_q_bs_clsd(made->first));
        EXPECT_NEAR(MO_uv_curve_length(made->first, plane.get(), made->first->start(), made->first->end()),
                    zq_len_crv(expected.get(), 1e-6), 0.02);
    }
}

/// At half its width a window would be a line that runs there and back.
TEST(OffsetOnSurface, AtHalfItsWidthNothingIsLeftOfAWindow) {
    const double u[] = {100, 0, 0}, v[] = {0, 100, 0};
    const Surface plane(zq_srf_pln(O, u, v));
    const double scale = (plane->u.end() - plane->u.start()) / 100;
    const ZqOwned<zq_spline> window(zq_bld_bs_kn(2, nullptr, nullptr, 0, 1, 4, 0, ZQ_FORM_OPEN, 1));
    // Five points make the four sides, the last point being the first again, since the spline
    // itself is built as an open one. The window is 10 wide and 20 high and runs counterclockwise,
    // so it shrinks with a positive distance.
    std::ranges::transform(std::array{20, 20, 30, 20, 30, 40, 20, 40, 20, 20}, window->cvs.begin(),
                           [=](int place) { return place * scale; });
    for (const auto connection : {CONNECT_DIRECTLY, CONNECT_STRAIGHT, CONNECT_ROUND})
        for (const double distance : {4.5, 4.9999, 5.}) {
            // At 4.5 a ring 1 wide and 11 high is left. At 4.9999 it would be only 0.0002 wide,
            // and that has to count as nothing just as 5 does, whatever the connection.
            const auto made =
                MO_cos_offset_spline(window.get(), *plane, {.distance = distance, .connection = connection});
            EXPECT_EQ(made != nullptr, distance < 4.9) << distance << " by connection " << connection;
        }
}

TEST(OffsetOnSurface, GoesRoundCornersAsInThePlane) {
    const double A[] = {0, 0, 0}, B[] = {0, 10, 0}, C[] = {40, 0, 0}, D[] = {40, 10, 0};
    const Surface plane(zq_srf_bilin(A, B, C, D));
    const double u = plane->u.end() / 40, v = plane->v.end() / 10, knots[] = {0, 1};
    // 4 long to the right and back, in a single span; then a drop that bends sharply next to its tip.
    const double line[] = {12, 5, 20, 5, 12, 5}, drop[] = {12, 5, 13, 8, 30, 5, 30, 5, 13, 2, 12, 5};
    // Each shape is a single span, so its degree is one less than its number of points: 2 for the
    // line there and back, 5 for the drop. The line's middle control point is at 20, but the curve
    // turns at (12 + 2 * 20 + 12) / 4 = 16.
    for (const std::span<const double> shape : {std::span<const double>(line), std::span<const double>(drop)})
        for (const double distance : {1.0, -1.0}) {
            std::vector<double> points(shape.begin(), shape.end()), flat;
            for (size_t i = 0; i < points.size(); i += 2) {
                flat.insert(flat.end(), {points[i], points[i + 1], 0});
                // The flat copy has to be taken before this step, which turns places in space into
                // parameters of the plane.
                points[i] *= u, points[i + 1] *= v;
            }
            const int degree = static_cast<int>(shape.size()) / 2 - 1;
            const ZqOwned<zq_spline> onPlane(zq_bs_data(2, degree, 1, 0, knots, points.data())),
                inPlane(zq_bs_data(3, degree, 1, 0, knots, flat.data()));
            const auto made = MO_cos_offset_spline(
                onPlane.get(), *plane, {.distance = distance, .spanFactor = 50, .connection = CONNECT_ROUND});
            const auto expected = MC_offset_bs(
                inPlane.get(), {.distance = distance, .spanFactor = 50, .connection = CONNECT_ROUND});
            ASSERT_TRUE(made && expected && made->pieces == 1) << degree << " " << distance;
            EXPECT_TRUE(zq_q_bs_clsd(made->first));
            const double length = zq_len_crv(expected.get(), 1e-6);
            EXPECT_NEAR(
                MO_uv_curve_length(made->first, plane.get(), made->first->start(), made->first->end()),
                length, 0.02);
            // The way there and back is 8 long, and half a circle of radius 1 goes round each tip,
            // so the offset measures 8 + 2 pi = 14.28 to either side. The drop has no such formula
            // and is compared with the flat offset only.
            EXPECT_TRUE(degree > 2 || std::abs(length - 8 - 2 * M_PI) < 0.02) << length;
        }
}

/// Round the pipe it is farther than straight through it, and corners are as far from a side there as from one along it.
TEST(OffsetOnSurface, RectanglesOnPipesKeepTheirCorners) {
    const double top[] = {400, 0, 0};
    const Surface pipe(zq_srf_cyl(O, top, 500));
    // All four sides are straight in the parameters. Distances must be taken over the surface: on
    // a radius of 500 an arc of 0.2 radians is 100 long but 99.83 straight through, and that
    // difference is more than the check of the length allows.
    const double corners[] = {1.4, 100, 1.6, 100, 1.6, 300, 1.4, 300, 1.4, 100};
    const ZqOwned<zq_spline> rectangle(zq_bld_bs_kn(2, nullptr, nullptr, 0, 1, 4, 0, ZQ_FORM_OPEN, 1));
    std::ranges::copy(corners, rectangle->cvs.begin());
    zq_set_deg_bs(rectangle.get(), 3);
    const auto lengthOf = [&](const zq_spline* piece) {
        return MO_uv_curve_length(piece, pipe.get(), piece->start(), piece->end());
    };
    for (const double distance : {10, 30, 40}) {
        double off = 1;
        const auto made = MO_cos_offset_spline(
            rectangle.get(), *pipe, {.distance = distance, .tolerance = 1e-3, .spanFactor = 50}, &off);
        ASSERT_TRUE(made) << distance;
        EXPECT_LT(off, 1e-3) << distance;
        double length = 0;
        zq_for_ring(made->first, [&](const zq_spline* piece) { length += lengthOf(piece); });
        // Moving the sides inward by d shortens each of the four by 2d, so the whole outline loses
        // 8d, or 80 for a distance of 10. That holds only if the corners stay sharp, as rounding
        // would shorten it further. The sum runs over the ring, so the number of pieces is left
        // open.
        EXPECT_NEAR(length, lengthOf(rectangle.get()) - 8 * distance, 0.01) << distance;
    }
}

TEST(OffsetOnSurface, PolylinesKeepTheirCorners) {
    const double P[] = {1, 0, 0}, Q[] = {0, 2, 0};
    const Surface plane(zq_srf_pln(O, P, Q));
    ZqOwned<zq_spline> corner(zq_bld_bs_kn(2, nullptr, nullptr, 0, 1, 2, 0, ZQ_FORM_OPEN, 1));
    const double points[] = {0.1, 0.1, 0.9, 0.1, 0.9, 0.9}, u1 = plane->u.end(), v1 = plane->v.end();
    // Even places are u and odd ones v. The plane is 1 wide and 2 high, so the corner at shares
    // 0.9 and 0.1 is at x = 0.9, y = 0.2 in space.
    for (int i = 0; i < 6; ++i) corner->cvs[i] = points[i] * (i % 2 ? v1 : u1);
    double off = 1;
    const auto made = MO_cos_offset_spline(corner.get(), *plane, {.distance = 0.05}, &off);
    ASSERT_TRUE(made);
    EXPECT_LT(off, 1e-9);
    // A polyline on a plane has an exact polyline as its offset, which is why the error above must
    // be next to nothing too.
    EXPECT_EQ(made->first->degree, 1);
    double at[3];
    zq_eval_srf_0(made->first->cv(1)[0], made->first->cv(1)[1], plane.get(), at);
    // The corner turns left and the offset lies on its left, so the new corner is 0.05 back in x
    // and 0.05 up in y: 0.9 - 0.05 and 0.2 + 0.05. Equal steps in the parameters would miss it, as
    // v covers twice as much as u in shares.
    EXPECT_NEAR(at[0], 0.85, 1e-9);
    EXPECT_NEAR(at[1], 0.25, 1e-9);
}

/// Beside a straight line in the parameters its offset is a curve there, wherever the surface isn't even.
TEST(OffsetOnSurface, PolylinesKeepTheirDistanceOnPanels) {
    // 100 by 60, narrower at one end, and bent both ways
    const Surface panel(zq_bld_srf_Bez(3, 3, 3, 0));
    for (int i = 0; i < 4; ++i)
        for (int j = 0; j < 4; ++j) {
            // Across, the control points go from -30 to 30 at i = 0 and from -16.5 to 16.5 at i =
            // 3, so equal steps in v mean different lengths along the panel.
            const double x = 100. / 3 * i, y = (j - 1.5) * (20 - 3. * i);
            const double place[] = {x, y, 4e-3 * x * (100 - x) - 5e-3 * y * y};
            std::copy_n(place, 3, panel->cv(i, j));
        }
    const Surface ball(zq_srf_sph(O, 30));
    // The corner is offset toward its inner side, where even a sharp one keeps the distance to
    // both lines; on the outer side its tip would be farther away. The corner that comes twice
    // makes a side without length, and so without a direction to step aside from.
    const struct {
        const char* name;
        const zq_surface& surface;
        std::vector<Uv> corners;
        double distance;
    } cases[] = {
        {"along u", *panel, {{0, 0.4}, {1, 0.4}}, 5},
        {"along v", *panel, {{0.6, 0}, {0.6, 1}}, 5},
        {"along v, to the other side", *panel, {{0.6, 0}, {0.6, 1}}, -5},
        {"aslant", *panel, {{0.2, 0.1}, {0.8, 0.7}}, 5},
        {"round a corner", *panel, {{0.2, 0.2}, {0.8, 0.2}, {0.8, 0.8}}, 5},
        {"with a corner that comes twice", *panel, {{0.2, 0.2}, {0.2, 0.2}, {0.8, 0.3}}, 5},
        {"on a ball", *ball, {{0.3, 0.4}, {0.6, 0.6}}, 5},
    };
    for (const auto& [name, surface, corners, distance] : cases) {
        const ZqOwned<zq_spline> line(
            zq_bld_bs_kn(2, nullptr, nullptr, 0, 1, int(corners.size()) - 1, 0, ZQ_FORM_OPEN, 1));
        for (size_t i = 0; i < corners.size(); ++i) {
            line->cv(int(i))[0] = std::lerp(surface.u.start(), surface.u.end(), corners[i].u);
            line->cv(int(i))[1] = std::lerp(surface.v.start(), surface.v.end(), corners[i].v);
        }
        double off = 1;
        const auto made = MO_cos_offset_spline(
            line.get(), surface, {.distance = distance, .tolerance = 1e-3, .spanFactor = 100}, &off);
        ASSERT_TRUE(made && made->pieces == 1) << name;
        EXPECT_LE(off, 1e-3) << name;
        zq_spline* drawn = nullptr;
        // The nearest place is sought on the curve as drawn in space, within 1e-5, and not on the
        // line in the parameters, where lengths mean nothing. The search gets the spline that
        // "owned" keeps alive until the end of this pass.
        ASSERT_EQ(rma_pushforward(&surface, line.get(), 1e-5, &drawn), 0);
        const ZqOwned<zq_spline> owned(drawn);
        const nurbs::CurveSearch search(drawn);
        for (int i = 0; i <= 100; ++i) {
            double uv[2], P[3];
            nurbs::CurvePoint nearest;
            zq_eval_bs_0(std::lerp(made->first->start(), made->first->end(), i / 100.), made->first, uv);
            zq_eval_srf_0(uv[0], uv[1], &surface, P);
            ASSERT_TRUE(search.closest(P, nearest));
            // The chord is a little shorter than the way on the surface.
            EXPECT_NEAR(nearest.distance, 5, 0.015) << name << " at " << i;
        }
    }
}

/// What is left of polylines where the distance is more than they have room for.
TEST(OffsetOnSurface, LettersHaveWhatTheyHaveInThePlane) {
    const double A[] = {0, 0, 0}, B[] = {0, 20, 0}, C[] = {40, 0, 0}, D[] = {40, 20, 0};
    const Surface plane(zq_srf_bilin(A, B, C, D));
    const std::vector<std::array<double, 2>> corner{{10, 5},  {24, 5},  {24, 10}, {15, 10},
                                                    {15, 17}, {10, 17}, {10, 5}},
        letterE{{10, 5},  {18, 5},  {18, 7},  {12, 7},  {12, 9},  {16, 9}, {16, 11},
                {12, 11}, {12, 13}, {18, 13}, {18, 15}, {10, 15}, {10, 5}},
        pocket{{10, 5}, {20, 5},  {20, 15}, {16, 15}, {16, 13}, {18, 13}, {18, 7},
               {12, 7}, {12, 13}, {14, 13}, {14, 15}, {10, 15}, {10, 5}};
    // All three run counterclockwise, so positive distances go into the shape. The arms of the E
    // are 2 wide and have no room for 1.3. Outward by 1.3 the mouth of the pocket, also 2 wide,
    // closes, while its 6 by 6 hollow still has room for a separate square of 3.4, so more than
    // one piece can come out.
    for (const auto& corners : {corner, letterE, pocket})
        for (const double distance : {0.5, 1.3, 3., -0.5, -1.3, -2.2})
            for (const MO_Connection how : {CONNECT_STRAIGHT, CONNECT_ROUND}) {
                const int sides = int(corners.size()) - 1;
                const ZqOwned<zq_spline> flat(
                    zq_bld_bs_kn(3, nullptr, nullptr, 0, 1, sides, 0, ZQ_FORM_OPEN, 1)),
                    onPlane(zq_bld_bs_kn(2, nullptr, nullptr, 0, 1, sides, 0, ZQ_FORM_OPEN, 1));
                for (int i = 0; i <= sides; ++i) {
                    std::copy_n(corners[i].data(), 2, flat->cv(i));
                    onPlane->cv(i)[0] = corners[i][0] * plane->u.end() / 40;
                    onPlane->cv(i)[1] = corners[i][1] * plane->v.end() / 20;
                }
                const auto made =
                    MO_cos_offset_spline(onPlane.get(), *plane, {.distance = distance, .connection = how});
                const auto expected = MC_offset_bs(flat.get(), {.distance = distance, .connection = how});
                SCOPED_TRACE(testing::Message() << sides << " sides, by " << distance << ", " << how);
                // Both have to agree on whether anything is left before pieces and lengths can be
                // compared.
                ASSERT_EQ(made != nullptr, expected != nullptr);
                if (!made) continue;
                EXPECT_EQ(made->pieces, expected->pieces);
                double length = 0;
                zq_for_ring(made->first, [&](const zq_spline* piece) {
                    length += MO_uv_curve_length(piece, plane.get(), piece->start(), piece->end());
                });
                EXPECT_NEAR(length, zq_len_crv(expected.get(), 1e-6), 0.02);
            }
}

/// Also where the parameters are faster in one direction than in the other.
TEST(OffsetOnSurface, RoundCornersKeepTheirDistance) {
    const double from[] = {0, 0, 0}, to[] = {0, 0, 100};
    const Surface pipe(zq_srf_cyl(from, to, 50));
    const double corners[] = {0.2, 30, 0.8, 30, 0.8, 70, 0.2, 70, 0.2, 30};
    const ZqOwned<zq_spline> window(zq_bld_bs_kn(2, nullptr, nullptr, 0, 1, 4, 0, ZQ_FORM_OPEN, 1));
    std::ranges::copy(corners, window->cvs.begin());
    zq_set_deg_bs(window.get(), 3);
    const auto made = MO_cos_offset_spline(window.get(), *pipe,
                                           {.distance = -10, .spanFactor = 50, .connection = CONNECT_ROUND});
    ASSERT_TRUE(made && made->pieces == 1);
    // Laid out flat
    const auto placeAt = [&](const zq_spline& curve, double share) {
        double uv[3], P[3];
        zq_eval_bs_0(std::lerp(curve.start(), curve.end(), share), &curve, uv);
        zq_eval_srf_0(uv[0], uv[1], pipe.get(), P);
        // Unrolls the pipe: the angle times the radius of 50 is the way round, and z is the way
        // along. The window and its offset stay far from the angle of pi, where atan2 would jump.
        return qxLinear::Point(50 * std::atan2(P[1], P[0]), P[2], 0);
    };
    // The four sides have equal shares of the spline, so half of it ends at the third corner,
    // opposite the first.
    const qxLinear::Point low = placeAt(*window, 0), high = placeAt(*window, 0.5);
    for (int i = 0; i <= 400; ++i) {
        const qxLinear::Point place = placeAt(*made->first, i / 400.);
        // How far a place lies beyond the rectangle in each direction, or 0 if it is within its
        // range. Beside a side only one of the two counts; round a corner both do, so 6 and 8
        // beyond make the 10 that is asked.
        const double x = std::max({low.x() - place.x(), place.x() - high.x(), 0.}),
                     y = std::max({low.y() - place.y(), place.y() - high.y(), 0.});
        EXPECT_NEAR(std::hypot(x, y), 10, 2e-3) << i;
    }
}

/// Both sides of a corner run straight on over the surface until they meet. Where a pole is in their way, it is round.
TEST(OffsetOnSurface, SharpCornersKeepTheirDistanceOnBalls) {
    constexpr double kRadius = 50;
    const Surface ball(zq_srf_sph(O, kRadius));
    const auto placesOf = [&](const zq_spline& curve) {
        std::vector<qxLinear::Vector> places;
        constexpr int kInSpan = 100;
        for (int i = 0; i < kInSpan * curve.spans; ++i) {
            // Finds the start of the span that i falls into; the knots before index degree - 1
            // begin no span. For i = 250 that is the third span, halfway. Going by spans puts
            // samples on each stretch, however short, but leaves out the last point of the curve.
            const double* const knot = &curve.knots[curve.degree - 1 + i / kInSpan];
            double uv[3], P[3];
            zq_eval_bs_0(std::lerp(knot[0], knot[1], double(i % kInSpan) / kInSpan), &curve, uv);
            zq_eval_srf_0(uv[0], uv[1], ball.get(), P);
            places.emplace_back(P);
        }
        return places;
    };
    struct Case {
        double distance, top;
        int spans;
    };
    // Few do where the ways over the surface cross one of its knots.
    for (const auto& [distance, top, spans] :
         {Case{5, 0.6, 38}, Case{15, 0.6, 54}, Case{25, 0.6, 63}, Case{30, 0.942, 91}}) {
        const ZqOwned<zq_spline> window(zq_bld_bs_kn(2, nullptr, nullptr, 0, 1, 4, 0, ZQ_FORM_OPEN, 1));
        std::ranges::copy(std::array{2., 0., 3., 0., 3., top, 2., top, 2., 0.}, window->cvs.begin());
        const std::vector<qxLinear::Vector> sides = placesOf(*window);
        const auto made =
            MO_cos_offset_spline(window.get(), *ball, {.distance = -distance, .spanFactor = 50});
        ASSERT_TRUE(made && made->pieces == 1) << distance;
        // An upper limit, so fewer spans pass, but a curve broken up more finely than this
        // doesn't.
        EXPECT_LE(made->first->spans, spans) << distance;
        double least = HUGE_VAL, most = 0;
        for (const qxLinear::Vector& place : placesOf(*made->first)) {
            double straight = HUGE_VAL;
            for (const qxLinear::Vector& side : sides) straight = std::min(straight, (place - side).length());
            const double along = 2 * kRadius * std::asin(straight / (2 * kRadius));
            least = std::min(least, along), most = std::max(most, along);
        }
        EXPECT_NEAR(least, distance, 0.01);
        // The tip of a right-angled corner is the far end of an arc m at 45 degrees to both sides,
        // and on a sphere sin(d / r) = sin(m / r) sin 45°. For d = 5 this gives 7.08, slightly
        // more than the 7.07 of a flat corner. No place may be farther than that, and none nearer
        // than d.
        EXPECT_NEAR(most, kRadius * std::asin(std::sqrt(2) * std::sin(distance / kRadius)), 0.01);
    }
}

TEST(OffsetOnSurface, TellsHowNearItComesWhereItIsCut) {
    // It bends too sharply at its end. What is left there stands a bit longer than it should.
    const Surface sphere(zq_srf_sph(O, 10));
    const ZqOwned<zq_spline> curve(zq_bld_bs_kn(2, nullptr, nullptr, 0, 3, 3, 0, ZQ_FORM_OPEN, 1));
    const double points[] = {1.04086, 0.186069, 1.49769, 0.0854548, 2.28774, 0.311673,
                             2.79808, 0.49725,  3.25795, -0.475502, 3.21178, -0.30495};
    std::ranges::copy(points, curve->cvs.begin());
    // Here the error starts at 0, so a shortfall that the call doesn't report fails the first
    // check below.
    double off = 0, uv[2], end[3];
    const auto made =
        MO_cos_offset_spline(curve.get(), *sphere, {.distance = 0.271, .tolerance = 0.002}, &off);
    ASSERT_TRUE(made);
    zq_spline* inSpace = nullptr;
    ASSERT_EQ(rma_pushforward(sphere.get(), curve.get(), 1e-5, &inSpace), 0);
    const ZqOwned<zq_spline> owned(inSpace);
    zq_eval_bs_0(made->first->end(), made->first, uv);
    zq_eval_srf_0(uv[0], uv[1], sphere.get(), end);
    nurbs::CurvePoint nearest;
    ASSERT_TRUE(nurbs::CurveSearch(inSpace).closest(end, nearest));
    // The end may be too near by as much as was reported, which can be more than the tolerance of
    // 0.002. The extra 1e-4 covers the straight measure, as the chord of 0.271 on a radius of 10
    // is shorter by less than 1e-5.
    EXPECT_LE(0.271 - nearest.distance, off + 1e-4);
    EXPECT_LT(off, 0.05);
}

/// An edge with its row of control points twice is where it was, and so is what lies beside it.
TEST(OffsetOnSurface, BeginsWhereASurfaceStandsStill) {
    constexpr double kDistance = 5;
    const double corners[][3] = {{0, 0, 0}, {100, 0, 0}, {20, 60, 10}};
    for (const bool v : {false, true})
        for (const int end : {0, 2}) {
            const Surface plate(zq_srf_pln(corners[0], corners[1], corners[2]));
            zq_srf_up_mu_mv(plate.get(), 2, 2);
            // With the middle row of three put on an outer one, the surface has no speed across
            // that edge. For end = 0, a share t of the parameter reaches only t * t of the way, so
            // 0.1 gets to 0.01.
            for (int i = 0; i < 3; ++i)
                std::copy_n(v ? plate->cv(i, end) : plate->cv(end, i), 3,
                            v ? plate->cv(i, 1) : plate->cv(1, i));
            const auto placeOn = [&](const zq_spline& curve, double share) {
                const auto uv = nurbs::pointAt(curve, std::lerp(curve.start(), curve.end(), share));
                return nurbs::pointAt(*plate, uv[0], uv[1]);
            };
            // Both lines have the plate on their left, so a positive distance leads onto it, and
            // each is tried as a polyline and as a cubic.
            for (const int degree : {1, 3})
                for (const auto& edge : {line(0, 0, 1, 0, degree), line(0, 1, 0, 0, degree)}) {
                    const auto made = MO_cos_offset_spline(edge.get(), *plate, {.distance = kDistance});
                    ASSERT_TRUE(made && made->pieces == 1) << v << end << degree;
                    const qxLinear::Point from = placeOn(*edge, 0);
                    const qxLinear::Vector way = placeOn(*edge, 1) - from;
                    for (int i = 0; i <= 50; ++i) {
                        const qxLinear::Vector aside = placeOn(*made->first, i / 50.) - from;
                        // The edge is straight in space, so the cross product divided by its
                        // length is the distance from it, no matter how unevenly the parameters
                        // run along it.
                        EXPECT_NEAR(cross(aside, way).length() / way.length(), kDistance, 2e-3) << v << end;
                    }
                    constexpr double kLean = 2;  // so much of it lies off the plate
                    // The other edge leans by 20 in 64, so at 5 inside it has moved 5 * 0.329 =
                    // 1.64 along this one. An offset cut at the plate's border may lose that much,
                    // but no more than 2.
                    EXPECT_GT(distance(placeOn(*made->first, 0), placeOn(*made->first, 1)),
                              way.length() - kLean);
                }
            const ZqOwned<zq_spline> outline(zq_bld_bs_kn(2, nullptr, nullptr, 0, 1, 4, 0, ZQ_FORM_OPEN, 1));
            std::ranges::copy(std::array{0., 0., 1., 0., 1., 1., 0., 1., 0., 0.}, outline->cvs.begin());
            const auto ring = MO_cos_offset_spline(outline.get(), *plate, {.distance = kDistance});
            ASSERT_TRUE(ring && ring->pieces == 1) << v << end;
            EXPECT_EQ(ring->form, ZQ_FORM_CLOSED) << v << end;

            // Beside the edge there is less room than that, and nothing comes back from there.
            for (double& share : outline->cvs) share = std::lerp(0.2, 0.8, share);
            // The outline now runs from share 0.2 to 0.8. Next to the edge that stands still, 0.2
            // is only 0.04 of the way, at most 4 of the plate's 100, so an offset of 5 outward has
            // to leave the plate there.
            const auto around = MO_cos_offset_spline(outline.get(), *plate, {.distance = -kDistance});
            ASSERT_TRUE(around) << v << end;
            zq_for_ring(around->first, [&](const zq_spline* piece) {
                for (int i = 0; i <= 50; ++i) {
                    double nearest = HUGE_VAL;
                    for (int k = 0; k <= 1000; ++k)
                        nearest = std::min(nearest,
                                           distance(placeOn(*piece, i / 50.), placeOn(*outline, k / 1000.)));
                    // Parts may be missing, so only the lower limit is checked: whatever is left
                    // must not come nearer to the outline than the distance.
                    EXPECT_GT(nearest, kDistance - 2e-3) << v << end;
                }
            });
        }
}

class CosOffset : public scene_test::Scene {};

TEST_F(CosOffset, LiesOnTheSameSurfaceAndCanBeUndone) {
    const double end[] = {0, 0, 10};
    Dag_node* node = DAG_new_surface_node(zq_srf_cyl(O, end, 2));
    DAG_insert_below(VO_getWorld(), node);
    MO_Curve_on_Surface* curve = DAG_create_curve_on_surface(node, line(0.5, 2, 2, 2).release());
    const std::string before = scene_test::dumpScene();
    scene_test::edit([&] {
        // The matrix doubles lengths, so 3 as measured through it is 1.5 on the cylinder itself,
        // and the line at v = 2 moves to 3.5.
        const auto made = MO_cos_offset(curve, {.distance = 3}, qxLinear::AffineMatrix(2));
        ASSERT_EQ(made.size(), 1u);
        EXPECT_NEAR(DAG_cos_get_spline(made[0])->cv(0)[1], 3.5, 1e-3) << "measured twice as large";
    });
    // The old curve stays beside the new one on the same node. The dump was taken after the first
    // curve was made, so undoing has to take away the offset alone.
    EXPECT_EQ(DAG_count_curves_on_surface(DAG_get_curve_on_surface_n(node, 2)), 2);
    scene_test::undo();
    EXPECT_EQ(scene_test::dumpScene(), before);
}
