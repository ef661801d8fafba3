#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "../answered.h"
#include "base/signals.h"
#include "events/asks.h"
#include "events/events.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

/// A scene of the test's own behind the node pointers, which the bus never opens.
struct Node {
    explicit Node(char name, std::vector<Node*> children = {}) : name(name) {
        for (auto child = children.rbegin(); child != children.rend(); ++child) {
            (*child)->next = firstChild;
            firstChild = *child;
        }
    }
    operator Dag_node*() { return reinterpret_cast<Dag_node*>(this); }
    static Node* of(void* node) { return static_cast<Node*>(node); }

    char name;
    Node* firstChild = nullptr;
    Node* next = nullptr;
    std::vector<Node*> members;  // of a cluster
    bool hasSurface = false;
};

Dag_node* asDagNode(Node* node) {
    return reinterpret_cast<Dag_node*>(node);
}

struct Cascades : testing::Test, qxRTB::SignalClient {
    /// Notes the event, the node's name and the values that follow it.
    void note(int code, void* node, std::initializer_list<int> values = {}) {
        std::string text = std::to_string(code) + Node::of(node)->name;
        for (int value : values) text += " " + std::to_string(value);
        heard.push_back(text);
    }

    const Answered<Dag_node*(Dag_node*)> firstChild{
        eventAsks.firstChild, [](Dag_node* n) { return asDagNode(Node::of(n)->firstChild); }};
    const Answered<Dag_node*(Dag_node*)> next{eventAsks.next,
                                              [](Dag_node* n) { return asDagNode(Node::of(n)->next); }};
    const Answered<bool(Dag_node*)> deleted{eventAsks.isDeleted, [](Dag_node*) { return false; }};
    const Answered<int(Dag_node*)> type{eventAsks.type,
                                        [](Dag_node* n) { return Node::of(n)->members.empty() ? 0 : 26; }};
    const Answered<bool(Dag_node*)> surfaces{eventAsks.hasKernelSurface,
                                             [](Dag_node* n) { return Node::of(n)->hasSurface; }};
    const Answered<void(Dag_node*, EventAsks::NodeVisitor, void*)> clusters{
        eventAsks.walkClusterLeafs, [](Dag_node* n, EventAsks::NodeVisitor visit, void* data) {
            for (Node* member : Node::of(n)->members) visit(*member, data);
        }};
    std::vector<std::string> heard;

    Node a{'a'}, b{'b'}, inner{'i', {&b}}, member{'m'};
    Node group{'g', {&a, &inner}};
};

TEST_F(Cascades, AnnounceChildrenFirstAndMarkTheOutermost) {
    Node other('o');
    MSG_signal_dag_modified().connect(this, [&](int code, Dag_node* node, bool outermost) {
        note(code, node, {outermost});
        if (Node::of(node) == &a) MSG_send_dag_modified(other);  // a handler's own change is no outermost one
    });
    MSG_signal_dag_group_modified_pre().connect(this,
                                                [&](int code, Dag_node* node, bool keep, bool outermost) {
                                                    note(code, node, {keep, outermost});
                                                });

    MSG_send_dag_modified(group);
    EXPECT_THAT(heard, ElementsAre("5a 0", "5o 0", "5b 0", "5i 0", "5g 1"));
    heard.clear();
    MSG_send_dag_modified(inner);
    EXPECT_THAT(heard, ElementsAre("5b 0", "5i 1"));
    heard.clear();
    MSG_send_dag_group_modified_pre(inner, true);
    EXPECT_THAT(heard, ElementsAre("111b 1 0", "111i 1 1"));
}

TEST_F(Cascades, GoBelowTheNodeOnlyWhenAsked) {
    MSG_signal_dag_visible().connect(this, [&](int c, Dag_node* n, int value) { note(c, n, {value}); });
    MSG_signal_dag_templated().connect(this, [&](int c, Dag_node* n, bool value) { note(c, n, {value}); });
    MSG_signal_dag_disp_modified().connect(this, [&](int c, Dag_node* n, int mask, bool value) {
        note(c, n, {mask, value});
    });

    MSG_send_dag_visible(group, 7, 0);
    MSG_send_dag_templated(inner, true, 0);
    MSG_send_dag_disp_modified(inner, 4, true, 0);
    EXPECT_THAT(heard, ElementsAre("11g 7", "147i 1", "148i 4 1"));
    heard.clear();
    MSG_send_dag_visible(group, 7, 2);
    MSG_send_dag_templated(inner, true, 2);
    MSG_send_dag_disp_modified(inner, 4, true, 2);
    EXPECT_THAT(heard,
                ElementsAre("11a 7", "11b 7", "11i 7", "11g 7", "147b 1", "147i 1", "148b 4 1", "148i 4 1"));
}

TEST_F(Cascades, ClustersAnnounceTheirMembers) {
    group.members = {&member};
    MSG_signal_dag_modified().connect(this, [&](int code, Dag_node* node, bool) { note(code, node); });
    MSG_signal_dag_modified_geometry().connect(this, [&](int code, Dag_node* node) { note(code, node); });
    MSG_signal_dag_apply_transform().connect(this, [&](int code, Dag_node* node, const double(*matrix)[4]) {
        note(code, node, {int(matrix[3][1])});
    });
    MSG_signal_list_modified_nodes().connect(
        this, [&](int code, int kind, void* item, MSG_NodeRoutine, void*) { note(code, item, {kind}); });
    const double matrix[4][4] = {{1}, {0, 1}, {0, 0, 1}, {0, 9, 0, 1}};
    const MSG_NodeRoutine routine = [](void*, Dag_node*) { return 1L; };

    MSG_send_dag_modified(group);
    EXPECT_THAT(heard, ElementsAre("5a", "5b", "5i", "6m", "5g"));
    heard.clear();
    MSG_send_dag_apply_transform(group, matrix);
    EXPECT_THAT(heard, ElementsAre("6m", "10g 9"));
    heard.clear();
    MSG_send_list_modified_nodes(1, &group, routine, nullptr);
    EXPECT_THAT(heard, ElementsAre("20a 1", "20b 1", "20i 1", "20m 1", "20g 1"));
    heard.clear();
    MSG_send_list_modified_nodes(2, &group, routine, nullptr);
    MSG_send_list_modified_nodes(1, &group, nullptr, nullptr);
    EXPECT_THAT(heard, ElementsAre("20g 2"));
}

TEST_F(Cascades, ReachTheEndOfAVeryDeepBranch) {
    std::vector<Node> branch(200'000, Node('n'));
    for (size_t i = 1; i < branch.size(); ++i) branch[i - 1].firstChild = &branch[i];
    size_t count = 0;
    MSG_signal_dag_modified().connect(this, [&](int, Dag_node*, bool) { ++count; });
    MSG_signal_list_modified_nodes().connect(this, [&](int, int, void*, MSG_NodeRoutine, void*) { ++count; });
    MSG_send_dag_modified(branch[0]);
    MSG_send_list_modified_nodes(
        1, &branch[0], [](void*, Dag_node*) { return 0L; }, nullptr);
    EXPECT_EQ(count, 2 * branch.size());
}

TEST_F(Cascades, TrimsAreAnnouncedForSurfacesOnly) {
    b.hasSurface = true;
    MSG_signal_dag_trim_surface().connect(this, [&](int c, Dag_node* n, int stage) { note(c, n, {stage}); });
    MSG_signal_dag_untrim_surface().connect(this,
                                            [&](int c, Dag_node* n, int stage) { note(c, n, {stage}); });
    for (Dag_node* node :
         {static_cast<Dag_node*>(a), static_cast<Dag_node*>(b), static_cast<Dag_node*>(nullptr)}) {
        MSG_send_dag_trim_surface(node, 1);
        MSG_send_dag_untrim_surface(node, 2);
    }
    EXPECT_THAT(heard, ElementsAre("29b 1", "30b 2"));
}

TEST_F(Cascades, LayerAssignmentsAreFollowedByTheGeneralOne) {
    MSG_signal_layer_assign_dag().connect(this,
                                          [&](int c, Dag_node* n, int layer, int) { note(c, n, {layer}); });
    MSG_signal_layer_assign().connect(this, [&](int c, int layer) { note(c, &a, {layer}); });
    MSG_send_layer_assign_dag(b, 5, 0);
    MSG_setNodeMessagesEnabled(false);
    MSG_send_layer_assign_dag(b, 6, 0);
    MSG_setNodeMessagesEnabled(true);
    EXPECT_THAT(heard, ElementsAre("61b 5", "59a 5"));
}

TEST_F(Cascades, ShaderEntriesChooseTheEventByKind) {
    static int kind;
    const Answered kinds(eventAsks.shaderEntryKind, [](const IR_ShaderEntry*) { return kind; });
    std::vector<int> codes;
    MSG_signal_shader_modified().connect(this,
                                         [&](int code, IR_ShaderEntry*, int) { codes.push_back(code); });
    for (auto* signal :
         {&MSG_signal_shader_added(), &MSG_signal_shader_deleted(), &MSG_signal_texture_added(),
          &MSG_signal_texture_deleted(), &MSG_signal_texture_modified(),
          &MSG_signal_environment_shader_added(), &MSG_signal_environment_shader_deleted(),
          &MSG_signal_environment_shader_modified(), &MSG_signal_layeredshader_added(),
          &MSG_signal_layeredshader_deleted(), &MSG_signal_layeredshader_modified(),
          &MSG_signal_switchshader_added(), &MSG_signal_switchshader_deleted(),
          &MSG_signal_switchshader_modified(), &MSG_signal_light_added(), &MSG_signal_light_deleted()})
        signal->connect(this, [&](int code, IR_ShaderEntry*) { codes.push_back(code); });

    const std::map<int, std::vector<int>> expected = {{1, {102, 103, 81}},
                                                      {2, {100, 101, 99}},
                                                      {3, {130, 131, 129}},
                                                      {4, {}},
                                                      {5, {133, 134, 132}},
                                                      {6, {136, 137, 135}},
                                                      {7, {}}};
    auto* entry = reinterpret_cast<IR_ShaderEntry*>(&codes);
    auto sendAll = [&] {
        codes.clear();
        MSG_send_shader_entry_added(entry);
        MSG_send_shader_entry_deleted(entry);
        MSG_send_shader_entry_modified(entry);
        return codes;
    };
    for (auto& [entryKind, events] : expected) {
        kind = entryKind;
        EXPECT_EQ(sendAll(), events) << kind;
    }
    kind = 6;
    MSG_setShaderMessagesEnabled(false);
    EXPECT_THAT(sendAll(), IsEmpty());
    MSG_setShaderMessagesEnabled(true);
}

TEST_F(Cascades, PickedItemsChooseTheEventByKind) {
    const Answered picks(eventAsks.pickedItem, [](const Pick_item* item) {
        return *reinterpret_cast<const MSG_PickedItem*>(item);
    });
    const Answered curves(eventAsks.curveOnSurface, [](Dag_node* n, void* kernelCurve) {
        return Node::of(n)->name == 'g' && kernelCurve ? reinterpret_cast<MO_Curve_on_Surface*>(kernelCurve)
                                                       : nullptr;
    });
    MSG_signal_dag_deleted().connect(this, [&](int code, Dag_node* node) { note(code, node); });
    MSG_signal_dag_modified().connect(this, [&](int code, Dag_node* node, bool) { note(code, node); });
    MSG_signal_dag_modified_geometry().connect(this, [&](int code, Dag_node* node) { note(code, node); });
    MSG_signal_cos_modified().connect(this, [&](int code, MO_Curve_on_Surface* curve) { note(code, curve); });

    struct Case {
        int kind;
        const char *modified, *deleted;
    };
    for (const Case& c : std::initializer_list<Case>{{1, "5a", "1a"},
                                                     {2, "6g", ""},
                                                     {30, "6g", "6g"},
                                                     {81, "13a", "13a"},
                                                     {82, "13a", "13a"},
                                                     {85, "", ""},
                                                     {106, "6g", ""},
                                                     {107, "", ""},
                                                     {0x10000007, "6g", ""}}) {
        const MSG_PickedItem picked{c.kind, &a, group};
        auto* item = reinterpret_cast<const Pick_item*>(&picked);
        auto only = [](std::vector<std::string>& events) {
            const std::string text = events.empty() ? "" : events.size() == 1 ? events[0] : "several";
            events.clear();
            return text;
        };
        MSG_send_item_modified(item);
        EXPECT_EQ(only(heard), c.modified) << c.kind;
        MSG_send_item_event(c.kind, &a, group);
        EXPECT_EQ(only(heard), c.modified) << c.kind;
        MSG_send_item_deleted(item);
        EXPECT_EQ(only(heard), c.deleted) << c.kind;
    }
}

}  // namespace
