// How nodes are made and deleted. A deleted node leaves the scene and the name space but lives on in its command; it is
// freed when that can't be undone any more. So is a node whose creation stands undone.
#include <algorithm>
#include <utility>
#include <vector>

#include "base/report.h"
#include "base/signals.h"
#include "events/deletions.h"
#include "events/events.h"
#include "scene/asks.h"
#include "scene/contents.h"
#include "scene/edits.h"
#include "scene/flags.h"
#include "scene/graph.h"
#include "scene/hanging/hangers.h"
#include "scene/look/render_info.h"
#include "scene/naming.h"
#include "scene/node_object.h"
#include "scene/symmetry/symmetry_upkeep.h"
#include "scene/undo.h"
#include "system/nesting.h"
#include "universe/universe.h"

using qxHearthBase::ModelCommand;
using qxHearthBase::runCommand;
using qxHearthBase::Touched;
using qxHearthBase::TouchedAll;

namespace {

/// Out of the scene: the name is free for others, its text stays.
void retire(Dag_node* node) {
    api_notify_node_deleted(node);
    node->state |= DAG_STATE_DELETED;
    if (!node->name.empty()) VO_removeShaderName(node->name.c_str());
}

/// Back in the scene, under the old name when nobody has taken it.
void revive(Dag_node* node) {
    DAG_enter_name(node, node->name);
    node->state &= ~DAG_STATE_DELETED;
}

/// For nodes that are retired, hold nothing and are linked nowhere.
void freeForGood(Dag_node* node) {
    MSG_send_dag_destroyed(node);
    DAG_free_DagNode(node);
    free_hanger_list(std::exchange(node->hangers, nullptr));
    DAG_free(node);
}

/// Listeners count on a second notice, after others have heard the first and seen to what hangs on the node.
void announceReturn(Dag_node* node) {
    MSG_send_dag_undeleted(node);
    MSG_send_dag_undeleted(node);
}

// ---- Creation

class NewNodeCommand final : public ModelCommand<NewNodeCommand> {
 public:
    NewNodeCommand(qxUndo::Group* group, Dag_node* node) : ModelCommand(group), m_node(this, node) {}
    ~NewNodeCommand() override {
        if (!lastWasUndoIt()) return;
        DAG_remove_contents(m_node);
        freeForGood(m_node);
    }
    bool apply() override {
        if (!hasBeenDone()) return true;  // made a moment ago
        revive(m_node);
        announceReturn(m_node);
        return true;
    }
    bool undo() override {
        m_node->state |= DAG_STATE_DOOMED;  // nobody who hears of it can delete it as well
        MSG_send_dag_deleted(m_node);
        m_node->state &= ~DAG_STATE_DOOMED;
        retire(m_node);
        return true;
    }

 private:
    Touched<Dag_node> m_node;
};

}  // namespace

Dag_node* DAG_new_node(const char* name) {
    Dag_node* node = DAG_alloc();
    node->extraFlags = 0x4 | 0x8 | 0x10;  // no matrices yet, and its own is the identity
    MSG_send_dag_type_changed(node);
    const nesting::Silence silence;  // programs hear of the node when it comes into the scene
    DAG_name_new_node(node, name);
    DAG_signal_new_node().send(node);
    runCommand<NewNodeCommand>(node);
    return node;
}

qxRTB::Signal<Dag_node*>& DAG_signal_new_node() {
    static qxRTB::Signal<Dag_node*> signal;
    return signal;
}

// ---- Branches that were made as a whole

namespace {

/// One command however large the branch is: while it is out of the scene, it stays linked and keeps its contents.
class NewBranchCommand final : public ModelCommand<NewBranchCommand> {
 public:
    NewBranchCommand(qxUndo::Group* group, std::vector<Dag_node*> nodes)
        : ModelCommand(group), m_nodes(this, std::move(nodes)) {}
    ~NewBranchCommand() override {
        if (!lastWasUndoIt()) return;
        for (auto node = m_nodes->rbegin(); node != m_nodes->rend(); ++node) freeWithContents(*node);
    }
    bool apply() override {
        if (!hasBeenDone()) return true;
        for (Dag_node* node : *m_nodes) revive(node);
        for (Dag_node* node : *m_nodes) {
            show(node, true);
            announceReturn(node);
        }
        return true;
    }
    bool undo() override {
        for (Dag_node* node : *m_nodes) {
            show(node, false);
            MSG_send_dag_deleted(node);
        }
        for (auto node = m_nodes->rbegin(); node != m_nodes->rend(); ++node) {
            api_notify_contents_deleted(*node);
            retire(*node);
        }
        return true;
    }
    size_t getNumBytesUsed() const override {
        return sizeof(*this) + m_nodes->capacity() * sizeof(Dag_node*);
    }

 private:
    static void show(Dag_node* node, bool on) {
        const auto routine = DAG_contents(DAG_get_type(node)).show;
        if (routine && node->down) routine(node, on);
    }
    /// Below the node there is nothing any more, and behind it none of its instances.
    static void freeWithContents(Dag_node* node) {
        TalgorithmDag(false).prune({node, node});
        const auto free = DAG_contents(DAG_get_type(node)).free;
        if (void* contents = std::exchange(node->down, nullptr); contents && free) free(node, contents);
        node->typeWord = DAG_GROUP_EMPTY;
        freeForGood(node);
    }

    TouchedAll<std::vector<Dag_node*>> m_nodes;
};

}  // namespace

void DAG_record_new_branch(std::vector<Dag_node*> nodes) {
    runCommand<NewBranchCommand>(std::move(nodes));
}

// ---- Contents

DAG_NodeKind DAG_kind(const Dag_node* node) {
    return sceneAsks.kindOf(DAG_get_type(node));
}

const DAG_Contents& DAG_contents(uint32_t type) {
    static constexpr DAG_Contents none;
    const DAG_Contents* contents = sceneAsks.kindOf(static_cast<DagType>(type)).contents;
    return contents ? *contents : none;
}

void DAG_own_contents(Dag_node* node) {
    const auto belongTo = DAG_contents(DAG_get_type(node)).belongTo;
    if (node->down && belongTo) belongTo(node, node->down);
    if (AR_ObjectInfo* info = DAG_get_render_info(node, false)) sceneAsks.renderInfoBelongsTo(info, node);
}

namespace {

class DeleteContentsCommand final : public ModelCommand<DeleteContentsCommand> {
 public:
    DeleteContentsCommand(qxUndo::Group* group, Dag_node* node)
        : ModelCommand(group), m_node(this, node), m_contents(this, node->down), m_type(DAG_get_type(node)) {
        if (const auto bytes = DAG_contents(m_type).bytes) m_bytes = bytes(node);
    }
    ~DeleteContentsCommand() override {
        if (lastWasDoIt() && m_contents && DAG_contents(m_type).free)
            DAG_contents(m_type).free(m_node, m_contents);
    }
    bool apply() override {
        const auto leaving = DAG_contents(m_type).leaving;
        if (!hasBeenDone() && m_contents && leaving) leaving(m_node, m_contents);
        api_notify_contents_deleted(m_node);
        return put(nullptr, DAG_GROUP_EMPTY);
    }
    bool undo() override { return put(m_contents, m_type); }
    size_t getNumBytesUsed() const override { return sizeof(*this) + (lastWasDoIt() ? m_bytes : 0); }

 private:
    bool put(void* contents, uint32_t type) {
        m_node->down = contents;
        TalgorithmDag::setTypeCode(m_node, type);
        dag_undo_refresh(m_node);
        return true;
    }

    Touched<Dag_node> m_node;
    Touched<void> m_contents;
    uint32_t m_type;
    size_t m_bytes = 0;
};

}  // namespace

void DAG_remove_contents(Dag_node* node) {
    if (!node || DAG_is_instanced(node)) return;
    const uint32_t type = DAG_get_type(node);
    if (type == DAG_GROUP_EMPTY || type == DAG_TEXTURE) return;
    if (type == DAG_GROUP) {
        DAG_delete_list(DAG_get_first_child(node));
        return DAG_set_type(node, DAG_GROUP_EMPTY);
    }
    const DAG_Contents& row = DAG_contents(type);
    if (row.remove) return row.remove(node);
    if (row.free) return void(runCommand<DeleteContentsCommand>(node));
    rptError("Unknown Dag_node ->type %d in delete_node_contents.\n", static_cast<int>(type));
}

void DAG_delete_node_contents(Dag_node* node) {
    if (!node || DAG_is_instanced(node)) return;
    VO_undo_call_unsupported("DAG_delete_node_contents", node->down || node->colour);
    const qxHearthBase::Unrecorded unrecorded;
    node->colour.reset();
    DAG_remove_contents(node);
}

// ---- Deletion

namespace {

/// Tells listeners of a deletion before anything has changed, and of its undo when all is back.
class DeletionNoticeCommand final : public ModelCommand<DeletionNoticeCommand> {
 public:
    DeletionNoticeCommand(qxUndo::Group* group, Dag_node* node) : ModelCommand(group), m_node(this, node) {}
    bool apply() override { return MSG_send_dag_deleted(m_node), true; }
    bool undo() override { return MSG_send_dag_undeleted(m_node), true; }

 private:
    Touched<Dag_node> m_node;
};

/// Takes a childless node out of the graph and out of the scene. Listeners have heard of it already.
class DeleteNodeCommand final : public ModelCommand<DeleteNodeCommand> {
 public:
    DeleteNodeCommand(qxUndo::Group* group, Dag_node* node)
        : ModelCommand(group), m_node(this, node), m_place(this, DagPlace::of({node, node})) {}
    ~DeleteNodeCommand() override {
        if (lastWasDoIt()) freeForGood(m_node);
    }
    bool apply() override {
        retire(m_node);  // first: whoever hears of children that stay behind finds no node outside the graph
        TalgorithmDag(false).prune({m_node, m_node});
        return true;
    }
    bool undo() override {
        revive(m_node);
        TalgorithmDag(false).insert({m_node, m_node}, m_place->asOfNow());
        return true;
    }

 private:
    Touched<Dag_node> m_node;
    TouchedAll<DagPlace> m_place;
};

/// Nodes on their way out are marked: a listener that deletes them too, directly or with others, changes nothing.
void announce(Dag_node* node) {
    node->state |= DAG_STATE_DOOMED;
    runCommand<DeletionNoticeCommand>(node);
}

/// Texture placements belong to their shaders, not to the group they stand in.
void moveToTopLevel(Dag_node* texture) {
    DAG_prune_node(texture);
    DAG_insert_beside(VO_getWorld(), texture);
}

/// Instances go from the last to the first, which keeps what they share: else all of that would move on to the next each time.
Dag_node* nextToGo(Dag_node* group) {
    Dag_node* first = DAG_get_first_child(group);
    return first && first->nextInstance ? DAG_get_last_child(group) : first;
}
void lastInstancesFirst(std::vector<Dag_node*>& nodes) {
    for (auto first = nodes.begin(); first != nodes.end();) {
        const auto end =
            std::find_if(first + 1, nodes.end(), [](const Dag_node* each) { return !each->prevInstance; });
        std::reverse(first, end);
        first = end;
    }
}

/// Children go before their group. A way of its own, not the call stack, leads down: branches can be very deep.
void deleteBranch(Dag_node* top) {
    std::vector<Dag_node*> way = {top};
    announce(top);
    while (!way.empty()) {
        Dag_node* node = way.back();
        if (DAG_test_state(node, DAG_STATE_DELETED)) {  // a listener moved it away and deleted it there
            way.pop_back();
            continue;
        }
        Dag_node* child = DAG_is_instanced(node) ? nullptr : nextToGo(node);
        if (!child) {
            way.pop_back();
            DAG_remove_contents(node);
            runCommand<DeleteNodeCommand>(node);
        } else if (DAG_get_type(child) == DAG_TEXTURE) {
            moveToTopLevel(child);
        } else {
            announce(child);
            way.push_back(child);
        }
    }
}

/// Listeners may delete some of them, move them or add others.
void deleteRange(Dag_node* node, DagRange range) {
    if (!node || DAG_test_state(node, DAG_STATE_DOOMED | DAG_STATE_DELETED)) return;
    const qxHearthBase::RecordsStay stay;
    std::vector<Dag_node*> nodes;
    DagRun(node, range).forEach([&](Dag_node* each) { nodes.push_back(each); });
    lastInstancesFirst(nodes);
    for (Dag_node* each : nodes) {
        if (DAG_get_type(each) == DAG_TEXTURE) continue;
        MO_symm_instance_node(each);  // the pair that reflects it doesn't stay behind
        if (!DAG_test_state(each, DAG_STATE_DOOMED | DAG_STATE_DELETED)) deleteBranch(each);
    }
}

}  // namespace

void DAG_delete_node(Dag_node* node) {
    deleteRange(node, DagRange::Node);
}
void DAG_delete_ichain(Dag_node* node) {
    deleteRange(node, DagRange::Instances);
}
void DAG_delete_list(Dag_node* node) {
    deleteRange(node, DagRange::List);
}
