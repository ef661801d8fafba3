// Whatever programs do with animation, in whatever order: keys, actions, channels, expressions, constraints, joints and handles, on
// nodes that come, go and come back. VOREL_RANDOM_SECONDS makes it run longer, VOREL_RANDOM_SEED repeats a run.
#include <chrono>
#include <cmath>
#include <cstdlib>
#include <filesystem>

#include "../scene/scene.h"
#include "base/os/files.h"
#include "base/os/memory.h"
#include "program.h"
#include "render/expressions/node.h"
#include "vorel/VoAimConstraint.h"
#include "vorel/VoAnimatableExt.h"
#include "vorel/VoChannel.h"
#include "vorel/VoCurveCV.h"
#include "vorel/VoCurveNode.h"
#include "vorel/VoGroupNode.h"
#include "vorel/VoIKHandle.h"
#include "vorel/VoIKHandleNode.h"
#include "vorel/VoIterator.h"
#include "vorel/VoJoint.h"
#include "vorel/VoKeyframe.h"
#include "vorel/VoList.h"
#include "vorel/VoMotionAction.h"
#include "vorel/VoOrientationConstraint.h"
#include "vorel/VoParamAction.h"
#include "vorel/VoParamItem.h"
#include "vorel/VoPlayBack.h"
#include "vorel/VoPlayFrame.h"
#include "vorel/VoPointConstraint.h"
#include "vorel/VoUndo.h"
#include "vorel/VoUniverse.h"

namespace {

// Owns a wrapper needed just within one block; wrappers that later steps should find again go to
// Program through keep or keepPart instead.
template <class Wrapper>
using Own = std::unique_ptr<Wrapper>;

/// Stops now and then, and deletes what it gets even more rarely.
class Visitor : public VoIterator {
 public:
    explicit Visitor(Program& program) : m_program(program) {}
    // The two draws are independent, so an object can be deleted in the middle of a walk that then
    // goes on. One call in twenty deletes, and one in five returns 1, which ends the walk.
    int func(VoObject* object) override {
        if (m_program.below(20) == 0) object->deleteObject();
        return m_program.below(5) == 0;
    }

 private:
    // Shared with the Rig that starts the walk, so the visitor's draws come from the same sequence
    // and a seed still repeats the whole run.
    Program& m_program;
};

// One random run. act() picks a step, the make functions put new objects into p, and the edit
// functions draw from p whatever earlier steps left there. Any draw can come back null, so each
// step checks its picks and does nothing when it lacks one.
class Rig {
 public:
    explicit Rig(unsigned seed) : p(seed) {}

    void act() {
        // An entry listed twice is drawn twice as often: among the 25 entries makeNode has two
        // chances and store has one. std::size follows the table, so a new step just needs a line
        // here.
        static constexpr void (Rig::*actions[])() = {
            &Rig::makeNode,       &Rig::makeNode,     &Rig::makeJoint,   &Rig::makeHandle,
            &Rig::makeConstraint, &Rig::makeChannel,  &Rig::makeChannel, &Rig::makePath,
            &Rig::express,        &Rig::express,      &Rig::editChannel, &Rig::editAction,
            &Rig::editKey,        &Rig::editKey,      &Rig::editJoint,   &Rig::editHandle,
            &Rig::editConstraint, &Rig::lookAtFields, &Rig::moveNode,    &Rig::moveNode,
            &Rig::show,           &Rig::show,         &Rig::remove,      &Rig::undo,
            &Rig::store,
        };
        (this->*actions[p.below(std::size(actions))])();
    }

    // Public because the test removes the file after the run. It isn't drawn from p, so the name
    // differs between runs of one seed without changing the steps.
    const std::string path = qxOS::CreateTemporaryFileName();

 private:
    // Stretches a plain number to an angle: 5 becomes 90.
    double degrees() { return p.number() * 18; }
    bool maybe() { return p.below(2) == 0; }
    VoDagNode* node() { return p.anyNode(); }
    VoChannel* channel() { return p.anyPart(&VoObject::asChannelPtr); }
    VoAction* action() { return p.anyPart(&VoObject::asActionPtr); }
    VoKeyframe* key() { return p.anyPart(&VoObject::asKeyframePtr); }
    VoIKHandle* handle() { return p.anyPart(&VoObject::asIKHandlePtr); }
    VoConstraint* constraint() { return p.anyPart(&VoObject::asConstraintPtr); }
    VoJoint* joint() { return p.anyPart(&VoObject::asJointPtr); }
    VoTangentType tangent() { return static_cast<VoTangentType>(p.below(8)); }

    // One time in four a curve, otherwise a group, which may go below another group.
    void makeNode() {
        if (p.below(4) == 0) {
            VoCurve curve;
            const auto points = p.points(5);
            // A cubic with five control points takes 5 + 3 - 1 = 7 knots. The tripled ends make it
            // start and stop at its outer points, and the single 1 splits it into two spans.
            const double knots[] = {0, 0, 0, 1, 2, 2, 2};
            // The cast relies on each point being four doubles in a row with nothing between them.
            curve.create(3, kOpen, 7, knots, 5, reinterpret_cast<const double(*)[4]>(points.data()));
            p.show(curve);
            return;
        }
        auto made = std::make_unique<VoGroupNode>();
        made->create();
        // Drawn before the new group is kept, so a group can't be picked as its own parent.
        VoDagNode* above = node();
        // The condition covers both tests: without a node above, maybe() isn't drawn at all. A
        // node that isn't a group gives null here, and the new group stays at the top.
        if (VoGroupNode* group = above && maybe() ? above->asGroupNodePtr() : nullptr)
            group->addChildNode(made.get());
        p.keep(made.release());
    }
    // A node that already has a joint can be picked again; whatever joint it then reports is kept.
    void makeJoint() {
        VoDagNode* at = node();
        if (!at) return;
        at->addJoint();
        p.keepPart(at->joint());
    }
    void makeHandle() {
        // Both draws may give the same joint, so a chain from a joint to itself is tried as well.
        VoJoint *root = joint(), *end = joint();
        if (!root || !end) return;
        auto made = std::make_unique<VoIKHandle>();
        VoCurveNode* track = p.any(&VoObject::asCurveNodePtr);
        // Stays null unless createSpline fills it, so keepPart has to accept null.
        VoIKHandle* rootHandle = nullptr;
        switch (p.below(4)) {
            case 0:
                made->createMulti(root, end, static_cast<VoIKHandleGoalType>(p.below(4)));
                break;
            case 1:
                if (track) made->createSpline(root, end, track, rootHandle);
                break;
            // Covers 2 and 3, so half of the tries make a single chain.
            default:
                made->createSingle(root, end);
        }
        p.keepPart(rootHandle);
        // Has to come before release(), which leaves made empty. The handle is kept whether or not
        // a create call succeeded, so later steps also meet handles that were never built, such as
        // a spline without a track.
        p.keep(made->handleNode());
        p.keepPart(made.release());
    }
    void makeConstraint() {
        // Source and destination may be the same node.
        VoDagNode *source = node(), *destination = node();
        if (!source || !destination) return;
        double uv[2] = {p.number() / 5, 0.5};
        // One body for all three kinds of constraint: the pack axes is empty for point and
        // orientation and holds two axes for aim. maybe() chooses between the create with uv and
        // the one without.
        const auto add = [&](auto made, auto... axes) {
            maybe() ? made->create(source, destination, axes...)
                    : made->create(source, destination, axes..., uv);
            p.keepPart(made.release());
        };
        const auto axis = [&] { return static_cast<VoAimConstraintAxis>(p.below(5)); };
        switch (p.below(3)) {
            case 0:
                return add(std::make_unique<VoPointConstraint>());
            case 1:
                return add(std::make_unique<VoOrientationConstraint>());
            default:
                return add(std::make_unique<VoAimConstraint>(), axis(), axis());
        }
    }

    void makeChannel() {
        auto action = std::make_unique<VoParamAction>();
        // The limit is drawn anew on each pass, so fewer keys are likelier. The first key always
        // comes, a second in 3 of 4 cases, a third in 2 of 4, a fourth in 1 of 4, and a fifth
        // can't, as 4 < 1 + 3 is false.
        for (size_t i = 0; i < 1 + p.below(4); ++i) {
            VoKeyframe* key = nullptr;
            // Times are whole numbers from 0 to 29, so two keys can fall on the same time. key
            // starts as null, so keepPart never gets an unset pointer.
            action->addKeyframe(static_cast<double>(p.below(30)), p.number(), key, maybe(), tangent(),
                                tangent());
            p.keepPart(key);
        }
        auto made = std::make_unique<VoChannel>();
        // Without a node the channel is kept as it is, never created, and the action is kept with
        // no channel using it.
        if (VoDagNode* at = node()) made->create(at, static_cast<int>(p.below(11)), action.get());
        p.keepPart(made.release());
        p.keepPart(action.release());
    }
    // Lets a node travel along a curve: one motion action drives three fields of it.
    void makePath() {
        const VoCurveNode* track = p.any(&VoObject::asCurveNodePtr);
        VoDagNode* train = node();
        auto action = std::make_unique<VoMotionAction>();
        // Leaving here frees the action's wrapper, as nothing has taken it over yet.
        if (!track || !train || action->create(track) != kSuccess) return;
        // Fields count from 0 and components from 1, so field 2 gets component 3.
        for (int field = 0; field < 3; ++field)
            VoChannel().create(train, field, action.get(), static_cast<VoTripleComponent>(field + 1));
        // The curve must be asked for while action still holds the wrapper; after release() it is
        // null.
        p.keep(action->motionCurve());
        p.keepPart(action.release());
    }
    // One operand of an expression as text. The node read here is drawn apart from the node that
    // express() drives, so an expression may read its own node, and several may depend on each
    // other in a ring.
    std::string term() {
        const VoDagNode* read = node();
        const VoAction* curve = action();
        const char* name = read ? read->name() : nullptr;
        const char* fields[] = {"X_Translate", "Y_Translate", "Z_Rotate", "X_Scale", "u1:X_Position"};
        switch (p.below(5)) {
            case 0:
                return std::to_string(p.number());
            case 1:
                return "sin( frame / 7 )";
            case 2:
                // below(4) leaves out the fifth name, the one for a curve point, as this term
                // reads a field of the node above.
                return std::string("..:") + fields[p.below(4)];
            case 3:
                // An action can be absent or have no name; the constant keeps the text complete
                // then.
                return curve && curve->name() ? "animate( " + std::string(curve->name()) + ", frame * 2 )"
                                              : "1";
            default:
                // "nobody" stands in when there is no node or it has no name, so names that may
                // lead nowhere get parsed too.
                return (name ? std::string(name) : "nobody") + ":" + fields[p.below(5)];
        }
    }
    void express() {
        std::string text = term();
        // The count is drawn once, before the loop, and gives one to three terms in all. They are
        // joined without brackets, so a mix such as a + b * c comes up.
        for (size_t i = p.below(3); i; --i) text += (maybe() ? " + " : " * ") + term();
        auto made = std::make_unique<VoChannel>();
        if (VoDagNode* at = node()) made->create(at, static_cast<int>(p.below(10)), text.c_str());
        const char* printed = made->expressionString();
        // A channel that didn't become an expression may answer null, but an empty text counts as
        // an error.
        EXPECT_TRUE(!printed || *printed);
        p.keepPart(made.release());
    }

    void editChannel() {
        VoChannel* changed = channel();
        VoDagNode* at = node();
        if (!changed || !at) return;
        const auto field = static_cast<int>(p.below(10));
        VoAction* other = action();
        switch (p.below(8)) {
            case 0:
                return p.keepPart(changed->copy(at, field));
            case 1:
                return void(changed->copyD(at, field));
            case 2:
                // && skips the call when no action was drawn, and void() lets the result be
                // dropped in a return.
                return void(other && changed->link(other, static_cast<VoTripleComponent>(p.below(5))));
            case 3:
                return p.keepPart(changed->applyWarpO());
            case 4:
                return void(other && changed->removeWarp(other));
            case 5:
                // The index runs from 1 to 3 however many actions are applied, so asking beyond
                // the last one happens too.
                p.keepPart(changed->appliedAction(1 + static_cast<int>(p.below(3))));
                changed->appliedActionComponent(changed->numAppliedActions());
                return p.keepPart(changed->animatedItem());
            case 6:
                // isfinite turns down NaN as well as infinity, whatever the curve, expression or
                // warp behind the channel did.
                EXPECT_TRUE(std::isfinite(changed->eval(p.number())));
                return void(changed->parameterName());
            default:
                EXPECT_TRUE(std::isfinite(changed->sample()));
                changed->channelType();
                changed->parameter();
        }
    }
    void editAction() {
        VoAction* changed = action();
        if (!changed) return;
        Visitor visitor(p);
        int result = 0;
        changed->setExtrapTypePRE(static_cast<VoActionExtrapType>(p.below(7)));
        changed->setExtrapTypePOST(static_cast<VoActionExtrapType>(p.below(7)));
        // Components 1 to 3 are the ones makePath connects. Extrapolation is set just before, so a
        // time outside the keys tests the new types.
        EXPECT_TRUE(
            std::isfinite(changed->eval(p.number() * 10, static_cast<VoTripleComponent>(1 + p.below(3)))));
        changed->setComment("note");
        // term() puts these names into expressions unquoted, so the one with a space also tries
        // the parser.
        if (maybe()) changed->setName(maybe() ? "wave" : "wave 2");
        if (maybe()) p.keepPart(changed->copy());
        if (p.below(6) == 0) changed->copyD();
        p.keepPart(changed->channelReference(changed->numChannelReferences()));
        VoParamAction* curve = changed->asParamActionPtr();
        // A motion action has no keys; what follows is for parameter curves.
        if (!curve) return;
        const double times[] = {p.number(), 11, 12.5}, values[] = {1, p.number(), 3};
        if (maybe()) curve->addKeyframeRange(3, times, values, maybe());
        // The ends are drawn separately, so the range may be given back to front.
        if (p.below(4) == 0) curve->deleteKeyframeRange(p.number(), p.number());
        // The visitor may delete keys during the walk, and the first and last key are asked for
        // right after it.
        if (p.below(4) == 0) curve->applyIteratorToKeyframes(&visitor, result);
        p.keepPart(curve->firstKeyframe());
        p.keepPart(curve->lastKeyframe());
    }
    void editKey() {
        VoKeyframe* changed = key();
        if (!changed) return;
        VoTangentType in, out;
        changed->tangentTypes(in, out);
        switch (p.below(7)) {
            case 0:
                return void(changed->setLocation(p.number() * 3, maybe()));
            case 1:
                return void(changed->setValue(p.number(), maybe()));
            case 2:
                return void(maybe() ? changed->setInTangent(degrees()) : changed->setOutTangent(degrees()));
            case 3:
                return void(changed->setTangentTypes(tangent(), tangent(), maybe()));
            case 4:
                return void(changed->setLock(p.below(5) == 0));
            case 5:
                // The first and last key have a neighbour on one side, so one of these can be
                // null.
                p.keepPart(changed->next());
                return p.keepPart(changed->prev());
            default:
                // These move the wrapper itself to the neighbour, so the check below reads that
                // key rather than the one drawn.
                maybe() ? changed->nextD() : changed->prevD();
                // One sum checks four numbers: a NaN or infinity in any of them carries through,
                // and infinities of opposite sign give NaN.
                EXPECT_TRUE(std::isfinite(changed->location() + changed->value() + changed->inTangent() +
                                          changed->outTangent()));
        }
    }

    void editJoint() {
        VoJoint* changed = joint();
        if (!changed) return;
        Visitor visitor(p);
        int result = 0;
        // The first low and high limit are drawn separately, so low may lie above high; the other
        // two axes stay at -90 to 90.
        double low[3] = {degrees(), -90, -90}, high[3] = {degrees(), 90, 90}, rest[3], shift[3];
        int stiffness[3] = {static_cast<int>(p.below(120)), 0, 50};
        bool some[3] = {maybe(), true, maybe()}, others[3] = {maybe(), maybe(), false};
        changed->setRotation(low, high, stiffness);
        changed->setTranslation(low, high, stiffness);
        changed->setUseLimits(others, some);
        if (maybe()) changed->setUseTransforms(others, some);
        // Reads the pose so that shift can be handed back unchanged below, while the rotation is
        // replaced by low.
        changed->restPose(rest, shift);
        if (maybe()) changed->setRestPose(low, shift);
        if (maybe()) changed->assumeRestPose();
        changed->setCharJoint(maybe());
        changed->setCharJointLimits(0.2, p.number(), {});
        changed->setBulgeAttributes(2, 1, 0.5, {}, 3, 3, {}, {}, "bulge", 10);
        p.keepPart(changed->firstRootHandle());
        p.keepPart(changed->endEffectorHandle());
        if (p.below(5) == 0) changed->applyIteratorToRootHandles(&visitor, result);
    }
    void editHandle() {
        VoIKHandle* changed = handle();
        if (!changed) return;
        const double rest[] = {degrees(), degrees(), 0};
        changed->setOn(p.below(4) != 0);
        changed->setGoalType(static_cast<VoIKHandleGoalType>(p.below(4)));
        changed->setWeight(p.number());
        changed->setRotationOrder(static_cast<VoIKHandleRotationOrder>(p.below(5)));
        changed->setRestRotation(rest);
        if (maybe()) changed->assumeRestRotation();
        changed->setWorldOrientation(maybe());
        changed->setPositionType(static_cast<VoIKHandlePositionType>(p.below(4)));
        changed->setTwistType(static_cast<VoIKHandleTwistType>(p.below(6)));
        // Starts at 0, so the check has a defined number even if the handle has no spline and
        // neither call writes. Both calls share it, so the check sees what the later one left.
        double value = 0;
        changed->splineChainPosition(&value);
        changed->splineChainTwist(&value);
        EXPECT_TRUE(std::isfinite(value + changed->splineChainRoll()));
        p.keepPart(changed->root());
        p.keepPart(changed->endEffector());
        p.keep(changed->rootNode());
        p.keep(changed->curveNode());
    }
    void editConstraint() {
        VoConstraint* changed = constraint();
        if (!changed) return;
        double uv[2] = {0.4, p.number()};
        changed->setOn(p.below(4) != 0);
        changed->setWeight(p.number());
        changed->setUV(uv);
        // Zeroed because each getter fills it just for its own kind of constraint, and may fail
        // even then.
        double point[3] = {};
        if (const auto* aim = changed->asAimConstraintPtr()) aim->at(point);
        if (const auto* turn = changed->asOrientationConstraintPtr()) turn->goalX(point);
        if (const auto* hold = changed->asPointConstraintPtr()) hold->point(point);
        EXPECT_TRUE(std::isfinite(point[0] + point[1] + point[2]));
        p.keep(changed->sourceNode());
        p.keep(changed->destinationNode());
        p.keepPart(changed->next());
    }

    void lookAtFields() {
        VoDagNode* at = node();
        if (!at) return;
        Visitor visitor(p);
        int result = 0;
        const Own<VoList> names(maybe() ? at->globalParamList() : at->localParamList());
        // Takes the first field alone, by name, and switches its local flag.
        if (names && names->first())
            at->setLocalParam(static_cast<VoParamItem*>(names->first())->name(), maybe());
        const Own<VoAnimatableExt::AnimationParameters> frames(VoAnimatableExt::animationParameters(at));
        for (int i = 0; frames && i < frames->frameCount; ++i)
            EXPECT_TRUE(std::isfinite(frames->frame(i).translation[0]));
        // One wrapper walks along all channels, since nextChannelD moves it instead of making a
        // new one. The walk ends when the step fails or the wrapper is no longer valid.
        for (Own<VoChannel> each(at->firstChannel()); each && VoIsValid(each.get());)
            if (at->nextChannelD(each.get()) != kSuccess) break;
        // Reading comes first, as from here on channels can vanish from the node.
        if (p.below(4) == 0) at->applyIteratorToChannels(&visitor, result);
        if (p.below(8) == 0) at->deleteAnimation();
    }
    void moveNode() {
        if (VoDagNode* moved = node()) moved->setWorldTranslation(p.number(), p.number(), p.number());
    }
    void show() {
        static const auto isFinite = [](VoDagNode* each) {
            double matrix[4][4];
            each->globalTransformationMatrix(matrix);
            for (const auto& row : matrix)
                for (const double number : row)
                    if (!std::isfinite(number)) return false;
            return true;
        };
        VoPlayFrame player;
        player.setShowSameFrame(maybe());
        // The frames are unordered, so playback jumps backwards as well as forwards.
        for (size_t i = 0; i < 3; ++i) player.viewFrame(p.number() * 3, maybe());
        // Leaves the scene at the same frame each time, wherever the random frames ended.
        VoPlayBack::gotoFrame(3);
        VoDagNode* each = node();
        // Drawn after playback, so the matrix of one node shows whether animation left it with
        // usable numbers. Without a node the check passes.
        EXPECT_TRUE(!each || isFinite(each));
    }

    void remove() {
        VoObject* gone = nullptr;
        switch (p.below(7)) {
            case 0:
                gone = channel();
                break;
            case 1:
                gone = action();
                break;
            case 2:
                gone = key();
                break;
            case 3:
                gone = handle();
                break;
            case 4:
                gone = constraint();
                break;
            // Covers 5 and 6, so nodes go twice as often as each of the other kinds.
            default:
                gone = node();
        }
        // Opened before the deletion and alive to the end of the function, so the deletion falls
        // within it. p isn't told, which is how wrappers of deleted objects stay in the draw.
        const VoUndoStep step("remove");
        if (gone) gone->deleteObject();
    }
    // Undoes in two cases of three, so redo usually has something to bring back.
    void undo() { p.below(3) ? VoUndo::undo() : VoUndo::redo(); }
    /// The scene joins itself.
    void store() {
        // One call in six goes on, and act() comes here once in 25 steps, so a run of 400 steps
        // stores two or three times on average.
        if (p.below(6) || VoUniverse::store(path.c_str()) != kSuccess) return;
        EXPECT_EQ(VoUniverse::retrieve(path.c_str()), kSuccess);
        for (VoChannel* each = VoUniverse::firstChannel(); each && p.below(4);) {
            // Fetched before keepPart takes over each, which must not be used after that.
            VoChannel* next = VoUniverse::nextChannel(each);
            p.keepPart(each);
            each = next;
        }
        // Also reached when retrieving failed, as EXPECT_EQ doesn't return. p still holds wrappers
        // of what is deleted here, and the steps after this go on with them.
        VoUniverse::deleteAll();
    }

    Program p;
};

// Runs one Rig per seed, counting up from the first, until time is up or something fails. Each run
// must leave a sound scene and give back its memory.
TEST(RandomAnimation, StaysWhole) {
    const auto setting = [](const char* name, const char* otherwise) {
        const char* set = std::getenv(name);
        return set ? set : otherwise;
    };
    VoUniverse::initialize();
    AR_scalar_set_quiet(true);  // expressions may have no value
    const char* stage = nullptr;
    VoUniverse::createNewStage("animation", stage);
    // Text that isn't a number counts as 0 here and below; with 0 seconds the loop doesn't run at
    // all.
    const auto first = static_cast<unsigned>(std::atoi(setting("VOREL_RANDOM_SEED", "1")));
    const std::chrono::duration<double> time(std::atof(setting("VOREL_RANDOM_SECONDS", "5")));
    const auto end = std::chrono::steady_clock::now() + time;
    long blocksAfterFirst = 0;
    // Time is looked at between seeds, so a run that has begun does all its steps. Stopping at the
    // first failure keeps the failing seed the last one in the output.
    for (unsigned seed = first; std::chrono::steady_clock::now() < end && !::testing::Test::HasFailure();
         ++seed) {
        SCOPED_TRACE("VOREL_RANDOM_SEED=" + std::to_string(seed));
        {
            // Lives in a block of its own so that the Rig, with all it keeps, is gone before
            // memory is counted.
            Rig rig(seed);
            for (int step = 0; step < 400; ++step) {
                rig.act();
                // Checks after steps 0, 20 and so on up to 380, so a broken scene is noticed at
                // most 20 steps after the cause, except after the last check.
                if (step % 20 == 0) scene_test::checkScene();
            }
            // No error if the run never stored anything; remove just returns false then.
            std::filesystem::remove(rig.path);
            VoUndo::clear();
            VoUniverse::deleteAll();
            // Once more, for whatever deleteAll may have recorded, since undo steps hold memory
            // that would count as not freed.
            VoUndo::clear();
        }
        const long blocks = qx::liveMemory().blocks;
        // What the first run leaves behind, such as tables that are built once, is the measure for
        // the others.
        if (seed == first) blocksAfterFirst = blocks;
        // The margin is for all runs together, not for each: from 1000 blocks, 1049 still passes
        // and 1050 fails, so a loss of one block per run shows after 50 more seeds.
        EXPECT_LT(blocks, blocksAfterFirst + 50) << "something was not freed";
    }
    VoUniverse::deleteStage(nullptr);
    // The setting is global, so it is put back for tests that run later in the same process.
    AR_scalar_set_quiet(false);
}

}  // namespace
