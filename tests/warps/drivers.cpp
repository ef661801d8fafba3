/*
 * Moves space so that given places reach their goals, and checks what happens to the points
 * between and around them. Drivers takes the places at rest and a tolerance; setGoals then takes
 * one goal for each place, in the same order, and says whether that worked. After it succeeds,
 * move shifts points in place and strainAt tells how much space is distorted somewhere. Goals can
 * be set again on the same object. The tests cover exact hits, symmetry, rigid moves,
 * contradictions and rest far away.
 */
#include "warps/drivers.h"

#include <gtest/gtest.h>

#include <cmath>

#include "warps/driven_places.h"

using qxLinear::Point, qxLinear::Vector, qxWarp::Drivers;

namespace {

/// A curve over a panel, and how it moves.
Point onCurve(double t) {
    return Point(1000 * t, 400 + 50 * std::sin(4 * t), 100 * t * t);
}
Point lifted(double t) {
    // Starts at rest for t = 0, is 60 higher and 5 aside at t = 0.5, and ends 10 aside at the old
    // height.
    return onCurve(t) + Vector(0, 10 * t, 60 * std::pow(std::sin(M_PI * t), 2));
}

// Takes the places by value, as move overwrites them and callers use their rest places again.
double farthest(const Drivers& drivers, std::vector<Point> places, const std::vector<Point>& goals) {
    drivers.move(places);
    double most = 0;
    for (size_t i = 0; i < places.size(); ++i) most = std::max(most, distance(places[i], goals[i]));
    return most;
}

}  // namespace

TEST(Drivers, SpaceFollowsMovedCurvesAndRestsWhereOthersHoldIt) {
    std::vector<Point> rest, goals;
    for (int i = 0; i <= 2000; ++i) {
        const double t = i / 2000.0;
        rest.push_back(onCurve(t)), goals.push_back(lifted(t));
        // A second line that stays put: its goals are its rest places, which holds space still
        // there.
        const Point held(1000 * t, 800, 0);
        rest.push_back(held), goals.push_back(held);
    }
    constexpr double kTolerance = 1e-3;
    Drivers drivers(rest, kTolerance);
    ASSERT_TRUE(drivers.setGoals(goals));
    EXPECT_LT(farthest(drivers, rest, goals), 1.1 * kTolerance);
    // Of 4002 places fewer than 200 may be used, though the others have to come out within the
    // tolerance too.
    EXPECT_LT(drivers.used(), 200);
    // Between the samples, too, and calmly.
    Point between = onCurve(0.33333);
    // t = 0.33333 falls between samples 666 and 667.
    drivers.move({&between, 1});
    EXPECT_LT(distance(between, lifted(0.33333)), 2 * kTolerance);
    for (const double t : {0.1, 0.5, 0.9}) EXPECT_LT(drivers.strainAt(onCurve(t)), 0.5);

    // A next move, and one back to rest.
    for (Point& goal : goals) goal += Vector(0, 0, 0.1 * goal.x());
    ASSERT_TRUE(drivers.setGoals(goals));
    EXPECT_LT(farthest(drivers, rest, goals), 1.1 * kTolerance);
    // Goals count from the rest places, not from the last move. Setting them to rest must
    // therefore undo both moves, even for a point off the curves.
    ASSERT_TRUE(drivers.setGoals(rest));
    EXPECT_LT(farthest(drivers, {Point(500, 600, 300)}, {Point(500, 600, 300)}), 1e-9);
}

/// A bonnet whose middle line is pulled up between its sides.
TEST(Drivers, SpaceIsAsSymmetricAsTheMovesAre) {
    std::vector<Point> rest, goals;
    for (int i = 0; i <= 200; ++i)
        for (const int side : {-1, 0, 1}) {
            const double x = 1.5 * i - 150;
            rest.emplace_back(x, 100. * side, 0);
            // The pull is 25 in the middle and 2.5 at x = -150 and 150, the same for x and -x, so
            // the result must mirror in both directions.
            goals.emplace_back(x, 100. * side, side == 0 ? 25 - 0.001 * x * x : 0);
        }
    Drivers drivers(rest, 0.01, qxWarp::FarAway::Rests);
    ASSERT_TRUE(drivers.setGoals(goals));
    for (const double x : {-130., -20., 70.})
        for (const double y : {15., 60., 110.}) {
            std::vector<Point> places = {{x, y, 12}, {x, -y, 12}, {-x, y, 12}};
            drivers.move(places);
            EXPECT_LT(distance(places[1], Point(places[0].x(), -places[0].y(), places[0].z())), 1e-7);
            EXPECT_LT(distance(places[2], Point(-places[0].x(), places[0].y(), places[0].z())), 1e-7);
        }
}

TEST(Drivers, FewPlacesTurnTheWhole) {
    // Turned by a quarter about x, and shifted: one place, a line and a plane leave the less open, the more they are.
    const auto turned = [](const Point& p) { return Point(p.x() + 5, -p.z(), p.y()); };
    const std::vector<Point> all = {{0, 0, 0}, {10, 0, 0}, {0, 10, 0}, {10, 10, 0}, {4, 4, 8}};
    for (const size_t count : {1, 2, 4, 5})
        for (const double size : {1e-3, 1.0, 1e5}) {
            std::vector<Point> rest, goals;
            for (size_t i = 0; i < count; ++i) {
                rest.emplace_back(Vector(all[i]) * size);
                goals.push_back(turned(rest[i]));
            }
            Drivers drivers(rest, 1e-9 * size);
            ASSERT_TRUE(drivers.setGoals(goals)) << count;
            EXPECT_LT(farthest(drivers, rest, goals), 1e-8 * size);
            EXPECT_LT(drivers.strainAt(rest[0] + Vector(size, 0, 0)), 1e-6);
            // One place leaves the turn open, and two still leave the roll about their line. From
            // four on the move is settled, so a far point must follow it as well.
            if (count < 4) continue;
            const Point away(3 * size, 30 * size, 2 * size);
            EXPECT_LT(farthest(drivers, {away}, {turned(away)}), 1e-6 * size);
        }
}

TEST(Drivers, SaysWhereGoalsContradictEachOther) {
    // Two places that nearly lie together are torn apart: either that can't be, or it shows as strain.
    std::vector<Point> rest, goals;
    for (int i = 0; i < 50; ++i) rest.emplace_back(20.0 * i, i % 7, i % 3);
    // The same place twice, with goals 10 apart, can't be met by one move of space. Shifted by
    // 0.01 below, it could be, but only by stretching space about a thousandfold.
    rest.push_back(rest[20]);
    goals = rest;
    goals.back() += Vector(0, 0, 10);
    Drivers together(rest, 1e-3);
    EXPECT_FALSE(together.setGoals(goals));
    rest.back() += Vector(0, 0.01, 0);
    Drivers nearly(rest, 1e-3);
    EXPECT_TRUE(!nearly.setGoals(goals) || nearly.strainAt(rest[20]) > 2);
    // Numbers that are none.
    goals[3][1] = NAN;
    // Goals that aren't numbers, too few goals and no places at all are refused by the return
    // value.
    EXPECT_FALSE(nearly.setGoals(goals));
    EXPECT_FALSE(nearly.setGoals({}));
    EXPECT_FALSE(Drivers({}, 1e-3).setGoals({}));
}

TEST(Drivers, RigidGroupsGoAlongWithoutStrain) {
    const std::vector<Point> rest = {{0, 0, 0}, {10, 0, 0}, {0, 20, 0}, {0, 0, 5}};
    qxLinear::AffineMatrix place;
    place.translate(Vector(3, 4, 5)), place.rotate(qxLinear::Normal(1, 2, 3), 1.2);
    std::vector<Point> goals;
    for (const Point& p : rest) goals.push_back(p * place);
    const qxLinear::AffineMatrix found = qxWarp::nearestRigid(rest, goals);
    for (size_t i = 0; i < rest.size(); ++i) EXPECT_LT(distance(rest[i] * found, goals[i]), 1e-12);
    // A mirrored goal doesn't turn the group inside out.
    for (Point& p : goals) p[0] = -p[0];
    // The best fit to a mirrored group would be a reflection, with determinant -1. A rigid move
    // has to stay a turn, with determinant 1.
    EXPECT_NEAR(qxWarp::nearestRigid(rest, goals).det3x3(), 1, 1e-12);
}

TEST(Drivers, AShortCurveLiftsACalmHill) {
    // Its ends go on downwards, beside it space is as high on both sides, and a panel ten times as large rests.
    constexpr double kLength = 200, kHeight = 30;
    std::vector<Point> curve, goals;
    for (int i = 0; i <= 128; ++i) {
        const double t = i / 128.0;
        curve.emplace_back(kLength * (t - 0.5), 0, 0);
        // A parabola that is 0 at both ends and 30 in the middle.
        goals.push_back(curve.back() + Vector(0, 0, kHeight * 4 * t * (1 - t)));
    }
    qxWarp::DrivenPlaces said;
    said.add(curve, goals);
    said.addBeside(curve, goals, 0.01 * kLength);
    Drivers drivers(said.rest, 1e-3, qxWarp::FarAway::Rests);
    ASSERT_TRUE(drivers.setGoals(said.goals));
    const auto heightAt = [&](double x, double y) {
        Point p(x, y, 0);
        drivers.move({&p, 1});
        return p.z();
    };
    EXPECT_NEAR(heightAt(0, 0), kHeight, 0.01);
    // Only y from 0 up is walked, since the mirrored height is checked along with it. The bound on
    // the height rules out swings beyond the hill's own.
    for (double y = 0; y <= 1000; y += 25)
        for (double x = -1000; x <= 1000; x += 25) {
            EXPECT_LT(std::abs(heightAt(x, y)), 1.01 * kHeight) << x << ' ' << y;
            EXPECT_NEAR(heightAt(x, y), heightAt(x, -y), 0.01 * kHeight) << x << ' ' << y;
            if (std::abs(x) > 2.6 * kLength || y > 2.1 * kLength) {
                // Exactly zero, not nearly: beyond 520 in x or 420 in y space must rest completely
                // rather than fade out.
                EXPECT_EQ(heightAt(x, y), 0);
            }
        }
}
