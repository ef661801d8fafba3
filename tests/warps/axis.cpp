#include "warps/axis.h"

#include <gtest/gtest.h>

#include <cmath>

#include "nurbs/build.h"
#include "nurbs/curves/conics.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/surfaces/surface_knots.h"

using qxLinear::Point, qxLinear::Vector, qxWarp::Axis;

namespace {

ZqOwned<zq_spline> line(const Point& from, const Point& to) {
    ZqOwned<zq_spline> s(zq_bld_bs_kn(3, nullptr, nullptr, 1, 1, 1, 0, ZQ_FORM_OPEN, 1));
    std::copy_n(from.data(), 3, s->cv(0)), std::copy_n(to.data(), 3, s->cv(1));
    return s;
}

/// In the xy plane.
ZqOwned<zq_spline> circle(double radius) {
    const double centre[] = {0, 0, 0}, normal[] = {0, 0, 1};
    return ZqOwned<zq_spline>(zq_bs_cir_CrN(centre, radius, normal));
}

Point moved(const nurbs::Warp& warp, Point point) {
    EXPECT_TRUE(warp({&point, 1}));
    return point;
}

/// A box of 10 by 10 around the x axis, as one surface without its ends.
double volumeOf(const zq_surface& s) {
    // A cone from the origin over each patch; the ends lie in planes whose cones are added by the caller.
    double sum = 0;
    constexpr int kCount = 400;
    for (int i = 0; i < kCount; ++i)
        for (int j = 0; j < kCount; ++j) {
            double d[9];
            nurbs::evaluate(nurbs::SurfaceView(s), std::lerp(s.u.start(), s.u.end(), (i + 0.5) / kCount),
                            std::lerp(s.v.start(), s.v.end(), (j + 0.5) / kCount), 1, d);
            sum += dot(Vector(d), cross(Vector(d + 3), Vector(d + 6)));
        }
    return sum * (s.u.end() - s.u.start()) * (s.v.end() - s.v.start()) / (3.0 * kCount * kCount);
}

}  // namespace

TEST(Axis, WhatLiesAlongALineLiesAlongACurve) {
    constexpr double kRadius = 50, kLength = 2 * M_PI * kRadius;
    const Axis from(*line({0, 0, 0}, {kLength, 0, 0})), to(*circle(kRadius));
    ASSERT_TRUE(from.isValid() && to.isValid());
    EXPECT_NEAR(to.length(), kLength, 1e-4 * kLength);
    EXPECT_TRUE(to.isClosed());
    const nurbs::Warp bend = bendWarp(from, to);
    // Each place stays as far from the axis as it was, and the ends meet.
    for (int i = 0; i <= 20; ++i) {
        const Point p = moved(bend, {kLength * i / 20, 3, 4});
        EXPECT_NEAR(std::hypot(std::hypot(p.x(), p.y()) - kRadius, p.z()), 5, 0.01);
    }
    EXPECT_LT(distance(moved(bend, {0, 3, 4}), moved(bend, {kLength, 3, 4})), 0.01);
    // Beyond the ends it runs straight on, and a closed axis goes round.
    const Axis arc(*line({0, 0, 0}, {0, 10, 0}));
    EXPECT_LT(distance(moved(bendWarp(from, arc), {15, 0, 0}), Point(0, 15, 0)), 1e-9);
    EXPECT_LT(distance(moved(bendWarp(from, arc, {}, true), {kLength, 0, 0}), Point(0, 10, 0)), 1e-9);
    // No place for what is thicker than the bend, on its inside.
    int failed = 0;
    for (Point p : {Point(10, 60, 0), Point(10, -60, 0), Point(10, 0, 60), Point(10, 0, -60)})
        failed += !bend({&p, 1});
    EXPECT_EQ(failed, 1);
    // Back again.
    const Point bent = moved(bend, {100, 3, 4});
    EXPECT_LT(distance(moved(bendWarp(to, from), bent), Point(100, 3, 4)), 0.01);
}

TEST(Axis, XFollowsWhatTheCurveLiesOn) {
    const ZqOwned<zq_spline> ring = circle(50);
    const double middle = (ring->start() + ring->end()) / 2;
    // Half of the curve lies on something whose normal leans.
    const Vector leaning = Vector(0, 0, 1);
    const Axis whole(*ring, [&](double) { return leaning; });
    const Axis half(*ring, [&](double t) { return t < middle ? std::optional(leaning) : std::nullopt; });
    for (int i = 0; i < 10; ++i) EXPECT_GT(dot(whole.at(whole.length() * i / 10).x, leaning), 0.99999);
    EXPECT_GT(dot(half.at(0.3 * half.length()).x, leaning), 0.9999);
    EXPECT_GT(dot(half.at(0.8 * half.length()).x, leaning), 0.9999);
}

TEST(Axis, ATwistedBoxKeepsItsVolume) {
    constexpr double kLength = 100, kSide = 10;
    const Axis axis(*line({0, 0, 0}, {kLength, 0, 0}));
    const nurbs::Warp twist = twistWarp(axis, [](double share) { return 2 * M_PI * share; });
    double volume = 0, deviation = 0;
    for (int side = 0; side < 4; ++side) {
        ZqOwned<zq_surface> s(zq_bld_srf(3, 1, 1, 1, 1, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN));
        s->u.knots = s->v.knots = {0, 1};
        const auto corner = [&](int k) {
            const double angle = M_PI / 4 + M_PI / 2 * (side + k);
            return Point(0, kSide * M_SQRT1_2 * std::cos(angle), kSide * M_SQRT1_2 * std::sin(angle));
        };
        for (const int i : {0, 1})
            for (const int j : {0, 1}) {
                const Point p = corner(j) + Vector(kLength * i, 0, 0);
                std::copy_n(p.data(), 3, s->cv(i, j));
            }
        ASSERT_EQ(zq_srf_up_mu_mv(s.get(), 5, 5), 0);
        double off = 0;
        const ZqOwned<zq_surface> fit = nurbs::fitWarped(*s, twist, nurbs::WarpKnots::AsNeeded, 1e-3, off);
        ASSERT_TRUE(fit);
        EXPECT_LT(fit->cvs.size() / 3, 250);
        deviation = std::max(deviation, off), volume += volumeOf(*fit);
    }
    EXPECT_LT(deviation, 1e-3);
    // The end at x = 100 is a cone of a third of the box seen from the origin.
    EXPECT_NEAR(std::abs(volume), kLength * kSide * kSide * 2 / 3, 1);
}
