/*
 * Checks that MapCurves lays curves from a flat box onto a surface, and does so again when curve
 * or box changes. Each case builds a pipe, installs the command and measures the curves it has
 * made. A curve beside the box gives no result and no error, while a box without width is an error
 * that keeps the last result. A curve that can't be mapped must not hold up the others.
 */
#include "commands/surfaces/map_curves.h"

#include "application/change.h"
#include "nurbs/surfaces/primitives.h"
#include "scene/shapes/surface_curves.h"
#include "with_commands.h"

using namespace scene_test;

namespace {

class MappedCurves : public WithCommands {
 protected:
    static void moveAside(Dag_node* node, double x) {
        DagTransform transform = DAG_transform_get(node);
        transform.translation[0] = x;
        DAG_transform_set(node, transform);
        MSG_send_dag_modified(node);
        MSG_send_update();
    }
};

TEST_F(MappedCurves, LieWhereTheBoxSaysAndFollow) {
    const double from[] = {0, 0, 0}, to[] = {0, 0, 5};
    Dag_node* const pipe = DAG_new_surface_node(zq_srf_cyl(from, to, 2), "pipe");
    DAG_insert_below(VO_getWorld(), pipe);
    // Ends at y = 0.5, so on a pipe 5 high it ends at z = 2.5.
    Dag_node* const slope = line({{{0, 0, 7}}, {{1, 0.5, 7}}});
    auto made = std::make_unique<MapCurves>();
    made->curves = {on(slope)};
    made->surface = pipe;
    MapCurves& map = install(std::move(made));
    ASSERT_EQ(map.results.size(), 1u);
    const auto end = [&] {
        return MoContact(DagNodeInstance(pipe), map.results[0].value).evaluateEnd(MoContact::Last)->point;
    };
    EXPECT_NEAR(end().z(), 2.5, 1e-6) << "half of the way up";

    // Half the rise over a box of height 2 is a quarter: 0.25 * 5 = 1.25.
    change(&map, &MapCurves::maxV, 2.);
    MSG_send_update();
    EXPECT_NEAR(end().z(), 1.25, 1e-6);
    edit([&] { moveAside(slope, 30); });
    EXPECT_EQ(map.command()->status, 0) << "beside the box there is nothing to draw";
    EXPECT_TRUE(map.results.empty());
    edit([&] { moveAside(slope, 0); });
    ASSERT_EQ(map.results.size(), 1u);
    EXPECT_NEAR(end().z(), 1.25, 1e-6);
    change(&map, &MapCurves::maxU, 0.);
    MSG_send_update();
    EXPECT_NE(map.command()->status, 0) << "a box without a width";
    EXPECT_EQ(map.results.size(), 1u);
}

TEST_F(MappedCurves, OneThatCantBeMappedLeavesTheOthers) {
    const double from[] = {0, 0, 0}, to[] = {0, 0, 5};
    Dag_node* const pipe = DAG_new_surface_node(zq_srf_cyl(from, to, 2), "pipe");
    Dag_node* const point =
        DAG_new_spline_node(zq_bld_bs_kn(3, nullptr, nullptr, 0, 1, 0, 1, ZQ_FORM_OPEN, 1), "point");
    for (Dag_node* node : {pipe, point}) DAG_insert_below(VO_getWorld(), node);
    auto made = std::make_unique<MapCurves>();
    made->curves = {on(point), on(line({{{0, 0, 7}}, {{1, 0.5, 7}}}))};
    made->surface = pipe;
    // The 1 is the status expected of the run: the point fails, the line is still drawn.
    const MapCurves& map = install(std::move(made), 1);
    EXPECT_EQ(map.results.size(), 1u);
}

}  // namespace
