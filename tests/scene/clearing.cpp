/*
 * Fills a scene with a camera, splines, an instance, an empty group, a symmetric layer and a set,
 * clears it with DU_clear_scene_keep_lights and checks what is left. show puts a node at the top,
 * and scene writes the top nodes and their children as text, such as studio(eye).
 */
#include "universe/clearing.h"

#include "scene.h"
#include "scene/copies/instances.h"
#include "scene/edits.h"
#include "scene/layers/layers.h"
#include "scene/sets/sets.h"
#include "scene/shapes/geometry.h"
#include "scene/symmetry/symmetry_upkeep.h"
#include "scene/viewing/cameras.h"
#include "shapes.h"
#include "universe/universe.h"

using namespace scene_test;

namespace {

/// Top-level nodes stand beside the world's node.
class Clearing : public Scene {
 protected:
    static Dag_node* show(const char* name) {
        Dag_node* node = DAG_new_node(name);
        DAG_insert_beside(VO_getWorld(), node);
        return node;
    }
    static std::string scene() {
        std::string names;
        // The walk starts behind the world's node, which is not written.
        for (Dag_node* top = DAG_get_next(VO_getWorld()); top; top = top->next)
            names += top->name + "(" + children(top) + ")";
        return names;
    }
};

TEST_F(Clearing, LeavesCamerasInTheirGroups) {
    Dag_node *studio = show("studio"), *car = show("car");
    DAG_insert_below(studio, DAG_new_camera_eye(DAG_new_camera_record(), "eye"));
    Dag_node* mirrored = DAG_new_spline_node(newSpline(), "mirrored");
    DAG_insert_below(studio, mirrored);
    DAG_insert_below(car, DAG_new_spline_node(newSpline(), "line"));
    DAG_instance_node(car, false);
    make("empty", show("nothing"));
    const int layer = LY_create(false);
    LY_set_symmetric_of(layer, true);
    mirrored->layer = layer;
    DAG_allow_symmetry_at_leaf(mirrored, true);
    ST_addItem(ST_createSet(nullptr), ST_NODE, car, nullptr);

    DU_clear_scene_keep_lights();
    // The group stays because it holds the camera, while the spline beside the camera goes with
    // the rest.
    EXPECT_EQ(scene(), "studio(eye)");
    EXPECT_EQ(ST_setCount(), 0);
    // Clearing what is already cleared must change nothing.
    DU_clear_scene_keep_lights();
    EXPECT_EQ(scene(), "studio(eye)");
}

}  // namespace
