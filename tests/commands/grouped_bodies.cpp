// Bodies that were united, grouped, and then cut out of a block or united with it: two commands cut their faces. They stay closed wherever
// the group, or one of them, is dragged.
#include <algorithm>
#include <cmath>

#include "commands/construction/surface_offset_tool.h"
#include "commands/history.h"
#include "nurbs/curves/conics.h"
#include "nurbs/rings.h"
#include "nurbs/surfaces/surface_measure.h"
#include "united_bodies.h"

namespace {

using namespace scene_test;
using qxLinear::Point;

// Tests here draw bodies, run intersection commands on them, remove the pieces that should go,
// then move nodes and compare the measured volume, or in one case an area, with a value worked out
// from boxes and formulas. A shape is given twice: as drawn faces, and as a Solid, a function that
// is negative inside, so that min unites two of them, max gives what they share and a minus sign
// turns one inside out. Grouping comes between commands, because a later command takes a whole
// group as one of its two sides. Tests with several cases tear the scene down after each.
class GroupedBodies : public UnitedBodies {
 protected:
    // Its volume of 100 * 60 * 30 = 180000 is written out as a number in the first test, so both
    // have to change together.
    static constexpr Box kBlock{{0, 0, 0}, {100, 60, 30}};
    /// Those that are hidden have gone already.
    void cutShown(Dag_node* body, const Solid& other, bool goesInside) {
        for (Dag_node* const face : childrenOf(body))
            if (!DAG_get_disp_invisible(face)) cutAtOnce(face, other, goesInside);
    }
};

// The volume is checked after drawing, after every move and after every undo, with the block as
// either side of the command, since the outcome mustn't depend on which side is first.
TEST_F(GroupedBodies, StayClosedWhereverTheyAreDragged) {
    enum Node { First, Both };
    struct Case {
        const char* name;
        bool isBoss;
        bool isApart;  ///< at first, as the status tells
        Box first, second;
        // Offsets from where the node was drawn, not steps from its last place: {0, 0, 0} brings
        // it back. A move of Both shifts the group, one of First shifts a single member within it.
        std::vector<std::pair<Node, Point>> moves;
    };
    const Box wide{{30, 15, 20}, {60, 40, 40}}, narrow{{50, 20, 25}, {75, 35, 35}};
    const std::vector<std::pair<Node, Point>> about{
        {Both, {0, 0, 10}}, {Both, {0, 0, 0}}, {Both, {-42, 0, 3}}, {Both, {0, 0, 50}}, {Both, {0, 0, 0}}};
    // Sideways by -14 the first box ends at x = 46, short of the second one's 50, so for that step
    // the two members no longer touch.
    const std::vector<std::pair<Node, Point>> oneAbout{{First, {0, 0, -12}}, {First, {0, 0, 0}},
                                                       {First, {0, 11, 0}},  {First, {-14, 0, 0}},
                                                       {First, {0, 0, 7}},   {First, {0, 0, 0}}};
    for (const Case& its :
         {Case{"pocket", false, false, wide, narrow, about}, Case{"boss", true, false, wide, narrow, about},
          Case{"pocket, one part", false, false, wide, narrow, oneAbout},
          Case{"boss, one part", true, false, wide, narrow, oneAbout},
          Case{"boss that lay in the block",
               true,
               true,
               {{30, 15, 5}, {60, 40, 20}},
               {{50, 20, 8}, {75, 35, 25}},
               {{Both, {0, 0, 12}}, {Both, {0, 0, 0}}, {Both, {0, 30, 0}}, {Both, {0, 0, 0}}}},
          Case{"one that comes to part a face of the other",
               false,
               false,
               {{-9, 28, 21}, {31, 65, 38}},
               {{15, 22, 7}, {26, 46, 28}},
               {{First, {0, 14, -11}}, {First, {0, 0, 0}}}},
          Case{"boss that leaves the other",
               true,
               false,
               {{79, 3, 25}, {108, 40, 47}},
               {{49, 5, 18}, {85, 14, 49}},
               {{First, {-6, 18, 1}}, {First, {0, 0, 0}}}}})
        for (const bool isBlockFirst : {false, true}) {
            SCOPED_TRACE(std::string(its.name) + (isBlockFirst ? ", block first" : ""));
            Dag_node *const block = draw(kBlock), *const first = draw(its.first),
                            *const second = draw(its.second), *const both = make("both");
            meet(first, second);
            // The two lose what lies in each other, so they form one closed body before the block
            // is involved.
            cut(first, its.second), cut(second, its.first);
            for (Dag_node* const each : {first, second}) DAG_group_general(both, each, true, true);
            auto made = std::make_unique<Intersect>();
            made->first = isBlockFirst ? block : both, made->target = isBlockFirst ? both : block;
            made->isOnBoth = true, made->tolerance = 1e-3;
            install(std::move(made), its.isApart);
            // The block loses what lies in either box, hence the min of the two distances.
            cutAtOnce(block, [&](const Point& at) { return std::min(its.first(at), its.second(at)); });
            // A boss loses what lies in the block, while a pocket keeps just that part, as its
            // walls.
            for (Dag_node* const each : {first, second}) cutShown(each, kBlock, its.isBoss);
            MSG_send_update();

            const auto expect = [&](const char* when) {
                const auto place = [](const Dag_node* node) {
                    return Point(DAG_transform_get(node).translation);
                };
                const auto now = [&](const Box& box, const Dag_node* node) {
                    // A member's own offset and that of its group add up, so both are applied to
                    // the box as it was drawn.
                    return box.moved(place(node)).moved(place(both));
                };
                const Box a = now(its.first, first), b = now(its.second, second);
                // Where the members are apart, this box ends up with a low above its high, and the
                // sum below holds only if common() then gives 0.
                Box shared = a;
                for (const int i : {0, 1, 2})
                    shared.low[i] = std::max(a.low[i], b.low[i]),
                    shared.high[i] = std::min(a.high[i], b.high[i]);
                // What both members share with the block would be counted twice, so it is taken
                // off once. For the drawn wide and narrow boxes that is 7500 + 1875 - 750 = 8625,
                // and their own union is 15000 + 3750 - 1500 = 17250.
                const double common = kBlock.common(a) + kBlock.common(b) - kBlock.common(shared),
                             own = a.common(a) + b.common(b) - a.common(b);
                // A pocket just takes the common part away: 180000 - 8625 = 171375. A boss adds
                // its own volume, less what the block has already: 188625. A boss wholly inside
                // the block leaves 180000.
                EXPECT_NEAR(volumes(), 180000 + (its.isBoss ? own : 0) - common, 0.1)
                    << when << " " << place(both)[0] << " " << place(both)[1] << " " << place(both)[2];
            };
            expect("drawn");
            for (const auto& [node, by] : its.moves) {
                edit([&] { moveTo(node == First ? first : both, by); });
                expect("moved");
            }
            // There is one undo for each edit, so the last check is of the body as drawn.
            for (size_t i = 0; i < its.moves.size(); ++i) undo(), expect("undone");
            TearDown(), SetUp();
            // The list would otherwise still hold nodes of the scene that was just torn down.
            faces.clear();
        }
}

/// A third one lies in what two have in common, and nothing of that is left for a while.
TEST_F(GroupedBodies, ComeBackWithWhatTheyHaveInCommon) {
    // The first two share {0, 0, 0} to {25, 20, 20}, and the third box, 10 wide each way, lies
    // wholly in that.
    const Box a{{0, 0, 0}, {50, 40, 20}}, b{{-5, -10, -5}, {25, 20, 40}}, within{{5, 5, 8}, {15, 15, 18}};
    Dag_node *const first = draw(a), *const second = draw(b), *const both = make("both");
    meet(second, first);
    // With false, what lies outside the other one goes, so the pair is left as its intersection
    // and not as its union.
    cut(first, b, false), cut(second, a, false);
    for (Dag_node* const each : {first, second}) DAG_group_general(both, each, true, true);
    Dag_node* const third = draw(within);
    auto made = std::make_unique<Intersect>();
    made->first = third, made->target = both, made->isOnBoth = true, made->tolerance = 1e-3;
    install(std::move(made), true);
    // The third box touches none of the faces, so there are no lines to cut along. The pair's
    // faces are hidden whole, which leaves the small box of 10 * 10 * 10 = 1000.
    for (Dag_node* const each : {first, second})
        for (Dag_node* const face : childrenOf(each)) DAG_set_disp_invisible(face, true);
    MSG_send_update();
    EXPECT_NEAR(volumes(), 1000, 0.1);
    // The first box now spans z from -100 to -80 and the second one starts at -5. They share
    // nothing, so the third one has to vanish as well, and it must return with them in the next
    // step.
    edit([&] { moveTo(first, {0, 0, -100}); });
    EXPECT_EQ(volumes(), 0);
    edit([&] { moveTo(first, {0, 0, 0}); });
    EXPECT_NEAR(volumes(), 1000, 0.1);
}

/// One of two lies beside the other, so that nothing was cut, and users have hidden it. A third one is cut out of both.
TEST_F(GroupedBodies, AreCutByOneThatWasHiddenOnceItComesThere) {
    const Box block{{0, 0, 0}, {30, 30, 30}}, beside{{40, 0, 0}, {60, 30, 30}},
        third{{10, 10, 10}, {50, 20, 20}};
    Dag_node *const first = draw(block), *const second = draw(beside), *const both = make("both");
    auto made = std::make_unique<Intersect>();
    made->first = first, made->target = second, made->isOnBoth = true, made->tolerance = 1e-3;
    install(std::move(made), true);
    // Hidden by hand, not by a cut: the second box adds no volume of its own, but has to take its
    // share out of the first once it gets there.
    for (Dag_node* const face : childrenOf(second)) DAG_set_disp_invisible(face, true);
    MSG_send_update();
    for (Dag_node* const each : {first, second}) DAG_group_general(both, each, true, true);
    Dag_node* const tool = draw(third);
    MSG_send_update();
    meet(tool, both);
    // The tool runs on through the gap into the hidden box, but keeps just its walls within the
    // block, from x = 10 to 30. That is the 20 * 10 * 10 taken off below.
    cutAtOnce(first, third), cutAtOnce(tool, block, false);
    MSG_send_update();
    EXPECT_NEAR(volumes(), 27000 - 20 * 10 * 10, 0.1);
    edit([&] { moveTo(second, {-20, 5, 3}); });
    // The hidden box now starts at {20, 5, 3} and takes 10 * 25 * 27 out of the block's corner.
    // The tool's part from x = 20 on lies in that gap already, so it takes only 10 * 10 * 10 more.
    EXPECT_NEAR(volumes(), 27000 - 10 * 25 * 27 - 10 * 10 * 10, 0.1);
    edit([&] { moveTo(second, {0, 0, 0}); });
    EXPECT_NEAR(volumes(), 27000 - 20 * 10 * 10, 0.1);
}

/// A block has a pocket, is united with a boss that doesn't reach that, and gets a notch in the pocket's wall. While one of them is away, the
/// pocket's walls have gone, or lie elsewhere.
TEST_F(GroupedBodies, AreCutAsBeforeOnceAPartIsBack) {
    const Box block{{0, 0, 0}, {60, 60, 30}}, pocket{{20, 20, 10}, {40, 40, 50}},
        boss{{50, 10, -10}, {80, 50, 20}}, notch{{35, 25, 15}, {45, 35, 20}};
    // Groups are nested: the drilled block becomes a member of the united one, so each later
    // command meets the outcome of the earlier ones as a single side.
    const auto grouped = [](const std::vector<Dag_node*>& parts) {
        Dag_node* const all = make("all");
        for (Dag_node* const each : parts) DAG_group_general(all, each, true, true);
        return all;
    };
    Dag_node *const theBlock = draw(block), *const thePocket = draw(pocket);
    meet(thePocket, theBlock);
    cut(theBlock, pocket), cut(thePocket, block, false);
    Dag_node *const drilled = grouped({theBlock, thePocket}), *const theBoss = draw(boss);
    meet(theBoss, drilled);
    // The block has been cut by the pocket already, so only its faces still shown are cut again.
    cutShown(theBlock, boss, true), cut(theBoss, block);
    Dag_node *const united = grouped({drilled, theBoss}), *const theNotch = draw(notch);
    meet(theNotch, united);
    // The notch overlaps the pocket from x = 35 to 40. The pocket's wall is opened there, and the
    // notch loses its part in the pocket, so that it removes only 5 * 10 * 5 = 250 beyond the
    // wall.
    cutShown(thePocket, notch, true), cut(theNotch, pocket);
    // Block, less the pocket's 20 * 20 * 20 within it, plus the boss's 36000 less the 8000 that
    // lie in the block, less the notch: 127750.
    const double volume = 108000 - 8000 + 28000 - 250;
    EXPECT_NEAR(volumes(), volume, 0.1);
    for (Dag_node* const part : {theBlock, thePocket, theBoss, theNotch}) {
        // 300 is farther than any of the parts reach, so the moved one loses contact with the
        // others and their cuts have to be made anew on its return.
        edit([&] { moveTo(part, {300, 0, 0}); });
        edit([&] { moveTo(part, {0, 0, 0}); });
        EXPECT_NEAR(volumes(), volume, 0.1) << DAG_get_name(part);
        // Two undos for the two edits, passing through the state in which the part is away.
        undo(), undo();
        EXPECT_NEAR(volumes(), volume, 0.1);
    }
}

/// Edges of the third one run into the seam of a bore, where the lines end along which that was cut.
TEST_F(GroupedBodies, AreCutOnceMoreWhereTheirBoreHasItsSeam) {
    const Box block{{0, 0, 0}, {40, 40, 20}}, third{{20, 20, 10}, {35, 35, 30}};
    const Solid bore = [](const Point& at) {
        return std::max({std::hypot(at[0] - 20, at[1] - 20) - 10, -5 - at[2], at[2] - 25});
    };
    // The first solid less the second: inside means in the whole and not in what is gone.
    const auto without = [](const Solid& whole, const Solid& gone) {
        return [=](const Point& at) { return std::max(whole(at), -gone(at)); };
    };
    const double low[] = {20, 20, -5}, high[] = {20, 20, 25}, up[] = {0, 0, 1};
    Dag_node *const drawn = draw(block), *const drill = make("drill"), *const both = make("both");
    // The drill is a cylinder's wall and two discs, grouped to make it a closed body. It reaches 5
    // beyond the block at both ends, so no disc lies in a face of the block.
    DAG_group_general(drill, draw(zq_srf_cyl(low, high, 10)), true, true);
    for (const double* const end : {low, high}) {
        face({}, {zq_bs_cir_CrN(end, 10, up)});
        DAG_group_general(drill, faces.back(), true, true);
    }
    meet(drill, drawn);
    cut(drawn, bore), cut(drill, block, false);
    for (Dag_node* const each : {drawn, drill}) DAG_group_general(both, each, true, true);
    Dag_node* const tool = draw(third);
    meet(tool, both);
    cutShown(drawn, without(third, bore), true);
    // The bore's wall is left only within the block, so the part to go is what the third box and
    // the block share.
    cutShown(
        drill, [&](const Point& at) { return std::max(third(at), block(at)); }, true);
    cutAtOnce(tool, without(block, bore), false);
    MSG_send_update();
    for (const double up : {0, 5, -5, 0}) {
        edit([&] { moveTo(tool, {0, 0, up}); });
        // The third box has its corner on the bore's axis, so a quarter of the bore, 25 * pi, is
        // missing from its footprint of 15 * 15. It cuts from z = 10 + up to the block's top at
        // 20, a depth of 10 - up.
        EXPECT_NEAR(volumes(), 20 * (1600 - 100 * M_PI) - (10 - up) * (225 - 25 * M_PI), 1) << up;
    }
}

/// A ring lies in the block's top, and parts a disc from that. The third one takes away all of the disc at first, and no line comes to it.
TEST_F(GroupedBodies, HaveAPieceBackThatAnEarlierCutHasParted) {
    // At the height of the block's top the ring covers distances from 4 to 20 from its axis, which
    // leaves a disc of radius 4 in the middle.
    constexpr double kRing = 12, kTube = 8, kStep = 0.05;
    const Box block{{0, 0, 0}, {60, 60, 20}}, third{{22, 22, 5}, {38, 38, 40}};
    const Solid ring = [](const Point& at) {
        return std::hypot(std::hypot(at[0] - 30, at[1] - 30) - kRing, at[2] - 20) - kTube;
    };
    const double middle[] = {30, 30, 20}, up[] = {0, 0, 1};
    Dag_node *const drawn = draw(block), *const its = draw(zq_srf_tor(middle, up, kRing, kTube)),
                    *const both = make("both");
    meet(its, drawn);
    cut(drawn, ring), cut(its, block);
    for (Dag_node* const each : {drawn, its}) DAG_group_general(both, each, true, true);
    Dag_node* const tool = draw(third);
    meet(tool, both);
    // The ring's part is left out, as the block's faces have lost it already. The disc lies wholly
    // within the third box, whose outline on the top runs 8 or more from the middle, so it goes as
    // a whole.
    cutShown(
        drawn, [&](const Point& at) { return std::max(third(at), -ring(at)); }, true);
    cutAtOnce(its, [&](const Point& at) { return std::max(third(at), -block(at)); });
    cutAtOnce(
        tool, [&](const Point& at) { return std::min(block(at), ring(at)); }, false);
    MSG_send_update();
    // At 8 the box starts at x = 30 and halves the disc. At 12 it starts at x = 34 and just
    // touches the disc's edge, so the disc has to be back entire.
    for (const double by : {0., 8., 0., 12.}) {
        edit([&] { moveTo(tool, {by, 0, 0}); });
        double gone = 0;
        for (double x = 22 + by + kStep / 2; x < 38 + by; x += kStep)
            for (double y = 22 + kStep / 2; y < 38; y += kStep) {
                const double beside = std::hypot(x - 30, y - 30) - kRing;
                // One column of what the box removes: 15 from its floor at z = 5 up to the block's
                // top, plus the height of the ring above that, which is 8 over the middle of the
                // tube and 0 beside it.
                gone += (15 + std::sqrt(std::max(0., kTube * kTube - beside * beside))) * kStep * kStep;
            }
        // Half of the ring stands above the block, and half of 2 * pi² * R * r² is the term added
        // to the block's 72000.
        EXPECT_NEAR(volumes(), 72000 + M_PI * M_PI * kRing * kTube * kTube - gone, 5) << by;
    }
}

/// Three pins as wide as each other cross in one place. The first two lie in a group, and nobody has cut them there: the third one ends where
/// it comes into either of them.
TEST_F(GroupedBodies, MayCrossWithoutBeingCutThere) {
    struct Case {
        const char* name;
        Point first, second, third;  ///< how they run
        double gone;                 ///< of the third one's wall, in squares of the radius
    };
    constexpr double kRadius = 8, kLong = 60;
    // Half the angle between the first two pins of the second case. Across both of them the wall
    // is inside whichever reaches farther, and the change from one to the other comes halfway
    // between their axes.
    const double slant = std::atan(0.5) / 2;
    for (const Case& its :
         {Case{"in one plane", {1, 0, 0}, {0, 1, 0}, {-1, 1, 0}, 8 * (1 + std::sqrt(2.))},
          Case{"across both", {1, -2, 0}, {0, 1, 0}, {0, 0, 1}, 8 * (std::sin(slant) + std::cos(slant))}}) {
        SCOPED_TRACE(its.name);
        const auto end = [](const Point& way, double far) {
            return Point() + far / qxLinear::Vector(way).length() * qxLinear::Vector(way);
        };
        const auto pin = [&](const Point& way) {
            Dag_node* const group = make("pin");
            const Point from = end(way, -kLong), to = end(way, kLong);
            DAG_group_general(group, draw(zq_srf_cyl(from.data(), to.data(), kRadius)), true, true);
            for (const Point& middle : {from, to}) {
                face({}, {zq_bs_cir_CrN(middle.data(), kRadius, way.data())});
                DAG_group_general(group, faces.back(), true, true);
            }
            return group;
        };
        const auto in = [&](const Point& way) -> Solid {
            // The way is scaled to length 1, so that the cross product's length is the distance
            // from the axis. The solid has no ends, which is enough because the pins cross far
            // from theirs.
            const qxLinear::Vector along(end(way, 1));
            return [=](const Point& at) { return cross(qxLinear::Vector(at), along).length() - kRadius; };
        };
        Dag_node *const first = pin(its.first), *const second = pin(its.second),
                        *const third = pin(its.third), *const both = make("both");
        for (Dag_node* const each : {first, second}) DAG_group_general(both, each, true, true);
        meet(both, third);
        // The wall was grouped before the two discs, so it is taken as the first child.
        Dag_node* const wall = childrenOf(third)[0];
        for (Dag_node* const each : {first, second}) cutAtOnce(childrenOf(each)[0], in(its.third));
        cutAtOnce(wall, [&](const Point& at) { return std::min(in(its.first)(at), in(its.second)(at)); });
        MSG_send_update();
        for (const double up : {0., 3., 0.}) {
            edit([&] { moveTo(third, {0, up / 2, up}); });
            // The shifted place only forces new cuts. The formula holds where the three axes meet
            // in one point, so the area is measured there.
            if (up > 0) continue;
            double area = 0;
            // The wall may be left in several pieces, so the areas of all its trimmed regions are
            // summed. Uncut it has 2 * pi * r * 120, which is the first term below.
            zq_for_ring(DAG_get_first_trim_region(wall),
                        [&](const zq_face* left) { area += zq_mp_area_fac(left, 1e-6); });
            EXPECT_NEAR(area, 4 * M_PI * kRadius * kLong - its.gone * kRadius * kRadius, 1);
        }
        TearDown(), SetUp();
        faces.clear();
    }
}

/// Three bars cross. The first two lie in a group, and are united only after the third one is with that.
TEST_F(GroupedBodies, MayBeUnitedOnceTheGroupHasMetOthers) {
    const Box bars[] = {
        {{-50, -10, -10}, {50, 10, 10}}, {{-8, -50, -16}, {8, 50, 16}}, {{-16, -16, -50}, {4, 4, 50}}};
    Dag_node* nodes[3];
    for (const int i : {0, 1, 2}) nodes[i] = draw(bars[i]);
    Dag_node* const both = make("both");
    for (const int i : {0, 1}) DAG_group_general(both, nodes[i], true, true);
    meet(both, nodes[2]);
    for (const int i : {0, 1}) cutAtOnce(nodes[i], bars[2]);
    cutAtOnce(nodes[2], [&](const Point& at) { return std::min(bars[0](at), bars[1](at)); });
    MSG_send_update();
    // The members are united within the group they already share, after the third bar has cut
    // them, so only the faces still shown are cut now.
    meet(nodes[0], nodes[1]);
    for (const int i : {0, 1}) cutShown(nodes[i], bars[1 - i], true);
    MSG_send_update();

    const auto all = [&](int moved, const Point& by) {
        Box now[] = {bars[0], bars[1], bars[2]};
        now[moved] = now[moved].moved(by);
        const Box common{{std::max(now[0].low[0], now[1].low[0]), std::max(now[0].low[1], now[1].low[1]),
                          std::max(now[0].low[2], now[1].low[2])},
                         {std::min(now[0].high[0], now[1].high[0]), std::min(now[0].high[1], now[1].high[1]),
                          std::min(now[0].high[2], now[1].high[2])}};
        // Volume of a union of three: the single ones, less each pair, plus what all three share.
        // As drawn that is 131200 - 19680 + 3360 = 114880.
        double sum = common.common(now[2]);
        for (const int i : {0, 1, 2}) sum += now[i].common(now[i]) - now[i].common(now[(i + 1) % 3]);
        return sum;
    };
    // Every bar ends at its drawn place again, as the sum moves just one of them. At y = -30 the
    // first and third part from each other, while the second still crosses both.
    for (const int moved : {2, 0, 1})
        for (const Point& by : {Point(3, 2, 5), Point(3, -30, 5), Point()}) {
            edit([&] { moveTo(nodes[moved], by); });
            EXPECT_NEAR(volume(), all(moved, by), 0.1) << moved << ' ' << by[1];
        }
}

/// A closed body that lies in another one is its hollow: a box with a wall all round, that is opened by a sheet or by a tool.
TEST_F(GroupedBodies, AreCutWithTheirHollow) {
    const Box hollow{{3, 3, 3}, {97, 57, 27}}, above{{-50, -50, 15}, {150, 150, 80}},
        corner{{60, 30, -10}, {120, 90, 50}};
    const Solid wall = [=](const Point& at) { return std::max(kBlock(at), -hollow(at)); };
    // The hollow lies within the block, so the wall's share of a box is the block's share less the
    // hollow's.
    const auto wallIn = [=](const Box& box) { return kBlock.common(box) - hollow.common(box); };
    for (const bool isSheet : {true, false}) {
        SCOPED_TRACE(isSheet ? "sheet" : "tool");
        Dag_node* const all = make("all");
        for (const Box& box : {kBlock, hollow}) DAG_group_general(all, draw(box), true, true);
        // Copied before the cutter is drawn, as only the faces of the box and its hollow are to be
        // cut by it.
        const std::vector<Dag_node*> skins = faces;
        // For the sheet, a box stands for the side that goes: its floor is the sheet at z = 15,
        // and its other sides lie beyond the block. Half of the wall's 58176 is left at first.
        const Box& tool = isSheet ? above : corner;
        const double from[] = {-50, -50, 15}, along[] = {150, -50, 15}, aside[] = {-50, 150, 15};
        Dag_node* const cutter = isSheet ? draw(zq_srf_pln(from, along, aside)) : draw(tool);
        meet(cutter, all);
        for (Dag_node* const skin : skins) cutAtOnce(skin, tool);
        cut(cutter, wall, false);
        // With the sheet the volume follows the height. The corner tool spans the block's full
        // height at every offset, so there the volume must stay the same though the cuts are made
        // anew.
        for (const Point& by : {Point(), Point(0, 0, 6), Point(0, 0, -9), Point()}) {
            edit([&] { moveTo(cutter, by); });
            EXPECT_NEAR(volume(), wallIn(kBlock) - wallIn(tool.moved(by)), 0.1) << by[2];
        }
        TearDown(), SetUp();
        faces.clear();
    }
}

/// A box that is rounded all round has a wall, whose sheets were cut out of larger ones. Another tool opens it as the first one did.
TEST_F(GroupedBodies, AreOpenedByAnotherToolWithTheirHollow) {
    constexpr double kRadius = 8, kThick = 3;
    // A core box shrunk by r on all sides, slabs on its six faces, quarter cylinders along its
    // twelve edges and eighths of a ball at its eight corners, which make one ball.
    const auto rounded = [](const Point& size, double r) {
        const double x = size[0] - 2 * r, y = size[1] - 2 * r, z = size[2] - 2 * r;
        return x * y * z + 2 * r * (x * y + y * z + z * x) + M_PI * r * r * (x + y + z) +
               4 * M_PI / 3 * r * r * r;
    };
    const Outline foot = rectangle(0, 0, 100, 60, 0);
    draw(kBlock);
    uprights(foot, 30, kRadius), rim(foot, kRadius), rim(lifted(foot, 30), kRadius);
    WithBodies::run();
    for (const auto* rounds : {&round->fillets, &round->corners})
        faces.insert(faces.end(), rounds->begin(), rounds->end());
    auto made = std::make_unique<SurfaceOffsetTool>();
    for (Dag_node* const face : faces) made->surfaces.emplace_back(DagNodeInstance(face));
    made->distance = kThick;  // the first one's normal leads inwards
    std::ranges::copy(install(std::move(made)).resultsOn(0), std::back_inserter(faces));
    const std::vector<Dag_node*> skins = faces;
    Dag_node* const all = make("all");
    for (Dag_node* part : skins) {
        // Climbs to the topmost node under the world, so that a face is grouped together with the
        // body it belongs to. Once that body is grouped, its other faces lead to the new group
        // itself, which must not be put into itself.
        for (Dag_node* its = part; its && its != VO_getWorld(); its = DAG_get_parent(its)) part = its;
        if (part != all) DAG_group_general(all, part, true, true);
    }
    // Offsetting inwards takes the thickness off the radius too, from 8 to 5, so both shapes have
    // the same core of 84 * 44 * 14.
    const double wall = rounded({100, 60, 30}, kRadius) -
                        rounded({100 - 2 * kThick, 60 - 2 * kThick, 30 - 2 * kThick}, kRadius - kThick);

    const Box first{{20, 20, 15}, {40, 40, 50}}, next{{25, 15, 10}, {55, 45, 45}};
    Dag_node* const tool = draw(first);
    meet(tool, all);
    for (Dag_node* const skin : skins) cutAtOnce(skin, first);
    // The tool's floor at z = 15 lies in the hollow, so it only pierces the top wall between 27
    // and 30. The strip of its sides in there is kept and closes the hole's rim.
    cut(tool, Box{{20, 20, 27}, {40, 40, 30}}, false);
    EXPECT_NEAR(volume(), wall - 400 * kThick, 3);
    // The first tool's faces leave the list, so that the next one's join just the skins.
    faces = skins;
    Dag_node* const other = draw(next);
    edit([&] {
        // Nothing is cut by hand after the exchange: the command has to find by itself which
        // pieces go. The new hole is 30 * 30, within the flat part of the top, hence 900 * 3 in
        // place of 400 * 3.
        EXPECT_TRUE(MO_cmd_replace(MO_cmd_find(tool, NodeUse::Read, Intersect::kNumber), tool, other));
        MSG_send_update();
    });
    EXPECT_NEAR(volume(), wall - 900 * kThick, 3);
}

}  // namespace
