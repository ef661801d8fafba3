// Commands follow what they read.
#include <gmock/gmock.h>

#include "../scene/scene.h"
#include "../scene/shapes.h"
#include "application/change.h"
#include "commands/history.h"
#include "events/events.h"
#include "files/scenes/merge.h"
#include "kinds.h"
#include "scene/edits.h"
#include "scene/flags.h"
#include "scene/look/display_modes.h"
#include "scene/places/transform.h"
#include "system/nesting.h"
#include "universe/universe.h"

using namespace commands_test;
using namespace scene_test;

namespace {

// What the expected heights rest on: a Push gives the height of its curve plus its factor times
// the heights of its others, and the factor is 1 at first. Inputs are lifted by their transforms,
// while results are read from their control points.
struct Updates : Scene {
    static Dag_node* curve(double height = 0) {
        Dag_node* node = DAG_new_spline_node(newSpline(3, 2, height));
        DAG_insert_below(VO_getWorld(), node);
        return node;
    }
    // Only marks the node as modified. Nothing is brought up to date until the caller sends the
    // update, so a test can put several changes before it.
    static void move(Dag_node* node, double y) {
        DagTransform transform = DAG_transform_get(node);
        transform.translation[1] = y;
        DAG_transform_set(node, transform);
        MSG_send_dag_modified(node);
    }
    static double heightOf(Dag_node* node) { return DAG_get_zq_spline(node)->cv(0)[1]; }
};

TEST_F(Updates, FollowWhatTheyReadAndComeBackWithTheStep) {
    Dag_node *a = curve(), *b = curve(1);
    Push* push;
    edit([&] {
        push = &newPush(a, {b});
        EXPECT_EQ(MO_cmd_execute(push->command()), 0);
    });
    ASSERT_TRUE(push->result.value);
    EXPECT_EQ(heightOf(push->result), 1);

    edit([&] {
        move(a, 5);
        MSG_send_update();
    });
    EXPECT_EQ(heightOf(push->result), 6);
    // Counted before the undo: the step has to carry the old and the new result itself, and going
    // back and forth must not add a run.
    const int runs = push->runs;

    undo();
    MSG_send_update();
    EXPECT_EQ(heightOf(push->result), 1);
    redo();
    MSG_send_update();
    EXPECT_EQ(heightOf(push->result), 6);
    EXPECT_EQ(push->runs, runs) << "the results came back by themselves";

    undo(), undo();
    // The first undo takes back the move, the second the command with its result. The two input
    // curves were made outside of any edit, so they stay.
    EXPECT_EQ(children(), "spline spline#2");
    redo(), redo();
    EXPECT_EQ(heightOf(push->result), 6);
}

// A reads a, B reads a and what A made: B must not run before A, nor twice.
TEST_F(Updates, RunOnceInTheOrderOfDependence) {
    Dag_node* a = curve();
    // The one that has to run last is made first, so going by the order in which they were made
    // would be wrong.
    Push& last = newPush(a);
    Push& first = newPush(a);
    MO_cmd_execute(first.command());
    last.others = {first.result.value};
    announceChange(&last);
    MSG_send_update();
    const int runs = last.runs;
    move(a, 2);
    MSG_send_update();
    // With a at 2 the first result is 2, and 2 + 2 = 4. Had this one run before the other, it
    // would have read the old height 0 and given 2.
    EXPECT_EQ(heightOf(last.result), 4);
    EXPECT_EQ(last.runs, runs + 1);
}

// A program that hears of a result may edit the input, and bring all up to date: what the run works with has to stay.
TEST_F(Updates, DontBeginAgainWithinTheirRun) {
    Dag_node* const a = curve();
    Push& push = newPush(a);
    MO_cmd_execute(push.command());
    // Called in the middle of the run. The update sent in here must not start the same command
    // again, which the count of runs shows; the change is taken up by the update after the run.
    push.atWork = [](Push& self) {
        const nesting::ProgramAtWork program;
        const int runs = self.runs;
        move(self.curve, 5);
        MSG_send_update();
        EXPECT_EQ(self.runs, runs);
    };
    MO_cmd_execute(push.command());
    MSG_send_update();
    EXPECT_EQ(heightOf(push.result), 5);
}

TEST_F(Updates, KeepTheirInputsUntilTheRunEnds) {
    Dag_node *const a = curve(), *const other = curve();
    Push& push = newPush(a, {other});
    MO_cmd_execute(push.command());
    move(a, 1);
    push.atWork = [](Push& self) {
        const nesting::ProgramAtWork program;
        // The input is deleted while the command works with it. The reference and the command have
        // to last until the run is over, and only then does the command go, too.
        DAG_delete_node(self.others.at(0));
        EXPECT_FALSE(self.command()->isDeleted || self.command()->isFreed);
        EXPECT_EQ(self.others.size(), 1u) << "the run may be in the middle of them";
    };
    // The deletion falls into this step, so a single undo has to bring back the input, the command
    // and the reference between them.
    edit([&] { MO_cmd_execute(push.command()); });
    EXPECT_TRUE(push.command()->isDeleted) << "it can't do without";
    undo();
    EXPECT_FALSE(push.command()->isDeleted);
    EXPECT_EQ(push.others.at(0).value, other);
}

TEST_F(Updates, WaitUntilSomebodySeesTheResult) {
    Dag_node* a = curve();
    Push &first = newPush(a), &second = newPush(a);
    MO_cmd_execute(first.command());
    second.curve = first.result.value;
    announceChange(&second);
    MSG_send_update();

    // Moves the input and tells whether the first command has run, since its result then has the
    // same height.
    const auto follows = [&](double height) {
        move(a, height);
        MSG_send_update();
        return heightOf(first.result) == height;
    };
    DU_hide_node(first.result);
    EXPECT_TRUE(follows(1)) << "what is made from it is seen";
    // Now neither result is seen, so both commands may rest. Showing the second one again has to
    // run the first one as well, as it lies between.
    DU_hide_node(second.result);
    EXPECT_FALSE(follows(2));
    DU_show_node(second.result);
    MSG_send_update();
    EXPECT_EQ(heightOf(second.result), 2);

    MO_cmd_set_frozen(first.command(), true);
    EXPECT_FALSE(follows(3));
    MO_cmd_set_frozen(first.command(), false);
    MSG_send_update();
    EXPECT_EQ(heightOf(second.result), 3);
}

TEST_F(Updates, ReachWhateverPlaceOfTheResultIsSeen) {
    Dag_node *a = curve(), *group = make("group"), *other = make("other");
    Push& push = newPush(a);
    MO_cmd_execute(push.command());
    const auto follows = [&](double height) {
        move(a, height);
        MSG_send_update();
        return heightOf(push.result) == height;
    };
    DAG_group_general(group, push.result, false, true);
    DU_hide_node(group);
    EXPECT_FALSE(follows(1));
    Dag_node* const instance = make("instance");
    // The result now has a second place, below the instance. Showing that one is enough to make up
    // for the move that was left out while the group was hidden.
    DAG_insert_instance(group, instance);
    DU_show_node(instance);
    MSG_send_update();
    EXPECT_EQ(heightOf(push.result), 1) << "the instance is seen";
    EXPECT_TRUE(follows(2));
    DU_hide_node(instance);
    EXPECT_FALSE(follows(3));
    DAG_group_general(other, push.result, false, true);
    MSG_send_update();
    EXPECT_EQ(heightOf(push.result), 3) << "it has left the hidden group";
}

TEST(JoinedScenes, TakeTheirCommandsAlong) {
    VO_Universe *target = VO_createUniverse_nostage(), *source = VO_createUniverse_nostage();
    Dag_node* a = Updates::curve();
    Push& push = newPush(a);
    MO_cmd_execute(push.command());
    VO_setUniverse(target);
    ASSERT_TRUE(mergeUniverseInto(source, target));
    Updates::move(a, 3);
    MSG_send_update();
    EXPECT_EQ(Updates::heightOf(push.result), 3);
    EXPECT_TRUE(MO_cmd_node_has_history(push.result));
    VO_freeUniverse(&target, false);
}

TEST_F(Updates, KeepTheLastResultWhenTheyFail) {
    Push& push = newPush(curve(1));
    MO_cmd_execute(push.command());
    push.failure = 7;
    EXPECT_EQ(MO_cmd_execute(push.command()), 7);
    EXPECT_EQ(push.command()->status, 7);
    EXPECT_EQ(heightOf(push.result), 1);
}

// Deleting the input takes the command along but leaves its result, now without history. Moving
// the input after the undo shows that the link is back, not just the nodes.
TEST_F(Updates, GoWithTheirInputAndComeBackWithIt) {
    Dag_node* a = curve();
    Push& push = newPush(a);
    MO_cmd_execute(push.command());
    Dag_node* result = push.result;
    edit([&] { DAG_delete_node(a); });
    EXPECT_TRUE(push.command()->isDeleted);
    EXPECT_FALSE(MO_cmd_node_has_history(result));
    EXPECT_FALSE(DAG_is_deleted(result));
    undo();
    move(a, 4);
    MSG_send_update();
    EXPECT_EQ(heightOf(result), 4);
}

TEST_F(Updates, AreToldOtherThingsUndoably) {
    Dag_node *a = curve(1), *b = curve(2);
    // a is read twice, as the curve and among the others, which gives 1 + 1 = 2. Replaced in both
    // places it gives 2 + 2 = 4; replaced in one alone it would give 3.
    Push &push = newPush(a, {a}), &other = newPush(b);
    MO_cmd_execute(push.command());
    const auto now = [&] {
        MSG_send_update();
        return heightOf(push.result);
    };
    edit([&] {
        EXPECT_TRUE(MO_cmd_replace(push.command(), a, b));
        EXPECT_EQ(now(), 4) << "b wherever a was";
    });
    // Something that the command doesn't read can't be replaced, and the call says so.
    EXPECT_FALSE(MO_cmd_replace(push.command(), other.result.value, a));
    edit([&] {
        // 2 + 10 * 2 = 22. Copying the settings of the other command brings the factor back to 1
        // and so the height to 4, while the inputs stay its own.
        EXPECT_TRUE(change(&push, &Push::factor, 10));
        EXPECT_EQ(now(), 22);
    });
    edit([&] {
        EXPECT_TRUE(MO_cmd_copy_settings(other.command(), push.command()));
        EXPECT_EQ(now(), 4);
    });
    for (const double height : {22, 4, 2}) {
        undo();
        EXPECT_EQ(now(), height);
    }
    EXPECT_TRUE(MO_cmd_is_constructor(push.command(), a));
    EXPECT_FALSE(MO_cmd_is_constructor(push.command(), b));
    for (const double height : {4, 22, 4}) {
        redo();
        EXPECT_EQ(now(), height);
    }
}

/// Whatever a command does to itself while it runs, and however it was called, it ends cleanly.
struct EndWhileRunning : Updates, testing::WithParamInterface<std::tuple<int, int>> {};

TEST_P(EndWhileRunning, Cleanly) {
    static void (*const kEnds[])(Push&) = {
        [](Push& push) { DAG_delete_node(push.curve); },
        [](Push& push) { DAG_delete_node(push.result); },
        [](Push& push) { MO_cmd_delete(push.command()); },
        [](Push& push) {
            MO_Command* self = push.command();
            MO_cmd_free(&self);
        },
        [](Push& push) { MO_cmd_free_all(); },
    };
    static void (*const kCalls[])(Push&) = {
        [](Push& push) { MO_cmd_execute(push.command()); },
        [](Push& push) {
            MO_cmd_modified(push.command());
            MSG_send_update();
        },
        [](Push& push) {
            edit([&] {
                MO_cmd_modified(push.command());
                MSG_send_update();
            });
            undo();
            MSG_send_update();
            redo();
        },
    };
    Push& push = newPush(curve());
    MO_cmd_execute(push.command());
    // Somebody reads the result, so that the end of the first command also meets a command that
    // depends on it.
    newPush(push.result);
    push.atWork = kEnds[std::get<0>(GetParam())];
    kCalls[std::get<1>(GetParam())](push);
    // There is nothing to compare here: the test passes if none of the ways to end crashes, in the
    // run or in the update after it.
    MSG_send_update();
}
// The upper bounds are left out of a range, so these are the indices 0 to 4 of kEnds and 0 to 2 of
// kCalls, 15 pairs in all. Whoever adds an entry there has to widen the range here.
INSTANTIATE_TEST_SUITE_P(Ways, EndWhileRunning, testing::Combine(testing::Range(0, 5), testing::Range(0, 3)));

}  // namespace
