/*
 * Checks how nodes relate to an eye's view and how trims narrow a surface's box. One test puts
 * single lines into the scene and compares the outside answer and the projected size with a table;
 * the other measures the same surface before and after it gets a trimmed face.
 */
#include "scene/places/view_boxes.h"

#include "../nurbs/face_fixtures.h"
#include "base/linear.h"
#include "nurbs/build.h"
#include "nurbs/curves/conics.h"
#include "scene.h"
#include "scene/edits.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "universe/universe.h"

using namespace scene_test;
using qxLinear::ProjMatrix;

namespace {

class ViewBoxes : public Scene {
 protected:
    static Dag_node* line(std::array<double, 3> from, std::array<double, 3> to) {
        return DAG_new_spline_node(zq_bs_line_2pt(from.data(), to.data()));
    }
};

TEST_F(ViewBoxes, TellWhatIsSeen) {
    // From the origin along -z, a quarter turn wide; w is the distance.
    const double rows[4][4] = {{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, -1, -1}, {0, 0, -1, 0}};
    const ProjMatrix eye(rows);
    const double even[] = {1, 1}, uneven[] = {2, 1};
    // A point lands at x/w and y/w and is seen between -1 and 1. The size is the larger half
    // extent after cutting there, times its weight: the first line gives 0.25 across and 0.4 up,
    // and doubling the first makes 0.5. The last line runs from 0.5 past the edge at 1 as w nears
    // 0, so 0.25 is left.
    const struct {
        std::array<double, 3> from, to;
        bool isOutside;
        double size, weighted;  ///< -1: not seen
    } cases[] = {
        {{-0.5, -0.8, -2}, {0.5, 0.8, -2}, false, 0.4, 0.5},
        {{-3, 0, -2}, {0, 0, -2}, false, 0.5, 1},       // beyond the left side, in part
        {{-9, 0, -2}, {-3, 0, -2}, true, -1, -1},       // and wholly
        {{0, 0, 2}, {0, 1, 3}, true, -1, -1},           // behind the eye
        {{0.5, 0, -1}, {0.5, 0, 1}, false, 0.25, 0.5},  // on both sides of it
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        Dag_node* node = line(c.from, c.to);
        DAG_insert_below(VO_getWorld(), node);
        EXPECT_EQ(MO_box_outside_view(eye, node), c.isOutside);
        EXPECT_NEAR(MO_node_projected_size(eye, node, even).value_or(-1), c.size, 1e-9);
        EXPECT_NEAR(MO_node_projected_size(eye, node, uneven).value_or(-1), c.weighted, 1e-9);
    }
    EXPECT_FALSE(MO_box_outside_view(eye, make("group")));
}

TEST_F(ViewBoxes, GoByWhatTrimsLeave) {
    Dag_node* node = DAG_new_surface_node(makeSheet(6, 10, [](double, double) { return 0.0; }).release());
    DAG_insert_below(VO_getWorld(), node);
    // Taken with the trim flag on but no face yet, so it has to equal the untrimmed width asked
    // for below.
    const double whole = MO_node_kernel_box(node, true)->max[0];
    // The loop keeps the first of three spans one way and the full length the other way, so max[0]
    // shrinks while max[1] stays.
    const std::vector<zq_curve*> loops{makeLoop({{0, 0}, {1, 0}, {1, 3}, {0, 3}})};  // of three spans
    DAG_add_zq_face(node, makeFace(DAG_get_zq_surface(node), loops).release());
    EXPECT_EQ(MO_node_kernel_box(node)->max[0], whole);
    EXPECT_LT(MO_node_kernel_box(node, true)->max[0], 0.6 * whole);
    EXPECT_EQ(MO_node_kernel_box(node, true)->max[1], MO_node_kernel_box(node)->max[1]);
}

}  // namespace
