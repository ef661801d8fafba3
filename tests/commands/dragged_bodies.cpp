// Bodies that were united, cut out of each other or halved, and are then dragged about, in one go or little by little: they stay closed,
// and are what the same commands would make of them there.
#include <algorithm>
#include <cmath>
#include <cstring>
#include <tuple>

#include "commands/construction/arrays.h"
#include "commands/history.h"
#include "commands/trim/absent.h"
#include "nurbs/curves/conics.h"
#include "united_bodies.h"

namespace {

using namespace scene_test;
using qxLinear::Point;

class DraggedBodies : public UnitedBodies {
 protected:
    static constexpr double kRadius = 10;
    static Dag_node* make(const char* name, const std::vector<Dag_node*>& parts = {}) {
        Dag_node* const group = DAG_new_node(name);
        DAG_insert_below(VO_getWorld(), group);
        for (Dag_node* const part : parts) DAG_group_general(group, part, true, true);
        return group;
    }
    /// Of a disc, what lies to the left of a line that is so far to the right of its middle.
    static double discUpTo(double far, double radius = kRadius) {
        far = std::clamp(far, -radius, radius);
        return radius * radius * std::acos(-far / radius) + far * std::sqrt(radius * radius - far * far);
    }
    static constexpr Box kBlock{{0, 0, 0}, {100, 60, 20}};
    /// Of four tools in a block, three are copies.
    struct Row {
        static constexpr double kSpacing = 14;
        /// `drawn`: instead of the box.
        Row(DraggedBodies& all, const Box& tool, bool hasEnds = true, Dag_node* drawn = nullptr)
            : all(all), tool(tool), block(all.draw(kBlock)), first(drawn ? drawn : all.draw(tool, hasEnds)) {
            auto made = std::make_unique<GridArray>();
            made->sources = {first}, made->count[0] = 4, made->spacing[0] = kSpacing;
            copies = &install(std::move(made));
            ownFaces = all.faces;
            if (hasEnds) ownFaces.resize(6);  // the first one stands in the way then
        }
        Solid inCopies() const {
            return [this](const Point& at) {
                double out = HUGE_VAL;
                for (const double by : {14, 28, 42}) out = std::min(out, tool.moved({by, 0, 0})(at));
                return out;
            };
        }
        void set(int count, double height, double spacing = kSpacing) {
            edit([&] {
                MO_cmd_edit(copies->command(), [=](BaseCommand& its) {
                    auto& array = static_cast<GridArray&>(its);
                    array.count[0] = count, array.spacing[0] = spacing;
                    return true;
                });
                moveTo(first, {0, 0, height});
            });
            all.faces = ownFaces;
            for (const Dag_node* const copy : copies->copies)
                if (copy && !MO_is_absent(copy))
                    std::ranges::copy(childrenOf(copy), std::back_inserter(all.faces));
        }
        DraggedBodies& all;
        Box tool;
        Dag_node *block, *first;
        GridArray* copies;
        std::vector<Dag_node*> ownFaces;
    };
    Dag_node* drawDrill(const Point& middle, double from, double to) {
        const double low[] = {middle[0], middle[1], from}, high[] = {middle[0], middle[1], to};
        return make("drill", {draw(zq_srf_cyl(low, high, kRadius))});
    }
};

/// The drill comes from the middle of one plate to the border of the next, lies over both, and passes by. Each plate may have a command of
/// its own, made while the drill lay over both.
TEST_F(DraggedBodies, HaveTheirHoleInWhicheverPlateTheDrillIs) {
    const Box plate{{0, 0, 0}, {50, 60, 20}}, next{{60, 0, 0}, {110, 60, 20}};
    for (const char* const shape :
         {"square", "round", "round, without a group", "square, met one by one", "round, met one by one"}) {
        SCOPED_TRACE(shape);
        const bool isRound = *shape == 'r', isAlone = strstr(shape, "without"), isEach = strstr(shape, "one");
        const double from = isEach ? 25 : 0;
        const Box square = Box{{20, 20, -5}, {40, 40, 25}}.moved({from, 0, 0});
        const Solid round = [=](const Point& at) {
            return std::hypot(at[0] - 30 - from, at[1] - 30) - kRadius;
        };
        const Solid both = [&](const Point& at) { return std::min(plate(at), next(at)); };
        Dag_node *const plates = make("plates", {draw(plate), draw(next)}),
                        *const group = isRound ? drawDrill({30 + from, 30, 0}, -5, 25) : draw(square, false),
                        *const drill = isAlone ? childrenOf(group)[0] : group;
        if (isEach)
            for (Dag_node* const each : childrenOf(plates)) meet(drill, each);
        else
            meet(drill, plates);
        for (Dag_node* const each : childrenOf(plates)) cut(each, isRound ? round : Solid(square));
        cut(drill, both, false);
        for (const double at : {38., 0., 17., 23., 38., 22., 30., 0., 43., 60., 12., 32., 0.}) {
            edit([&] { moveTo(drill, {at - from, 0, 0}); });
            const Box now = square.moved({at - from, 0, 0});
            const double hole =
                isRound ? 20 * (discUpTo(20 - at) + discUpTo(at - 30)) : plate.common(now) + next.common(now);
            EXPECT_NEAR(volumes(), 120000 - hole, 2) << at;
        }
        TearDown(), SetUp();
        faces.clear();
    }
}

/// Where it only touches the block's side, from within or from outside, that stays whole.
TEST_F(DraggedBodies, AreNotCutByADrillThatTouchesThem) {
    const Solid inDrill = [](const Point& at) { return std::hypot(at[0] - 50, at[1] - 30) - kRadius; };
    Dag_node *const drawn = draw(kBlock), *const drill = drawDrill({50, 30, 0}, -5, 25);
    meet(drill, drawn);
    cut(drawn, inDrill), cut(drill, kBlock, false);
    constexpr double kToEdge = -30;
    for (const Point& by : {Point(40, 0, 0),
                            {50, 0, 0},
                            {40, 0, 0},
                            {60, 0, 0},
                            {45, 0, 0},
                            {60, 0, 0},
                            {60, kToEdge, 0},
                            {0, 0, 0},
                            {-60, kToEdge, 0},
                            {0, 0, 0}}) {
        edit([&] { moveTo(drill, by); });
        EXPECT_NEAR(volume(), 120000 - 20 * discUpTo(50 - std::abs(by[0])), 2) << by[0] << " " << by[1];
    }
}

/// A hexagonal bar is as wide as the block, so that two of its edges lie in the block's sides.
TEST_F(DraggedBodies, KeepTheSidesThatEdgesTouch) {
    const Box block{{0, 0, 0}, {20, 40, 60}};
    Dag_node *const drawn = draw(block), *const bar = make("bar");
    const Outline low{{-30, 10, 10}, {-30, 30, 10}, {-30, 40, 20},
                      {-30, 30, 30}, {-30, 10, 30}, {-30, 0, 20}};
    Outline high = low;
    for (Place& place : high) place[0] = 50;
    face({low}), face({high});
    for (size_t i = 0; i < low.size(); ++i)
        show(zq_srf_pln(low[i].data(), low[(i + 1) % low.size()].data(), high[i].data()));
    for (size_t i = 6; i < faces.size(); ++i) DAG_insert_below(bar, faces[i]);
    meet(bar, drawn);
    const Solid inBar = [](const Point& at) {
        const double y = std::abs(at[1] - 20), z = std::abs(at[2] - 20);
        return std::max({-30 - at[0], at[0] - 50, z - 10, (y + z - 20) / std::sqrt(2)});
    };
    cut(drawn, inBar), cut(bar, block);
    for (const double height : {0., 20., 10., 0.}) {
        edit([&] { moveTo(bar, {0, 0, height}); });
        EXPECT_NEAR(volume(), 48000 + 60 * 600, 1) << height;
    }
}

/// The bottom of the block's groove lies in the box's wall, and the block on both sides of it. The box's foot was hidden, and comes out.
TEST_F(DraggedBodies, AreCutAsBeforeWhereAGrooveEndsInTheirWall) {
    const Box box{{20, 10, 20}, {50, 50, 60}};
    const Solid block = [](const Point& at) {
        const double bottom = 20 - std::abs(at[1] - 30) / 1.5;
        return std::max({-at[1], at[1] - 60, bottom - at[0], at[0] - 60, -at[2], at[2] - 40});
    };
    for (const bool isBoss : {true, false})
        for (const bool isBlockFirst : {false, true}) {
            prism({{0, 0, 0}, {60, 0, 0}, {60, 60, 0}, {0, 60, 0}, {20, 30, 0}}, 40);
            Dag_node *const grooved = make("grooved", faces), *const other = draw(box);
            isBlockFirst ? meet(grooved, other) : meet(other, grooved);
            cut(grooved, box), cut(other, block, isBoss);
            for (const double by : {0., -10., 0.}) {
                edit([&] { moveTo(other, {by, 0, 0}); });
                const double common = 20 * (1200 + by * by * -1.5);
                EXPECT_NEAR(volume(), 120000 - common + (isBoss ? 48000 : 0), 0.1)
                    << isBoss << isBlockFirst << " " << by;
            }
            TearDown(), SetUp();
            faces.clear();
        }
}

/// Of two faces that come to lie in each other one stays, or none, whichever of the bodies was picked first.
TEST_F(DraggedBodies, StayClosedWhereTheyAreFlush) {
    const Box block{{0, 0, 0}, {100, 60, 40}}, box{{20, 20, 25}, {40, 40, 50}};
    const std::pair<const char*, Point> places[] = {{"side", {60, 0, 0}},    {"home", {0, 0, 0}},
                                                    {"corner", {60, 20, 0}}, {"other side", {-20, 0, 0}},
                                                    {"top", {0, 0, -10}},    {"bottom", {0, 0, -25}},
                                                    {"home", {0, 0, 0}},     {"standing on it", {0, 0, 15}},
                                                    {"home", {0, 0, 0}},     {"beside it", {80, 0, 0}},
                                                    {"side", {60, 0, 0}}};
    for (const bool isBoss : {true, false})
        for (const bool isBlockFirst : {false, true}) {
            SCOPED_TRACE(std::string(isBoss ? "boss" : "pocket") + (isBlockFirst ? ", block first" : ""));
            Dag_node *const drawn = draw(block), *const other = draw(box);
            isBlockFirst ? meet(drawn, other) : meet(other, drawn);
            cut(drawn, box), cut(other, block, isBoss);
            const auto expect = [&](const char* name, const Point& by) {
                const double common = block.common(box.moved(by));
                EXPECT_NEAR(volume(), isBoss ? 240000 + 10000 - common : 240000 - common, 0.1) << name;
            };
            for (const auto& [name, by] : places) edit([&] { moveTo(other, by); }), expect(name, by);
            for (size_t i = std::size(places) - 1; i > 0; --i)
                undo(), expect(places[i - 1].first, places[i - 1].second);
            TearDown(), SetUp();
            faces.clear();
        }
}

/// A wall of both lies in one plane, but for what rounding leaves between them.
TEST_F(DraggedBodies, HaveNothingLeftInAToolThatIsFlush) {
    const Box block{{0, 0, 0}, {20, 20, 20}}, tool{{10, -5, -5}, {50, 25, 25}};
    Dag_node *const drawn = draw(block), *const other = draw(tool);
    meet(other, drawn);
    cut(drawn, tool), cut(other, block, false);
    for (const double hair : {-1e-12, 1e-12}) {
        edit([&] { moveTo(drawn, {20, -5 + hair, 0}); });
        for (const Dag_node* const face : faces)
            EXPECT_TRUE(DAG_get_disp_invisible(face) || DAG_is_trimmed_away(face)) << hair;
        edit([&] { moveTo(drawn, {0, 0, 0}); });
        EXPECT_NEAR(volume(), 4000, 0.1);
    }
}

/// With the block's faces, in which those of the box lie: that says nothing about the box's other faces.
TEST_F(DraggedBodies, LeaveWhatTheyHaveInCommon) {
    constexpr double kOver = 0.2;
    const Box block{{0, 0, 0}, {100, 60, 40}};
    struct Case {
        const char* name;
        Box box, inBlock, inBox;  ///< what users take for the other one
        std::vector<Point> places;
    };
    for (const Case& its : {Case{"floor",
                                 {{90, 20, 0}, {110, 80, 20}},
                                 {{90, 20, -kOver}, {110, 80, 20}},
                                 {{0, 0, kOver}, block.high},
                                 {{0, 0, 0}, {-80, 0, 0}, {0, 0, 0}}},
                            Case{"one side, which it leaves",
                                 {{80, -10, -10}, {100, 10, 20}},
                                 {{80, -10, -10}, {100 + kOver, 10, 20}},
                                 {{0, 0, 0}, {100 - kOver, 60, 40}},
                                 {{-100, 0, 0}, {-20, 0, 0}}},
                            Case{"walls at the block's end",
                                 {{-10, 0, 20}, {10, 60, 40}},
                                 {{-10, -kOver, 20}, {10, 60 + kOver, 40 + kOver}},
                                 {{0, kOver, 0}, {100, 60 - kOver, 40 - kOver}},
                                 {{0, 0, -10}, {50, 0, -10}, {50, 0, -20}, {50, -30, -20}}}}) {
        SCOPED_TRACE(its.name);
        Dag_node *const drawn = draw(block), *const other = draw(its.box);
        meet(drawn, other);
        cut(drawn, its.inBlock, false), cut(other, its.inBox, false);
        for (const Point& by : its.places) {
            edit([&] { moveTo(other, by); });
            EXPECT_NEAR(volume(), block.common(its.box.moved(by)), 0.1) << by[0] << " " << by[1];
        }
        TearDown(), SetUp();
        faces.clear();
    }
}

/// A box that stands on edge comes to the block's side with two of these, and each belongs to two of its walls.
TEST_F(DraggedBodies, AreHalvedWhereEdgesLieInAFace) {
    const Box block{{0, 0, 0}, {100, 60, 40}}, box{{-10, -10, 20}, {10, 10, 50}};
    Dag_node *const drawn = draw(block), *const other = draw(box);
    DagTransform turned = DAG_transform_get(other);
    turned.rotation[2] = 45;
    DAG_transform_set(other, turned);
    moveTo(other, {30, 30, 0});
    meet(drawn, other);
    const Solid inBox = [=](const Point& at) {
        const double x = at[0] - 30, y = at[1] - 30;
        return box({(x + y) / std::sqrt(2), (y - x) / std::sqrt(2), at[2]});
    };
    cut(drawn, inBox, false), cut(other, block, false);
    for (const auto& [y, share] : {std::pair(30, 1.), {0, 0.5}, {30, 1.}, {60, 0.5}, {0, 0.5}}) {
        edit([&] { moveTo(other, {30, double(y), 0}); });
        EXPECT_NEAR(volume(), 8000 * share, 0.1) << y;
    }
}

/// Two faces that were drawn flush have lines each, and users need those on one of them. The other one is cut once the box moves on.
TEST_F(DraggedBodies, MayBeginFlush) {
    const Box block{{0, 0, 0}, {100, 60, 40}}, box{{80, 20, 25}, {100, 40, 50}};
    constexpr double kOver = 0.2;
    const Box longBox{box.low, {100 + kOver, 40, 50}}, shortBox{box.low, {100 - kOver, 40, 50}},
        longBlock{block.low, {100 + kOver, 60, 40}}, shortBlock{block.low, {100 - kOver, 60, 40}};
    const Box wide{{50, 0, -10}, {100, 60, 30}};
    struct Case {
        const char* name;
        bool isBoss;
        Box inBlock, inBox;  ///< what users take for the other one
        Box box;
    };
    for (const Case& its : {Case{"boss that ends in the block's side", true, shortBox, longBlock, box},
                            {"boss with its own side", true, longBox, shortBlock, box},
                            {"pocket", false, longBox, shortBlock, box},
                            Case{"block as wide as the other one",
                                 true,
                                 {{50, kOver, -10}, {100 - kOver, 60 - kOver, 30}},
                                 {{0, -kOver, 0}, {100 + kOver, 60 + kOver, 40}},
                                 wide}}) {
        SCOPED_TRACE(its.name);
        Dag_node *const drawn = draw(block), *const other = draw(its.box);
        meet(other, drawn);
        cut(drawn, its.inBlock);
        if (its.isBoss && its.box.low[2] > 0) DAG_set_disp_invisible(childrenOf(other)[4], true);  // the sole
        for (Dag_node* const face : childrenOf(other))
            if (!DAG_get_disp_invisible(face)) cut(face, its.inBox, its.isBoss);
        for (const Point& by : {Point(0, 0, 0),
                                {-60, 0, 0},
                                {0, 0, 0},
                                {-50, 0, 0},
                                {20, 0, 0},
                                {-60, 0, 0},
                                {0, 0, 0},
                                {0, 0, 20}}) {
            edit([&] { moveTo(other, by); });
            const double common = block.common(its.box.moved(by)), own = its.box.common(its.box);
            EXPECT_NEAR(volumes(), its.isBoss ? 240000 + own - common : 240000 - common, 0.1)
                << by[0] << " " << by[2];
        }
        TearDown(), SetUp();
        faces.clear();
    }
}

/// Users have hidden a wall of the frame's window, which stood at the block's side. It comes to lie in the block, and nothing meets it there.
TEST_F(DraggedBodies, HaveTheWallBackThatStoodAtTheirSide) {
    const Box block{{0, 0, 0}, {75, 50, 40}}, frame{{-5, 10, 25}, {20, 45, 55}},
        window{{0, 15, 25}, {15, 40, 55}};
    Dag_node *const drawn = draw(block), *const other = make("frame");
    const Outline outline = rectangle(-5, 10, 20, 45, 25), hole = rectangle(0, 15, 15, 40, 25);
    constexpr double kHigh = 30;
    face({outline, hole}), face({lifted(outline, kHigh), lifted(hole, kHigh)});
    walls(outline, kHigh), walls(hole, kHigh);
    const std::vector<Dag_node*> parts(faces.begin() + 6, faces.end());
    for (Dag_node* const part : parts) DAG_group_general(other, part, true, true);
    meet(other, drawn);
    cutAtOnce(drawn, [&](const Point& at) { return std::max(frame(at), -window(at)); });
    DAG_set_disp_invisible(parts.back(), true);
    for (Dag_node* const part : parts)
        if (!DAG_get_disp_invisible(part)) cutAtOnce(part, block, false);
    MSG_send_update();
    for (const Point& by : {Point(5, 0, -20), {0, 0, 0}, {60, 0, -20}}) {
        edit([&] { moveTo(other, by); });
        EXPECT_NEAR(volume(), 150000 - block.common(frame.moved(by)) + block.common(window.moved(by)), 0.1)
            << by[0] << " " << by[1];
    }
}

/// Another box takes the place of the one that users have cut. Its top, or its sole, meets nothing, and goes with what lies there.
TEST_F(DraggedBodies, AreCutAsBeforeWithAnotherBody) {
    const Box block{{0, 0, 0}, {100, 60, 40}}, box{{20, 20, 25}, {40, 40, 50}},
        next{{50, 10, 10}, {70, 45, 60}};
    for (const bool isBoss : {true, false}) {
        SCOPED_TRACE(isBoss ? "boss" : "pocket");
        Dag_node *const drawn = draw(block), *const first = draw(box);
        meet(first, drawn);
        cut(drawn, box), cut(first, block, isBoss);
        faces.resize(6);  // the first one stays where it is
        Dag_node* const other = draw(next);
        edit([&] {
            EXPECT_TRUE(MO_cmd_replace(MO_cmd_find(first, NodeUse::Read, Intersect::kNumber), first, other));
            MSG_send_update();
        });
        const double common = block.common(next), own = next.common(next);
        EXPECT_NEAR(volumes(), 240000 - common + (isBoss ? own : 0), 0.1);
        EXPECT_TRUE(DAG_is_trimmed_away(childrenOf(other)[isBoss ? 4 : 5]));
        TearDown(), SetUp();
        faces.clear();
    }
}

/// However little both had in common by then.
TEST_F(DraggedBodies, KeepTheFaceThatUsersHaveChosen) {
    const Box block{{-10, 0, 0}, {20, 20, 20}}, box{{19.5, 5, -5}, {39.5, 15, 20}};
    for (const bool isOfBox : {true, false})
        for (const bool isBlockFirst : {true, false}) {
            SCOPED_TRACE(testing::Message() << isOfBox << isBlockFirst);
            Dag_node *const drawn = draw(block), *const other = draw(box);
            isBlockFirst ? meet(drawn, other) : meet(other, drawn);
            const double over = isOfBox ? 0.2 : -0.2;
            cut(drawn, Box{box.low, {39.5, 15, 20 + over}}), cut(other, Box{block.low, {20, 20, 20 - over}});
            edit([&] { moveTo(other, {-25, 0, 0}); });
            EXPECT_NEAR(volume(), 12000 + 1000, 0.1);
            EXPECT_EQ(DAG_is_trimmed_away(childrenOf(other)[5]), !isOfBox);
            TearDown(), SetUp();
            faces.clear();
        }
}

/// A box that only stands on the block, or ends in its top, has no cut walls that tell what is meant. What users have left of it does.
TEST_F(DraggedBodies, MayBeginWhereNoWallIsCut) {
    const Box block{{0, 0, 0}, {100, 60, 40}};
    struct Case {
        const char* name;
        bool isBoss;
        Box box;
        Box inBlock;        ///< what users take for the box
        int hidden;         ///< of its faces; 6 is all of them
        int hiddenOfBlock;  ///< none below 0
    };
    constexpr double kOver = 0.2;
    for (const Case& its :
         {Case{"boss", true, {{20, 20, 40}, {40, 40, 70}}, {{20, 20, 40 - kOver}, {40, 40, 70}}, 4, -1},
          {"pocket", false, {{20, 20, 10}, {40, 40, 40}}, {{20, 20, 10}, {40, 40, 40 + kOver}}, 5, -1},
          {"block of the same width", true, {{100, 0, 0}, {150, 60, 40}}, {{100, 0, 0}, {150, 60, 40}}, 0, 1},
          {"box that lay in the block",
           true,
           {{20, 0, 10}, {40, 20, 40}},
           {{200, 0, 0}, {201, 1, 1}},
           6,
           -1}}) {
        SCOPED_TRACE(its.name);
        Dag_node *const drawn = draw(block), *const other = draw(its.box);
        meet(other, drawn);
        for (int face = 0; Dag_node* const each : childrenOf(other))
            if (const int number = face++; number == its.hidden || its.hidden == 6)
                DAG_set_disp_invisible(each, true);
        if (its.hiddenOfBlock < 0)
            cut(drawn, its.inBlock);
        else
            DAG_set_disp_invisible(childrenOf(drawn)[its.hiddenOfBlock], true);
        const double in = its.isBoss ? -5 : 5;
        const Point places[] = {{0, 0, 0}, {0, 0, in},   {0, 0, 0}, {0, 0, 75},
                                {0, 0, 0}, {-30, 0, in}, {0, 0, 75}};
        const auto expect = [&](const Point& by) {
            const double common = block.common(its.box.moved(by)), whole = block.common(block),
                         own = its.box.common(its.box);
            EXPECT_NEAR(volumes(), its.isBoss ? whole + own - common : whole - common, 0.1)
                << by[0] << " " << by[2];
        };
        for (const Point& by : places) edit([&] { moveTo(other, by); }), expect(by);
        for (size_t i = std::size(places) - 1; i > 0; --i) undo(), expect(places[i - 1]);
        TearDown(), SetUp();
        faces.clear();
    }
}

/// A box lies in the block, beside it or against it, and nothing is there to be cut. What users hide then tells what is meant, or that they make one
/// body of both.
TEST_F(DraggedBodies, MayBeginWhereNothingIsToBeCut) {
    enum Hidden { None, First, Second, Both };
    struct Case {
        const char* name;
        double from;
        Hidden hidden;
        bool hasBlock, hasBox, hasCommon;  ///< what is left in the end
    };
    for (const Case& its :
         {Case{"united inside", 4, Second, true, true, true},
          Case{"common inside", 4, First, false, false, true}, Case{"hollow", 4, None, true, false, false},
          Case{"united outside", 50, None, true, true, true},
          Case{"cut out outside", 50, Second, true, false, false},
          Case{"common outside", 50, Both, false, false, true},
          Case{"united inside, with one top", 8, Second, true, true, true},
          Case{"common inside, with one top", 8, First, false, false, true},
          Case{"pocket", 8, None, true, false, false}, Case{"united on top", 20, None, true, true, true},
          Case{"cut out on top", 20, Second, true, false, false},
          Case{"common on top", 20, Both, false, false, true}}) {
        SCOPED_TRACE(its.name);
        const Box own{{40, 20, its.from}, {55, 35, its.from + 12}};
        Dag_node *const block = draw(kBlock), *const box = draw(own);
        auto made = std::make_unique<Intersect>();
        made->first = box, made->target = block;
        made->isOnBoth = true, made->tolerance = 1e-3;
        const bool doTouch = own.high[2] == kBlock.high[2] || own.low[2] == kBlock.high[2];
        install(std::move(made), !doTouch);
        for (const auto& [body, isHidden] : {std::pair(block, its.hidden == First || its.hidden == Both),
                                             std::pair(box, its.hidden == Second || its.hidden == Both)})
            if (isHidden)
                for (Dag_node* const face : childrenOf(body)) DAG_set_disp_invisible(face, true);
        Dag_node* const both = make("both");
        for (Dag_node* const each : {block, box}) DAG_group_general(both, each, true, true);
        MSG_send_update();
        for (const double at : {14., -5., 14.}) {
            edit([&] { moveTo(box, {0, 0, at - its.from}); });
            const double common = kBlock.common(own.moved({0, 0, at - its.from}));
            EXPECT_NEAR(volumes(),
                        (its.hasBlock ? 120000 - common : 0) + (its.hasBox ? 2700 - common : 0) +
                            (its.hasCommon ? common : 0),
                        0.1)
                << at;
        }
        TearDown(), SetUp();
        faces.clear();
    }
}

/// They leave the block and come back, and then there is one more: its sole lies in the block as well.
TEST_F(DraggedBodies, KeepTheirRowOfBosses) {
    Row row(*this, {{10, 20, 15}, {16, 26, 30}});
    meet(row.copies->group, row.block);
    cut(row.block, row.inCopies());
    for (const Dag_node* const copy : childrenOf(row.copies->group))
        for (Dag_node* const face : childrenOf(copy)) cut(face, kBlock);
    for (const auto& [count, height] : {std::pair(4, 40.), {4, 0.}, {5, 0.}}) {
        row.set(count, height);
        const double wanted = 120000 + (count - 1) * 36 * (height > 0 ? 15 : 10);
        EXPECT_NEAR(height > 0 ? volumes() : volume(), wanted, 0.1) << count << " " << height;
    }
}

/// While the first one is alone, there are no copies. Their holes wait, and are there again with whichever come then. The seventh comes
/// over the block's border, and the eighth lies beside it. So may all of them.
TEST_F(DraggedBodies, HaveAHoleForEachSlotOfARowThatBeginsAnew) {
    Row row(*this, {{12, 20, -5}, {18, 26, 25}}, false);
    meet(row.first, row.block);
    cut(row.first, kBlock, false);
    meet(row.copies->group, row.block, false);
    cut(row.block, [&](const Point& at) { return std::min(row.inCopies()(at), row.tool(at)); });
    const auto expectHoles = [&](int count, double spacing) {
        row.set(count, 0, spacing);
        double holes = 0;
        for (int i = 0; i < count; ++i) holes += kBlock.common(row.tool.moved({spacing * i, 0, 0}));
        EXPECT_NEAR(volume(), 120000 - holes, 0.1) << count << " " << spacing;
    };
    for (const double spacing : {Row::kSpacing, 100., Row::kSpacing}) expectHoles(4, spacing);
    for (const int count : {1, 3, 1, 6, 7, 8, 6, 8, 1, 5, 6, 2, 4, 8, 1, 3, 7})
        expectHoles(count, Row::kSpacing);
}

/// A sheet has halved the block between two of its bosses. There may be more of these, fewer, and more again: none is left beyond the sheet
/// until that moves on.
TEST_F(DraggedBodies, StayHalvedWhenTheirRowGrows) {
    constexpr double kHalf = 36;
    const double corner[] = {kHalf, -10, -10}, along[] = {kHalf, 70, -10}, up[] = {kHalf, -10, 50};
    const Solid beyond = [=](const Point& at) { return kHalf - at[0]; };
    Row row(*this, {{12, 20, 15}, {18, 26, 30}});
    meet(row.copies->group, row.block);
    cut(row.block, row.inCopies());
    const std::vector<Dag_node*> copies = childrenOf(row.copies->group);
    for (Dag_node* const copy : copies) cut(copy, kBlock);
    Dag_node* const halved = make("halved", {row.block, row.copies->group});
    Dag_node* const sheet = draw(zq_srf_pln(corner, along, up));
    row.ownFaces.push_back(sheet);
    meet(sheet, halved);
    cut(row.block, beyond), cut(sheet, kBlock, false);
    for (Dag_node* const copy : copies) cut(copy, beyond);
    for (const auto& [count, step] :
         {std::pair(4, 0.), {5, 0.}, {3, 0.}, {4, 0.}, {5, 0.}, {5, 14.}, {5, 0.}}) {
        if (step != DAG_transform_get(sheet).translation[0]) edit([&] { moveTo(sheet, {step, 0, 0}); });
        row.set(count, 0);
        const int bosses = step > 0 ? 2 : 1;
        EXPECT_NEAR(volume(), 20 * 60 * (kHalf + step) + bosses * 360, 0.1) << count << " " << step;
    }
}

/// A sheet has halved the block along its row of bores, and leans: it goes through each of them elsewhere, and passes the fifth. Users may
/// cut the copies first, or the original: then these follow.
TEST_F(DraggedBodies, AreHalvedAlongTheirRow) {
    const auto edgeAt = [](double x) { return 23 + 0.1 * (x - 36); };
    const auto below = [=](const Box& its, double step) {
        constexpr int kSlices = 2000;
        const double width = its.high[0] - its.low[0], depth = its.high[1] - its.low[1];
        double area = 0;
        for (int i = 0; i < kSlices; ++i)
            area +=
                std::clamp(edgeAt(its.low[0] + width * (i + 0.5) / kSlices) + step - its.low[1], 0., depth) *
                width / kSlices;
        return area;
    };
    const double low[] = {-10, edgeAt(-10), -10}, along[] = {110, edgeAt(110), -10},
                 up[] = {-10, edgeAt(-10), 50};
    const Solid beyond = [=](const Point& at) { return edgeAt(at[0]) - at[1]; };
    for (const bool areCopiesFirst : {false, true}) {
        SCOPED_TRACE(areCopiesFirst ? "copies first" : "original first");
        Row row(*this, {{12, 20, -5}, {18, 26, 25}}, false);
        meet(row.first, row.block);
        cut(row.first, kBlock, false);
        meet(row.copies->group, row.block, false);
        const Solid inRow = [&](const Point& at) { return std::min(row.inCopies()(at), row.tool(at)); };
        cut(row.block, inRow);
        const std::vector<Dag_node*> copies = childrenOf(row.copies->group);
        Dag_node* const halved = make("halved", {row.block, row.first, row.copies->group});
        Dag_node* const sheet = draw(zq_srf_pln(low, along, up));
        row.ownFaces.push_back(sheet);
        meet(sheet, halved);
        cut(row.block, beyond);
        if (!areCopiesFirst) cut(row.first, beyond);
        for (Dag_node* const copy : copies)
            for (Dag_node* const wall : childrenOf(copy))
                if (const bool hasFollowed = DAG_get_trim_face_list(wall) > 1; !hasFollowed)
                    cut(wall, beyond);
        if (areCopiesFirst) cut(row.first, beyond);
        cut(
            sheet, [&](const Point& at) { return std::max(kBlock(at), -inRow(at)); }, false);
        for (const auto& [count, step] :
             {std::pair(4, 0.), {5, 0.}, {3, 0.}, {4, 0.}, {4, 10.}, {4, 0.}, {5, 0.}, {5, -1.}}) {
            if (step != DAG_transform_get(sheet).translation[1]) edit([&] { moveTo(sheet, {0, step, 0}); });
            row.set(count, 0);
            double area = below(kBlock, step);
            for (int i = 0; i < count; ++i) area -= below(row.tool.moved({Row::kSpacing * i, 0, 0}), step);
            EXPECT_NEAR(volume(), 20 * area, 1) << count << " " << step;
        }
        TearDown(), SetUp();
        faces.clear();
    }
}

/// The bosses only stand on the block. Those that come later have their part of the sheet, too, also once that has left them all.
TEST_F(DraggedBodies, AreHalvedAlongTheirRowOfStandingBosses) {
    constexpr double kBoss = 3, kHeight = 10, kEdge = 24;
    const double foot[] = {15, 23, 20}, top[] = {15, 23, 30}, rim[] = {18, 23, 30}, footRim[] = {18, 23, 20},
                 low[] = {-10, kEdge, -10}, along[] = {110, kEdge, -10}, up[] = {-10, kEdge, 50};
    const Solid beyond = [=](const Point& at) { return kEdge - at[1]; };
    for (const bool isRound : {false, true}) {
        SCOPED_TRACE(isRound ? "round" : "square");
        const auto lid = [&](const double* middle, const double* end) {
            const ZqOwned<zq_spline> ray(zq_bs_line_2pt(middle, end));
            return draw(zq_srf_rev_fit(ray.get(), foot, top));
        };
        Dag_node* const round =
            isRound ? make("boss", {draw(zq_srf_cyl(foot, top, kBoss)), lid(top, rim), lid(foot, footRim)})
                    : nullptr;
        const size_t sole = isRound ? 2 : 4;
        Row row(*this, {{12, 20, 20}, {18, 26, 30}}, true, round);
        const Solid inRow = [=](const Point& at) {
            double out = HUGE_VAL;
            for (int i = 0; i < 4; ++i) {
                const double x = std::abs(at[0] - 15 - i * Row::kSpacing), y = std::abs(at[1] - 23);
                out = std::min(out, (isRound ? std::hypot(x, y) : std::max(x, y)) - kBoss);
            }
            return std::max({out, 19 - at[2], at[2] - 30});
        };
        const std::vector<Dag_node*> copies = childrenOf(row.copies->group);
        DAG_set_disp_invisible(childrenOf(row.first)[sole], true);
        for (const Dag_node* const copy : copies) DAG_set_disp_invisible(childrenOf(copy)[sole], true);
        meet(row.copies->group, row.block, false), meet(row.first, row.block);
        cut(row.block, inRow);
        Dag_node* const halved = make("halved", {row.block, row.first, row.copies->group});
        Dag_node* const sheet = draw(zq_srf_pln(low, along, up));
        row.ownFaces = faces;
        meet(sheet, halved);
        cut(row.block, beyond), cut(row.first, beyond);
        for (Dag_node* const copy : copies)
            for (Dag_node* const face : childrenOf(copy))
                if (DAG_get_trim_face_list(face) == 0) cut(face, beyond);  // else it has followed
        cut(
            sheet, [&](const Point& at) { return std::min(kBlock(at), inRow(at)); }, false);
        for (const auto& [count, step] :
             {std::pair(4, 0.), {5, 0.}, {3, 0.}, {5, 0.}, {5, 10.}, {5, 0.}, {3, 0.}, {4, 0.}}) {
            if (step != DAG_transform_get(sheet).translation[1]) edit([&] { moveTo(sheet, {0, step, 0}); });
            row.set(count, 0);
            const double edge = std::min(kEdge + step - 23, kBoss),
                         area = isRound ? discUpTo(edge, kBoss) : 2 * kBoss * (edge + kBoss);
            EXPECT_NEAR(volume(), 2000 * (kEdge + step) + count * kHeight * area, 1) << count << " " << step;
        }
        TearDown(), SetUp();
        faces.clear();
    }
}

/// The original has lost what lies in the block, and a copy beside it would need that.
TEST_F(DraggedBodies, TellWhereACopyLacksWhatItsOriginalHasLost) {
    Row row(*this, {{12, 20, 15}, {18, 26, 30}});
    meet(row.first, row.block);
    cut(row.first, kBlock);
    meet(row.copies->group, row.block, false);
    const MO_Command* const drawer = MO_cmd_find(row.copies->group, NodeUse::Read, Intersect::kNumber);
    for (const auto& [count, status] : {std::pair(4, 0), {7, 1}, {5, 0}, {8, 1}}) {
        row.set(count, 0);
        EXPECT_EQ(drawer->status, status) << count;
    }
}

/// Nobody has cut them off there.
TEST_F(DraggedBodies, TellWhereCopiesComeIntoEachOther) {
    Row row(*this, {{12, 20, -5}, {18, 26, 25}}, false);
    meet(row.first, row.block);
    cut(row.first, kBlock, false);
    meet(row.copies->group, row.block, false);
    cut(row.block, [&](const Point& at) { return std::min(row.inCopies()(at), row.tool(at)); });
    const MO_Command* const drawer = MO_cmd_find(row.copies->group, NodeUse::Read, Intersect::kNumber);
    for (const auto& [count, spacing, status] :
         {std::tuple(4, Row::kSpacing, 0), {4, 4., 1}, {2, 4., 1}, {2, 8., 0}, {4, 8., 0}}) {
        row.set(count, 0, spacing);
        EXPECT_EQ(drawer->status, status) << count << " " << spacing;
    }
}

/// With a bore, and a boss that stands on it. The sheet leaves the boss, and comes to the lower rim of the bore. Before, it has only met
/// what is cut off the drill.
TEST_F(DraggedBodies, StayClosedWhereALeaningSheetComesFromABossToABore) {
    constexpr double kBore = 8, kSlope = 0.5;
    const double foot[] = {70, 30, 20}, top[] = {70, 30, 35}, from[] = {30, 30, -45}, to[] = {30, 30, 25},
                 rim[] = {80, 30, 35}, above[] = {70, 30, 50};
    const Solid
        inBore = [](const Point&at) { return std::hypot(at[0] - 30, at[1] - 30) - kBore; },
        inBoss =
            [](const Point&at) {
                return std::max({std::hypot(at[0] - 70, at[1] - 30) - kRadius, at[2] - 35, 19 - at[2]});
            },
        body = [=](const Point&at) { return std::min(std::max(kBlock(at), -inBore(at)), inBoss(at)); };
    Dag_node *const plate = draw(kBlock), *const wall = draw(zq_srf_cyl(foot, top, kRadius));
    const ZqOwned<zq_spline> ray(zq_bs_line_2pt(top, rim));
    Dag_node *const boss = make("boss", {wall, draw(zq_srf_rev_fit(ray.get(), top, above))}),
                    *const bore = draw(zq_srf_cyl(from, to, kBore));
    meet(boss, plate), cut(plate, inBoss);
    meet(bore, plate), cut(plate, inBore), cut(bore, kBlock, false);
    Dag_node* const all = make("all", {plate, boss, bore});

    const auto edgeAt = [=](double x, double z) { return x + kSlope * (z - 10); };
    const double low[] = {edgeAt(0, -200), -70, -200}, along[] = {low[0], 130, -200},
                 up[] = {edgeAt(0, 200), -70, 200};
    Dag_node* const sheet = draw(zq_srf_pln(low, along, up));
    moveTo(sheet, {57, 0, 0});
    meet(sheet, all);
    const Solid right = [=](const Point& at) { return at[0] - edgeAt(57, at[2]); };
    for (Dag_node* const part : {plate, boss}) cut(part, right, false);
    cut(sheet, body, false);
    for (const double x : {57., 40., 38., 65., 40.}) {
        edit([&] { moveTo(sheet, {x, 0, 0}); });
        constexpr int kSlices = 3500;
        double wanted = 0;
        for (int i = 0; i < kSlices; ++i) {
            const double z = 35 * (i + 0.5) / kSlices, edge = edgeAt(x, z);
            wanted += (z < 20 ? 60 * edge - discUpTo(edge - 30, kBore) : discUpTo(edge - 70)) * 35 / kSlices;
        }
        EXPECT_NEAR(volumes(), wanted, 1e-4 * wanted + 1) << x;
    }
}

}  // namespace
