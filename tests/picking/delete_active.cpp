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
    void TearDown() override {
        PK_set_mixing_allowed(false);
        PK_clear_picks();
        Scene::TearDown();
    }
    static void pick(Dag_node* node) {
        EXPECT_TRUE(PK_pick_item(ITEM_NODE, node, DAG_get_parent(node))) << node->name;
    }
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
    Dag_node* second = DAG_instance_node(wheel, false);
    DAG_instance_node(wheel, false);

    const int layer = LY_create(true);
    LY_set_symmetric_of(layer, true);
    Dag_node* door = show(DAG_new_spline_node(newSpline(), "door"));
    DAG_allow_symmetry_at_leaf(door, true);
    ASSERT_EQ(MO_symm_state(door), SymmetryState::Whole);

    const std::string before = children();
    PK_pick_item(ITEM_CURVE_ON_SURFACE, drawn[1], surface);
    PK_pick_item(ITEM_CURVE_ON_SURFACE, drawn[0], surface);
    pick(DAG_get_parent(camera->eyeNode) ? camera->eyeNode : camera->viewNode);
    pick(second);
    pick(door);
    DU_delete_active(true);
    EXPECT_EQ(children(), "surface car(wheel(rim) wheel#3(rim))");
    EXPECT_EQ(DAG_get_curves_on_surface(surface), drawn[2]);
    EXPECT_TRUE(PK_lists_empty());
    undo();
    EXPECT_EQ(children(), before);
    EXPECT_EQ(DAG_get_curves_on_surface(surface), drawn[0]);
    redo();
    EXPECT_EQ(children(), "surface car(wheel(rim) wheel#3(rim))");
}

}  // namespace
