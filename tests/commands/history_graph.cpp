// What leads to what, and what is shown of it.
#include "commands/history_graph.h"

#include <gmock/gmock.h>

#include "../scene/scene.h"
#include "../scene/shapes.h"
#include "commands/history.h"
#include "events/events.h"
#include "kinds.h"
#include "picking/pick_flags.h"
#include "picking/pick_lists.h"
#include "scene/edits.h"
#include "scene/flags.h"
#include "universe/universe.h"

using namespace commands_test;
using namespace scene_test;
using testing::ElementsAre;

namespace {

struct Graph : Scene {
    static Dag_node* curve() {
        Dag_node* node = DAG_new_spline_node(newSpline());
        DAG_insert_below(VO_getWorld(), node);
        return node;
    }
    // Runs the command at once, so its result can be the input of the next one.
    static Push& make(Dag_node* input, std::vector<Dag_node*> others = {}) {
        Push& push = newPush(input, std::move(others));
        MO_cmd_execute(push.command());
        return push;
    }
    /// Numbers of the commands as they were made, and their levels.
    std::vector<std::pair<size_t, int>> numbers(const std::vector<qxDMD::HistoryGraph::Step>& steps) {
        // Tests fill made in the order of their commands. A command that is not in it gets
        // made.size() as its number, which matches no expected step.
        std::vector<std::pair<size_t, int>> result;
        for (const auto& step : steps) {
            const auto place = std::ranges::find(made, step.command->command);
            result.emplace_back(place - made.begin(), step.level);
        }
        return result;
    }
    std::vector<MO_Command*> made;
};

// 0 feeds 1, both feed 2; 3 stands alone with another curve.
TEST_F(Graph, LeadsFromRootsToWhatFollows) {
    Push& a = make(curve());
    Push& b = make(a.result);
    Push& c = make(a.result, {b.result});
    Push& d = make(curve());
    for (const Push* push : {&a, &b, &c, &d}) made.push_back(push->command());

    const qxDMD::HistoryGraph graph;
    // The first three hang together and count as one group, and the fourth is another. Each group
    // has one root here.
    EXPECT_EQ(graph.groupCount(), 2);
    ASSERT_EQ(graph.roots().size(), 2u);
    EXPECT_EQ(graph.roots()[1]->command, d.command());
    using Steps = std::vector<std::pair<size_t, int>>;
    // The third command takes the result of the first directly, but also that of the second, so it
    // stands at level 2 and not at 1.
    EXPECT_EQ(numbers(graph.byLevels()), (Steps{{0, 0}, {1, 1}, {2, 2}, {3, 0}}));
    // Levels count from the command asked for, which is at 0 itself, and what leads to it is left
    // out.
    EXPECT_EQ(numbers(graph.byLevels(b.command())), (Steps{{1, 0}, {2, 1}}));
    // The third command can be reached in two ways and is listed once.
    EXPECT_EQ(numbers(graph.inDepth(a.command())).size(), 3u);
    EXPECT_EQ(graph.commands()[1].inputs[0].dependency->name(), a.result->name);

    EXPECT_TRUE(MO_cmd_node_derives_from(a.curve, c.result));
    EXPECT_FALSE(MO_cmd_node_derives_from(a.curve, d.result));
    EXPECT_TRUE(MO_cmd_leads_to(a.command(), c.result, NodeUse::Made));
    // Leading goes one way only: what the second command was made from does not follow from it.
    EXPECT_FALSE(MO_cmd_leads_to(b.command(), a.result, NodeUse::Made));
}

TEST_F(Graph, EndsTheHistoryOfANode) {
    Push& a = make(curve());
    Push& b = make(a.result);
    EXPECT_TRUE(MO_cmd_node_has_history(VO_getWorld()) || MO_cmd_node_has_history(a.result));
    // Done within an edit, so that the single undo below brings the history back.
    edit([&] { MO_cmd_delete_history_of(a.result, true); });
    EXPECT_FALSE(MO_cmd_node_has_history(a.result));
    // The command that made this result is still there, though its input has lost its history.
    EXPECT_TRUE(MO_cmd_node_has_history(b.result));
    undo();
    EXPECT_TRUE(MO_cmd_node_has_history(a.result));
}

TEST_F(Graph, ShowsWhatFollowsFromAPick) {
    Push& a = make(curve());
    Push& b = make(a.result);
    Push& alone = make(curve());
    // In this test the first flag is on the picked curve and the result made directly from it, the
    // second on results of commands, and the third on all that follows from the pick.
    const auto marks = [](const Dag_node* node) {
        return std::vector<bool>{DAG_get_flag_20000(node), DAG_get_flag_10000(node),
                                 DAG_get_flag_40000(node)};
    };
    PK_pick_item(ITEM_NODE, a.curve, VO_getWorld());
    // The marks are read after the pick has been announced, the list flushed and the refresh
    // prepared, in this order.
    dag_send_pick_flags_modified();
    DAG_flush_pick_list_modified();
    MSG_send_pre_refresh();
    EXPECT_THAT(marks(a.curve), ElementsAre(true, false, false));
    EXPECT_THAT(marks(a.result), ElementsAre(true, true, true));
    EXPECT_THAT(marks(b.result), ElementsAre(false, true, true));
    EXPECT_THAT(marks(alone.result), ElementsAre(false, true, false));

    PK_clear_picks();
    MSG_send_pre_refresh();
    // The mark for following goes with the pick, while the one for a command's result stays.
    EXPECT_THAT(marks(b.result), ElementsAre(false, true, false));
    MO_cmd_delete(b.command());
    MSG_send_pre_refresh();
    // Deleting the command that used this result does not touch the one that made it, so its mark
    // remains.
    EXPECT_THAT(marks(a.result), ElementsAre(false, true, false));
}

}  // namespace
