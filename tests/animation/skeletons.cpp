// Joints keep their limits, and skeletons are found among plain groups.
#include "animation/skeletons/skeletons.h"

#include <gmock/gmock.h>

#include "../scene/scene.h"
#include "animation/skeletons/joints.h"
#include "animation/skeletons/poses.h"
#include "scene/edits.h"
#include "scene/flags.h"
#include "scene/node.h"
#include "scene/places/transform.h"

using testing::ElementsAre;

namespace {

// Checks limits and rest poses on one joint, then searches through a small tree with a plain group
// between joints. Both tests make their joints with joint(). The limits are written straight into
// the record that AN_get_joint returns, so they count for the calls that follow.
class Skeletons : public scene_test::Scene {
 protected:
    static Dag_node* joint(const char* name, Dag_node* group = nullptr) {
        Dag_node* node = make(name, group);
        AN_make_joint(node);
        return node;
    }
    static double turned(const Dag_node* node) { return DAG_transform_get(node).rotation[0]; }
};

TEST_F(Skeletons, AnglesStopAtTheNearerLimit) {
    Dag_node* const node = joint("joint");
    AN_Joint& record = *AN_get_joint(node);
    EXPECT_TRUE(AN_joint_set_rotation_axis(node, 0, 500)) << "without limits";
    record.rotation.min[0] = -90;
    record.rotation.max[0] = 90;
    record.limited = 1;
    // Angles are compared around the circle: 260 is the same as -100, 10 away from -90, so it
    // stops there and not at 90. 180 is equally far from both and goes to the upper limit.
    for (const auto& [wanted, got] : {std::pair(80.0, 80.0), {100, 90}, {260, -90}, {180, 90}, {-100, -90}}) {
        EXPECT_EQ(AN_joint_set_rotation_axis(node, 0, wanted), wanted == got);
        EXPECT_EQ(turned(node), got) << wanted;
    }
    // One angle beyond its limit rejects all three.
    EXPECT_FALSE(AN_joint_try_rotation(node, {91, 1, 1}));
    EXPECT_EQ(DAG_transform_get(node).rotation[1], 0);

    record.limited = 0;
    AN_joint_set_rotation_axis(node, 0, 200);
    AN_joint_keep_rest_pose(node, AN_ROTATIONS, true);
    // Keeping a rest pose of 200 has widened the limit from 90.
    EXPECT_EQ(record.rotation.max[0], 200);
    AN_joint_zero_transform(node, AN_ROTATIONS);
    AN_joint_assume_rest_pose(node, AN_ROTATIONS, true);
    EXPECT_EQ(turned(node), 200);
    record.rotation.max[0] = 90;
    record.limited = 1;
    AN_joint_keep_rotation_near_limits(node);
    // 200 less a full turn is -160, 70 from the nearer limit instead of 110. Clamping then goes
    // the rest of the way.
    EXPECT_EQ(turned(node), -160);
    AN_clamp_joints_below(nullptr);
    EXPECT_EQ(turned(node), -90);
}

TEST_F(Skeletons, ReachThroughPlainGroups) {
    Dag_node* const hall = make("hall");
    Dag_node* const hip = joint("hip", hall);
    Dag_node* const leg = joint("leg", hip);
    Dag_node* const group = make("group", hip);
    Dag_node* const arm = joint("arm", group);
    Dag_node* const hand = joint("hand", arm);
    EXPECT_EQ(AN_skeleton_root(hand), hip);
    EXPECT_EQ(AN_nearest_joint_above(arm), hip);
    EXPECT_EQ(AN_first_joint_below(hall), hip);
    EXPECT_EQ(AN_first_joint_below(group), arm);
    EXPECT_THAT(AN_skeleton_roots_below(nullptr), ElementsAre(hip));
    // The chain leaves out its end joint and the plain group.
    EXPECT_THAT(AN_joint_chain(hip, hand), ElementsAre(hip, arm));
    EXPECT_THAT(AN_joint_chain(leg, hand), ElementsAre());

    const auto tree = AN_skeleton_tree(hip);
    ASSERT_EQ(tree.size(), 4U);
    const AN_SkeletonJoint& top = tree.front();
    EXPECT_EQ(top.down->dag_node, leg);
    EXPECT_EQ(top.down->right->dag_node, arm);
    EXPECT_EQ(top.down->right->down->dag_node, hand);
    // The joint above arm is hip, across the group, and the link points into tree itself.
    EXPECT_EQ(top.down->right->up, &top);
    EXPECT_EQ(top.down->right->right, nullptr);
}

}  // namespace
