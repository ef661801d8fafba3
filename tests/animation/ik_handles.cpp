// Handles of inverse kinematics: who finds them, and what goes with them.
#include "../scene/scene.h"

#include <gmock/gmock.h>

#include "animation/skeletons/handles.h"
#include "animation/skeletons/joints.h"
#include "scene/edits.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

class IkHandles : public scene_test::Scene {
 protected:
    void SetUp() override {
        Scene::SetUp();
        for (const char* name : {"hip", "knee", "ankle", "toe", "tip"}) {
            Dag_node* joint = make(name, joints.empty() ? nullptr : joints.back());
            AN_make_joint(joint);
            joints.push_back(joint);
        }
    }
    std::vector<Dag_node*> joints;
};

TEST_F(IkHandles, AreFoundAtTheirJointsWhileTheyAreInTheScene) {
    IK_handle* leg = nullptr;
    scene_test::edit([&] { leg = IK_handle_new(joints[0], joints[2], IK_SINGLE); });
    IK_handle* foot = IK_handle_new(joints[2], joints[4], IK_MULTI);
    EXPECT_EQ(IK_handle_new(joints[0], make("no joint"), IK_SINGLE), nullptr);

    EXPECT_THAT(IK_handles_at(joints[2]), ElementsAre(foot, leg)) << "the newest first";
    EXPECT_EQ(IK_item_ee_handle(joints[2]), leg);
    EXPECT_EQ(IK_item_root_handle(joints[2]), foot);
    EXPECT_EQ(IK_item_root_handle(joints[2], IK_SINGLE), nullptr);
    EXPECT_THAT(IK_collect_branch_handles(joints[1]), ElementsAre(leg, foot));
    EXPECT_THAT(IK_collect_world_handles(), testing::UnorderedElementsAre(leg, foot));

    scene_test::edit([&] { DAG_delete_node(foot->node); });
    EXPECT_THAT(IK_handles_at(joints[2]), ElementsAre(leg));
    scene_test::undo();
    EXPECT_THAT(IK_handles_at(joints[2]), ElementsAre(foot, leg));
    scene_test::undo();
    EXPECT_THAT(IK_handles_at(joints[2]), ElementsAre(foot));
    scene_test::redo();
    EXPECT_THAT(IK_handles_at(joints[2]), ElementsAre(foot, leg));
    EXPECT_TRUE(IK_world_has_handles());

    DAG_delete_node(joints[0]);
    EXPECT_EQ(foot->end_effector, nullptr) << "gone for good, as nothing was recorded";
    DAG_delete_node(foot->node);
    DAG_delete_node(leg->node);
    EXPECT_FALSE(IK_world_has_handles());
}

TEST_F(IkHandles, TakeWhatTheyNeededAlong) {
    AN_Joint& hip = *AN_get_joint(joints[0]);
    hip.limited = 0xF;
    hip.moves = 0x3F;
    IK_handle* arm = IK_handle_new(joints[0], joints[2], IK_MULTI);
    DAG_delete_node(arm->node);
    EXPECT_EQ(hip.limited, 0xFU) << "the user's own limits";

    IK_handle* leg = IK_handle_new(joints[0], joints[2], IK_SINGLE);
    scene_test::edit([&] { DAG_delete_node(leg->node); });
    EXPECT_EQ(hip.limited, 0x8U);
    EXPECT_EQ(hip.moves, 0x3FU);
    scene_test::undo();
    EXPECT_EQ(hip.limited, 0xFU);
    DAG_delete_node(leg->node);

    Dag_node* curve = make("curve");
    IK_handle* whole = IK_handle_new(joints[0], joints[2], IK_SPLINE, curve);
    IK_handle* start = IK_handle_new(joints[0], joints[0], IK_SPLINE, curve);
    EXPECT_EQ(IK_spline_sibling(whole), start);
    EXPECT_EQ(IK_spline_sibling(start), whole);
    EXPECT_EQ(IK_item_one_joint_handle(joints[0]), start);
    scene_test::edit([&] { DAG_delete_node(start->node); });
    EXPECT_EQ(hip.moves, 0x7U);
    EXPECT_THAT(IK_handles_at(joints[0]), ElementsAre(whole));
    scene_test::undo();
    EXPECT_EQ(hip.moves, 0x3FU);
    scene_test::edit([&] { DAG_delete_node(whole->node); });
    EXPECT_THAT(IK_handles_at(joints[0]), IsEmpty()) << "the one of the root goes too";
    scene_test::undo();
    EXPECT_THAT(IK_handles_at(joints[0]), ElementsAre(start, whole));
}

TEST_F(IkHandles, SplineHandlesFollowOnEachOther) {
    IK_handle* one = IK_handle_new(joints[0], joints[1], IK_SPLINE);
    IK_handle* start = IK_handle_new(joints[0], joints[0], IK_SPLINE);
    IK_handle* two = IK_handle_new(joints[1], joints[3], IK_SPLINE);
    IK_handle* three = IK_handle_new(joints[3], joints[4], IK_SPLINE);
    EXPECT_TRUE(IK_spline_on_chain(one, three));
    EXPECT_TRUE(IK_spline_on_chain(one, start));
    EXPECT_FALSE(IK_spline_on_chain(three, one));
    scene_test::edit([&] { IK_spline_handles_delete({three, two}); });
    EXPECT_THAT(IK_collect_world_handles(), testing::UnorderedElementsAre(one, start));
    scene_test::undo();
    scene_test::edit([&] { IK_spline_handles_delete({start}); });
    EXPECT_THAT(IK_collect_world_handles(), ElementsAre(one));
}

}  // namespace
