/*
 * Tests hangers, typed and indexed records with a data pointer, first as bare lists and then on
 * nodes and control nodes. A bare list has no owner object: each call that changes it returns the
 * head, which the caller must store. order() writes a list as text and checks its links on the
 * way, so most tests compare whole lists at once. Who frees the data depends on the hanger's type,
 * and on nodes an undo step can keep a removed hanger alive.
 */
#include "scene/hanging/hangers.h"

#include "base/os/memory.h"
#include "base/report.h"
#include "base/undo.h"
#include "events/deletions.h"
#include "scene.h"
#include "scene/edits.h"
#include "scene/shapes/geometry.h"
#include "shapes.h"
#include "universe/universe.h"

using namespace scene_test;

namespace {

std::string order(const Hanger* list) {
    std::string text;
    for (; list; list = list->next) {
        // Each back link must match its forward link; a wrong one would otherwise show only when a
        // hanger is removed.
        EXPECT_TRUE(!list->next || list->next->prev == list);
        text += std::to_string(list->type) + '/' + std::to_string(list->index) + ' ';
    }
    return text;
}

TEST(Hangers, AreKeptSorted) {
    Hanger* list = nullptr;
    int marks[7];
    int next = 0;
    for (const auto& [type, index] : std::initializer_list<std::pair<int, int>>{
             {51, 4}, {51, 1}, {51, -1}, {40, 7}, {51, 4}, {51, -1}, {60, 2}})
        list = insert_hanger(list, type, index, &marks[next++]);
    EXPECT_EQ(order(list), "40/7 51/-1 51/-1 51/1 51/4 51/4 60/2 ");
    EXPECT_EQ(MO_find_hanger(list, 51)->data, &marks[2]) << "the first without an index stays first";
    EXPECT_EQ(MO_find_hanger(list, 51, 4)->data, &marks[4]) << "the newest of equals comes first";
    EXPECT_EQ(MO_find_hanger(list, 40)->index, 7);
    EXPECT_EQ(MO_find_hanger(list, 51, 3), nullptr);
    EXPECT_EQ(MO_find_hanger(list, 55), nullptr);

    int count = 0;
    for (Hanger* h = MO_find_hanger(list, 51); h; h = MO_find_next_hanger(h, 51)) ++count;
    EXPECT_EQ(count, 5);

    // The marks are on the stack, so no hanger may still point to them when it is freed.
    for (Hanger* h = list; h; h = h->next) h->data = nullptr;
    // With false, only one of the two 51/4 goes. Further down, -1 stands for any index and clears
    // everything of type 51.
    list = MO_delete_hangers(list, 51, 4, false);
    EXPECT_EQ(order(list), "40/7 51/-1 51/-1 51/1 51/4 60/2 ");
    list = MO_delete_hangers(list, 51, -1);
    list = MO_remove_hanger(list, list);
    EXPECT_EQ(order(list), "60/2 ");
    free_hanger_list(list);
}

TEST(Hangers, ReleaseTheirDataByType) {
    const struct {
        int type;
        bool released;
        const char* report;
    } cases[] = {{HL_BOUNDING_BOX, true, ""},
                 {500, false, ""},
                 {HL_LCL_PARAM_CTRL, false, "Trying to free HL_LCL_PARAM_CTRL in free_hanger()\n"},
                 {HL_ITERMAT_CACHE, false, "Trying to free HL_ITERMAT_CACHE in free_hanger()\n"}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.type);
        qx::ReportCapture report;
        const long before = qx::liveMemory().blocks;
        void* data = MA_malloc(8);
        free_hanger_list(insert_hanger(nullptr, c.type, -1, data));
        // The allocation adds one block, which is gone again only if the type releases its data:
        // the count is before + 0 or before + 1.
        EXPECT_EQ(qx::liveMemory().blocks, before + !c.released);
        EXPECT_EQ(report.text(), c.report);
        if (!c.released) MA_free(data);
    }
}

TEST(Hangers, IndicesAreLentOut) {
    qx::ReportCapture report;
    // Indices run from 1 to 50, so 0 can mean that none is left.
    for (int i = 1; i <= 50; ++i) EXPECT_EQ(get_hanger_index(), i);
    EXPECT_EQ(get_hanger_index(), 0);
    free_hanger_index(2);
    EXPECT_EQ(get_hanger_index(), 2);
    // Goes one too far at both ends on purpose, which gives the two complaints, and returns every
    // index so that later users find them all free.
    for (int i = 0; i <= 51; ++i) free_hanger_index(i);
    EXPECT_EQ(report.text(),
              "Ran out of hanger indicies in get_hanger_index().\n"
              "Invalid index (0) passed to free_hanger_index().\n"
              "Invalid index (51) passed to free_hanger_index().\n");
}

class NodeHangers : public Scene {};

TEST_F(NodeHangers, AreUndone) {
    Dag_node* node = make("n");
    edit([&] { DAG_add_hanger(node, HL_BOUNDING_BOX, 5, MA_malloc(8)); });
    edit([&] { DAG_add_hanger(node, HL_BOUNDING_BOX, 2, MA_malloc(8)); });
    EXPECT_EQ(order(node->hangers), "400/2 400/5 ");
    // The lookup gives no index and so finds the first of its type, 400/2, though it was added
    // last.
    edit([&] { DAG_delete_hanger(node, DAG_find_hanger(node, HL_BOUNDING_BOX)); });
    EXPECT_EQ(order(node->hangers), "400/5 ");
    undo();
    undo();
    EXPECT_EQ(order(node->hangers), "400/5 ");
    redo();
    redo();
    // Outside edit() no step holds the hanger, so it is freed for good. The two later steps
    // concern 400/2 and can still be undone; the one that added 400/5 can't, and must drop out of
    // the history.
    DAG_delete_hanger(node, DAG_find_hanger(node, HL_BOUNDING_BOX));  // nothing keeps it
    EXPECT_EQ(node->hangers, nullptr);
    undo();
    undo();
    EXPECT_FALSE(qxUndo::getInstalledManager()->canUndo())
        << "the first edit needs the hanger that was freed";
}

TEST_F(NodeHangers, ControlNodesTakeTheirsAlong) {
    zq_spline* spline = newSpline();
    zq_cnode* cv = zq_cv_node(spline, 1);
    DAG_cv_add_hanger(cv, HL_BOUNDING_BOX, -1, MA_malloc(8));
    DAG_cv_add_hanger(cv, HL_SCALE_ROTATION, -1, MA_malloc(8));
    DAG_cv_remove_hanger(cv, DAG_cv_find_hanger(cv, HL_BOUNDING_BOX));
    EXPECT_EQ(order(MO_get_hanger_list(69, cv)), "2610/-1 ");
    zq_delete(&spline);
}

TEST_F(NodeHangers, ControlNodesGoQuietlyWhenAskedTo) {
    static int heard;
    const auto before = deletions::curve_cv;
    api_set_curve_cv_deleted_hook([](zq_cnode*) { return ++heard; });
    for (const bool quiet : {false, true}) {
        zq_spline* spline = newSpline();
        // Control nodes are made on demand; without this call the spline would have none to
        // announce.
        zq_cv_node(spline, 1);
        heard = 0;
        MO_inhibit_db_cnode_snode_callback(quiet);
        zq_delete(&spline);
        EXPECT_EQ(heard == 0, quiet);
    }
    // Both the switch and the hook are global, so they must be put back for the tests that follow.
    MO_inhibit_db_cnode_snode_callback(false);
    api_set_curve_cv_deleted_hook(before);
}

TEST_F(NodeHangers, HoldBytes) {
    Dag_node* node = make("n");
    char first[3], second[5];
    // Setting no bytes succeeds but leaves no empty hanger behind.
    EXPECT_TRUE(MO_set_item_int_hanger(1, node, HL_BLIND_DATA, 7, 0, nullptr));
    EXPECT_EQ(node->hangers, nullptr);
    EXPECT_TRUE(MO_set_item_int_hanger(1, node, HL_BLIND_DATA, 7, 3, first));
    // The same type again replaces the first block instead of adding another. The pointer is kept
    // as given, not copied, as the check against second shows.
    EXPECT_TRUE(MO_set_item_int_hanger(1, node, HL_BLIND_DATA, 7, 5, second));
    EXPECT_EQ(order(node->hangers), "50000/7 ");
    const Data_block block = MO_get_item_int_hanger(1, node, HL_BLIND_DATA, 7);
    EXPECT_EQ(block.size, 5);
    EXPECT_EQ(block.data, second);
    // Negative types are ordinary keys here. In particular -1 doesn't mean any, as it does when
    // hangers are deleted from a list, so it must not touch the block of type 7.
    for (const int type : {-1, -5}) {
        EXPECT_FALSE(MO_remove_item_int_hanger(1, node, HL_BLIND_DATA, type)) << "that of 7 isn't its own";
        EXPECT_TRUE(MO_set_item_int_hanger(1, node, HL_BLIND_DATA, type, 3, first));
    }
    for (const int type : {-1, -5, 7})
        EXPECT_EQ(MO_get_item_int_hanger(1, node, HL_BLIND_DATA, type).size, type < 0 ? 3 : 5);
    EXPECT_TRUE(MO_remove_item_int_hanger(1, node, HL_BLIND_DATA, 7));
    // The block is already gone, so a repeated removal reports failure.
    EXPECT_FALSE(MO_remove_item_int_hanger(1, node, HL_BLIND_DATA, 7));
    EXPECT_FALSE(MO_set_item_int_hanger(1, nullptr, HL_BLIND_DATA, 7, 5, second));
    EXPECT_EQ(MO_get_item_int_hanger(89, node, HL_BLIND_DATA, 7).size, 0);
}

}  // namespace
