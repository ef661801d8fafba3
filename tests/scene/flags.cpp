/*
 * Exercises display flags, symmetry, draw settings, versions and transforms through the scene's
 * own functions. The flag tests build small trees with the Scene fixture, make changes inside
 * edit() so that they form one undo step, and read the state back before and after undo(). Several
 * of them also check that a call which changes nothing leaves no step behind. The Transforms tests
 * need no scene: they turn plain DagTransform values into matrices and back, and compare within
 * 1e-12.
 */
#include "scene/flags.h"

#include "base/linear/matrix.h"
#include "base/signals.h"
#include "base/undo.h"
#include "events/events.h"
#include "scene.h"
#include "scene/edits.h"
#include "scene/places/transform.h"

using namespace scene_test;

namespace {

using Flags = Scene;

TEST_F(Flags, AChangeIsAnnouncedOnceForEachNodeBelow) {
    Dag_node* group = make("g");
    make("b", make("a", group));
    std::string heard;
    qxRTB::SignalClient listener;
    // Each announcement adds name, mask and new value, so the string shows order and count too:
    // "b4+" means that mask 4 was set on b.
    MSG_signal_dag_disp_modified().connect(&listener, [&](int, Dag_node* node, int mask, bool value) {
        heard += node->name + std::to_string(mask) + (value ? "+" : "-");
    });
    // The tree is g over a over b, and the news goes from the bottom up. The second call changes
    // nothing and must be silent, or the string would hold six entries.
    edit([&] {
        DAG_set_disp_invisible(group, true);
        DAG_set_disp_invisible(group, true);
    });
    EXPECT_EQ(std::exchange(heard, ""), "b4+a4+g4+");
    EXPECT_TRUE(DAG_is_hidden_by_ancestor(DAG_get_first_child(group)));
    undo();
    EXPECT_EQ(std::exchange(heard, ""), "b4-a4-g4-");

    // 524288 is 0x80000. The only recorded step was undone above, so canUndo() could be true here
    // only if this call had been recorded.
    DAG_set_flag_80000(group, true);  // no user's flag: announced, not recorded
    EXPECT_EQ(heard, "b524288+a524288+g524288+");
    EXPECT_FALSE(qxUndo::getInstalledManager()->canUndo());
}

TEST_F(Flags, UndoGivesBackOneSideOfASymmetry) {
    Dag_node* node = make("n");
    // Set outside edit(), so it leaves no step. One side is enough to count as symmetric, which is
    // why asking for symmetry next changes nothing.
    DAG_set_left_symmetric(node, true);
    edit([&] { DAG_set_symmetric(node, true); });  // it is already
    EXPECT_FALSE(qxUndo::getInstalledManager()->canUndo());
    // Clears whichever side was set. Undo must bring back the left side alone, not both.
    edit([&] { DAG_set_symmetric(node, false); });
    EXPECT_FALSE(DAG_get_symmetric(node));
    undo();
    EXPECT_TRUE(DAG_get_left_symmetric(node));
    EXPECT_FALSE(DAG_get_right_symmetric(node));
}

TEST_F(Flags, AHiddenGroupShowsThroughALaterInstance) {
    Dag_node* group = make("g");
    Dag_node* child = make("c", group);
    DAG_set_disp_invisible(group, true);
    EXPECT_TRUE(DAG_is_hidden_by_ancestor(child));
    Dag_node* twin = DAG_new_node("twin");
    // The child now has two ways up, and is hidden only while both are: group is hidden but twin
    // isn't, so it shows until twin is hidden as well.
    DAG_insert_instance(group, twin);
    EXPECT_FALSE(DAG_is_hidden_by_ancestor(child));
    DAG_set_disp_invisible(twin, true);
    EXPECT_TRUE(DAG_is_hidden_by_ancestor(child));
}

TEST_F(Flags, DrawFlagsBelongToTheFirstGeometryRecord) {
    Dag_node* node = make("face");
    EXPECT_TRUE(DAG_get_disp_draw_model(node)) << "nothing hides what isn't there";
    Spline_surface records[2];
    records[0].next = &records[1];
    DAG_set_type(node, DAG_FACE);
    DAG_set_down(node, records);

    edit([&] {
        // The two flag calls add just bit 0x2 to the 0x800 that both records start with. The
        // precision of 100 is held to 64 in each direction, hence 64 * 100 + 64 = 6464 below; undo
        // returns to 2 and 2, or 202.
        DAG_set_disp_draw_cvs(node, false);
        DAG_set_tangent_locked(node, true);
        DAG_set_patch_precision(node, 100);
    });
    EXPECT_EQ(records[0].drawFlags, 0x802);
    EXPECT_EQ(records[1].drawFlags, 0x800);
    EXPECT_FALSE(DAG_get_disp_draw_cvs(node));
    EXPECT_TRUE(DAG_get_tangent_locked(node));
    EXPECT_EQ(records[0].precisionU * 100 + records[0].precisionV, 6464);
    undo();
    EXPECT_EQ(records[0].drawFlags, 0x800);
    EXPECT_FALSE(DAG_get_tangent_locked(node));
    EXPECT_EQ(records[0].precisionU * 100 + records[0].precisionV, 202);

    // The records live on the stack, so neither the undo history nor the node may refer to them
    // once the test ends.
    qxUndo::getInstalledManager()->clear();
    DAG_set_down(node, nullptr);
    DAG_set_type(node, DAG_GROUP_EMPTY);
}

TEST_F(Flags, VersionsCountModifiedStates) {
    Dag_node* node = make("n");
    DAG_version_install_handlers();
    Dag_node* child = make("c", node);
    MSG_send_dag_modified(node);
    EXPECT_FALSE(DAG_get_modified(child)) << "only the node on which it began";
    DAG_set_version(node);
    // Nothing was modified since the call before, so this one must not count.
    DAG_set_version(node);
    EXPECT_EQ(DAG_get_version(node), 1U);
}

// ---- Transforms

using qxLinear::AffineMatrix;
using qxLinear::Point;

const DagTransform kTransform = {.translation = {1, 2, 3},
                                 .rotation = {10, 20, 30},
                                 .scale = {2, -3, 0.5},
                                 .negRotatePivot = {-1, 0, 2},
                                 .rotatePivotPlusTranslation = {4, 1, 1},
                                 .negScalePivot = {0.5, 1, 1},
                                 .scalePivotPlusTranslation = {0, 2, -1}};

TEST(Transforms, ScaleRotateAndMoveInThisOrder) {
    DagTransform t;
    t.scale[0] = 2;
    t.rotation[0] = t.rotation[2] = 90;
    t.translation[1] = 5;
    // (1, 1, 0) is scaled to (2, 1, 0), turned about x to (2, 0, 1), about z to (0, 2, 1), moved to (0, 7, 1).
    const Point p = Point(1, 1, 0) * DAG_transform_to_matrix(t);
    EXPECT_TRUE(equivalent(p, Point(0, 7, 1), 1e-12));
}

TEST(Transforms, PivotsMoveWithoutTheObject) {
    DagTransform t = kTransform;
    const AffineMatrix before = DAG_transform_to_matrix(t);
    const Point rotatePivot(3, -2, 7);
    const Point scalePivot(-1, 5, 4);
    ASSERT_TRUE(DAG_transform_set_rotate_pivot(t, rotatePivot));
    ASSERT_TRUE(DAG_transform_set_scale_pivot(t, scalePivot));
    EXPECT_TRUE(equivalent(DAG_transform_to_matrix(t), before, 1e-12));
    EXPECT_TRUE(equivalent(DAG_get_rotate_pivot(t), rotatePivot, 1e-12));
    EXPECT_TRUE(equivalent(DAG_get_scale_pivot(t), scalePivot, 1e-12));

    // With no extent along z the matrix can't be inverted to find a matching pivot, so the call
    // must fail and leave the transform as it was.
    DagTransform flat;
    flat.scale[2] = 0;
    EXPECT_FALSE(DAG_transform_set_scale_pivot(flat, scalePivot));
    EXPECT_EQ(flat.negScalePivot[0], 0);
}

TEST(Transforms, ComeBackFromTheirMatrix) {
    const AffineMatrix matrix = DAG_transform_to_matrix(kTransform);
    for (const bool keepPivots : {false, true}) {
        DagTransform t = kTransform;
        ASSERT_TRUE(DAG_transform_from_matrix(t, matrix, keepPivots));
        // Matrices are compared, not fields, because different angles and scales can give the same
        // matrix. Without kept pivots, the rotate pivot falls on the translation.
        EXPECT_TRUE(equivalent(DAG_transform_to_matrix(t), matrix, 1e-12));
        const Point pivot = keepPivots ? DAG_get_rotate_pivot(kTransform) : Point(t.translation);
        EXPECT_TRUE(equivalent(DAG_get_rotate_pivot(t), pivot, 1e-12));
    }
}

}  // namespace
