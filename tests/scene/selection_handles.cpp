/*
 * Follows one selection handle through being made, moved and deleted, each in an undo group of its
 * own, and back again.
 */
#include "scene/hanging/selection_handles.h"

#include "scene.h"
#include "scene/places/transform.h"

using namespace scene_test;
using qxLinear::Point;

namespace {

struct SelectionHandles : Scene {};

TEST_F(SelectionHandles, MoveWithTheirNodeAndComeBackOnUndo) {
    Dag_node* node = make("node");
    DagTransform transform;
    transform.translation[0] = 5;
    edit([&] {
        MO_sel_handle_create(node);
        MO_sel_handle_create(node);  // it has one
    });
    edit([&] { DAG_transform_set(node, transform); });
    edit([&] { MO_sel_handle_move_by(node, {0, 2, 0}); });
    EXPECT_EQ(MO_sel_handle_get(node), Point(0, 2, 0));
    // The handle's own position is relative to the node: (0, 2, 0) plus the translation (5, 0, 0).
    EXPECT_EQ(MO_sel_handle_get_world(node), Point(5, 2, 0));
    edit([&] { MO_sel_handle_delete(node); });
    EXPECT_FALSE(MO_sel_handle_get(node));
    // The first two take back the deletion and the move, the next two the transform and the
    // creation.
    undo(), undo();
    EXPECT_EQ(MO_sel_handle_get(node), Point(0, 0, 0));
    undo(), undo();
    EXPECT_FALSE(MO_sel_handle_get(node));
    // Setting a position doesn't make a handle where there is none.
    MO_sel_handle_set(node, Point(1, 1, 1));
    EXPECT_FALSE(MO_sel_handle_get(node));
}

}  // namespace
