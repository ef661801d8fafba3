// Skeletons with handles and constraints, edited at random: undo and redo lead through the same states, and nothing is left of
// what has gone.
#include "../scene/scene.h"

#include <ostream>

#include "animation/constraints/constraints.h"
#include "animation/skeletons/joints.h"
#include "animation/skeletons/solving.h"
#include "events/events.h"
#include "scene/copies/copies.h"
#include "scene/edits.h"
#include "scene/flags.h"
#include "scene/places/transform.h"
#include "universe/universe.h"

namespace {

using scene_test::RandomScene;

// Builds scenes of joints, IK handles and constraints by random edits and checks them through text
// dumps. The edit functions draw their nodes and numbers from the RandomScene they are given and
// keep no state of their own, so the seed steers a run. One test hands them to testRandomEdits,
// one compares dumps through undo, redo and undo again, and one deletes nodes from inside the
// handler that is told of moves. That handler can reach nodes that an edit has just used.
void moveSomething(RandomScene& scene) {
    Dag_node* node = scene.node();
    if (!node) return;
    DagTransform transform = DAG_transform_get(node);
    transform.translation[scene.below(3)] = scene.number();
    transform.rotation[scene.below(3)] = 9 * scene.number();
    DAG_transform_set(node, transform);
    MSG_send_dag_modified(node);
}

// Hangs 3 to 6 joints one below the other. Turns of -40 and 30 alternate, and the same angles
// become the rest rotation, so the chain is bent at rest too.
void addChain(RandomScene& scene) {
    Dag_node* above = scene.group();
    const int count = 3 + scene.below(4);
    for (int i = 0; i < count; ++i) {
        Dag_node* joint = DAG_new_node("joint");
        DAG_insert_below(above, joint);
        AN_make_joint(joint);
        DagTransform transform;
        transform.translation[0] = 1 + scene.below(3);
        transform.rotation[2] = i % 2 ? 30 : -40;
        DAG_transform_set(joint, transform);
        AN_Joint record = *AN_get_joint(joint);
        std::ranges::copy(transform.rotation, record.rotation.rest);
        AN_set_joint(joint, record);
        above = joint;
    }
}

void addHandle(RandomScene& scene) {
    Dag_node* end = scene.node();
    Dag_node* root = end;
    // Climbs 2 to 5 parents. In a shallow place root ends as null and goes to IK_handle_create
    // like that.
    for (int steps = 2 + scene.below(4); steps && root; --steps) root = DAG_get_parent(root);
    IK_handle_create(root, end, scene.below(2) ? IK_SINGLE : IK_MULTI);
}

void addConstraint(RandomScene& scene) {
    CN_make_constraint(static_cast<CN_Kind>(1 + scene.below(3)), scene.node(), scene.node());
}

void switchHandle(RandomScene& scene) {
    if (IK_handle* handle = DAG_get_ik_handle(scene.node()))
        IK_handle_set_disabled(handle, !handle->isDisabled);
}

// Takes the first constraint of the node; std::abs keeps the new weight from being negative.
void changeConstraint(RandomScene& scene) {
    const Dag_node* node = scene.node();
    if (CN_node_constraints(node).empty()) return;
    MO_constraint_s* constraint = *CN_node_constraints(node).begin();
    if (scene.below(2))
        CN_constraint_delete(constraint);
    else
        change(constraint, &MO_constraint_s::weight, std::abs(scene.number()));
}

void regroup(RandomScene& scene) {
    Dag_node *node = scene.node(), *group = scene.group();
    if (node && group) DAG_group_general(group, node, false, true);
}

void copySomething(RandomScene& scene) {
    if (scene.below(3)) return;
    Dag_node* copy = DAG_copy_node(scene.node());
    if (copy) DAG_insert_beside(VO_getWorld(), copy);
}

// Deletes in one call of three, so that scenes can grow.
void deleteSomething(RandomScene& scene) {
    if (Dag_node* node = scene.below(3) ? nullptr : scene.node()) DAG_delete_node(node);
}

class RandomRigs : public scene_test::Scene {};

TEST_F(RandomRigs, AreTheSameAfterUndoAndRedo) {
    scene_test::addContentsToDump([](std::ostream& out, const Dag_node* node) {
        // A constraint or handle may have lost its node; the dump then says "none".
        const auto name = [](const Dag_node* each) { return each ? each->name : "none"; };
        for (const MO_constraint_s* each : CN_node_constraints(node))
            out << ' ' << CN_constraint_name(each) << each->weight << name(each->destination);
        if (const IK_handle* handle = DAG_get_ik_handle(node))
            out << " from " << name(handle->root) << " to " << name(handle->end_effector);
    });
    const auto update = [](RandomScene&) { MSG_send_update(); };
    for (unsigned seed = 0; seed < 40 && !HasFailure(); ++seed)
        scene_test::testRandomEdits(
            seed, 40,
            {addChain, addHandle, addHandle, addConstraint, changeConstraint, moveSomething, moveSomething,
             moveSomething, update, update, update, deleteSomething, regroup, copySomething});
}

/// An update belongs to the step that it follows from, also when it comes late, and there is nothing left to do for the next one.
TEST_F(RandomRigs, StandAgainWhereTheyStood) {
    const auto edits = {addChain,      addHandle,     addHandle,     addConstraint,    addConstraint,
                        moveSomething, moveSomething, moveSomething, changeConstraint, switchHandle};
    for (unsigned seed = 0; seed < 40; ++seed) {
        const bool isLate = seed % 2;
        RandomScene scene{std::mt19937(seed)};
        // states[0] is the scene before the first step, so states[i] belongs to the scene after i
        // steps.
        std::vector<std::string> states = {scene_test::dumpScene()};
        for (int i = 0; i < 30; ++i) {
            scene_test::edit([&] {
                // An edit may find no node and return. The extra node still gives the pass a step,
                // which keeps undo level with states.
                DAG_new_node("anchor");  // no step is empty
                edits.begin()[scene.below(static_cast<int>(edits.size()))](scene);
                if (!isLate) MSG_send_update();
            });
            if (isLate) MSG_send_update();
            states.push_back(scene_test::dumpScene());
            MSG_send_update();
            ASSERT_EQ(scene_test::dumpScene(), states.back()) << "nothing has changed; seed " << seed;
        }
        // The update comes before the comparison: after undo or redo it must find nothing to
        // change.
        const auto expectState = [&](size_t step) {
            MSG_send_update();
            ASSERT_EQ(scene_test::dumpScene(), states[step]) << "step " << step << ", seed " << seed;
        };
        // With 31 states this checks 29 down to 0, undoing before each check.
        for (size_t i = states.size() - 1; i-- > 0;) scene_test::undo(), expectState(i);
        for (size_t i = 1; i < states.size(); ++i) scene_test::redo(), expectState(i);
        for (size_t i = states.size() - 1; i-- > 0;) scene_test::undo(), expectState(i);
    }
}

/// Programs may delete anything while they are told of a move.
TEST_F(RandomRigs, OutliveWhoeverEditsInAHandler) {
    // Static, so that deleteNow can use them without a capture.
    static RandomScene* scene;
    static int deleted;
    const auto deleteNow = [](int, Dag_node*, bool) {
        // Goes on in one call of twelve. It draws from the same generator as the edits, so each
        // notice also shifts what they draw next.
        if (scene->below(12)) return;
        if (Dag_node* node = scene->node()) DAG_delete_node(node), ++deleted;
    };
    for (unsigned seed = 0; seed < 60; ++seed) {
        RandomScene random{std::mt19937(seed)};
        scene = &random;
        const auto rounds = [&](bool isRecorded) {
            for (int i = 0; i < 10; ++i) {
                addChain(random);
                for (int k = 0; k < 4; ++k) addHandle(random), addConstraint(random);
                // Connected for the moves alone: building the rig and undoing run without
                // deletions from the handler.
                MSG_connect_dag_modified(deleteNow);
                const auto edits = [&] {
                    for (int k = 0; k < 5; ++k) moveSomething(random), MSG_send_update();
                };
                isRecorded ? scene_test::edit(edits) : edits();
                MSG_disconnect_dag_modified(deleteNow);
                if (isRecorded && random.below(2)) scene_test::undo(), MSG_send_update();
            }
        };
        rounds(true);
        rounds(false);
        scene_test::checkScene();
    }
    // Of at most 6000 moves (60 seeds, 20 rounds, 5 moves) enough must have led to a deletion, or
    // the test would prove little.
    EXPECT_GT(deleted, 100);
}

}  // namespace
