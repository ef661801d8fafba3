// Chains that follow their handles from update to update.
#include "../scene/scene.h"
#include "../scene/shapes.h"

#include <gmock/gmock.h>

#include "animation/channels.h"
#include "animation/constraints/constraints.h"
#include "animation/frame.h"
#include "animation/skeletons/joints.h"
#include "animation/skeletons/solving.h"
#include "events/events.h"
#include "files/scenes/merge.h"
#include "nurbs/build.h"
#include "picking/pick_flags.h"
#include "picking/pick_lists.h"
#include "scene/copies/copies.h"
#include "scene/edits.h"
#include "scene/places/local_axes.h"
#include "scene/places/transform.h"
#include "scene/places/world_matrices.h"
#include "scene/shapes/geometry.h"
#include "universe/universe.h"

namespace {

using qxLinear::Point;
using qxLinear::Vector;
using scene_test::edit;
using scene_test::redo;
using scene_test::undo;
using Joints = std::vector<Dag_node*>;

// Builds joint chains, ties handles and constraints to them and checks where the joints are after
// updates. The usual path is that makeChain sets up the joints, IK_handle_create joins the first
// and last of them to a handle node, move changes a translation and announces it, and
// MSG_send_update lets everything follow. Results are read as world positions through at, or as
// joint angles through pose. Changes made inside edit form one step for undo and redo, and whether
// the update runs inside that step decides if the solved angles are restored or have to be solved
// again.
class HandlesAtWork : public scene_test::Scene {
 protected:
    double between(double a, double b) { return std::uniform_real_distribution<double>(a, b)(m_random); }
    Vector anyDirection() {
        std::normal_distribution<double> any;
        return qxLinear::Normal(any(m_random), any(m_random), any(m_random));
    }
    /// Bent to and fro, as it rests.
    Joints makeChain(int count, Dag_node* below) {
        Joints joints;
        for (int i = 0; i < count; ++i) {
            // Each joint hangs below the one before it, the first one below the given node, which
            // may be null. The running number keeps names apart when a test builds several chains.
            Dag_node* joint = make(("joint" + std::to_string(m_made++)).c_str(), i ? joints.back() : below);
            AN_make_joint(joint);
            DagTransform transform;
            transform.translation[0] = between(0.5, 2);
            // The sign changes from joint to joint, so the chain zigzags and starts with a bend at
            // each joint, not as a straight line.
            transform.rotation[2] = between(10, 40) * (i % 2 ? 1 : -1);
            transform.rotation[1] = between(-10, 10);
            DAG_transform_set(joint, transform);
            // The rest angles are the very numbers just set, so a new chain starts exactly at
            // rest.
            std::copy_n(transform.rotation, 3, AN_get_joint(joint)->rotation.rest);
            joints.push_back(joint);
        }
        return joints;
    }
    static Point at(const Dag_node* node) { return MO_get_world_rotate_pivot(node); }
    static double lengthOf(const Joints& joints) {
        double length = 0;
        // Starts at the second joint: the first one's offset from its parent is not part of the
        // reach. Turning joints leaves this length as it is, so it can be measured once and used
        // after the chain has moved.
        for (size_t i = 1; i < joints.size(); ++i) length += distance(at(joints[i - 1]), at(joints[i]));
        return length;
    }
    static void move(Dag_node* node, const Point& to) {
        DagTransform transform = DAG_transform_get(node);
        // The goal goes into the node's own translation, so it is a world position only where the
        // parents add nothing. Rotation and the rest of the transform are kept.
        std::copy_n(to.data(), 3, transform.translation);
        DAG_transform_set(node, transform);
        // Only announces the change; the chain is solved in the update. Tests call move alone when
        // several changes belong in one update or when the update has to fall outside a step.
        MSG_send_dag_modified(node);
    }
    static void moveAndUpdate(Dag_node* node, const Point& to) {
        move(node, to);
        MSG_send_update();
    }
    static std::vector<double> pose(const Joints& joints) {
        std::vector<double> angles;
        // Three angles per joint in chain order. Translations are left out, so two equal poses may
        // still lie in different places.
        for (const Dag_node* joint : joints)
            for (const double angle : DAG_transform_get(joint).rotation) angles.push_back(angle);
        return angles;
    }

    // Google Test makes a new fixture object for each test, so each one starts from this seed,
    // whatever ran before it.
    std::mt19937 m_random{5};
    int m_made = 0;
};

TEST_F(HandlesAtWork, SingleChainsReachWhatTheyCan) {
    for (int round = 0; round < 27; ++round) {
        SCOPED_TRACE(round);
        // The rounds go from 4 joints up to 30.
        const Joints joints = makeChain(4 + round, make(("body" + std::to_string(round)).c_str()));
        const IK_handle* handle = IK_handle_create(joints.front(), joints.back(), IK_SINGLE);
        ASSERT_TRUE(handle);
        EXPECT_LT(distance(at(handle->node), at(joints.back())), 1e-9);
        const std::vector<double> rest = pose(joints);
        MSG_send_update();
        EXPECT_EQ(pose(joints), rest) << "nothing has moved";

        const double length = lengthOf(joints);
        const Point root = at(joints.front());
        for (int i = 0; i < 5; ++i) {
            // Between 0.4 and 0.95 of the full length from the root, the goal is within reach but
            // never needs a fully straight chain.
            const Point goal = root + anyDirection() * (length * between(0.4, 0.95));
            moveAndUpdate(handle->node, goal);
            ASSERT_LT(distance(at(joints.back()), goal), 1e-9 * length);
            const std::vector<double> before = pose(joints);
            // Many poses reach nearly the same goal. A step of 1e-5 of the length may turn no
            // joint by more than 2 degrees, which rules out a jump to a different pose.
            moveAndUpdate(handle->node, goal + anyDirection() * (1e-5 * length));
            ASSERT_THAT(pose(joints), testing::Pointwise(testing::DoubleNear(2), before)) << "a small step";
        }
        const Vector away = anyDirection();
        // Three lengths away is out of reach: the chain stretches towards the goal and ends one
        // length from the root. The handle node does not stay at the goal either, but is put back
        // to the chain's end.
        moveAndUpdate(handle->node, root + away * (3 * length));
        EXPECT_LT(distance(at(joints.back()), root + away * length), 1e-3 * length);
        EXPECT_LT(distance(at(joints.back()), at(handle->node)), 1e-9 * length) << "back to the hand";
    }
}

/// A straight chain is pulled to no side when its goal comes near on the same line.
TEST_F(HandlesAtWork, ChainsFoldAgainOnceTheyWereStretched) {
    for (const IK_Kind kind : {IK_SINGLE, IK_MULTI}) {
        Joints joints;
        for (int i = 0; i < 4; ++i) {
            joints.push_back(make("joint", i ? joints.back() : nullptr));
            AN_make_joint(joints.back());
            DagTransform transform;
            // The first joint sits at the origin and three links of 2 follow, so the reach is 6.
            // All bends are about z, which keeps the chain in one plane.
            transform.translation[0] = i ? 2 : 0;
            transform.rotation[2] = i % 2 ? 30 : -20;
            DAG_transform_set(joints.back(), transform);
            std::copy_n(transform.rotation, 3, AN_get_joint(joints.back())->rotation.rest);
        }
        const IK_handle* handle = IK_handle_create(joints.front(), joints.back(), kind);
        // Each far goal is followed by a near one on the same line but on the other side of the
        // root: 100 leaves the chain straight before -2 asks it to fold, and -100 does so before
        // 2.
        for (const double goal : {100., -2., 3., -100., 2., -1.}) {
            moveAndUpdate(handle->node, {goal, 0, 0});
            // Far goals are cut to the reach, 100 to 6 and -100 to -6; nearer ones have to be met
            // as they are.
            const double reached = std::clamp(goal, -6., 6.);
            EXPECT_LT(distance(at(joints.back()), {reached, 0, 0}), 1e-5) << kind << ' ' << goal;
        }
    }
}

/// What a hand is held to may itself depend on the arm.
TEST_F(HandlesAtWork, HandsReachForTheirOwnShoulder) {
    for (const IK_Kind kind : {IK_SINGLE, IK_MULTI}) {
        const Joints joints = makeChain(6, nullptr);
        Dag_node* neck = make("neck");
        const IK_handle* hand = IK_handle_create(joints.front(), joints.back(), kind);
        // The hand's goal is the chain's own root, so the end joint has to fold all the way back
        // to where the chain begins.
        CN_make_constraint(CN_Kind::Point, hand->node, joints.front());
        MSG_send_update();
        EXPECT_LT(distance(at(joints.back()), at(joints.front())), 1e-6) << kind;
        CN_make_constraint(CN_Kind::Point, joints.front(), neck);
        // One update has to carry the neck's move through in order: first the root follows the
        // neck, then the hand follows the root, then the chain is solved. In any other order the
        // end would be left at an old place.
        moveAndUpdate(neck, {5, 6, 7});
        EXPECT_LT(distance(at(joints.back()), {5, 6, 7}), 1e-6) << kind;
    }
}

TEST_F(HandlesAtWork, NodesFollowChainsThatAreMovedOtherwise) {
    Dag_node* body = make("body");
    const Joints joints = makeChain(6, body);
    const IK_handle* handle = IK_handle_create(joints.front(), joints.back(), IK_SINGLE);
    DagTransform bent = DAG_transform_get(joints[2]);
    bent.rotation[2] += 25;
    // Here a joint is turned and the handle is left alone. The turn has to survive the update,
    // with the handle node moving to the chain's new end instead of pulling the chain back.
    edit([&] {
        DAG_transform_set(joints[2], bent);
        MSG_send_dag_modified(joints[2]);
        MSG_send_update();
    });
    EXPECT_EQ(DAG_transform_get(joints[2]), bent);
    EXPECT_LT(distance(at(joints.back()), at(handle->node)), 1e-9);
    // Moving the body carries the whole chain along, so no joint needs to turn and the handle node
    // travels with the end.
    moveAndUpdate(body, {3, 4, 5});
    EXPECT_EQ(DAG_transform_get(joints[2]), bent);
    EXPECT_LT(distance(at(joints.back()), at(handle->node)), 1e-9);

    // Held by something, the hand stays and the body moves.
    Dag_node* wall = make("wall");
    // The wall is put where the chain already ends, so the constraint itself asks for no movement;
    // only the body's move after it does.
    move(wall, at(joints.back()));
    ASSERT_TRUE(CN_make_constraint(CN_Kind::Point, joints.back(), wall));
    moveAndUpdate(body, {3.5, 4, 5});
    EXPECT_LT(distance(at(joints.back()), at(wall)), 1e-9);
    // The body moved by 0.5 while the end stayed at the wall, so the joints between them had to
    // turn.
    EXPECT_NE(DAG_transform_get(joints[2]), bent);
}

/// The chain has another way to reach the same place, which nobody asked for.
TEST_F(HandlesAtWork, PosesMadeByHandComeBackAfterChangesForGood) {
    for (const IK_Kind kind : {IK_SINGLE, IK_MULTI}) {
        SCOPED_TRACE(kind);
        Dag_node* body = make("body");
        const Joints joints = makeChain(6, body);
        ASSERT_TRUE(IK_handle_create(joints.front(), joints.back(), kind));
        MSG_send_update();
        const std::vector<double> before = pose(joints);
        edit([&] {
            DagTransform bent = DAG_transform_get(joints[2]);
            bent.rotation[2] += 25;
            DAG_transform_set(joints[2], bent);
            MSG_send_dag_modified(joints[2]);
            MSG_send_update();
        });
        const std::vector<double> after = pose(joints);
        for (int i = 0; i < 2; ++i) {
            // Pairs each way of travelling with the pose it must lead to, so undo and redo go
            // through the same checks in both rounds.
            for (const auto& [travel, expected] : {std::pair(&undo, before), std::pair(&redo, after)}) {
                travel();
                MSG_send_update();
                EXPECT_EQ(pose(joints), expected);
                // These two moves are made outside of edit and cancel each other out. The
                // comparison after them is exact: solving anew must not drift or settle on another
                // pose, and the next undo or redo must still find its step.
                moveAndUpdate(body, {1, 2, 3});
                moveAndUpdate(body, {0, 0, 0});
                EXPECT_EQ(pose(joints), expected);
            }
        }
    }
}

TEST_F(HandlesAtWork, HandsThatShareASpineReachTogether) {
    Dag_node* body = make("body");
    // Both arms branch off the last spine joint, and both handles start at the first one, so the
    // three spine joints are shared and turning them for one hand shifts the other.
    const Joints spine = makeChain(3, body), left = makeChain(5, spine.back()),
                 right = makeChain(4, spine.back());
    const IK_handle* one = IK_handle_create(spine.front(), left.back(), IK_MULTI);
    const IK_handle* other =
        IK_handle_create(spine.front(), right.back(), IK_MULTI, {.position = true, .orientation = true});
    ASSERT_TRUE(one && other);
    const Point leftGoal = at(left.back()) + Vector(-0.7, 0.5, 0.4);
    Dag_node* held = make("held");
    move(held, at(right.back()));
    ASSERT_TRUE(CN_make_constraint(CN_Kind::Point, right.back(), held));
    // Taken before anything moves: the other handle also keeps its orientation, so the right
    // hand's x axis has to match this one at the end.
    const Vector x = mo_lcl_axes_compute(other->node).axis(0);
    move(one->node, leftGoal);
    // Three updates run before the check, and the bounds are wider than the 1e-9 used for single
    // chains: 1e-5 for the places, 1e-2 for the axis.
    for (int i = 0; i < 3; ++i) MSG_send_update();
    EXPECT_LT(distance(at(left.back()), leftGoal), 1e-5);
    EXPECT_LT(distance(at(right.back()), at(held)), 1e-5);
    EXPECT_LT((mo_lcl_axes_compute(right.back()).axis(0) - x).length(), 1e-2);
}

TEST_F(HandlesAtWork, KeysMoveTheHandAndWhatHangsOnIt) {
    const Joints joints = makeChain(6, make("body"));
    const IK_handle* handle = IK_handle_create(joints.front(), joints.back(), IK_SINGLE);
    Dag_node* cup = make("cup");
    CN_make_constraint(CN_Kind::Point, cup, joints.back());
    const Point from = at(handle->node);
    for (int axis = 0; axis < 3; ++axis) {
        // One curve per axis, each falling by 0.8 from frame 1 to frame 20, so the hand travels
        // along a diagonal.
        Aa_ParamCurve* curve = AN_create_two_key_action(1, from[axis], 20, from[axis] - 0.8);
        ASSERT_EQ(Aa_channel_link(Aa_channel_create({ITEM_NODE, handle->node}, axis), curve, 1),
                  AA_Status::Ok);
    }
    for (int frame = 1; frame <= 20; ++frame) {
        AN_view_frame(static_cast<float>(frame));
        EXPECT_LT(distance(at(joints.back()), at(handle->node)), 1e-9) << frame;
        // Compared exactly: the cup must be placed after the chain is solved within the same
        // frame, or it would lag one frame behind.
        EXPECT_EQ(at(cup), at(joints.back())) << frame;
    }
    EXPECT_LT(distance(at(cup), from + Vector(-0.8, -0.8, -0.8)), 1e-5);
}

TEST_F(HandlesAtWork, AnythingOfItCanGoAndComeBack) {
    Dag_node* body = make("body");
    const Joints joints = makeChain(5, body);
    IK_handle* handle = nullptr;
    Dag_node* cup = make("cup");
    edit([&] {
        handle = IK_handle_create(joints.front(), joints.back(), IK_SINGLE);
        CN_make_constraint(CN_Kind::Point, cup, joints.back());
        // The update belongs to the step, so undo and redo can restore the solved angles as they
        // were, and the poses below can be compared with no tolerance.
        MSG_send_update();
    });
    const std::vector<double> before = pose(joints);
    const Point start = at(cup);
    edit([&] { moveAndUpdate(handle->node, at(handle->node) + Vector(-0.5, 0.3, 0.2)); });
    const std::vector<double> after = pose(joints);
    const Point end = at(cup);
    ASSERT_NE(after, before);
    for (int i = 0; i < 2; ++i) {
        undo();
        MSG_send_update();
        EXPECT_EQ(pose(joints), before);
        EXPECT_EQ(at(cup), start);
        redo();
        MSG_send_update();
        EXPECT_EQ(pose(joints), after);
        EXPECT_EQ(at(cup), end);
    }
    // An update outside of the step leaves nothing in it to bring back: the chain follows again.
    const Point there = at(handle->node);
    edit([&] { move(handle->node, there + Vector(0.4, 0, 0)); });
    MSG_send_update();
    undo();
    MSG_send_update();
    EXPECT_LT(distance(at(joints.back()), there), 1e-9);
    EXPECT_LT(distance(at(cup), there), 1e-9);
    // The angles come from a new solve and not from the undo record, so they agree with the old
    // ones only closely.
    EXPECT_THAT(pose(joints), testing::Pointwise(testing::DoubleNear(1e-6), after));
    // Going back over the recorded step and forward again restores the exact angles, which the
    // equality checks in the loop below depend on.
    undo();
    redo();

    // Takes the handle node, the chain's root, middle and end, the node that follows, and the
    // parent of them all. Each pass ends with an undo, so the next part is deleted from the same
    // scene.
    for (Dag_node* part : {handle->node, joints[0], joints[2], joints[4], cup, body}) {
        edit([&] {
            DAG_delete_node(part);
            MSG_send_update();
        });
        MSG_send_update();
        undo();
        MSG_send_update();
        EXPECT_EQ(pose(joints), after);
        EXPECT_EQ(at(cup), end);
        redo();
        undo();
        // Equal poses alone would not show that the links work again. After the part has come
        // back, the handle has to move the chain, and the chain the cup.
        const Point goal = end + Vector(0.1, 0, 0);
        edit([&] { moveAndUpdate(handle->node, goal); });
        EXPECT_LT(distance(at(cup), goal), 1e-9);
        undo();
    }
    // The root goes first and the handle's node after it, both outside of edit. Nothing is
    // compared here; the calls and the updates between them just have to get through.
    DAG_delete_node(joints[0]);
    MSG_send_update();
    DAG_delete_node(handle->node);
    MSG_send_update();
}

TEST_F(HandlesAtWork, PicksTellWhatMovesAlong) {
    const Joints joints = makeChain(5, make("body"));
    const IK_handle* handle = IK_handle_create(joints.front(), joints.back(), IK_SINGLE);
    Dag_node* cup = make("cup");
    CN_make_constraint(CN_Kind::Point, cup, joints.back());
    // Answers for the handle node, a joint inside the chain and the cup, in that order. Old picks
    // are dropped first, so each answer depends on one picked node, and the flags are sent before
    // they are read.
    const auto related = [&](Dag_node* picked) {
        PK_unpick_all();
        PK_pick_item(ITEM_NODE, picked, DAG_get_parent(picked));
        dag_send_pick_flags_modified();
        return std::array{DAG_is_pick_related(handle->node), DAG_is_pick_related(joints[1]),
                          DAG_is_pick_related(cup)};
    };
    EXPECT_THAT(related(handle->node), testing::ElementsAre(true, true, true));
    // Picking the end joint marks what follows it, the handle node and the cup, but not a joint
    // further up the chain.
    EXPECT_THAT(related(joints.back()), testing::ElementsAre(true, false, true));
    // The cup only follows, so nothing depends on it.
    EXPECT_THAT(related(cup), testing::ElementsAre(false, false, false));
    PK_unpick_all();
}

TEST_F(HandlesAtWork, CopiedChainsHaveHandlesOfTheirOwn) {
    Dag_node* body = make("body");
    const Joints joints = makeChain(5, body);
    const IK_handle* handle = IK_handle_create(joints.front(), joints.back(), IK_SINGLE);
    Dag_node* copy = nullptr;
    edit([&] {
        copy = DAG_copy_node(body);
        DAG_insert_beside(body, copy);
        move(copy, {0, 0, 9});
        DAG_insert_below(make("part"), DAG_copy_node(joints[2]));  // without the root there is no handle
        MSG_send_update();
    });
    // The original and the full copy have one handle each; the branch copied from joints[2] adds
    // none.
    ASSERT_EQ(IK_collect_world_handles().size(), 2U);
    const std::vector<IK_handle*> handles = IK_collect_branch_handles(copy);
    ASSERT_EQ(handles.size(), 1U);
    EXPECT_LT(distance(at(handles[0]->node), at(handle->node) + Vector(0, 0, 9)), 1e-9);
    const Point goal = at(handles[0]->node) + Vector(-0.3, 0, 0.2);
    moveAndUpdate(handles[0]->node, goal);
    EXPECT_LT(distance(at(handles[0]->end_effector), goal), 1e-9);
    undo();
    EXPECT_EQ(IK_collect_world_handles().size(), 1U);
    redo();
    // Compares pointers: redo brings back the same handle and does not make a new one.
    EXPECT_EQ(IK_collect_branch_handles(copy), handles);
}

TEST_F(HandlesAtWork, ChainsLieOnTheirCurve) {
    const Joints joints = makeChain(5, nullptr);
    Dag_node* curve = DAG_new_spline_node(scene_test::newSpline(), "curve");
    DAG_insert_below(make("group"), curve);
    // A spline handle is refused when no curve is given.
    EXPECT_EQ(IK_handle_create(joints[0], joints[4], IK_SPLINE), nullptr);
    IK_handle* handle = IK_handle_create(joints[0], joints[4], IK_SPLINE, {}, curve);
    ASSERT_TRUE(handle);
    IK_handle* start = IK_one_joint_handle_new(joints[0], curve);
    ASSERT_TRUE(start);
    // One joint can have only one such handle on the curve, so the second request fails.
    EXPECT_EQ(IK_one_joint_handle_new(joints[0], curve), nullptr);
    MSG_send_update();
    // Compares two readings of the chain's place. With the start handle on, it comes from that
    // handle; with it off, it has to be found from where the root joint lies. They agree only if
    // the update really put the root on the curve.
    const auto expectOnCurve = [&] {
        const auto place = IK_spline_chain_position(handle);
        ASSERT_TRUE(place);
        IK_handle_set_disabled(start, true);
        const auto measured = IK_spline_chain_position(handle);
        ASSERT_TRUE(measured) << "the root lies there";
        EXPECT_NEAR(place->percent, measured->percent, 1e-3);
        IK_handle_set_disabled(start, false);
    };
    expectOnCurve();
    // The x of the start handle's node is the percentage along the curve, not a position in space.
    moveAndUpdate(start->node, {30, 0, 0});
    EXPECT_NEAR(IK_spline_chain_position(handle)->percent, 30, 1e-9);
    expectOnCurve();
    // Moves the curve through its parent and leaves the handles untouched, so the chain has to
    // notice a change further up.
    moveAndUpdate(DAG_get_parent(curve), {0, 7, 0});
    expectOnCurve();
    // Switching the chain's handle off takes the start handle with it, and switching the start
    // handle on brings the chain's handle back.
    IK_handle_set_disabled(handle, true);
    EXPECT_TRUE(start->isDisabled);
    EXPECT_FALSE(IK_spline_chain_twist(handle));
    IK_handle_set_disabled(start, false);
    EXPECT_FALSE(handle->isDisabled);

    edit([&] { DAG_delete_node(curve); });
    EXPECT_FALSE(IK_world_has_handles());
    for (int i = 0; i < 2; ++i) {
        undo();
        EXPECT_EQ(IK_collect_world_handles().size(), 2U);
        // A different value in each round, 60 and then 61, so the chain really has to move after
        // each undo.
        moveAndUpdate(start->node, {60. + i, 0, 0});
        expectOnCurve();
        // Only the first round redoes the deletion, so the test ends with the curve in place.
        if (i == 0) redo();
    }
}

TEST_F(HandlesAtWork, GoOnInAnotherScene) {
    // The chain, its handle and the constraint are built while the other universe is current, and
    // no update runs before the merge. The pointers are used again after that universe is freed,
    // so the merge has to take over the nodes themselves, with what ties them together.
    VO_Universe* other = VO_createUniverse_nostage();
    VO_setUniverse(other);
    Dag_node* body = DAG_new_node("body");
    DAG_insert_beside(VO_getWorld(), body);
    const Joints joints = makeChain(5, body);
    const IK_handle* handle = IK_handle_create(joints.front(), joints.back(), IK_SINGLE);
    Dag_node* cup = make("cup", body);
    CN_make_constraint(CN_Kind::Point, cup, joints.back());
    VO_setUniverse(m_universe);
    ASSERT_TRUE(mergeUniverseInto(other, m_universe, true));
    VO_freeUniverse(&other, false);
    const Point goal = at(joints.back()) + Vector(-0.5, 0, 0.5);
    moveAndUpdate(handle->node, goal);
    EXPECT_LT(distance(at(joints.back()), goal), 1e-9);
    EXPECT_LT(distance(at(cup), goal), 1e-9);
}

TEST_F(HandlesAtWork, ChainsMustBeFree) {
    const Joints joints = makeChain(9, nullptr);
    // The end has to lie below the root, so a reversed pair is refused, and so is a single joint
    // given as both.
    EXPECT_EQ(IK_handle_create(joints[4], joints[2], IK_SINGLE), nullptr);
    EXPECT_EQ(IK_handle_create(joints[2], joints[2], IK_SINGLE), nullptr);
    AN_get_joint(joints[1])->moves = 0xF;
    EXPECT_EQ(IK_handle_create(joints[1], joints[4], IK_SINGLE), nullptr) << "the root shifts";
    IK_handle* middle = IK_handle_create(joints[2], joints[5], IK_SINGLE);
    ASSERT_TRUE(middle);
    EXPECT_EQ(AN_get_joint(joints[2])->limited, 7U);
    // Four requests that overlap the chain from 2 to 5: one ends at the same joint, one runs right
    // through it, one starts inside it and one lies within it. Neither kind may share these
    // joints.
    EXPECT_EQ(IK_handle_create(joints[0], joints[5], IK_MULTI), nullptr);
    EXPECT_EQ(IK_handle_create(joints[0], joints[7], IK_MULTI), nullptr);
    EXPECT_EQ(IK_handle_create(joints[3], joints[7], IK_SINGLE), nullptr);
    EXPECT_EQ(IK_handle_create(joints[2], joints[4], IK_MULTI), nullptr);
    EXPECT_THAT(IK_handles_through(joints[3]), testing::ElementsAre(middle));
    // Without a root, the handle looks for one itself, going up from joints[8] until it meets the
    // end of the other chain.
    IK_handle* next = IK_handle_create(nullptr, joints[8], IK_SINGLE);
    ASSERT_TRUE(next);
    EXPECT_EQ(next->root, joints[5]) << "where the other one ends";
    EXPECT_TRUE(IK_handle_set_root(next, joints[6]));
    EXPECT_FALSE(IK_handle_set_root(next, joints[5])) << "never longer";
    // Chains may touch at their ends: this one stops at joints[2], where the middle one begins.
    // joints[1] shifts, but that only rules it out as a root.
    EXPECT_TRUE(IK_handle_create(joints[0], joints[2], IK_MULTI));
    // Joints 5 and 8 each end a single chain, and 3 and 6 end none, so both pairs match. Joint 2
    // ends a multi chain and so differs from 5; of 3 and 5, only one is an end.
    EXPECT_TRUE(IK_joints_match(joints[5], joints[8]));
    EXPECT_TRUE(IK_joints_match(joints[3], joints[6]));
    EXPECT_FALSE(IK_joints_match(joints[2], joints[5])) << "of another kind";
    EXPECT_FALSE(IK_joints_match(joints[3], joints[5]));
}

}  // namespace
