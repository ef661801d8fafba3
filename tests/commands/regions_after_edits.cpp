// Panels that are cut along several curves and surfaces at once: what was picked stays what it was when one of these moves a little, and all
// others stay where they are.
#include <functional>

#include "commands/surfaces/intersect.h"
#include "commands/surfaces/project.h"
#include "edited_inputs.h"
#include "geometry/trims/stages.h"
#include "nurbs/curves/conics.h"
#include "nurbs/surfaces/primitives.h"
#include "patchwork_sheet.h"

using namespace scene_test;

namespace {

// A cutter is a recipe rather than a node, so one list of them can cut several panels. The
// commands between cutters and panel stay live: once a cutter has moved, the cut is made again,
// and the tests compare the area that is left with that of a panel cut there directly, or with one
// worked out by hand.
class RegionsAfterEdits : public WithCommands {
 protected:
    using Cutter = std::function<Dag_node*(Dag_node*)>;  ///< cuts the panel, and answers what to move
    using Place = std::array<double, 2>;

    // The points are copied into a vector because what an initializer_list refers to doesn't last
    // until the cutter runs. n points give n - 1 spans, and the loop fills one control point for
    // each point. The form is open, so a closed window has to repeat its first point at the end.
    static Cutter curve(std::initializer_list<std::array<double, 3>> points) {
        return [points = std::vector(points)](Dag_node* panel) {
            zq_spline* const made =
                zq_bld_bs_kn(3, nullptr, nullptr, 0, 1, int(points.size()) - 1, 0, ZQ_FORM_OPEN, 1);
            for (int i = 0; const auto& point : points) std::copy_n(point.begin(), 3, made->cv(i++));
            return thrown(made, panel);
        };
    }
    static Cutter circle(double x, double y, double radius) {
        return [=](Dag_node* panel) {
            const double centre[] = {x, y, 0}, up[] = {0, 0, 1};
            return thrown(zq_bs_cir_CrN(centre, radius, up), panel);
        };
    }
    // Reaches from z -80 to 80, past the panels on both sides: the ball and the funnel end at 50.
    // So the ends of the pipe don't bound the cut.
    static Cutter pipe(double x, double y, double radius, bool isOnBoth = false) {
        return [=](Dag_node* panel) {
            const double foot[] = {x, y, -80}, top[] = {x, y, 80};
            return meeting(DAG_new_surface_node(zq_srf_cyl(foot, top, radius), "pipe"), panel, isOnBoth);
        };
    }
    /// Upright over a line.
    static Cutter wall(Place from, Place to, bool isOnBoth = false) {
        // One corner, then two edges: a wall from {-20, -60} to {-20, 60} starts at z -80, runs
        // 120 along y and rises by 160.
        return [=](Dag_node* panel) {
            return meeting(sheet({from[0], from[1], -80}, {to[0] - from[0], to[1] - from[1], 0}, {0, 0, 160}),
                           panel, isOnBoth);
        };
    }
    // Answers the curve in space, not what was projected, because that curve is the input whose
    // moves make the command project anew.
    static Dag_node* thrown(zq_spline* spline, Dag_node* panel) {
        Dag_node* const node = add(spline);
        auto made = std::make_unique<Project>();
        made->curves = {on(node)}, made->surface = panel;
        install(std::move(made));
        return node;
    }
    static Dag_node* meeting(Dag_node* cutter, Dag_node* panel, bool isOnBoth) {
        DAG_insert_below(VO_getWorld(), cutter);
        auto made = std::make_unique<Intersect>();
        made->first = cutter, made->target = panel, made->isOnBoth = isOnBoth;
        install(std::move(made));
        return cutter;
    }

    /// 100 by 100 round the origin, unless it is another panel, and what cuts it.
    struct Cut {
        Dag_node* panel;
        std::vector<Dag_node*> cutters;
        // The default panel is made anew on each call, so two Cuts share one only if it is passed
        // in. The cutters keep the order of their recipes, on which cutters.back() and cutters[0]
        // rely. The update at the end lets the commands run before a region is picked.
        explicit Cut(const std::vector<Cutter>& makeAll,
                     Dag_node* ground = sheet({-50, -50, 0}, {100, 0, 0}, {0, 100, 0}))
            : panel(ground) {
            for (const Cutter& make : makeAll) cutters.push_back(make(panel));
            MSG_send_update();
        }
        // Takes places on the default panel and turns them into parameters from 0 to 1: {-43, 30}
        // becomes {0.07, 0.8}. The numbers fit no other panel; those go through cutAt().
        void keep(const std::vector<Place>& picks) {
            std::vector<std::pair<double, double>> points;
            for (const auto& [x, y] : picks) points.emplace_back((x + 50) / 100, (y + 50) / 100);
            cutAt(points);
        }
        void cutAt(const std::vector<std::pair<double, double>>& parameters, TrimSide side = TrimSide::Keep) {
            ASSERT_TRUE(mo_trim_node_with_picks(panel, side, parameters));
            MSG_send_update();
        }
    };
};

}  // namespace

TEST_F(RegionsAfterEdits, StayWhatWasPicked) {
    // A pick has to lie in the region that is meant both before and after the step, since the same
    // picks also trim the panel whose cutter has moved already.
    const struct {
        const char* name;
        std::vector<Cutter> cutters;
        std::vector<Place> picks;
        Place step;  ///< of the last cutter
    } cases[] = {
        {"a circle comes over the border, in two arcs",
         {curve({{-60, 60, 0}, {60, -60, 0}}), pipe(-10, 0, 30), circle(-30, -30, 20)},
         {{-43, 30}},
         {-1, 0}},
        {"a pipe comes over the border",
         {curve({{-30, -60, 0}, {-30, -20, 0}, {60, -20, 0}}), pipe(20, 10, 30), pipe(-20, -10, 30)},
         {{-37, 36}},
         {-2, 0}},
        {"two lines end on a third by now",
         {curve({{-60, -10, 0}, {60, -10, 0}}), curve({{0, -60, 0}, {0, 20, 0}, {60, 20, 0}}),
          curve({{-60, 50, 0}, {60, -70, 0}})},
         {{35, 6.4}, {17.6, -44}, {43.6, -26}},
         {0, -1}},
        {"a line leaves the side of a window",
         {curve({{0, -30, 0}, {10, -30, 0}, {10, -10, 0}, {0, -10, 0}, {0, -30, 0}}), circle(-30, -20, 30),
          curve({{-60, -30, 0}, {60, -30, 0}})},
         {{13, -41}, {-34, -13}},
         {0, 1}},
        {"a circle goes far over the border, in two arcs",
         {curve({{-2, 10, 0}, {16, 10, 0}, {16, 26, 0}, {-2, 26, 0}, {-2, 10, 0}}), circle(-19, 5, 23)},
         {{7, 18}},
         {-30, -26}},
        {"the end of a window goes over the border",
         {wall({35, -60}, {35, 60}),
          curve({{10, 30, 0}, {50, 30, 0}, {50, 40, 0}, {10, 40, 0}, {10, 30, 0}})},
         {{43.6, -9.6}},
         {5, 0}},
    };
    // Each case runs with the nodes at hand and again with nodes read back, which shows whether a
    // file keeps enough to find the picked regions after a move.
    for (const bool isStored : {false, true})
        for (const auto& [name, cutters, picks, step] : cases) {
            SCOPED_TRACE(testing::Message() << name << (isStored ? ", read from a file" : ""));
            Cut edited(cutters), fresh(cutters);
            edited.keep(picks);
            const double before = PatchworkTrims::areaOf(edited.panel);
            // Here the order is turned round: the cutter moves first and the trim comes after. So
            // this area shows what the picks mean at the new place, with nothing carried over from
            // the old one.
            PatchworkTrims::moveTo(fresh.cutters.back(), step[0], step[1]);
            fresh.keep(picks);
            const double after = PatchworkTrims::areaOf(fresh.panel);
            Dag_node *panel = edited.panel, *cutter = edited.cutters.back();
            // The second pointer stays null unless the case is stored, and so tells the end of the
            // pass whether there is another universe to free.
            VO_Universe *const own = VO_getUniverse(), *read = nullptr;
            if (isStored) {
                Dag_node* const all =
                    commands_test::put(DAG_new_node("all"));  // files have what lies beside the world
                // The cutters go along with the panel, or there would be nothing to move after
                // reading. The names serve to find both again, as the pointers at hand still lead
                // to the nodes in the first universe.
                for (Dag_node* const each : edited.cutters) DAG_group_general(all, each, true, true);
                DAG_group_general(all, panel, true, true);
                DAG_set_name(panel, "panel"), DAG_set_name(cutter, "cutter");
                commands_test::readBack(read);
                panel = commands_test::findNamed("panel"), cutter = commands_test::findNamed("cutter");
                ASSERT_TRUE(panel && cutter);
            }
            // In a stored case these are the nodes that were read, while the areas to compare with
            // were measured before on those in the first universe.
            PatchworkTrims::moveTo(cutter, step[0], step[1]);
            EXPECT_NEAR(PatchworkTrims::areaOf(panel), after, 0.1);
            // Offsets count from where the cutter was made, not from its last place, so 0, 0 is
            // the way back.
            PatchworkTrims::moveTo(cutter, 0, 0);
            EXPECT_NEAR(PatchworkTrims::areaOf(panel), before, 0.1);
            // The first universe has to be current again before TearDown(), which together with
            // SetUp() gives the next case a scene of its own.
            if (read) VO_freeUniverse(&read, false), VO_setUniverse(own);
            TearDown();
            SetUp();
        }
}

/// Lines go on over the seams of tubes and balls, and lie there in other parts once they have moved.
TEST_F(RegionsAfterEdits, StayWhatWasPickedOverSeams) {
    const auto tube = [] {
        const double left[] = {-50, 0, 0}, right[] = {50, 0, 0};
        return zq_srf_cyl(left, right, 50);
    };
    const auto ball = [] {
        const double centre[] = {0, 0, 0};
        return zq_srf_sph(centre, 50);
    };
    const auto flared = [] {
        const double foot[] = {0, 0, -50}, top[] = {0, 0, 50};
        zq_surface* const made = zq_srf_cyl(foot, top, 50);
        // Pulls the control points above the middle in to 0.4 of their distance from the axis, so
        // the radius goes from 50 at the foot to 20 at the top.
        for (int i = 0; i < made->u.cvCount(); ++i)
            for (int j = 0; j < made->v.cvCount(); ++j)
                if (double* const at = made->cv(i, j); at[2] > 0) at[0] *= 0.4, at[1] *= 0.4;
        return made;
    };
    const std::vector<Cutter> slantAndDiagonal{curve({{14, -60, 80}, {-34, 60, 80}}),
                                               curve({{-60, 50, 80}, {60, -70, 80}})};
    const struct {
        const char* name;
        std::function<zq_surface*()> make;
        std::vector<Cutter> cutters;
        // These are parameters of the surface itself, so they go to cutAt() and not to keep().
        std::vector<std::pair<double, double>> picks;
        std::vector<Place> steps;  ///< of the last cutter, one after the other
        TrimSide side = TrimSide::Keep;
    } cases[] = {
        {"a circle comes over the end of a tube, in two arcs",
         tube,
         {curve({{20, -55, 0}, {20, 15, 0}, {60, 15, 0}}), circle(5, 30, 30), circle(-30, 10, 20)},
         {{0.353, 15.028}},
         {{-5, -5}}},
        {"lines round a ball", ball, slantAndDiagonal, {{1.778, -0.449}}, {{6, 6}}},
        {"two lines from pole to pole become a ring",
         ball,
         {curve({{-55, 55, 80}, {65, -65, 80}}), wall({-60, -60}, {60, 60})},
         {{3.118, 0.346}, {2.155, 0.933}},
         {{0, 2}}},
        {"a narrow window comes over the end of a funnel",
         flared,
         {wall({3, -60}, {-33, 60}),
          curve({{-30, -20, 80}, {-20, -20, 80}, {-20, 20, 80}, {-30, 20, 80}, {-30, -20, 80}})},
         {{2.113, 91.028}},
         {{5, 5}}},
        {"a wall cuts both sides of a funnel, and comes to its seam",
         flared,
         {pipe(10, 10, 20), wall({-60, -80}, {60, 40})},
         {{5.841, 61.694}, {2.615, 62.361}},
         {{-2, 0}, {-2, -5}},
         TrimSide::Discard},
        {"a corner of lines is cut off elsewhere on a funnel",
         flared,
         {curve({{23, -60, 80}, {-13, 60, 80}}), curve({{20, -60, 80}, {20, 10, 80}, {60, 10, 80}})},
         {{5.506, 94.361}},
         {{-1, 0}},
         TrimSide::Discard},
        {"a circle round a ball's side comes in other parts, and runs the other way",
         ball,
         {curve({{-60, -10, 80}, {60, -10, 80}}), circle(0, 20, 30)},
         {{2.867, 1.289}, {2.783, -0.219}, {3.788, 0.472}},
         {{-2, 0}}},
    };
    for (const auto& [name, make, cutters, picks, steps, side] : cases) {
        SCOPED_TRACE(name);
        // Makes new ground on each call, so that both Cuts have a panel of their own. Nothing is
        // torn down between these cases, but the commands of earlier ones work on other panels.
        const auto made = [&] {
            Dag_node* const node = DAG_new_surface_node(make(), "ground");
            DAG_insert_below(VO_getWorld(), node);
            return node;
        };
        Cut edited(cutters, made()), fresh(cutters, made());
        edited.cutAt(picks, side);
        const double before = PatchworkTrims::areaOf(edited.panel);
        PatchworkTrims::moveTo(fresh.cutters.back(), steps.back()[0], steps.back()[1]);
        fresh.cutAt(picks, side);
        // The edited cutter goes through all its steps, while the fresh one went straight to the
        // last: for the wall on the funnel that is {-2, 0} and then {-2, -5}, against {-2, -5} at
        // once. What is left must not depend on the way there.
        for (const auto& [x, y] : steps) PatchworkTrims::moveTo(edited.cutters.back(), x, y);
        EXPECT_NEAR(PatchworkTrims::areaOf(edited.panel), PatchworkTrims::areaOf(fresh.panel), 0.1);
        PatchworkTrims::moveTo(edited.cutters.back(), 0, 0);
        EXPECT_NEAR(PatchworkTrims::areaOf(edited.panel), before, 0.1);
    }
}

/// What lay between a line and a circle has nothing left once they part: others on that side of the line don't take its place.
TEST_F(RegionsAfterEdits, DontGoOverToNeighbours) {
    // The circle reaches x = -5, so the line at x = 0 cuts off a sliver of it that is 5 wide,
    // which the first pick keeps. The second pick keeps what lies right of the line and below the
    // circle.
    Cut cut({circle(25, 30, 30), curve({{0, -60, 0}, {0, 60, 0}})});
    cut.keep({{-2, 30}, {25, -20}});
    const double before = PatchworkTrims::areaOf(cut.panel);
    PatchworkTrims::moveTo(cut.cutters.back(), -5, 0);
    // Moved by 5, the line only touches the circle, and the sliver is gone. The other region can
    // gain no more than 5 * 100 = 500, whereas the neighbour left of the line has 45 * 100 = 4500,
    // so 600 tells the two outcomes apart.
    EXPECT_LT(PatchworkTrims::areaOf(cut.panel), before + 600);
    PatchworkTrims::moveTo(cut.cutters.back(), 0, 0);
    EXPECT_NEAR(PatchworkTrims::areaOf(cut.panel), before, 0.1);
}

/// A corner runs into its neighbour once a line has left a ring: what lies behind a third line, which bounds no trim, stays. So does the
/// neighbour, as soon as the line is back, though the ring isn't.
TEST_F(RegionsAfterEdits, PartAgainWhereTheyRanIntoOthers) {
    // The ring touches the line at y = -10 with its top and the border at y = -50 with its foot.
    // So it closes off the corner on its right, where the pick lies at {47, -20}.
    Cut cut({circle(20, -30, 20), curve({{-60, -10, 0}, {60, -10, 0}}), curve({{-23, -60, 0}, {13, 60, 0}})});
    cut.cutAt({{0.97, 0.3}}, TrimSide::Discard);
    Dag_node *const ring = cut.cutters[0], *const line = cut.cutters[1];
    // Sideways the ring goes on touching both, and the corner that is cut out grows to 35 * 40
    // less half the ring, about 772.
    PatchworkTrims::moveTo(ring, -5, 0);
    const double parted = PatchworkTrims::areaOf(cut.panel);
    PatchworkTrims::moveTo(line, 0, 5);
    // With the line at y = -5 the corner is open to the left, as far as the third line. That strip
    // has about 2846, of which the ring keeps 1257, so some 1590 are lost and 8410 are left. Had
    // the part behind the third line gone as well, it would be only about 6757.
    EXPECT_GT(PatchworkTrims::areaOf(cut.panel),
              8400);  // above the line, in the ring, and behind the third line
    PatchworkTrims::moveTo(line, 0, 0);
    EXPECT_NEAR(PatchworkTrims::areaOf(cut.panel), parted, 0.1);
}

/// A panel that lies on the side that was left of what has cut it is whole. Where nothing would be left, its last cut stays. So it makes no
/// difference on which way the cutter has left, and whether others still cut there.
TEST_F(RegionsAfterEdits, GoByTheSideOnWhichTheirCuttersLeave) {
    // kStays is no area but a mark for the one measured before the move. It is negative, so that
    // no real area can equal it.
    constexpr double kWhole = 10000, kHole = 400 * M_PI, kStays = -1;
    const Cutter line = curve({{-20, -60, 80}, {-20, 60, 80}}), next = curve({{20, -60, 80}, {20, 60, 80}});
    const struct {
        const char* name;
        std::vector<Cutter> cutters;
        Place pick;
        TrimSide side;
        // For one side of a strip, x from -20 to 20 is cut out at first. Once the left line has
        // left to the left, the panel lies on its right, so all up to x = 20 goes and 30 * 100 =
        // 3000 is left. Once it has left to the right, the panel lies on its other side, and
        // nothing is cut out.
        double toLeft, toRight;  ///< once the first of them has left there
    } cases[] = {
        {"a line", {line}, {-40, 0}, TrimSide::Discard, kWhole, kStays},
        {"a line beside what was kept", {line}, {-40, 0}, TrimSide::Keep, kStays, kWhole},
        {"a wall", {wall({-20, -60}, {-20, 60})}, {-40, 0}, TrimSide::Discard, kWhole, kStays},
        {"a wall that was cut, too",
         {wall({-20, -60}, {-20, 60}, true)},
         {-40, 0},
         TrimSide::Keep,
         kStays,
         kWhole},
        {"a pipe", {pipe(0, 0, 20, true)}, {0, 0}, TrimSide::Discard, kWhole, kWhole},
        {"a pipe round what was kept", {pipe(0, 0, 20, true)}, {0, 0}, TrimSide::Keep, kStays, kStays},
        {"one side of a strip", {line, next}, {0, 0}, TrimSide::Discard, 3000, kWhole},
        {"a wall that made a corner with a line, past another line that bounded nothing",
         {wall({-20, 60}, {-20, -60}, true), curve({{-60, 0, 80}, {60, 0, 80}}),
          curve({{-35, -60, 80}, {-35, 60, 80}})},
         {20, 20},
         TrimSide::Discard,
         5000,
         kWhole},
        {"one of two rings that overlap",
         {circle(-10, 0, 20), circle(10, 0, 20)},
         {0, 0},
         TrimSide::Discard,
         kWhole,
         kWhole},
        {"a line through a ring",
         {line, circle(-20, 0, 20)},
         {-30, 0},
         TrimSide::Discard,
         kWhole,
         kWhole - kHole},
    };
    for (const auto& [name, cutters, pick, side, toLeft, toRight] : cases) {
        SCOPED_TRACE(name);
        Cut cut(cutters);
        cut.cutAt({{(pick[0] + 50) / 100, (pick[1] + 50) / 100}}, side);
        const double before = PatchworkTrims::areaOf(cut.panel);
        // Goes from side to side directly as well as by way of 0, so that an outcome that hangs on
        // the cutter's last place shows up. At 200 the cutter is clear of the panel, which ends at
        // 50.
        for (const double step : {-200, 200, -200, 0, 200, 0}) {
            PatchworkTrims::moveTo(cut.cutters[0], step, 0);
            // At step 0 the cutter is back, and the first area has to be, too, even after the
            // panel was whole in between.
            const double wanted = step < 0 ? toLeft : step > 0 ? toRight : kStays;
            EXPECT_NEAR(PatchworkTrims::areaOf(cut.panel), wanted == kStays ? before : wanted, 0.1) << step;
        }
    }
}

/// A corner becomes a small part of the panel behind it, once a window has come off the border.
TEST_F(RegionsAfterEdits, StayWhereTheyRunIntoMuchLargerOnes) {
    // The wall follows y = x + 10, and the window has its upper side on the border at y = 50. So
    // the pick keeps the triangle between them, 30 * 30 / 2 = 450.
    Cut cut({wall({-60, -50}, {60, 70}),
             curve({{-20, 10, 0}, {10, 10, 0}, {10, 50, 0}, {-20, 50, 0}, {-20, 10, 0}})});
    cut.keep({{20, 45}});
    PatchworkTrims::moveTo(cut.cutters[0], 0, 6);
    // Takes the top of the window down to y = 45, which opens the corner to all that lies above
    // the wall round the window.
    PatchworkTrims::moveTo(cut.cutters[1], -5, -5);
    PatchworkTrims::moveTo(cut.cutters[0], 0, 7);
    // The wall is at y = x + 17 by now. The triangle above it has 83 * 83 / 2 = 3444.5, and 1055.5
    // of the window's 1200 lie in there, which leaves 2389.
    EXPECT_NEAR(PatchworkTrims::areaOf(cut.panel), 2389, 0.1);  // above the wall, beside the window
}

/// A pin lies along the panel and cuts a strip out of it. One side of that may come next to where the other one was.
TEST_F(RegionsAfterEdits, StayBesideStripsThatMove) {
    // The height sets the width of the strip: a pin of radius 20 at height z cuts sqrt(400 - z *
    // z) to each side, which is 20 at z = 0, 12 at z = 16 and nothing at z = 20.
    const auto pin = [](double x, double z) {
        const double from[] = {x, -80, z}, to[] = {x, 80, z};
        return zq_srf_cyl(from, to, 20);
    };
    const struct {
        const char* name;
        double pick;
        TrimSide side;
        double x, z;  ///< of the pin by then
        // In the second case the strip goes from x = 20 to 44, so its left edge is where the right
        // one was. What was kept has to be found beyond 44, which is 6 * 100 = 600, and not left
        // of 20.
        double left;
    } cases[] = {
        {"narrower", 40, TrimSide::Keep, 30, 16, 800},
        {"one side just where the other one was", 40, TrimSide::Keep, 32, 16, 600},
        {"only touching", 0, TrimSide::Discard, 30, 20, 10000},
        {"only touching from below", 0, TrimSide::Discard, 10, -20, 10000},
    };
    for (const auto& [name, pick, side, x, z, left] : cases) {
        SCOPED_TRACE(name);
        Cut cut(
            {[&](Dag_node* panel) { return meeting(DAG_new_surface_node(pin(0, 0), "pin"), panel, false); }});
        cut.cutAt({{(pick + 50) / 100, 0.5}}, side);
        // Gives the same node another shape, so the installed command keeps its input and sees the
        // pin jump in one step.
        DAG_replace_zq_surface(cut.cutters[0], pin(x, z));
        MSG_send_update();
        EXPECT_NEAR(PatchworkTrims::areaOf(cut.panel), left, 1);
    }
}

/// Two rings have cut out all that lies in them, and a pin takes the place of one. The cells that lay beside the curve that has gone with
/// that are still known.
TEST_F(RegionsAfterEdits, GoOnWhereRingsBecomePins) {
    // On the flat panel a ring leaves two circles, with the radius less the tube and the radius
    // plus the tube: 11 and 21 here. What lies between them is the band that isInRing() tests.
    const auto ring = [](const Place& centre, double radius, double tube) {
        const double middle[] = {centre[0], centre[1], 0}, up[] = {0, 0, 1};
        return zq_srf_tor(middle, up, radius, tube);
    };
    const auto meets = [](auto shape) {
        return [=](Dag_node* panel) { return meeting(DAG_new_surface_node(shape(), "ring"), panel, false); };
    };
    constexpr double kTube = 5, kRadius = 16, kPin = 10;
    const Place first{-10, 0}, second{14, 0};
    const auto isInRing = [](const Place& centre, double x, double y) {
        return std::abs(std::hypot(x - centre[0], y - centre[1]) - kRadius) < kTube;
    };
    Cut cut({meets([=] { return ring(first, kRadius, kTube); }),
             meets([=] { return ring(second, kRadius, kTube); })});
    std::vector<std::pair<double, double>> picks;
    // The two bands cross and cut each other into several cells, so a grid of picks finds these
    // instead of one pick worked out for each.
    for (double x = -49.3; x < 50; x += 1.5)
        for (double y = -49.3; y < 50; y += 1.5)
            if (isInRing(first, x, y) || isInRing(second, x, y))
                picks.emplace_back((x + 50) / 100, (y + 50) / 100);
    cut.cutAt(picks, TrimSide::Discard);
    const double foot[] = {20, 0, -80}, top[] = {20, 0, 80};
    DAG_replace_zq_surface(cut.cutters[1], zq_srf_cyl(foot, top, kPin));
    MSG_send_update();
    // Takes the other ring off the panel, so that only the hole of the pin should be missing:
    // 10000 - 100 * pi, about 9686. A cell that stayed cut out for either ring would make it less.
    PatchworkTrims::moveTo(cut.cutters[0], 0, 200);
    EXPECT_NEAR(PatchworkTrims::areaOf(cut.panel), 10000 - M_PI * kPin * kPin, 1);
}

/// On a twisted panel a ring comes in parts. A pin has ended one of them on both sides, and is elsewhere by now, as the ring is.
TEST_F(RegionsAfterEdits, GoAllRoundRingsThatOthersHaveLeft) {
    const auto cutAlong = [](const Place& ringAt, const Place& pinAt) {
        Dag_node* const panel = sheet({-50, -50, 0}, {100, 0, 0}, {0, 100, 0});
        zq_surface* const twisted = zq_copy(DAG_get_zq_surface(panel));
        // Gives the control points z = x * y / 500, which is 5 or -5 at the corners. This is done
        // on a copy that replaces the surface before a cutter is installed, so the first cuts meet
        // the twisted panel already.
        for (int i = 0; i < twisted->u.cvCount(); ++i)
            for (int j = 0; j < twisted->v.cvCount(); ++j)
                twisted->cv(i, j)[2] = twisted->cv(i, j)[0] * twisted->cv(i, j)[1] / 500;
        DAG_replace_zq_surface(panel, twisted);
        const auto ring = [](Dag_node* ground) {
            const double middle[] = {0, 0, 0}, up[] = {0, 0, 1};
            return meeting(DAG_new_surface_node(zq_srf_tor(middle, up, 16, 5), "ring"), ground, false);
        };
        Cut cut({ring, pipe(0, 0, 8)}, panel);
        PatchworkTrims::moveTo(cut.cutters[0], ringAt[0], ringAt[1]);
        PatchworkTrims::moveTo(cut.cutters[1], pinAt[0], pinAt[1]);
        std::vector<std::pair<double, double>> picks;
        // Both bounds stay half a unit inside the shapes, 4.5 for the tube of 5 and 7.5 for the
        // pin of 8, because this test is flat and leaves out the twist. A pick close to an edge
        // could land in a cell that should stay.
        for (double x = -49.3; x < 50; x += 1.1)
            for (double y = -49.3; y < 50; y += 1.1)
                if (std::abs(std::hypot(x - ringAt[0], y - ringAt[1]) - 16) < 4.5 ||
                    std::hypot(x - pinAt[0], y - pinAt[1]) < 7.5)
                    picks.emplace_back((x + 50) / 100, (y + 50) / 100);
        cut.cutAt(picks, TrimSide::Discard);
        return cut;
    };
    const Place ringAt{-20, 5}, pinAt{40, -40};
    // Here ring and pin stand at their last places before the trim is made, so this area owes
    // nothing to later moves.
    const double meant = PatchworkTrims::areaOf(cutAlong(ringAt, pinAt).panel);
    for (const Place& first : {Place{20, 0}, Place{20, 12}}) {
        SCOPED_TRACE(first[1]);
        const Cut edited = cutAlong({0, 0}, first);
        // The pin goes first, while the ring is still where the pin had cut into it. So the ring
        // has to be whole again before it moves itself.
        PatchworkTrims::moveTo(edited.cutters[1], pinAt[0], pinAt[1]);
        PatchworkTrims::moveTo(edited.cutters[0], ringAt[0], ringAt[1]);
        EXPECT_NEAR(PatchworkTrims::areaOf(edited.panel), meant, 1);
    }
}

/// All that rings and a pin took of a twisted panel was cut out, but for a crumb that nobody saw. The pin goes on cutting where it is moved.
TEST_F(RegionsAfterEdits, AreWhatEachCutterTakesWhereverItGoes) {
    struct Ring {
        double x, y, radius, tube;
    };
    const Ring rings[] = {{7.39, -0.34, 15.52, 3.81}, {18.37, 9.41, 12.17, 4.27}};
    constexpr double kPin = 9.19, kBend = 300;
    const auto cutWithPinAt = [&](const Place& pinAt) {
        Dag_node* const panel = sheet({-50, -50, 0}, {100, 0, 0}, {0, 100, 0});
        zq_surface* const twisted = zq_copy(DAG_get_zq_surface(panel));
        for (int i = 0; i < twisted->u.cvCount(); ++i)
            for (int j = 0; j < twisted->v.cvCount(); ++j)
                twisted->cv(i, j)[2] = twisted->cv(i, j)[0] * twisted->cv(i, j)[1] / kBend;
        DAG_replace_zq_surface(panel, twisted);
        std::vector<Cutter> cutters;
        for (const Ring& ring : rings)
            cutters.push_back([=](Dag_node* ground) {
                const double middle[] = {0, 0, 0}, up[] = {0, 0, 1};
                return meeting(DAG_new_surface_node(zq_srf_tor(middle, up, ring.radius, ring.tube), "ring"),
                               ground, false);
            });
        cutters.push_back(pipe(0, 0, kPin));
        Cut cut(cutters, panel);
        // Rings and pin are made round the origin and take their places only now. This has to come
        // before the picks, which are worked out for the moved shapes.
        for (size_t i = 0; i < std::size(rings); ++i)
            PatchworkTrims::moveTo(cut.cutters[i], rings[i].x, rings[i].y);
        PatchworkTrims::moveTo(cut.cutters.back(), pinAt[0], pinAt[1]);
        std::vector<std::pair<double, double>> picks;
        for (double x = -49.7; x < 50; x += 0.7)
            for (double y = -49.7; y < 50; y += 0.7) {
                constexpr double kWithin = 0.25;
                const auto takes = [=](const Ring& ring) {
                    const double far = std::hypot(x - ring.x, y - ring.y) - ring.radius;
                    // Measures in space from the middle line of the tube, as the twist lifts the
                    // panel out of the ring's plane. Where x * y / kBend is 3, a tube of 4.27
                    // reaches only sqrt(4.27 * 4.27 - 9), about 3.04, to each side.
                    return std::hypot(far, x * y / kBend) < ring.tube - kWithin;
                };
                if (std::ranges::any_of(rings, takes) ||
                    std::hypot(x - pinAt[0], y - pinAt[1]) < kPin - kWithin)
                    picks.emplace_back((x + 50) / 100, (y + 50) / 100);
            }
        cut.cutAt(picks, TrimSide::Discard);
        return cut;
    };
    const Place to{-20.70, 1.08};
    const Cut edited = cutWithPinAt({5.54, 3.64});
    PatchworkTrims::moveTo(edited.cutters.back(), to[0], to[1]);
    // Cells that lie wholly within kWithin of an edge get no pick and stay as crumbs, so the two
    // areas agree less closely than in the tests with a few single picks.
    EXPECT_NEAR(PatchworkTrims::areaOf(edited.panel), PatchworkTrims::areaOf(cutWithPinAt(to).panel), 5);
}
