/*
 * Sends nodes and pick lists through CurveStream into a sink that writes down what it is given as
 * one line of text. Nesting, order and kind of the curves can then be compared as strings, for
 * groups, splines, surfaces, curves on surfaces and trimmed surfaces. Picks go through the global
 * pick lists, so the tests clear them between one sending and the next.
 */
#include "picking/curve_stream.h"

#include "../scene/scene.h"
#include "../scene/shapes.h"
#include "geometry/trims/stages.h"
#include "picking/pick_lists.h"
#include "scene/edits.h"
#include "scene/flags.h"
#include "scene/item_kinds.h"
#include "scene/look/display_modes.h"
#include "scene/places/transform.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "universe/universe.h"

using namespace scene_test;

namespace {

/// Nodes by name, in brackets what lies in them; `-` for a curve and `=` for a boundary.
struct Written final : CurveSink {
    std::string text;
    double highest = -1e300;
    bool isBoundary = false;

    // The sink owns the spline it is given, which is freed when this returns. Only the height of
    // its start point is looked at.
    void curve(ZqOwned<zq_spline> spline) override {
        text += isBoundary ? '=' : '-';
        double P[4];
        zq_eval_bs_0(spline->start(), spline.get(), P);
        highest = std::max(highest, P[2]);
    }
    // A style holds for the curves after it until the next one comes, so it is kept here and read
    // in `curve`.
    void style(const CurveStyle& style) override { isBoundary = style.isBoundary; }
    void begin() override { text += '('; }
    void node(Dag_node* node) override { text += node->name; }
    void end() override { text += ')'; }
};

class Curves : public Scene {
 protected:
    static std::string written(Dag_node* top, const CurveStreamOptions& options = {}) {
        Written sink;
        CurveStream(sink).send(top, options);
        return sink.text;
    }
};

TEST_F(Curves, AreSentWithTheirGroups) {
    Dag_node* car = make("car");
    Dag_node* rim = DAG_new_spline_node(newSpline(), "rim");
    Dag_node* door = DAG_new_surface_node(newSurface(2), "door");
    DAG_insert_below(car, rim), DAG_insert_below(car, door);
    DAG_set_disp_draw_iso_u(door, true), DAG_set_disp_draw_iso_v(door, true);
    DAG_set_patch_precision(door, 2);
    // One edit point inside in u, none in v
    EXPECT_EQ(written(car), "(car(rim(rim-))(door=-===))");
    DAG_set_disp_draw_iso_u(door, false);
    EXPECT_EQ(written(car), "(car(rim(rim-))(door====))");
    DAG_create_curve_on_surface(door, newSpline(1, 1, 0.5, 2));
    DAG_set_patch_precision(door, 3);
    // It reads as `-`, `=--=` and `=-=`: the curve on the surface, then one more line in each of
    // the two spans in u, then one in the single span in v.
    EXPECT_EQ(written(door), "(door-=--==-=)");
    EXPECT_EQ(written(door, {.withMoreLines = false, .withCurvesOnSurface = false}), "(door====)");

    DU_set_dagnode_display_type(rim, DU_TEMPLATE, 1);
    DU_set_dagnode_display_type(door, DU_INVISIBLE, 1);
    // Nodes that aren't shown still open and close their brackets, so begin and end stay in pairs,
    // but neither name nor curve is sent.
    EXPECT_EQ(written(car), "(car()())");
    EXPECT_NE(written(car, {.onlyVisible = false}), "(car()())");
}

TEST_F(Curves, LieInTheWorld) {
    Dag_node* car = make("car");
    Dag_node* rim = DAG_new_spline_node(newSpline(), "rim");
    DAG_insert_below(car, rim);
    DagTransform transform = DAG_transform_get(car);
    transform.translation[2] = 7;
    DAG_transform_set(car, transform);
    PK_pick_item(ITEM_NODE, rim, car);
    Written sink;
    CurveStream(sink).send(PK_active_list());
    EXPECT_EQ(sink.text, "(rim(rim-))");
    // Only car was moved, so the 7 shows that curves arrive in world space, even though car itself
    // isn't among the groups sent.
    EXPECT_EQ(sink.highest, 7);
    PK_clear_picks();
    DU_set_dagnode_display_type(rim, DU_TEMPLATE, 1);
    PK_pick_item(ITEM_NODE, car, car);
    Written group;
    CurveStream(group).send(PK_active_list());
    EXPECT_EQ(group.text, "(car())") << "what can't be picked isn't meant";
    PK_clear_picks();
}

TEST_F(Curves, EndWhereTrimsDo) {
    Dag_node* door = DAG_new_surface_node(newSurface(2), "door");
    DAG_insert_below(VO_getWorld(), door);
    DAG_set_patch_precision(door, 2);
    DAG_set_disp_draw_iso_u(door, true);
    DAG_create_curve_on_surface(door, newSpline(1, 1, 0.5, 2));  // v is 0.5, for u up to 1
    zq_spline* rest = newSpline(1, 1, 0.5, 2);
    // This curve goes on from u = 1 to 2 where the first one stops. Together they cross the whole
    // surface at v = 0.5 and cut it in two.
    rest->cv(0)[0] = 1, rest->cv(1)[0] = 2;
    DAG_create_curve_on_surface(door, rest);
    // A point with v below 0.5 names the lower half, which is the one to keep.
    const std::pair<double, double> below(0.5, 0.2);
    ASSERT_TRUE(mo_trim_node_with_picks(door, TrimSide::Keep, {&below, 1}));
    Written sink;
    CurveStream(sink).send(door, {.withCurvesOnSurface = false});
    // With curves on the surface left out, the only `-` is the line at the edit point in u, drawn
    // on the kept half.
    EXPECT_EQ(std::ranges::count(sink.text, '-'), 1) << sink.text;
    EXPECT_GE(std::ranges::count(sink.text, '='), 4) << sink.text;

    PK_pick_item(ITEM_TRIM_EDGE, DAG_get_first_trim_region(door)->outer->first, door);
    Written edge;
    CurveStream(edge).send(PK_active_list());
    // Only boundaries are compared, because the options differ: here curves on the surface may be
    // sent too.
    EXPECT_EQ(std::ranges::count(edge.text, '='), std::ranges::count(sink.text, '='))
        << "it stands for its faces";
    PK_clear_picks();
}

}  // namespace
