// Commands that read construction points, vectors and planes.
#include <gmock/gmock.h>

#include "../scene/scene.h"
#include "../scene/shapes.h"
#include "base/undo.h"
#include "commands/commands.h"
#include "commands/construction/dynamic_section.h"
#include "display/entities/curve_points.h"
#include "display/entities/shown.h"
#include "display/entities/space_points.h"
#include "display/entities/vectors.h"
#include "events/events.h"
#include "kinds.h"
#include "nurbs/curves/conics.h"
#include "scene/edits.h"
#include "scene/layers/table.h"
#include "scene/places/transform.h"
#include "universe/universe.h"

using namespace scene_test;
using namespace commands_test;

namespace {

/// A line along a vector.
struct Along final : CommandOf<Along> {
    static constexpr int kNumber = 122;

    Input<VO_Displayable*> vector;
    Output<Dag_node*> result;
    // Shared by all instances, so a test sets it to 0 or compares it with a value read earlier.
    static inline int runs = 0;

    template <class Io>
    void fields(Io& io) {
        io("vector", vector);
        io("result", result);
    }
    int run() override {
        ++runs;
        qxLinear::ParamLine line;
        // A vector that yields no line ends the run with status 1; the tests take 0 for success.
        if (!DISP_vector_line(vector, line)) return 1;
        // The curve begins at the line's own point, so the first control point, which startOf
        // reads, shows where the vector starts.
        return show(result, zq_bs_line_2pt(line.point().data(), line.eval(1).data())) ? 0 : 1;
    }
};
const CommandRow row(Along::kNumber, "Along", kPlainCommand, makeCommand<Along>);

class CommandsOnEntities : public Scene {
 protected:
    static Dag_node* curve(double height) {
        Dag_node* node = DAG_new_spline_node(newSpline(3, 2, height), "curve");
        DAG_insert_below(VO_getWorld(), node);
        return node;
    }
    // Sets z outright instead of adding to it: lift(node, 3) leaves z at 3 whatever it was before.
    // The change is announced before the update goes out, and callers expect dependent commands to
    // have run by the time this returns.
    static void lift(Dag_node* node, double z) {
        DagTransform transform = DAG_transform_get(node);
        transform.translation[2] = z;
        DAG_transform_set(node, transform);
        MSG_send_dag_modified(node);
        MSG_send_update();
    }
    static double startOf(const Dag_node* node) { return DAG_get_zq_spline(node)->cv(0)[2]; }
};

// Along rests on the results of two other commands through the two ends of its vector. It has to
// run behind both, and just once for an update in which both changed.
TEST_F(CommandsOnEntities, RunOnceBehindWhatThoseRestOn) {
    Dag_node *const source = curve(0), *const other = curve(1);
    Push &first = newPush(source), &second = newPush(other);
    MO_cmd_execute(first.command());
    MO_cmd_execute(second.command());

    MO_Command* command = MO_cmd_allocate(Along::kNumber);
    auto& along = static_cast<Along&>(*command->object);
    VO_Displayable* const start = DISP_add_to_list(DISP_create_curve_point(first.result, 0));
    VO_Displayable* const end = DISP_add_to_list(DISP_create_curve_point(second.result, 1));
    along.vector = DISP_add_to_list(DISP_create_vector(start, end));
    ASSERT_TRUE(MO_cmd_install(command));
    // Zeroed after the install, so that the count begins with the execution that follows.
    Along::runs = 0;
    ASSERT_EQ(MO_cmd_execute(command), 0);

    edit([&] {
        DagTransform up;
        up.translation[2] = 5;
        // Both nodes change before the one update is sent; an update after each could run Along
        // twice and spoil the count.
        for (Dag_node* node : {source, other}) {
            DAG_transform_set(node, up);
            MSG_send_dag_modified(node);
        }
        MSG_send_update();
    });
    // One run from MO_cmd_execute and one from the update, though both ends of the vector moved.
    EXPECT_EQ(along.runs, 2);
    EXPECT_EQ(startOf(along.result), 5);
    undo();
    EXPECT_EQ(startOf(along.result), 0);
    // Undo puts the earlier result back without running the command again.
    EXPECT_EQ(along.runs, 2);

    Dag_node* const elsewhere = curve(2);
    Push& third = newPush(elsewhere);
    MO_cmd_execute(third.command());
    VO_Displayable* const newStart = DISP_add_to_list(DISP_create_curve_point(third.result, 0));
    // The vector now starts on the result of a command made after Along. Run in order of creation,
    // Along would come first and read the old result.
    DISP_put_on(along.vector, {{newStart}, {end}});
    MSG_send_update();
    // Read after the update, so that a run caused by the new start isn't mixed with the one that
    // lift brings about.
    const int before = along.runs;
    lift(elsewhere, 3);
    EXPECT_EQ(startOf(along.result), 3);
    EXPECT_EQ(along.runs, before + 1) << "it comes behind the newer command";
}

TEST_F(CommandsOnEntities, ComeBackWithWhatTheirsRestOn) {
    Dag_node* const ground = curve(0);
    MO_Command* command = MO_cmd_allocate(Along::kNumber);
    auto& along = static_cast<Along&>(*command->object);
    VO_Displayable* const start = DISP_add_to_list(DISP_create_curve_point(ground, 0));
    along.vector = DISP_add_to_list(DISP_create_vector_from_direction(start, {0, 0, 1}));
    ASSERT_TRUE(MO_cmd_install(command));
    ASSERT_EQ(MO_cmd_execute(command), 0);
    edit([&] { DAG_delete_node(ground); });
    EXPECT_FALSE(MO_cmd_is_installed(command) && command->isThere());
    undo();
    ASSERT_TRUE(command->isThere());
    // The link from the curve through point and vector must work again too, so raising the curve
    // has to move the result.
    lift(ground, 3);
    EXPECT_EQ(startOf(along.result), 3);

    edit([&] { DAG_delete_node(ground); });
    // With the history emptied no undo can bring the command back, so even the list that includes
    // deleted ones must be empty.
    qxUndo::getInstalledManager()->clear();
    for (MO_Command* each : MO_commands(MO_commands::WithDeleted)) ADD_FAILURE() << each->row.name;
}

TEST_F(CommandsOnEntities, LayersAreUndone) {
    VO_Displayable* const vector = DISP_vector_from_two_positions({0, 0, 0}, {1, 0, 0});
    const int layer = layer_table_create_layer(*VO_getUniverse()->layers);
    edit([&] { EXPECT_TRUE(DISP_set_layer(vector, layer)); });
    // The layer is set on the vector alone, yet its supports take it too: one is checked here, the
    // other after undo.
    EXPECT_EQ(vector->support(0)->layer, layer);
    undo();
    EXPECT_EQ(vector->layer, 0);
    EXPECT_EQ(vector->support(1)->layer, 0);
}

TEST_F(CommandsOnEntities, ADynamicSectionEndsWithWhatItCuts) {
    Dag_node* node = DAG_new_spline_node(newSpline(), "curve");
    DAG_insert_below(VO_getWorld(), node);
    MO_Command* command = MO_cmd_allocate(DynamicSection::kNumber);
    static_cast<DynamicSection&>(*command->object).objects = {node};
    // An edit of its own, so that the single undo below takes back the deletion and leaves the
    // command installed.
    edit([&] { EXPECT_TRUE(MO_cmd_install(command)); });
    EXPECT_EQ(MO_cmd_execute(command), 0);
    edit([&] {
        DAG_delete_node(node);
        MSG_send_update();
    });
    EXPECT_TRUE(command->isDeleted);
    undo();
    EXPECT_FALSE(command->isDeleted);
}

}  // namespace
