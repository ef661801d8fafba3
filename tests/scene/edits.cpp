/*
 * Checks the basic edits of the scene's tree: naming, inserting, moving, instancing, swapping and
 * deleting, each with the signals it sends and with undo and redo. Changes made inside edit() can
 * be undone, while those made outside are for good, and many tests mix both to see what undo does
 * when the scene has moved on. The expected trees are written as text, where "g(a b)" is g with
 * the children a and b. One fixture collects signals, and another built on it counts how often the
 * contents of leaves are released.
 */
#include "scene/edits.h"

#include <gmock/gmock.h>

#include "../answered.h"
#include "base/report.h"
#include "base/signals.h"
#include "base/undo.h"
#include "events/events.h"
#include "scene.h"
#include "scene/asks.h"
#include "scene/contents.h"
#include "scene/copies/instances.h"
#include "scene/flags.h"
#include "scene/hanging/hangers.h"
#include "scene/places/bounding_boxes.h"
#include "universe/universe.h"

using namespace scene_test;
using testing::ElementsAre;

namespace {

/// Notes the events of nodes as "deleted a".
struct Edits : Scene, qxRTB::SignalClient {
    // Tests that don't call this hear nothing. The handlers keep the bare event pointer, which is
    // fine for the string literals passed here.
    void listen() {
        auto noteAs = [this](const char* event) {
            return [this, event](int, Dag_node* node) { heard.push_back(event + (" " + node->name)); };
        };
        MSG_signal_dag_deleted().connect(this, noteAs("deleted"));
        MSG_signal_dag_undeleted().connect(this, noteAs("undeleted"));
        MSG_signal_dag_destroyed().connect(this, noteAs("destroyed"));
        MSG_signal_dag_inserted().connect(this, noteAs("inserted"));
        MSG_signal_dag_pruned().connect(this, noteAs("pruned"));
    }
    // Empties the list as it returns it, so each check sees just the events since the one before.
    std::vector<std::string> heardNow() { return std::exchange(heard, {}); }

    std::vector<std::string> heard;
};

TEST_F(Edits, NamesAreCleanedAndUnique) {
    // The order counts: the null request takes the name "node", so the request for "node" after it
    // gets "node#2". In the second case each of the two bytes of one UTF-8 letter becomes an "A",
    // and a leading digit gets an "N" put before it.
    const std::pair<const char*, const char*> cases[] = {{"my node!", "my_node_"},
                                                         {"\xC3\xA4#x", "AA#x"},
                                                         {nullptr, "node"},
                                                         {"node", "node#2"},
                                                         {"3D", "N3D"}};
    for (const auto& [request, name] : cases) EXPECT_STREQ(DAG_get_name(make(request)), name);

    Dag_node* node = DAG_get_first_child(VO_getWorld());
    edit([&] {
        // The node's own name, an empty one and null all leave the name alone and must not record
        // an undo step.
        for (const char* unchanged : {"my_node_", "", static_cast<const char*>(nullptr)})
            DAG_set_name(node, unchanged);
    });
    EXPECT_FALSE(qxUndo::getInstalledManager()->canUndo()) << "nothing to undo";
}

TEST_F(Edits, ANameIsFreeWhileItsNodeIsGone) {
    Dag_node* first = nullptr;
    edit([&] { first = make("a"); });
    undo();
    EXPECT_FALSE(VO_lookupShaderName("a"));
    redo();
    // This deletion can still be undone, yet the name is already free. When the undo brings the
    // first node back, the newer one has "a" and the returning node becomes "a#2".
    edit([&] { DAG_delete_node(first); });
    EXPECT_STREQ(DAG_get_name(make("a")), "a");
    undo();
    EXPECT_EQ(children(), "a#2 a");  // somebody has taken the name meanwhile
}

TEST_F(Edits, CreationAndDeletionAreAnnounced) {
    listen();
    Dag_node* group = nullptr;
    edit([&] { group = make("g"); });
    EXPECT_THAT(heardNow(), ElementsAre("inserted g", "inserted g"));
    undo();
    EXPECT_THAT(heardNow(), ElementsAre("pruned g", "deleted g"));
    redo();
    EXPECT_THAT(heardNow(), ElementsAre("undeleted g", "undeleted g", "inserted g", "inserted g"));

    make("a", group);
    make("b", group);
    // Drops the insertions of a and b, which were made only to give the group something below it.
    heard.clear();
    edit([&] { DAG_delete_node(group); });
    // Deletion is announced from the top down, and undo announces the way back in exactly the
    // reverse order. No "destroyed" comes yet, because the history still holds the nodes.
    EXPECT_THAT(heardNow(), ElementsAre("deleted g", "deleted a", "deleted b"));
    undo();
    EXPECT_THAT(heardNow(), ElementsAre("undeleted b", "undeleted a", "undeleted g"));

    DAG_delete_node(group);  // with no group open: gone before the call returns
    // Children are destroyed before their parent, after all deletions have been announced.
    EXPECT_THAT(heardNow(), ElementsAre("deleted g", "deleted a", "deleted b", "destroyed a", "destroyed b",
                                        "destroyed g"));
    EXPECT_FALSE(qxUndo::getInstalledManager()->canUndo()) << "the history knew the freed nodes";
}

TEST_F(Edits, ListenersMayWalkAlongWhatComesTogether) {
    Dag_node *from = make("from"), *to = make("to");
    DAG_insert_below(from, DAG_new_node("first"));
    DAG_insert_below(from, DAG_new_node("second"));
    int asked = 0;
    // At each signal the listener walks all siblings. If a list were announced while half linked,
    // it would meet nodes whose parent differs.
    MSG_signal_dag_inserted().connect(this, [&](int, Dag_node* node) {
        for (Dag_node* each = DAG_get_first_child(node->parent); each; each = each->next, ++asked)
            EXPECT_EQ(each->parent, node->parent);
    });
    DAG_group_list_below(to, DAG_get_first_child(from), false, true);
    // Shows that the listener really ran over the two moved nodes; otherwise the checks inside it
    // could pass by never being reached.
    EXPECT_GE(asked, 2);
}

TEST_F(Edits, ListenersMayDeleteWhatIsBeingDeleted) {
    Dag_node* group = make("g");
    Dag_node* a = make("a", group);
    Dag_node* b = make("b", group);
    qxRTB::SignalClient listener;
    // Deletes the parent, the node itself and a sibling again while their deletion is under way.
    // Each must go once, or the undo below could not give back exactly g(a b).
    MSG_signal_dag_deleted().connect(&listener, [&](int, Dag_node* node) {
        if (node == a) {
            DAG_delete_node(group);
            DAG_delete_node(a);
            DAG_delete_node(b);
        }
    });
    edit([&] { DAG_delete_list(group); });
    EXPECT_EQ(children(), "");
    undo();
    EXPECT_EQ(children(), "g(a b)");
}

TEST_F(Edits, TexturePlacementsOutliveTheirGroup) {
    Dag_node* group = make("g");
    make("a", group);
    Dag_node* texture = make("t", group);
    DAG_set_type(texture, DAG_TEXTURE);
    edit([&] { DAG_delete_node(group); });
    // The texture isn't deleted with its group but moves out to become the world's next sibling;
    // undo puts it back among the group's children.
    EXPECT_EQ(DAG_get_next(VO_getWorld()), texture);
    undo();
    EXPECT_EQ(children(), "g(a t)");
    // The type was only borrowed for this test, as the node has no texture contents.
    DAG_set_type(texture, DAG_GROUP_EMPTY);
}

TEST_F(Edits, NodesNeverEndUpBelowThemselvesOrBelowLeaves) {
    Dag_node* outer = make("outer");
    Dag_node* inner = make("inner", outer);
    Dag_node* leaf = make("leaf");
    DAG_set_type(leaf, DAG_CURVE);
    Dag_node* twin = DAG_new_node("twin");
    // As an instance, twin shares the children of outer, so inner lies below both. Putting either
    // one below inner would close a loop.
    DAG_insert_instance(outer, twin);
    const std::string before = dumpScene();

    DAG_insert_below(outer, outer);
    DAG_insert_below(inner, outer);
    DAG_insert_below(inner, twin);  // shares what lies below the other
    DAG_insert_beside(inner, outer);
    DAG_insert_beside(outer, outer);
    DAG_group_ichain_below(inner, twin, true);
    DAG_insert_below(leaf, inner);
    // Each of the seven calls above must have been refused without a trace.
    EXPECT_EQ(dumpScene(), before);

    DAG_insert_below(VO_getWorld(), inner);  // linked somewhere already: it moves
    // Moving inner takes it away from twin as well, as both share one list of children.
    EXPECT_EQ(children(), "outer twin leaf inner");
    DAG_set_type(leaf, DAG_GROUP_EMPTY);
}

TEST_F(Edits, InstancesShareTheirChildren) {
    Dag_node* first = make("first");
    Dag_node* child = make("child", first);
    Dag_node* second = DAG_new_node("second");
    DAG_insert_instance(first, second);
    Dag_node* third = DAG_new_node("third");
    DAG_insert_instance(first, third);
    // Put below one instance, the new child shows up below all three.
    make("other", third);
    EXPECT_EQ(children(), "first(child other) second(child other) third(child other)");

    edit([&] { DAG_prune_node(first); });
    // A shared child names just one of the instances as its parent. When that one is pruned, the
    // next takes over, and undo hands the child back to the first.
    EXPECT_EQ(DAG_get_parent(child), second);
    EXPECT_EQ(DAG_get_type(first), DAG_GROUP_EMPTY);
    undo();
    EXPECT_EQ(DAG_get_parent(child), first);

    edit([&] { DAG_delete_node(second); });
    EXPECT_EQ(children(), "first(child other) third(child other)");
    // Deletes all instances that are left, not just the one given. Two undos follow: one for this
    // and one for the deletion of second.
    edit([&] { DAG_delete_ichain(third); });
    EXPECT_EQ(children(), "");
    undo();
    undo();
    EXPECT_EQ(children(), "first(child other) second(child other) third(child other)");
}

TEST_F(Edits, SwapsExchangePlaces) {
    // Each case starts from "a b d(x) D(x)", where d and D are instances sharing x. Swapped with
    // another node, the two move as a pair: a with d gives "d(x) D(x) b a". Swapped with each
    // other, they change their order within the pair.
    const std::tuple<const char*, const char*, const char*> cases[] = {
        {"a", "b", "b a d(x) D(x)"}, {"b", "a", "b a d(x) D(x)"}, {"a", "d", "d(x) D(x) b a"},
        {"D", "a", "d(x) D(x) b a"}, {"d", "b", "a d(x) D(x) b"}, {"b", "D", "a d(x) D(x) b"},
        {"d", "D", "a b D(x) d(x)"}, {"D", "d", "a b D(x) d(x)"}, {"a", "a", "a b d(x) D(x)"},
        {"a", "x", "a b d(x) D(x)"},
    };
    for (const auto& [one, other, expected] : cases) {
        std::map<std::string, Dag_node*> nodes;
        for (const char* name : {"a", "b", "d"}) nodes[name] = make(name);
        nodes["x"] = make("x", nodes["d"]);
        DAG_insert_instance(nodes["d"], nodes["D"] = DAG_new_node("D"));

        // An expected text equal to the starting order marks a refused swap, which must return
        // false: a node with itself, or a with x, which lies below d.
        EXPECT_EQ(DAG_swap_nodes(nodes[one], nodes[other]), std::string(expected) != "a b d(x) D(x)");
        EXPECT_EQ(children(), expected) << one << " and " << other;
        checkScene();
        // Clears the world for good, so the names are free again for the next case.
        DAG_delete_list(DAG_get_first_child(VO_getWorld()));
    }
}

TEST_F(Edits, VeryDeepBranchesAreMovedDeletedAndFreed) {
    // Deep enough that code calling itself once per level would be likely to run out of stack.
    constexpr int kDepth = 100000;
    Dag_node* top = make("top");
    edit([&] {
        Dag_node* node = top;
        for (int i = 0; i < kDepth; ++i) node = make("n", node);
    });
    edit([&] {
        DAG_group_general(make("g"), top, false, true);
        DAG_set_disp_invisible(top, true);
        DAG_set_templated(top, true);
    });
    edit([&] { DAG_delete_node(top); });
    undo();
    int count = 0;
    DAG_for_each_below(top, [&](Dag_node*) { ++count; });
    // The walk counts top itself besides the nodes below it, hence one more than the depth.
    EXPECT_EQ(count, kDepth + 1);
    redo();
    // After the redo the branch lives on in the history alone, so clearing that frees all of it at
    // once.
    qxUndo::getInstalledManager()->clear();
    EXPECT_EQ(children(), "g");
}

/// Leaves whose contents count themselves.
struct Contents : Edits {
    Dag_node* makeLeaf() {
        Dag_node* leaf = make("leaf");
        DAG_set_type(leaf, kType);
        // The counter itself serves as the contents, so the callbacks below change it directly:
        // leaving the scene adds 10 and being freed takes 1 away. The two can thus be told apart
        // in one number.
        DAG_set_down(leaf, &alive);
        return leaf;
    }
    static constexpr uint32_t kType = 29;  // no real one
    static constexpr DAG_Contents kCounted = {
        .free = [](Dag_node*, void* contents) { --*static_cast<int*>(contents); },
        .leaving = [](Dag_node*, void* contents) { *static_cast<int*>(contents) += 10; }};
    // Answers the scene's question about node kinds: the made-up type gets the counting callbacks,
    // all others a default kind.
    const Answered<DAG_NodeKind(DagType)> kinds{
        sceneAsks.kindOf,
        [](DagType type) { return type == kType ? DAG_NodeKind{.contents = &kCounted} : DAG_NodeKind{}; }};
    int alive = 1;
};

TEST_F(Contents, AreFreedOnceWhenNoUndoCanReachThem) {
    Dag_node* leaf = makeLeaf();
    edit([&] { DAG_delete_node(leaf); });
    undo();
    EXPECT_EQ(DAG_get_down(leaf), &alive);
    EXPECT_EQ(DAG_get_type(leaf), kType);
    redo();
    // From 1, leaving adds 10 a single time across delete, undo and redo, which gives 11. Clearing
    // the history then frees the contents and leaves 10.
    EXPECT_EQ(alive, 11) << "still there, and left the scene once";
    qxUndo::getInstalledManager()->clear();
    EXPECT_EQ(alive, 10);
}

TEST_F(Contents, CanGoAloneForGood) {
    Dag_node* leaf = makeLeaf();
    edit([&] { DAG_delete_node_contents(leaf); });
    // The contents leave and are freed at once, 1 + 10 - 1, although an edit is open. With them
    // gone there is nothing to undo, and the node stays as an empty group.
    EXPECT_EQ(alive, 10);
    EXPECT_EQ(DAG_get_type(leaf), DAG_GROUP_EMPTY);
    EXPECT_FALSE(qxUndo::getInstalledManager()->canUndo());
}

TEST_F(Edits, NodesThatAreMovedForGoodStayWhereTheyAre) {
    Dag_node *outer = make("outer"), *inner = make("inner", outer);
    edit([&] { DAG_insert_beside(outer, inner); });
    // Done outside an edit, so it stays. Undoing the move of inner would now put it below outer,
    // which is its own child, so the undo leaves it where it is.
    DAG_insert_below(inner, outer);
    qxUndo::getInstalledManager()->undo();
    EXPECT_EQ(children(), "inner(outer)") << "not below its own child";

    Dag_node* group = nullptr;
    edit([&] { group = make("group"); });
    make("child", group);
    qxUndo::getInstalledManager()->undo();
    EXPECT_EQ(children(), "inner(outer) group(child)") << "the child was there for good";
    DAG_delete_node(group);

    edit([&] { DAG_insert_instance(outer, DAG_new_node("second")); });
    DAG_insert_instance(outer, DAG_new_node("third"));
    qxUndo::getInstalledManager()->undo();
    // The third instance was added for good, and the undo keeps second in place along with it.
    EXPECT_EQ(children(), "inner(outer second third)");
    checkScene();
}

TEST_F(Edits, InstancesComeBackToEachOther) {
    Dag_node *first = make("first"), *second = DAG_new_node("second");
    DAG_insert_instance(first, second);
    edit([&] { DAG_delete_node(first); });
    // Puts a new node in front while first is gone, so the undo can't rely on the old neighbours
    // and must still place first next to its instance.
    DAG_group_general(VO_getWorld(), DAG_new_node("other"), false, false);
    undo();
    EXPECT_EQ(children(), "other first second");
    checkScene();

    edit([&] { DAG_delete_node(second); });
    make("last");
    undo();
    EXPECT_EQ(DAG_get_next_instance(first), second);
    checkScene();
}

TEST_F(Edits, InstancingLosesNothingThatHangsOnEither) {
    Dag_node *node = make("node"), *child = nullptr;
    edit([&] { DAG_make_instance_group(node, child = DAG_new_node("child"), true); });
    undo();
    // Both nodes get a record between the undo and the redo, which the redo didn't know when the
    // edit was first made and must not lose.
    for (Dag_node* each : {node, child}) *MO_bbox_record(each) = {};
    redo();
    EXPECT_TRUE(DAG_find_hanger(child, HL_BOUNDING_BOX));
}

TEST_F(Edits, UnknownTypesAreReportedAndDeleted) {
    Dag_node* node = make("odd");
    DAG_set_type(node, 77);
    // Has to stand before the deletion to catch its report. The unknown type is reported, but the
    // node still leaves the scene.
    const qx::ReportCapture report;
    DAG_delete_node(node);
    EXPECT_EQ(report.text(), "Unknown Dag_node ->type 77 in delete_node_contents.\n");
    EXPECT_EQ(children(), "");
}

}  // namespace
