/*
 * Checks frames carried along a rail: a unit direction with two axes across it, which should turn
 * about the rail no more than the rail's shape forces them to. Fitted analytic curves and hand-set
 * control points go into RailFrames, and the frames read back are held against values known from
 * geometry. The starting orientation is left open, so the tests compare frames with each other or
 * with changes along the rail.
 */
#include "shapes/curves/rail_frames.h"

#include <gtest/gtest.h>

#include <cmath>

#include "nurbs/build.h"
#include "nurbs/curves/conics.h"
#include "nurbs/curves/knots.h"
#include "nurbs/fitting/function_fit.h"

using qxLinear::Point, qxLinear::Vector;

namespace {

/// A curve within a thousand-millionth.
ZqOwned<zq_spline> curve(const std::function<Point(double)>& at, double to) {
    nurbs::FittedFunction f;
    f.value = [&](double t, double* out) {
        std::copy_n(at(t).data(), 3, out);
        return true;
    };
    f.to = to, f.degree = 5;
    return ZqOwned<zq_spline>(nurbs::asSpline(std::move(*nurbs::fitFunction(f, 1e-9))));
}

// From 0 to pi, without sign. atan2 keeps its digits for tiny angles, where acos of a dot product
// near 1 loses them, and neither vector need have unit length.
double angleBetween(const Vector& a, const Vector& b) {
    return std::atan2(cross(a, b).length(), dot(a, b));
}

}  // namespace

TEST(RailFrames, TurnAsLittleAsPossible) {
    // On a helix the frame lags behind the curve's own by the torsion times the way.
    constexpr double kRadius = 10, kRise = 4;
    const double speed = std::hypot(kRadius, kRise), torsion = kRise / (speed * speed);
    const ZqOwned<zq_spline> helix =
        curve([](double t) { return Point(kRadius * std::cos(t), kRadius * std::sin(t), kRise * t); }, 20);
    const RailFrames frames(*helix);
    const auto normalAt = [](double t) { return Vector(-std::cos(t), -std::sin(t), 0); };
    // The angle of the helix's own normal as seen in the frame. Subtracting turn(0) below removes
    // the arbitrary start.
    const auto turn = [&](double t) {
        const RailFrame f = frames.at(t);
        return std::atan2(dot(normalAt(t), f.y), dot(normalAt(t), f.x));
    };
    EXPECT_NEAR(frames.length(), 20 * speed, 0.01);
    // The lag grows by 4 / sqrt(116), about 0.371, per unit of t and reaches some 7.4 at t = 20,
    // more than a full turn; remainder therefore compares modulo 2 pi.
    for (const double t : {0.01, 3.3, 11.17, 20.0})
        EXPECT_NEAR(std::remainder(turn(t) - turn(0) - torsion * speed * t, 2 * M_PI), 0, 1e-6) << t;

    // Knots change nothing.
    const ZqOwned<zq_spline> finer(zq_bs_copy(helix.get()));
    // 0.2 and 0.21 leave a very short span, and 0.205 below samples inside it.
    for (const double t : {0.2, 0.21, 5.0, 17.3}) zq_bs_add_knot(t, 1, finer.get(), 1e-12);
    const RailFrames same(*finer);
    for (const double t : {0.205, 9.9, 20.0}) EXPECT_LT((same.at(t).x - frames.at(t).x).length(), 1e-7);
}

/// An arc's places on both sides of a knot differ by rounding alone, and that tells no direction.
TEST(RailFrames, StayInThePlaneOfAnArc) {
    const ZqOwned<zq_spline> unit = curve([](double t) { return Point(std::cos(t), 0, std::sin(t)); }, M_PI);
    for (int i = 1; i < 50; ++i) zq_bs_add_knot(M_PI * i / 50, 1, unit.get(), 1e-12);
    for (const double radius : {0.1, 100.0, 1e5})
        for (const Vector& centre : {Vector(), Vector(1e3, -2e4, 1e7)}) {
            const ZqOwned<zq_spline> arc(zq_bs_copy(unit.get()));
            // Coordinates lie flat in threes, so i % 3 picks the axis. At 1e7 neighbouring doubles
            // are about 2e-9 apart, which is coarse against a radius of 0.1.
            for (int i = 0; i < 3 * arc->cvCount(); ++i) arc->cvs[i] = centre[i % 3] + radius * unit->cvs[i];
            const RailFrames frames(*arc);
            // The arc lies across the y axis, so a frame that never rolls keeps the y part of x.
            EXPECT_NEAR(frames.at(M_PI).x[1], frames.at(0).x[1], 1e-5) << radius << " at " << centre[2];
        }
}

TEST(RailFrames, ClosedRailsComeBackAsTheyStarted) {
    const ZqOwned<zq_spline> ring =
        curve([](double t) { return Point(50 * std::cos(t), 30 * std::sin(t), 10 * std::sin(2 * t + 0.3)); },
              2 * M_PI);
    const RailFrames frames(*ring);
    const RailFrame start = frames.at(0), end = frames.at(2 * M_PI);
    EXPECT_LT((start.x - end.x).length(), 1e-6);
    // Nowhere in a hurry.
    for (int i = 0; i < 200; ++i) {
        const RailFrame a = frames.at(2 * M_PI * i / 200), b = frames.at(2 * M_PI * (i + 1) / 200);
        // A step is about 0.031 in t; a closing twist made all in one place would exceed this
        // limit.
        EXPECT_LT(angleBetween(a.x, b.x), 0.15);
        EXPECT_NEAR(dot(a.x, a.along), 0, 1e-12);
        EXPECT_LT((cross(a.along, a.x) - a.y).length(), 1e-12);
    }
}

TEST(RailFrames, LinesCornersAndCusps) {
    // A square's corner: the frame turns with the rail and not about it.
    ZqOwned<zq_spline> corner(zq_bld_bs_kn(3, nullptr, nullptr, 0, 1, 2, 0, ZQ_FORM_OPEN, 1));
    const double points[] = {0, 0, 0, 10, 0, 0, 10, 10, 0};
    std::copy_n(points, 9, corner->cvs.begin());
    const RailFrames frames(*corner);
    EXPECT_LT((frames.at(0.5).along - Vector(1, 0, 0)).length(), 1e-12);
    EXPECT_LT((frames.at(1).along - Vector(0, 1, 0)).length(), 1e-12);
    const RailFrame before = frames.at(0.5), behind = frames.at(1.5);
    // The rail bends about z, so the z part of x must survive the corner.
    EXPECT_NEAR(dot(before.x, Vector(0, 0, 1)), dot(behind.x, Vector(0, 0, 1)), 1e-12);

    // A rail that starts slowly, and one that is a point: frames all the same.
    ZqOwned<zq_spline> slow(zq_bld_bs_kn(3, nullptr, nullptr, 0, 3, 1, 0, ZQ_FORM_OPEN, 1));
    slow->cv(2)[0] = 1, slow->cv(3)[0] = 3, slow->cv(3)[1] = 1;
    // With the first two control points together the derivative vanishes at 0, and the direction
    // has to come from the third, along x.
    const RailFrame first = RailFrames(*slow).at(0);
    EXPECT_GT(first.along.x(), 0.99);
    std::fill(slow->cvs.begin(), slow->cvs.end(), 1.0);
    const RailFrame still = RailFrames(*slow).at(0.5);
    EXPECT_NEAR(still.x.length(), 1, 1e-12);
    EXPECT_NEAR(dot(still.x, still.along), 0, 1e-12);
}
