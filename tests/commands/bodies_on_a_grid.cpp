// Two boxes are united, or one is cut out of the other, and that is grouped and does the same with a block. All are drawn on a grid, so that
// faces of several come to lie in each other.
#include <numeric>
#include <optional>

#include "bodies_on_a_grid.h"
#include "commands/history.h"
#include "nurbs/build.h"
#include "nurbs/curves/conics.h"
#include "nurbs/surfaces/surfaces.h"

namespace {

using namespace scene_test;

// What is expected is built from functions that tell whether a point is inside, apart from the
// bodies drawn. Each case joins two boxes, groups them, lets the group meet the block, and then
// moves parts. After each move the expected shape is made anew and compared.
TEST_F(BodiesOnAGrid, AreWhatUsersMeanWhereverFacesLieInEachOther) {
    enum Node { First, Second, Both };
    struct Case {
        const char* name;
        Op withBlock, together;
        Box first, second;
        std::vector<std::pair<Node, Point>> moves = {};
    };
    for (const Case& its : {Case{"a pocket of two, one of which ends in the block's side",
                                 Op::CutOut,
                                 Op::Unite,
                                 {{85, -10, 0}, {105, 10, 20}},
                                 {{90, 0, 10}, {120, 40, 35}}},
                            Case{"a notch whose wall comes to lie in the block's side",
                                 Op::CutOut,
                                 Op::CutOut,
                                 {{25, 15, 20}, {65, 45, 45}},
                                 {{30, 20, 25}, {70, 30, 50}},
                                 {{Both, {-35, -30, 0}}}},
                            Case{"a pocket of two with flush walls, one of which goes to the block's top",
                                 Op::CutOut,
                                 Op::Unite,
                                 {{5, 30, 5}, {20, 40, 35}},
                                 {{5, 30, -5}, {45, 70, 15}},
                                 {{Second, {-30, 10, 15}}, {Second, {0, 0, 0}}, {First, {0, 0, -10}}}},
                            Case{"a boss of two, one of which parts a wall of the other",
                                 Op::Unite,
                                 Op::Unite,
                                 {{50, 5, 20}, {85, 15, 50}},
                                 {{80, -5, 25}, {105, 40, 45}},
                                 {{Second, {0, 25, 0}}, {Second, {0, 0, 0}}}}})
        for (const bool isBlockFirst : {false, true}) {
            SCOPED_TRACE(std::string(its.name) + (isBlockFirst ? ", block first" : ""));
            // These shapes follow the same order as the commands below: the two boxes first, the
            // block with their result after that.
            const Shape first = in(its.first), second = in(its.second), block = in(kBlock),
                        together = made(first, its.together, second);
            Dag_node *const theBlock = draw(kBlock), *const theFirst = draw(its.first),
                            *const theSecond = draw(its.second), *const both = make("both");
            // The block was drawn first and its six faces lead the list, so the rest belong to the
            // two boxes. Drawing in another order would mix them up.
            const std::vector<Dag_node*> ofBoth(faces.begin() + 6, faces.end());
            meet(theSecond, theFirst);
            cutTo(together, first, childrenOf(theFirst));
            cutTo(together, second, childrenOf(theSecond), first);
            // The first result is brought up to date before its boxes go into the group, which the
            // next command takes as one body.
            MSG_send_update();
            for (Dag_node* const each : {theFirst, theSecond}) DAG_group_general(both, each, true, true);
            // The bodies swap their places in the command, yet the expected shape below stays the
            // same, so the outcome must not depend on which was picked first.
            isBlockFirst ? meet(theBlock, both) : meet(both, theBlock);
            const Shape all = made(block, its.withBlock, together);
            cutTo(all, block, childrenOf(theBlock));
            cutTo(all, together, ofBoth);
            MSG_send_update();
            expectShape(all);

            // Places are measured from where the boxes were drawn, not from the last move. A move
            // to zero therefore brings a box back.
            Point places[3] = {};
            Dag_node* const nodes[] = {theFirst, theSecond, both};
            for (const auto& [node, to] : its.moves) {
                edit([&] { moveTo(nodes[node], to); });
                places[node] = to;
                // The group's move adds to that of each box. In the second case the group goes by
                // -30 along y, so the second box runs from -10 to 0 there and its wall comes to
                // lie in y = 0.
                const Shape firstNow = in(its.first.moved(places[First]).moved(places[Both])),
                            secondNow = in(its.second.moved(places[Second]).moved(places[Both]));
                expectShape(made(block, its.withBlock, made(firstNow, its.together, secondNow)));
            }
            // The next case starts in a new scene. The list must be emptied as well, because it
            // names faces of the former one and the six of the next block have to come first.
            TearDown(), SetUp();
            faces.clear();
        }
}

/// One wall of a tray is made higher. Most of its inner side runs along the rim of what the tray has left of the block's top: only the ends
/// cut that, over the two walls beside it.
TEST_F(BodiesOnAGrid, HaveWallsThatAreRaisedHoweverThinTheyAre) {
    // The walls are 5 thick at first and then 1, which leaves a very narrow strip for the rim.
    for (const double thick : {5., 1.}) {
        // The hollow reaches to 35 and so opens the block's top at 30. The added wall begins at
        // 25, inside the tray's own wall, and is just as thick, so three of its sides are flush
        // with that.
        const Box hollow{{thick, thick, thick}, {100 - thick, 60 - thick, 35}},
            wall{{0, 60 - thick, 25}, {100, 60, 50}};
        const Shape block = in(kBlock), tray = made(block, Op::CutOut, in(hollow)),
                    raised = made(tray, Op::Unite, in(wall));
        Dag_node *const theBlock = draw(kBlock), *const theHollow = draw(hollow);
        meet(theHollow, theBlock);
        cutTo(tray, block, childrenOf(theBlock)), cutTo(tray, in(hollow), childrenOf(theHollow));
        MSG_send_update();
        // The faces of the tray are copied before the wall is drawn, as drawing adds to the same
        // list.
        const std::vector<Dag_node*> ofTray = faces;
        Dag_node *const theTray = make("tray"), *const theWall = draw(wall);
        for (Dag_node* const each : {theBlock, theHollow}) DAG_group_general(theTray, each, true, true);
        MSG_send_update();
        meet(theWall, theTray);
        // The tray's faces come first in their own right. The wall's are then cut with the tray as
        // the shape that was there before.
        cutTo(raised, tray, ofTray), cutTo(raised, in(wall), childrenOf(theWall), tray);
        MSG_send_update();
        // The wall adds what rises above 30, which is 20 high. With a thickness of 5 the hollow
        // takes 90 * 50 * 25 = 112500, and 180000 - 112500 + 10000 = 77500 is left.
        const double ofHollow = (100 - 2 * thick) * (60 - 2 * thick) * (30 - thick);
        EXPECT_NEAR(volumes(), 180000 - ofHollow + 100 * thick * 20, 0.1) << thick;
        TearDown(), SetUp();
        faces.clear();
    }
}

/// A lug is as high as the block, whose edge above it is rounded: the lug's top begins where the block's runs into the round, and crosses
/// neither.
TEST_F(BodiesOnAGrid, GoOnFlushBesideARound) {
    constexpr double kRadius = 8;
    const Box lug{{90, 20, 0}, {120, 40, 30}};
    // The value is below zero inside. The round's axis lies at x = 92 and z = 22. Below that
    // height the distance is just that along x, which gives the flat wall at x = 100, and above it
    // the distance from the axis gives the round. Left of the axis the height isn't limited, which
    // is enough for a lug that ends at the block's top.
    const Solid rounded = [=](const Point& at) {
        const double beyond = at[0] - (100 - kRadius), above = std::max(0., at[2] - (30 - kRadius));
        return beyond < 0 ? -1 : std::hypot(beyond, above) - kRadius;
    };
    for (const bool isBlockFirst : {false, true}) {
        Dag_node* const block = draw(kBlock);
        edge({100, 0, 30}, {100, 60, 30}, kRadius);
        // The round must exist before its face is taken from the fillets in the next line, so the
        // test stops here if it doesn't.
        ASSERT_GT(WithBodies::run(), 0);
        // The new face joins the list and the block's group, so it counts as one of the block's
        // faces from here on.
        faces.push_back(round->fillets.at(0));
        DAG_group_general(block, faces.back(), true, true);
        Dag_node* const other = draw(lug);
        isBlockFirst ? meet(block, other) : meet(other, block);
        // The lug is cut by the rounded shape, not by the plain block. Otherwise the part of it
        // that fills the corner beside the round would be lost.
        cutAtOnce(block, lug), cutAtOnce(other, rounded);
        // The lug slides along the rounded edge and back, and stays within the block's length of
        // 60.
        for (const double by : {0., 10., 0.}) {
            edit([&] { moveTo(other, {0, by, 0}); });
            // Rounding takes (1 - pi / 4) * 64, about 13.7, off each unit of the edge. The lug
            // fills that again over its width of 20, so 40 units count. It adds 20 * 20 * 30 =
            // 12000 beyond x = 100, and none of this changes as it slides.
            const double offEdge = (1 - std::numbers::pi / 4) * kRadius * kRadius;
            EXPECT_NEAR(volume(), 180000 + 12000 - offEdge * (60 - 20), 1) << isBlockFirst << " " << by;
        }
        TearDown(), SetUp();
        faces.clear(), edges.clear();
    }
}

/// A round wall touches the wall of a notch all along one line, and is dragged off that and back. Or both are halved exactly there.
TEST_F(BodiesOnAGrid, StayClosedWhereARoundWallTouchesAFlatOne) {
    struct Case {
        const char* name;
        Op op;
        Box notch;
        Point foot;
        double radius, height;
        std::optional<Vector> away;  ///< nothing: it is halved
    };
    // Each pin touches its wall exactly: the hole has its axis at y = 5 and a radius of 15, which
    // gives the notch's wall at y = 20. The flush post has 18 - 8 = 10, the other side of its
    // notch.
    for (const Case& its :
         {Case{"a hole", Op::CutOut, {{20, 20, -5}, {60, 65, 35}}, {40, 5, -5}, 15, 40, Vector(0, -5, 0)},
          Case{"a blind hole",
               Op::CutOut,
               {{20, 20, -5}, {60, 65, 35}},
               {40, 10, 15},
               10,
               20,
               Vector(0, 5, 0)},
          Case{"a boss", Op::Unite, {{-5, 40, -5}, {20, 50, 35}}, {5, 30, 25}, 10, 20, Vector(0, -5, 0)},
          Case{"a flush post", Op::Unite, {{20, 10, 10}, {80, 50, 30}}, {50, 18, 10}, 8, 20, {}},
          Case{"a post", Op::Unite, {{20, 10, 10}, {80, 50, 30}}, {50, 16, 5}, 6, 30, {}},
          Case{"half a blind hole", Op::CutOut, {{20, 20, 10}, {80, 40, 30}}, {50, 10, 15}, 10, 20, {}}})
        for (const bool isBlockFirst : {false, true}) {
            SCOPED_TRACE(std::string(its.name) + (isBlockFirst ? ", block first" : ""));
            const Point top = its.foot + Vector(0, 0, its.height);
            // The shape keeps its own copy of the shift, as it is used after the call, but refers
            // to the case, which lives as long as the loop's turn.
            const auto pinAt = [&](const Vector& by) -> Shape {
                return [=, &its](const Point& at) {
                    const Vector off = at - (its.foot + by);
                    return off[2] > 0 && off[2] < its.height && std::hypot(off[0], off[1]) < its.radius;
                };
            };
            // The pin comes later, so the block with its notch is a finished body of its own
            // first.
            const Shape block = in(kBlock), notched = made(block, Op::CutOut, in(its.notch));
            Dag_node *const theBlock = draw(kBlock), *const theNotch = draw(its.notch);
            meet(theNotch, theBlock);
            cutTo(notched, block, childrenOf(theBlock)), cutTo(notched, in(its.notch), childrenOf(theNotch));
            MSG_send_update();
            // This copy marks where the pin's faces begin in the list, since they are added after
            // it.
            const std::vector<Dag_node*> ofBody = faces;
            Dag_node *const body = make("notched"), *const pin = make("pin");
            for (Dag_node* const each : {theBlock, theNotch}) DAG_group_general(body, each, true, true);
            // The pin is made of a side and two discs. Its discs are flat faces bounded by circles
            // of the same radius as the side, so that the edges meet.
            draw(zq_srf_cyl(its.foot.data(), top.data(), its.radius));
            for (const Point& middle : {its.foot, top}) {
                const double up[] = {0, 0, 1};
                face({}, {zq_bs_cir_CrN(middle.data(), its.radius, up)});
            }
            // The pin's faces are those added since the copy was made, whatever the number of the
            // body's faces.
            const std::vector<Dag_node*> ofPin(faces.begin() + ptrdiff_t(ofBody.size()), faces.end());
            for (Dag_node* const each : ofPin) DAG_group_general(pin, each, true, true);
            MSG_send_update();
            isBlockFirst ? meet(body, pin) : meet(pin, body);
            const Shape all = made(notched, its.op, pinAt({}));
            // The pin's faces are cut with the notched body as what was there before. The body's
            // own faces need no such shape.
            cutTo(all, notched, ofBody), cutTo(all, pinAt({}), ofPin, notched);
            expectVolume(all);
            if (its.away)
                for (const Vector& by : {Vector(), *its.away, Vector()}) {
                    // The first move goes nowhere, the second breaks the touch, and the third
                    // restores it exactly, where a small error would open or close a gap.
                    edit([&] { moveTo(pin, Point() + by); });
                    expectVolume(made(notched, its.op, pinAt(by)));
                }
            else
                expectHalves({body, pin}, all, its.foot[0], isBlockFirst);
            TearDown(), SetUp();
            faces.clear();
        }
}

/// Another one takes the place of the body that users have cut, and that comes back. Of a ball every face was cut, and the frame has walls
/// in the block's.
TEST_F(BodiesOnAGrid, AreCutAsBeforeWhicheverBodyIsThere) {
    const Box itsBlock{{0, 0, 0}, {45, 70, 30}}, box{{0, 25, 10}, {30, 55, 40}},
        outer{{30, 40, 25}, {50, 70, 45}}, window{{35, 45, 20}, {45, 65, 50}};
    const Point middle(20, 40, 30);
    // Calling a box gives a value below zero inside and above zero outside. The frame is therefore
    // what lies in the outer box but not in the window, which is taller than the frame and goes
    // right through.
    const Shape block = in(itsBlock), next = in(box),
                ball = [=](const Point&at) { return distance(at, middle) < 15; },
                frame = [=](const Point&at) { return outer(at) < 0 && window(at) > 0; };
    for (const Op op : {Op::Unite, Op::CutOut, Op::Common})
        for (const bool isBall : {true, false}) {
            SCOPED_TRACE(testing::Message() << (isBall ? "ball " : "frame ") << int(op));
            Dag_node *const theBlock = draw(itsBlock), *const theNext = draw(box);
            // The block and the next body are recorded as one list. Then the list shrinks to the
            // block's six faces, so that the first body's faces follow them in the same way.
            const std::vector<Dag_node*> withNext = faces;
            faces.resize(6);
            Dag_node* first = nullptr;
            if (isBall) {
                first = draw(zq_srf_sph(middle.data(), 15));
            } else {
                // Both outlines lie at z = 25 and are lifted by 20, to the frame's top at 45. Each
                // end is one face with a hole in it, and the walls of both outlines close the
                // sides.
                const Outline outline = rectangle(30, 40, 50, 70, 25), hole = rectangle(35, 45, 45, 65, 25);
                face({outline, hole}), face({lifted(outline, 20), lifted(hole, 20)});
                walls(outline, 20), walls(hole, 20);
                // The faces from the seventh on become one body, which leaves out the block's.
                first = together("frame", 6);
            }
            const std::vector<Dag_node*> withFirst = faces;
            meet(first, theBlock);
            const Shape& its = isBall ? ball : frame;
            // The first body is the one that users cut. The next body gets no cuts of its own
            // anywhere in this test.
            cutTo(made(block, op, its), block, childrenOf(theBlock));
            cutTo(made(block, op, its), its, {withFirst.begin() + 6, withFirst.end()}, block);
            MSG_send_update();
            // These are measured before anything is replaced, as the state that has to come back.
            const double area = shownArea(), volume = volumes();
            const auto replace = [&](Dag_node* former, Dag_node* now) {
                // The command is looked up again through the block for each replacement, since the
                // block is the body that stays in it.
                MO_Command* const command = MO_cmd_find(theBlock, NodeUse::Read, Intersect::kNumber);
                edit([&] {
                    EXPECT_TRUE(MO_cmd_replace(command, former, now));
                    MSG_send_update();
                });
            };
            // The list changes along with the body, so that it names the faces now in use. The
            // shape expected next has to follow from cuts that were made on the former body.
            replace(first, theNext), faces = withNext;
            expectShape(made(block, op, next));
            // The first body was cut face by face, so its return is compared with the measured
            // volume and area, not with a shape made anew.
            replace(theNext, first), faces = withFirst;
            EXPECT_NEAR(volumes(), volume, 0.1);
            EXPECT_NEAR(shownArea(), area, 0.1);
            TearDown(), SetUp();
            faces.clear();
        }
}

/// Each box is united with all before it, or cut out of them, and these are grouped. One of them is moved along an axis later.
TEST_F(BodiesOnAGrid, StayClosedWhileOneOfTheirBoxesMoves) {
    // A step is one box, or a pin inside it, that is joined to or cut out of what the steps before
    // have made.
    struct Step {
        Op op;
        Box box;
        bool isRound = false;   ///< an upright pin that fits into the box
        bool isBeside = false;  ///< it meets none of the others yet

        Shape shape() const {
            if (!isRound) return in(box);
            const Point middle = foot();
            // The function holds a copy of the step, since it outlives this call and the steps are
            // changed while a box moves.
            return [=, its = *this](const Point& at) {
                return its.box(at) < 0 && std::hypot(at[0] - middle[0], at[1] - middle[1]) < its.radius();
            };
        }
        Point foot() const {
            return {std::midpoint(box.low[0], box.high[0]), std::midpoint(box.low[1], box.high[1]),
                    box.low[2]};
        }
        // Half the width along x is the radius, so the box has to be as wide along y. The bore
        // from 12 to 28 and from 37 to 53 gets a radius of 8 around (20, 45).
        double radius() const { return (box.high[0] - box.low[0]) / 2; }
    };
    const auto drawn = [this](const Step& step) {
        if (!step.isRound) return draw(step.box);
        const Point foot = step.foot();
        return drawPin(foot, {foot[0], foot[1], step.box.high[2]}, step.radius());
    };
    // The number of the moved step counts from zero and leaves out the block. The way lists places
    // along the axis, measured from where the box was drawn.
    struct Case {
        const char* name;
        Box block;
        std::vector<Step> steps;
        size_t moved;
        int axis;
        std::vector<double> way;
    };
    // The numbers bring walls exactly together. The pocket that starts at y = 5 to 55 moves by -5
    // and ends at 50, inside the bore that runs to 53. The pin around x = 45 with radius 10
    // touches the notch at y = 20, just where the slot begins at x = 45.
    for (const Case& its :
         {Case{"below a rib whose sole reaches beyond the block, and that another one crosses",
               {{0, 0, 0}, {80, 20, 30}},
               {{Op::Unite, {{0, 10, 30}, {80, 15, 40}}},
                {Op::Unite, {{25, 0, 30}, {30, 60, 40}}},
                {Op::CutOut, {{40, 0, 10}, {60, 30, 20}}}},
               2,
               1,
               {0, 5, 0}},
          Case{"a notch, until all that it leaves of a wall lies in the next box, and back past where it was",
               {{30, 30, 30}, {75, 60, 45}},
               {{Op::CutOut, {{35, 30, 25}, {60, 60, 60}}}, {Op::Unite, {{30, 35, 20}, {60, 70, 50}}}},
               0,
               0,
               {5, 15, 5, 0, -15, 0}},
          Case{"a pocket into the side of the block, until a bore cuts its rim, though all was halved since",
               {{0, 0, 0}, {80, 60, 30}},
               {{Op::CutOut, {{5, 5, 5}, {75, 55, 35}}},
                {Op::CutOut, {{12, 37, -5}, {28, 53, 45}}, true},
                {Op::CutOut, {{40, -5, -5}, {90, 65, 45}}}},
               0,
               1,
               {-5, 0}},
          Case{"a rib into one of the two walls that a slot goes through",
               {{0, 0, 0}, {80, 60, 30}},
               {{Op::CutOut, {{5, 5, 5}, {75, 55, 35}}},
                {Op::CutOut, {{45, -5, 15}, {65, 65, 40}}},
                {Op::Unite, {{0, 10, 5}, {80, 15, 30}}}},
               2,
               1,
               {-10, 0}},
          Case{"a cut along the wall of a tray, in which a notch lies that cuts only air",
               {{0, 0, 0}, {100, 60, 30}},
               {{Op::CutOut, {{5, 5, 5}, {95, 55, 35}}},
                {Op::CutOut, {{30, 5, 5}, {40, 25, 40}}},
                {Op::CutOut, {{95, -5, -5}, {120, 65, 45}}}},
               2,
               0,
               {5, 0}},
          Case{"a pin that touched a wall only where a slot begins",
               {{0, 0, 0}, {80, 60, 30}},
               {{Op::CutOut, {{20, 20, -5}, {60, 65, 35}}},
                {Op::CutOut, {{45, -5, 20}, {55, 65, 50}}},
                {Op::CutOut, {{35, 20, -5}, {55, 40, 55}}, true, true}},
               2,
               0,
               {-25, 0}}}) {
        SCOPED_TRACE(its.name);
        // This copy follows the moving box, while the case keeps the place where it was drawn.
        std::vector<Step> steps = its.steps;
        // The expected shape is made from the start each time, in the order of the steps, because
        // a move of an early box also changes what later ones find.
        const auto shape = [&] {
            Shape all = in(its.block);
            for (const Step& step : steps) all = made(all, step.op, step.shape());
            return all;
        };
        Dag_node *whole = draw(its.block), *moved = nullptr;
        Shape all = in(its.block);
        // The node that holds the result becomes the start of the next step. The moved part keeps
        // its own node inside the groups, which is why it is remembered here.
        for (size_t i = 0; i < steps.size(); ++i) {
            Dag_node* const next = drawn(steps[i]);
            if (i == its.moved) moved = next;
            whole = goOn(whole, all, steps[i].op, next, steps[i].shape(), steps[i].isBeside ? 1 : 0);
        }
        for (const double by : its.way) {
            SCOPED_TRACE(by);
            Point place;
            place[its.axis] = by;
            edit([&] { moveTo(moved, place); });
            // The new box is derived from the original one, not from the last. Places such as 5,
            // 15, 5 would add up otherwise.
            steps[its.moved].box = its.steps[its.moved].box.moved(place);
            // One round step is enough to have the whole case compared by volume.
            std::ranges::any_of(steps, &Step::isRound) ? expectVolume(shape()) : expectShape(shape());
        }
        TearDown(), SetUp();
        faces.clear();
    }
}

/// Each body is united with all before it, or cut out of them, and these are grouped. The next update has nothing to change then: earlier
/// commands run once more, and find what they have left. So they do once a part was away.
TEST_F(BodiesOnAGrid, StayAsPickedInTheUpdateAfterTheNextOne) {
    // Drawing is kept as a function, because each case is drawn twice, in a scene of its own each
    // time.
    struct Step {
        Op op;
        Shape shape;
        std::function<Dag_node*()> drawn;
    };
    struct Case {
        const char* name;
        std::vector<Step> steps;
    };
    const auto box = [this](Op op, const Box& its) {
        return Step{op, in(its), [=, this] { return draw(its); }};
    };
    const auto prism = [this](Op op, const Outline& outline, double height) {
        // A point is inside if a ray from it along x crosses the outline an odd number of times.
        // In a U that starts at the origin, the point (5, 20) lies left of the walls at 10, 20 and
        // 30 and is in, while (15, 20) has two of them before it and is out.
        const Shape shape = [=](const Point& at) {
            bool isIn = false;
            for (size_t i = 0; i < outline.size(); ++i) {
                const auto &a = outline[i], &b = outline[(i + 1) % outline.size()];
                // An edge counts if its ends lie on different sides of the point along y. Level
                // edges are left out by that, so the division below can't be by zero.
                if ((a[1] > at[1]) != (b[1] > at[1]) &&
                    at[0] < a[0] + (b[0] - a[0]) * (at[1] - a[1]) / (b[1] - a[1]))
                    isIn = !isIn;
            }
            // The first corner gives the height of the sole, so the outline has to be level.
            return isIn && at[2] > outline[0][2] && at[2] < outline[0][2] + height;
        };
        return Step{op, shape, [=, this] {
                        // The position is taken before the faces are added, so that together()
                        // gathers just the new ones.
                        const size_t from = faces.size();
                        face({outline}), face({lifted(outline, height)}), walls(outline, height);
                        return together("prism", from);
                    }};
    };
    // The first radius is the outer one. A second one, if given, has to be smaller and makes a
    // pipe of the pin.
    const auto round = [this](Op op, const Point& at, const std::vector<double>& radii, double height) {
        const auto shape = [=](const Point& its) {
            const double r = std::hypot(its[0] - at[0], its[1] - at[1]);
            return its[2] > at[2] && its[2] < at[2] + height && r < radii[0] &&
                   (radii.size() == 1 || r > radii[1]);
        };
        return Step{op, shape, [=, this] {
                        const size_t from = faces.size();
                        const Point top(at[0], at[1], at[2] + height);
                        const double up[] = {0, 0, 1};
                        // There is one cylinder for each radius, and both ends get the same
                        // circles as their bounds, so a pipe's ends are rings.
                        for (const double r : radii) draw(zq_srf_cyl(at.data(), top.data(), r));
                        for (const Point& middle : {at, top}) {
                            std::vector<zq_spline*> rings;
                            for (const double r : radii) rings.push_back(zq_bs_cir_CrN(middle.data(), r, up));
                            face({}, rings);
                        }
                        return together("round", from);
                    }};
    };
    const auto ball = [this](Op op, const Point& middle, double radius) {
        return Step{op, [=](const Point& at) { return distance(at, middle) < radius; },
                    [=, this] { return draw(zq_srf_sph(middle.data(), radius)); }};
    };
    const auto shapedAsU = [&](const Point& at, double height) {  // 30 by 40, with walls of 10
        const double x = at[0], y = at[1], z = at[2];
        return prism(Op::CutOut,
                     {{x, y, z},
                      {x + 30, y, z},
                      {x + 30, y + 40, z},
                      {x + 20, y + 40, z},
                      {x + 20, y + 10, z},
                      {x + 10, y + 10, z},
                      {x + 10, y + 40, z},
                      {x, y + 40, z}},
                     height);
    };
    Outline star, hexagon;
    // Corners go round in steps of 36 degrees, with 20 and 10 in turn as their distance from (20,
    // 45). The first is at (40, 45), the next near (28.1, 50.9).
    for (int i = 0; i < 10; ++i) {
        const double r = i % 2 == 0 ? 20 : 10, angle = i * M_PI / 5;
        star.push_back({20 + r * std::cos(angle), 45 + r * std::sin(angle), 30});
    }
    for (int i = 0; i < 6; ++i)
        hexagon.push_back({30 + 20 * std::cos(i * M_PI / 3), 45 + 20 * std::sin(i * M_PI / 3), 5});
    // Touches are exact here too. The first pipe stands at y = 20 with radii of 15 and 5: its bore
    // reaches the first box's wall at 25, its outside the next box's at 35. The ball around x = 35
    // meets the walls at x = 40 of two boxes in one circle, with a radius of about 14.1.
    for (const Case& its :
         {Case{"a pipe between boxes that touches a wall of each",
               {box(Op::Unite, {{35, 25, 5}, {85, 65, 35}}), round(Op::Unite, {40, 20, 0}, {15, 5}, 30),
                box(Op::Unite, {{20, 20, 10}, {55, 35, 45}}),
                prism(Op::CutOut,
                      {{15, 15, 10}, {45, 15, 10}, {45, 27, 10}, {25, 27, 10}, {25, 55, 10}, {15, 55, 10}},
                      20)}},
          Case{"a tool with a face in one of the block's, and a pin that touches another one",
               {box(Op::Unite, {{15, 10, 25}, {45, 60, 40}}), shapedAsU({10, 0, 15}, 20),
                round(Op::Unite, {30, 15, 20}, {15}, 25)}},
          Case{"a pipe whose wall leaves a hair of air in an inner corner",
               {round(Op::Unite, {15, 25, 25}, {15}, 25), prism(Op::Unite, star, 20),
                round(Op::CutOut, {40, 30, 0}, {15, 5}, 35), round(Op::CutOut, {0, 35, 0}, {10}, 30)}},
          Case{"a box that comes to the edge of a notch",
               {box(Op::Unite, {{30, 30, 30}, {75, 60, 45}}), box(Op::CutOut, {{35, 30, 25}, {60, 60, 60}}),
                box(Op::Unite, {{30, 35, 20}, {60, 70, 50}})}},
          Case{"a pipe with notches that meet",
               {round(Op::Unite, {30, 30, 20}, {25, 15}, 30), box(Op::CutOut, {{30, 10, 0}, {50, 30, 35}}),
                box(Op::CutOut, {{35, 20, 15}, {45, 40, 40}})}},
          Case{"a face of which a pipe has left what lies in its wall",
               {round(Op::Unite, {40, 25, 20}, {25, 15}, 30), prism(Op::CutOut, hexagon, 40),
                prism(Op::Unite,
                      {{15, 35, 20},
                       {45, 35, 20},
                       {45, 45, 20},
                       {35, 45, 20},
                       {35, 70, 20},
                       {25, 70, 20},
                       {25, 45, 20},
                       {15, 45, 20}},
                      30)}},
          Case{"a tool that ends where an earlier one begins, while what lies between is away",
               {box(Op::Unite, {{40, 20, 0}, {90, 30, 30}}), box(Op::CutOut, {{20, 20, 0}, {50, 60, 40}}),
                box(Op::Unite, {{30, 15, 5}, {60, 25, 20}}), box(Op::Unite, {{20, 10, 15}, {60, 45, 50}}),
                box(Op::CutOut, {{25, 5, 20}, {55, 27, 25}})}},
          Case{"a tool that runs along the rim of what an earlier one has left",
               {prism(Op::Unite,
                      {{30, 15, 10}, {80, 15, 10}, {80, 25, 10}, {40, 25, 10}, {40, 55, 10}, {30, 55, 10}},
                      25),
                round(Op::Unite, {35, 25, 10}, {5}, 35), shapedAsU({25, 25, 0}, 35),
                shapedAsU({10, 25, 30}, 30)}},
          Case{"a ball that two boxes cut along one circle",
               {box(Op::Unite, {{0, 0, 0}, {40, 40, 30}}), ball(Op::Unite, {35, 20, 30}, 15),
                box(Op::CutOut, {{40, 0, 0}, {60, 40, 20}})}},
          Case{"a ball that the next box cuts along that circle, and further",
               {ball(Op::Unite, {15, 25, 30}, 15), box(Op::Unite, {{5, 30, 5}, {20, 65, 30}}),
                box(Op::CutOut, {{20, 20, 5}, {30, 55, 25}})}},
          Case{"a bore that comes up to a wall where a notch ends on that",
               {prism(Op::Unite,
                      {{15, 0, 20}, {65, 0, 20}, {65, 10, 20}, {25, 10, 20}, {25, 40, 20}, {15, 40, 20}}, 30),
                prism(Op::CutOut,
                      {{15, 0, 0},
                       {45, 0, 0},
                       {45, 10, 0},
                       {35, 10, 0},
                       {35, 40, 0},
                       {25, 40, 0},
                       {25, 10, 0},
                       {15, 10, 0}},
                      35),
                round(Op::CutOut, {30, 10, -5}, {15}, 30)}},
          Case{"a ceiling that ends where a bore has left a bit of one beside it",
               {prism(Op::Unite,
                      {{40, 15, 5}, {90, 15, 5}, {90, 25, 5}, {50, 25, 5}, {50, 55, 5}, {40, 55, 5}}, 40),
                round(Op::CutOut, {35, 10, 0}, {15}, 40), box(Op::CutOut, {{35, 5, 10}, {50, 40, 40}})}},
          Case{"a boss whose end goes through the place where a bore touches a wall",
               {box(Op::Unite, {{5, 20, 20}, {15, 60, 50}}), round(Op::CutOut, {0, 35, 30}, {15, 5}, 40),
                box(Op::Unite, {{5, 35, 30}, {35, 45, 45}})}}})
        for (const bool isNextFirst : {false, true}) {
            SCOPED_TRACE(std::string(its.name) + (isNextFirst ? ", next first" : ""));
            Dag_node* whole = its.steps[0].drawn();
            std::vector<Dag_node*> parts{whole};
            Shape shape = its.steps[0].shape;
            for (size_t i = 1; i < its.steps.size(); ++i) {
                const Step& step = its.steps[i];
                // The faces so far are copied before the next body is drawn, which tells those of
                // both apart when they are cut.
                const std::vector<Dag_node*> before = faces;
                Dag_node* const next = parts.emplace_back(step.drawn());
                isNextFirst ? meet(next, whole) : meet(whole, next);
                const Shape now = made(shape, step.op, step.shape);
                cutTo(now, shape, before);
                // The new body's faces are cut against the shape before this step, so shape may be
                // replaced only after this line.
                cutTo(now, step.shape, {faces.begin() + ptrdiff_t(before.size()), faces.end()}, shape);
                shape = now;
                // The area is taken right after the cuts. Neither the update nor the grouping may
                // change it, and the two checks tell which of them did.
                const double area = shownArea();
                MSG_send_update();
                EXPECT_NEAR(shownArea(), area, 0.1) << i;
                // Groups nest: the first two bodies end up deepest, and each later one sits a
                // level further out.
                Dag_node* const both = make("both");
                for (Dag_node* const each : {whole, next}) DAG_group_general(both, each, true, true);
                whole = both;
                MSG_send_update();
                EXPECT_NEAR(shownArea(), area, 0.1) << i << " in a group";
            }
            constexpr double kStep = 0.5;
            size_t cells = 0;
            // Points are the centres of cells, such as 0.25 and 0.75, so they avoid the planes of
            // the grid on which walls lie. The range of 90 by 70 by 50 holds the bodies that are
            // united in the cases above.
            for (double x = 0; x < 90; x += kStep)
                for (double y = 0; y < 70; y += kStep)
                    for (double z = 0; z < 50; z += kStep)
                        cells += shape({x + kStep / 2, y + kStep / 2, z + kStep / 2});
            const double volume = double(cells) * kStep * kStep * kStep;
            // The allowance grows with the volume, because cells that a curved or slanted wall
            // cuts are counted whole or not at all.
            EXPECT_NEAR(volumes(), volume, 0.003 * volume);
            const double area = shownArea();
            // Each body goes 300 along x, where it meets nothing, and back. What users picked must
            // be found again although the faces were gone in between.
            for (size_t i = 0; i < parts.size(); ++i) {
                edit([&] { moveTo(parts[i], {300, 0, 0}); });
                edit([&] { moveTo(parts[i], {0, 0, 0}); });
                EXPECT_NEAR(shownArea(), area, 0.1) << "part " << i << " was away";
                // Two edits were made, so two are undone. The next body then starts from the first
                // state and not from one that has already been through a move.
                undo(), undo();
            }
            TearDown(), SetUp();
            faces.clear();
        }
}

/// Users see what each cut does before they make the next one. Which of both tops stays is theirs to tell.
TEST_F(BodiesOnAGrid, MayBeCutFaceByFace) {
    Dag_node* const block = draw(kBlock);
    const std::vector<Dag_node*> ofBlock = faces;
    // Half of the pin stands in the block's side at y = 0, and both tops lie at z = 30, so they
    // overlap there.
    Dag_node* const pin = drawPin({50, 0, 10}, {50, 0, 30}, 10);
    const Shape inPin = [](const Point& at) {
        return std::hypot(at[0] - 50, at[1]) < 10 && at[2] > 10 && at[2] < 30;
    };
    const Shape all = made(in(kBlock), Op::Unite, inPin);
    meet(pin, block, true);
    // An update follows each single cut, so the command runs again and again with faces that are
    // still uncut.
    for (Dag_node* const face : ofBlock) cutTo(all, in(kBlock), {face}), MSG_send_update();
    // Here the block is given as the shape that was there before, as the pin was added to it.
    for (Dag_node* const face : childrenOf(pin)) cutTo(all, inPin, {face}, in(kBlock)), MSG_send_update();
    expectVolume(all);
}

/// The wall of a pocket lies flush with that of an earlier one, and follows once the others tell that the pocket is cut out. The status is
/// true as soon as the last face is hidden.
TEST_F(BodiesOnAGrid, HavePocketsCutFaceByFaceBesideOthers) {
    struct Case {
        const char* name;
        Box earlier, pocket;
        std::optional<size_t> flush;  ///< the wall's number
    };
    const Box drawn{{0, 0, 0}, {60, 40, 30}};
    // In the first case both pockets end at y = 20 and overlap from x = 20 to 30, so that wall is
    // shared. In the second they lie apart and no wall is skipped.
    for (const Case& its :
         {Case{"walls that overlap", {{20, -5, 10}, {40, 20, 40}}, {{10, 5, 5}, {30, 20, 40}}, 3},
          Case{"pockets apart", {{35, 20, 20}, {70, 50, 40}}, {{10, -5, 5}, {30, 15, 40}}, {}}}) {
        SCOPED_TRACE(its.name);
        Shape all = in(drawn);
        Dag_node* const whole = goOn(draw(drawn), all, Op::CutOut, draw(its.earlier), in(its.earlier));
        // The list is copied before the pocket is drawn and so holds the faces of the block and
        // the earlier pocket.
        const std::vector<Dag_node*> ofWhole = faces;
        Dag_node* const pocket = draw(its.pocket);
        meet(pocket, whole);
        const Shape next = made(all, Op::CutOut, in(its.pocket));
        const std::vector<Dag_node*> walls = childrenOf(pocket);
        // The flush wall is passed over, so its outcome has to follow from the others. An empty
        // optional is unequal to any number, and then each wall is cut.
        const auto cutWall = [&](size_t i) {
            if (i != its.flush) cutTo(next, in(its.pocket), {walls[i]}, all), MSG_send_update();
        };
        const auto cutWhole = [&] { cutTo(next, all, ofWhole), MSG_send_update(); };
        // With a flush wall the body is cut before the pocket's walls. Otherwise it comes just
        // ahead of the last of them, so in both cases a wall is the final cut.
        if (its.flush) cutWhole();
        // The last wall is left for the end. It isn't the flush one, so the final call does cut
        // something.
        for (size_t i = 0; i + 1 < walls.size(); ++i) cutWall(i);
        if (!its.flush) cutWhole();
        cutWall(walls.size() - 1);
        expectShape(next);
        // The commands have to report zero at once, without another edit or update after the last
        // cut.
        for (const MO_Command* const command : MO_commands()) EXPECT_EQ(command->status, 0);
        TearDown(), SetUp();
        faces.clear();
    }
}

}  // namespace
