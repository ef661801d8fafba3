/*
 * Picks nodes, curves on surfaces, vertices and edit points, calls DU_delete_active and compares
 * what is left of the scene, then does the same after undo and redo. The fixture puts nodes into
 * the world before they are picked, because a pick names the parent as its owner. Mixing is
 * allowed in each test, so that picks of different kinds can stand in the list together.
 */
#include "picking/delete_active.h"

#include "../scene/scene.h"
#include "../scene/shapes.h"
#include "picking/pick_lists.h"
#include "scene/copies/instances.h"
#include "scene/edits.h"
#include "scene/item_kinds.h"
#include "scene/layers/layers.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "scene/symmetry/symmetry_upkeep.h"
#include "scene/viewing/cameras.h"
#include "universe/universe.h"

using namespace scene_test;

namespace {

class DeleteActive : public Scene {
 protected:
    // Mixing and the pick lists are global and would reach into the next test. The picks point at
    // nodes, so they are let go of before the scene is taken down.
    void TearDown() override {
        PK_set_mixing_allowed(false);
        PK_clear_picks();
        Scene::TearDown();
    }
    static void pick(Dag_node* node) {
        EXPECT_TRUE(PK_pick_item(ITEM_NODE, node, DAG_get_parent(node))) << node->name;
    }
    // Without a group the node goes directly below the world. It needs a parent before `pick` can
    // be called on it.
    static Dag_node* show(Dag_node* node, Dag_node* group = nullptr) {
        DAG_insert_below(group ? group : VO_getWorld(), node);
        return node;
    }
};

TEST_F(DeleteActive, DeletesWhatIsPickedAndNothingElse) {
    PK_set_mixing_allowed(true);
    Dag_node* surface = show(DAG_new_surface_node(newSurface(), "surface"));
    MO_Curve_on_Surface* drawn[3];
    for (auto& curve : drawn) curve = DAG_create_curve_on_surface(surface, newSpline());
    AR_camera_info* camera = DAG_new_camera_record();
    show(DAG_new_camera_eye(camera, "eye"));
    show(DAG_new_camera_view(camera, "view"));

    Dag_node* wheel = make("wheel", make("car"));
    DAG_insert_below(wheel, DAG_new_spline_node(newSpline(), "rim"));
    // There are three appearances of wheel now: the first, this one and a third. Only the one in
    // the middle is picked.
    Dag_node* second = DAG_instance_node(wheel, false);
    DAG_instance_node(wheel, false);

    const int layer = LY_create(true);
    LY_set_symmetric_of(layer, true);
    Dag_node* door = show(DAG_new_spline_node(newSpline(), "door"));
    DAG_allow_symmetry_at_leaf(door, true);
    ASSERT_EQ(MO_symm_state(door), SymmetryState::Whole);

    const std::string before = children();
    // Picked against their order on the surface, so that the result can't depend on the first
    // curve going first.
    PK_pick_item(ITEM_CURVE_ON_SURFACE, drawn[1], surface);
    PK_pick_item(ITEM_CURVE_ON_SURFACE, drawn[0], surface);
    // Both nodes are in the scene, so the eye is picked. The view has to go with it, as neither is
    // in the list expected below.
    pick(DAG_get_parent(camera->eyeNode) ? camera->eyeNode : camera->viewNode);
    pick(second);
    pick(door);
    DU_delete_active(true);
    EXPECT_EQ(children(), "surface car(wheel(rim) wheel#3(rim))");
    EXPECT_EQ(DAG_get_curves_on_surface(surface), drawn[2]);
    EXPECT_TRUE(PK_lists_empty());
    undo();
    EXPECT_EQ(children(), before);
    // Undo puts back the same curve object at the head of the list, not a copy of it.
    EXPECT_EQ(DAG_get_curves_on_surface(surface), drawn[0]);
    redo();
    EXPECT_EQ(children(), "surface car(wheel(rim) wheel#3(rim))");
}

TEST_F(DeleteActive, TakesVerticesAndEditPointsOutOfCurves) {
    PK_set_mixing_allowed(true);
    // Degree 3 with 4 spans makes 7 vertices.
    Dag_node* curve = show(DAG_new_spline_node(newSpline(3, 4), "curve"));
    Dag_node* knots = show(DAG_new_spline_node(newSpline(3, 4, 1), "knots"));
    Dag_node* line = show(DAG_new_spline_node(newSpline(1, 1), "line"));
    Dag_node* surface = show(DAG_new_surface_node(newSurface(), "surface"));
    MO_Curve_on_Surface* drawn = DAG_create_curve_on_surface(surface, newSpline(1, 3));
    zq_spline* s = DAG_get_zq_spline(curve);
    const std::vector<double> before = s->cvs;
    std::vector<zq_cnode*> vertices;
    // The control nodes are remembered by address, because other code points at them: deleting and
    // undoing must keep them.
    for (int i = 0; i < s->cvCount(); ++i) vertices.push_back(zq_cv_node(s, i));

    for (const int i : {2, 5}) PK_pick_item(ITEM_CURVE_CV, vertices[i], curve);
    zq_spline* k = DAG_get_zq_spline(knots);
    PK_pick_item(ITEM_CURVE_EDIT_POINT, zq_cv_node(k, 2), knots);  // its knot is the first inside
    ASSERT_EQ(*zq_cv_node(k, 2)->knot, k->knots[k->degree + 1]);
    PK_pick_item(ITEM_CURVE_CV, zq_cv_node(DAG_get_zq_spline(line), 0), line);
    PK_pick_item(ITEM_CURVE_ON_SURFACE_CV, zq_cv_node(DAG_cos_get_spline(drawn), 1), surface);
    const double end = k->end();
    // It works on all four shapes in one step, which is why the single undo below restores them
    // all.
    DU_delete_active(true);

    // The others are the same ones as before, in their places.
    EXPECT_EQ(s->cvCount(), 5);
    // `i` counts the old vertices and `now` those that are left. Old vertex 3 is number 2 now, and
    // old vertex 6 is number 4.
    for (int i = 0, now = 0; i < 7; ++i) {
        if (i == 2 || i == 5) continue;
        EXPECT_EQ(zq_cv_node(s, now), vertices[i]);
        EXPECT_EQ(s->cv(now++)[0], before[i * s->stride()]);
    }
    // Taking out an edit point inside joins two spans, 4 to 3, while the end of the range stays
    // where it was.
    EXPECT_EQ(k->spans, 3);
    EXPECT_EQ(k->end(), end);
    // Degree 1 with 3 spans has 4 vertices; without one of them 2 spans are left.
    EXPECT_EQ(DAG_cos_get_spline(drawn)->spans, 2);
    EXPECT_EQ(children(), "curve knots surface") << "one point is no line";
    undo();
    EXPECT_EQ(children(), "curve knots line surface");
    EXPECT_EQ(s->cvs, before);
    for (int i = 0; i < 7; ++i) EXPECT_EQ(zq_cv_node(s, i), vertices[i]);
    EXPECT_EQ(DAG_cos_get_spline(drawn)->spans, 3);
    redo();
    EXPECT_EQ(s->cvCount(), 5);
    EXPECT_EQ(children(), "curve knots surface");
}

TEST_F(DeleteActive, TakesWholeRowsOutOfSurfaces) {
    PK_set_mixing_allowed(true);
    Dag_node* node = show(DAG_new_surface_node(newSurface(3), "surface"));
    // The surface is asked for anew at each pick, so no pointer to it is kept across deleting and
    // undoing.
    const auto pick = [&](int i, int j) {
        PK_pick_item(ITEM_SURFACE_CV, zq_cv_node(DAG_get_zq_surface(node), i, j), node);
    };
    // Row 2 is picked with both its vertices, row 4 with only one of two. Only a row picked as a
    // whole is taken.
    pick(2, 0), pick(2, 1), pick(4, 0);
    DU_delete_active(true);
    ASSERT_EQ(DAG_get_zq_surface(node)->u.cvCount(), 5);
    // First coordinates count the rows from 0, so 0, 1, 3, 4, 5 remain: from the second index on,
    // each is one higher.
    for (int i = 0; i < 5; ++i) EXPECT_EQ(DAG_get_zq_surface(node)->cv(i, 0)[0], i + (i >= 2));
    undo();
    EXPECT_EQ(DAG_get_zq_surface(node)->u.cvCount(), 6);
    // This picks one full row in the other direction. That leaves a single row, which is no
    // surface, so the node goes.
    for (int i = 0; i < 6; ++i) pick(i, 0);
    DU_delete_active(true);
    EXPECT_EQ(children(), "");
    undo();
    EXPECT_EQ(children(), "surface");
}

}  // namespace
