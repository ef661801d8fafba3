/*
 * Builds circles, ellipses, hyperbolas and parabolas as splines and holds them against the
 * geometry they stand for. Curves are sampled through at() and compared with sines and cosines,
 * with the distance from a centre or with the equation of the conic. The conics go a full round:
 * axes become six coefficients, these become axes again, and the curve made from those axes has to
 * satisfy the equation. Input that determines no curve has to end in a null pointer or a status.
 */
#include "nurbs/curves/conics.h"

#include <numbers>

#include "base/linear.h"
#include "fixtures.h"
#include "nurbs/numbers/tolerances.h"

using qxLinear::Vector;
using std::numbers::pi;

namespace {

constexpr double kExact = 1e-12;

// The buffer starts as zeros, so a curve of two coordinates comes back with z = 0 and still
// compares with a Vector of three.
Vector at(const zq_spline& s, double t) {
    double p[3] = {};
    zq_eval_bs_0(t, &s, p);
    return Vector(p);
}

}  // namespace

TEST(Circles, ArcsRunFromAngleToAngle) {
    // The normal has length 5 and the start lies 5 from the centre, though the radius is 2:
    // neither length may reach the result. The start gives the direction of angle zero.
    const double centre[] = {1, 2, 3}, normal[] = {0, 3, 4}, start[] = {6, 2, 3};
    const Vector c(centre), x(1, 0, 0), y = cross(Vector(normal) / 5, x);
    const double angles[][2] = {{0, 2 * pi}, {-1, 0.2}, {1, 1 + pi}, {2, -2}, {0, 1e-3}};
    for (const auto& [from, to] : angles) {
        const Spline arc(zq_bs_carc_ang(centre, normal, 2, start, from, to));
        ASSERT_TRUE(arc) << from;
        // Parameters have to rise, so the arc from 2 down to -2 runs from -2 to 2, and the point
        // at angle t is found at -t.
        const double sign = from < to ? 1 : -1;
        EXPECT_EQ(arc->start(), sign * from);
        EXPECT_EQ(arc->end(), sign * to);
        EXPECT_EQ(arc->form, to - from > 6 ? ZQ_FORM_CLOSED : ZQ_FORM_OPEN);
        for (const double t : {from, (from + to) / 2, to}) {
            const Vector wanted = c + (x * std::cos(t) + y * std::sin(t)) * 2;
            EXPECT_LE((at(*arc, sign * t) - wanted).length(), kExact) << from << " to " << to;
        }
        for (int i = 0; i <= 100; ++i) {
            // Away from the ends and the middle the parameter need not be the angle, so the
            // distance from the centre is tested instead.
            const double t = arc->start() + (arc->end() - arc->start()) * i / 100;
            EXPECT_NEAR((at(*arc, t) - c).length(), 2, kExact);
        }
    }
}

TEST(Circles, ThroughThreePoints) {
    // Over the far side as well: the arc passes through its middle point.
    const double a[] = {1, 0, 0}, b[] = {0, 1, 0}, far[] = {-0.6, -0.8, 0};
    // With far in the middle the arc runs clockwise from a through 270 degrees to b, and the
    // normal points down. With b in the middle it runs counterclockwise and the normal points up.
    for (const double* middle : {far, b}) {
        const double* end = middle == far ? b : far;
        const Spline arc(zq_bs_carc_3pt(a, middle, end));
        double centre[3], radius, normal[3];
        ASSERT_EQ(zq_pro_cir(arc.get(), centre, &radius, normal), 1);
        EXPECT_NEAR(radius, 1, kExact);
        EXPECT_EQ(normal[2] > 0, middle == b);
        EXPECT_EQ(at(*arc, 0), Vector(a));
        EXPECT_EQ(at(*arc, 1), Vector(end));
        double nearest = 1;
        // Samples need not hit the middle point itself. A thousand steps over at most 270 degrees
        // of a unit circle lie about 0.005 apart, hence the limit of 0.01.
        for (int i = 0; i <= 1000; ++i)
            nearest = std::min(nearest, (at(*arc, i / 1000.0) - Vector(middle)).length());
        EXPECT_LT(nearest, 0.01);
    }
    const double onLine[] = {2, 0, 0}, further[] = {5, 0, 0};
    EXPECT_EQ(zq_bs_carc_3pt(a, onLine, further), nullptr);
    EXPECT_EQ(zq_bs_cir_3pt(a, a, b), nullptr);
    double tangent[3];
    EXPECT_EQ(zq_set_cir_tan_3pt(a, onLine, further, tangent), -1);
    ASSERT_EQ(zq_set_cir_tan_3pt(a, b, far, tangent), 0);
    EXPECT_NEAR(tangent[1], 1, kExact);
}

TEST(Circles, FlatOnesHaveTwoCoordinates) {
    // Start and end lie 4 from the centre and serve as directions; the radius of 2 puts the end at
    // (-1, 1). The error starts at 7 to show that success writes a 0.
    const double centre[] = {1, 1}, normal[] = {0, 0, 1}, start[] = {1, 5}, end[] = {-3, 1};
    int error = 7;
    const Spline quarter(zq_bs_carc_radius(start, end, centre, normal, 2, 2, &error));
    ASSERT_TRUE(quarter);
    EXPECT_EQ(error, 0);
    EXPECT_EQ(quarter->dim, 2);
    EXPECT_LE((at(*quarter, quarter->end()) - Vector(-1, 1, 0)).length(), kExact);
    EXPECT_NEAR(quarter->end(), pi / 2, kExact);
    EXPECT_EQ(zq_bs_cir_CrN(centre, -1, normal, 2, &error), nullptr);
    EXPECT_EQ(error, -1);
}

TEST(Circles, CurvatureHasACentre) {
    const double centre[] = {1, 2, 3}, normal[] = {0, 0, 1}, to[] = {4, 4, 4};
    const Spline circle(zq_bs_cir_CrN(centre, 2.5, normal)), line(zq_bs_line_2pt(centre, to));
    double found[3], radius = 0;
    ASSERT_EQ(zq_cen_rad_bs(circle.get(), 1.2, found, &radius), 0);
    EXPECT_NEAR(radius, 2.5, kExact * 10);
    EXPECT_LE((Vector(found) - Vector(centre)).length(), kExact * 10);
    EXPECT_EQ(zq_cen_rad_bs(line.get(), 0.5, found, &radius), 1);
    EXPECT_EQ(zq_pro_cir(line.get(), found, &radius, nullptr), 0);
    EXPECT_EQ(zq_cen_rad_bs(nullptr, 0.5, found, &radius), -1);
}

TEST(Conics, EquationsAndShapesAgree) {
    const double centre[] = {2, -1, 0};
    for (const double turn : {0.0, 0.4, 1.3, 2.9, -0.7}) {
        const double U[] = {std::cos(turn), std::sin(turn), 0}, V[] = {-U[1], U[0], 0};
        const auto value = [](const double* k, const Vector& p) {
            return k[0] * p.x() * p.x() + k[1] * p.x() * p.y() + k[2] * p.y() * p.y() + k[3] * p.x() +
                   k[4] * p.y() + k[5];
        };
        double k[6], c[3], u[3], v[3], a, b;
        ASSERT_EQ(zq_coef_ell_hyp(centre, U, 5, V, 2, 0, 3, k), 0);
        ASSERT_EQ(zq_coef_type(k, 3, c, u, v, &a, &b), ZQ_CONIC_ELLIPSE);
        EXPECT_NEAR(a, 5, 1e-11);
        EXPECT_NEAR(b, 2, 1e-11);
        // An ellipse has no preferred end of its axis, so u may come back reversed. The parabola
        // further down opens one way, and there the sign counts.
        EXPECT_NEAR(std::abs(dot(Vector(u), Vector(U))), 1, 1e-11);
        EXPECT_LE((Vector(c) - Vector(centre)).length(), 1e-11);
        const Vector A = Vector(u) * a, B = Vector(v) * b;
        const Spline ellipse(zq_bs_ell(c, A.data(), B.data(), 0.3, 4));

        double h[6], p[6];
        ASSERT_EQ(zq_coef_ell_hyp(centre, U, 1, V, 3, 1, 3, h), 0);
        ASSERT_EQ(zq_coef_type(h, 3, c, u, v, &a, &b), ZQ_CONIC_HYPERBOLA);
        EXPECT_NEAR(a, 1, 1e-11);
        EXPECT_NEAR(b, 3, 1e-11);
        // Both points lie on the branch towards -u, at hyperbolic angles -2 and 3. Mirroring the
        // second through the centre gives a point of the other branch, which no single arc can
        // reach.
        const Vector from = Vector(c) - Vector(u) * std::cosh(-2) * a + Vector(v) * std::sinh(-2) * b;
        const Vector to = Vector(c) - Vector(u) * std::cosh(3) * a + Vector(v) * std::sinh(3) * b;
        const Spline hyperbola(zq_bs_hyper(c, u, v, a, b, from.data(), to.data()));
        const Vector otherBranch = Vector(c) * 2 - to;
        EXPECT_EQ(zq_bs_hyper(c, u, v, a, b, from.data(), otherBranch.data()), nullptr);

        ASSERT_EQ(zq_coef_parab(U, centre, 0.75, 3, p), 0);
        ASSERT_EQ(zq_coef_type(p, 3, c, u, v, &a, &b), ZQ_CONIC_PARABOLA);
        EXPECT_NEAR(a, 0.75, 1e-11);
        EXPECT_LE((Vector(c) - Vector(centre)).length(), 1e-10);
        EXPECT_NEAR(dot(Vector(u), Vector(U)), 1, 1e-11);
        // With a = 0.75 the parabola is y * y = 3 * x along v and u: x = 3 goes with y = 3, and x
        // = 1/3 with y = -1.
        const Vector first = Vector(c) + Vector(u) * 3 + Vector(v) * 3,
                     last = Vector(c) + Vector(u) / 3 - Vector(v);
        const Spline parabola(zq_bs_parab(c, u, v, a, first.data(), last.data()));

        ASSERT_TRUE(ellipse && hyperbola && parabola) << turn;
        for (const auto& [curve, equation] :
             {std::pair(ellipse.get(), k), {hyperbola.get(), h}, {parabola.get(), p}})
            for (int i = 0; i <= 40; ++i) {
                const double t = curve->start() + (curve->end() - curve->start()) * i / 40;
                EXPECT_NEAR(value(equation, at(*curve, t)), 0, 1e-10) << turn;
            }
        EXPECT_LE((at(*hyperbola, 1) - to).length(), 1e-11);
        EXPECT_LE((at(*parabola, 0) - first).length(), 1e-10);
        EXPECT_LE((at(*parabola, 1) - last).length(), 1e-10);
    }
}

TEST(Conics, KindsOfEquations) {
    // Pairs of lines count as lines: x * x = y * y crosses, (x + y) * (x + y) = 1 is parallel. The
    // ellipse with coefficients around 1e-7 has half axes of about 3162 and 1581, so small
    // coefficients must not pass for zeros.
    const struct {
        double k[6];
        int kind;
    } cases[] = {
        {{1, 0, 1, 0, 0, -4}, ZQ_CONIC_CIRCLE}, {{1, 0, 1, 0, 0, 4}, ZQ_CONIC_NONE},
        {{0, 0, 0, 1, 2, 3}, ZQ_CONIC_LINE},    {{0, 0, 0, 0, 0, 3}, ZQ_CONIC_NONE},
        {{1, 0, -1, 0, 0, 0}, ZQ_CONIC_LINE},   {{0, 1, 0, 0, 0, -1}, ZQ_CONIC_HYPERBOLA},
        {{1, 2, 1, 0, 0, -1}, ZQ_CONIC_LINE},   {{1e-7, 0, 4e-7, 0, 0, -1}, ZQ_CONIC_ELLIPSE},
        {{NAN, 0, 1, 0, 0, -4}, ZQ_CONIC_NONE},
    };
    for (const auto& [k, kind] : cases)
        EXPECT_EQ(zq_coef_type(k, 3, nullptr, nullptr, nullptr, nullptr, nullptr), kind)
            << k[0] << k[1] << k[2];
}

TEST(Conics, BlendBetweenTwoRays) {
    const double a[] = {2, 0, 0}, up[] = {0, 5, 0}, b[] = {0, 2, 0}, left[] = {-1, 0, 0}, down[] = {0, -1, 0};
    int error = 0;
    // The tangents meet at (2, 2), 2 from either end, which makes the blend a quarter circle about
    // the origin. The length 5 of the first direction must not show.
    const Spline corner(zq_bs_cnc_rr_bl(a, up, b, left, 3, &error));
    ASSERT_TRUE(corner);
    for (int i = 0; i <= 20; ++i) EXPECT_NEAR(at(*corner, i / 20.0).length(), 2, kExact);
    // Downwards the first ray leads away from that corner. With down at b as well as up at a, the
    // tangents are parallel and have no corner.
    EXPECT_EQ(zq_bs_cnc_rr_bl(a, down, b, left, 3, &error), nullptr);
    EXPECT_EQ(error, -1);
    EXPECT_EQ(zq_bs_cnc_rr_bl(a, up, b, down, 3), nullptr);
}
