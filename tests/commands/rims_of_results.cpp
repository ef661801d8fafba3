// Walls round a window of a panel stand on its rim, whatever happens to the window. So do those round the same window of an offset, of a
// bent copy, and of whatever else is trimmed as the panel is.
#include <functional>
#include <ostream>

#include "../meshes/bodies.h"
#include "../nurbs/face_fixtures.h"
#include "commands/construction/arrays.h"
#include "commands/construction/scans.h"
#include "commands/deform/deform.h"
#include "commands/fillets/draft.h"
#include "commands/fillets/flange.h"
#include "commands/history.h"
#include "commands/surfaces/extrude.h"
#include "commands/surfaces/offset.h"
#include "commands/surfaces/project.h"
#include "commands/surfaces/rebuild_surface.h"
#include "commands/surfaces/set_face.h"
#include "commands/surfaces/tube_surface.h"
#include "edited_inputs.h"
#include "geometry/edits/parameter_edits.h"
#include "geometry/meshes/meshes.h"
#include "geometry/trims/stages.h"
#include "geometry/trims/trim_records.h"
#include "geometry/world_copies.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/conics.h"
#include "nurbs/curves/curves.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/rings.h"
#include "scene/places/world_matrices.h"
#include "scene/shapes/polysets.h"
#include "scene/shapes/surface_curves.h"
#include "scene/shapes/trim_edits.h"

using commands_test::findNamed;
using commands_test::put;
using qxLinear::AffineMatrix;
using qxLinear::Point;
using qxLinear::Vector;
using scene_test::edit;
using scene_test::redo;
using scene_test::undo;

namespace {

// One way to make a result from a trimmed panel. Walls on the result are compared in x and y with
// walls on the panel itself, so make has to give something that lies on the panel or straight over
// or under it; height is not compared.
struct TrimmedLikeIt {
    const char* name;
    std::function<Dag_node*(Dag_node*)> make;
};
// GoogleTest finds this by argument lookup and prints a failing parameter by its name instead of
// as raw bytes.
void PrintTo(const TrimmedLikeIt& kind, std::ostream* out) {
    *out << kind.name;
}

// Hands the data to a new command, then installs and executes it at once. The reference is taken
// before the move, because made is empty afterwards; it points into what the command now holds. A
// failure is noted but does not stop the test, so callers go on to read the results.
template <class Kind>
Kind& run(std::unique_ptr<Kind> made) {
    Kind& kind = *made;
    MO_Command* const command = MO_cmd_add(Kind::kNumber, std::move(made));
    EXPECT_TRUE(MO_cmd_install(command));
    EXPECT_EQ(MO_cmd_execute(command), 0);
    return kind;
}

Dag_node* sheet(double x, double y, double width, double height, const char* name) {
    // The corner at x, y and its neighbours along x and along y. They fix the rectangle, so the
    // fourth corner is not given.
    const double corners[][3] = {{x, y, 0}, {x + width, y, 0}, {x, y + height, 0}};
    return put(DAG_new_surface_node(zq_srf_pln(corners[0], corners[1], corners[2]), name));
}
// Drawn at height 50 while the panels lie at 0, so Project has to bring it down onto them. SetFace
// and Extrude further down use the circle at the height where it is drawn.
Dag_node* ring(double x, double y, double radius, const char* name) {
    const double centre[] = {x, y, 50}, up[] = {0, 0, 1};
    return put(DAG_new_spline_node(zq_bs_cir_CrN(centre, radius, up), name));
}

Dag_node* offsetOf(Dag_node* panel) {
    auto made = std::make_unique<Offset>();
    made->surfaces.emplace_back(panel);
    return run(std::move(made)).results()[0];
}
Dag_node* copyOf(Dag_node* panel) {
    auto made = std::make_unique<GridArray>();
    // Two in a row without spacing put the copy right onto its source, so its walls can be
    // expected at the same x and y.
    made->sources = {panel}, made->count[0] = 2, made->spacing[0] = 0;
    return run(std::move(made)).copies[0];
}
/// In a copy of the offset's group.
Dag_node* copiedInGroup(Dag_node* panel) {
    // The offset surface hangs below a parent node. That parent is copied as a whole, and the
    // surface to stand walls on is then the first child of the copy.
    return DAG_get_first_child(copyOf(DAG_get_parent(offsetOf(panel))));
}
/// By next to nothing.
Dag_node* twisted(Dag_node* panel) {
    auto made = std::make_unique<Deform>();
    made->rig = DeformRig::Twist, made->targets = {DagNodeInstance(panel)};
    // The axis runs along y = 60, the middle of a panel that is 120 wide in y, over its full
    // length of 200.
    made->axis = {MoContact(DagNodeInstance(commands_test::line({0, 60, 0}, {200, 60, 0})))};
    // The law goes from 0 at the start to 1e-6 at the end. That moves points far less than the 0.2
    // that expectNear allows, so the flat panel's figures still hold for the bent surface.
    made->twist = {{0, 0}, {1, 1e-6}};
    return run(std::move(made)).results()[0];
}
Dag_node* rebuilt(Dag_node* panel) {
    auto made = std::make_unique<RebuildSurface>();
    made->surface = panel, made->degreeU = made->degreeV = 3;
    return run(std::move(made)).result;
}
Dag_node* refitted(Dag_node* panel) {
    auto made = std::make_unique<RefitSurfaces>();
    // The mesh reaches from -50 to 250 in x and from -60 to 180 in y, so it covers the 200 by 120
    // panel with room to spare on each side.
    const auto place = [](double u, double v) { return Point(300 * u - 50, 240 * v - 60, 0); };
    made->mesh = put(DAG_new_mesh(MO_meshCreate(sheetMesh(60, 40, place))));
    made->surfaces.emplace_back(panel);
    return run(std::move(made)).result(0);
}

// Sets the whole transform instead of adding to it: x and y count from where the node was drawn.
// After place(window, 10, 10), place(window, 10.5, 10) moves it by just 0.5. The message tells
// what depends on the node; the callers send the update.
void place(Dag_node* node, double x, double y) {
    AffineMatrix step;
    step.translate(x, y, 0);
    MO_set_transform_from_affine(step, node);
    MSG_send_dag_modified(node);
}
// Finds an edge by its middle. It takes four points of each edge in the first trim region and
// keeps the edge whose average lies within 1 of the wanted place in x and y. Height is ignored,
// and where several edges fit, the last one visited wins. If none fits, the test notes a failure
// and the contact returned is invalid.
MoContact rimAt(Dag_node* surface, const Point& middle) {
    MoContact rim;
    zq_for_ring_edges(DAG_get_first_trim_region(surface), [&](zq_tedge* edge) {
        const MoContact its(DagNodeInstance(surface), edge);
        const zq_spline& line = *its.xyzCurve(true);
        Point sum;
        // Points at 0, 1/4, 1/2 and 3/4 of the range. The end is left out because on a closed edge
        // it is the start again and would count twice. On a circle round 60, 40 opposite points
        // cancel out and leave 60, 40, while a straight side of the panel gives a place on that
        // side.
        for (int i = 0; i < 4; ++i)
            sum += Vector(nurbs::pointAt(line, std::lerp(line.start(), line.end(), i / 4.))) / 4;
        if (std::hypot(sum.x() - middle.x(), sum.y() - middle.y()) < 1) rim = its;
    });
    EXPECT_TRUE(rim.isValid());
    return rim;
}
// Walls of height 5 on the rim. The tests expect them upright: round a window of radius 15 at 60,
// 40 their box is 45 to 75 by 25 to 55.
MO_Command* wallsOn(const MoContact& rim) {
    auto made = std::make_unique<Draft>();
    made->curves.emplace_back(rim), made->height.add(0, 5);
    return run(std::move(made)).command();
}
using Box = std::array<double, 4>;  ///< least and greatest x, then y
/// Of all surfaces that the command has made.
Box boxOf(const MO_Command& command) {
    // Starts inside out, so the first point sets all four limits. A command that made no surface
    // leaves infinite limits, which match no finite box.
    Box box{HUGE_VAL, -HUGE_VAL, HUGE_VAL, -HUGE_VAL};
    for (const MO_CmdReference* made = command.targets; made; made = made->next) {
        if (made->curve || !DAG_get_zq_surface(made->node)) continue;
        // Taken in world space, so that transforms of the node and of its parents count.
        const auto its = MO_copy_world_surface(made->node);
        constexpr int kSteps = 60;
        // One counter walks a grid: i % 60 picks the place in u, i / 60 in whole numbers the row
        // in v. For i = 75 that is 15/59 in u and 1/60 in v. Dividing by 59 in u lets a full row
        // reach both ends.
        for (int i = 0; i <= kSteps * kSteps; ++i) {
            const Point at = nurbs::pointAt(
                *its, std::lerp(its->u.start(), its->u.end(), double(i % kSteps) / (kSteps - 1)),
                std::lerp(its->v.start(), its->v.end(), double(i / kSteps) / kSteps));
            box = {std::min(box[0], at.x()), std::max(box[1], at.x()), std::min(box[2], at.y()),
                   std::max(box[3], at.y())};
        }
    }
    return box;
}

/// What a command of this kind makes, once the scene was stored and read, and its window moved first thing.
Box movedWhenRead(int kind) {
    // The test's own universe is remembered here and made current again at the end, since the
    // search by name and the edit below work on the scene that was read.
    VO_Universe *const own = VO_getUniverse(), *read = nullptr;
    commands_test::readBack(read);
    // Counted from where the window was drawn, whatever steps came before: a ring drawn at 60, 40
    // with radius 15 ends up at 85, 35, so its box is 70 to 100 by 20 to 50.
    edit([] { place(findNamed("window"), 25, -5), MSG_send_update(); });
    const MO_Command* const its = MO_cmd_find_by_type(kind);
    EXPECT_TRUE(its);
    const Box box = its ? boxOf(*its) : Box();
    // The edit above has left an undo step about nodes of the read scene, so the steps are cleared
    // before that scene is freed.
    qxUndo::getInstalledManager()->clear();
    VO_freeUniverse(&read, false);
    VO_setUniverse(own);
    return box;
}
/// Older files have no curves along the rims of results. Nobody hears that they go, and would run.
void leaveAsInOlderFiles() {
    DAG_for_each_behind(VO_getWorld(), [](Dag_node* node) {
        Spline_surface* const record = DAG_get_spline_surface(node);
        // Internal curves that a command reads are kept; the unread ones are unlinked from the
        // surface's list before they are freed.
        for (MO_Curve_on_Surface* its : VO_ll_items(DAG_get_curves_on_surface(node)))
            if (MO_cos_is_internal(its) && MO_cmd_users(its, NodeUse::Read).empty())
                VO_ll_remove(record->curvesOnSurface, its), MO_cos_free(&its);
    });
}
// The tolerance of 0.2 covers the coarse sampling in boxOf: with about 60 points round a circle of
// radius 15, the outermost can be missed by some 0.02.
void expectNear(const Box& found, const Box& wanted, const char* when, size_t step) {
    for (int i = 0; i < 4; ++i) EXPECT_NEAR(found[i], wanted[i], 0.2) << when << ", step " << step;
}

// Plays one fixed story of edits and notes the walls' box after each. The same story is told with
// walls on the panel itself and with walls on a result, and the two lists are compared entry by
// entry, so both have to go through the same steps in the same order.
class RimsOfResults : public scene_test::Scene, public testing::WithParamInterface<TrimmedLikeIt> {
 protected:
    /// Least and greatest x and y of all walls after each step.
    using Story = std::vector<Box>;

    /// Two windows are cut out of a panel, and walls stand round the first one of what is made from it.
    Story wallsThrough(const std::function<Dag_node*(Dag_node*)>& make, double firstStep) {
        Dag_node* panel = sheet(0, 0, 200, 120, "panel");
        Dag_node *window = ring(60, 40, 15, "window"), *other = ring(140, 80, 10, "other");
        Project& project = cutOut(panel, {{window, {60, 40, 0}}, {other, {140, 80, 0}}});
        Dag_node* const result = make(panel);
        MSG_send_update();
        MO_Command* draft = wallsOn(rimAt(result, {60, 40, 0}));

        Story story{boxOf(*draft)};
        // Makes one change and its update as a single undo step, then goes back and forward again.
        // After undo the box has to match the last entry of the story, so the new one is added at
        // the very end. No update is sent here between undo and its check.
        const auto step = [&](const std::function<void()>& change) {
            edit([&] { change(), MSG_send_update(); });
            const auto now = boxOf(*draft);
            undo();
            expectNear(boxOf(*draft), story.back(), "undone", story.size());
            redo();
            MSG_send_update();
            expectNear(boxOf(*draft), now, "done again", story.size());
            story.push_back(now);
        };
        const auto move = [&](Dag_node* node, double x, double y) { return [=] { place(node, x, y); }; };
        step(move(window, firstStep, 10));
        // Just half a unit on from a first step of 10, or right across from the border after a
        // first step of -60.
        step(move(window, 10.5, 10));
        step(move(window, -60, 0));  // over the border
        // The window's middle is now at 5, 5, so with radius 15 it hangs over two borders at a
        // corner.
        step(move(window, -55, -35));
        // The middle is at -40, 40, so the ring ends at x = -25 and no longer touches the panel.
        // The next step brings it back to where it was drawn.
        step(move(window, -100, 0));  // beside the panel
        step(move(window, 0, 0));
        // The windows change places within one step: window goes to 140, 80 and other to 60, 40.
        // Their radii of 15 and 10 tell in the box which of them the walls stand round.
        step([&] { place(window, 80, 40), place(other, -80, -40); });
        step(move(window, 70, 10));
        step([&] { take(project, window, false); });
        // The window comes back at the end of the project's list, behind the other one, so its
        // place in the list differs from here on.
        step([&] { take(project, window, true); });
        // Swapping u and v leaves the panel where it is but changes the coordinates in which its
        // trims are given. The move that follows has to work with the swapped ones.
        step([&] { mo_srf_node_reverse_dir(panel, UvChange::Swap); });
        step(move(window, 20, 5));
        // Now the result is turned rather than its source. When the story is told on the panel,
        // both are the same node.
        step([&] { mo_srf_node_reverse_dir(result, UvChange::ReverseU); });
        step(move(window, 10, 0));
        step([&] {
            // Larger by 20 on each side, from -20 to 220 by -20 to 140, so the same place in space
            // has other shares of the sheet.
            Dag_node* const better = sheet(-20, -20, 240, 160, "better");
            // The readers go over to the new sheet and are updated before the old panel is
            // deleted, so that none of them still depends on it.
            for (MO_Command* reader : MO_cmd_users(panel, NodeUse::Read))
                MO_cmd_replace(reader, panel, better);
            MSG_send_update();
            DAG_delete_node(panel);
        });
        step(move(window, 15, 5));

        // The last entry comes from a stored and read copy of the scene, with the window moved to
        // 25, -5 there.
        story.push_back(movedWhenRead(Draft::kNumber));
        // A test tells the story four times, so the scene is built afresh for the next one. Nodes
        // and commands from this story must not be used after this; the boxes returned are plain
        // numbers.
        TearDown(), SetUp();
        return story;
    }

    struct Window {
        Dag_node* curve;
        Point middle;
    };
    // Projects the curves along the panel and throws away the pieces round the given middles,
    // which leaves one hole for each window. A middle therefore has to lie inside its ring. The
    // project returned belongs to its command, and take edits it later.
    static Project& cutOut(Dag_node* panel, const std::vector<Window>& windows) {
        auto thrown = std::make_unique<Project>();
        thrown->surface = panel;
        std::vector<std::pair<double, double>> picks;
        for (const Window& its : windows) {
            thrown->curves.emplace_back(MoContact(DagNodeInstance(its.curve)));
            // Picks are given in the surface's own u and v, so the middle is turned into them by
            // way of the closest point.
            picks.push_back(placeOn(panel, its.middle));
        }
        Project& project = run(std::move(thrown));
        EXPECT_TRUE(mo_trim_node_with_picks(panel, TrimSide::Discard, picks));
        MSG_send_update();
        return project;
    }

 private:
    // Puts the window into the project's curves or takes it out. The value returned to MO_cmd_edit
    // says whether the list has changed: it is false if the window to be taken out was not there.
    static void take(Project& project, Dag_node* window, bool isIn) {
        MO_cmd_edit(project.command(), [&](BaseCommand&) {
            const auto isIts = [=](const auto& its) { return its->node() == window; };
            if (isIn) project.curves.emplace_back(MoContact(DagNodeInstance(window)));
            return isIn || std::erase_if(project.curves, isIts) > 0;
        });
    }
    static std::pair<double, double> placeOn(const Dag_node* surface, const Point& place) {
        double uv[2] = {};
        zq_cls_pt_srf(DAG_get_zq_surface(surface), place.data(), uv);
        return {uv[0], uv[1]};
    }
};

}  // namespace

TEST_P(RimsOfResults, CarryTheirWallsAlong) {
    // What was picked is still an edge until the first step, which may lead over the border.
    for (const double firstStep : {10, -60}) {
        // The story on the panel itself serves as the measure. Its start, first step and end are
        // checked against known figures, the steps between just against the result's story.
        const Story onPanel = wallsThrough([](Dag_node* panel) { return panel; }, firstStep);
        expectNear(onPanel[0], {45, 75, 25, 55}, "on the panel", 0);
        // A step of 10 gives 55 to 85 in x. A step of -60 would give -15 to 15, but the panel ends
        // at 0, so the walls reach from 0 to 15; hence the max.
        expectNear(onPanel[1], {std::max(45 + firstStep, 0.), 75 + firstStep, 35, 65}, "on the panel", 1);
        expectNear(onPanel.back(), {70, 100, 20, 50}, "on the panel", onPanel.size() - 1);
        const Story onResult = wallsThrough(GetParam().make, firstStep);
        ASSERT_EQ(onResult.size(), onPanel.size());
        for (size_t i = 0; i < onPanel.size(); ++i) expectNear(onResult[i], onPanel[i], "on the result", i);
    }
}

// One window and no steps before storing: the curves along the rims are stripped, the scene is
// stored and read, and the first move after that has to bring the walls along.
TEST_P(RimsOfResults, CarryWallsOfOlderFilesAlong) {
    Dag_node *const panel = sheet(0, 0, 200, 120, "panel"), *const window = ring(60, 40, 15, "window");
    cutOut(panel, {{window, {60, 40, 0}}});
    Dag_node* const result = GetParam().make(panel);
    MSG_send_update();
    wallsOn(rimAt(result, {60, 40, 0}));
    MSG_send_update();
    leaveAsInOlderFiles();
    expectNear(movedWhenRead(Draft::kNumber), {70, 100, 20, 50}, "moved", 1);
}

// The last three put one result on top of another, so a move of the window has to pass through two
// commands before it reaches the walls. The names become parts of test names, so they hold just
// letters.
INSTANTIATE_TEST_SUITE_P(
    Results, RimsOfResults,
    testing::Values(TrimmedLikeIt{"Offset", offsetOf}, TrimmedLikeIt{"Copy", copyOf},
                    TrimmedLikeIt{"CopiedInGroup", copiedInGroup}, TrimmedLikeIt{"Twisted", twisted},
                    TrimmedLikeIt{"Rebuilt", rebuilt}, TrimmedLikeIt{"Refitted", refitted},
                    TrimmedLikeIt{"OffsetOfOffset",
                                  [](Dag_node* panel) { return offsetOf(offsetOf(panel)); }},
                    TrimmedLikeIt{"CopyOfOffset", [](Dag_node* panel) { return copyOf(offsetOf(panel)); }},
                    TrimmedLikeIt{"TwistedOffset", [](Dag_node* panel) { return twisted(offsetOf(panel)); }}),
    [](const auto& info) { return info.param.name; });

// ---- Panels that programs trim anew, along no curves

namespace {

// Here no command and no curve stands behind the holes. With each trim the panel gets an entirely
// new face, so old and new edges can be matched by nothing but the face itself.
struct TrimmedByProgram : scene_test::Scene {
    using Hole = std::array<double, 3>;  ///< its middle and radius, in shares of the panel
    static void trim(Dag_node* panel, const std::vector<Hole>& holes) {
        // The outline comes first, as the unit square in u and v, and the circles for the holes
        // follow it.
        std::vector<zq_curve*> loops{face_tests::makeLoop({{0, 0}, {1, 0}, {1, 1}, {0, 1}})};
        for (const auto& [u, v, radius] : holes) loops.push_back(face_tests::makeCircle(u, v, radius));
        auto trims = std::make_unique<Trim_info>();
        // The face is released into the trim record, and the record is then moved to the panel, so
        // neither is freed here.
        MO_face_ring_set_first(trims.get(), face_tests::makeFace(DAG_get_zq_surface(panel), loops).release());
        DAG_replace_trims(panel, std::move(trims));
        MSG_send_update();
    }
    // The panel is 200 by 120, so a circle in u and v becomes an ellipse on it. A hole of 0.3,
    // 0.5, 0.1 covers 40 to 80 in x and 48 to 72 in y, with its middle at 60, 60, where the tests
    // look for its rim.
    static Box around(const Hole& hole) {
        const auto& [u, v, radius] = hole;
        return {200 * (u - radius), 200 * (u + radius), 120 * (v - radius), 120 * (v + radius)};
    }
};

}  // namespace

TEST_F(TrimmedByProgram, WallsGoAlongOrStay) {
    const Hole first{0.3, 0.5, 0.1}, other{0.7, 0.5, 0.1};
    struct Case {
        const char* what;
        std::vector<Hole> holes;
        Hole walls;
    };
    // In "moved" the shifted hole is also listed second instead of first, so its number does not
    // lead to it. In "far away" the new hole spans 84 to 108 in y, clear of the old 48 to 72, and
    // the walls are expected to stay, as they are when the hole is closed.
    for (const Case& its :
         {Case{"as before", {first, other}, first},
          Case{"moved", {other, {0.33, 0.45, 0.1}}, {0.33, 0.45, 0.1}},
          Case{"larger", {{0.3, 0.5, 0.15}, other}, {0.3, 0.5, 0.15}},
          Case{"far away", {{0.3, 0.8, 0.1}, other}, first}, Case{"closed", {other}, first}}) {
        Dag_node* const panel = sheet(0, 0, 200, 120, "panel");
        trim(panel, {first, other});
        const MO_Command& walls = *wallsOn(rimAt(panel, {60, 60, 0}));
        edit([&] { trim(panel, its.holes); });
        // Asserted before anything else is read, because boxOf walks through the targets of the
        // command.
        ASSERT_FALSE(walls.isDeleted) << its.what;
        EXPECT_EQ(walls.status, 0) << its.what;
        expectNear(boxOf(walls), around(its.walls), its.what, 1);
        undo();
        MSG_send_update();
        expectNear(boxOf(walls), around(first), its.what, 0);
    }
}

/// The panel gets a curve where its hole was.
TEST_F(TrimmedByProgram, WallsStayWhereTheHoleIsTakenBack) {
    const Hole hole{0.3, 0.5, 0.1};
    Dag_node* const panel = sheet(0, 0, 200, 120, "panel");
    trim(panel, {hole});
    const MO_Command& walls = *wallsOn(rimAt(panel, {60, 60, 0}));
    // Taking the trims off leaves no rim at all, yet the walls should neither vanish nor fail nor
    // move, also after undo and redo.
    edit([&] { EXPECT_TRUE(mo_untrim_node(panel)), MSG_send_update(); });
    ASSERT_FALSE(walls.isDeleted);
    EXPECT_EQ(walls.status, 0);
    expectNear(boxOf(walls), around(hole), "whole", 1);
    undo(), MSG_send_update();
    expectNear(boxOf(walls), around(hole), "undone", 0);
    redo(), MSG_send_update();
    expectNear(boxOf(walls), around(hole), "done again", 1);
}

// ---- Flat faces, whose edges are drawn by what they are made from

namespace {

// One way to build on a rim. The shapes differ in width, so tests compare a collar with its own
// first box and need no figures for each kind.
struct Collar {
    const char* name;
    std::function<MO_Command*(const MoContact&)> make;
};
void PrintTo(const Collar& kind, std::ostream* out) {
    *out << kind.name;
}

MO_Command* tubeAlong(const MoContact& rim) {
    auto made = std::make_unique<TubeSurface>();
    made->rail.emplace_back(rim), made->radius.add(0, 2);
    return run(std::move(made)).command();
}
MO_Command* rolledOn(const MoContact& rim) {
    auto made = std::make_unique<TubeFlange>();
    made->edges.emplace_back(rim);
    made->radius.add(0, 2), made->angle.add(0, 90), made->length.add(0, 5);
    return run(std::move(made)).command();
}
// Stands on the surface beside the edge, with radius 2 and length 5, unlike the tube, which is
// laid along the edge itself.
MO_Command* filletedOn(const MoContact& rim) {
    auto made = std::make_unique<FilletFlange>();
    made->edges.emplace_back(rim), made->standsOnSurface = true;
    made->settings.radius = 2, made->length.add(0, 5);
    return run(std::move(made)).command();
}

// Reverses a copy and gives that to the node. The curve keeps its place and shape and just runs
// the other way, so collars are expected to stay where they are.
void turnRound(Dag_node* curve) {
    zq_spline* const turned = zq_copy(DAG_get_zq_spline(curve));
    zq_bs_rev_dir(turned);
    DAG_replace_zq_spline(curve, turned);
}

// Keeps three lists that go by the same index: the collars, their boxes when they were made, and
// how far each has been moved since. Call standOn for the collars before the first step, since
// step compares with those first boxes.
class RimsOfFlatFaces : public scene_test::Scene, public testing::WithParamInterface<Collar> {
 protected:
    void TearDown() override {
        // Dropped before the scene goes, as these pointers do not own the commands.
        m_collars.clear();
        Scene::TearDown();
    }
    void standOn(Dag_node* face, const Point& middle) {
        m_collars.push_back(GetParam().make(rimAt(face, middle)));
        m_first.push_back(boxOf(*m_collars.back()));
    }
    /// Each collar lies where it did at first, moved by so much, also when that was undone and done again.
    void step(const char* what, const std::function<void()>& change, const std::vector<Vector>& ways) {
        edit([&] { change(), MSG_send_update(); });
        expectAt(ways, what);
        undo();
        expectAt(m_ways, std::string(what) + ", undone");
        redo();
        MSG_send_update();
        expectAt(m_ways = ways, std::string(what) + ", done again");
    }

 private:
    void expectAt(const std::vector<Vector>& ways, const std::string& when) {
        for (size_t i = 0; i < m_collars.size(); ++i) {
            ASSERT_FALSE(m_collars[i]->isDeleted) << when << ", collar " << i;
            const Box now = boxOf(*m_collars[i]);
            // A collar without an entry is expected where it was at first, so {aside} moves the
            // first one and leaves the second.
            const Vector way = i < ways.size() ? ways[i] : Vector();
            for (int k = 0; k < 4; ++k)
                EXPECT_NEAR(now[k], m_first[i][k] + way[k / 2], 0.05) << when << ", collar " << i;
        }
    }
    std::vector<MO_Command*> m_collars;
    std::vector<Box> m_first;
    std::vector<Vector> m_ways;
};

}  // namespace

// The plate is 100 by 60 with two holes of the same size, so a mix-up shows in where a collar lies
// and not in its width.
TEST_P(RimsOfFlatFaces, CarryCollarsAlongWithTheirHoles) {
    using commands_test::line;
    Dag_node* const sides[] = {line({0, 0, 50}, {100, 0, 50}), line({100, 0, 50}, {100, 60, 50}),
                               line({100, 60, 50}, {0, 60, 50}), line({0, 60, 50}, {0, 0, 50})};
    Dag_node *const first = ring(30, 30, 8, "first"), *const second = ring(70, 30, 8, "second");
    auto made = std::make_unique<SetFace>();
    for (Dag_node* its : sides) made->curves.emplace_back(MoContact(DagNodeInstance(its)));
    for (Dag_node* its : {first, second}) made->curves.emplace_back(MoContact(DagNodeInstance(its)));
    SetFace& plate = run(std::move(made));
    MSG_send_update();
    standOn(plate.surface, {30, 30, 50}), standOn(plate.surface, {70, 30, 50});

    const auto edited = [&](const std::function<void()>& change) {
        // The change is captured by value, because the reference passed to edited may be gone by
        // the time step calls this. Returning true reports the list as changed.
        return [&, change] { MO_cmd_edit(plate.command(), [&](BaseCommand&) { return change(), true; }); };
    };
    const Vector aside(3, 5, 0), back(-3, 5, 0);
    step("first hole moved", [&] { place(first, 3, 5); }, {aside});
    step("second hole moved", [&] { place(second, -3, 5); }, {aside, back});
    step("listed the other way round", edited([&] { std::ranges::reverse(plate.curves); }), {aside, back});
    step("hole turned round", [&] { turnRound(first); }, {aside, back});
    // The holes are 40 apart, so afterwards the plate looks just as it did at first. Only the
    // curve behind a hole can tell which collar belongs there.
    step("holes in each other's place", [&] { place(first, 40, 0), place(second, -40, 0); },
         {Vector(40, 0, 0), Vector(-40, 0, 0)});
    step("outline moved",
         [&] {
             for (Dag_node* its : sides) place(its, -10, 5);
         },
         {Vector(40, 0, 0), Vector(-40, 0, 0)});
    const auto isFirst = [=](const auto& its) { return its->node() == first; };
    // Done outside of step, so nothing is checked right here. The undo in the next step comes back
    // to this state and expects the collars at 40 and -40, so the first one has to stay in place
    // while its hole is missing.
    edit([&] { edited([&] { std::erase_if(plate.curves, isFirst); })(), MSG_send_update(); });
    step("first hole taken out and put back",
         edited([&] { plate.curves.emplace_back(MoContact(DagNodeInstance(first))); }),
         {Vector(40, 0, 0), Vector(-40, 0, 0)});
    // No ways at all: both collars should be back in their first boxes.
    step("moved afterwards", [&] { place(first, 0, 0), place(second, 0, 0); }, {});
}

/// Its pieces run on into each other, so all of it is one edge.
TEST_P(RimsOfFlatFaces, CarryCollarsAlongWithSlotsInPieces) {
    using commands_test::line;
    const auto bow = [](double x, double from) {
        const double centre[] = {x, 30, 50}, up[] = {0, 0, 1}, start[] = {x, from, 50};
        return put(DAG_new_spline_node(zq_bs_carc_ang(centre, up, 8, start, 0, M_PI), "bow"));
    };
    // Border and slot share the middle 40, 30. As rimAt keeps the last edge that fits, the collar
    // stands on the slot if its edge is visited after the border's.
    Dag_node* const border = ring(40, 30, 50, "border");
    // Head to tail: a half circle from 50, 22 to 50, 38, a line to 30, 38, a half circle to 30, 22
    // and a line back. The slot covers 22 to 58 by 22 to 38.
    Dag_node* const slot[] = {bow(50, 22), line({50, 38, 50}, {30, 38, 50}), bow(30, 38),
                              line({30, 22, 50}, {50, 22, 50})};
    auto made = std::make_unique<SetFace>();
    made->curves.emplace_back(MoContact(DagNodeInstance(border)));
    for (Dag_node* its : slot) made->curves.emplace_back(MoContact(DagNodeInstance(its)));
    SetFace& plate = run(std::move(made));
    MSG_send_update();
    standOn(plate.surface, {40, 30, 50});
    const auto moveAll = [&](double x, double y) {
        return [&, x, y] {
            for (Dag_node* its : slot) place(its, x, y);
        };
    };
    step("moved", moveAll(5, 3), {Vector(5, 3, 0)});
    // One piece now runs against the other three, so their ends no longer follow head to tail, but
    // the outline is the same.
    step("a piece turned round", [&] { turnRound(slot[0]); }, {Vector(5, 3, 0)});
    step("moved again", moveAll(-5, 3), {Vector(-5, 3, 0)});
}

TEST_P(RimsOfFlatFaces, CarryCollarsOfOlderFilesAlong) {
    auto made = std::make_unique<SetFace>();
    // The name matters: movedWhenRead looks for "window" in the scene that was read.
    for (Dag_node* its : {ring(40, 30, 50, "border"), ring(30, 30, 8, "window")})
        made->curves.emplace_back(MoContact(DagNodeInstance(its)));
    SetFace& plate = run(std::move(made));
    MSG_send_update();
    const MO_Command& collar = *GetParam().make(rimAt(plate.surface, {30, 30, 50}));
    const Box first = boxOf(collar);
    leaveAsInOlderFiles();
    // The ring was drawn at 30, 30 and is put at 25, -5 from there, so both limits in x grow by 25
    // and both in y shrink by 5.
    expectNear(movedWhenRead(collar.row.number), {first[0] + 25, first[1] + 25, first[2] - 5, first[3] - 5},
               "moved", 1);
}

TEST_P(RimsOfFlatFaces, CarryCollarsAlongWithCaps) {
    Dag_node* const shape = ring(30, 30, 20, "shape");
    auto made = std::make_unique<Extrude>();
    made->shape = MoContact(DagNodeInstance(shape)), made->caps = 2;
    // The path stays where it is while the shape moves, and both caps are expected to go with the
    // shape by the same way.
    made->path = MoContact(DagNodeInstance(commands_test::line({30, 30, 50}, {30, 30, 90})));
    Extrude& pin = run(std::move(made));
    MSG_send_update();
    ASSERT_TRUE(pin.frontCap.value && pin.backCap.value);
    // rimAt ignores height, so the caps are told apart by their nodes, not by 50 and 90.
    standOn(pin.frontCap, {30, 30, 50}), standOn(pin.backCap, {30, 30, 90});
    step("shape moved", [&] { place(shape, 3, 5); }, {Vector(3, 5, 0), Vector(3, 5, 0)});
    step("turned round", [&] { turnRound(shape); }, {Vector(3, 5, 0), Vector(3, 5, 0)});
    step("moved again", [&] { place(shape, 40, 5); }, {Vector(40, 5, 0), Vector(40, 5, 0)});
}

INSTANTIATE_TEST_SUITE_P(Collars, RimsOfFlatFaces,
                         testing::Values(Collar{"Draft", wallsOn}, Collar{"TubeSurface", tubeAlong},
                                         Collar{"TubeFlange", rolledOn}, Collar{"FilletFlange", filletedOn}),
                         [](const auto& info) { return info.param.name; });
