/*
 * Checks surface deviation and ball contact analyses through the values they leave on the meshes
 * of analysed nodes. Each test builds simple shapes whose answer follows from plain geometry,
 * moves an analysis into install() and reads the values per vertex. After a later edit to a shape
 * or a setting, MSG_send_update() has to run before the values are read again.
 */
#include "commands/editors/analyses.h"

#include "../nurbs/face_fixtures.h"
#include "application/change.h"
#include "application/undo.h"
#include "base/progress.h"
#include "commands/progress.h"
#include "geometry/meshes/shown.h"
#include "meshes/compact_mesh.h"
#include "scene/look/render_info.h"
#include "scene/places/placement.h"
#include "with_commands.h"

using namespace scene_test;

namespace {

class Analyses : public WithCommands {
 protected:
    static Dag_node* ball(double radius) {
        Dag_node* node = DAG_new_surface_node(makeSphere(radius).release(), "ball");
        DAG_insert_below(VO_getWorld(), node);
        return node;
    }
    // An empty span fails first, since the loop alone would pass without checking a value. The
    // ASSERTs leave just this helper, so the calling test goes on after a failure.
    static void expectAll(const Dag_node* node, double value) {
        const std::span<const float> values = MO_mesh_values(node);
        ASSERT_FALSE(values.empty());
        for (const float each : values) ASSERT_NEAR(each, value, 0.03);
    }
};

TEST_F(Analyses, BallsDeviateByTheirRadii) {
    Dag_node *const inner = ball(10), *const outer = ball(12);
    auto made = std::make_unique<DeviationMap>();
    made->tested = DagNodeInstance(outer);
    made->references = {DagNodeInstance(inner)};
    DeviationMap& map = install(std::move(made));
    expectAll(outer, 2);
    EXPECT_NEAR(*map.largest(), 2, 0.03);
    // Each pass flips the side once more, so the sign turns negative and then comes back, leaving
    // the outer ball as it was for the steps below.
    for (const double seen : {-2., 2.}) {
        DAG_show_other_side(outer);
        MSG_send_update();
        expectAll(outer, seen);
    }

    // Only the reference changes here, yet the tested ball needs new values: 10 * 0.5 = 5, and 12
    // - 5 = 7. With the radius of 20 below it becomes 20 - 5 = 15.
    MO_set_node_scale(inner, {0.5, 0.5, 0.5});
    MSG_send_dag_modified(inner);
    MSG_send_update();
    expectAll(outer, 7);
    DAG_replace_zq_surface(outer, makeSphere(20).release());
    MSG_send_update();
    expectAll(outer, 15);
    // Who wants to see finer triangles gets their numbers as well.
    VODTessParams fine;
    fine.tolerance = 0.001;
    MO_shown_mesh(DAG_get_spline_surface(outer), fine);
    MSG_send_update();
    expectAll(outer, 15);

    qxRTB::SignalClient user;
    // Cancels at the first progress signal, so the command has to report kStopped and keep its
    // earlier values.
    MO_signal_cmd_progress().connect(&user, [](qxUtil::Progress* progress) { progress->cancel(); });
    EXPECT_EQ(MO_cmd_execute(map.command()), kStopped);
    user.disconnectAll();
    expectAll(outer, 15);  // those from before
}

/// Sheets of two triangles each, but for that.
TEST_F(Analyses, FlatSheetsAreMeasuredAllOver) {
    Dag_node *const floor = sheet({-50, -50, -12}, {100, 0, 0}, {0, 100, 0}), *const above = ball(10);
    auto made = std::make_unique<DeviationMap>();
    made->tested = DagNodeInstance(floor);
    made->references = {DagNodeInstance(above)};
    install(std::move(made));
    const std::span<const float> distances = MO_mesh_values(floor);
    // The ball's lowest point is at -10 and the floor at -12, hence 2. The floor's corners are
    // over 60 away from the ball, so only points inside the sheet can yield this. The sign is
    // dropped, and the tolerance allows for no vertex lying right below the ball.
    EXPECT_NEAR(std::abs(*std::ranges::min_element(distances, {}, [](float d) { return std::abs(d); })), 2,
                0.2);

    // A groove with straight walls: where they meet no ball goes, and up to its radius away.
    constexpr double kRadius = 10;
    // The walls rise at 45 degrees from a shared edge along y. The edge vectors are swapped in the
    // second so that both cross products point into the groove.
    Dag_node* const walls[] = {sheet({0, -50, 0}, {0, 100, 0}, {-50, 0, 50}),
                               sheet({0, -50, 0}, {50, 0, 50}, {0, 100, 0})};
    auto rolling = std::make_unique<ContactAnalysis>();
    rolling->nodes = {DagNodeInstance(walls[0]), DagNodeInstance(walls[1])};
    rolling->ballRadius = kRadius;
    install(std::move(rolling));
    for (Dag_node* wall : walls) {
        const auto mesh = MO_mesh_to_analyse(wall);
        const std::span<const float> values = MO_mesh_values(wall);
        int touched = 0;
        for (size_t i = 0; i < values.size(); ++i) {
            // Distance from the bottom edge along the slope. At a right angle the ball touches
            // each wall exactly its radius away from that edge.
            const double up = double{mesh->vertices[i][2]} * std::sqrt(2);
            // Leaves out vertices too near the limit to call, and the upper rim at 50 * sqrt(2),
            // about 70.7.
            if (std::abs(up - kRadius) < 1 || up > 70) continue;
            EXPECT_EQ(values[i] == qxGeom::kCannotTouch, up < kRadius) << up;
            touched += up > kRadius;
        }
        EXPECT_GT(touched, 100);
    }
}

TEST_F(Analyses, ABallRollsOverAllObjectsTogether) {
    Dag_node* const floor = sheet({-50, -50, 0}, {100, 0, 0}, {0, 100, 0});
    auto made = std::make_unique<ContactAnalysis>();
    made->nodes = {DagNodeInstance(floor)};
    made->ballRadius = 20;
    ContactAnalysis& analysis = install(std::move(made));
    expectAll(floor, qxGeom::kTouchesSmooth);
    EXPECT_EQ(MO_find_contact_analysis({DagNodeInstance(floor)}), analysis.command());

    // A ceiling that it doesn't fit under
    Dag_node* const ceiling = sheet({-60, -60, 30}, {120, 0, 0}, {0, 120, 0});
    // A ball of radius 20 needs 40 of height but finds 30; with radius 10 it needs just 20. The
    // ceiling juts out by 10 all round, so the floor's border is covered too.
    change(&analysis, &ContactAnalysis::nodes, {DagNodeInstance(floor), DagNodeInstance(ceiling)});
    MSG_send_update();
    expectAll(floor, qxGeom::kCannotTouch);
    change(&analysis, &ContactAnalysis::ballRadius, 10.);
    MSG_send_update();
    expectAll(floor, qxGeom::kTouchesSmooth);
}

}  // namespace
