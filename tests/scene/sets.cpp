/*
 * Tests sets of nodes and of parts such as curve CVs: their names and order, what may join them,
 * and how members leave and return with undo. The fixture builds a universe with a group, a child
 * below it and another node beside them. Most parts are mere addresses in an array, paired with
 * the node they are said to belong to. Tests that need undo open and close a group in the
 * installed history around their edits, then compare the members after undo and redo.
 */
#include "scene/sets/sets.h"

#include <gtest/gtest.h>

#include "base/undo.h"
#include "events/deletions.h"
#include "nurbs/rings.h"
#include "scene/edits.h"
#include "scene/node.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "scene/viewing/cameras.h"
#include "shapes.h"
#include "universe/universe.h"

namespace {

class Sets : public testing::Test {
 protected:
    Sets() {
        universe = VO_createUniverse_nostage();
        // The commas keep the order: group has to exist before child is put below it.
        group = node(nullptr), child = node(group), other = node(nullptr);
    }
    ~Sets() override {
        // The history may still refer to nodes and sets, so it is emptied while the universe is
        // there.
        qxUndo::getInstalledManager()->clear();
        VO_freeUniverse(&universe, false);
    }
    Dag_node* node(Dag_node* parent) {
        Dag_node* made = DAG_new_node("n");
        // Without a parent the node stands beside the world, on the top level, and not below it.
        parent ? DAG_insert_below(parent, made) : DAG_insert_beside(universe->world, made);
        return made;
    }
    VO_Universe* universe;
    Dag_node *group, *child, *other;
    int vertices[3];  // any address serves as a part
};

TEST_F(Sets, KeepTheOrderOfTheirUniqueNames) {
    // With true, a name that is taken gives a new set: the second "a" becomes "a#2".
    for (const char* name : {"b", "a", "c", "a"}) ST_findOrCreateSet(name, true);
    std::string order;
    for (Set* set = ST_firstSet(); set; set = ST_nextSet(set)) order += set->name + " ";
    EXPECT_EQ(order, "a a#2 b c ");
    Set* set = ST_findSet("b");
    ST_renameSet(set, "z");
    // Renaming moves the set to its new place in the order, now behind "c".
    EXPECT_EQ(ST_nextSet(ST_findSet("c")), set);
    EXPECT_TRUE(ST_deleteSet(set));
    // The pointer is stale by now, and the call answers false. That leaves a, a#2 and c, the three
    // empty sets deleted next.
    EXPECT_FALSE(ST_deleteSet(set));
    EXPECT_EQ(ST_deleteEmptySets(), 3);
    EXPECT_EQ(ST_createSet(nullptr)->name, "set");
}

/// Also from sets that don't hold it, and whatever they are called by now.
TEST_F(Sets, LeadOnToTheNextThatHoldsAnItem) {
    for (const char* name : {"d", "b", "a", "c"}) {
        Set* const set = ST_findOrCreateSet(name, true);
        // Set c lacks child but holds other, so it can serve as a starting point that isn't a
        // member's set.
        if (set->name != "c") ST_addItem(set, ST_NODE, child, nullptr);
        ST_addItem(set, ST_NODE, other, nullptr);
    }
    // Joins the names found by stepping from one set to the next. The set it starts from is not
    // among them.
    const auto walk = [&](const char* from, bool isBehind) {
        std::string order;
        for (const Set* set = ST_findSet(from);
             (set = ST_nextSetContainingItem(set, isBehind, ST_NODE, child, nullptr));)
            order += set->name;
        return order;
    };
    EXPECT_EQ(walk("a", true), "bd");
    EXPECT_EQ(walk("c", true), "d");
    EXPECT_EQ(walk("c", false), "ba");
    // The order is now a, c, d, z, so the renamed set comes after d going forward and before it
    // going back.
    ST_renameSet(ST_findSet("b"), "z");
    EXPECT_EQ(walk("a", true), "dz");
    EXPECT_EQ(walk("z", false), "da");
    ST_removeItem(ST_findSet("z"), ST_NODE, child, nullptr);
    ST_deleteSet(ST_findSet("d"));
    EXPECT_EQ(walk("a", true), "");
    // Sets a, c and z still hold other; d is gone.
    EXPECT_EQ(ST_setsWithNode(other).size(), 3u);
}

// The cases build on each other in one set, so their order matters. A node can't join while parts
// of it or nodes below it are members, and a part can't join while its node is one. For ST_NODE
// the last argument makes no difference, but a CV without a node fails.
TEST_F(Sets, HoldEverythingOnce) {
    Set* set = ST_createSet(nullptr);
    struct {
        int type;
        void* item;
        Dag_node* node;
        SetStatus status;
    } const cases[] = {
        {ST_NODE, child, nullptr, ST_ADDED},
        {ST_NODE, child, other, ST_PRESENT},
        {ST_NODE, group, nullptr, ST_DESCENDANT_IS_MEMBER},
        {ST_CURVE_CV, &vertices[0], child, ST_ANCESTOR_IS_MEMBER},
        {ST_CURVE_CV, &vertices[0], other, ST_ADDED},
        {ST_CURVE_CV, &vertices[1], other, ST_ADDED},
        {ST_NODE, other, nullptr, ST_DESCENDANT_IS_MEMBER},
        {ST_CURVE_CV, &vertices[1], nullptr, ST_FAILED},
    };
    for (auto& c : cases) EXPECT_EQ(ST_addItem(set, c.type, c.item, c.node), c.status) << &c - cases;
    // The child and two CVs of other; the remaining cases added nothing.
    EXPECT_EQ(ST_memberCount(set), 3);
    EXPECT_TRUE(ST_removeItem(set, ST_NODE, other, nullptr));  // both vertices
    EXPECT_EQ(ST_memberCount(set), 1);
    Set* copy = ST_duplicateSet(set);
    EXPECT_TRUE(ST_itemInSet(copy, ST_NODE, child, nullptr));
    // The copy holds child as well, and an exclusive set can't share a member. For the same reason
    // an exclusive set has no duplicate further down.
    EXPECT_FALSE(ST_canBeExclusive(set));
    ST_deleteSet(copy);
    EXPECT_TRUE(ST_canBeExclusive(set));
    ST_setExclusive(set, true);
    EXPECT_EQ(ST_duplicateSet(set), nullptr);
}

/// Wherever in memory they lie.
TEST_F(Sets, GoByKindsAndByWhoCameFirst) {
    Set* set = ST_createSet(nullptr);
    // Added out of address order and before the node, so that neither memory order nor plain order
    // of arrival would give the expected result: nodes first, then CVs as they came.
    for (const int i : {2, 0, 1}) ST_addItem(set, ST_CURVE_CV, &vertices[i], other);
    ST_addItem(set, ST_NODE, child, nullptr);
    const auto order = [](const Set* its) {
        std::vector<void*> items;
        for (const SetItem& member : its->items) items.push_back(member.item);
        return items;
    };
    const std::vector<void*> asTheyCame = {child, &vertices[2], &vertices[0], &vertices[1]};
    EXPECT_EQ(order(set), asTheyCame);
    EXPECT_EQ(order(ST_duplicateSet(set)), asTheyCame);

    qxUndo::Manager* history = qxUndo::getInstalledManager();
    for (const bool isDeleted : {false, true}) {
        history->openGroup("leave");
        isDeleted ? DAG_delete_node(other)
                  : void(ST_removeItemUndoable(set, ST_CURVE_CV, &vertices[2], other));
        history->closeGroup();
        // Deleting other takes its three CVs and leaves child; the other round removes one of
        // four. Each round ends with an undo, so the next starts from the full set.
        EXPECT_EQ(ST_memberCount(set), isDeleted ? 1 : 3);
        history->undo();
        EXPECT_EQ(order(set), asTheyCame) << "back in their places";
    }
}

TEST_F(Sets, MeshVerticesStayWhenTheirNodeIsTakenOut) {
    // Static because the hook is a plain function pointer, whose lambda can't capture. It is
    // cleared as it outlives a run of the test.
    static std::vector<void*> gone;
    gone.clear();
    api_set_set_member_deleted_hook([](Set*, int, void* item, Dag_node*) { return gone.push_back(item), 0; });
    Set* set = ST_createSet(nullptr);
    ST_addItem(set, ST_MESH_VERTEX, &vertices[0], other);
    ST_addItem(set, ST_CURVE_CV, &vertices[1], other);
    EXPECT_TRUE(ST_removeItem(set, ST_NODE, other, nullptr));
    EXPECT_EQ(gone, std::vector<void*>{&vertices[1]});
    // Only the mesh vertex is left of other, and removing by node passes over it, so nothing is
    // removed.
    EXPECT_FALSE(ST_removeItemUndoable(set, ST_NODE, other, nullptr));
    EXPECT_TRUE(ST_itemInSet(set, ST_MESH_VERTEX, &vertices[0], other));
    // Deleting the node does take the mesh vertex out, and the hook hears of it as the second
    // item.
    DAG_delete_node(other);
    EXPECT_EQ(ST_memberCount(set), 0);
    EXPECT_EQ(gone.size(), 2U);
    // The hook is shared by the process and would go on recording in later tests.
    api_set_set_member_deleted_hook(nullptr);
}

TEST_F(Sets, DeletedNodesLeaveThemAndComeBackWithUndo) {
    Set* set = ST_createSet(nullptr);
    ST_addItem(set, ST_NODE, child, nullptr);
    ST_addItem(set, ST_CURVE_CV, &vertices[0], other);
    ST_addItem(set, ST_CURVE_CV, &vertices[1], other);
    qxUndo::Manager* history = qxUndo::getInstalledManager();
    history->openGroup("delete");
    DAG_delete_node(other);
    // child isn't deleted by name here; it leaves the set because it lies below group.
    DAG_delete_node(group);
    history->closeGroup();
    EXPECT_EQ(ST_memberCount(set), 0);
    history->undo();
    EXPECT_EQ(ST_memberCount(set), 3);
    history->redo();
    EXPECT_EQ(ST_memberCount(set), 0);
}

/// Whichever of its nodes is deleted, the whole camera goes.
TEST_F(Sets, CamerasComeBackToThem) {
    Set* set = ST_createSet(nullptr);
    AR_camera_info* camera = DAG_new_camera_record();
    for (Dag_node* node :
         {DAG_new_camera_eye(camera), DAG_new_camera_view(camera), DAG_new_camera_up(camera)})
        DAG_insert_beside(universe->world, node);
    ST_addItem(set, ST_CAMERA, camera, camera->eyeNode);
    // The node pointers are taken once, before the first deletion. The later rounds rely on undo
    // bringing back the same nodes and the same record.
    for (Dag_node* node : {camera->eyeNode, camera->viewNode, camera->upNode}) {
        qxUndo::getInstalledManager()->openGroup("delete");
        DAG_delete_node(node);
        qxUndo::getInstalledManager()->closeGroup();
        EXPECT_EQ(ST_memberCount(set), 0);
        EXPECT_TRUE(qxUndo::getInstalledManager()->undo());
        EXPECT_TRUE(ST_itemInSet(set, ST_CAMERA, camera, camera->eyeNode));
    }
}

TEST_F(Sets, CurvesOnSurfaceLeaveThemWithTheirVertices) {
    Dag_node* surface = DAG_new_surface_node(scene_test::newSurface());
    DAG_insert_beside(universe->world, surface);
    MO_Curve_on_Surface* curve = DAG_create_curve_on_surface(surface, scene_test::newSpline());
    MO_Curve_on_Surface* freed = DAG_create_curve_on_surface(surface, scene_test::newSpline());
    zq_cnode* vertex = zq_cv_node(curve->spline, 1);
    Set* set = ST_createSet(nullptr);
    ST_addItem(set, ST_CURVE_ON_SURFACE, freed, surface);
    ST_addItem(set, ST_CURVE_ON_SURFACE, curve, surface);
    ST_addItem(set, ST_CURVE_CV, vertex, surface);
    ASSERT_EQ(ST_memberCount(set), 3);
    // Freeing a curve directly also takes it out of the set, without an undo group. Afterwards
    // curve is the only one on the surface, number 1 in the deletion below.
    MO_cos_free(&freed);
    EXPECT_EQ(ST_memberCount(set), 2);

    qxUndo::Manager* history = qxUndo::getInstalledManager();
    history->openGroup("delete");
    DAG_delete_curve_on_surface_n(surface, 1);
    history->closeGroup();
    // The vertex belongs to the deleted curve, so it leaves along with it.
    EXPECT_EQ(ST_memberCount(set), 0);
    history->undo();
    EXPECT_TRUE(ST_itemInSet(set, ST_CURVE_ON_SURFACE, curve, surface));
    EXPECT_TRUE(ST_itemInSet(set, ST_CURVE_CV, vertex, surface));
    history->redo();
    EXPECT_EQ(ST_memberCount(set), 0);
}

TEST_F(Sets, MembersAndPivotsAreUndone) {
    Set* set = ST_createSet(nullptr);
    ST_addItem(set, ST_NODE, child, nullptr);
    qxLinear::AffineMatrix moved, pivot;
    moved.translate(1, 2, 3);
    qxUndo::Manager* history = qxUndo::getInstalledManager();
    history->openGroup("edit");
    EXPECT_TRUE(ST_removeItemUndoable(set, ST_NODE, child, nullptr));
    ST_setPivotUndoable(set, moved);
    history->closeGroup();
    EXPECT_TRUE(ST_getPivot(set, &pivot));
    history->undo();
    EXPECT_EQ(ST_memberCount(set), 1);
    // A set without a pivot answers false, so undo has to take the pivot away and not just reset
    // its matrix.
    EXPECT_FALSE(ST_getPivot(set, &pivot));
    history->redo();
    EXPECT_TRUE(ST_getPivot(set, &pivot));
    EXPECT_EQ(pivot, moved);
    ST_deleteSet(set);  // the history that names it goes too
    history->undo();
}

}  // namespace
