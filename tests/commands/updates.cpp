// Commands follow what they read.
#include <gmock/gmock.h>

#include "../scene/scene.h"
#include "../scene/shapes.h"
#include "events/events.h"
#include "kinds.h"
#include "scene/edits.h"
#include "scene/places/transform.h"
#include "universe/universe.h"

using namespace commands_test;
using namespace scene_test;

namespace {

struct Updates : Scene {
    static Dag_node* curve(double height = 0) {
        Dag_node* node = DAG_new_spline_node(newSpline(3, 2, height));
        DAG_insert_below(VO_getWorld(), node);
        return node;
    }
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
    const int runs = push->runs;

    undo();
    MSG_send_update();
    EXPECT_EQ(heightOf(push->result), 1);
    redo();
    MSG_send_update();
    EXPECT_EQ(heightOf(push->result), 6);
    EXPECT_EQ(push->runs, runs) << "the results came back by themselves";

    undo(), undo();
    EXPECT_EQ(children(), "spline spline#2");
    redo(), redo();
    EXPECT_EQ(heightOf(push->result), 6);
}

}  // namespace
