/*
 * Tests the display lines and meshes kept for a surface node: when they are reused, when they are
 * made anew and how many lines come out. Each test puts a curved sheet into the scene, reads its
 * lines through the record of the node's surface, changes something on the node and reads again.
 * The results are compared by pointer or by their points, so a kept result differs from an equal
 * one made twice. Display settings and environment variables are shared by the process, so a test
 * puts them back or works in a child process.
 */
#include "geometry/meshes/shown.h"

#include <cstdlib>

#include "../nurbs/face_fixtures.h"
#include "../scene/scene.h"
#include "base/progress.h"
#include "meshes/compact_mesh.h"
#include "scene/edits.h"
#include "scene/flags.h"
#include "scene/places/placement.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "universe/universe.h"

namespace {

class Shown : public scene_test::Scene {
 protected:
    /// Parameters run from 0 to 2 over ten units.
    Dag_node* newBowl() {
        const auto bowl = [](double x, double y) { return x * y / 10; };
        // The sheet is released to the new node, and recordOf then finds the surface through that
        // node. It is looked up again at each use because a test may give the node another
        // surface.
        Dag_node* node = DAG_new_surface_node(makeSheet(5, 10, bowl).release());
        DAG_insert_below(VO_getWorld(), node);
        return node;
    }
    static Spline_surface* recordOf(Dag_node* node) { return DAG_get_spline_surface(node); }
    static size_t linesOn(Dag_node* node) { return MO_shown_lines(recordOf(node))->size(); }
};

}  // namespace

TEST_F(Shown, StaysUntilTheShapeChanges) {
    Dag_node* node = newBowl();
    // Both results are held across the change below, which lets the test compare old with new and
    // see that the old ones outlive it.
    const auto lines = MO_shown_lines(recordOf(node));
    const auto mesh = MO_shown_mesh(recordOf(node));
    ASSERT_TRUE(lines && mesh);
    EXPECT_EQ(lines->size(), 6U);  // four sides, and a knot each way
    // Making lines that are already there must leave them alone: the next two checks want the very
    // same objects, not equal ones.
    MO_make_shown_lines({&node, 1});
    EXPECT_EQ(MO_shown_lines(recordOf(node)), lines);
    EXPECT_EQ(MO_shown_mesh(recordOf(node)), mesh);

    DAG_replace_zq_surface(node, makePlane().release());
    EXPECT_NE(MO_shown_lines(recordOf(node))->points, lines->points);
    EXPECT_NE(MO_shown_mesh(recordOf(node))->vertices, mesh->vertices);
    EXPECT_EQ(lines->size(), 6U);  // who asked before keeps them
}

TEST_F(Shown, LinesAreAsDenseAsTheNodeAsks) {
    Dag_node* node = newBowl();
    // Two spans each way give 2 * (precision - 1) + 1 lines per direction. Precision 3 makes 5
    // each way, so 10, and precision 5 makes 9 each way, so 18.
    const struct {
        int precision;
        size_t lines;
    } cases[] = {{2, 6}, {3, 10}, {5, 18}};
    for (const auto& c : cases) {
        DAG_set_patch_precision(node, c.precision);
        EXPECT_EQ(linesOn(node), c.lines) << c.precision;
    }
    DAG_set_disp_draw_iso_u(node, false);
    // At precision 5 the 9 lines of one direction stay, and of the other just its 2 border lines:
    // 11.
    EXPECT_EQ(linesOn(node), 11U);
}

TEST_F(Shown, GrownNodesGetFinerLines) {
    Dag_node* node = newBowl();
    // The heights of newBowl are linear in x and in y, so a finer division would hardly show
    // there. These bend both ways.
    DAG_replace_zq_surface(
        node, makeSheet(5, 10, [](double x, double y) { return x * x / 5 + y * y / 5; }).release());
    const size_t before = MO_shown_lines(recordOf(node))->points.size();
    MO_set_node_scale(node, {100, 100, 100});
    // If the allowed chord error stays the same, points grow with about the square root of the
    // size, so tenfold for a scale of 100. Asking for 3 times leaves ample room.
    EXPECT_GT(MO_shown_lines(recordOf(node))->points.size(), 3 * before);
    MO_set_node_scale(node, {1, 1, 1});
    EXPECT_EQ(MO_shown_lines(recordOf(node))->points.size(), before);
}

/// In processes of their own: the environment is read once.
TEST_F(Shown, LinesHaveTheirLeastPartsFromTheEnvironment) {
    // The threadsafe style starts the test program again for each case. A plain fork would inherit
    // a value that this process had already read.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    // From 0.5 upwards, and for text that is no number, the answer is 1 even though the fewest is
    // 30. At 0.1 the limits 1 and 300 leave the 9 that comes without limits, while equal limits of
    // 30 force 30.
    const struct {
        const char *threshold, *fewest, *most;
        int parts;
    } cases[] = {{nullptr, "30", "40", 1}, {"0.5", "30", "40", 1},   {"0.95", "30", "40", 1},
                 {"none", "30", "40", 1},  {"0.25", "30", "30", 30}, {"0.1", nullptr, nullptr, 9},
                 {"0.1", "1", "300", 9}};
    // The answer leaves the child as its exit status, which holds 0 to 255 on Linux; the largest
    // one expected here is 30.
    const auto ask = [](const auto& its) {
        const std::pair<const char*, const char*> all[] = {{"VOREL_ITERMATS_SEGS_THRESHOLD", its.threshold},
                                                           {"VOREL_ITERMATS_MIN_SEGS", its.fewest},
                                                           {"VOREL_ITERMATS_MAX_SEGS", its.most}};
        // A missing value is removed from the environment, so one set outside the tests can't leak
        // into the case.
        for (const auto& [name, value] : all) value ? setenv(name, value, 1) : unsetenv(name);
        std::exit(MO_least_line_parts());
    };
    for (const auto& each : cases) EXPECT_EXIT(ask(each), testing::ExitedWithCode(each.parts), "");
}

TEST_F(Shown, TrimsCutLinesAndCurvesOnTheSurface) {
    Dag_node* node = newBowl();
    // Across the middle, through the hole that comes
    const ZqOwned<zq_curve> across(makeLoop({{0.1, 1.01}, {1.9, 1.01}}));
    // The node gets a copy, since the loop goes on owning its curve.
    auto* curve = DAG_create_curve_on_surface(node, zq_copy(across->first));
    ASSERT_TRUE(curve);
    const auto whole = MO_shown_curve(curve);
    EXPECT_EQ(whole->lines.size(), 1U);
    EXPECT_EQ(MO_shown_curve(curve), whole);
    // The result is dropped on purpose: lines now exist from before the trim, and the call after
    // it must not hand them out again.
    MO_shown_lines(recordOf(node));

    ASSERT_TRUE(
        DAG_add_zq_face(node, makeFace(DAG_get_zq_surface(node),
                                       {makeLoop({{0, 0}, {2, 0}, {2, 2}, {0, 2}}), makeCircle(1, 1, 0.5)})
                                  .release()));
    // The hole spans 0.5 to 1.5 in both parameters, so the inner lines at 1 are each cut into a
    // part before it and a part behind it.
    const auto lines = MO_shown_lines(recordOf(node));
    EXPECT_EQ(lines->size(), 2U + 4U);  // two edges, and both inner lines in two parts
    EXPECT_GT(MO_shown_curve(curve)->lines.size(), 1U);
    MO_draw_trim_edges(false);
    // A hidden trim edge keeps its place in the list with no points, so the indices of the other
    // lines don't shift.
    EXPECT_TRUE((*MO_shown_lines(recordOf(node)))[0].empty());
    // The switch takes no node, so it has to be on again for whatever is drawn later in this
    // process.
    MO_draw_trim_edges(true);
    EXPECT_EQ(MO_shown_lines(recordOf(node))->points, lines->points);
}

TEST_F(Shown, StoppedWorkIsDoneLater) {
    Dag_node* node = newBowl();
    qxUtil::Progress progress;
    // Cancelled before the work starts, so the two calls below may leave things undone. Asking for
    // the lines and the mesh afterwards must still give them.
    progress.cancel();
    MO_make_shown_lines({&node, 1}, 0.01, &progress);
    MO_make_shown_meshes({&node, 1}, {}, &progress);
    EXPECT_FALSE(MO_shown_lines(recordOf(node))->points.empty());
    EXPECT_TRUE(MO_shown_mesh(recordOf(node)));
    EXPECT_FALSE(MO_shown_lines(nullptr));
    EXPECT_FALSE(MO_shown_mesh(nullptr));
}
