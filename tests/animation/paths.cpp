// Motion paths: nodes that follow a curve of the scene.
#include "animation/motion_path.h"

#include <cmath>

#include "../scene/scene.h"
#include "animation/channels.h"
#include "animation/frame.h"
#include "base/undo.h"
#include "nurbs/build.h"
#include "scene/edits.h"
#include "scene/node.h"
#include "scene/places/transform.h"
#include "scene/shapes/geometry.h"
#include "universe/universe.h"

namespace {

class Paths : public scene_test::Scene {
 protected:
    void SetUp() override {
        AN_init();
        Scene::SetUp();
        AN_set_current_frame(0);
        // From (0, 0) to (30, 0), then up to (30, 10): the parameter runs as fast on both.
        const double knots[] = {0, 1, 2};
        const double cvs[] = {0, 0, 0, 1, 30, 0, 0, 1, 30, 10, 0, 1};
        curve = DAG_new_spline_node(zq_bs_data(3, 1, 2, 1, knots, cvs), "path");
        DAG_insert_beside(VO_getWorld(), curve);
        path = Aa_motion_path_create(curve);
        ASSERT_TRUE(path);
    }
    Dag_node* follower(const char* name) {
        Dag_node* node = make(name);
        for (int i = 0; i < 3; ++i) Aa_channel_link(Aa_channel_create({ITEM_NODE, node}, i), path, i + 1);
        return node;
    }
    static void expectAt(const Dag_node* node, double x, double y) {
        const DagTransform transform = DAG_transform_get(node);
        EXPECT_NEAR(transform.translation[0], x, 1e-3);
        EXPECT_NEAR(transform.translation[1], y, 1e-3);
    }

    Dag_node* curve = nullptr;
    Aa_MotionPath* path = nullptr;
};

TEST_F(Paths, AreRunThroughEvenlyAndOutsideAsTold) {
    struct Case {
        Aa_OutOfRange how;
        float frame;
        double x, y;
    };
    Dag_node* const node = follower("node");
    for (const auto& [how, frame, x, y] : std::initializer_list<Case>{{AA_CONSTANT, 25, 10, 0},
                                                                      {AA_CONSTANT, 75, 30, 0},
                                                                      {AA_CONSTANT, 100, 30, 10},
                                                                      {AA_CONSTANT, 130, 30, 10},
                                                                      {AA_CONSTANT, -30, 0, 0},
                                                                      {AA_CYCLE, 125, 10, 0},
                                                                      {AA_CYCLE, -25, 30, 0},
                                                                      {AA_OSCILLATE, 125, 30, 0},
                                                                      {AA_OSCILLATE, -225, 10, 0},
                                                                      {AA_LINEAR, 150, 30, 30},
                                                                      {AA_LINEAR, -50, -20, 0}}) {
        SCOPED_TRACE(std::to_string(how) + " at " + std::to_string(frame));
        path->before = path->after = how;
        AN_view_frame(frame);
        expectAt(node, x, y);
    }
}

TEST_F(Paths, AreTimedByASecondCurve) {
    Dag_node* const node = follower("node");
    Aa_Channel* const channel = AI_find_channel_for_field({ITEM_NODE, node}, 0);
    EXPECT_EQ(Ae_get_channel_editable_action(channel, true), nullptr);
    Aa_ParamCurve* const timing = AN_create_two_key_action(0, 0, 10, 100);
    for (int i = 0; i < 3; ++i)
        Aa_channel_apply_warp(AI_find_channel_for_field({ITEM_NODE, node}, i), timing);
    EXPECT_EQ(Ae_get_channel_editable_action(channel, true), timing);
    EXPECT_EQ(Ae_get_channel_editable_action(channel, false), nullptr);
    AN_view_frame(5);
    expectAt(node, 20, 0);
}

TEST_F(Paths, FollowTheirCurveWhateverBecomesOfIt) {
    Dag_node* const node = follower("node");
    EXPECT_EQ(DAG_get_type(curve), DAG_CURVE_2);
    AN_view_frame(100);
    DagTransform transform = DAG_transform_get(curve);
    transform.translation[0] = 5;
    DAG_transform_set(curve, transform);
    AN_view_frame(100);
    expectAt(node, 35, 10);

    scene_test::edit([&] { DAG_delete_node(curve); });
    AN_view_frame(0);
    expectAt(node, 35, 10);
    scene_test::undo();
    AN_view_frame(0);
    expectAt(node, 5, 0);

    DAG_delete_node(curve);
    qxUndo::getInstalledManager()->clear();
    EXPECT_EQ(Aa_first_channel(), nullptr);
    EXPECT_EQ(Aa_first_action(), nullptr);
}

TEST_F(Paths, AreCurvesAgainWhenNobodyFollows) {
    Dag_node* const node = follower("node");
    auto* other = static_cast<Aa_MotionPath*>(path->copy(true));
    Aa_action_insert(other);
    EXPECT_NE(other->curve(), curve);
    AI_retarget_motion_paths(curve, other->curve());
    EXPECT_EQ(DAG_get_type(curve), DAG_CURVE);
    EXPECT_EQ(DAG_get_type(other->curve()), DAG_CURVE_2);
    AI_anim_node_delete_channels({ITEM_NODE, node});
    EXPECT_EQ(DAG_get_type(other->curve()), DAG_CURVE);
    Aa_channel_create({ITEM_NODE, curve}, 0);
    EXPECT_EQ(Aa_motion_path_create(curve), nullptr) << "it is animated itself";
}

}  // namespace
