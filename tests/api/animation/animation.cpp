// Animation as programs use it: keys, what actions make of them, and the fields that follow.
#include <filesystem>
#include <functional>

#include "../nodes.h"
#include "../own_stage.h"
#include "base/os/files.h"
#include "vorel/VoAnimatableExt.h"
#include "vorel/VoBlendCurve.h"
#include "vorel/VoBlendPoint.h"
#include "vorel/VoChannel.h"
#include "vorel/VoCluster.h"
#include "vorel/VoClusterMember.h"
#include "vorel/VoCurve.h"
#include "vorel/VoCurveCV.h"
#include "vorel/VoCurveNode.h"
#include "vorel/VoCurveOnSurface.h"
#include "vorel/VoEnvironment.h"
#include "vorel/VoIterator.h"
#include "vorel/VoKeyframe.h"
#include "vorel/VoList.h"
#include "vorel/VoMotionAction.h"
#include "vorel/VoOrientationConstraint.h"
#include "vorel/VoParamAction.h"
#include "vorel/VoParamItem.h"
#include "vorel/VoPerformance.h"
#include "vorel/VoPlayFrame.h"
#include "vorel/VoPointConstraint.h"
#include "vorel/VoShader.h"
#include "vorel/VoStatusHandler.h"
#include "vorel/VoSurface.h"
#include "vorel/VoSurfaceExt.h"
#include "vorel/VoSurfaceNode.h"
#include "vorel/VoTexture.h"
#include "vorel/VoUndo.h"
#include "vorel/VoViewFrame.h"
#include "vorel/VoWindow.h"

namespace {

using Key = std::unique_ptr<VoKeyframe>;

// Drives actions, keys, channels, expressions, constraints and playback through the Vo wrappers,
// and checks sampled numbers, status codes and whether wrappers are still valid. The usual path
// puts keys into a VoParamAction, ties it to a numbered field with VoChannel::create, then
// evaluates or shows a frame and reads the field back. Wrappers that calls hand out as pointers
// are put into unique_ptr, which frees the wrapper and not the object in the scene. The switches
// of VoPerformance are shared by the whole program, so tests that turn them set them again before
// they end.
class Animation : public Nodes {
 protected:
    static double x(const VoDagNode& node) { return node.sampleChannel(0); }
};

TEST_F(Animation, ActionsGoThroughTheirKeys) {
    VoParamAction action;
    // Without a first key there is no action yet, which is told by -1 and not by 0.
    EXPECT_EQ(action.numberOfKeyframes(), -1);
    const double times[] = {1, 3, 5}, values[] = {10, 30, 20};
    const VoTangentType linear[] = {kTangentLinear, kTangentLinear, kTangentLinear};
    ASSERT_EQ(action.addKeyframeRange(3, times, values, true, linear, linear), kSuccess);
    // times + 1 points at 3, where a key stands already. The call is refused and the three keys
    // remain.
    EXPECT_EQ(action.addKeyframeRange(1, times + 1, values), kInvalidArgument);
    EXPECT_EQ(VoStatusHandler::statusErrorNumber(), 37008);
    EXPECT_EQ(action.numberOfKeyframes(), 3);
    // Halfway from 10 to 30 is 20, and halfway from 30 to 20 is 25. Times 0 and 9 lie outside the
    // keys and get the value of the nearer end.
    for (const auto& [time, value] :
         {std::pair(1., 10.), {2, 20}, {3, 30}, {4, 25}, {5, 20}, {0, 10}, {9, 20}})
        EXPECT_NEAR(action.eval(time), value, 1e-4) << time;
    EXPECT_EQ(action.eval(2, VoTripleComponent(4)), 0);

    EXPECT_EQ(action.setExtrapTypePOST(kExtrapCycle), kSuccess);
    EXPECT_EQ(action.setExtrapTypePRE(VoActionExtrapType(6)), kInvalidArgument);
    EXPECT_EQ(action.extrapTypePRE(), kExtrapConstant);
    // The keys span 1 to 5, so a cycle is 4 long and time 6 shows what time 2 shows.
    EXPECT_NEAR(action.eval(6), 20, 1e-4);

    const std::unique_ptr<VoAction> copy(action.copy());
    // NAN compares false with any time, so a range made of it needs a refusal of its own; no key
    // may go.
    EXPECT_EQ(action.deleteKeyframeRange(NAN, NAN), kInvalidArgument);
    EXPECT_EQ(action.numberOfKeyframes(), 3);
    // The end of the range counts: the keys at 3 and 5 go, the one at 1 stays. The copy was made
    // before and still has its key at 3.
    EXPECT_EQ(action.deleteKeyframeRange(2, 5), kSuccess);
    EXPECT_EQ(action.numberOfKeyframes(), 1);
    EXPECT_NEAR(copy->eval(3), 30, 1e-4);
}

TEST_F(Animation, AnActionStaysWhicheverOfItsKeysGoes) {
    VoParamAction action;
    constexpr int kCount = 5000;  // more than were ever freed: every number is among them
    for (int i = 0; i < kCount; ++i) ASSERT_EQ(action.addKeyframe(i, i, false), kSuccess);
    // Stops with one key left, because deleting the last one would take the action along.
    for (int left = kCount; left > 1; --left) {
        ASSERT_EQ(action.numberOfKeyframes(), left);
        ASSERT_EQ(Key(action.firstKeyframe())->deleteObject(), kSuccess);
    }
    // The key that is left stands at 4999 with the value 4999, and time 0 before it gets that
    // value too.
    EXPECT_EQ(action.eval(0), kCount - 1);
}

TEST_F(Animation, LinesStayStraightWhenAKeyBetweenThemGoes) {
    VoParamAction action;
    for (const auto& [time, value] : {std::pair(0, 0), {1, 50}, {2, 90}, {10, 10}})
        ASSERT_EQ(action.addKeyframe(time, value, true, kTangentLinear, kTangentLinear), kSuccess);
    // The line now runs from (0, 0) to (2, 90), which makes 45 at time 1. Tangents that still
    // aimed at the deleted key would bend it.
    EXPECT_EQ(action.deleteKeyframeRange(1, 1), kSuccess);
    EXPECT_NEAR(action.eval(1), 45, 1e-4);
    const Key first(action.firstKeyframe()), second(first->next());
    EXPECT_EQ(second->setLocation(2), kSuccess) << "where it is";
    // Now (0, 0) and (10, 10) are neighbours, so time 4 gives 4.
    EXPECT_EQ(second->deleteObject(), kSuccess);
    EXPECT_NEAR(action.eval(4), 4, 1e-4);
}

TEST_F(Animation, KeysMakeNoActionInPlaceOfADeletedOne) {
    VoParamAction action;
    ASSERT_EQ(action.addKeyframe(0, 5), kSuccess) << "the first one makes it";
    // A second wrapper of the same action. Deleting through it must reach the first wrapper, which
    // then refuses new keys instead of starting another action as an unused wrapper would.
    const std::unique_ptr<VoObject> other(action.copyWrapper());
    other->deleteObject();
    EXPECT_EQ(action.addKeyframe(1, 5), kInvalidWrapper);
    EXPECT_FALSE(VoIsValid(&action));
}

TEST_F(Animation, ChannelsOfDeletedThingsAreNotMet) {
    VoParamAction action;
    action.addKeyframe(0, 5);
    const Group gone = make("gone"), here = make("here");
    VoChannel rests, drives;
    ASSERT_EQ(rests.create(gone.get(), 0, &action), kSuccess);
    ASSERT_EQ(drives.create(here.get(), 0, &action), kSuccess);
    // Leaves the deletion as the one step that undo can take back below.
    VoUndo::clear();
    {
        const VoUndoStep step("delete");
        gone->deleteObject();
    }
    // The channel of the deleted node is passed over in the walk, although its wrapper is still
    // here and the deletion can be undone. Asked for its object, that wrapper gives null.
    const std::unique_ptr<VoChannel> first(VoUniverse::firstChannel());
    EXPECT_TRUE(VoAreEqual(first.get(), &drives));
    EXPECT_EQ(VoUniverse::nextChannel(first.get()), nullptr);
    EXPECT_EQ(rests.animatedItem(), nullptr);
    ASSERT_TRUE(VoUndo::undo());
    // With the node back, its channel stands at the front again, as it was made first.
    EXPECT_TRUE(VoAreEqual(std::unique_ptr<VoChannel>(VoUniverse::firstChannel()).get(), &rests));
}

TEST_F(Animation, ChannelsAnswerWhatTheyDrive) {
    VoShader shader;
    VoEnvironment environment;
    ASSERT_EQ(shader.create(), kSuccess);
    ASSERT_EQ(environment.create(), kSuccess);
    VoTexture* made = nullptr;
    ASSERT_EQ(shader.addTexture("color", "Checker", &made), kSuccess);
    const std::unique_ptr<VoTexture> texture(made);
    VoParamAction action;
    action.addKeyframe(0, 0.5);
    // Ties the shared action to a field and asks the channel for the object behind it. The answer
    // is a new wrapper, so it is compared by type and by VoAreEqual and not by address.
    const auto expectDriven = [&](auto& object, int field) {
        VoChannel channel;
        ASSERT_EQ(channel.create(&object, field, &action), kSuccess);
        const std::unique_ptr<VoObject> driven(channel.animatedItem());
        ASSERT_TRUE(driven);
        EXPECT_EQ(driven->type(), object.type());
        EXPECT_TRUE(VoAreEqual(driven.get(), &object));
    };
    expectDriven(shader, kShaderColorRed);
    expectDriven(*texture, kTextureColorGainRed);
    expectDriven(environment, kEnvironmentBackgroundColorRed);
    VoCluster cluster;
    VoWindow window;
    cluster.create();
    make("member")->addToCluster(&cluster, 1);
    window.create(VoWindow::kWindowPerspective);
    // The temporary unique_ptr lives until the end of the whole statement, so the reference holds
    // throughout the call.
    expectDriven(*std::unique_ptr<VoClusterMember>(cluster.firstMember()), 0);
    expectDriven(window, 0);
}

TEST_F(Animation, CopiesOfAPathRunAlongTheSameCurve) {
    const double start[] = {0, 0, 0}, end[] = {10, 0, 0};
    VoCurve line;
    VoCurveNode path;
    line.createLine(start, end);
    ASSERT_EQ(path.create(&line), kSuccess);
    VoMotionAction action;
    ASSERT_EQ(action.create(&path), kSuccess);
    // The scene as text, taken before any copy. Copies share the path curve, so neither making nor
    // deleting one may show in the text.
    const std::string before = scene();
    const std::unique_ptr<VoAction> copy(action.copy());
    EXPECT_TRUE(
        VoAreEqual(std::unique_ptr<VoCurveNode>(copy->asMotionActionPtr()->motionCurve()).get(), &path));
    EXPECT_EQ(action.copyD(), kSuccess);
    EXPECT_EQ(scene(), before);
    copy->deleteObject();
    EXPECT_EQ(scene(), before);
}

TEST_F(Animation, KeysGoWithTheirAction) {
    const Group car = make("car");
    VoParamAction action;
    VoKeyframe first, last;
    ASSERT_EQ(action.addKeyframe(0, 0, first), kSuccess);
    ASSERT_EQ(action.addKeyframe(9, 1, last), kSuccess);
    ASSERT_EQ(VoChannel().create(car.get(), 0, &action), kSuccess);
    // The channel was the only one that used the action, so the action goes with it and the keys
    // go with the action. All three wrappers have to notice.
    EXPECT_EQ(car->deleteAnimation(), kSuccess);
    EXPECT_FALSE(VoIsValid(&action) || VoIsValid(&first) || VoIsValid(&last));
    EXPECT_EQ(last.setValue(3), kInvalidWrapper);
}

TEST_F(Animation, KeysMoveUnlessLocked) {
    VoParamAction action;
    VoKeyframe key;
    ASSERT_EQ(action.addKeyframe(1, 10, key), kSuccess);
    ASSERT_EQ(action.addKeyframe(5, 20), kSuccess);
    // kTangentUnchanged leaves the incoming side at the smooth type that the key got by default,
    // while the outgoing side becomes linear.
    EXPECT_EQ(key.setTangentTypes(kTangentUnchanged, kTangentLinear), kSuccess);
    VoTangentType in, out;
    EXPECT_EQ(key.tangentTypes(in, out), kSuccess);
    EXPECT_EQ(in, kTangentSmooth);
    EXPECT_EQ(out, kTangentLinear);

    // 120 is too steep and is stopped at 89; 30 is within bounds and stays.
    EXPECT_EQ(key.setOutTangent(120), kSuccess);
    EXPECT_NEAR(key.outTangent(), 89, 1e-3);
    EXPECT_EQ(key.setInTangent(30), kSuccess);
    EXPECT_NEAR(key.inTangent(), 30, 1e-3);
    EXPECT_EQ(key.setLocation(5), kFailure) << "another key stands there";
    // Moving from 1 to 7 passes the key at 5, so the order changes: the first key is now the one
    // at 5, and the last is this one with its value 10.
    EXPECT_EQ(key.setLocation(7), kSuccess);
    const Key first(action.firstKeyframe()), last(action.lastKeyframe());
    EXPECT_EQ(first->location(), 5);
    EXPECT_EQ(last->value(), 10);
    EXPECT_EQ(last->nextD(), kFailure);

    EXPECT_EQ(key.setLock(true), kSuccess);
    // Clears what earlier failures have left, so that the number read below comes from the locked
    // key.
    VoStatusHandler::clear();
    EXPECT_EQ(key.setLocation(8), kFailure);
    EXPECT_EQ(VoStatusHandler::statusErrorNumber(), 30000);
    EXPECT_EQ(key.setValue(8), kFailure);
    EXPECT_EQ(key.setInTangent(8), kFailure);
    EXPECT_EQ(key.value(), 10);

    // last and key are wrappers of the same key. The lock stops changes of place, value and
    // tangent, but not deletion.
    EXPECT_EQ(last->deleteObject(), kSuccess);
    EXPECT_FALSE(VoIsValid(&key)) << "all wrappers of a key hear that it is gone";
    EXPECT_EQ(first->deleteObject(), kSuccess);
    EXPECT_FALSE(VoIsValid(&action)) << "an action goes with its last key";
}

TEST_F(Animation, FieldsFollowActionsAndEachOther) {
    const Group wheel = make("wheel"), car = make("car");
    VoParamAction turn;
    // 360 in 30 frames is 12 a frame, hence 120 at frame 10.
    turn.addKeyframe(0, 0, true, kTangentLinear, kTangentLinear);
    turn.addKeyframe(30, 360, true, kTangentLinear, kTangentLinear);
    VoChannel turning, rolling;
    ASSERT_EQ(turning.create(wheel.get(), 3, &turn), kSuccess);
    EXPECT_NEAR(turning.eval(10), 120, 1e-3);
    EXPECT_EQ(wheel->sampleChannel(3), turning.sample());

    ASSERT_EQ(rolling.create(car.get(), 0, "wheel:X_Rotate / 360 * 200"), kSuccess);
    EXPECT_STREQ(rolling.parameterName(), "X Translate");
    EXPECT_EQ(rolling.channelType(), kChannelExpression);
    // The expression reads the wheel's field, so the wheel is turned first: 180 / 360 * 200 makes
    // 100.
    turning.eval(15);
    EXPECT_NEAR(rolling.eval(15), 100, 1e-3);

    VoChannel wrong;
    const VoStatusCode status = wrong.create(car.get(), 1, "wheel:X_Rotate + )");
    // A text that cannot be parsed may give any status from 18 to 27. The refused expression must
    // leave no channel on the field.
    EXPECT_TRUE(status >= 18 && status <= 27) << status;
    EXPECT_FALSE(std::unique_ptr<VoChannel>(car->findChannel(1)));

    // The order of the rows matters, as accepted ones stay for those after them. Field 1 reading
    // itself gives 25. Field 2 may read Y_Scale, so field 7, which is Y_Scale, may not read
    // Z_Translate back: 26. Once field 8 reads Z_Translate, field 7 reading Z_Scale would close a
    // circle of three: 24.
    const struct {
        int field;
        const char* text;
        int status;
    } circles[] = {{1, "car:Y_Translate", 25},
                   {2, "car:Y_Scale", 0},
                   {7, "car:Z_Translate", 26},
                   {8, "car:Z_Translate", 0},
                   {7, "car:Z_Scale", 24}};
    for (const auto& row : circles)
        EXPECT_EQ(wrong.create(car.get(), row.field, row.text), row.status) << row.text;

    const std::unique_ptr<VoChannel> copy(turning.copy(car.get(), 3));
    ASSERT_TRUE(copy);
    EXPECT_FALSE(turning.copy(car.get(), 3)) << "it has one already";
    // The copied channel shares the action instead of copying it. That is why the action outlives
    // the wheel's animation below, with one reference left.
    EXPECT_EQ(turn.numChannelReferences(), 2);
    EXPECT_EQ(wheel->deleteAnimation(), kSuccess);
    EXPECT_FALSE(VoIsValid(&turning));
    EXPECT_EQ(turn.numChannelReferences(), 1);
}

/// A constraint moves the rider after the expression has read it.
TEST_F(Animation, ExpressionsMayBeEvaluatedAgainInAnUpdate) {
    const Group lead = make("lead"), rider = make("rider"), car = make("car");
    VoPointConstraint hold;
    ASSERT_EQ(hold.create(rider.get(), lead.get()), kSuccess);
    VoChannel sum;
    ASSERT_EQ(sum.create(car.get(), 0, "lead:X_Translate + rider:X_Translate"), kSuccess);
    // In one pass the sum may see the lead at 5 and the rider still at 0. The second pass reads
    // both at 5, which makes 10.
    VoPerformance::setEvaluationsPerUpdate(2);
    lead->setTranslation(5, 0, 0);
    // The setting belongs to the program and not to this scene, so it goes back to one before the
    // checks.
    VoPerformance::setEvaluationsPerUpdate(1);
    double x, y, z;
    car->translation(x, y, z);
    EXPECT_EQ(x, 10);
}

TEST_F(Animation, ConstraintsFollowPivotsAndAxesAtOnce) {
    const Group lead = make("lead"), rider = make("rider");
    lead->setRotation(28, 5, 6);
    VoPointConstraint hold;
    ASSERT_EQ(hold.create(rider.get(), lead.get()), kSuccess);
    VoOrientationConstraint turn;
    ASSERT_EQ(turn.create(rider.get(), lead.get()), kSuccess);
    double x, y, z;
    // The constraint holds this pivot, so the place given here does not last: it is back at the
    // lead's pivot, the origin, when it is read in the next line.
    rider->setRotatePivot(1, 2, 3);
    rider->rotatePivot(x, y, z);
    EXPECT_NEAR(std::hypot(x, y, z), 0, 1e-9) << "its own pivot is where the lead is";
    lead->setRotatePivot(4, 0, 0);
    rider->rotatePivot(x, y, z);
    EXPECT_NEAR(x, 4, 1e-9);
    // The lead's rotation is not touched here. What the rider takes over changes with the lead's
    // axes, to 0 while it is a joint and back to 28 afterwards, with no update asked for in
    // between.
    lead->addJoint();
    rider->rotation(x, y, z);
    EXPECT_NEAR(x, 0, 1e-9) << "a joint has axes of its own";
    lead->removeJoint();
    rider->rotation(x, y, z);
    EXPECT_NEAR(x, 28, 1e-9);
}

TEST_F(Animation, WarpsChangeTheTimeThatActionsSee) {
    const Group node = make("node");
    VoParamAction action;
    action.addKeyframe(0, 0, true, kTangentLinear, kTangentLinear);
    action.addKeyframe(10, 100, true, kTangentLinear, kTangentLinear);
    VoChannel channel;
    ASSERT_EQ(channel.create(node.get(), 0, &action), kSuccess);
    // A new warp maps each time to itself, so frame 4 still gives 40.
    const std::unique_ptr<VoParamAction> warp(channel.applyWarpO());
    ASSERT_TRUE(warp);
    EXPECT_STREQ(warp->name(), "timewarp");
    EXPECT_NEAR(channel.eval(4), 40, 1e-3) << "nothing has changed yet";

    const Key end(warp->lastKeyframe());
    // The last key of the warp keeps its value 10 but stands at 20 now. Frame 20 is therefore read
    // as time 10 of the action, which is 100.
    EXPECT_EQ(end->setLocation(20), kSuccess);
    EXPECT_NEAR(channel.eval(20), 100, 1e-3) << "half as fast";
    // The warp counts as an applied action beside the one that has the values. With it removed,
    // frame 5 gives 50 as in the beginning.
    EXPECT_EQ(channel.numAppliedActions(), 2);
    EXPECT_EQ(channel.removeWarp(warp.get()), kSuccess);
    EXPECT_NEAR(channel.eval(5), 50, 1e-3);
}

TEST_F(Animation, KeysThatMoveFarLeaveASmoothCurveBehind) {
    VoParamAction action, anew;
    std::vector<Key> keys;
    for (int i = 0; i < 8; ++i) {
        VoKeyframe* key = nullptr;
        ASSERT_EQ(action.addKeyframe(10 * i, i * i % 7, key), kSuccess);
        keys.emplace_back(key);
    }
    // Two keys jump over others with false as second argument, and the third move goes without it.
    // The keys then stand at 0, 5, 20, 40, 50, 65, 70 and 100, where neighbours differ from those
    // they were made with.
    ASSERT_EQ(keys[1]->setLocation(65, false), kSuccess);
    ASSERT_EQ(keys[6]->setLocation(5, false), kSuccess);
    ASSERT_EQ(keys[3]->setLocation(100), kSuccess) << "all are smooth again";

    // Builds the same keys afresh in order of time; the moved action must match it, also outside
    // the keys. next() is called on the old key before reset frees it.
    for (Key key(action.firstKeyframe()); key; key.reset(key->next()))
        anew.addKeyframe(key->location(), key->value());
    for (double time = -5; time < 110; ++time) EXPECT_NEAR(action.eval(time), anew.eval(time), 1e-6) << time;
}

TEST_F(Animation, FramesAreShown) {
    const Group node = make("node"), gone = make("gone");
    VoParamAction action;
    action.addKeyframe(0, 0, true, kTangentLinear, kTangentLinear);
    action.addKeyframe(10, 100, true, kTangentLinear, kTangentLinear);
    for (const Group* each : {&node, &gone}) ASSERT_EQ(VoChannel().create(each->get(), 0, &action), kSuccess);
    VoPlayFrame player;
    // Copied while both nodes exist, so both players have to cope with the deletion of one of them
    // later.
    VoPlayFrame copy = player;
    EXPECT_EQ(player.viewFrame(5, true), kSuccess);
    EXPECT_NEAR(x(*node), 50, 1e-3);
    gone->deleteObject();
    copy.setShowSameFrame(true);
    for (VoPlayFrame* each : {&player, &copy}) {
        // A value set by hand, which the frame has to replace with 20. The first player comes from
        // frame 5, but the copy is asked for frame 2 right after it has been shown, hence its
        // setShowSameFrame.
        node->setTranslation(7, 0, 0);
        EXPECT_EQ(each->viewFrame(2, false), kSuccess);
        EXPECT_NEAR(x(*node), 20, 1e-3);
    }
}

TEST_F(Animation, AFrameIsShownOfWhatIsAskedFor) {
    const Group node = make("node"), other = make("other");
    const double from[] = {0, 0, 0}, to[] = {3, 0, 0};
    VoCurve line;
    VoCurveNode lineNode;
    ASSERT_EQ(line.createLine(from, to), kSuccess);
    ASSERT_EQ(lineNode.create(&line), kSuccess);
    const std::unique_ptr<VoCurveCV> vertex(line.firstCV());
    VoParamAction action;
    action.addKeyframe(0, 0, true, kTangentLinear, kTangentLinear);
    action.addKeyframe(10, 100, true, kTangentLinear, kTangentLinear);
    for (VoAnimatable* each : std::initializer_list<VoAnimatable*>{node.get(), other.get(), vertex.get()})
        ASSERT_EQ(VoChannel().create(each, 1, &action), kSuccess);
    // Reads field 1 of all three objects and rounds it, so that the frames can be compared as
    // whole numbers, ten for each frame.
    const auto heights = [&] {
        return std::array{std::lround(node->sampleChannel(1)), std::lround(other->sampleChannel(1)),
                          std::lround(vertex->sampleChannel(1))};
    };
    using Heights = std::array<long, 3>;
    using V = VoViewFrame;
    EXPECT_EQ(V::viewFrame(1), kSuccess);
    EXPECT_EQ(V::viewFrame(NAN), kInvalidArgument);
    EXPECT_EQ(heights(), (Heights{10, 10, 10}));
    // kAlone moves the object that is named and leaves the others at their last frame: 50 here,
    // with 10 beside it.
    EXPECT_EQ(V::viewFrame(node.get(), 5, V::kAlone), kSuccess);
    EXPECT_EQ(heights(), (Heights{50, 10, 10}));
    // The curve has no channel itself; its vertex has one and moves along with the curve that is
    // asked for.
    EXPECT_EQ(V::viewFrame(&line, 7, V::kAlone), kSuccess);
    EXPECT_EQ(heights(), (Heights{50, 10, 70}));
    // An unknown option is refused before anything moves, so the node stays at 50 and does not
    // reach 90.
    EXPECT_EQ(V::viewFrame(node.get(), 9, V::Options(4)), kInvalidArgument);
    EXPECT_EQ(heights(), (Heights{50, 10, 70}));
}

TEST_F(Animation, HistoryRestsAsLongAsAnythingPlays) {
    const double from[] = {0, 0, 5}, to[] = {1, 0, 5}, low[] = {-9, -9, 0}, high[] = {9, 9, 0},
                 down[] = {0, 0, -1};
    std::unique_ptr<VoSurface> ground(VoSurfaceExt::createPlane(low, down, low, high));
    VoSurfaceNode groundNode;
    VoCurve line;
    VoCurveNode above;
    ASSERT_EQ(groundNode.create(ground.get()), kSuccess);
    ASSERT_EQ(line.createLine(from, to), kSuccess);
    ASSERT_EQ(above.create(&line), kSuccess);
    ASSERT_EQ(ground->project(&above, down, true), kSuccess);
    VoParamAction action;
    action.addKeyframe(0, 0);
    action.addKeyframe(10, 5);
    ASSERT_EQ(VoChannel().create(&above, 1, &action), kSuccess);
    // Gives the start of the curve that the projection has left on the surface. The wrapper is
    // fetched anew each time, since the history may rebuild the curve.
    const auto shadow = [&] {
        double start[4];
        const std::unique_ptr<VoCurveOnSurface> curve(ground->firstCurveOnSurface());
        EXPECT_EQ(curve->controlPoint(0, start), kSuccess);
        return std::array{start[0], start[1]};
    };
    const auto before = shadow();
    VoPerformance::setConstructionHistoryDuringPlayback(false);
    {
        // A second player comes and goes inside the life of the first. Its end must not wake the
        // history while the first still plays.
        VoPlayFrame player;
        { VoPlayFrame another; }
        player.viewFrame(10, true);
        EXPECT_EQ(shadow(), before);
    }
    EXPECT_NE(shadow(), before) << "it follows when all is over";

    VoPerformance::setBlendDuringPlayback(false);
    // Now the history rests after changes too. A player that starts and ends in between must not
    // switch that back on, so moving the line leaves the projection where it is.
    VoPerformance::setConstructionHistoryAfterModification(false);
    { VoPlayFrame player; }
    const auto resting = shadow();
    above.setTranslation(2, 2, 0);
    EXPECT_EQ(shadow(), resting);
    VoPerformance::setConstructionHistoryAfterModification(true);
    // Turning the switch on is followed by another move, and it is this move that the projection
    // is expected to follow.
    above.setTranslation(3, 3, 0);
    EXPECT_NE(shadow(), resting) << "it is wanted again";
    VoPerformance::setBlendDuringPlayback(true);
    VoPerformance::setConstructionHistoryDuringPlayback(true);
}

TEST_F(Animation, BlendCurvesFollowInEveryFrame) {
    const double from[] = {0, 0, 0}, to[] = {3, 0, 0}, places[][3] = {{0, 0, 5}, {0, 0, 9}};
    VoCurve line;
    VoCurveNode lineNode;
    ASSERT_EQ(line.createLine(from, to), kSuccess);
    ASSERT_EQ(lineNode.create(&line), kSuccess);
    VoBlendCurve blend;
    ASSERT_EQ(blend.create(3, VoBlendCurve::kByDistance, 2, places), kSuccess);
    const std::unique_ptr<VoBlendPoint> foot(blend.getPoint(0));
    // Ties the first point of the blend to the start of the line, so the height of the first
    // vertex shows how far the blend has followed.
    ASSERT_EQ(foot->attachConstraint(&line, 0), kSuccess);
    VoParamAction action;
    action.addKeyframe(0, 0, true, kTangentLinear, kTangentLinear);
    action.addKeyframe(10, 100, true, kTangentLinear, kTangentLinear);
    ASSERT_EQ(VoChannel().create(&lineNode, 1, &action), kSuccess);

    const std::unique_ptr<VoCurveNode> shown(blend.curveNode());
    const std::unique_ptr<VoCurve> curve(shown->curve());
    const auto height = [&] {
        double x = 0, y = 0, z = 0, w = 0;
        EXPECT_EQ(std::unique_ptr<VoCurveCV>(curve->firstCV())->worldPosition(x, y, z, w), kSuccess);
        return y;
    };
    {
        VoPlayFrame player;
        // The frames jump ahead and back, so the blend has to be right without passing through
        // those between.
        for (const double frame : {1, 2, 7, 3}) {
            player.viewFrame(frame, true);
            EXPECT_NEAR(height(), 10 * frame, 1e-3);
        }
    }
    VoPerformance::setConstructionHistoryDuringPlayback(false);
    {
        VoPlayFrame player;
        player.viewFrame(8, true);
        // The line is at 80 already, but the blend still shows 30 from frame 3, the last one
        // played with history on.
        EXPECT_NEAR(height(), 30, 1e-3);
    }
    VoPerformance::setConstructionHistoryDuringPlayback(true);
    // The end of the player makes up for it, without another change to the line.
    EXPECT_NEAR(height(), 80, 1e-3) << "it follows when all is over";
}

TEST_F(Animation, ThingsRunAlongCurves) {
    const double from[] = {0, 0, 0}, to[] = {10, 20, 0};
    VoCurve line;
    VoCurveNode track;
    ASSERT_EQ(line.createLine(from, to), kSuccess);
    ASSERT_EQ(track.create(&line), kSuccess);
    VoMotionAction path;
    EXPECT_EQ(path.create(nullptr), kInvalidArgument);
    ASSERT_EQ(path.create(&track), kSuccess);
    EXPECT_TRUE(VoAreEqual(std::unique_ptr<VoCurveNode>(path.motionCurve()).get(), &track));
    // A new path runs from 0 to 100, so 150 rests at its end, where x is 10. Once it oscillates,
    // 150 has come back to the middle, where x is 5.
    EXPECT_NEAR(path.eval(150), 10, 1e-3);
    path.setExtrapTypePOST(kExtrapOscillate);
    EXPECT_NEAR(path.eval(150), 5, 1e-3) << "at once";

    const Group train = make("train");
    ASSERT_EQ(VoChannel().create(train.get(), 0, &path), kSuccess);
    // Without a component the channel above takes x; this one takes y from the same path. At frame
    // 50 they give 5 and 10, half of the way to (10, 20).
    ASSERT_EQ(VoChannel().create(train.get(), 1, &path, kTripleY), kSuccess);
    VoPlayFrame().viewFrame(50, true);
    EXPECT_NEAR(train->sampleChannel(0), 5, 1e-3);
    EXPECT_NEAR(train->sampleChannel(1), 10, 1e-3);

    VoParamAction action;
    action.addKeyframe(0, 1);
    // A curve that serves as a path must not move. The rule holds from both sides: here it is a
    // path already and refuses a channel, and below a curve with a channel is refused as a path.
    EXPECT_EQ(VoChannel().create(&track, 0, &action), kFailure) << "the train relies on it";
    VoCurve other;
    VoCurveNode moving;
    ASSERT_EQ(other.createLine(from, to), kSuccess);
    ASSERT_EQ(moving.create(&other), kSuccess);
    ASSERT_EQ(VoChannel().create(&moving, 0, &action), kSuccess);
    VoMotionAction second;
    EXPECT_EQ(second.create(&moving), kFailure) << "it moves itself";
    EXPECT_EQ(VoStatusHandler::statusErrorNumber(), 36001);
}

TEST_F(Animation, AnActionStaysWhenItsLastChannelMakesWayForAnother) {
    const double from[] = {0, 0, 0}, to[] = {10, 20, 0};
    VoCurve line;
    VoCurveNode track;
    ASSERT_EQ(line.createLine(from, to), kSuccess);
    ASSERT_EQ(track.create(&line), kSuccess);
    VoMotionAction path;
    ASSERT_EQ(path.create(&track), kSuccess);
    const Group train = make("train");
    ASSERT_EQ(VoChannel().create(train.get(), 0, &path), kSuccess);
    {
        const VoUndoStep step("no track");
        ASSERT_EQ(track.deleteObject(), kSuccess);
    }
    // The new channel replaces the one on field 0, which was the last to use the path. The path
    // must outlast the moment between them, even with its curve deleted.
    EXPECT_EQ(VoChannel().create(train.get(), 0, &path, kTripleY), kSuccess);
    VoUndo::undo();
    VoPlayFrame().viewFrame(50, true);
    // 10 is y in the middle of the track; the replaced channel would have given 5.
    EXPECT_NEAR(train->sampleChannel(0), 10, 1e-3);
}

/// A step that moved them would reach them when it is undone, long after they are freed.
TEST_F(Animation, NothingMovesWhatIsOutOfTheScene) {
    VoParamAction action;
    ASSERT_EQ(action.addKeyframe(0, 5), kSuccess);
    ASSERT_EQ(action.addKeyframe(9, 6), kSuccess);
    VoChannel channel;
    // Declared outside the step, so that the wrapper outlives it and the channel can still be
    // asked after the undo.
    Group gone;
    {
        const VoUndoStep step("make");
        gone = make("gone");
        ASSERT_EQ(channel.create(gone.get(), 0, &action), kSuccess);
    }
    // The player is made while the node is still in the scene, so it may know the channel when
    // undo takes both away.
    VoPlayFrame player;
    ASSERT_TRUE(VoUndo::undo());
    {
        const VoUndoStep step("look");
        player.viewFrame(0, true);
        // The key says 5, but a channel out of the scene gives 0.
        EXPECT_EQ(channel.eval(0), 0);
    }
    // Recording a change would have dropped what can be redone, so this shows that the step above
    // remained empty.
    EXPECT_TRUE(VoUndo::canRedo()) << "nothing has changed";
}

TEST_F(Animation, ParametersAreSharedUntilAnObjectHasItsOwn) {
    const Group a = make("a"), b = make("b");
    const auto local = [](const Group& node) {
        bool value = false;
        EXPECT_EQ(node->localParam("X Scale", value), kSuccess);
        return value;
    };
    bool before = false, now = false;
    EXPECT_EQ(a->globalParam("X scale", before), kNotFound) << "letters count as they are";
    EXPECT_EQ(a->globalParam(nullptr, before), kInvalidArgument);
    ASSERT_EQ(a->globalParam("X Scale", before), kSuccess);
    // Set through one node and read through another, as the value is common to all. It is put back
    // for the same reason.
    EXPECT_EQ(a->setGlobalParam("X Scale", !before), kSuccess);
    EXPECT_EQ(b->globalParam("X Scale", now), kSuccess);
    EXPECT_NE(now, before);
    EXPECT_EQ(a->setGlobalParam("X Scale", before), kSuccess);

    const bool shared = local(b);
    EXPECT_EQ(a->setLocalParam("X Scale", !shared), kSuccess);
    EXPECT_NE(local(a), shared);
    EXPECT_EQ(local(b), shared);
    const std::unique_ptr<VoList> list(a->localParamList());
    ASSERT_TRUE(list);
    // The list names the entry "Scale XYZ" where the calls above say "X Scale". Both lead to the
    // same value, and the loop ends with null if the name is missing.
    const auto* item = static_cast<const VoParamItem*>(list->first());
    while (item && std::string(item->name()) != "Scale XYZ") item = item->nextItem();
    ASSERT_TRUE(item);
    EXPECT_NE(item->value(), shared);
    EXPECT_EQ(a->localParam("Scale XYZ", now), kSuccess) << "as the list names it";
    EXPECT_NE(now, shared);
}

TEST_F(Animation, WalksStopWhereTheProgramSays) {
    const Group node = make("node");
    VoParamAction action;
    action.addKeyframe(0, 1);
    action.addKeyframe(1, 2);
    for (const int field : {0, 1, 2}) ASSERT_EQ(VoChannel().create(node.get(), field, &action), kSuccess);
    struct : VoIterator {
        // Anything but 0 ends the walk and becomes the answer. The second call returns 7, so the
        // third channel is not visited.
        int func(VoObject*) override { return ++calls == 2 ? 7 : 0; }
        int calls = 0;
    } second;
    int answer = 0;
    EXPECT_EQ(node->applyIteratorToChannels(&second, answer), kSuccess);
    EXPECT_EQ(second.calls, 2);
    EXPECT_EQ(answer, 7);
    const std::unique_ptr<VoChannel> first(node->firstChannel());
    // The calls that end in D move the wrapper itself instead of handing out a new one. At the
    // first channel there is nothing before it: the call fails and the wrapper stays at field 0.
    EXPECT_EQ(node->nextChannelD(first.get()), kSuccess);
    EXPECT_EQ(first->parameter(), 1);
    EXPECT_EQ(node->prevChannelD(first.get()), kSuccess);
    EXPECT_EQ(node->prevChannelD(first.get()), kFailure);
    EXPECT_EQ(first->parameter(), 0);
}

TEST_F(Animation, KeyframesOfATransformComeTogether) {
    using Parameters = std::unique_ptr<VoAnimatableExt::AnimationParameters>;
    const Group node = make("node");
    node->setTranslation(7, 0, 0);
    node->setRotatePivot(8, 2, 0);
    // Without channels there are no frames, but the pivot is filled in all the same.
    Parameters still(VoAnimatableExt::animationParameters(node.get()));
    EXPECT_FALSE(still->animated);
    EXPECT_EQ(still->frameCount, 0);
    EXPECT_NEAR(still->rotatePivot[0], 8, 1e-12);

    VoParamAction along, turn, sees;
    for (const auto& [time, value] : {std::pair(1., 10.), {5, 50}}) along.addKeyframe(time, value);
    for (const auto& [time, value] : {std::pair(5., 90.), {9, 180}}) turn.addKeyframe(time, value);
    sees.addKeyframe(2, 1);
    ASSERT_EQ(VoChannel().create(node.get(), 0, &along), kSuccess);
    ASSERT_EQ(VoChannel().create(node.get(), 5, &turn), kSuccess);
    ASSERT_EQ(VoChannel().create(node.get(), 9, &sees), kSuccess) << "the visibility";
    const double before = x(*node);
    Parameters moving(VoAnimatableExt::animationParameters(node.get()));
    EXPECT_TRUE(moving->animated);
    // The keys stand at 1 and 5, at 5 and 9, and at 2. Together that makes 1, 2, 5 and 9, with the
    // shared 5 counted once.
    ASSERT_EQ(moving->frameCount, 4);
    // Time, x and the turn about z. Where an action has no key, its value at that time is filled
    // in: the turn stays at 90 before its first key, and x stays at 50 after its last. At time 2 a
    // straight line would give 20, and the wide tolerance leaves room for the smooth curve.
    constexpr double kExpected[4][3] = {{1, 10, 90}, {2, 20, 90}, {5, 50, 90}, {9, 50, 180}};
    for (int i = 0; i < 4; ++i) {
        const auto& frame = moving->frame(i);
        EXPECT_EQ(frame.time, kExpected[i][0]);
        EXPECT_NEAR(frame.translation[0], kExpected[i][1], 4) << i;  // curves are smooth
        EXPECT_NEAR(frame.rotation[2], kExpected[i][2], 1e-6) << i;
        EXPECT_EQ(frame.scale[1], 1);
    }
    EXPECT_EQ(x(*node), before) << "the node stays where it is";
}

/// The wheel goes with its keys, what reads it with the wheel, and a field that the user has set since stays where no time has gone by.
using MotionOfStages = OwnStage;

TEST_F(MotionOfStages, WhatJoinsASceneGoesOnAtItsFrame) {
    const std::string path = qxOS::CreateTemporaryFileName();
    const std::string scene = VoUniverse::currentStage();
    // Makes a wheel whose x equals the frame, whose y reads the frame by expression and whose z is
    // twice its own x. It is left standing at frame 4, which is what the file and the stage then
    // contain.
    const auto makeWheel = [] {
        VoGroupNode wheel;
        wheel.create();
        wheel.setName("wheel");
        VoParamAction action;
        action.addKeyframe(0, 0, true, kTangentLinear, kTangentLinear);
        action.addKeyframe(10, 10, true, kTangentLinear, kTangentLinear);
        ASSERT_EQ(VoChannel().create(&wheel, 0, &action), kSuccess);
        ASSERT_EQ(VoChannel().create(&wheel, 1, "frame"), kSuccess);
        ASSERT_EQ(VoChannel().create(&wheel, 2, "wheel:X_Translate * 2"), kSuccess);
        VoPlayFrame().viewFrame(4, true);
    };
    const char* other = nullptr;
    VoUniverse::createNewStage("other", other);
    makeWheel();
    ASSERT_EQ(VoUniverse::store(path.c_str()), kSuccess);
    // The ways to join: a file at the frame it was stored at, the same file at another frame, and
    // a stage that is merged.
    const struct {
        const char* name;
        double frame;
        std::function<VoStatusCode()> join;
    } rows[] = {{"file, same frame", 4, [&] { return VoUniverse::retrieve(path.c_str()); }},
                {"file", 9, [&] { return VoUniverse::retrieve(path.c_str()); }},
                {"stage", 7, [&] { return VoUniverse::mergeStage("other"); }}};
    for (const auto& row : rows) {
        SCOPED_TRACE(row.name);
        VoUniverse::setCurrentStage(scene.c_str());
        VoGroupNode().create();
        VoPlayFrame().viewFrame(row.frame, true);
        ASSERT_EQ(row.join(), kSuccess);
        const std::unique_ptr<VoDagNode> wheel(VoUniverse::firstDagNode());
        ASSERT_TRUE(wheel);
        double place[3];
        wheel->translation(place[0], place[1], place[2]);
        // The wheel has to take the frame of the scene it joins. At frame 9 that is (9, 9, 18) and
        // not the (4, 4, 8) it was stored with; z is right only if x was renewed before it.
        EXPECT_NEAR(place[0], row.frame, 1e-5);
        EXPECT_NEAR(place[1], row.frame, 1e-5);
        EXPECT_NEAR(place[2], 2 * row.frame, 1e-5);
        // Makes room for the next row, which again expects its own wheel as the first node.
        wheel->deleteObject();
    }
    std::filesystem::remove(path);
}

}  // namespace
