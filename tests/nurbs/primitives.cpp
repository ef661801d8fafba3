// Known shapes are exact, and measured against what is known of them.
#include "nurbs/surfaces/primitives.h"

#include <functional>
#include <numbers>

#include "base/linear.h"
#include "nurbs/curves/conics.h"
#include "nurbs/curves/curves.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/surfaces/surface_measure.h"
#include "surface_fixtures.h"

using qxLinear::Vector;
using std::numbers::pi;

namespace {

constexpr double kExact = 1e-12;
// top is centre plus axis, so whatever is built from centre to top stands on the same axis and is
// 3 high.
const double centre[] = {1, -2, 3}, axis[] = {1, 2, 2}, top[] = {2, 0, 5};  // the axis is 3 long
const Vector unitAxis = Vector(axis) / 3;

// Signed: 0 at centre, 3 at top and negative below centre.
double height(const Vector& p) {
    return dot(p - Vector(centre), unitAxis);
}
// Takes the part along the axis away from the vector to p; what is left is square to the axis.
double fromAxis(const Vector& p) {
    return (p - Vector(centre) - unitAxis * height(p)).length();
}

// The surface is a bare pointer that whoever walks the list must take over. Each call of shapes()
// builds new ones.
struct Shape {
    const char* name;
    zq_surface* surface;
    // Positive outside the closed shapes and negative inside, which ClosedShapesLookOutwards
    // relies on.
    std::function<double(const Vector&)> off;  ///< distance from the exact shape
    double area;
    int type, poles;
};

std::vector<Shape> shapes() {
    // start is square to the axis (2 * 1 - 1 * 2 = 0), as it gives the direction from which the
    // angles of the torus segment count.
    const double start[] = {2, -1, 0}, tip[] = {0, 0, 0};
    // The distance to the circle of radius 5 in the middle of the tube, less the tube's radius of
    // 2.
    const auto torus = [](const Vector& p) { return std::hypot(fromAxis(p) - 5, height(p)) - 2; };
    // The radius grows from 1 to 5 over a height of 3, by 4/3 per unit. The slant is 5 long, so
    // 3/5 turns the gap square to the axis into the gap square to the cone.
    const auto cone = [](const Vector& p) { return (fromAxis(p) - 1 - height(p) / 3 * 4) * 0.6; };
    // Here the gap stays square to the axis, which is 5/3 of the true distance. It is still zero
    // on the cone, and a stricter measure elsewhere.
    const auto tipped = [](const Vector& p) { return fromAxis(p) - 4 + height(p) / 3 * 4; };
    // The areas come from formulas: a cone has pi times the sum of its radii times the slant of 5.
    // The torus segment integrates 2 * (5 + 2 cos v) over v from -1 to 1, which gives 2 * (2 * 5 +
    // 2 * 2 * sin 1), and then over the 2 radians of u.
    return {
        {"sphere", zq_srf_sph(centre, 2.5),
         [](const Vector& p) { return (p - Vector(centre)).length() - 2.5; }, 4 * pi * 2.5 * 2.5,
         ZQ_SRF_SPHERE, 3},
        {"cylinder", zq_srf_cyl(centre, top, 4), [](const Vector& p) { return fromAxis(p) - 4; },
         2 * pi * 4 * 3, ZQ_SRF_CYLINDER, 0},
        {"cone", zq_srf_cne(centre, top, 1, 5), cone, pi * (1 + 5) * 5, ZQ_SRF_CONE, 0},
        {"cone to its tip", zq_srf_cne(centre, top, 4, 0), tipped, pi * 4 * 5, ZQ_SRF_CONE, 2},
        {"torus", zq_srf_tor(centre, axis, 5, 2), torus, 4 * pi * pi * 5 * 2, ZQ_SRF_TORUS, 0},
        {"part of a torus", zq_srf_tor_seg(centre, axis, 5, 2, start, 0.5, 2.5, -1, 1), torus,
         2 * 2 * (2 * 5 + 2 * 2 * std::sin(1.0)), ZQ_SRF_TORUS, 0},
        {"plane", zq_srf_pln(centre, top, tip),
         [](const Vector& p) {
             // The tip is the origin, so the plane runs through it and centre x top is its normal;
             // no offset has to be taken off. The area is that of the parallelogram on two sides.
             return dot(p, cross(Vector(centre), Vector(top))) / cross(Vector(centre), Vector(top)).length();
         },
         cross(Vector(top) - Vector(centre), Vector(centre)).length(), ZQ_SRF_PLANE, 0},
    };
}

}  // namespace

TEST(Primitives, LieOnTheExactShape) {
    for (const Shape& shape : shapes()) {
        // The handle takes the surface over, so it is freed even when an assertion ends the test.
        const Surface s(shape.surface);
        ASSERT_TRUE(s) << shape.name;
        double worst = 0;
        // 51 steps each way include both ends, so seams and poles are measured as well as the
        // inside.
        for (int i = 0; i <= 50; ++i)
            for (int j = 0; j <= 50; ++j) {
                double p[3];
                const double u = s->u.start() + (s->u.end() - s->u.start()) * i / 50;
                zq_eval_srf_0(u, s->v.start() + (s->v.end() - s->v.start()) * j / 50, s.get(), p);
                worst = std::max(worst, std::abs(shape.off(Vector(p))));
            }
        EXPECT_LE(worst, kExact) << shape.name;
        // The bound is a share of the area, because the shapes differ much in size.
        EXPECT_NEAR(zq_area_srf(s.get(), 1e-3), shape.area, 1e-8 * shape.area) << shape.name;
        EXPECT_EQ(zq_get_srf_type(s.get()), shape.type) << shape.name;
        // The sphere shrinks to a point at both ends of v and gives 3; the cone with radius 0 at
        // its top does so at one end and gives 2.
        EXPECT_EQ(s->v.pole, shape.poles) << shape.name;
        EXPECT_EQ(s->u.pole, 0) << shape.name;
    }
}

TEST(Primitives, ClosedShapesLookOutwards) {
    for (const Shape& shape : shapes()) {
        // Taken over before the plane is skipped, or the plane would leak.
        const Surface s(shape.surface);
        if (shape.type == ZQ_SRF_PLANE) continue;
        double p[3], n[3];
        // A point well inside both ranges keeps away from the poles, where a normal is hard to
        // define, and from the seams.
        const double u = 0.3 * s->u.start() + 0.7 * s->u.end(), v = 0.4 * s->v.start() + 0.6 * s->v.end();
        ASSERT_EQ(zq_eval2_0normal(u, v, s.get(), p, n), 0);
        // A step of 0.01 along an outward normal must raise the distance by about as much; an
        // inward one would make it negative. Half the step leaves room for curvature.
        EXPECT_GT(shape.off(Vector(p) + Vector(n) * 0.01), 0.005) << shape.name;
        // u is an angle, so a full turn spans about 6.28, while the torus segment spans only 2.
        const bool whole = s->u.end() - s->u.start() > 6;
        EXPECT_EQ(s->u.form, whole ? ZQ_FORM_CLOSED : ZQ_FORM_OPEN) << shape.name;
    }
}

TEST(Primitives, BadNumbersMakeNothing) {
    const double zero[3] = {}, wild[] = {NAN, 0, 0};
    int error = 0;
    EXPECT_EQ(zq_srf_sph(centre, 0), nullptr);
    EXPECT_EQ(zq_srf_sph(wild, 1), nullptr);
    EXPECT_EQ(zq_srf_cyl(centre, centre, 1), nullptr);
    EXPECT_EQ(zq_srf_cne(centre, top, -1, 2), nullptr);
    // An axis without length gives no direction to turn about.
    EXPECT_EQ(zq_srf_tor(centre, zero, 3, 1), nullptr);
    EXPECT_EQ(zq_srf_tor_seg(centre, axis, 3, 0, top, 0, 1, 0, 1, &error), nullptr);
    EXPECT_EQ(error, 1);
    // The start direction runs along the axis here, so it has no part square to it from which
    // angles could count. The code 2 sets this apart from the tube radius of 0 above.
    EXPECT_EQ(zq_srf_tor_seg(centre, axis, 3, 1, axis, 0, 1, 0, 1, &error), nullptr);
    EXPECT_EQ(error, 2);
    // The third point repeats the first, so the three span no plane.
    EXPECT_EQ(zq_srf_pln(centre, top, centre), nullptr);
    EXPECT_EQ(zq_srf_rev_fit(nullptr, centre, top), nullptr);
    EXPECT_EQ(zq_srf_4bs(nullptr, nullptr, nullptr, nullptr), nullptr);
}

TEST(Primitives, PlanesCoverTheirBox) {
    const zq_mmbox box{{0, 0, 0}, {10, 4, 2}}, line{{0, 0, 0}, {10, 0, 0}};
    const double point[] = {1, 1, 1}, normal[] = {0, 0, 2}, x[] = {1, 0, 0}, y[] = {0, 1, 0};
    // The normal is 2 long on purpose, while the one read back below must have length 1. Seen
    // along z, the first box measures 10 by 4; the second has no width, and its plane comes out 10
    // by 10, an area of 100.
    const Surface flat(zq_srf_ipl(point, normal, &box)), thin(zq_srf_ipl(point, normal, &line));
    EXPECT_NEAR(zq_area_srf(flat.get(), 1e-6), 40, 1e-9);
    EXPECT_NEAR(zq_area_srf(thin.get(), 1e-6), 100, 1e-9);
    double at[3], n[3];
    EXPECT_EQ(zq_q_srf_plnr(flat.get(), 1e-9, at, n), 1);
    EXPECT_NEAR(at[2], 1, kExact);
    EXPECT_NEAR(n[2], 1, kExact);
    const Surface byAxes(zq_pln_from_axes_and_box(point, x, y, &box));
    // The parameters are lengths along x and y counted from the point: (1, 1, 1) + (10, 4, 0) =
    // (11, 5, 1).
    zq_eval_srf_0(10, 4, byAxes.get(), at);
    EXPECT_EQ(Vector(at), Vector(11, 5, 1));
}

TEST(SweptSurfaces, RevolveAnyProfile) {
    for (const Kind& kind :
         {Kind{1, 3, false, Kind::Clamped}, {3, 3, true, Kind::Loose}, {5, 3, true, Kind::Periodic}}) {
        const Spline profile = makeSpline(kind);
        const Surface part(zq_srf_rev_seg_fit(profile.get(), centre, axis, -0.5, 1.5));
        // Turning from 0.5 to -1 runs backwards, but parameters must rise, so v is the negated
        // angle and goes from -0.5 to 1.
        const Surface backwards(zq_srf_rev_seg_fit(profile.get(), centre, axis, 0.5, -1));
        // This call takes a second point on the axis where the segment calls take a direction.
        // Since top - centre equals axis, all three turn about the same line.
        const Surface whole(zq_srf_rev_fit(profile.get(), centre, top));
        ASSERT_TRUE(part && backwards && whole) << kind;
        EXPECT_EQ(part->u.form, profile->form);
        EXPECT_EQ(std::pair(backwards->v.start(), backwards->v.end()), std::pair(-0.5, 1.0));
        for (int i = 0; i <= 20; ++i) {
            const double t = profile->start() + (profile->end() - profile->start()) * i / 20;
            double p[3], q[3];
            zq_eval_bs_0(t, profile.get(), p);
            // Rings begin and end where the profile stands at those angles.
            for (const auto& [s, v, angle] : {std::tuple(part.get(), -0.5, -0.5),
                                              {part.get(), 1.5, 1.5},
                                              {backwards.get(), -0.5, 0.5},
                                              {backwards.get(), 1.0, -1.0}}) {
                // In the segments the profile runs along u and the angle along v.
                zq_eval_srf_0(t, v, s, q);
                const Vector from = Vector(p) - Vector(centre);
                const Vector wanted = Vector(centre) + rotate(from, qxLinear::Normal(unitAxis), angle);
                EXPECT_LE((wanted - Vector(q)).length(), kExact * 10) << kind;
            }
            // The full turn has them the other way round: u is the angle and v the profile. Any
            // angle will do, because height and distance from the axis don't change as a point
            // turns.
            zq_eval_srf_0(2.345, t, whole.get(), q);
            EXPECT_NEAR(height(Vector(p)), height(Vector(q)), kExact * 10) << kind;
            EXPECT_NEAR(fromAxis(Vector(p)), fromAxis(Vector(q)), kExact * 10) << kind;
        }
    }
}

TEST(SweptSurfaces, HelixClimbsEvenly) {
    const double foot[] = {4, 0, 0}, end[] = {6, 0, 0}, origin[3] = {}, z[] = {0, 0, 1};
    const Spline spoke(zq_bs_line_2pt(foot, end));
    // One helix turns forwards from angle 1 to 15, over two full turns, and the other backwards
    // from 1 to -8.
    for (const double last : {15.0, -8.0}) {
        const Surface s(zq_srf_rev_seg_fit_helix(spoke.get(), origin, z, 3, 1, last, 1e-5));
        ASSERT_TRUE(s);
        // A backward helix has negated angles as its parameter, so its last ring lies at v = 8 and
        // not at -8.
        const double sign = last < 1 ? -1 : 1;
        for (int i = 0; i <= 1000; ++i) {
            double p[3];
            zq_eval_srf_0(0.5, s->v.start() + (s->v.end() - s->v.start()) * i / 1000, s.get(), p);
            // Halfway along the spoke from 4 to 6 the radius is 5, whatever the angle.
            EXPECT_NEAR(std::hypot(p[0], p[1]), 5, kExact * 10);
            // The angle, as many turns on as the height says.
            const double climbed = 1 + p[2] / 3 * 2 * pi;
            // atan2 knows the angle only within one turn; the remainder drops whole turns from the
            // difference and leaves the error.
            const double off = std::remainder(climbed - std::atan2(p[1], p[0]), 2 * pi);
            // A turn climbs 3, so 3 / (2 * pi) turns the error in angle into one in height, to be
            // held against the tolerance of 1e-5 that was asked for.
            EXPECT_NEAR(off * 3 / (2 * pi), 0, 1.01e-5) << last;
        }
        double p[3];
        zq_eval_srf_0(0, sign * last, s.get(), p);
        // Height counts from angle 1: 14 radians climb about 6.68, and -9 radians sink about 4.30.
        EXPECT_NEAR(p[2], 3 * (last - 1) / (2 * pi), kExact * 10);
    }
    // An angle of 1e12 means far too many turns to build, so the result is null.
    EXPECT_EQ(zq_srf_rev_seg_fit_helix(spoke.get(), origin, z, 3, 0, 1e12, 1e-5), nullptr);
}

TEST(SweptSurfaces, ExtrudedAndRuled) {
    const double way[] = {0, 0, 5}, origin[3] = {}, x[] = {1, 0, 0}, z[] = {0, 0, 1}, raised[] = {0, 0, 2};
    const Spline circle(zq_bs_cir_CrN(origin, 3, z)), other(zq_bs_carc_ang(raised, z, 3, x, 0, 2 * pi));
    const Surface pipe(zq_srf_extr_bs(circle.get(), way, 2, 0, 2));
    EXPECT_EQ(zq_get_srf_type(pipe.get()), ZQ_SRF_CYLINDER);
    // The area shows a height of 2, so way gives the direction and its length of 5 has no effect.
    EXPECT_NEAR(zq_area_srf(pipe.get(), 1e-6), 2 * pi * 3 * 2, 1e-7);
    const Surface ruled(zq_srf_rule(circle.get(), other.get(), 0, 1, 0));
    ASSERT_TRUE(ruled);
    // The straight lines run along u, hence degree 1, and the two circles along v, hence closed.
    EXPECT_EQ(ruled->u.degree, 1);
    EXPECT_EQ(ruled->v.form, ZQ_FORM_CLOSED);
    // The origin serves as a way without length, which gives no direction.
    EXPECT_EQ(zq_srf_extr_bs(circle.get(), origin, 2, 0, 2), nullptr);
}

TEST(SweptSurfaces, RuledByLengthKeepsSharesOfTheLength) {
    // The middle point stands at half the parameter but only a twentieth of the length. Ruled by
    // parameter, x = 0.5 would face x = 5; ruled by length, both curves are at x = 5 halfway.
    const double points[][3] = {{0, 0, 0}, {0.5, 0, 0}, {10, 0, 0}};
    zq_spline* uneven = zq_bld_bs_kn(3, nullptr, nullptr, 0, 2, 1, 0, 0, 1);
    for (int i = 0; i < 3; ++i) std::copy_n(points[i], 3, uneven->cv(i));
    const double a[] = {0, 5, 0}, b[] = {10, 5, 0};
    zq_curve* pair = zq_crv_bs(uneven);
    zq_crv_app_bs(pair, zq_bs_line_2pt(a, b));
    const Surface s(zq_srf_rul_albs(pair, 1e-4));
    // Deleting the pair frees both splines that were put into it. The surface is evaluated
    // afterwards, so it must not lean on them.
    zq_delete(&pair);
    ASSERT_TRUE(s);
    for (int i = 0; i <= 30; ++i) {
        double p[3], q[3];
        zq_eval_srf_0(i / 30.0, 0, s.get(), p);
        zq_eval_srf_0(i / 30.0, 1, s.get(), q);
        EXPECT_NEAR(p[0], q[0], 1e-3);
    }
}

/// Its halves are as long as each other, but the speed changes within them.
TEST(SweptSurfaces, RuledByLengthKnowsThatArcsAreUneven) {
    const double origin[] = {0, 0, 0}, z[] = {0, 0, 1}, x[] = {2, 0, 0};
    const double from[] = {0, 0, 5}, to[] = {10, 0, 5};
    // The arc spans 2 radians and the line is 10 long, so angle / 2 and x / 10 are the shares of
    // length that have to agree.
    zq_curve* pair = zq_crv_bs(zq_bs_carc_ang(origin, z, 2, x, 0, 2));
    zq_crv_app_bs(pair, zq_bs_line_2pt(from, to));
    const Surface s(zq_srf_rul_albs(pair, 1e-4));
    zq_delete(&pair);
    ASSERT_TRUE(s);
    for (int i = 0; i <= 30; ++i) {
        double p[3], q[3];
        zq_eval_srf_0(i / 30.0, 0, s.get(), p);
        zq_eval_srf_0(i / 30.0, 1, s.get(), q);
        EXPECT_NEAR(std::atan2(p[1], p[0]) / 2, q[0] / 10, 1e-3);
    }
}

namespace {

/// Four curves round a warped square: two free ones, an arc and a line.
std::array<Spline, 4> ring(bool weighted) {
    std::array<Spline, 4> curves;
    const double corners[4][3] = {{0, 0, 0}, {10, 0, 1}, {10, 10, 0}, {0, 10, 2}};
    for (int i = 0; i < 4; ++i) {
        // Each curve starts where the one before it ends, and the remainder leads the last one
        // back to the first corner.
        const double *from = corners[i], *to = corners[(i + 1) % 4];
        if (i == 1) {
            curves[i].reset(zq_bs_line_2pt(from, to));
        } else if (i == 2) {
            const double over[] = {5, 12, 4};
            curves[i].reset(zq_bs_carc_3pt(from, over, to));
        } else {
            // The curves are clamped, so moving the first and last control points puts their ends
            // exactly on the corners.
            curves[i] = makeSpline({3 + i, 3, weighted, Kind::Clamped}, 4, i);
            zq_spline& s = *curves[i];
            for (const int end : {0, 1})
                for (int c = 0; c < 3; ++c) {
                    double* cv = s.cv(end ? s.cvCount() - 1 : 0);
                    // A weighted control point holds its coordinates multiplied by the weight, its
                    // fourth number, so the corner has to be multiplied too.
                    cv[c] = (end ? to : from)[c] * (weighted ? cv[3] : 1);
                }
        }
    }
    return curves;
}

/// How far an edge of the surface is from a curve that has its shape, if not its speed.
double edgeGap(const zq_surface& s, int edge, const zq_spline& curve, bool reversed) {
    const Spline side(zq_bs_srf_e(&s, edge));
    return deviation(curve, *side, [&](double t) {
        // Parameter ranges may differ, so a point is matched by its share of the range; a reversed
        // curve at a quarter meets the edge at three quarters.
        double share = (t - curve.start()) / (curve.end() - curve.start());
        if (reversed) share = 1 - share;
        return side->start() + share * (side->end() - side->start());
    });
}

}  // namespace

TEST(BoundarySurface, RunsThroughItsFourCurves) {
    for (const bool weighted : {false, true}) {
        const auto curves = ring(weighted);
        const Surface s(zq_srf_4bs(curves[0].get(), curves[1].get(), curves[2].get(), curves[3].get()));
        ASSERT_TRUE(s);
        // The curves run on round the ring while opposite edges of the surface run the same way,
        // so curves 2 and 3 go against their edges.
        for (int i = 0; i < 4; ++i) EXPECT_LE(edgeGap(*s, i, *curves[i], i > 1), 1e-11) << i << weighted;

        // The directions of the curves don't matter.
        for (const int i : {1, 2}) zq_bs_dir_rev(curves[i].get());
        const Surface again(zq_srf_4bs(curves[0].get(), curves[1].get(), curves[2].get(), curves[3].get()));
        ASSERT_TRUE(again);
        EXPECT_LE(deviation(*s, *again), 1e-10);
    }
}

/// A ring ends where it starts, whichever way it runs.
TEST(BoundarySurface, IsTheWallBetweenTwoRings) {
    // Every wall is a cylinder of radius 3 and height 5, so its area is 2 * pi * 3 * 5 = 30 * pi.
    // The start angle only moves the seam.
    const double pi = std::numbers::pi, up[] = {0, 0, 1}, low[] = {0, 0, 0}, high[] = {0, 0, 5};
    for (const double start : {0., 0.7, 1.5, 3.}) {
        const double from[] = {3 * std::cos(start), 3 * std::sin(start), 0},
                     to[] = {3 * std::cos(start), 3 * std::sin(start), 5};
        const Spline line(zq_bs_line_2pt(from, to)), floor(zq_bs_carc_ang(low, up, 3, from, 0, 2 * pi)),
            rim(zq_bs_carc_ang(high, up, 3, to, 0, 2 * pi));
        // The rim is turned in place, so the plain case has to come first. It is built anew for
        // each start angle.
        for (const bool isTurned : {false, true}) {
            if (isTurned) zq_bs_dir_rev(rim.get());
            // The same line serves as both sides, since the two meet at the seam.
            const Surface wall(zq_srf_4bs(floor.get(), line.get(), rim.get(), line.get()));
            ASSERT_TRUE(wall);
            EXPECT_NEAR(zq_area_srf(wall.get(), 1e-6), 30 * pi, 1e-3) << start << isTurned;
        }
    }
}

TEST(BoundarySurface, AMissingSideIsALineOrAPoint) {
    const double a[] = {0, 0, 0}, b[] = {4, 0, 0}, c[] = {4, 3, 0}, d[] = {0, 3, 0};
    const Spline ab(zq_bs_line_2pt(a, b)), bc(zq_bs_line_2pt(b, c)), cd(zq_bs_line_2pt(c, d)),
        ca(zq_bs_line_2pt(c, a));
    // The three curves end at d and not at a, so the missing side is the line between them, and
    // the area is 4 * 3 = 12.
    const Surface square(zq_srf_4bs(ab.get(), bc.get(), cd.get(), nullptr));
    // The third curve already ends at a. The missing side shrinks to that point, which shows as a
    // pole in u, and half the area is left.
    const Surface triangle(zq_srf_4bs(ab.get(), bc.get(), ca.get(), nullptr));
    ASSERT_TRUE(square && triangle);
    EXPECT_NEAR(zq_area_srf(square.get(), 1e-6), 12, 1e-9);
    EXPECT_NEAR(zq_area_srf(triangle.get(), 1e-6), 6, 1e-9);
    EXPECT_EQ(triangle->u.pole, 1);
}

TEST(SurfaceMeasure, CurvaturesOfKnownShapes) {
    const Surface torus(zq_srf_tor(centre, axis, 5, 2)), sphere(zq_srf_sph(centre, 4));
    double k1, k2, along[3], across[3], section;
    // Outside, half way up the tube and inside; normals point away from the bend.
    for (const double v : {0.0, pi / 2, pi}) {
        ASSERT_EQ(zq_curva_srf(1, v, torus.get(), &k1, &k2, along, across), 0);
        // The curvature round the axis is -1/7 outside, 0 at the top of the tube and 1/3 inside,
        // where the bend turns towards the normal. The tube itself gives -1/2 throughout, so k1
        // stays the larger.
        const double round = -std::cos(v) / (5 + 2 * std::cos(v));
        EXPECT_NEAR(k1, round, 1e-11) << v;
        EXPECT_NEAR(k2, -0.5, 1e-11) << v;
        EXPECT_NEAR(dot(Vector(along), unitAxis), 0, 1e-11) << v;
        // The section along the first principal direction has the same curvature, but this call
        // gives it with the opposite sign.
        ASSERT_EQ(zq_curva_srf_ns(1, v, torus.get(), along, 1, &section), 0);
        EXPECT_NEAR(section, -round, 1e-11);
    }
    ASSERT_EQ(zq_curva_srf(1, 0.3, sphere.get(), &k1, &k2), 0);
    EXPECT_NEAR(k1, -0.25, 1e-12);
    EXPECT_NEAR(k2, -0.25, 1e-12);
    // At the sphere's pole u has no direction of its own, so the call fails instead of giving
    // numbers.
    EXPECT_EQ(zq_curva_srf(1, pi / 2, sphere.get(), &k1, &k2), -1);

    // A step in the parameters is mapped to a vector in space and back; on a regular point the two
    // calls must undo each other.
    double duv[] = {0.3, -0.7}, dV[3], back[2];
    ASSERT_EQ(zq_srf_duv_map_dV(1, 2, torus.get(), duv, nullptr, dV), 0);
    ASSERT_EQ(zq_srf_dV_map_duv(1, 2, torus.get(), dV, back), 0);
    EXPECT_NEAR(back[0], duv[0], kExact);
    EXPECT_NEAR(back[1], duv[1], kExact);
}
