// Bodies with round lids, as pins and pipes. Users unite them or cut them out of each other, and drag them about: they stay closed.
#include <cmath>

#include "commands/history.h"
#include "nurbs/curves/conics.h"
#include "nurbs/surfaces/surface_measure.h"
#include "nurbs/surfaces/surfaces.h"
#include "scene/shapes/surface_curves.h"
#include "united_bodies.h"

namespace {

using namespace scene_test;
using qxLinear::Point;

// The tests share one course: draw two bodies, let them meet, cut and hide faces as users would,
// then move or replace a body and compare the volume with one worked out by hand. A Solid tells by
// its sign where a point lies, negative being inside, so std::max of two solids is what they have
// in common. Bodies that move as one are put below a group, while their single faces stay in the
// inherited list that is measured.
class RoundBodies : public UnitedBodies {
 protected:
    struct Pin {
        Dag_node *group, *wall, *foot, *top;
    };
    // The lids face along z whatever the ends are, so from and to have to lie above each other.
    // The faces are added as wall, foot, top.
    Pin drawPin(const Point& from, const Point& to, double radius) {
        const auto lid = [&](const Point& middle) {
            const double up[] = {0, 0, 1};
            face({}, {zq_bs_cir_CrN(middle.data(), radius, up)});
            return faces.back();
        };
        Dag_node* const wall = draw(zq_srf_cyl(from.data(), to.data(), radius));
        // A braced list is evaluated from left to right. Both lids therefore exist, foot first,
        // before the last two entries of the list are read as foot and top.
        return {group({wall, lid(from), lid(to)}), wall, faces[faces.size() - 2], faces.back()};
    }
    static Dag_node* group(const std::vector<Dag_node*>& parts) {
        Dag_node* const all = DAG_new_node("group");
        DAG_insert_below(VO_getWorld(), all);
        for (Dag_node* const part : parts) DAG_group_general(all, part, true, true);
        return all;
    }
    static void hide(std::initializer_list<Dag_node*> all) {
        for (Dag_node* const each : all) DAG_set_disp_invisible(each, true);
        MSG_send_update();
    }
    static Solid between(double low, double high) {
        // With 0 and 40, a point at z = 10 gives max(-10, -30) = -10 and lies inside, while z = 45
        // gives 5 and lies outside.
        return [=](const Point& at) { return std::max(low - at[2], at[2] - high); };
    }
    static Solid round(const Point& middle, double radius) {
        return [=](const Point& at) { return std::hypot(at[0] - middle[0], at[1] - middle[1]) - radius; };
    }
    /// What two discs have in common whose middles lie so far apart.
    static double common(double a, double b, double apart) {
        // One disc lies within the other, so the smaller one counts whole. This also takes the
        // case of a common middle, where the division by apart below would fail.
        if (apart <= std::abs(a - b)) return M_PI * std::pow(std::min(a, b), 2);
        if (apart >= a + b) return 0;
        const auto beyond = [=](double radius, double other) {
            // This is how far the middle lies from the chord through both crossings, and it is
            // negative once the middle lies beyond that chord. For radii of 20 at a distance of 8
            // it is 64 / 16 = 4. Each segment then has 400 * acos(0.2) - 4 * sqrt(384), about
            // 469.4, and both have 938.8.
            const double far = (apart * apart + radius * radius - other * other) / (2 * apart);
            return radius * radius * std::acos(far / radius) - far * std::sqrt(radius * radius - far * far);
        };
        return beyond(a, b) + beyond(b, a);
    }
};

/// The wall of each runs along the rim of the other one's lid.
TEST_F(RoundBodies, StayClosedWhereTheyWereAsWide) {
    // The second pin reaches 5 into the first, and with the same radius their walls coincide
    // there.
    const Pin pin = drawPin({0, 0, 0}, {0, 0, 40}, 20), next = drawPin({0, 0, 35}, {0, 0, 45}, 20);
    meet(next.group, pin.group);
    cut(next.wall, between(0, 40)), hide({pin.top, next.foot});
    // The offsets count from the start and not from the last place, so the final one brings the
    // pin back and has to restore the first result.
    for (const Point& by : {Point(), {8, 0, 0}, {0, 0, 3}, {3, -4, 2}, {0, 0, 0}}) {
        edit([&] { moveTo(next.group, by); });
        // The pins are 40 and 10 long, hence the 50, and what they share is counted once. Moved by
        // {3, -4, 2} they overlap by 3 in height and their axes are 5 apart.
        EXPECT_NEAR(volume(), 50 * 400 * M_PI - (5 - by[2]) * common(20, 20, std::hypot(by[0], by[1])), 25)
            << by[0] << " " << by[2];
    }
}

TEST_F(RoundBodies, StayClosedWithARoundEnd) {
    constexpr double kRadius = 12;
    const Pin pin = drawPin({0, 0, -30}, {0, 0, 0}, kRadius);
    const double middle[] = {0, 0, 0};
    Dag_node* const ball = draw(zq_srf_sph(middle, kRadius));
    meet(ball, pin.group);
    // Half of the ball lies in the pin and goes. The pin's top is hidden, as its rim is the ball's
    // equator and it would part the body.
    cut(ball, between(-kRadius, 0)), hide({pin.top});
    for (const double by : {0., -5., 5., 0.}) {
        edit([&] { moveTo(ball, {0, 0, by}); });
        const double above = kRadius + by;  // the end
        // The pin adds 30 * 144 * pi. What the ball has above z = 0 is a cap of height h with pi *
        // h * h * (12 - h / 3): for an offset of 5, h is 17, and for -5 it is 7.
        EXPECT_NEAR(volume(), M_PI * (30 * kRadius * kRadius + above * above * (kRadius - above / 3)), 10)
            << by;
    }
}

/// A ball is a single surface. In the block it is a hollow of it, and a dent once it comes out.
TEST_F(RoundBodies, HaveADentWhereTheirHollowComesOut) {
    constexpr double kRadius = 7, kBall = 4 * M_PI / 3 * kRadius * kRadius * kRadius;
    Dag_node* const block = draw(Box{{0, 0, 0}, {60, 60, 20}});
    const double middle[] = {30, 30, 10};
    Dag_node* const ball = draw(zq_srf_sph(middle, kRadius));
    // The command is set up by hand here, as the ball starts wholly within the block and there is
    // no line yet to cut along.
    auto made = std::make_unique<Intersect>();
    made->first = ball, made->target = block;
    made->isOnBoth = true, made->tolerance = 1e-3;
    install(std::move(made), 1);  // nothing meets yet
    group({block, ball});
    MSG_send_update();
    for (const double by : {8., 0., -5.}) {
        edit([&] { moveTo(ball, {0, 0, by}); });
        // The ball's middle is at 10 + by in a block 20 high, so an offset of 8 lets it out by 8 +
        // 7 - 10 = 5, and -5 lets it out by 2 at the foot.
        const double out = std::max(0., std::abs(by) + kRadius - 10);
        const double beyond = M_PI * out * out * (kRadius - out / 3);
        // Outside the block there is only a dent, so the part of the ball within is taken off.
        // When nothing comes out, block and ball are two separate shells and the ball's volume is
        // added.
        EXPECT_NEAR(volumes(), 72000 + (out > 0 ? beyond - kBall : kBall), 5) << by;
    }
}

/// The lids of the pipe were never cut before it was grouped with its wall.
TEST_F(RoundBodies, HaveTheirBoreWhereverItLeavesThePipe) {
    const Box block{{0, 0, 0}, {80, 60, 10}};
    const Point middle(40, 30, 0);
    Dag_node* const wall = draw(block);
    // The pipe is 50 long and the block 10 thick, so 40 of it stand outside. The bore is longer
    // than the pipe at both ends and goes right through.
    const Pin pipe = drawPin({40, 30, -20}, {40, 30, 30}, 12);
    meet(pipe.group, wall);
    cut(wall, round(middle, 12)), cut(pipe.wall, block);
    Dag_node* const body = group({wall, pipe.group});
    const Pin bore = drawPin({40, 30, -25}, {40, 30, 35}, 8);
    meet(bore.group, body);
    cut(pipe.foot, round(middle, 8)), cut(pipe.top, round(middle, 8));
    // The false keeps the part of the bore's wall between the pipe's ends. Its own lids lie beyond
    // them and are hidden.
    cut(bore.wall, between(-20, 30), false), hide({bore.foot, bore.top});
    for (const Point& by : {Point(), {3, 3, 0}, {0, -7, 0}, {0, 0, 0}}) {
        edit([&] { moveTo(bore.group, by); });
        // In the block the bore takes its full disc over 10, which is 640 pi, even where it leaves
        // the pipe. Outside it takes only what it shares with the pipe. That becomes less than its
        // disc once it is more than 12 - 8 = 4 off the axis, as for {3, 3, 0} with 4.24.
        const double left = 48000 + 40 * (144 * M_PI - common(12, 8, std::hypot(by[0], by[1]))) - 640 * M_PI;
        EXPECT_NEAR(volume(), left, 25) << by[0] << " " << by[1];
    }
}

/// The pin's bore has come to lie elsewhere, and left the ball. Then another ball takes its place: neither of these is a group.
TEST_F(RoundBodies, AreCutAsBeforeWithABall) {
    constexpr double kRadius = 30, kNext = 10;
    const Point origin, middle(20, 0, 25);
    // The middles are sqrt(1025), about 32.02, apart, so the balls overlap by 7.98 along the line
    // between them. The lens they share has about 1244, which goes off the large ball's 113097.
    const double far = distance(origin, middle), both = kRadius + kNext - far, apart = kRadius - kNext,
                 common = M_PI * both * both * (far * far + 2 * far * (kRadius + kNext) - 3 * apart * apart) /
                          (12 * far);
    Dag_node* const ball = draw(zq_srf_sph(origin.data(), kRadius));
    const Pin pin = drawPin({0, 0, -30}, {0, 0, 0}, 10);
    meet(pin.group, ball);
    // The solid has no lower end. The pin's foot lies at z = -30, where the ball ends as well, so
    // nothing of the ball is left below it.
    cut(ball, [](const Point& at) { return std::max(round({}, 10)(at), at[2]); });
    cut(
        pin.wall, [&](const Point& at) { return distance(at, origin) - kRadius; }, false),
        hide({pin.foot});
    // The first place gives the bore new lines on the ball. At 300 the pin is clear of it, so the
    // later replacement starts from a ball without a cut.
    for (const Point& by : {Point(-20, 20, 35), {300, 0, 0}}) edit([&] { moveTo(pin.group, by); });
    // Only the large ball stays in the list. The pin's faces would otherwise be measured along
    // with the ball that takes its place.
    faces.resize(1);
    Dag_node* const next = draw(zq_srf_sph(middle.data(), kNext));
    edit([&] {
        EXPECT_TRUE(MO_cmd_replace(MO_cmd_find(ball, NodeUse::Read, Intersect::kNumber), pin.group, next));
        MSG_send_update();
    });
    EXPECT_NEAR(volume(), 4 * M_PI / 3 * std::pow(kRadius, 3) - common, 50);
}

/// The pin's wall and foot come up to the barrel's wall from within. That one was never cut, though users have cut the lid.
TEST_F(RoundBodies, AreCutWhereNothingButTheEdgeOfALidHasTouchedThem) {
    // The pin's axis is 20 off the barrel's, and with its radius of 10 it just reaches the wall at
    // 30. Its foot at z = 25 lies below the barrel's top, so 10 of the pin's 15 stand out.
    const Pin barrel = drawPin({0, 0, 0}, {0, 0, 30}, 30), pin = drawPin({0, 20, 25}, {0, 20, 40}, 10);
    meet(barrel.group, pin.group);
    for (const Dag_node* const touched : {barrel.wall, pin.foot})
        EXPECT_EQ(DAG_get_curves_on_surface(touched), nullptr);
    cut(barrel.top, round({0, 20, 0}, 10)), cut(pin.wall, between(0, 30)), hide({pin.foot});
    EXPECT_NEAR(volume(), 28000 * M_PI, 50);
    Dag_node* shown = pin.group;
    const auto replaceBy = [&](const std::function<Dag_node*()>& drawNext) {
        // The faces of the body shown so far leave the list while it is still known. Afterwards
        // shown is set to the next one, so that calls can follow each other.
        std::erase_if(faces, [&](const Dag_node* face) { return DAG_get_parent(face) == shown; });
        edit([&] {
            Dag_node* const next = drawNext();
            EXPECT_TRUE(MO_cmd_replace(MO_cmd_find(shown, NodeUse::Read, Intersect::kNumber), shown, next));
            MSG_send_update();
            shown = next;
        });
    };
    replaceBy([&] { return draw(Box{{-10, -40, 5}, {10, 0, 25}}); });
    // This is the area of the barrel below the box, the integral of sqrt(900 - x * x) from -10 to
    // 10, about 588.7. Of the box's 800 some 211.3 stand out, and over a height of 20 they add
    // about 4226.
    const double within = 10 * std::sqrt(800) + 900 * std::asin(1. / 3);
    EXPECT_NEAR(volume(), 27000 * M_PI + 20 * (800 - within), 50);
    for (const double y : {10., 20.}) {  // all of it lies in the barrel, also where it touches that
        replaceBy([&] { return drawPin({0, y, 5}, {0, y, 25}, 10).group; });
        EXPECT_NEAR(volume(), 27000 * M_PI, 50) << y;
    }
}

/// Neither of them is a group.
TEST_F(RoundBodies, AreCutAsBeforeWhereBothAreBalls) {
    constexpr double kRadius = 10, kBall = 4 * M_PI / 3 * kRadius * kRadius * kRadius;
    struct Case {
        const char* name;
        bool isInsideGoneOfFirst, isInsideGoneOfSecond;
        double balls, commons;  ///< what is left is so many of these
    };
    // The flags tell whether the part inside the other ball goes. United, both lose it and the
    // lens counts once less. Cut out, the second keeps it as the wall of the dent. In common, both
    // keep nothing else.
    for (const Case& its : {Case{"united", true, true, 2, -1},
                            {"cut out", true, false, 1, -1},
                            {"common", false, false, 0, 1}}) {
        const auto ball = [](double x) {
            return [=](const Point& at) { return std::hypot(at[0] - x, at[1], at[2]) - kRadius; };
        };
        const double first[] = {0, 0, 0}, second[] = {12, 0, 0};
        Dag_node *const a = draw(zq_srf_sph(first, kRadius)), *const b = draw(zq_srf_sph(second, kRadius));
        meet(a, b);
        cutAtOnce(a, ball(12), its.isInsideGoneOfFirst), cut(b, ball(0), its.isInsideGoneOfSecond);
        // The middles come to lie 12, 112, 8, 8 and 12 apart. At 112 the balls are clear of each
        // other, and at -20 the second has passed to the other side.
        for (const double by : {0., 100., -4., -20., 0.}) {
            edit([&] { moveTo(b, {by, 0, 0}); });
            // The lens is two equal caps of this height. At a distance of 12 it is 10 - 6 = 4, and
            // the lens has 2 * pi * 16 * (10 - 4 / 3), about 871.
            const double out = std::max(0., kRadius - std::abs(12 + by) / 2),
                         common = 2 * M_PI * out * out * (kRadius - out / 3);
            EXPECT_NEAR(volumes(), its.balls * kBall + its.commons * common, 10) << its.name << " " << by;
        }
        // The scene is built anew for the next case. The list has to be emptied too, as its nodes
        // belong to the scene that has gone.
        TearDown(), SetUp();
        faces.clear();
    }
}

/// Neither of them is a group, and neither has lids.
TEST_F(RoundBodies, AreCutAsBeforeWhicheverSideTheirWallsShow) {
    for (const bool isInsideOut : {false, true}) {
        const Point ends[] = {{0, 0, -20}, {0, 0, 20}}, from(2, 0, 0), to(16, 0, 0);
        zq_surface* const wall = zq_srf_cyl(ends[0].data(), ends[1].data(), 9);
        // Turning round one parameter direction flips the side to which the surface faces and
        // leaves its shape as it is. It is done before draw() takes the surface.
        if (isInsideOut) zq_srf_rev_dir_u(wall);
        Dag_node *const body = draw(wall), *const pipe = draw(zq_srf_cyl(from.data(), to.data(), 2));
        meet(pipe, body);
        cut(pipe, round({}, 9));
        for (const double by : {1., 2., -1., 0.}) {
            edit([&] { moveTo(body, {by, 0, 0}); });
            // Around a pipe of radius 2 the wall's distance is sqrt(81 - 4 * sin² t), which is 9
            // at most and 8.888 in the mean.
            const double within = 8.888;  // to the wall, in the mean
            // Neither body is closed, so the area of the pipe's remaining piece is measured
            // instead of a volume. It is the circumference 4 pi times the mean length: 7.112 for
            // an offset of 0, which makes about 89.4.
            EXPECT_NEAR(zq_mp_area_fac(DAG_get_first_trim_region(pipe), 1e-3), 4 * M_PI * (16 - by - within),
                        0.1)
                << isInsideOut << " " << by;
        }
    }
}

/// Two of the prism's edges run along the pin's wall, which lies outside and is hidden.
TEST_F(RoundBodies, ShowTheWallThatSharpEdgesHaveTouched) {
    constexpr double kRadius = 25, kStep = 0.1;
    const Point middle(5, 35, 20);
    // The corners at (-10, 15) and (-10, 55) are each sqrt(15 * 15 + 20 * 20) = 25 from the pin's
    // axis, just its radius. The third is 22.4 away, so the whole triangle lies within the pin at
    // first.
    prism({{-10, 15, 25}, {15, 15, 25}, {-10, 55, 25}}, 30);
    Dag_node* const block = group({faces[0], faces[1], faces[2], faces[3], faces[4]});
    const Pin pin = drawPin(middle, {5, 35, 30}, kRadius);
    meet(pin.group, block);
    // The prism stands from z = 25 to 55 and the pin ends at 30. The three side walls lose their
    // lowest 5, and the piece of the pin's top within the prism becomes the new floor.
    for (const int wall : {2, 3, 4}) cutAtOnce(faces[size_t(wall)], between(20, 30));
    const auto isInPrism = [](double x, double y) {
        return x > -10 && y > 15 && 40 * (x + 10) + 25 * (y - 15) < 1000;
    };
    cutAtOnce(
        pin.top, [&](const Point& at) { return isInPrism(at[0], at[1]) ? -1 : 1; }, false);
    hide({faces[0], pin.wall, pin.foot});
    for (const double by : {0., 15.}) {
        edit([&] { moveTo(pin.group, {by, 0, 0}); });
        double common = 0;
        // The shared area is summed over the middles of small squares, as a triangle and a moved
        // disc have no short formula. With an offset of 0 it is close to 500, so 15000 - 2500
        // remain.
        for (double x = -10 + kStep / 2; x < 15; x += kStep)
            for (double y = 15 + kStep / 2; y < 55; y += kStep)
                if (isInPrism(x, y) && std::hypot(x - 5 - by, y - 35) < kRadius) common += kStep * kStep;
        EXPECT_NEAR(volume(), 500 * 30 - 5 * common, 15) << by;
    }
}

/// The ring's tube touches its axis. There the block's foot parts it, though it has no line but the outer one.
TEST_F(RoundBodies, ArePartedWhereARingHasNoHole) {
    const double middle[] = {0, 0, 0}, up[] = {0, 0, 1};
    const Box block{{-30, -30, 0}, {30, 30, 20}};
    Dag_node *const its = draw(block), *const ring = draw(zq_srf_tor(middle, up, 10, 10));
    meet(ring, its);
    // A point's distance from the axis less 10 and its height give its place in the tube's
    // section. The tube's radius is 10 too, so the hole shrinks to a point in the middle.
    cut(its, [](const Point& at) { return std::hypot(std::hypot(at[0], at[1]) - 10, at[2]) - 10; });
    cut(ring, block);
    // The block has 60 * 60 * 20 = 72000. The ring's lower half stands out below it and adds half
    // of 2 * pi * pi * 10 * 100, about 9870.
    EXPECT_NEAR(volume(), 72000 + M_PI * M_PI * 1000, 20);
}

/// The block ends in the ring's axis, where two of its lines touch.
TEST_F(RoundBodies, AreHalvedAlongTheAxisOfARingWithoutAHole) {
    const double middle[] = {0, 0, 0}, up[] = {0, 0, 1};
    // The block's wall at y = 0 holds the ring's axis. Half of the ring lies in the block and the
    // other half adds about 9870 to its 72000.
    const Box block{{-30, 0, -20}, {30, 30, 20}};
    for (const bool isRingFirst : {true, false}) {
        Dag_node *const its = draw(block), *const ring = draw(zq_srf_tor(middle, up, 10, 10));
        // Both orders are tried, as the command keeps apart which body came first, and the result
        // must not depend on it.
        isRingFirst ? meet(ring, its) : meet(its, ring);
        cut(its, [](const Point& at) { return std::hypot(std::hypot(at[0], at[1]) - 10, at[2]) - 10; });
        cut(ring, block);
        EXPECT_NEAR(volume(), 72000 + M_PI * M_PI * 1000, 20) << isRingFirst;
        TearDown(), SetUp();
        faces.clear();
    }
}

/// The pin's foot lies in the middle of the ring, and so along both of its seams.
TEST_F(RoundBodies, AreCutAlongTheSeamsOfARing) {
    constexpr double kRing = 15, kTube = 5, kPin = 25, kStep = 0.05;
    const double middle[] = {0, 0, 0}, up[] = {0, 0, 1};
    const Point beside(15, -5, 0);
    Dag_node* const ring = draw(zq_srf_tor(middle, up, kRing, kTube));
    const Pin pin = drawPin(beside, {15, -5, 15}, kPin);
    const Solid wall = round(beside, kPin), slab = between(0, 15);
    const Solid inRing = [](const Point& at) {
        return std::hypot(std::hypot(at[0], at[1]) - kRing, at[2]) - kTube;
    };
    meet(pin.group, ring);
    // The pin's solid is bounded by its wall and both its ends, so only the ring's upper half can
    // lose something. The lower half stays whole below the foot.
    cut(ring, [&](const Point& at) { return std::max(wall(at), slab(at)); });
    cut(pin.wall, inRing), cut(pin.foot, inRing);
    double above = 0;  // half of the tube, beside the pin
    for (double x = -20 + kStep / 2; x < 20; x += kStep)
        for (double y = -20 + kStep / 2; y < 20; y += kStep) {
            const double aside = std::hypot(x, y) - kRing;
            // The tube's height above z = 0 is the square root here. The test before it keeps
            // points outside the tube away, where the root would have no value.
            if (std::abs(aside) < kTube && wall({x, y, 0}) > 0)
                above += kStep * kStep * std::sqrt(kTube * kTube - aside * aside);
        }
    // The pin has 625 * 15 * pi. The ring's lower half adds pi * pi * 15 * 25, and to these comes
    // what was summed above.
    EXPECT_NEAR(volume(), M_PI * (kPin * kPin * 15 + M_PI * kRing * kTube * kTube) + above, 20);
}

/// The pin has no line, as the ball's runs along its rim.
TEST_F(RoundBodies, MeetInBothOrdersWhereOnlyTheBallHasALine) {
    constexpr double kRadius = 12;
    const double middle[] = {0, 0, 0};
    for (const bool isPinFirst : {false, true}) {
        const Pin pin = drawPin({0, 0, 0}, {0, 0, 20}, kRadius);
        Dag_node* const ball = draw(zq_srf_sph(middle, kRadius));
        isPinFirst ? meet(pin.group, ball) : meet(ball, pin.group);  // and the status is 0
        cut(ball, between(0, 20)), hide({pin.foot});
        // The cylinder has 144 * 20 * pi and the half ball below it 144 * 8 * pi, together about
        // 12667. A lost half ball would be far beyond the tolerance.
        EXPECT_NEAR(volume(), M_PI * kRadius * kRadius * (20 + kRadius * 2 / 3), 10) << isPinFirst;
        TearDown(), SetUp();
        faces.clear();
    }
}

/// Whichever of the two was picked first, the faces that lie in each other are where they meet.
TEST_F(RoundBodies, TellTheSameOfFlushFacesInBothOrders) {
    for (const bool isBlockFirst : {false, true}) {
        // The bar lies in the block but for its side at x = 40, which is flush with the block's.
        Dag_node *const block = draw(Box{{0, 0, 0}, {40, 80, 45}}), *const bar =
                                                                        draw(Box{{20, 20, 10}, {40, 55, 35}});
        isBlockFirst ? meet(block, bar) : meet(bar, block);
        for (Dag_node* const face : childrenOf(bar)) DAG_set_disp_invisible(face, true);
        MSG_send_update();
        // Now the bar reaches from x = 0 to 20 and from z = 20 to 45, flush with the opposite side
        // and with the top. As its faces are hidden, the block still has to count whole, 40 * 80 *
        // 45.
        edit([&] { moveTo(bar, {-20, 0, 10}); });
        EXPECT_EQ(MO_cmd_find(bar, NodeUse::Read, Intersect::kNumber)->status, 0) << isBlockFirst;
        EXPECT_NEAR(volume(), 144000, 1);
        TearDown(), SetUp();
        faces.clear();
    }
}

/// The second box ends in the seam, over which the first one has left the wall whole.
TEST_F(RoundBodies, AreCutAlongTheirSeamsAgain) {
    constexpr double kPin = 100 * M_PI * 60, kBall = 4 * M_PI / 3 * 15 * 15 * 15,
                     kRing = 2 * M_PI * M_PI * 20 * 25;
    const Solid ball = [](const Point& at) { return std::hypot(at[0], at[1], at[2]) - 15; };
    const Solid ring = [](const Point& at) { return std::hypot(std::hypot(at[0], at[1]) - 20, at[2]) - 5; };
    const Solid pin = [](const Point& at) {
        return std::max({-at[2], at[2] - 60, std::hypot(at[0], at[1]) - 10});
    };
    const double middle[] = {0, 0, 0}, up[] = {0, 0, 1};
    struct Case {
        const char* name;
        std::function<Dag_node*()> draw;
        Solid solid;
        Box first, second;
        double left;
    };
    // The pin loses its top sixth, then half a disc over 20 of its 60, another sixth. The ball
    // loses a cap of height 5, then half of the slab between -5 and 5. The ring loses a quarter
    // turn, then the upper half of another quarter.
    for (const Case& its : {Case{"pin",
                                 [&] {
                                     return drawPin({0, 0, 0}, {0, 0, 60}, 10).group;
                                 },
                                 pin,
                                 {{-20, -20, 50}, {20, 20, 70}},
                                 {{-20, 0, 25}, {20, 20, 45}},
                                 kPin * (1 - 1. / 6 - 1. / 6)},
                            Case{"ball",
                                 [&] { return draw(zq_srf_sph(middle, 15)); },
                                 ball,
                                 {{-20, -20, 10}, {20, 20, 20}},
                                 {{-20, 0, -5}, {20, 20, 5}},
                                 kBall - M_PI * 25 * (15 - 5. / 3) - M_PI / 2 * (2250 - 250. / 3)},
                            Case{"ring",
                                 [&] { return draw(zq_srf_tor(middle, up, 20, 5)); },
                                 ring,
                                 {{-30, -30, -10}, {0, 0, 10}},
                                 {{0, 0, 0}, {30, 30, 10}},
                                 kRing * (1 - 1. / 4 - 1. / 8)}}) {
        SCOPED_TRACE(its.name);
        Dag_node* body = its.draw();
        for (const Box& tool : {its.first, its.second}) {
            // The copy is made before the tool is drawn, as draw() adds the tool's faces to the
            // same list and they must not be cut by the tool itself. In the second round it holds
            // the first box's faces too.
            const std::vector<Dag_node*> before = faces;
            Dag_node* const box = draw(tool);
            meet(box, body);
            for (Dag_node* const face : before) cutAtOnce(face, tool);
            cut(box, its.solid, false);
            // Body and box go into one group, so that the next tool meets what the first one has
            // made and not just the bare surface.
            body = group({body, box});
        }
        EXPECT_NEAR(volume(), its.left, 0.002 * its.left);
        TearDown(), SetUp();
        faces.clear();
    }
}

/// Users cut them but for a sliver that they can't see, as where no more than the tip of the box comes out of the ball.
TEST_F(RoundBodies, AreCutAllAlongOnceOnlySliversWereLeft) {
    constexpr double kRadius = 20, kBall = 4 * M_PI / 3 * kRadius * kRadius * kRadius;
    const double middle[] = {0, 0, 0};
    const Solid inBall = [](const Point& at) { return distance(at, Point(0, 0, 0)) - kRadius; };
    // The first box's corner is 11.8 * sqrt(3), about 20.44, from the middle and comes out by
    // 0.44. The second one's foot at z = -19.3 cuts the ball only near its edge at x = 5, where
    // the ball still reaches down to -19.36.
    const Box withTipOut{{-11.8, -11.8, -11.8}, {30, 30, 30}}, withFootTouched{{5, -30, -19.3}, {40, 30, 30}};
    struct Case {
        const char* name;
        bool isBoxCutInside;
        Box box;
        Point by;
        double volume;
    };
    for (const Case& its :
         {Case{"cut out", false, withTipOut, {-30, -9.1, -9.1}, kBall / 2},
          Case{"united", true, withFootTouched, {-5, 0, 19.3}, kBall * 3 / 4 + 35 * 60 * 49.3}}) {
        SCOPED_TRACE(its.name);
        Dag_node *const ball = draw(zq_srf_sph(middle, kRadius)), *const box = draw(its.box);
        meet(box, ball);
        cut(ball, its.box), cut(box, inBall, its.isBoxCutInside);
        // The first box now covers the half of the ball with x < 0. The second begins at x = 0 and
        // z = 0, so it takes in a quarter of the ball and adds its own 35 * 60 * 49.3.
        edit([&] { moveTo(box, its.by); });
        EXPECT_NEAR(volume(), its.volume, 0.002 * its.volume);
        TearDown(), SetUp();
        faces.clear();
    }
}

/// Each bore has a command of its own. The block's other walls stay whole, whichever block comes.
TEST_F(RoundBodies, HaveTheirRowOfBoresInEachBlockThatComes) {
    constexpr double kRadius = 5, kFloor = 10;
    const Box low{{0, 0, 0}, {100, 40, 30}};
    Dag_node* block = draw(low);
    // The top is the last face that draw() adds for a box, so it has to be fetched before the
    // bores are drawn.
    Dag_node *const top = faces.back(), *middle = nullptr;
    std::vector<Dag_node*> bores;
    std::vector<MO_Command*> commands;
    for (const double x : {10., 50., 90.}) {
        const Pin bore = drawPin({x, 20, kFloor}, {x, 20, 40}, kRadius);
        meet(bore.group, block);
        // The commands are kept, as each bore has its own and all three must be handed the next
        // block.
        commands.push_back(MO_cmd_find(bore.group, NodeUse::Read, Intersect::kNumber));
        cutAtOnce(top, round({x, 20, 0}, kRadius)), cutAtOnce(bore.wall, low, false), hide({bore.top});
        // Wall and foot bound the bore and count in later volumes. The bore's top stands above the
        // block and was hidden, so it stays out.
        bores.insert(bores.end(), {bore.wall, bore.foot});
        if (x == 50) middle = bore.group;
    }
    for (int i = 1; i < 9; ++i) {
        // The heights alternate between 35 and 25. Both stay above the floor at 10 and below the
        // bore's end at 40, so the holes remain blind and open at the top.
        const double height = i % 2 ? 35 : 25;
        faces.clear();
        Dag_node* const next = draw(Box{{0, 0, 0}, {100, 40, height}});
        edit([&] {
            // The three replacements are made before one update, within a single edit, so the
            // bores change over to the new block together.
            for (MO_Command* const command : commands) EXPECT_TRUE(MO_cmd_replace(command, block, next));
            MSG_send_update();
        });
        block = next;
        faces.insert(faces.end(), bores.begin(), bores.end());
        for (const double by : {0., 3., 0.}) {
            edit([&] { moveTo(middle, {by, 0, 0}); });
            // For a height of 35 this is 140000 - 3 * 25 * 25 * pi, about 134110. The middle bore
            // moves by 3 at most, clear of its neighbours and the walls, so the volume must not
            // change.
            EXPECT_NEAR(volume(), 4000 * height - 3 * M_PI * kRadius * kRadius * (height - kFloor), 10) << i;
        }
    }
}

/// Nobody sees that a speck of the box's top lies in the ball, and users hide it with the other walls that don't.
TEST_F(RoundBodies, ShowTheWallOfWhichNoMoreThanASpeckWasInside) {
    constexpr double kRadius = 20, kBall = 4 * M_PI / 3 * kRadius * kRadius * kRadius;
    const double middle[] = {0, 0, 0};
    const Solid inBall = [](const Point& at) { return distance(at, Point(0, 0, 0)) - kRadius; };
    // The top at 19.98 cuts the ball just below its pole. The circle there has a radius of about
    // 0.89, and half of it lies on the box's top.
    const Box tool{{-30, -30, -30}, {0, 30, 19.98}};
    Dag_node *const ball = draw(zq_srf_sph(middle, kRadius)), *const box = draw(tool);
    Dag_node* const top = childrenOf(box)[5];
    meet(box, ball);
    cutAtOnce(ball, tool);
    for (Dag_node* const wall : childrenOf(box))
        if (wall != top) cutAtOnce(wall, inBall, false);
    DAG_set_disp_invisible(top, true);
    MSG_send_update();
    // The top comes to lie at z = 0, where it has to show again as a wall of the cut. The box then
    // takes the quarter with x < 0 and z < 0, and three quarters are left.
    edit([&] { moveTo(box, {0, 0, -19.98}); });
    EXPECT_NEAR(volume(), kBall * 3 / 4, 0.002 * kBall);
}

/// The block's foot lies in the middle of the ring. All that it has in there is next to the ring's axis, where that faces everywhere.
TEST_F(RoundBodies, AreCutAgainWhereARingHasNoHole) {
    const double middle[] = {0, 0, 0}, up[] = {0, 0, 1};
    const Box block{{-30, -30, 0}, {30, 30, 20}};
    Dag_node *const its = draw(block), *const ring = draw(zq_srf_tor(middle, up, 10, 10));
    meet(ring, its);
    // With false both keep what lies inside the other, so the result is what they share: the
    // ring's upper half, about 9870.
    cut(
        its, [](const Point& at) { return std::hypot(std::hypot(at[0], at[1]) - 10, at[2]) - 10; }, false);
    cut(ring, block, false);
    // The volume is measured only after the block has been lifted by 3 and put back, which makes
    // the cut be worked out anew on the plane through the ring's middle.
    for (const double z : {3., 0.}) edit([&] { moveTo(its, {0, 0, z}); });
    EXPECT_NEAR(volume(), M_PI * M_PI * 1000, 20);
}

/// The tip of each lies on the other one's outside.
TEST_F(RoundBodies, AreUnitedWhereRingsTouchInTheirTips) {
    const double middle[] = {0, 0, 0}, other[] = {0, 20, 0}, up[] = {0, 0, 1};
    const auto outOf = [](double y) {
        // Negative within the ring whose middle is at y, so cutting with it takes away what lies
        // in that ring.
        return [=](const Point& at) { return std::hypot(std::hypot(at[0], at[1] - y) - 10, at[2]) - 10; };
    };
    Dag_node *const ring = draw(zq_srf_tor(middle, up, 10, 10)), *const next =
                                                                     draw(zq_srf_tor(other, up, 10, 10));
    meet(ring, next);
    // Each ring has to come out with no curve numbered 2, though they touch in points besides
    // where they cross.
    for (const Dag_node* its : {ring, next}) EXPECT_FALSE(DAG_get_curve_on_surface_n(its, 2));
    cut(ring, outOf(20)), cut(next, outOf(0));
    // Each ring has 2 * pi * pi * 1000, about 19739. The expected volume is some 6840 less than
    // both together, which is the part they share.
    EXPECT_NEAR(volume(), 32640, 60);
}

/// The block's edge touches the ball. There lines were fitted across each other, with a speck between them that has gone the other way.
TEST_F(RoundBodies, AreCutAsBeforeWhereAnEdgeHasTouchedThem) {
    // Two edges touch the ball: the one at x = 15, y = 10 and the one at y = 10, z = 15. Both are
    // sqrt(20 * 20 + 15 * 15) = 25 from its middle, just its radius.
    const Box block{{15, 10, 15}, {50, 60, 50}};
    const double middle[] = {35, 25, 35};
    Dag_node *const its = draw(block), *const ball = draw(zq_srf_sph(middle, 25));
    meet(its, ball);
    cut(
        its, [&](const Point& at) { return qxLinear::distance(at, Point(middle)) - 25; }, false);
    cut(ball, block, false);
    // The edge at x = 10, y = 15 is now sqrt(25 * 25 + 10 * 10), about 26.9, from the middle and
    // clear of the ball, so the touching points are gone.
    edit([&] { moveTo(its, {-5, 5, -5}); });
    EXPECT_NEAR(volume(), 30213, 40);
}

/// What was cut along a lid and a wall goes over to one wall of the next body, which the pin parts in three.
TEST_F(RoundBodies, AreCutAsBeforeWhereOneWallTakesThePlaceOfTwo) {
    // The node is turned about the given middle, and the result wraps a solid so that it follows
    // the node.
    const auto turn = [](Dag_node* node, const Point& middle, const Point& degrees) {
        DagTransform turned = DAG_transform_get(node);
        for (const int i : {0, 1, 2}) turned.rotation[i] = degrees[i];
        const Point now = middle * DAG_transform_to_matrix(turned);
        // The rotation alone would carry the middle off to now. The translation makes up for that
        // difference, so the body turns on the spot.
        for (const int i : {0, 1, 2}) turned.translation[i] += middle[i] - now[i];
        DAG_transform_set(node, turned);
        MSG_send_dag_modified(node);
        const auto back = DAG_transform_to_matrix(turned).inverse();
        // The solid is described where the body was drawn, so a point is brought back there before
        // it is asked. The inverse is captured by value and outlives this call.
        return [=](const Solid& solid) { return [=](const Point& at) { return solid(at * *back); }; };
    };
    const Point foot(0, 20, 0), top(0, 20, 25);
    const Box box{{-25, 5, 0}, {5, 50, 30}};
    const Solid round = [](const Point& at) {
        return std::max({std::hypot(at[0] - 5, at[1] - 20) - 25, 5 - at[2], at[2] - 25});
    };
    // The radius shrinks by 0.4 for each unit of height, from 20 at the foot to 20 - 0.4 * 25 = 10
    // at the top, as on the surface drawn below.
    const Solid cone = [](const Point& at) {
        return std::max({std::hypot(at[0], at[1] - 20) - 20 + 0.4 * at[2], -at[2], at[2] - 25});
    };
    // Both ways end with pin and box united. One unites them directly and gives the volume to
    // compare with, the other unites pin and cone first and then puts the box in the cone's place.
    const auto drawn = [&](bool isConeFirst) {
        faces.clear();
        const Pin pin = drawPin({5, 20, 5}, {5, 20, 25}, 25);
        const Solid ofPin = turn(pin.group, {5, 20, 15}, {0, 15, 15})(round);
        const auto drawBox = [&] {
            Dag_node* const its = draw(box);
            return std::pair(its, turn(its, {-10, 27.5, 15}, {90, 0, 45})(box));
        };
        const auto unite = [&](Dag_node* other, const Solid& its) {
            meet(pin.group, other);
            const auto onBoth = [](const Solid& cutter, const Solid& own) {  // and not beyond a round lid
                // A point counts as inside the cutter only if it also lies within 0.2 of the own
                // body. The small margin keeps points on the body's own faces, where own is about
                // 0, from being dropped by rounding.
                return [=](const Point& at) { return std::max(cutter(at), own(at) - 0.2); };
            };
            cutAtOnce(pin.group, onBoth(its, ofPin)), cutAtOnce(other, onBoth(ofPin, its));
            MSG_send_update();
        };
        if (!isConeFirst) {
            const auto [its, solid] = drawBox();
            unite(its, solid);
            return volume();
        }
        Dag_node* const wall = draw(zq_srf_cne(foot.data(), top.data(), 20, 10));
        const double up[] = {0, 0, 1};
        face({}, {zq_bs_cir_CrN(foot.data(), 20, up)}), face({}, {zq_bs_cir_CrN(top.data(), 10, up)});
        Dag_node* const former = group({wall, faces[faces.size() - 2], faces.back()});
        unite(former, cone);
        // The pin's three faces were drawn first and stay. The cone's go, and drawBox() adds those
        // of the box during the edit.
        faces.resize(3);
        edit([&] {
            MO_Command* const command = MO_cmd_find(pin.group, NodeUse::Read, Intersect::kNumber);
            EXPECT_TRUE(MO_cmd_replace(command, former, drawBox().first));
            MSG_send_update();
        });
        return volume();
    };
    const double expected = drawn(false);
    // Without this bound two results that are both far too small could agree and pass.
    EXPECT_GT(expected, 40000);
    EXPECT_NEAR(drawn(true), expected, 1);
}

/// One wall of a lug is rounded on three sides. The round beside the pin ends on the pin's wall, above an edge that stays sharp.
TEST_F(RoundBodies, AreClosedWithRoundsThatEndOnABentWall) {
    constexpr double kPin = 30, kHalf = 10, kLow = 10, kTop = 40, kRadius = 3;
    const Pin pin = drawPin({}, {0, 0, 60}, kPin);
    const Box lug{{0, -kHalf, kLow}, {60, kHalf, kTop}};
    Dag_node* const its = draw(lug);
    meet(its, pin.group);
    cut(pin.wall, lug), cut(its, round({}, kPin));
    // Faces that are hidden by now, such as a lug wall within the pin, leave the list, so that the
    // rounds and the volume deal with what is shown.
    std::erase_if(faces, DAG_get_disp_invisible);
    // The lug's side meets the pin's wall at x = sqrt(900 - 100), about 28.28, which is asin(1 /
    // 3) or about 0.34 round from the x axis. The edges to be rounded start there.
    const double out = std::sqrt(kPin * kPin - kHalf * kHalf), angle = std::asin(kHalf / kPin);
    edge({out, -kHalf, kLow}, {out, -kHalf, kTop}, kRadius);
    for (const double z : {kLow, kTop}) edge({out, -kHalf, z}, {60, -kHalf, z}, kRadius);
    // This is the area between a sharp corner and its round, for walls whose direction turns by
    // this angle. A right angle gives (1 - pi / 4) * 9, about 1.93.
    const auto taken = [=](double turn) { return (std::tan(turn / 2) - turn / 2) * kRadius * kRadius; };
    // The lug's foot outside the pin: 1200 from x = 0 on, less about 588.7 that the pin covers,
    // which leaves 611.3. The round in the inner corner adds material to it, and the two along the
    // outer edges take some away.
    const double ground = 2 * kHalf * 60 - kHalf * out - kPin * kPin * angle;
    EXPECT_NEAR(run(),
                60 * M_PI * kPin * kPin + (kTop - kLow) * (ground + taken(M_PI / 2 - angle)) -
                    2 * (60 - out) * taken(M_PI / 2),
                10);
}

/// A tool stands on the block and is hidden, so nothing is cut out yet. Rounds may take the whole wall below it, and give it back.
TEST_F(RoundBodies, StayWholeBelowAToolWhileRoundsTakeTheirWall) {
    constexpr double kLong = 100, kHigh = 30;
    const Outline wall{{0, 60, 0}, {kLong, 60, 0}, {kLong, 60, kHigh}, {0, 60, kHigh}};
    // The wall is 30 high, so rounds of 15 from above and below meet and nothing flat is left of
    // it. Smaller radii after that have to bring it back.
    for (const std::vector<double>& radii :
         {std::vector{2., 15., 3.}, std::vector{15., 3.}, std::vector{14., 15., 2.}}) {
        SCOPED_TRACE(radii[0]);
        Dag_node* const block = draw(Box{{0, 0, 0}, {kLong, 60, kHigh}});
        const std::vector<Dag_node*> own = faces;
        Dag_node* const tool = draw(Box{{20, 40, kHigh}, {100, 100, 90}});
        meet(tool, block);
        for (Dag_node* face : childrenOf(tool)) DAG_set_disp_invisible(face, true);
        MSG_send_update();
        // The tool's faces leave the list again, so that the edges are rounded on the block and
        // the volume is the block's alone.
        faces = own;
        rim(wall, radii[0]);
        run();
        for (const double r : radii) {
            setRadius(r);
            // The first term counts the rounds along the whole rim of 260. At the four corners two
            // of them overlap, and r * r * r * (5 / 3 - pi / 2) is counted twice, so it comes off
            // once. For a radius of 2 that makes 223.2 - 3.1.
            const double taken =
                2 * (kLong + kHigh) * r * r * (1 - M_PI / 4) - 4 * r * r * r * (5. / 3 - M_PI / 2);
            EXPECT_NEAR(WithBodies::volume(), kLong * 60 * kHigh - taken, 10) << r;
            // The tool must not come into view through the rounds, whether its faces are still
            // hidden or have been trimmed away.
            for (const Dag_node* face : childrenOf(tool))
                EXPECT_TRUE(DAG_get_disp_invisible(face) || DAG_is_trimmed_away(face)) << r;
        }
        TearDown(), SetUp();
        faces.clear(), edges.clear();
    }
}

/// A bar comes out of a wedge beside its tip. Rounds take the tip, and the bar's end is left on its own, away from all fillets.
TEST_F(RoundBodies, TellThatRoundsPartThem) {
    constexpr double kFrom = 50, kTo = 110, kSize = 10;
    const Outline foot{{0, 0, 0}, {60, 0, 0}, {0, 70, 0}};
    prism(foot, 40);
    Dag_node* const wedge = group(faces);
    const Solid inWedge = [](const Point& at) {
        // The slanted side is divided by the length of its normal, so that its value is a true
        // distance. The margin of 0.2 used below needs that.
        return std::max(
            {-at[0], -at[1], -at[2], at[2] - 40, (70 * at[0] + 60 * at[1] - 4200) / std::hypot(60, 70)});
    };
    Outline near, far;
    for (int i = 0; i < 6; ++i) {
        // The corners stand at 30, 90, 150 degrees and so on, half way between the sides' normals
        // that inBar uses. The bar's middle is at y = 10 and z = 30.
        const double turn = (30 + 60 * i) * M_PI / 180;
        near.push_back({kFrom, 10 + kSize * std::cos(turn), 30 + kSize * std::sin(turn)});
        far.push_back(near.back()), far.back()[0] = kTo;
    }
    face({near}), face({far});
    for (int i = 0; i < 6; ++i) show(zq_srf_pln(near[i].data(), near[(i + 1) % 6].data(), far[i].data()));
    // The wedge has the first five faces, and from there on they are the bar's two ends and six
    // sides.
    Dag_node* const bar = group({faces.begin() + 5, faces.end()});
    const Solid inBar = [](const Point& at) {
        double out = std::max(kFrom - at[0], at[0] - kTo);
        // The sides lie 10 * cos(30 degrees), about 8.66, from the bar's axis. The farthest one
        // decides, so the value is negative only within all six.
        for (int i = 0; i < 6; ++i)
            out = std::max(out, (at[1] - 10) * std::cos(i * M_PI / 3) +
                                    (at[2] - 30) * std::sin(i * M_PI / 3) - kSize * std::cos(M_PI / 6));
        return out;
    };
    meet(bar, wedge);
    const auto onBoth = [](const Solid& cutter, const Solid& own) {
        return [=](const Point& at) { return std::max(cutter(at), own(at) - 0.2); };
    };
    cutAtOnce(wedge, onBoth(inBar, inWedge)), cutAtOnce(bar, onBoth(inWedge, inBar));
    MSG_send_update();
    // The wedge alone has 2100 * 40 = 84000, so the bar has to add something. This makes sure that
    // they were united before the rounds come.
    EXPECT_GT(UnitedBodies::volume(), 84000);
    std::erase_if(faces, DAG_get_disp_invisible);
    // At the bar's height of y = 10 the wedge ends at x = 3600 / 70, about 51.4, and the bar
    // starts at 50. Rounds of 15 take that tip away, so run() is told to expect a body that is
    // left open.
    rim({{0, 0, 0}, {60, 0, 0}, {60, 0, 40}, {0, 0, 40}}, 15);
    run(Round::LeavesBodyOpen);
}

}  // namespace
