/*
 * Checks where a taut tape ends that rises from the ground in front of a section and runs over it.
 * Each test builds the section from splines, lays a tape over it and asks for the place that a
 * length reaches. That is compared with a place worked out by hand, or the way to it is measured
 * anew along a hull.
 */
#include "shapes/reading/taut_tape.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "nurbs/build.h"
#include "nurbs/curves/conics.h"

using qxLinear::Point;

namespace {

// Degree 1 with one span fewer than points gives each point its own control point, so at least two
// are needed.
ZqOwned<zq_spline> polyline(const std::vector<Point>& points) {
    ZqOwned<zq_spline> line(
        zq_bld_bs_kn(3, nullptr, nullptr, 0, 1, int(points.size()) - 1, 0, ZQ_FORM_OPEN, 1));
    for (size_t i = 0; i < points.size(); ++i) std::copy_n(points[i].data(), 3, line->cv(int(i)));
    return line;
}

TEST(TautTape, RunsUpTheFrontAndOverTheBonnet) {
    // A bumper in front of a wall, and a bonnet; in the plane y = 3.
    const auto bumper = polyline({{0, 3, 40}, {0, 3, 50}, {20, 3, 50}});
    const auto bonnet = polyline({{20, 3, 80}, {100, 3, 80}});
    const zq_spline* section[] = {bonnet.get(), bumper.get()};
    const TautTape tape(section, {.ground = {-7, 0, 0}}, 0.05);
    // The tape goes 50 up to the bumper's corner, then 36.06 through the air to the edge of the
    // bonnet; 30 more reach x = 50.
    const double toBonnet = 50 + std::hypot(20, 30);
    EXPECT_LT(distance(*tape.end(45), Point(0, 3, 45)), 0.05);
    EXPECT_LT(distance(*tape.end(toBonnet + 30), Point(50, 3, 80)), 0.05);
    EXPECT_FALSE(tape.end(500)) << "it ends behind the bonnet";
    EXPECT_FALSE(tape.end(20)) << "and here below the bumper";
}

TEST(TautTape, FollowsRoundShapes) {
    const double centre[] = {50, 0, 30}, normal[] = {0, 1, 0}, x[] = {0, 0, 30};
    const ZqOwned<zq_spline> round(zq_bs_carc_ang(centre, normal, 50, x, 0, M_PI));
    const zq_spline* section[] = {round.get()};
    const TautTape tape(section, {}, 0.05);
    // Up to the height of the centre, and round it
    for (const double angle : {0.3, 1., 1.5, 2.}) {
        // The tape rises 30 before the arc starts. An angle of 2 is past the top, where heights
        // fall again.
        const Point expected(50 - 50 * std::cos(angle), 0, 30 + 50 * std::sin(angle));
        EXPECT_LT(distance(*tape.end(30 + 50 * angle), expected), 0.01) << angle;
    }
}

TEST(TautTape, TakesTheShortestWayOverAnyOutline) {
    std::mt19937 random(7);
    std::uniform_real_distribution<double> height(0, 6);
    int compared = 0;
    for (int run = 0; run < 20; ++run) {
        std::vector<Point> points;
        for (int i = 0; i <= 40; ++i) points.push_back({2. * i, 0, i > 0 ? 40 + i + height(random) : 36});
        const auto line = polyline(points);
        const zq_spline* section[] = {line.get()};
        const TautTape tape(section, {}, 0.01);
        for (double length = 45; length < 130; length += 7) {
            const auto end = tape.end(length);
            if (!end) continue;
            // Over all that lies before it, found anew
            std::vector<Point> before;
            // What lies beyond the end can't hold the tape up. The margin keeps out a point at the
            // end itself, which is added below.
            for (const Point& point : points)
                if (point[0] < (*end)[0] - 1e-3) before.push_back(point);
            before.push_back(*end);
            double measured = 0;
            Point at(0, 0, 0);
            for (size_t i = 0; i < before.size();) {
                const auto steepness = [&](size_t k) {
                    return std::atan2(before[k][2] - at[2], before[k][0] - at[0]);
                };
                // The steepest way from here leads to the next corner of the hull; on a tie the
                // nearer point wins.
                size_t next = before.size() - 1;
                for (size_t k = next; k-- > i;)
                    if (steepness(k) >= steepness(next)) next = k;
                measured += distance(at, before[next]);
                at = before[next], i = next + 1;
            }
            EXPECT_NEAR(measured, length, 0.02) << run;
            ++compared;
        }
    }
    // At most 20 * 13 = 260 lengths are compared, so a tape that hardly ever ends can't pass.
    EXPECT_GT(compared, 100);
}

}  // namespace
