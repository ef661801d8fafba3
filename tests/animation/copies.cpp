// Copies take animation along.
#include "scene/copies/copies.h"
#include "../scene/scene.h"
#include "animation/channels.h"
#include "animation/dynamics.h"
#include "animation/expressions/expressions.h"
#include "animation/frame.h"
#include "animation/motion_path.h"
#include "nurbs/build.h"
#include "scene/copies/duplicate.h"
#include "scene/edits.h"
#include "scene/flags.h"
#include "scene/hanging/hangers.h"
#include "scene/node.h"
#include "scene/places/transform.h"
#include "scene/shapes/geometry.h"
#include "universe/universe.h"

namespace {

// Duplicates animated nodes and reads the copies back at chosen frames, so a copy is judged by
// where its animation puts it. Every test starts at frame 0 with copyAnimation on; offsets that a
// test sets in the shared options stay in force for its later duplications. AN_init runs before
// the scene's own SetUp. Channels are counted by walking the whole channel list, so originals and
// copies are counted together.
class CopiedMotion : public scene_test::Scene {
 protected:
    void SetUp() override {
        AN_init();
        Scene::SetUp();
        AN_set_current_frame(0);
        MO_init_dup_options(&options);
        options.copyAnimation = true;
    }
    static double x(const Dag_node* node) { return DAG_transform_get(node).translation[0]; }
    static int countChannels() {
        int count = 0;
        for (Aa_Channel* each = Aa_first_channel(); each; each = Aa_next_channel(each)) ++count;
        return count;
    }
    MO_DupOptions options;
};

TEST_F(CopiedMotion, ComesLaterAndBeside) {
    Dag_node* const group = make("group");
    Dag_node* const leaf = make("leaf", group);
    for (Dag_node* node : {group, leaf})
        Aa_channel_link(Aa_channel_create({ITEM_NODE, node}, 0), AN_create_two_key_action(0, 0, 10, 10));
    options.timeOffset = 10;
    options.translation[0] = 1;
    int status = 0;
    Dag_node* copy = nullptr;
    // The 3 is a factor for the offsets, not a number of copies: one copy of the group is made, 3
    // times 10 frames later and 3 times 1 further along x.
    scene_test::edit([&] { copy = MO_duplicate_dag(group, false, 3, &options, &status); });
    ASSERT_TRUE(copy);
    AN_view_frame(40);
    EXPECT_EQ(x(copy), 13) << "10, and 3 times 1";
    EXPECT_EQ(x(DAG_get_first_child(copy)), 10) << "what lies below follows by itself";
    // At frame 30 the shifted curve has just reached its first key, so only the offset shows: 0 +
    // 3. The group's own curve ended at frame 10 and holds its last value.
    AN_view_frame(30);
    EXPECT_EQ(x(copy), 3) << "3 times 10 frames later";
    EXPECT_EQ(x(group), 10);

    // Group and leaf have one channel each, and so have their copies.
    EXPECT_EQ(countChannels(), 4);
    scene_test::undo();
    AN_view_frame(0);
    scene_test::redo();
    AN_view_frame(40);
    EXPECT_EQ(x(copy), 13);

    options.hierarchy = 0;
    MO_duplicate_dag(group, false, 1, &options, &status);
    EXPECT_EQ(countChannels(), 5) << "the group alone";
    options.copyAnimation = false;
    MO_duplicate_dag(group, false, 1, &options, &status);
    EXPECT_EQ(countChannels(), 5);
}

TEST_F(CopiedMotion, GivesTheCopyItsOwnDynamics) {
    Dag_node* const body = make("body");
    auto* data = new DY_ObjectData{{1, 2, 3, 4}};
    DAG_add_hanger(body, HL_DYNAMICS, DY_OBJECT_DATA, data);
    Dag_node* const copy = DAG_copy_node(body);
    const Hanger* const copied = DAG_find_hanger(copy, HL_DYNAMICS, DY_OBJECT_DATA);
    ASSERT_TRUE(copied);
    // Changing the original after copying tells copied data from a shared pointer, which would
    // read 0 here.
    data->words[3] = 0;
    EXPECT_EQ(static_cast<const DY_ObjectData*>(copied->data)->words[3], 4U);
    DAG_delete_node(copy);
}

TEST_F(CopiedMotion, BendsTheCopyToo) {
    // Two control vertices of x, y, z and weight, from x = 0 to x = 30.
    const double knots[] = {0, 1}, cvs[] = {0, 0, 0, 1, 30, 0, 0, 1};
    Dag_node* const curve = DAG_new_spline_node(zq_bs_data(3, 1, 1, 1, knots, cvs), "curve");
    DAG_insert_beside(VO_getWorld(), curve);
    // The channel drives z of vertex 1 on the original curve. The duplicate's channel has to lead
    // to the duplicate's own vertex, or that z would still be 0 at frame 10.
    const AI_Item end{ITEM_CURVE_CV, zq_cv_node(DAG_get_zq_spline(curve), 1)};
    Aa_channel_link(Aa_channel_create(end, 2), AN_create_two_key_action(0, 0, 10, 10));
    int status = 0;
    const Dag_node* const copy = MO_duplicate_dag(curve, false, 1, &options, &status);
    AN_view_frame(10);
    EXPECT_EQ(DAG_get_zq_spline(copy)->cv(1)[2], 10);
    EXPECT_EQ(DAG_get_zq_spline(copy)->cv(0)[2], 0);
}

TEST_F(CopiedMotion, SharesThePathOrRunsBesideIt) {
    const double knots[] = {0, 1}, cvs[] = {0, 0, 0, 1, 30, 0, 0, 1};
    Dag_node* const curve = DAG_new_spline_node(zq_bs_data(3, 1, 1, 1, knots, cvs), "curve");
    DAG_insert_beside(VO_getWorld(), curve);
    Aa_MotionPath* const path = Aa_motion_path_create(curve);
    Dag_node* const car = make("car");
    for (int i = 0; i < 2; ++i) Aa_channel_link(Aa_channel_create({ITEM_NODE, car}, i), path, i + 1);

    int status = 0;
    const auto pathOf = [](Dag_node* node, int field) {
        return Aa_motion_path(Aa_channel_first_action(AI_find_channel_for_field({ITEM_NODE, node}, field)));
    };
    // No offset is set yet, so the copy can use the very same path object.
    EXPECT_EQ(pathOf(MO_duplicate_dag(car, false, 1, &options, &status), 0), path);
    options.translation[1] = 5;
    Dag_node* beside = nullptr;
    scene_test::edit([&] { beside = MO_duplicate_dag(car, false, 2, &options, &status); });
    EXPECT_NE(pathOf(beside, 0), path);
    EXPECT_EQ(pathOf(beside, 0), pathOf(beside, 1)) << "one path for both";
    AN_view_frame(50);
    // Frame 50 is halfway along the curve, hence x = 15; y is the factor 2 times the offset 5.
    EXPECT_NEAR(x(beside), 15, 1e-3);
    EXPECT_NEAR(DAG_transform_get(beside).translation[1], 10, 1e-3);
    // Fetched before the undo, because the channels that lead to the curve are undone with the
    // copy.
    const Dag_node* const curveBeside = pathOf(beside, 0)->curve();
    scene_test::undo();
    EXPECT_TRUE(DAG_is_deleted(curveBeside)) << "its curve goes with it";
}

}  // namespace
