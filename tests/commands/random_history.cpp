// Random graphs of commands and random edits around them: whatever happens, each result is what its command makes of its
// inputs as they are.
#include <algorithm>
#include <functional>

#include "../scene/scene.h"
#include "../scene/shapes.h"
#include "application/undo.h"
#include "base/signals.h"
#include "base/undo.h"
#include "commands/history.h"
#include "events/events.h"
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

// Runs up to 300 random steps for a seed: a batch of edits, an undo or a redo. After a step it
// updates the scene, lets the commands work out their results afresh and compares these with the
// curves that stand there. Edits are free functions that draw from the one generator in History,
// as does Meddler, which slips further edits in from signal handlers. An added or dropped draw
// therefore changes the rest of a seed's run. Commands that may lag are passed over, and a circle
// of dependence ends the run.
struct History {
    std::mt19937 random;

    // Gives 0 to count - 1, so count must be positive. As a condition, below(3) holds in two cases
    // of three.
    int below(int count) { return static_cast<int>(random() % static_cast<unsigned>(count)); }

    std::vector<Push*> commands() {
        std::vector<Push*> all;
        // The cast is unchecked: it relies on Push being the only kind of command these tests
        // create.
        for (MO_Command* command : MO_commands()) all.push_back(static_cast<Push*>(command->object.get()));
        return all;
    }
    Push* command() {
        const auto all = commands();
        return all.empty() ? nullptr : all[random() % all.size()];
    }
    /// Results of commands too.
    Dag_node* curve() {
        std::vector<Dag_node*> all;
        for (Dag_node* node = DAG_get_first_child(VO_getWorld()); node; node = node->next)
            all.push_back(node);
        // Two chains are walked, the children of the world and the nodes that follow the world
        // itself. Deeper nodes are not reached.
        for (Dag_node* node = VO_getWorld()->next; node; node = node->next) all.push_back(node);
        std::erase_if(all, [](const Dag_node* node) { return !DAG_get_zq_spline(node); });
        return all.empty() ? nullptr : all[random() % all.size()];
    }
};

void makeCurve(History& history) {
    DAG_insert_below(VO_getWorld(), DAG_new_spline_node(newSpline(1 + history.below(3), 1 + history.below(3),
                                                                  history.below(10))));
}

void makeCommand(History& history) {
    Dag_node* curve = history.curve();
    std::vector<Dag_node*> others;
    // The same curve may come up twice, or be the main input or another command's result, which is
    // how chains of commands arise.
    for (int n = history.below(3); n; --n) others.push_back(history.curve());
    // Without any curve, others can hold only nulls, so this has to come before newPush().
    if (!curve) return;
    MO_Command* command = newPush(curve, others).command();
    // Two of three commands run at once, the others are only marked and wait for an update.
    if (history.below(3))
        MO_cmd_execute(command);
    else
        MO_cmd_modified(command);
}

void move(History& history) {
    Dag_node* node = history.curve();
    if (!node) return;
    DagTransform transform = DAG_transform_get(node);
    transform.translation[history.below(3)] = history.below(10);
    DAG_transform_set(node, transform);
    MSG_send_dag_modified(node);
}

void reshape(History& history) {
    Dag_node* node = history.curve();
    // A curve that a command makes is left alone: changed by hand, it would no longer match the
    // inputs and checkResults() would fail.
    if (!node || !VO_getDependence()->linkedWith(node, DependenceLink::Makes).empty()) return;
    DAG_replace_zq_spline_n(node, 1,
                            newSpline(1 + history.below(3), 1 + history.below(3), history.below(10)));
}

void deleteCurve(History& history) {
    DAG_delete_node(history.curve());
}

void deleteCommand(History& history) {
    if (Push* push = history.command()) MO_cmd_delete(push->command());
}

void replaceInput(History& history) {
    Push* push = history.command();
    Dag_node* curve = history.curve();
    // Taking its own result as input would be the shortest circle, so that is ruled out before the
    // longer ones.
    if (!push || !push->command()->constructors || curve == push->result.value) return;
    if (MO_cmd_leads_to(push->command(), curve, NodeUse::Made)) return;  // in a circle nothing is right
    MO_cmd_replace(push->command(), *push->command()->constructors, curve);
}

void freeze(History& history) {
    if (Push* push = history.command()) MO_cmd_set_frozen(push->command(), history.below(2));
}

void hide(History& history) {
    Dag_node* node = history.curve();
    if (node) history.below(3) ? DU_show_node(node) : DU_hide_node(node);
}

using Edit = void (*)(History&);
// Repeated entries are weights: of the 13, three are move, two each are makeCommand and reshape,
// and the rest come once.
constexpr Edit kEdits[] = {makeCurve, makeCommand, makeCommand,   move,         move,   move, reshape,
                           reshape,   deleteCurve, deleteCommand, replaceInput, freeze, hide};

/// Those that may lag behind.
bool mayLag(Push& push) {
    MO_Command* command = push.command();
    for (const MO_CmdReference* input = command->constructors; input; input = input->next)
        if (DAG_is_deleted(input->node)) return true;
    return MO_cmd_is_frozen(command) || !command->graph().isWanted(*command);
}

/// Unrecorded edits between steps can lead there when others are undone. In a circle nothing is right, and it stays so until
/// the next change.
bool hasCircle(History& history) {
    // A command lies in a circle when its result derives from itself, so each result is asked
    // about itself.
    return std::ranges::any_of(
        history.commands(), [](Push* push) { return MO_cmd_node_derives_from(push->result, push->result); });
}

void checkResults(History& history, const char* after) {
    for (Push* push : history.commands()) {
        if (mayLag(*push)) continue;
        // A failed assertion leaves only this function. The test's loop stops because it asks
        // HasFailure() before the next step.
        ASSERT_FALSE(push->command()->isStale()) << after;
        const ZqOwned<zq_spline> expected = push->made();
        const zq_spline* result = DAG_get_zq_spline(push->result);
        // No curve on either side counts as agreement.
        ASSERT_EQ(!expected, !result) << after;
        if (!result) continue;
        // Compared exactly, without a tolerance, as both come from the same computation on the
        // same inputs.
        ASSERT_EQ(expected->knots, result->knots) << after;
        ASSERT_EQ(expected->cvs, result->cvs) << after;
    }
}

/// A program that edits in its message handlers, now and then, also while commands run.
struct Meddler {
    explicit Meddler(History& h) : history(h) {
        MSG_signal_dag_modified_geometry().connect(&client, [this](int, Dag_node*) { meddle(); });
        MSG_signal_dag_replace_geometry().connect(&client, [this](int, Dag_node*) { meddle(); });
    }
    void meddle() {
        if (patience == 0 || VO_undo_is_active() || history.below(4) != 0) return;
        // Lowered before the edit, because the edit may send the same signals and come back here.
        // With a patience of 2, edits nest at most two deep.
        --patience;
        ++nesting::programHandlers;
        constexpr Edit kOften[] = {move, reshape, move, deleteCurve, deleteCommand};
        kOften[history.random() % std::size(kOften)](history);
        --nesting::programHandlers;
    }

    History& history;
    int patience = 0;
    qxRTB::SignalClient client;
};

struct RandomHistory : Scene, testing::WithParamInterface<int> {};

TEST_P(RandomHistory, ResultsAreWhatTheInputsMake) {
    History history{std::mt19937(static_cast<unsigned>(GetParam()))};
    Meddler meddler(history);
    const qxUndo::Manager* manager = qxUndo::getInstalledManager();
    // A circle is looked for before each step too, since the step before may have closed one.
    for (int step = 0; step < 300 && !HasFailure() && !hasCircle(history); ++step) {
        // 0 edits without recording, 1 to 6 record, 7 redoes, 8 and 9 undo. A 7 with nothing to
        // redo undoes instead, and with nothing to undo the step is just an update.
        const int what = history.below(10);
        meddler.patience = history.below(3);
        const bool isRecorded = what != 0;
        const char* name = "edit";
        const auto edits = [&] {
            for (int n = 1 + history.below(5); n; --n) {
                kEdits[history.random() % std::size(kEdits)](history);
                // About a third of the edits are followed by an update, so commands also run in
                // the middle of a recorded step.
                if (history.below(3) == 0) MSG_send_update();
            }
        };
        if (what < 7) {
            isRecorded ? edit(edits) : edits();
        } else if (what == 7 && manager->canRedo()) {
            name = "redo";
            redo();
        } else if (manager->canUndo()) {
            name = "undo";
            undo();
        }
        MSG_send_update();
        if (!hasCircle(history)) checkResults(history, (std::to_string(step) + name).c_str());
    }
}
INSTANTIATE_TEST_SUITE_P(Seeds, RandomHistory, testing::Range(0, 200));

}  // namespace
