// Windows in the wall of a tube, whose seam lies anywhere: under them, behind them or beside them.
#include <cmath>
#include <utility>

#include "commands/fillets/flange.h"
#include "commands/lost_inputs.h"
#include "commands/surfaces/intersect.h"
#include "commands/surfaces/project.h"
#include "commands/trim/trim_surface.h"
#include "geometry/trims/stages.h"
#include "nurbs/surfaces/primitives.h"
#include "patchwork_sheet.h"

using namespace scene_test;

namespace {

using Place = std::pair<double, double>;

/// Along x, and seen from above.
struct WindowsOnTubes : PatchworkTrims {
    // The tube is 60 in radius and runs along x from 0 to 80. The windows reach 15 to either side
    // of their place, so one that stands at x = 0 or x = 80 hangs half over an end.
    static constexpr double kRadius = 60, kLength = 80, kHalf = 15;
    // The values index the table of corners in draw(), so their order must match its rows.
    // areaAbove() needs the matching width for a new shape as well.
    enum Shape { Square, Diamond, Trapeze };
    // One projection holds the four lines, or four projections hold one line each, or four
    // intersections hold a wall each.
    enum Way { LinesOfOne, Lines, Walls };

    // The fixture is torn down and set up again, so that a test can lay one tube after another in
    // a loop. Sides drawn for the previous tube belong to the previous scene.
    void layTube(double seam) {
        TearDown(), SetUp();
        const double from[] = {0, 0, 0}, to[] = {kLength, 0, 0};
        tube = add(zq_srf_cyl(from, to, kRadius));
        roll(seam);
    }
    // The turn goes about x, the tube's own axis, so its shape in space stays as it is and just
    // the seam wanders. The angle is absolute and replaces the last one, which is why callers pass
    // the seam plus their turn.
    void roll(double angle) {
        DAG_transform_set(tube, {.rotation = {angle, 0, 0}});
        MSG_send_dag_modified(tube);
        MSG_send_update();
    }
    /// Four lines, which one command throws or each has its own, or four walls.
    std::vector<Dag_node*> draw(Shape shape, const Place& place, Way way) const {
        constexpr double k = kHalf;
        // Corners run counterclockwise about the origin. The trapeze is 30 wide at y = -15 and 15
        // wide at y = 15.
        const std::array<Place, 4> shapes[] = {{Place(-k, -k), {k, -k}, {k, k}, {-k, k}},
                                               {Place(0, -k), {k, 0}, {0, k}, {-k, 0}},
                                               {Place(-k, -k), {k, -k}, {k / 2, k}, {-k / 2, k}}};
        const std::array<Place, 4>& corners = shapes[shape];
        std::vector<Dag_node*> sides;
        auto thrown = std::make_unique<Project>();
        for (size_t i = 0; i < corners.size(); ++i) {
            // The remainder closes the outline: after corner 3 comes corner 0.
            const Place &from = corners[i], &to = corners[(i + 1) % corners.size()];
            Dag_node* side = line({{from.first, from.second, 0}, {to.first, to.second, 0}});
            if (way == Walls) {
                const double up[] = {0, 0, 1};
                // From the line at z = 0 the wall goes up by 70, past the top of the tube at z =
                // 60, so it crosses the upper wall.
                side = DAG_new_surface_node(zq_srf_extr_bs(DAG_get_zq_spline(side), up, kRadius + 10, 0, 1),
                                            "wall");
                DAG_insert_below(VO_getWorld(), side);
            }
            // The outline was drawn about the origin and the place is put on the node, so move()
            // can later give a new place without knowing the old one.
            moveTo(side, place.first, place.second);
            sides.push_back(side);
            // A wall gets its own intersection with the tube and skips the projection below, so
            // for walls the prepared projection stays empty and is not installed.
            if (way == Walls) {
                auto met = std::make_unique<Intersect>();
                met->first = side, met->target = tube;
                install(std::move(met));
                continue;
            }
            thrown->curves.emplace_back(on(side)), thrown->surface = tube;
            // The projection with its single line is installed and an empty one takes its place
            // for the next side. Without the exchange the next pass would write through a pointer
            // that has been moved from.
            if (way == Lines) install(std::exchange(thrown, std::make_unique<Project>()));
        }
        // Here the projection has gathered the four lines, so it can be installed only after the
        // loop.
        if (way == LinesOfOne) install(std::move(thrown));
        return sides;
    }
    // The sides are all moved and marked before the one update, so that the commands are not run
    // on an outline that is half moved.
    static void move(const std::vector<Dag_node*>& sides, const Place& place) {
        for (Dag_node* side : sides) moveTo(side, place.first, place.second), MSG_send_dag_modified(side);
        MSG_send_update();
    }
    // Picks the upper wall at a place seen from above. The place must lie inside the window that
    // is to be discarded, and its y must stay within the radius, or the root has no value. A
    // failed assertion leaves this helper but not the test that called it.
    void cut(const Place& place) {
        // The height follows from the circle: 60 at y = 0, about 56.6 at y = 20. The inverse
        // matrix then takes the point into the tube's own space, as the tube may be rolled.
        const qxLinear::Point own =
            qxLinear::Point(place.first, place.second,
                            std::sqrt(kRadius * kRadius - place.second * place.second)) *
            *DagNodeInstance(tube).worldMatrix().inverse();
        const auto pick = nearestTo(tube, {own.x(), own.y(), own.z()});
        ASSERT_TRUE(mo_trim_node_with_picks(tube, TrimSide::Discard, {&pick, 1}));
    }
    // Cuts a round hole of radius 15 at y = 0 and returns the circle, so that the caller can move
    // or scale it. The pick lies one unit off the centre both ways, well inside.
    Dag_node* cutRing(double x) {
        Dag_node* const ring = circle(kHalf, 0);
        moveTo(ring, x, 0);
        auto thrown = std::make_unique<Project>();
        thrown->curves.emplace_back(on(ring)), thrown->surface = tube;
        install(std::move(thrown));
        cut({x + 1, 1});
        return ring;
    }
    /// Of the wall that lies above it.
    static double areaAbove(Shape shape, double y) {
        // Sums strips along x. A strip at height y on the tube is longer than its image from above
        // by the factor R / sqrt(R² - y²). A square at y = 0 gives 1800 * 2 * asin(15 / 60), about
        // 909.7, where the flat one has 900. The whole window must lie within the silhouette, so
        // |y| + 15 must stay below 60.
        constexpr int kSteps = 2000;
        double area = 0;
        for (int i = 0; i < kSteps; ++i) {
            // The middle of the strip, from just above -15 to just below 15. The trapeze's width
            // there is 22.5 - across / 2, which gives 30 at the lower side and 15 at the upper.
            const double across = kHalf * (2 * (i + 0.5) / kSteps - 1),
                         width = shape == Square    ? 2 * kHalf
                                 : shape == Diamond ? 2 * (kHalf - std::abs(across))
                                                    : 1.5 * kHalf - across / 2;
            area += width * kRadius / std::sqrt(kRadius * kRadius - (y + across) * (y + across));
        }
        return area * 2 * kHalf / kSteps;
    }
    // The full wall is 2π * 60 * 80, about 30159, and the tolerance of 0.5 is small beside a hole
    // of several hundred. A trim command must exist on the tube already, since its status is read
    // through the pointer.
    void expectWithout(double holes) const {
        EXPECT_NEAR(areaOf(tube), 2 * M_PI * kRadius * kLength - holes, 0.5);
        EXPECT_EQ(MO_trim_cmd_find(tube)->status, 0);
    }

    Dag_node* tube = nullptr;
};

/// It was thrown onto the other wall as well, and may come off the seam there.
TEST_F(WindowsOnTubes, LeaveTheOtherWallWhole) {
    for (const double seam : {0, 90, 180, 270})
        for (const Way way : {LinesOfOne, Lines, Walls}) {
            SCOPED_TRACE(testing::Message() << "seam at " << seam << ", way " << way);
            layTube(seam);
            const std::vector<Dag_node*> sides = draw(Diamond, {20, 0}, way);
            cut({21, 1});
            expectWithout(areaAbove(Diamond, 0));
            move(sides, {50, 20});
            expectWithout(areaAbove(Diamond, 20));
            // x = 240 is far past the end at 80, so nothing of the window is left on the tube. The
            // trim has to stay in good order without a hole and find it again on the way back.
            move(sides, {3 * kLength, 20});
            expectWithout(0);
            move(sides, {50, 20});
            expectWithout(areaAbove(Diamond, 20));
            // Half a turn takes the seam to the opposite wall while the sides stand still, so the
            // expected hole does not change.
            roll(seam + 180);
            expectWithout(areaAbove(Diamond, 20));
        }
}

/// A side of the second one lies partly in the first.
TEST_F(WindowsOnTubes, MayTouchWhileTheTubeIsRolled) {
    for (const double seam : {0, 90, 180, 270}) {
        SCOPED_TRACE(seam);
        layTube(seam);
        // The first spans x 5 to 35 and y -20 to 10, the second x 35 to 65 and y -15 to 15. They
        // share the line x = 35 from y = -15 to 10 but no area, so the two holes simply add up.
        draw(Square, {20, -5}, LinesOfOne), draw(Square, {50, 0}, LinesOfOne);
        cut({21, 1}), cut({51, 1});
        for (const double angle : {0, 180, 270, 90, 0}) {
            roll(seam + angle);
            expectWithout(areaAbove(Square, -5) + areaAbove(Square, 0));
        }
    }
}

/// A side of the second one lies partly in the first, and nothing on that wall closes a ring when it is picked.
TEST_F(WindowsOnTubes, LeaveTheOtherWallWholeWhereTheyOverlap) {
    // The diamond's tip reaches x = 35 and the square begins at x = 30. What they share is a
    // triangle 10 wide and 5 deep, so 25, and the bend of the tube adds less than 0.1 to it.
    constexpr double kCommon = 25;
    for (const Way way : {LinesOfOne, Lines, Walls}) {
        SCOPED_TRACE(way);
        layTube(90);
        draw(Diamond, {20, 0}, way);
        cut({21, 1});
        draw(Square, {45, 0}, way);
        // The pick at x = 46 lies in the square but outside the diamond, whose hole is already
        // cut.
        cut({46, 1});
        MSG_send_update();
        expectWithout(areaAbove(Diamond, 0) + areaAbove(Square, 0) - kCommon);
    }
}

/// One that lies within another cuts nothing for a while, though its image on the other wall lies there alone.
TEST_F(WindowsOnTubes, MayCoverEachOther) {
    for (const Way way : {LinesOfOne, Lines}) {
        SCOPED_TRACE(way);
        layTube(90);
        draw(Square, {20, 0}, way);
        const std::vector<Dag_node*> covered = draw(Diamond, {60, 0}, way);
        cut({21, 1}), cut({61, 1});
        // The diamond now fits into the square and touches the middles of its sides, so the
        // square's hole is the whole of the loss.
        move(covered, {20, 0});
        expectWithout(areaAbove(Square, 0));
        move(covered, {60, 0});
        expectWithout(areaAbove(Square, 0) + areaAbove(Diamond, 0));
    }
}

/// Over the silhouette both walls have one hole, and beyond it or the end there is none.
TEST_F(WindowsOnTubes, ComeBackToTheirWallWhenTheyAreDragged) {
    constexpr int kSteps = 20;
    const Place start{20, 0}, end{20, -20};
    // These places lie clear of the tube: at y = 90 the square begins at 75, beyond the radius of
    // 60, at x = 120 it begins at 105, and at x = -40 it ends at -25.
    for (const Place& beyond : {Place(20, 90), Place(20, -90), Place(120, 0), Place(-40, 0)})
        for (const Way way : {LinesOfOne, Lines, Walls}) {
            SCOPED_TRACE(testing::Message() << beyond.first << ' ' << beyond.second << ", way " << way);
            layTube(90);
            const std::vector<Dag_node*> sides = draw(Square, start, way);
            cut({21, 1});
            const auto place = [&](double x, double y) {
                for (Dag_node* side : sides) {
                    DAG_transform_set(side, {.translation = {x, y, 0}});
                    MSG_send_dag_modified(side);
                }
                MSG_send_update();
            };
            // Goes out and back in 20 steps a leg, so about 4.5 a step towards y = 90. Counting
            // begins at 1 because the leg's start is where the window already stands. The area is
            // compared once, after the last step.
            for (const auto& [from, to] : {std::pair(start, beyond), std::pair(beyond, end)})
                for (int i = 1; i <= kSteps; ++i)
                    place(std::lerp(from.first, to.first, double(i) / kSteps),
                          std::lerp(from.second, to.second, double(i) / kSteps));
            expectWithout(areaAbove(Square, end.second));
            if (way != LinesOfOne) continue;
            // At x = 0 the square spans -15 to 15, so its side at x = -15 misses the tube and half
            // of the hole remains, open to the end.
            place(0, end.second);  // one side lies beyond the end, and nothing lacks it
            expectWithout(areaAbove(Square, end.second) / 2);
            EXPECT_EQ(MO_status_with_inputs(*MO_trim_cmd_find(tube)), 0);
        }
}

/// One that is wider than the tube leaves a piece of that on each side. Back in its wall, it is the hole that it was.
TEST_F(WindowsOnTubes, MayBeWiderThanTheTube) {
    constexpr int kSteps = 12;
    // The circle's radius grows to 4.7 * 15 = 70.5, more than the tube's 60.
    constexpr double kFromStart = 40, kMost = 4.7;
    // Goes round the tube and adds up what is left of its length at each angle. Up to the tube's
    // radius just the upper wall is cut, beyond it both are. At radius 70.5 and y = 60 the half
    // chord is about 37, which leaves 3 at either end, while at y = 0 it exceeds 40 and leaves
    // nothing.
    const auto areaBeside = [](double radius) {  // of the whole tube
        constexpr int kSteps = 20000;
        double area = 0;
        for (int i = 0; i < kSteps; ++i) {
            const double angle = 2 * M_PI * (i + 0.5) / kSteps, y = kRadius * std::sin(angle),
                         half = std::sqrt(std::max(0., radius * radius - y * y));
            const bool isCut = std::abs(y) < radius && (radius > kRadius || std::cos(angle) > 0);
            area +=
                isCut ? std::max(0., kFromStart - half) + std::max(0., kLength - kFromStart - half) : kLength;
        }
        return area * 2 * M_PI * kRadius / kSteps;
    };
    for (const double seam : {0, 90, 180}) {
        layTube(seam);
        Dag_node* const ring = cutRing(kFromStart);
        // The size goes from 1 up to 4.7 at i = 0 and down to 1 again. The circle is wider than
        // the tube for i from -2 to 2, where the size is above 4.
        for (int i = -kSteps; i <= kSteps; ++i) {
            const double size = std::lerp(kMost, 1, std::abs(double(i)) / kSteps);
            SCOPED_TRACE(testing::Message() << "seam at " << seam << ", step " << i);
            DAG_transform_set(ring, {.translation = {kFromStart, 0, 0}, .scale = {size, size, size}});
            MSG_send_dag_modified(ring);
            MSG_send_update();
            expectWithout(2 * M_PI * kRadius * kLength - areaBeside(size * kHalf));
        }
        // A hole in the lower wall would have the same area, so the top of the tube is tested by
        // itself: there the trim must be open.
        const qxLinear::Point top =
            qxLinear::Point(kFromStart, 0, kRadius) * *DagNodeInstance(tube).worldMatrix().inverse();
        const auto [u, v] = nearestTo(tube, {top.x(), top.y(), top.z()});
        EXPECT_FALSE(ZQI_isParameterValueActive(DAG_get_first_trim_region(tube), u, v)) << "seam at " << seam;
    }
}

/// Over the silhouette it runs round the hole in both walls, and then round its own again.
TEST_F(WindowsOnTubes, KeepFlangesAlongTheirOwnRim) {
    constexpr int kSteps = 15;
    constexpr double kAway = -kRadius - 2 * kHalf;
    for (const double seam : {0, 90}) {
        SCOPED_TRACE(seam);
        layTube(seam);
        Dag_node* const ring = cutRing(kLength / 2);
        auto made = std::make_unique<TubeFlange>();
        made->radius.add(0, 3), made->angle.add(0, 90), made->length.add(0, 8);
        // The circle was thrown onto the tube, but a flange needs the rim of the hole, so curves
        // that do not bound the trim are passed over.
        for (auto* curve = DAG_get_curves_on_surface(tube); curve; curve = curve->next)
            if (MO_cos_is_trim_boundary(curve))
                made->edges.emplace_back(MoContact(DagNodeInstance(tube), curve));
        const TubeFlange& flange = install(std::move(made));
        const double area = areaOf(flange.roll);
        // y goes from -6 to -90 and back to 0. At -90 the ring ends at -75, clear of the tube, so
        // the flange loses its rim on the way and must return to the area it had before.
        for (int i = 1 - kSteps; i <= kSteps; ++i)
            move({ring}, {kLength / 2, kAway * (1 - std::abs(double(i)) / kSteps)});
        EXPECT_EQ(flange.command()->status, 0);
        EXPECT_NEAR(areaOf(flange.roll), area, 1e-3 * area);
    }
}

/// There the tube has half of them, and their walls are known by what they close in space.
TEST_F(WindowsOnTubes, MayLieOverItsEnd) {
    for (const double seam : {0, 75, 165, 255, 345})
        for (const double y : {-25, 10, 25}) {
            SCOPED_TRACE(testing::Message() << "seam at " << seam << ", " << y);
            layTube(seam);
            const std::vector<Dag_node*> walls = draw(Trapeze, {40, y}, Walls);
            cut({41, y + 1});
            // Ends and inner places take turns. The trapeze is symmetric in x, so at x = 0 and x =
            // 80 exactly half of it lies on the tube, which is the divisor of 2 below.
            for (const double x : {0., 40., kLength, 20.}) {
                move(walls, {x, y});
                expectWithout(areaAbove(Trapeze, y) / (x > 0 && x < kLength ? 1 : 2));
            }
        }
}

}  // namespace
