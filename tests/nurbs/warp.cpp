/*
 * Checks fits that replace a surface or curve by one that follows a warp, a function that moves
 * points in place and returns whether it could. The tests build shapes, fit or rebuild them, and
 * measure the result against the warp itself or against a neighbour that was treated separately.
 * Parts cut from one panel share an edge at u = 2 and keep the parameters of the whole; the
 * measuring helpers depend on that, as they compare places of equal parameters. The deviation that
 * a fit reports is checked as well, and so is the way it ends when a warp fails or can't be
 * followed.
 */
#include "nurbs/fitting/warp.h"

#include <cmath>

#include "nurbs/evaluate/evaluate.h"
#include "nurbs/fitting/fit.h"
#include "nurbs/numbers/polygon.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/surfaces/primitives.h"
#include "surface_fixtures.h"

using enum Kind::Ends;
using nurbs::fitWarped, nurbs::Warp, nurbs::WarpKnots, qxLinear::Point, qxLinear::Vector;

namespace {

/// A free panel of 1000 by 800, of four spans each way.
ZqOwned<zq_surface> panel(int degree) {
    ZqOwned<zq_surface> s(zq_bld_srf(3, degree, degree, 4, 4, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN));
    // For degree 5 the knots are five zeros, then 1, 2, 3, then five fours. The repeated end knots
    // make the panel end at its outer control points, and the single inner ones leave it as smooth
    // as its degree allows.
    for (zq_surface::Direction* d : {&s->u, &s->v})
        for (int i = 0; i < d->knotCount(); ++i) d->knots[i] = std::clamp(i - degree + 1, 0, 4);
    // Averages the `degree` knots that belong to a control point and scales them from 0..4 to
    // 0..1. For degree 5, i = 1 gives (0 + 0 + 0 + 0 + 1) / 5 / 4 = 0.05, so x = 50. Control
    // points at these averages make x and y exactly linear in the parameters: x = 250 u and y =
    // 200 v.
    const auto middle = [&](int i) {
        double sum = 0;
        for (int k = 0; k < degree; ++k) sum += s->u.knots[i + k];
        return sum / degree / 4;
    };
    for (int j = 0; j < s->v.cvCount(); ++j)
        for (int i = 0; i < s->u.cvCount(); ++i) {
            const double x = 1000 * middle(i), y = 800 * middle(j);
            const double place[] = {x, y, 150 * std::sin(x / 400) * std::cos(y / 500) - 1e-4 * x * y};
            std::copy_n(place, 3, s->cv(i, j));
        }
    return s;
}

// Cuts a copy of `s` down to a range of u and v. The second cut reads the polygon back from `p`,
// not from `s`, so that it works on what the first one left. Parameters aren't rescaled: a part
// from 1 to 2 and one from 2 to 3 both have the line u = 2.
ZqOwned<zq_surface> part(const zq_surface& s, double fromU, double toU, double fromV, double toV) {
    ZqOwned<zq_surface> p(zq_srf_copy(&s));
    nurbs::setPolygon(*p, false, nurbs::part(nurbs::polygonOf(*p, false), fromU, toU));
    nurbs::setPolygon(*p, true, nurbs::part(nurbs::polygonOf(*p, true), fromV, toV));
    return p;
}

// Moves points by a bell around (430, 390, 50). In its middle a height of 60 gives a move of (12,
// -6, 60); at a distance of `width` that has shrunk by the factor e, to about 22 in z. Both
// numbers are captured by value, since the warp outlives this call.
Warp bulge(double height, double width) {
    return [=](std::span<Point> points) {
        for (Point& p : points) {
            const Vector d = p - Point(430, 390, 50);
            p += height * std::exp(-d.length2() / (width * width)) * Vector(0.2, -0.1, 1);
        }
        return true;
    };
}

/// How two surfaces join along a line of one parameter that both have: curvature as a share of the largest.
struct Joint {
    double gap = 0, degrees = 0, curvature = 0;
};
/// At u = 2, over a range of v that both have. `b` may run backwards in v.
Joint jointAt(const zq_surface& a, const zq_surface& b, double from, double to, bool backwards = false) {
    Joint joint;
    double largest = 0;
    for (int i = 0; i <= 200; ++i) {
        // Backwards mirrors the parameter within the range: from 1 to 2, v = 1.25 on `a` meets
        // 1.75 on `b`.
        const double v = std::lerp(from, to, i / 200.0), other = backwards ? from + to - v : v;
        double A[18], B[18];
        // Six vectors of three numbers: the point, its derivatives by u and v, then the second
        // ones by uu, uv and vv.
        EXPECT_EQ(zq_eval2_2(2, v, &a, A, A + 3, A + 6, A + 9, A + 12, A + 15), 0);
        EXPECT_EQ(zq_eval2_2(2, other, &b, B, B + 3, B + 6, B + 9, B + 12, B + 15), 0);
        const auto normal = [](const double* P) {
            return qxLinear::Normal(cross(Vector(P + 3), Vector(P + 6)));
        };
        const qxLinear::Normal N = normal(A), M = normal(B);
        joint.gap = std::max(joint.gap, zq_v_dist(A, B, 3));
        // The length of the cross product is the sine of the angle, which is as good as the angle
        // at these sizes. It ignores the sign of the normals, as it must for a neighbour that runs
        // backwards, whose normal is reversed.
        joint.degrees = std::max(joint.degrees, cross(N, M).length() * 180 / M_PI);
        // The curvature at right angles to the joint.
        const Vector across = cross(N, Vector(A + 6)) / Vector(A + 6).length();
        // Writes the unit vector `across` as x U + y V and puts x and y into the second
        // fundamental form, so that the speed of the parameters cancels out: a U of length 2 along
        // `across` gives x = 1/2, and the second derivative by u counts a quarter. N is that of
        // `a` for both surfaces; with its own normal, a reversed `b` would give the opposite sign.
        const auto curvature = [&](const double* P) {
            const Vector U(P + 3), V(P + 6);
            const double uu = U.length2(), uv = dot(U, V), vv = V.length2(), det = uu * vv - uv * uv;
            const double x = (vv * dot(U, across) - uv * dot(V, across)) / det,
                         y = (uu * dot(V, across) - uv * dot(U, across)) / det;
            return dot(N, Vector(P + 9)) * x * x + 2 * dot(N, Vector(P + 12)) * x * y +
                   dot(N, Vector(P + 15)) * y * y;
        };
        largest = std::max(largest, std::abs(curvature(A)));
        joint.curvature = std::max(joint.curvature, std::abs(curvature(A) - curvature(B)));
    }
    // Needs an `a` that curves somewhere along the joint, as the panel does; a flat one would
    // divide by zero.
    joint.curvature /= largest;
    return joint;
}

/// How far a fit is off the warped surface, between the places that it was fitted at.
double off(const zq_surface& s, const zq_surface& fit, const Warp& warp) {
    double most = 0;
    for (int i = 0; i <= 83; ++i)
        for (int j = 0; j <= 83; ++j) {
            // Both are taken at the same u and v, so `fit` must keep the range of `s`, and a point
            // that merely slides within the surface counts as off too.
            const double u = std::lerp(s.u.start(), s.u.end(), i / 83.0),
                         v = std::lerp(s.v.start(), s.v.end(), j / 83.0);
            double P[3], Q[3];
            zq_eval_srf_0(u, v, &s, P), zq_eval_srf_0(u, v, &fit, Q);
            Point moved(P);
            EXPECT_TRUE(warp({&moved, 1}));
            most = std::max(most, distance(moved, Point(Q)));
        }
    return most;
}

}  // namespace

TEST(FitWarped, NeighboursStillRunOnIntoEachOther) {
    const ZqOwned<zq_surface> whole = panel(5);
    const ZqOwned<zq_surface> left = part(*whole, 1, 2, 1, 2);
    // The neighbour as it was cut; with more knots; of another degree; half as long; backwards.
    const ZqOwned<zq_surface> same = part(*whole, 2, 3, 1, 2), refined = part(*whole, 2, 3, 1, 2),
                              raised = part(*whole, 2, 3, 1, 2), shorter = part(*whole, 2, 3, 1, 1.5),
                              backwards = part(*whole, 2, 3, 1, 2);
    for (const double t : {1.2, 1.5, 1.9}) zq_srf_add_knv(t, 1, refined.get(), 1e-9);
    ASSERT_EQ(zq_srf_up_mu_mv(raised.get(), 7, 7), 0);
    // Swaps whole rows of constant v from both ends inwards; the points of one row lie next to
    // each other. With six rows, j runs over 0, 1 and 2. The knots can stay, because a single span
    // from 1 to 2 reads the same in either direction.
    for (int j = 0; 2 * j < backwards->v.cvCount() - 1; ++j)
        std::swap_ranges(backwards->cv(0, j), backwards->cv(0, j + 1),
                         backwards->cv(0, backwards->v.cvCount() - 1 - j));
    struct Case {
        const char* name;
        const zq_surface& neighbour;
        double width;
        WarpKnots knots;
        // Upper limits for the joint, not expected values.
        Joint most;
        bool backwards = false;
        double to = 2;
    };
    const Case cases[] = {
        {"own knots", *same, 400, WarpKnots::Own, {1e-9, 1e-4, 0.01}},
        {"as needed", *same, 150, WarpKnots::AsNeeded, {1e-9, 0.001, 0.01}},
        {"edges", *same, 150, WarpKnots::ForEdges, {1e-9, 0.1, 0.2}},
        {"refined", *refined, 400, WarpKnots::AsNeeded, {1e-6, 0.002, 0.01}},
        {"raised", *raised, 400, WarpKnots::AsNeeded, {1e-3, 0.005, 0.01}},
        {"shorter", *shorter, 400, WarpKnots::AsNeeded, {1e-3, 0.005, 0.01}, false, 1.5},
        {"backwards", *backwards, 150, WarpKnots::AsNeeded, {1e-9, 0.001, 0.01}, true},
    };
    for (const Case& c : cases) {
        const Warp warp = bulge(60, c.width);
        double deviations[2];
        // Neither fit is told of the other surface, so the agreement along the joint has to come
        // from the shared edge and the warp alone.
        const ZqOwned<zq_surface> a = fitWarped(*left, warp, c.knots, 1e-3, deviations[0]),
                                  b = fitWarped(c.neighbour, warp, c.knots, 1e-3, deviations[1]);
        ASSERT_TRUE(a && b) << c.name;
        const Joint joint = jointAt(*a, *b, 1, c.to, c.backwards);
        EXPECT_LT(joint.gap, c.most.gap) << c.name;
        EXPECT_LT(joint.degrees, c.most.degrees) << c.name;
        EXPECT_LT(joint.curvature, c.most.curvature) << c.name;
        const double largest = off(*left, *a, warp);
        EXPECT_LT(largest, 1.1 * deviations[0] + 1e-9) << c.name;
        // The tolerance of 1e-3 is demanded in this mode only; the others are just held to the
        // deviation that they report.
        if (c.knots == WarpKnots::AsNeeded) {
            EXPECT_LT(largest, 1e-3) << c.name;
        }
    }
}

TEST(FitWarped, WhatHappensInASmallPlaceIsSeen) {
    // On the edge between two of 250 by 200
    const ZqOwned<zq_surface> whole = panel(5), left = part(*whole, 1, 2, 1, 2),
                              right = part(*whole, 2, 3, 1, 2);
    // The bump is 2 high, 2 / e = 0.74 at a distance of 3 and about 3e-5 at 10, so widely spaced
    // places on a part of 250 by 200 could step right over it.
    constexpr double kWidth = 3;
    Point middle;
    zq_eval_srf_0(2, 1.4, left.get(), middle.data());
    const Warp warp = [=](std::span<Point> points) {
        for (Point& p : points) p += std::exp(-(p - middle).length2() / (kWidth * kWidth)) * Vector(0, 0, 2);
        return true;
    };
    const nurbs::WarpFocus focus{middle, kWidth};
    double deviations[2];
    const ZqOwned<zq_surface> a = fitWarped(*left, warp, WarpKnots::AsNeeded, 1e-3, deviations[0],
                                            nurbs::kAnySpans, {&focus, 1}),
                              b = fitWarped(*right, warp, WarpKnots::AsNeeded, 1e-3, deviations[1],
                                            nurbs::kAnySpans, {&focus, 1});
    ASSERT_TRUE(a && b);
    Point top;
    zq_eval_srf_0(2, 1.4, a.get(), top.data());
    EXPECT_LT(distance(top, middle + Vector(0, 0, 2)), 2e-3);
    const Joint joint = jointAt(*a, *b, 1, 2);
    EXPECT_LT(joint.gap, 1e-6);
    EXPECT_LT(joint.degrees, 0.05);

    // Where nothing does happen, as in a flat lattice around a panel, it stays as simple as it was.
    const Warp turned = [](std::span<Point> points) {
        // A quarter turn about z. A spline turns exactly with its control points, so the knots it
        // has are enough, even with the focus given again.
        for (Point& p : points) p = Point(-p.y(), p.x(), p.z());
        return true;
    };
    const auto simple =
        fitWarped(*left, turned, WarpKnots::AsNeeded, 1e-3, deviations[0], nurbs::kAnySpans, {&focus, 1});
    ASSERT_TRUE(simple);
    EXPECT_EQ(simple->u.spans, left->u.spans);
    EXPECT_EQ(simple->v.spans, left->v.spans);
}

TEST(FitWarped, RebuiltNeighboursKeepTheirJointToo) {
    const ZqOwned<zq_surface> whole = panel(5), left = part(*whole, 0, 2, 1, 3),
                              right = part(*whole, 2, 4, 1, 3);
    const ZqOwned<zq_surface> a(nurbs::rebuilt(*left, {3, 2}, {3, 3})),
        b(nurbs::rebuilt(*right, {3, 2}, {3, 3}));
    const Joint joint = jointAt(*a, *b, 1, 3);
    EXPECT_LT(joint.gap, 1e-9);
    EXPECT_LT(joint.degrees, 0.005);
}

TEST(FitWarped, WhatRestsStaysAsItIs) {
    const Warp rest = [](std::span<Point>) { return true; };
    for (const auto& [u, v] : surfaceKinds()) {
        if (u.degree > 8 || v.degree > 8) continue;
        const Surface s = makeSurface(u, v);
        // Starts above the limit, so that a fit which left it unset would fail below.
        double deviation = 1;
        const ZqOwned<zq_surface> fit = fitWarped(*s, rest, WarpKnots::Own, 1e-3, deviation);
        ASSERT_TRUE(fit);
        EXPECT_EQ(fit->u.spans, s->u.spans);
        EXPECT_LT(deviation, 1e-6) << u.degree << ' ' << v.degree << ' ' << u.ends << ' ' << v.ends;
        EXPECT_LT(surface_tests::deviation(*s, *fit), 1e-6) << u.degree << ' ' << v.degree;
    }
}

TEST(FitWarped, ARoundBarBecomesATorus) {
    // Bent about the y axis, so that its ends meet: weights stay, and so does the seam.
    constexpr double kLength = 400, kRadius = kLength / (2 * M_PI), kThickness = 12;
    const double from[] = {0, 0, 0}, to[] = {kLength, 0, 0};
    const ZqOwned<zq_surface> bar(zq_srf_cyl(from, to, kThickness));
    ASSERT_TRUE(bar);
    ASSERT_EQ(zq_srf_up_mu_mv(bar.get(), 5, 5), 0);
    const Warp bend = [](std::span<Point> points) {
        for (Point& p : points) {
            // The whole length is one full turn: x = 100 gives pi / 2. As z adds to the radius,
            // the axis of the bar becomes a circle of radius 63.7 around the y axis.
            const double angle = p.x() / kRadius, r = kRadius + p.z();
            p.set(r * std::sin(angle), p.y(), r * std::cos(angle));
        }
        return true;
    };
    double deviation = 1;
    const ZqOwned<zq_surface> ring = fitWarped(*bar, bend, WarpKnots::AsNeeded, 1e-3, deviation);
    ASSERT_TRUE(ring);
    EXPECT_EQ(ring->rational, bar->rational);
    EXPECT_LT(deviation, 1e-3);
    double most = 0;
    for (int i = 0; i <= 100; ++i)
        for (int j = 0; j <= 100; ++j) {
            double P[3];
            zq_eval_srf_0(std::lerp(ring->u.start(), ring->u.end(), i / 100.0),
                          std::lerp(ring->v.start(), ring->v.end(), j / 100.0), ring.get(), P);
            // Distance from the circle that the axis became, less the thickness. At (75.66, 0, 0)
            // that is hypot(12, 0) - 12 = 0.
            most = std::max(most, std::abs(std::hypot(std::hypot(P[0], P[2]) - kRadius, P[1]) - kThickness));
        }
    EXPECT_LT(most, 1e-3);
    EXPECT_LT(ring->cvs.size() / 4, 800);
}

TEST(FitWarped, WildWarpsEnd) {
    const ZqOwned<zq_surface> s = panel(3);
    double deviation = 0;
    const Warp fails = [](std::span<Point> points) { return points.size() < 10; };
    const Warp infinite = [](std::span<Point> points) {
        // The warp still reports success, so the refusal has to come from looking at the numbers.
        points[0][1] = INFINITY;
        return true;
    };
    const Warp folds = [](std::span<Point> points) {
        // A crease along x = 333.3 - 0.1 y, from u = 1.33 at y = 0 to u = 1.01 at y = 800. It runs
        // at a slant to the knot lines, so no added knot can lie along it.
        for (Point& p : points) p[2] += std::abs(p.x() - 333.3 + 0.1 * p.y());
        return true;
    };
    EXPECT_FALSE(fitWarped(*s, fails, WarpKnots::AsNeeded, 1e-3, deviation));
    EXPECT_FALSE(fitWarped(*s, infinite, WarpKnots::Own, 1e-3, deviation));
    EXPECT_FALSE(fitWarped(*s, folds, WarpKnots::Own, 0, deviation));
    // An edge can't be followed. That is told, and no knots are wasted on it without end.
    const ZqOwned<zq_surface> near = fitWarped(*s, folds, WarpKnots::AsNeeded, 1e-6, deviation);
    ASSERT_TRUE(near);
    EXPECT_GT(deviation, 0.01);
    EXPECT_NEAR(deviation, off(*s, *near, folds), 0.5 * deviation);
    EXPECT_LT(near->u.spans, 200);
}

TEST(FitWarped, CurvesFollowToo) {
    const Warp warp = bulge(60, 150);
    for (const Kind& kind :
         {Kind{3, 3, false, Clamped}, Kind{3, 3, true, Clamped}, Kind{4, 3, false, Periodic}}) {
        const Spline s = makeSpline(kind, 6);
        for (int i = 0; i < s->cvCount(); ++i) {
            double* cv = s->cv(i);
            // Coordinates are stored multiplied by their weight, so the shift must be too: x = 2
            // with weight 0.5 is stored as 1 and becomes 20 + 200 = 220, and 220 / 0.5 = 440 = 20
            // * 2 + 400.
            for (int c = 0; c < 3; ++c) cv[c] = 20 * cv[c] + s->weightOf(cv) * 400;
        }
        double deviation = 1, most = 0;
        const ZqOwned<zq_spline> fit = fitWarped(*s, warp, WarpKnots::AsNeeded, 1e-3, deviation);
        ASSERT_TRUE(fit);
        EXPECT_EQ(fit->form, s->form);
        for (int i = 0; i <= 500; ++i) {
            double P[3], Q[3];
            const double t = std::lerp(s->start(), s->end(), i / 500.0);
            zq_eval_bs_0(t, s.get(), P), zq_eval_bs_0(t, fit.get(), Q);
            Point moved(P);
            warp({&moved, 1});
            most = std::max(most, distance(moved, Point(Q)));
        }
        EXPECT_LT(most, 1e-3);
        EXPECT_LT(deviation, 1e-3);
    }
}
