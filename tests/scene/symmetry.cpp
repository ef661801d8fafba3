/*
 * Checks how leaves on a reflecting layer are shown: a leaf is put below a left and a right group
 * that stand in its old place, the right one mirrored in the layer's plane. The tests move, copy,
 * group, delete and store such leaves and compare text dumps of the scene, since undo must restore
 * it exactly. The later tests cover neighbouring questions: world matrices along a walk, the node
 * a vertex belongs to, control points moved for a while, and surface orientation.
 */
#include "scene/symmetry/symmetry.h"

#include "../answered.h"
#include "events/events.h"
#include "meshes/polyset.h"
#include "nurbs/records.h"
#include "scene.h"
#include "scene/asks.h"
#include "scene/copies/duplicate.h"
#include "scene/edits.h"
#include "scene/flags.h"
#include "scene/layers/layers.h"
#include "scene/look/render_info.h"
#include "scene/places/transform.h"
#include "scene/places/transform_collector.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/polysets.h"
#include "scene/shapes/surface_curves.h"
#include "scene/shapes/vertices.h"
#include "scene/symmetry/symmetry_upkeep.h"
#include "shapes.h"
#include "universe/universe.h"

using namespace scene_test;
using qxLinear::Point;

namespace {

class Symmetry : public Scene {
 protected:
    /// Two curves on a layer that is reflected in the plane x = 1, in a group that is moved along x.
    void SetUp() override {
        Scene::SetUp();
        // Reflection in this plane takes x to 2 - x.
        const double origin[3] = {1, 0, 0}, normal[3] = {1, 0, 0};
        const int layer = LY_create(false);
        LY_set_symmetric_of(layer, true);
        LY_set_symmetry_plane(layer, origin, normal);
        group = make("group");
        DagTransform transform;
        transform.translation[0] = 10;
        DAG_transform_set(group, transform);
        for (Dag_node*& leaf : leaves) {
            leaf = DAG_new_spline_node(newSpline());
            DAG_insert_below(group, leaf);
            // Set after the insertion, because a leaf that already has a reflecting layer is
            // paired as it goes in. The tests start without pairs and make them when they need
            // them.
            leaf->layer = layer;
        }
    }
    Dag_node* group;
    Dag_node* leaves[2];
};

TEST_F(Symmetry, APairShowsTheLeafAndItsReflection) {
    make("last", group);
    const std::string before = dumpScene();
    Dag_node* right = nullptr;
    edit([&] { right = DAG_instance_node_symmetry(leaves[0], true); });
    EXPECT_EQ(children(group), "left_sym(spline) right_sym(spline) spline#2 last");
    EXPECT_TRUE(DAG_get_right_symmetric(right));
    // The group moves x = 3 to 13, and the plane at x = 1 takes that to 2 - 13 = -11. The
    // reflection thus happens in the world, after the group's own move.
    const Point mirrored = Point(3, 0, 0) * MO_global_affine(right, true);
    EXPECT_TRUE(qxLinear::equivalent(mirrored, Point(2 - 13, 0, 0), 1e-9));

    // A node put beside a reflected leaf goes beside the whole pair, not into its left half.
    edit([&] { DAG_insert_beside(leaves[0], make("beside")); });
    EXPECT_EQ(children(group), "left_sym(spline) right_sym(spline) beside spline#2 last");
    undo();

    // Null means nothing was done: a group is no leaf, and the second leaf has no pair to remove.
    EXPECT_EQ(DAG_instance_node_symmetry(group, true), nullptr);
    EXPECT_EQ(DAG_instance_node_symmetry(leaves[1], false), nullptr);
    edit([&] { EXPECT_EQ(DAG_instance_node_symmetry(leaves[0], false), leaves[0]); });
    EXPECT_EQ(dumpScene(), before);
    // The first undo brings the pair back, the second takes away its making.
    undo();
    undo();
    EXPECT_EQ(dumpScene(), before);
}

// Whole means that both halves are there. A leaf whose right group was deleted is Lonely and
// doesn't count as reflected.
bool isReflected(const Dag_node* leaf) {
    return MO_symm_state(leaf) == SymmetryState::Whole;
}

TEST_F(Symmetry, NewLeavesDontEndTheHistory) {
    edit([&] { make("step"); });
    Dag_node* leaf = DAG_new_spline_node(newSpline());
    leaf->layer = leaves[0]->layer;
    // Inserted outside an edit, which also makes the pair. That must not clear the history or
    // become a step of it, so the undo below takes back the earlier "step" and leaves this leaf
    // reflected.
    DAG_insert_beside(group, leaf);
    EXPECT_EQ(MO_symm_state(leaf), SymmetryState::Whole);
    ASSERT_TRUE(qxUndo::getInstalledManager()->canUndo());
    undo();
    checkScene();
    EXPECT_EQ(MO_symm_state(leaf), SymmetryState::Whole);
    redo();
    checkScene();
    edit([&] { DAG_delete_node(leaf); });
    undo();
    checkScene();
    EXPECT_EQ(MO_symm_state(leaf), SymmetryState::Whole);
}

TEST_F(Symmetry, AMovedLeafLeavesNoPairBehind) {
    MO_symm_refresh_layers();
    Dag_node* other = make("other");
    const std::string before = dumpScene();
    // The old pair goes away and a new one is made at the new place, all in the same step, so two
    // undos suffice for the two edits.
    edit([&] { DAG_insert_below(other, leaves[0]); });
    edit([&] { DAG_group_general(other, leaves[1], true, true); });
    EXPECT_EQ(children(),
              "group other(left_sym(spline) right_sym(spline) left_sym#2(spline#2) right_sym#2(spline#2))");
    for (int i = 0; i < 2; ++i) undo();
    EXPECT_EQ(dumpScene(), before);
}

/// Its leaves make up for that, as leaves outside of groups do.
TEST_F(Symmetry, AGroupOfReflectedLeavesStaysWhereItIs) {
    MO_symm_refresh_layers();
    Dag_node* const other = make("other");
    DagTransform transform;
    transform.translation[0] = 7, transform.translation[1] = 3, transform.rotation[2] = 30;
    DAG_transform_set(other, transform);
    // Follows control point 1, which lies at x = 1, through one half of the pair. It is off the
    // origin, so a wrong rotation shows as well as a wrong shift. The left half has it at 11, the
    // right one at 2 - 11 = -9.
    const auto placeOf = [](const Dag_node* halfPair) {
        return Point(DAG_get_zq_spline(DAG_get_first_child(halfPair))->cv(1)) *
               MO_global_affine(halfPair, true);
    };
    // The two halves are instances of one another, so the right one is found from the left.
    const Dag_node *const left = leaves[0]->parent, *const right = left->nextInstance;
    const Point places[] = {placeOf(left), placeOf(right)};
    DAG_group_general(other, group, true, true);
    EXPECT_LT(distance(placeOf(left), places[0]), 1e-9);
    EXPECT_LT(distance(placeOf(right), places[1]), 1e-9);
}

TEST_F(Symmetry, CopiesOfReflectedLeavesLeaveTheOthersAlone) {
    MO_symm_refresh_layers();
    const Dag_node* pair = leaves[0]->parent;
    MO_DupOptions options;
    for (const bool instance : {false, true}) {
        for (const Dag_node* copy : MO_duplicate_nodes({&leaves[1], 1}, instance, &options))
            EXPECT_TRUE(isReflected(instance ? DAG_get_first_child(DAG_get_first_child(copy)) : copy));
        EXPECT_EQ(leaves[0]->parent, pair);
    }
}

TEST_F(Symmetry, LayersSwitchedWhilePairsAreLiftedGetTheirs) {
    const int layer = leaves[0]->layer;
    LY_set_symmetric_of(layer, false);
    edit([&] {
        // While this lives, no pairs are made. Its destructor runs at the end of the lambda, still
        // inside the edit, so the pairs it then makes belong to the step and undo removes them.
        LiftedPairs pairs;
        pairs.lift(make("copied"));
        LY_set_symmetric_of(layer, true);  // as a program does that hears of the copy
        MO_symm_follow_layer(LY_get_layer(layer));
        EXPECT_FALSE(isReflected(leaves[0]));
    });
    EXPECT_TRUE(isReflected(leaves[0]));
    undo();
    EXPECT_FALSE(isReflected(leaves[0]));
    redo();
    EXPECT_TRUE(isReflected(leaves[0]));
}

TEST_F(Symmetry, ComesBackWithTheLastPermission) {
    // Layer 0 reflects nothing, so this leaf must stay bare throughout.
    leaves[1]->layer = 0;
    MO_symm_refresh_layers();
    EXPECT_TRUE(isReflected(leaves[0]));
    EXPECT_FALSE(isReflected(leaves[1]));
    const std::string before = dumpScene();

    // Permission is counted: two refusals need two grants. Allowing the one leaf in between
    // doesn't help while the whole scene is still refused.
    edit([&] {
        DAG_allow_symmetry(false);
        DAG_allow_symmetry(false);
        DAG_allow_symmetry_at_leaf(leaves[0], true);
        EXPECT_FALSE(isReflected(leaves[0]));
    });
    edit([] { DAG_allow_symmetry(true); });
    EXPECT_EQ(children(group), "spline spline#2");
    edit([] { DAG_allow_symmetry(true); });
    EXPECT_TRUE(isReflected(leaves[0]));
    // The surplus grant must not be saved up, and undoing it must not leave a refusal behind.
    edit([] { DAG_allow_symmetry(true); });  // once too often
    for (int i = 0; i < 4; ++i) undo();
    EXPECT_EQ(dumpScene(), before);
    DAG_allow_symmetry_at_leaf(leaves[0], false);
    DAG_allow_symmetry_at_leaf(leaves[0], true);
    EXPECT_TRUE(isReflected(leaves[0])) << "undo has counted back";
}

TEST_F(Symmetry, FollowsTheLayers) {
    const int layer = leaves[0]->layer;
    // Off and on again, or the reverse: after two toggles both leaves have to be reflected, though
    // SetUp made no pairs.
    LY_symmetry_display_toggle();
    LY_symmetry_display_toggle();
    EXPECT_TRUE(isReflected(leaves[0]) && isReflected(leaves[1]));

    Dag_node* right = leaves[0]->parent->nextInstance;
    const double origin[3] = {5, 0, 0}, normal[3] = {1, 0, 0};
    LY_set_symmetry_plane(layer, origin, normal);
    // The existing right halves still mirror in the old plane until this call.
    EXPECT_TRUE(MO_symm_update_layer_mirrors(layer));
    const auto place = [&] { return (Point(0, 0, 0) * MO_global_affine(right, true))[0]; };
    EXPECT_NEAR(place(), 0, 1e-9) << "10 to the other side of 5";
    DagTransform transform;
    transform.translation[0] = 20;
    edit([&] {
        DAG_transform_set(group, transform);
        // The right half's matrix depends on where the group stands, so the move has to be
        // announced. With the group at 20, the plane at 5 gives 10 - 20 = -10. Undo must bring the
        // mirror along without a message from here.
        MSG_send_dag_modified(group);
    });
    EXPECT_NEAR(place(), -10, 1e-9);
    undo();
    EXPECT_NEAR(place(), 0, 1e-9);

    // A pair whose right group is gone is none.
    DAG_delete_node(leaves[1]->parent->nextInstance);
    EXPECT_EQ(MO_symm_state(leaves[1]), SymmetryState::Lonely);
    LY_set_symmetric_of(layer, false);
    // Also clears away the left group that lost its partner, so both leaves stand directly in the
    // group again.
    MO_symm_remove_all();
    EXPECT_EQ(children(group), "spline spline#2");
}

TEST_F(Symmetry, StoresAndRetrievesGoAroundThePairs) {
    MO_symm_refresh_layers();
    Dag_node* other = DAG_new_spline_node(newSpline());
    DAG_insert_below(group, other);
    other->layer = 0;
    DAG_instance_node_symmetry(other, true);  // no retrieve would reflect it again
    const std::string before = dumpScene();
    const DAG_LiftedLeaves lifted = DAG_lift_symmetric_leaves(nullptr);
    EXPECT_EQ(children(group), "spline spline#2 left_sym#3(spline#3) right_sym#3(spline#3)");
    DAG_restore_symmetric_leaves(lifted);
    EXPECT_EQ(dumpScene(), before);

    // With the pairs removed by hand, the message alone has to make them again from the layers.
    for (Dag_node* leaf : leaves) DAG_instance_node_symmetry(leaf, false);
    MSG_send_post_retrieve();
    EXPECT_TRUE(isReflected(leaves[0]) && isReflected(leaves[1]));
}

// The pairs stand side by side, at both ends of their group's children.
TEST_F(Symmetry, FilesHoldTheLeavesAlone) {
    Dag_node* second = DAG_new_node("second");
    // Both groups show the same children, so lifting must handle the shared pairs once and leave
    // the leaves' parent as the first group.
    DAG_insert_instance(group, second);
    for (Dag_node* leaf : leaves) DAG_instance_node_symmetry(leaf, true);
    // A left half without a right one is no pair and must pass through lifting and restoring
    // unchanged. The dump writes the blank in its name as an underscore.
    Dag_node* broken = make("broken", make("broken pair"));
    DAG_set_left_symmetric(broken->parent, true);

    const std::string before = dumpScene();
    const DAG_LiftedLeaves lifted = DAG_lift_symmetric_leaves(nullptr);
    EXPECT_EQ(children(), "group(spline spline#2) second(spline spline#2) broken_pair(broken)");
    EXPECT_EQ(leaves[1]->parent, group);
    checkScene();
    DAG_restore_symmetric_leaves(lifted);
    EXPECT_EQ(dumpScene(), before);
}

// The variable exists for its initializer, which adds this edit to the random ones before the
// tests run.
const bool added =
    addRandomEdit([](RandomScene& scene) { DAG_instance_node_symmetry(scene.node(), scene.below(2)); });

// ---- Questions that other rooms put to the scene's geometry

TEST_F(Symmetry, AWalkKnowsWhereItStands) {
    Dag_node* top = make("top");
    DAG_insert_below(top, group);
    DagWalker walk(VO_getWorld());
    int count = 0;
    // Follows the walk by itself, so it has to be built before the first step. It is declared
    // after the walk and therefore destroyed before it.
    const DagIteratorTransformCollector way(walk);
    for (; walk.notAtEnd(); walk.next(), ++count) {
        EXPECT_EQ(way.matrices().size(), static_cast<size_t>(walk.depth()) + 2);
        EXPECT_TRUE(qxLinear::equivalent(way.matrix(), MO_global_affine(walk.current(), true), 1e-12));
    }
    // The world, top, the group and its two leaves, which have no pairs here.
    EXPECT_EQ(count, 5);
    EXPECT_EQ(way.matrix(), qxLinear::AffineMatrix());
    walk.start(group);
    // A walk started at the group counts from there and leaves out the nodes above it.
    EXPECT_EQ(way.matrix(), MO_local_affine(group));
}

TEST_F(Symmetry, VerticesKnowTheirNode) {
    Dag_node* surface = DAG_new_surface_node(newSurface());
    DAG_insert_below(group, surface);
    zq_cnode* cv = zq_cv_node(DAG_get_zq_spline(leaves[1]), 2);
    int status = 0;
    EXPECT_EQ(MO_get_item_dag_node(69, cv, &status), leaves[1]);
    EXPECT_EQ(MO_get_item_dag_node(70, zq_cv_node(DAG_get_zq_surface(surface), 0, 1)), surface);
    // The kind asked for must fit the geometry. The same control point under another number yields
    // no node, and the status tells this from a vertex without an owner.
    EXPECT_EQ(MO_get_item_dag_node(72, cv, &status), nullptr);
    EXPECT_EQ(status, MO_OWNER_OTHER_KIND);

    // The geometry goes elsewhere, and its node is freed.
    zq_spline* spline = DAG_steal_zq_spline(leaves[1]);
    EXPECT_EQ(MO_get_item_dag_node(69, cv, &status), nullptr);
    EXPECT_EQ(status, MO_OWNER_NONE);
    DAG_delete_node(leaves[1]);
    Dag_node* other = DAG_new_spline_node(spline);
    DAG_insert_below(group, other);
    EXPECT_EQ(MO_get_item_dag_node(69, zq_cv_node(DAG_get_zq_spline(other), 2)), other);
}

TEST_F(Symmetry, GeometryIsLookedAtInTheWorldAndComesBack) {
    zq_spline* spline = DAG_get_zq_spline(leaves[0]);
    const std::vector<double> cvs = spline->cvs;
    {
        // The control points are in world coordinates as long as this object lives, and the
        // closing brace puts them back. The group's shift of 10 takes x = 1 to 11.
        const MO_MovedCvs moved = MO_transform_node_cvs_to_world(leaves[0]);
        EXPECT_EQ(spline->cv(1)[0], 11);
    }
    EXPECT_EQ(spline->cvs, cvs);
    // The copy is moved and the leaf's own curve is not. The caller owns the result, which is null
    // for a node without a curve.
    zq_spline* copy = MO_copy_curve_transformed(leaves[0], nullptr, true);
    EXPECT_EQ(copy->cv(1)[0], 11);
    EXPECT_EQ(MO_copy_curve_transformed(group, nullptr, true), nullptr);
    zq_delete(&copy);

    auto* polyset = new PS_Polyset;
    polyset->newVertex(1, 2, 3);
    Dag_node* node = DAG_new_polyset(polyset);
    DAG_insert_below(group, node);
    {
        qxLinear::AffineMatrix up;
        up.translate(0, 0, 5);
        // Uses the matrix as given, without the group's shift: z goes from 3 to 8 and back at the
        // end of the block.
        const MO_MovedCvs moved = MO_transform_node_cvs(node, up);
        EXPECT_EQ(polyset->getVertexPtr(0)->position[2], 8);
    }
    EXPECT_EQ(polyset->getVertexPtr(0)->position[2], 3);
}

TEST_F(Symmetry, OrientationIsPartOfWhatTheRendererKnows) {
    static int32_t turned;
    static int made, freed;
    turned = made = freed = 0;
    const Answered making(sceneAsks.newRenderInfo,
                          [](Dag_node*) { return ++made, reinterpret_cast<AR_ObjectInfo*>(&turned); });
    const Answered freeing(sceneAsks.freeRenderInfo, [](AR_ObjectInfo*) { ++freed; });
    const Answered turning(sceneAsks.orientationIn,
                           [](AR_ObjectInfo* info) { return reinterpret_cast<int32_t*>(info); });

    Dag_node* surface = DAG_new_surface_node(newSurface());
    EXPECT_FALSE(DAG_get_surface_orientation(surface));
    // Asking must not create a record. The first flip does.
    EXPECT_EQ(made, 0);
    DAG_flip_surface_orientation(surface);
    EXPECT_TRUE(DAG_get_surface_orientation(surface));
    DAG_flip_surface_orientation(leaves[0]);
    EXPECT_EQ(made, 1) << "curves have no normals";
    EXPECT_GT(DAG_bytes_used(surface), DAG_bytes_used(leaves[0]));
    EXPECT_EQ(DAG_bytes_used(group), 0U);
    DAG_set_render_info(surface, nullptr);
    EXPECT_EQ(freed, 1);
    DAG_delete_node(surface);
}

}  // namespace
