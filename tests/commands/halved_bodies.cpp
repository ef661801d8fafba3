// Bodies drawn on a grid that a sheet halves, which touches their walls or lies in them.
#include "bodies_on_a_grid.h"
#include "nurbs/curves/conics.h"

namespace {

using namespace scene_test;

/// At first the sheet touches a round wall, or lies in a flat one. So it parts nothing there, and users hide that wall or keep it.
TEST_F(BodiesOnAGrid, AreHalvedBySheetsThatOnlyTouchedTheirWalls) {
    struct Case {
        const char* name;
        Op op;
        double middle, radius;  ///< no radius: it is square
        double low = -5, length = 20;
    };
    // All but the last tool have a wall at x = 50, where the sheet is drawn: those with their
    // middle at 60 begin there, and those at 40 end there. The last one reaches from 20 to 80, so
    // the sheet goes through its middle.
    for (const Case& its :
         {Case{"a bore beyond", Op::CutOut, 60, 10}, Case{"a boss beyond", Op::Unite, 60, 10, 5},
          Case{"a notch beyond", Op::CutOut, 60, 0}, Case{"a notch before", Op::CutOut, 40, 0},
          Case{"a groove before", Op::CutOut, 40, 0, 10, 70},
          Case{"a bore as wide as the block", Op::CutOut, 50, 30, -5, 60}})
        for (const bool isSheetFirst : {true, false}) {
            SCOPED_TRACE(std::string(its.name) + (isSheetFirst ? ", sheet first" : ""));
            // Half the width in x. A square tool gets 10, so the notch beyond goes from 50 to 70.
            const double wide = std::max(its.radius, 10.);
            const Box square{{its.middle - wide, 30 - its.length / 2, its.low},
                             {its.middle + wide, 30 + its.length / 2, 45}};
            const Point foot(its.middle, 30, its.low), top(its.middle, 30, 45);
            // The tool exists twice: as this function, from which the expected volumes come, and
            // as the faces drawn below. Both must describe the same body. For a round tool the box
            // gives only the height, and the distance from the axis does the rest.
            const Shape block = in(kBlock), tool = [=](const Point&at) {
                const bool isRound = its.radius > 0;
                return square(at) < 0 &&
                       (!isRound || std::hypot(at[0] - foot[0], at[1] - foot[1]) < its.radius);
            };
            Dag_node *const theBlock = draw(kBlock), *theTool = nullptr;
            if (its.radius > 0) {
                // Taken before anything of the pin is drawn, so that together gathers just its
                // wall and its two ends.
                const size_t from = faces.size();
                const double up[] = {0, 0, 1};
                draw(zq_srf_cyl(foot.data(), top.data(), its.radius));
                for (const Point& end : {foot, top}) face({}, {zq_bs_cir_CrN(end.data(), its.radius, up)});
                theTool = together("pin", from);
            } else {
                theTool = draw(square);
            }
            const Shape all = made(block, its.op, tool);
            meet(theTool, theBlock);
            // The faces of either body are cut to the same result, those of the block first and
            // then those of the tool.
            cutTo(all, block, childrenOf(theBlock)), cutTo(all, tool, childrenOf(theTool), block);
            MSG_send_update();
            Dag_node* const whole = make("whole");
            for (Dag_node* const each : {theBlock, theTool}) DAG_group_general(whole, each, true, true);
            MSG_send_update();
            // A copy from before the sheet is drawn, so it holds the faces of the body alone.
            const std::vector<Dag_node*> ofAll = faces;
            Dag_node* const sheet = drawSheet(0, 50, !isSheetFirst);
            meetSheet(whole, sheet, isSheetFirst, its.radius > 0 ? 0 : 1);  // in a face it tells nothing yet
            const auto beyond = [](double x) { return [=](const Point& at) { return at[0] > x; }; };
            const Shape left = made(all, Op::CutOut, beyond(50));
            // The body loses what lies beyond the sheet, and the sheet keeps only what closes the
            // body.
            cutTo(left, all, ofAll), cutTo(left, beyond(50), {sheet}, all);
            MSG_send_update();
            expectVolume(left);
            // Places count from where the sheet was drawn, not from the last move: 25 puts it at x
            // = 75, past tools that end at 70, and -5 at 45. It comes back to 0 in between, where
            // it only touches again.
            for (const double by : {0., 5., 0., 25., -5., 0.}) {
                edit([&] { moveTo(sheet, {by, 0, 0}); });
                expectVolume(made(all, Op::CutOut, beyond(50 + by)));
            }
            // Each case starts with a new scene. The list of faces has to be emptied as well, or
            // nodes of the last scene would be gathered and cut in the next one.
            TearDown(), SetUp();
            faces.clear();
        }
}

/// The sheet lies in an inner wall of an angle, and then in its end, or beside that. A slot may go on from the same wall.
TEST_F(BodiesOnAGrid, AreHalvedAlongTheirOwnWalls) {
    const Outline outline{{0, 0, 0}, {80, 0, 0}, {80, 20, 0}, {20, 20, 0}, {20, 60, 0}, {0, 60, 0}};
    // Inside the box, a point belongs to the angle if either coordinate is under 20: (50, 10)
    // does, and (50, 40) lies in the open corner.
    const Shape around = in({{0, 0, 0}, {80, 60, 30}}),
                angle = [=](const Point&at) { return around(at) && std::min(at[0], at[1]) < 20; };
    // One side of the slot lies at x = 20, in the same plane as the inner wall of the angle, and
    // the slot takes off the upper 10 of the height of 30.
    const Box slot{{20, -5, 20}, {40, 65, 40}};
    struct Case {
        int axis;
        double start;
        bool isSheetFirst, isSlotted = false;
    };
    for (const auto& [axis, start, isSheetFirst, isSlotted] :
         {Case{0, 20, true}, Case{0, 20, false}, Case{1, 20, true}, Case{1, 20, false},
          Case{0, 10, true, true}, Case{0, 10, false, true}}) {
        SCOPED_TRACE(testing::Message() << "axis " << axis << (isSheetFirst ? ", sheet first" : "")
                                        << (isSlotted ? ", slotted" : ""));
        // The inner lambda copies the axis and the place, so the shape it gives can be used after
        // this call has returned.
        const auto beyond = [along = axis](double place) {
            return [=](const Point& at) { return at[along] > place; };
        };
        prism(outline, 30);
        const std::vector<Dag_node*> ofAngle = faces;
        // Gathers from index 0, which is right only because the list of faces was emptied after
        // the last case.
        Dag_node* whole = together("angle", 0);
        Shape all = angle;
        if (isSlotted) {
            Dag_node *const theSlot = draw(slot), *const both = make("slotted");
            all = made(angle, Op::CutOut, in(slot));
            meet(theSlot, whole);
            cutTo(all, angle, ofAngle), cutTo(all, in(slot), childrenOf(theSlot), angle);
            MSG_send_update();
            for (Dag_node* const each : {whole, theSlot}) DAG_group_general(both, each, true, true);
            MSG_send_update();
            whole = both;
        }
        const std::vector<Dag_node*> ofAll = faces;
        Dag_node* const sheet = drawSheet(axis, start, false);
        // The last argument is 1 where the sheet starts in a flat wall, here at 20, and 0 where it
        // starts at 10 inside the body.
        const Intersect& halving = meetSheet(whole, sheet, isSheetFirst, start == 20 ? 1 : 0);
        const Shape left = made(all, Op::CutOut, beyond(start));
        cutTo(left, all, ofAll), cutTo(left, beyond(start), {sheet}, all);
        MSG_send_update();
        expectVolume(left);
        const double end = axis == 0 ? 80 : 60;
        // The sheet goes from the open corner to the end face, past it, back into it, and then
        // into the arm and the inner wall.
        for (const double place : {25., end, end + 10, end, 10., 20.}) {
            SCOPED_TRACE(place);
            Point by;
            by[axis] = place - start;
            edit([&] { moveTo(sheet, by); });
            expectVolume(made(all, Op::CutOut, beyond(place)));
            // Past the end the sheet meets nothing and the status is 1. In the end face itself, at
            // 80 or 60, it still has to be 0.
            EXPECT_EQ(halving.command()->status, place > end ? 1 : 0);
        }
        TearDown(), SetUp();
        faces.clear();
    }
}

/// The sheet comes to touch a bore along a tray from the other side. What is left of that lies in the two thin walls.
TEST_F(BodiesOnAGrid, AreHalvedWhereABoreThroughThinWallsEnds) {
    const Box block{{0, 0, 0}, {80, 60, 20}}, hollow{{5, 5, 5}, {75, 55, 25}};
    // The bore reaches from y = 10 to 20 and is longer than the block, whose ends it passes by 5
    // on both sides. Inside the hollow it has nothing to cut, so it shows only in the two end
    // walls.
    const Shape pin = [](const Point& at) {
        return std::abs(at[0] - 40) < 45 && std::hypot(at[1] - 15, at[2] - 10) < 5;
    };
    Shape all = in(block);
    Dag_node* whole = draw(block);
    // goOn brings the shape up to date along with the body, so after each call all describes what
    // whole has become.
    whole = goOn(whole, all, Op::CutOut, draw(hollow), in(hollow));
    Dag_node* const thePin = drawPin({-5, 15, 10}, {85, 15, 10}, 5);
    Dag_node* const wall = childrenOf(thePin)[0];
    whole = goOn(whole, all, Op::CutOut, thePin, pin);
    const std::vector<Dag_node*> ofAll = faces;
    const auto beyond = [](double y) { return [=](const Point& at) { return at[1] > y; }; };
    Dag_node* const sheet = drawSheet(1, 20, false);
    meetSheet(whole, sheet, true, 0);
    const Shape left = made(all, Op::CutOut, beyond(20));
    cutTo(left, all, ofAll), cutTo(left, beyond(20), {sheet}, all);
    MSG_send_update();
    // At 10 the sheet touches the bore from its low side, at 11 it cuts 1 into it, and at 9 it is
    // clear of it.
    for (const double y : {10., 11., 9.}) {
        edit([&] { moveTo(sheet, {0, y - 20, 0}); });
        // The block up to y, less the hollow, which is 70 long, begins at y = 5 and is 15 deep:
        // 17600 - 6300 = 11300 for y = 11.
        const double beside = 80 * y * 20 - 70 * (y - 5) * 15, angle = std::acos((15 - y) / 5);
        // A segment of the circle times the 10 that both walls are thick together. For y = 11 the
        // cosine is 0.8, the segment 25 * (0.6435 - 0.48) = 4.09, and the bore takes 40.9. For y =
        // 9 the angle has no value, and is not used.
        const double ofPin = y > 10 ? 10 * 25 * (angle - std::sin(angle) * std::cos(angle)) : 0;
        EXPECT_NEAR(volumes(), beside - ofPin, 1) << y;
        // Up to 10 nothing of the bore is left, and its wall may be gone in either way: trimmed or
        // hidden.
        EXPECT_EQ(DAG_is_trimmed_away(wall) || DAG_get_disp_invisible(wall), y <= 10) << y;
    }
}

/// The lines of a tray and a recess on the sheet that halves them close no window which leaves that together with the sheet.
TEST_F(BodiesOnAGrid, AreWholeOnceASheetHasLeftThem) {
    // The recess runs over the full width and opens the tray at its high end in x, so both tools
    // leave lines on the sheet.
    const Box block{{0, 0, 0}, {80, 60, 20}}, hollow{{5, 5, 5}, {75, 55, 25}},
        recess{{65, -5, 5}, {85, 65, 30}};
    Shape all = in(block);
    Dag_node* whole = draw(block);
    for (const Box& tool : {hollow, recess}) whole = goOn(whole, all, Op::CutOut, draw(tool), in(tool));
    const std::vector<Dag_node*> ofAll = faces;
    Dag_node* const sheet = drawSheet(1, 55, false);
    meetSheet(whole, sheet, false, 1);  // in a face it tells nothing yet
    const auto beyond = [](double y) { return [=](const Point& at) { return at[1] > y; }; };
    const Shape left = made(all, Op::CutOut, beyond(55));
    cutTo(left, all, ofAll), cutTo(left, beyond(55), {sheet}, all);
    MSG_send_update();
    Dag_node* const group = make("halved");
    for (Dag_node* const each : {whole, sheet}) DAG_group_general(group, each, true, true);
    MSG_send_update();
    // At 65 the sheet is past the block, which ends at 60, and nothing may be missing from the
    // body. Then it comes back through the wall of the tray to where it was drawn.
    for (const double y : {65., 50., 55.}) {
        SCOPED_TRACE(y);
        edit([&] { moveTo(sheet, {0, y - 55, 0}); });
        expectShape(made(all, Op::CutOut, beyond(y)));
    }
}

/// A slot parts the block, and the sheet lies in its wall or in its air: users pick whole pieces, to which no line of the sheet comes.
TEST_F(BodiesOnAGrid, AreHalvedWhereASlotHasPartedThem) {
    // The slot goes through the whole height and width, and leaves two pieces: x from 0 to 30 and
    // from 50 to 100.
    const Box block{{0, 0, 0}, {100, 60, 30}}, slot{{30, -5, -5}, {50, 65, 45}};
    for (const double start : {50., 40., 30.})
        for (const bool isHighGone : {true, false}) {
            SCOPED_TRACE(testing::Message()
                         << "from " << start << (isHighGone ? ", low left" : ", high left"));
            Shape all = in(block);
            Dag_node *const theBlock = draw(block), *const theSlot = draw(slot);
            Dag_node* const whole = goOn(theBlock, all, Op::CutOut, theSlot, in(slot));
            const std::vector<Dag_node*> ofAll = faces;
            Dag_node* const sheet = drawSheet(0, start, false);
            const bool isInGap = start == 40;
            const Intersect& halving = meetSheet(whole, sheet, isHighGone, isInGap ? 0 : 1);
            const auto beyond = [=](double x) {
                // Says which side goes: points above x if isHighGone, and otherwise the rest.
                return [=](const Point& at) { return (at[0] > x) == isHighGone; };
            };
            const Shape left = made(all, Op::CutOut, beyond(start));
            for (size_t i = 0; i < ofAll.size(); ++i) {
                if (isInGap && i > 2 && i < 6) continue;  // they follow the one before
                cutTo(left, all, {ofAll[i]});
                // With the sheet in the air of the slot, an update follows each cut, so that faces
                // which follow another one have done so before the next is cut.
                if (isInGap) MSG_send_update();
            }
            cutTo(left, beyond(start), {sheet}, all);
            MSG_send_update();
            expectShape(left);
            // The sheet visits both walls, the air between them and the inside of either piece,
            // and ends where it was drawn.
            for (const double x : {50., 70., 20., 40., 30., 10., start}) {
                SCOPED_TRACE(x);
                edit([&] { moveTo(sheet, {x - start, 0, 0}); });
                expectShape(made(all, Op::CutOut, beyond(x)));
                // Unlike at the start, where a sheet in a wall was met with 1, the status is 0 at
                // each of these places.
                EXPECT_EQ(halving.command()->status, 0);
            }
            TearDown(), SetUp();
            faces.clear();
        }
}

/// The sheet lies in the wall of a pocket, and closes the body there after an update. Users cut that part of it off, too.
TEST_F(BodiesOnAGrid, AreClosedWhereUsersCutOffTheSheetInAWall) {
    const Box block{{0, 0, 0}, {100, 60, 30}}, pocket{{50, 20, -5}, {70, 70, 45}};
    for (const double start : {50., 70.}) {
        SCOPED_TRACE(start);
        Shape all = in(block);
        Dag_node *const theBlock = draw(block), *const thePocket = draw(pocket);
        Dag_node* const whole = goOn(theBlock, all, Op::CutOut, thePocket, in(pocket));
        const std::vector<Dag_node*> ofAll = faces;
        Dag_node* const sheet = drawSheet(0, start, false);
        const Intersect& halving = meetSheet(whole, sheet, false, 1);
        // The side with the pocket goes in both cases: x above 50 for the first start, and x up to
        // 70 for the second.
        const auto beyond = [=](const Point& at) { return (at[0] > start) == (start == 50); };
        const Shape left = made(all, Op::CutOut, beyond);
        cutTo(left, all, ofAll);
        MSG_send_update();
        // Cut only after the update, so the sheet is picked in the state which that has left. What
        // remains is a plain block, and the wall of the pocket is part of its side.
        cutTo(left, beyond, {sheet}, all);
        MSG_send_update();
        expectShape(left);
        EXPECT_EQ(halving.command()->status, 0);
        TearDown(), SetUp();
        faces.clear();
    }
}

/// The sheet goes over both grooves at once, and parts the ground between them anew.
TEST_F(BodiesOnAGrid, AreHalvedBeyondTheirGrooves) {
    Shape all = in({{0, 0, 0}, {100, 60, 30}});
    Dag_node* whole = draw({{0, 0, 0}, {100, 60, 30}});
    for (const Box& groove : {Box{{30, -5, 10}, {50, 65, 45}}, Box{{70, -5, 10}, {80, 65, 45}}})
        whole = goOn(whole, all, Op::CutOut, draw(groove), in(groove));
    const std::vector<Dag_node*> ofAll = faces;
    // Here the low side goes, so with the sheet at 90 only the last 10 of the block are left.
    const auto before = [](double x) { return [=](const Point& at) { return at[0] < x; }; };
    Dag_node* const sheet = drawSheet(0, 90, false);
    meetSheet(whole, sheet, true, 0);
    const Shape left = made(all, Op::CutOut, before(90));
    cutTo(left, all, ofAll), cutTo(left, before(90), {sheet}, all);
    MSG_send_update();
    // The way from 90 to 10 passes both grooves in one move. 40 lies in the first groove, and the
    // last move passes both again.
    for (const double x : {10., 40., 20., 90.}) {
        SCOPED_TRACE(x);
        edit([&] { moveTo(sheet, {x - 90, 0, 0}); });
        expectShape(made(all, Op::CutOut, before(x)));
    }
}

/// A post in the corner of a tray touches the sheet exactly where it ends on the wall, which goes on from there. Then both are moved.
TEST_F(BodiesOnAGrid, AreHalvedWhereAPostComesOutOfAWall) {
    const Box block{{0, 0, 0}, {100, 60, 30}}, hollow{{10, 10, 10}, {90, 50, 35}};
    const auto postAt = [](double x) -> Shape {
        return [=](const Point& at) {
            return at[2] > 5 && at[2] < 30 && std::hypot(at[0] - x, at[1] - 50) < 10;
        };
    };
    // The post stands round (10, 50) with a radius of 10. A sheet at x = 20 touches it at (20,
    // 50), and one at y = 40 at (10, 40), both on inner walls of the tray. The one at x = 25 is
    // clear of it.
    for (const auto& [axis, start] : {std::pair(0, 20.), {0, 25.}, {1, 40.}}) {
        SCOPED_TRACE(testing::Message() << "axis " << axis << " at " << start);
        const auto beyond = [along = axis](double place) {
            return [=](const Point& at) { return at[along] > place; };
        };
        Shape tray = in(block);
        Dag_node* whole = goOn(draw(block), tray, Op::CutOut, draw(hollow), in(hollow));
        // The tray is kept without the post, because the shapes expected after the post has moved
        // are built from it anew.
        Shape all = tray;
        Dag_node* const post = drawPin({10, 50, 5}, {10, 50, 30}, 10);
        whole = goOn(whole, all, Op::Unite, post, postAt(10));
        const std::vector<Dag_node*> ofAll = faces;
        Dag_node* const sheet = drawSheet(axis, start, false);
        meetSheet(whole, sheet, true, 0);
        const Shape left = made(all, Op::CutOut, beyond(start));
        cutTo(left, all, ofAll), cutTo(left, beyond(start), {sheet}, all);
        MSG_send_update();
        expectVolume(left);
        for (const double by : {5., 0., -5., 0.}) {
            SCOPED_TRACE(by);
            Point place;
            place[axis] = by;
            edit([&] { moveTo(sheet, place); });
            expectVolume(made(all, Op::CutOut, beyond(start + by)));
        }
        // Moved by 10, the post has its middle at x = 20, so the first sheet cuts it in half and
        // the second cuts it beside the middle. For the sheet across y it slides along, still
        // touching.
        for (const double by : {10., 0.}) {
            SCOPED_TRACE(by);
            edit([&] { moveTo(post, {by, 0, 0}); });
            expectVolume(made(made(tray, Op::Unite, postAt(10 + by)), Op::CutOut, beyond(start)));
        }
        TearDown(), SetUp();
        faces.clear();
    }
}

}  // namespace
