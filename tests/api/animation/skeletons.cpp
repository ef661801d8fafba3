// Joints, IK handles and constraints as programs use them.
#include <gmock/gmock.h>
#include <algorithm>

#include <cmath>

#include "../nodes.h"
#include "vorel/VoAimConstraint.h"
#include "vorel/VoChannel.h"
#include "vorel/VoCurve.h"
#include "vorel/VoCurveNode.h"
#include "vorel/VoIKHandle.h"
#include "vorel/VoIKHandleNode.h"
#include "vorel/VoIterator.h"
#include "vorel/VoJoint.h"
#include "vorel/VoList.h"
#include "vorel/VoOrientationConstraint.h"
#include "vorel/VoParamAction.h"
#include "vorel/VoPerformance.h"
#include "vorel/VoPlayFrame.h"
#include "vorel/VoPointConstraint.h"
#include "vorel/VoUndo.h"

namespace {

using testing::ElementsAre;
using Joint = std::unique_ptr<VoJoint>;
using Place = std::array<double, 3>;

// Builds a chain of six jointed bones for each test and checks how IK handles and constraints
// behave on it when nodes move, play back, are deleted or are undone. Most tests span some of the
// joints with a handle, or tie a group to another node, then move one side and compare world
// positions through at() and distance(). The last bone, hand(), is the usual end of the chain and
// the usual target. Wrappers such as joints and handles go stale when their object is deleted, so
// tests fetch new ones after an undo or a removal.
class SkeletonsOfPrograms : public Nodes {
 protected:
    SkeletonsOfPrograms() {
        for (int i = 0; i < 6; ++i) {
            // Each bone hangs under the one before it, so turning or moving one carries all the
            // later ones. The parent is read from bones.back() before push_back adds the new bone.
            bones.push_back(make(("bone" + std::to_string(i)).c_str(), i ? bones.back().get() : nullptr));
            VoGroupNode& bone = *bones.back();
            EXPECT_EQ(bone.addJoint(), kSuccess);
            bone.setTranslation(i ? 2 : 0, 0, 0);
            // The turns add up down the chain to -25, 25, 0, 50, 25 and 75 degrees. Bone 1
            // therefore lies 25 degrees below the x axis and bone 2 is back on it, at x = 4 cos
            // 25, about 3.63. That leaves bones 0 to 2 bent, with their ends on the x axis.
            bone.setRotation(0, 0, i % 2 ? 50 : -25);
            joints.emplace_back(bone.joint());
            // The same numbers as the node's own rotation and translation, so the chain starts out
            // in its rest pose.
            const double rest[3] = {0, 0, i % 2 ? 50. : -25.}, shift[3] = {i ? 2. : 0., 0, 0};
            EXPECT_EQ(joints.back()->setRestPose(rest, shift), kSuccess);
        }
    }
    static Place at(const VoDagNode& node) {
        Place place;
        node.rotatePivot(place[0], place[1], place[2]);
        return place;
    }
    static double distance(const Place& a, const Place& b) {
        return std::hypot(a[0] - b[0], a[1] - b[1], a[2] - b[2]);
    }
    VoDagNode& hand() const { return *bones.back(); }
    std::vector<Group> bones;
    std::vector<Joint> joints;
};

/// The leaf of an instanced shape is a node of the step that made it.
TEST_F(SkeletonsOfPrograms, ALeafThatUndoTakesAwayTakesItsConstraintsAlong) {
    const double from[3] = {}, to[3] = {1, 0, 0};
    VoCurve line;
    VoCurveNode shape;
    ASSERT_EQ(line.createLine(from, to), kSuccess);
    ASSERT_EQ(shape.create(&line), kSuccess);
    {
        // The scope keeps the step to the instancing; the constraint further down is made outside
        // it.
        const VoUndoStep step("Instance");
        VoDagNode::VoCopyOptions options;
        options.setInstanceCopy(true);
        const std::unique_ptr<VoDagNode> instance(shape.copyObject(&options));
        ASSERT_NE(instance, nullptr);
    }
    // Of the two nodes that now share the curve, this has to be the instance's leaf: the undo
    // below must take it away together with the constraint.
    const std::unique_ptr<VoCurveNode> leaf(line.curveNode());
    const std::unique_ptr<VoGroupNode> group(leaf->parentNode());
    ASSERT_NE(group, nullptr);
    VoPointConstraint hold;
    ASSERT_EQ(hold.create(leaf.get(), &hand()), kSuccess);
    VoUndo::undo();

    // Asked again after the undo, the curve must still have a node, the one it had before it was
    // instanced.
    const std::unique_ptr<VoCurveNode> alone(line.curveNode());
    ASSERT_NE(alone, nullptr);
    EXPECT_EQ(std::unique_ptr<VoConstraint>(alone->firstConstraint()), nullptr) << "it was never held";
    VoUndo::clear();
    EXPECT_FALSE(VoIsValid(&hold));
    // Moves the target of the constraint that is gone. Nothing is expected afterwards; the move
    // merely has to get through without the constraint.
    bones.front()->setTranslation(5, 0, 0);
}

/// What is no chain any more lies in no plane, and a file couldn't tell in which one it lay.
TEST_F(SkeletonsOfPrograms, AHandThatWasTakenOffMovesItsNodeButTurnsItNoMore) {
    VoIKHandle arm;
    ASSERT_EQ(arm.createSingle(joints.front().get(), joints.back().get()), kSuccess);
    // Tilts the chain out of the xy plane, so that the handle's rotation belongs to a plane in
    // general position when the hand is taken off.
    bones.front()->setRotation(70, 10, 70);
    const std::unique_ptr<VoIKHandleNode> grip(arm.handleNode());
    const Group shelf = make("shelf");
    // The hand leaves the chain here. Both rotations are read after this, so they compare the
    // handle before and after the shelf moves, not before and after the chain breaks.
    ASSERT_EQ(shelf->addChildNode(&hand()), kSuccess);
    Place before, after;
    grip->rotation(before[0], before[1], before[2]);
    shelf->setTranslation(3, 4, 5);
    EXPECT_LT(distance(at(*grip), at(hand())), 1e-9);
    grip->rotation(after[0], after[1], after[2]);
    // distance() takes the three angles as if they were a place: any angle that changes by more
    // than 1e-9 fails.
    EXPECT_LT(distance(before, after), 1e-9);
}

TEST_F(SkeletonsOfPrograms, AHandIsMovedByKeysWithWhatItHolds) {
    VoIKHandle arm;
    ASSERT_EQ(arm.createSingle(joints.front().get(), joints.back().get()), kSuccess);
    const std::unique_ptr<VoIKHandleNode> grip(arm.handleNode());
    EXPECT_LT(distance(at(*grip), at(hand())), 1e-9);
    const Group cup = make("cup");
    VoPointConstraint hold;
    ASSERT_EQ(hold.create(cup.get(), &hand()), kSuccess);
    // A new constraint has weight 2. The averages in WhatIsConstrainedFollowsEachChangeAtOnce rest
    // on that.
    EXPECT_EQ(hold.weight(), 2);

    // The keys start from where the handle stands now, so frame 1 is the untouched pose and frame
    // 10 lies 1.5 lower on each axis.
    const Place from = at(*grip);
    for (int axis = 0; axis < 3; ++axis) {
        VoParamAction action;
        action.addKeyframe(1, from[static_cast<size_t>(axis)]);
        action.addKeyframe(10, from[static_cast<size_t>(axis)] - 1.5);
        VoChannel channel;
        // The handle and the constraint both turn the action down, and it has to stay usable,
        // since the handle's node is given the same one right after.
        EXPECT_EQ(channel.create(&arm, axis, &action), kFailure) << "the node is what can be animated";
        EXPECT_NE(VoChannel().create(&hold, 0, &action), kSuccess);
        ASSERT_EQ(channel.create(grip.get(), axis, &action), kSuccess);
    }
    {
        VoPlayFrame player;
        for (int frame = 1; frame <= 10; ++frame) {
            ASSERT_EQ(player.viewFrame(frame, true), kSuccess);
            // Two followers are checked in each frame: the chain must reach the moved handle, and
            // the cup must sit on the hand that the chain has just moved.
            EXPECT_LT(distance(at(hand()), at(*grip)), 1e-9) << frame;
            EXPECT_LT(distance(at(*cup), at(hand())), 1e-12) << frame;
        }
    }
    EXPECT_LT(distance(at(*cup), {from[0] - 1.5, from[1] - 1.5, from[2] - 1.5}), 1e-5);

    const Place end = at(*cup);
    // Without constraints, playback still solves the chain: the hand returns to its place of frame
    // 1 while the cup stays exactly where it was. Once the player is gone, the cup follows.
    VoPerformance::setConstraintsDuringPlayback(false);
    {
        VoPlayFrame player;
        player.viewFrame(1, true);
        EXPECT_LT(distance(at(hand()), from), 1e-5);
        EXPECT_EQ(at(*cup), end);
    }
    EXPECT_LT(distance(at(*cup), from), 1e-5) << "it catches up";
    // The setting belongs to the class and outlasts the test. No ASSERT stands between switching
    // it off and on again, so a failed check can't skip this.
    VoPerformance::setConstraintsDuringPlayback(true);

    {
        // One step for both deletions, so that a single undo brings back the handle and the
        // constraint and a single redo removes both.
        const VoUndoStep step("Drop it all");
        EXPECT_EQ(arm.deleteObject(), kSuccess);
        EXPECT_EQ(hold.deleteObject(), kSuccess);
    }
    EXPECT_FALSE(VoIsValid(&arm));
    EXPECT_FALSE(VoIsValid(&hold));
    VoUndo::undo();
    // The old wrappers are invalid, so the restored handle is looked up from the joint it ends at,
    // and the constraint from the cup it moves.
    const std::unique_ptr<VoIKHandle> back(joints.back()->endEffectorHandle());
    ASSERT_TRUE(back);
    EXPECT_TRUE(std::unique_ptr<VoConstraint>(cup->firstConstraint()));
    VoUndo::redo();
    EXPECT_FALSE(std::unique_ptr<VoIKHandle>(joints.back()->endEffectorHandle()));
    EXPECT_FALSE(std::unique_ptr<VoConstraint>(cup->firstConstraint()));
}

TEST_F(SkeletonsOfPrograms, JointsThatAreNoneAnyMoreHoldNoChain) {
    VoIKHandle arm;
    ASSERT_EQ(arm.createSingle(joints.front().get(), joints.back().get()), kSuccess);
    const Place rest = at(hand());
    hand().removeJoint();
    double x, y, z;
    const std::unique_ptr<VoDagNode> node(arm.handleNode());
    node->translation(x, y, z);
    // With the last joint gone there is no chain to solve, so moving the handle by 1 must leave
    // the hand where it was.
    node->setTranslation(x - 1, y, z);
    EXPECT_LT(distance(at(hand()), rest), 1e-12);
    hand().addJoint();
    // joints.back() stood for the joint that was removed. The new one is fetched from the node,
    // and it doesn't inherit the old handle.
    const Joint again(hand().joint());
    EXPECT_FALSE(std::unique_ptr<VoIKHandle>(again->endEffectorHandle()));
    EXPECT_EQ(arm.deleteObject(), kSuccess);
}

/// The step that deleted its joints is forgotten with the handle, and they are freed with that step.
TEST_F(SkeletonsOfPrograms, AHandleMayGoForGoodAfterItsChain) {
    VoIKHandle arm;
    ASSERT_EQ(arm.createSingle(joints.front().get(), joints.back().get()), kSuccess);
    {
        const VoUndoStep step("Delete the bones");
        // The other bones are below the first one and go with it, so the handle loses its whole
        // chain in a step that could still be undone.
        bones.front()->deleteObject();
    }
    // This deletion is in no undo step, unlike the one in AHandIsMovedByKeysWithWhatItHolds. It is
    // final, and nothing remains to be undone.
    EXPECT_EQ(arm.deleteObject(), kSuccess);
    EXPECT_FALSE(VoUndo::canUndo());
}

TEST_F(SkeletonsOfPrograms, ConstraintsHaveFieldsThatNothingDrives) {
    const Group a = make("a"), b = make("b");
    VoPointConstraint point;
    ASSERT_EQ(point.create(a.get(), b.get()), kSuccess);
    point.setWeight(1);
    EXPECT_EQ(point.sampleChannel(0), 1);
    point.setOn(false);
    EXPECT_EQ(point.sampleChannel(1), 0);
    // Starts as true, so the false expected below must have been written by the call.
    bool isOn = true;
    EXPECT_EQ(point.globalParam("Weight", isOn), kSuccess);
    EXPECT_FALSE(isOn);
    EXPECT_EQ(point.setLocalParam("Use", true), kSuccess);
    const std::unique_ptr<VoList> fields(point.globalParamList());
    ASSERT_TRUE(fields);
    // Field 0 can be sampled, as above, but an expression can't be attached to it.
    EXPECT_NE(VoChannel().create(&point, 0, "frame"), kSuccess);
}

TEST_F(SkeletonsOfPrograms, ConstraintsAreSetUpAsAsked) {
    const Group a = make("a"), b = make("b");
    VoPointConstraint point;
    // Each refused create has an error number of its own: 13001 for a node tied to itself, 13004
    // for a uv position on a group. Both leave the constraint uncreated, so the same object can be
    // used for the create that succeeds.
    EXPECT_EQ(point.create(a.get(), a.get()), kInvalidArgument);
    EXPECT_EQ(VoStatusHandler::statusErrorNumber(), 13001);
    double uv[2] = {0.5, 0.5}, values[3];
    EXPECT_EQ(point.create(a.get(), b.get(), uv), kInvalidArgument);
    EXPECT_EQ(VoStatusHandler::statusErrorNumber(), 13004);
    EXPECT_FALSE(VoIsValid(&point));

    const Node curve = wrap(DAG_new_spline_node(scene_test::newSpline(), "curve"), make("group").get());
    ASSERT_EQ(point.create(a.get(), curve.get(), uv), kSuccess);
    EXPECT_TRUE(point.isUVConstraint());
    // Overwritten to prove that uv() fills in both values. A curve has one parameter, so 0.5 comes
    // back and the second value is 0.
    uv[0] = uv[1] = 7;
    EXPECT_EQ(point.uv(uv), kSuccess);
    EXPECT_THAT(uv, ElementsAre(0.5, 0));
    // A negative weight is accepted and becomes 0. That leaves -1 free to mean that there is no
    // constraint to ask.
    EXPECT_EQ(point.setWeight(-2), kSuccess);
    EXPECT_EQ(point.weight(), 0);
    EXPECT_EQ(VoPointConstraint().weight(), -1);

    VoAimConstraint aim;
    // Differs from the next call in the last axis alone, so it is the out-of-range 4 that is
    // refused.
    EXPECT_EQ(aim.create(a.get(), b.get(), kAimAxisY, VoAimConstraintAxis(4)), kInvalidArgument);
    ASSERT_EQ(aim.create(a.get(), b.get(), kAimAxisY, kAimAxisY), kSuccess);
    const auto axes = [&] { return std::pair(aim.aimAxis(), aim.upAxis()); };
    // Aim and up axis can't be the same. Asking for Y and Y keeps the up axis and gives X and Y;
    // setting aim to Y then pushes up to Z; setting up to Y pushes aim back to X. In both setters
    // the axis just set wins.
    EXPECT_EQ(axes(), std::pair(kAimAxisX, kAimAxisY));
    EXPECT_EQ(aim.setAimAxis(kAimAxisY), kSuccess);
    EXPECT_EQ(axes(), std::pair(kAimAxisY, kAimAxisZ));
    EXPECT_EQ(aim.setUpAxis(kAimAxisY), kSuccess);
    EXPECT_EQ(axes(), std::pair(kAimAxisX, kAimAxisY));
    b->setTranslation(1, 2, 3);
    EXPECT_EQ(aim.at(values), kSuccess);
    EXPECT_THAT(values, ElementsAre(1, 2, 3));

    VoOrientationConstraint turn;
    ASSERT_EQ(turn.create(a.get(), b.get()), kSuccess);
    b->setRotation(0, 0, 90);
    // A quarter turn about z takes the target's x axis to (0, 1, 0), hence the 1 in the second
    // value.
    EXPECT_EQ(turn.goalX(values), kSuccess);
    EXPECT_NEAR(values[1], 1, 1e-12);
    // The list runs from the newest constraint to the oldest. newest and turn are two wrappers of
    // one constraint, so a change or a deletion through either shows in the other.
    const std::unique_ptr<VoConstraint> newest(a->firstConstraint()), next(newest->next());
    EXPECT_EQ(newest->type(), kOrientationConstraintType);
    EXPECT_EQ(next->type(), kAimConstraintType);
    EXPECT_EQ(next->asAimConstraintPtr()->aimAxis(), kAimAxisX);
    EXPECT_EQ(turn.setOn(false), kSuccess);
    EXPECT_FALSE(newest->on());
    EXPECT_EQ(newest->deleteObject(), kSuccess);
    EXPECT_FALSE(VoIsValid(&turn));
}

TEST_F(SkeletonsOfPrograms, WhatIsConstrainedFollowsEachChangeAtOnce) {
    const Group cup = make("cup"), hand = make("hand"), table = make("table");
    hand->setTranslation(10, 0, 0);
    table->setTranslation(30, 0, 0);
    VoPointConstraint held, stands;
    // The rows run in order, each on the state left by the one before. The place is the weighted
    // mean of the targets at 10 and 30: weights 2 and 2 give 20, weights 6 and 2 give (60 + 60) /
    // 8 = 15. Switching off drops a target but keeps its weight, so switching on gives 15 again. A
    // refused NAN changes nothing.
    const struct {
        std::function<VoStatusCode()> change;
        double x;
        VoStatusCode status = kSuccess;
    } steps[] = {{[&] { return held.create(cup.get(), hand.get()); }, 10},
                 {[&] { return stands.create(cup.get(), table.get()); }, 20},
                 {[&] { return held.setWeight(6); }, 15},
                 {[&] { return held.setWeight(NAN); }, 15, kInvalidArgument},
                 {[&] { return held.setOn(false); }, 30},
                 {[&] { return held.setOn(true); }, 15},
                 {[&] { return stands.deleteObject(); }, 10}};
    for (const auto& [change, x, status] : steps) {
        EXPECT_EQ(change(), status) << x;
        EXPECT_NEAR(at(*cup)[0], x, 1e-5);
    }
}

TEST_F(SkeletonsOfPrograms, AnElbowStaysCalmWhicheverAxisTheChainIsTwistedAbout) {
    VoIKHandle arm;
    ASSERT_EQ(arm.createSingle(joints[0].get(), joints[2].get()), kSuccess);
    const std::unique_ptr<VoIKHandleNode> grip(arm.handleNode());
    const Place start = at(*grip);  // straight ahead along x
    for (const auto order : {kRotationOrderX, kRotationOrderY, kRotationOrderZ}) {
        EXPECT_EQ(arm.setRotationOrder(order), kSuccess);
        Place before = at(*bones[1]);
        for (int i = 0; i < 100; ++i) {
            // The last step is 0.99 up and 0.495 aside, about 3.79 from the root. That is within
            // the reach of 4 of two bones of length 2, so the chain never has to stretch.
            grip->setWorldTranslation(start[0], start[1] + 0.01 * i, start[2] + 0.005 * i);
            const Place elbow = at(*bones[1]);
            // The handle moves by about 0.011 in a step. An elbow that moves by 0.05 or more has
            // flipped rather than followed.
            ASSERT_LT(distance(elbow, before), 0.05) << order << ", step " << i;
            before = elbow;
        }
        // Back to the start, so that the next rotation order is tried along the same path.
        grip->setWorldTranslation(start[0], start[1], start[2]);
    }
}

TEST_F(SkeletonsOfPrograms, HandlesHaveTheSettingsOfTheirKind) {
    VoIKHandle arm;
    ASSERT_EQ(arm.createSingle(joints[0].get(), joints[2].get()), kSuccess);
    EXPECT_EQ(arm.setGoalType(kGoalOrientation), kFailure);
    EXPECT_EQ(VoStatusHandler::statusErrorNumber(), 27006);
    // -1 stands for having no weight, as on a constraint that was never created. The multi-joint
    // handle below does have one, and takes a negative value as 0.
    EXPECT_EQ(arm.weight(), -1);
    const Place before = at(*bones[1]);
    for (const auto order : {kRotationOrderX, kRotationOrderY, kRotationOrderZ}) {
        EXPECT_EQ(arm.setRotationOrder(order), kSuccess);
        EXPECT_EQ(arm.rotationOrder(), order);
        VoUniverse::doUpdates(true);
        EXPECT_LT(distance(at(*bones[1]), before), 1e-6) << "the chain stays";
    }
    EXPECT_EQ(arm.setTwistType(kTwistLinear), kFailure);
    EXPECT_EQ(VoStatusHandler::statusErrorNumber(), 27017);
    // Handles have to be cleared away before the next kind is tried: the count of handles at the
    // first joint, at the end, allows for the spline ones alone.
    EXPECT_EQ(arm.deleteObject(), kSuccess);

    VoIKHandle reach;
    EXPECT_EQ(reach.createMulti(joints[0].get(), joints[5].get(), VoIKHandleGoalType(3)), kInvalidArgument);
    EXPECT_EQ(VoStatusHandler::statusErrorNumber(), 27001);
    ASSERT_EQ(reach.createMulti(joints[0].get(), joints[5].get(), kGoalPositionAndOrientation), kSuccess);
    EXPECT_EQ(reach.goalType(), kGoalPositionAndOrientation);
    EXPECT_EQ(reach.setGoalType(kGoalPosition), kSuccess);
    EXPECT_EQ(reach.goalType(), kGoalPosition);
    EXPECT_EQ(reach.setWeight(-1), kSuccess);
    EXPECT_EQ(reach.weight(), 0);
    EXPECT_EQ(reach.deleteObject(), kSuccess);

    Dag_node* const spline = DAG_new_spline_node(scene_test::newSpline(), "curve");
    DAG_insert_beside(VO_getWorld(), spline);
    const Node node(VoFriend::constructDagNode(spline));
    // The pointer for the root handle must be null on entry. Pointing anywhere, here at spine
    // itself, is refused with 27003; when null, it receives a second handle, which the test then
    // owns.
    VoIKHandle spine, *root = &spine;
    EXPECT_EQ(spine.createSpline(joints[0].get(), joints[5].get(), node->asCurveNodePtr(), root),
              kInvalidArgument);
    EXPECT_EQ(VoStatusHandler::statusErrorNumber(), 27003);
    root = nullptr;
    ASSERT_EQ(spine.createSpline(joints[0].get(), joints[5].get(), node->asCurveNodePtr(), root), kSuccess);
    const std::unique_ptr<VoIKHandle> start(root);
    ASSERT_TRUE(start);
    EXPECT_TRUE(spine.touchRootHandle());
    EXPECT_TRUE(start->oneJointHandle());
    EXPECT_EQ(spine.setTwistType(kTwistLevelEnds), kSuccess);
    EXPECT_EQ(spine.twistType(), kTwistLevelEnds);
    double value = 0;
    const std::unique_ptr<VoIKHandleNode> shift(start->handleNode());
    Place pivot{}, moved{};
    shift->rotatePivot(pivot[0], pivot[1], pivot[2]);
    shift->setRotatePivot(9, 9, 9);
    shift->rotatePivot(moved[0], moved[1], moved[2]);
    EXPECT_EQ(moved, pivot) << "it stands where the chain begins";
    // The x translation of the root handle's node is the chain's position along the curve: 25 here
    // is read back as the parametric value 25.
    shift->setTranslation(25, 0, 0);
    EXPECT_EQ(spine.splineChainPosition(&value), kPositionParametric);
    EXPECT_EQ(value, 25);

    struct : VoIterator {
        int func(VoObject* object) override {
            kinds.push_back(object->asIKHandlePtr()->solverType());
            return 0;
        }
        std::vector<int> kinds;
    } handles;
    // Starts as 1, so that the 0 expected below has to come from the iteration.
    int result = 1;
    EXPECT_EQ(joints[0]->applyIteratorToRootHandles(&handles, result), kSuccess);
    EXPECT_THAT(handles.kinds, ElementsAre(kSolverSpline, kSolverSpline));
    EXPECT_EQ(result, 0);
}

TEST_F(SkeletonsOfPrograms, JointsKeepWithinWhatTheirHandlesNeed) {
    VoJoint& knee = *joints[2];
    double min[3] = {-30, -30, -30}, max[3] = {30, 30, 30}, rest[3] = {45, 0, 0}, none[3] = {};
    // rotation() writes into the same three arrays that setRotation() read, so the later calls
    // work with what the joint stored.
    int stiffness[3] = {0, 50, 100};
    ASSERT_EQ(knee.setRestPose(rest, none), kSuccess);
    EXPECT_EQ(knee.setRotation(min, max, stiffness), kSuccess);
    EXPECT_EQ(knee.rotation(min, max, stiffness), kSuccess);
    // The limit of 30 was widened to take in the rest pose's 45 degrees about x. With that 45
    // stored, a minimum of 50 lies above the maximum and is refused.
    EXPECT_THAT(max, ElementsAre(45, 30, 30));
    min[0] = 50;
    EXPECT_EQ(knee.setRotation(min, max, stiffness), kInvalidArgument);
    EXPECT_EQ(VoStatusHandler::statusErrorNumber(), 29003);
    EXPECT_EQ(knee.assumeRestPose(), kSuccess);
    double x, y, z;
    bones[2]->rotation(x, y, z);
    EXPECT_EQ(x, 45);

    VoIKHandle arm;
    ASSERT_EQ(arm.createSingle(joints[1].get(), joints[4].get()), kSuccess);
    const double wide[2][3] = {{-180, -180, -180}, {180, 180, 180}};
    // The joint the chain starts at refuses limits from 0 to 45, 30 and 30 degrees, but accepts
    // -180 to 180 on each axis.
    EXPECT_EQ(joints[1]->setRotation(none, max, stiffness), kFailure);
    EXPECT_EQ(joints[1]->setRotation(wide[0], wide[1], stiffness), kSuccess);
    // shifts asks for translation along x alone, which a joint inside the chain refuses. The first
    // joint must keep some rotation; the knee may give up all of it.
    bool shifts[3] = {true}, turns[3] = {true, true, true}, still[3] = {};
    EXPECT_EQ(knee.setUseTransforms(shifts, turns), kFailure);
    EXPECT_EQ(VoStatusHandler::statusErrorNumber(), 29000);
    EXPECT_EQ(joints[1]->setUseTransforms(still, still), kFailure);
    EXPECT_EQ(VoStatusHandler::statusErrorNumber(), 29001);
    EXPECT_EQ(joints[1]->setUseLimits(still, still), kFailure);
    EXPECT_EQ(knee.setUseTransforms(still, still), kSuccess);
    EXPECT_EQ(knee.useTransforms(shifts, turns), kSuccess);
    EXPECT_FALSE(shifts[0] || turns[0]);

    // Refused while the knee is no character joint. The bulge attributes are accepted once it is
    // one.
    EXPECT_EQ(knee.setUseBulge(true), kFailure);
    EXPECT_EQ(knee.setCharJoint(true), kSuccess);
    EXPECT_EQ(knee.setCharJointLimits(0.5, 1.5, {}), kInvalidArgument);
    EXPECT_EQ(knee.setBulgeAttributes(1, 2, 3, {}, 4, 5, {}, {}, "biceps", 6), kSuccess);
    char name[20];
    int along = 0;
    // Null skips a value that isn't wanted. along is the sixth argument here and 5 was the sixth
    // one set, so the two lists must keep the same order.
    EXPECT_EQ(knee.bulgeAttributes(nullptr, nullptr, nullptr, nullptr, nullptr, &along, nullptr, nullptr,
                                   name, nullptr),
              kSuccess);
    EXPECT_STREQ(name, "biceps");
    EXPECT_EQ(along, 5);
}

}  // namespace
