/*
 * Duplicates what is picked and checks that the copies take over the picks, where they are put and
 * which message the user is told. The fixture catches messages in a global string and asks for two
 * copies of each item, which is where the expected counts come from. Identifiers are tested
 * through the pick lists as well.
 */
#include "picking/duplicates.h"

#include "../scene/scene.h"
#include "../scene/shapes.h"
#include "display/entities/curve_points.h"
#include "display/entities/picked.h"
#include "display/entities/vectors.h"
#include "nurbs/records.h"
#include "picking/pick_lists.h"
#include "scene/copies/duplicate.h"
#include "scene/edits.h"
#include "scene/hanging/program_data.h"
#include "scene/item_kinds.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "scene/viewing/cameras.h"
#include "system/user_messages.h"
#include "universe/universe.h"

using namespace scene_test;

namespace {

std::string said;
// The message function is a plain function, so the text goes to a global. Only the format is kept,
// without its arguments filled in.
void hear(const char* format, ...) {
    said = format;
}

class PickedDuplicates : public Scene {
 protected:
    void SetUp() override {
        Scene::SetUp();
        api_set_message_function(hear);
        said.clear();
        options.numCopies = 2;
    }
    // The message function is given back and the picks are cleared before the scene they point
    // into goes.
    void TearDown() override {
        api_set_message_function(nullptr);
        PK_clear_picks();
        Scene::TearDown();
    }
    // The node is put below the world first, as its parent is named as the owner of the pick.
    static Dag_node* pick(Dag_node* node) {
        DAG_insert_below(VO_getWorld(), node);
        PK_pick_item(ITEM_NODE, node, DAG_get_parent(node));
        return node;
    }
    MO_DupOptions options;
};

TEST_F(PickedDuplicates, ArePickedInPlaceOfTheirOriginals) {
    Dag_node* curve = pick(DAG_new_spline_node(newSpline()));
    Dag_node* group = pick(DAG_new_node("group"));
    options.translation[0] = 1;
    for (const bool instance : {false, true}) {
        const uint32_t before = DAG_count_children(VO_getWorld());
        edit([&] { MO_duplicate_active(instance, &options); });
        // Two picked nodes with two copies each make 4 new children, as copies and as instances
        // alike.
        EXPECT_EQ(DAG_count_children(VO_getWorld()), before + 4);
        const std::vector<Dag_node*> picked = PK_active_nodes();
        EXPECT_EQ(picked.size(), 4U);
        for (const Dag_node* node : picked) EXPECT_TRUE(node != curve && node != group);
        EXPECT_EQ(said, "Finished duplicating.");
        undo();
        EXPECT_TRUE(PK_lists_empty()) << "the copies are gone";
        // Undo removed the copies along with their picks and didn't bring back the old ones, so
        // the originals are picked anew for the second round.
        for (Dag_node* node : {curve, group}) PK_pick_item(ITEM_NODE, node, DAG_get_parent(node));
    }
}

TEST_F(PickedDuplicates, StayAwayWhereNothingCanBeMade) {
    Dag_node* eye = pick(DAG_new_camera_eye(DAG_new_camera_record()));
    const std::string before = dumpScene();
    // Three ways to get nothing: a camera eye that yields no instance, no options at all, and zero
    // copies. In each case the scene, the pick and the message stay untouched.
    MO_duplicate_active(true, &options);
    MO_duplicate_active(false, nullptr);
    options.numCopies = 0;
    MO_duplicate_active(false, &options);
    EXPECT_EQ(dumpScene(), before);
    EXPECT_EQ(PK_active_nodes(), std::vector{eye});
    EXPECT_EQ(said, "");
}

TEST_F(PickedDuplicates, OfCurvesOnSurfaceStayOnIt) {
    Dag_node* surface = DAG_new_surface_node(newSurface());
    DAG_insert_below(VO_getWorld(), surface);
    MO_Curve_on_Surface* curve = DAG_create_curve_on_surface(surface, newSpline(1, 1, 0.5));
    PK_pick_item(ITEM_CURVE_ON_SURFACE, curve, surface);
    options.curveOnSurfaceMode = 1;
    MO_duplicate_active(false, &options);
    // Curves are counted from 1: the original and two copies make three, and there is no fourth.
    EXPECT_NE(DAG_get_curve_on_surface_n(surface, 3), nullptr);
    EXPECT_EQ(DAG_get_curve_on_surface_n(surface, 4), nullptr);
    EXPECT_TRUE(PK_is_picked(ITEM_CURVE_ON_SURFACE, DAG_get_curve_on_surface_n(surface, 3), surface));
    // The pick has moved on from the original to the copies.
    EXPECT_FALSE(PK_is_picked(ITEM_CURVE_ON_SURFACE, curve, surface));
    EXPECT_EQ(said, "Finished duplicating.  (Note: Curve on surface copies were made in place.)");
}

TEST_F(PickedDuplicates, OfConstructionEntitiesGoAlongWhatTheyRestOn) {
    Dag_node* line = DAG_new_spline_node(newSpline());
    DAG_insert_below(VO_getWorld(), line);
    VO_Displayable* const start = DISP_add_to_list(DISP_create_curve_point(line, 0));
    // The vector starts at the point, so the copies have to keep this dependence as well as the
    // line beneath.
    VO_Displayable* const vector = DISP_add_to_list(DISP_create_vector_from_direction(start, {0, 0, 1}));
    for (VO_Displayable* each : {start, vector}) PK_pick_item(ITEM_DISPLAYABLE, each, line);
    options.curveOnSurfaceMode = 1;
    MO_duplicate_active(false, &options);
    EXPECT_EQ(said, "Finished duplicating.");
    // Two copies of the point and two of the vector are picked. The message has no note this time,
    // although the mode is the same as for curves on surfaces.
    EXPECT_EQ(DISP_picked_points().size(), 2U);
    ASSERT_EQ(DISP_picked(DISP_VECTOR).size(), 2U);
    EXPECT_EQ(DISP_ground_node(DISP_picked(DISP_VECTOR)[1]), line);
}

TEST_F(PickedDuplicates, IdentifiersGoToWhatIsPickedAsAWhole) {
    Dag_node* curve = DAG_new_spline_node(newSpline());
    DAG_insert_below(VO_getWorld(), curve);
    // The curve is in the pick list only through one of its vertices, which isn't enough to give
    // it an identifier.
    PK_pick_item(ITEM_CURVE_CV, zq_cv_node(DAG_get_zq_spline(curve), 0), curve);
    const Dag_node* group = pick(DAG_new_node("group"));
    MO_assign_active_pids();
    EXPECT_TRUE(MO_node_get_pid(group, 3));
    EXPECT_FALSE(MO_node_get_pid(curve, 3));
    MO_remove_active_pids();
    EXPECT_FALSE(MO_node_get_pid(group, 3));
}

}  // namespace
