// The senders that do more than one send: for what lies below a node, for a cluster's members, by an item's
// kind. One has more to tell.
#include <unordered_set>
#include <utility>
#include <vector>

#include "application/undo.h"
#include "base/signals.h"
#include "events/asks.h"
#include "events/events.h"
#include "events/sending.h"

using events::begins;
namespace rows = events::rows;

namespace {

constexpr int kClusterNode = 26;
constexpr int kNodeItem = 1;

/// Sends for everything below a node and then for the node itself, each after its children. What `begins` refuses is
/// left out with all below it, and so is what handlers have deleted by then: the nodes are listed before the first of them
/// runs. A way of its own, not the call stack, leads down: branches can be very deep.
template <class Begins, class Send>
void sendUpwards(Dag_node* top, Begins begins, Send send, bool recurse = true) {
    if (!begins(top)) return;
    const qxHearthBase::RecordsStay stay;  // for the handlers behind one that deletes what it is told of
    Dag_node* child = recurse ? eventAsks.firstChild(top) : nullptr;
    if (!child) return send(top);
    // `way` holds the open ancestors and `child` the next candidate below the last of them; a node
    // moves to `nodes` once its children are through. For a top with children a and b, and c below
    // a, the result is c, a, b, top.
    std::vector<Dag_node*> nodes, way = {top};
    std::unordered_set<const Dag_node*> listed = {child};  // instances share their children
    while (!way.empty()) {
        if (!child) {
            Dag_node* node = way.back();
            way.pop_back();
            nodes.push_back(node);
            // The siblings of a finished node come next. The top's own are not asked for, since
            // `way` is empty by then; otherwise the cascade would spill over to the nodes beside
            // it.
            if (!way.empty()) child = eventAsks.next(node);
        } else if (begins(child)) {
            way.push_back(child);
            child = eventAsks.firstChild(child);
            // Only first children are remembered, since a shared row of children is known by its
            // first. A second instance is still listed itself, but it counts as a leaf, so what
            // they share is sent once.
            if (child && !listed.insert(child).second) child = nullptr;
        } else {
            child = eventAsks.next(child);
        }
    }
    // Deletion is asked about just before each send, not once in advance, because an earlier
    // handler of this loop may have deleted a later node.
    for (Dag_node* node : nodes)
        if (!eventAsks.isDeleted(node)) send(node);
}

template <class Send>
void forEachClusterMember(Dag_node* node, Send send) {
    if (eventAsks.type(node) != kClusterNode) return;
    // The walker takes a plain function, so the lambda captures nothing and gets `send` back
    // through `data`. That pointer leads to this call's parameter and is good only until the walk
    // returns.
    eventAsks.walkClusterLeafs(
        node, [](Dag_node* member, void* data) { (*static_cast<Send*>(data))(member); }, &send);
}

/// Tells the node that a cascade was started for from those it came to, and from what its handlers send.
class Cascade {
 public:
    // The old value of the flag is read before the body sets it: the first cascade finds false and
    // is outermost, one started meanwhile finds true and isn't.
    explicit Cascade(bool& running) : m_running(running), m_outermost(!running) { running = true; }
    ~Cascade() {
        // Only the one that found the flag clear clears it. If a nested cascade did so, the next
        // one started by a handler would pass for outermost while the first is still running.
        if (m_outermost) m_running = false;
    }
    Cascade(const Cascade&) = delete;
    Cascade& operator=(const Cascade&) = delete;
    bool isOutermost() const { return m_outermost; }

 private:
    bool& m_running;
    const bool m_outermost;
};

}  // namespace

// ---- Nodes

void MSG_send_dag_modified(Dag_node* node) {
    // Shared by all calls of this sender, so that a call made by a handler sees the cascade it
    // runs in.
    static constinit bool running = false;
    const Cascade cascade(running);
    sendUpwards(
        node, [](Dag_node* each) { return begins(rows::dag_modified, each); },
        [&](Dag_node* each) {
            forEachClusterMember(each, MSG_send_dag_modified_geometry);
            // The last argument is true at most once in an outermost cascade, in its last send:
            // for a top with one child, the child goes out with false and then the top with true.
            MSG_signal_dag_modified().send(MSG_code_dag_modified, each,
                                           each == node && cascade.isOutermost());
        });
}

// Set only while dag_modified_geometry is being sent with a list; null during such a send means
// that anything in the shape may have changed.
static const MSG_MovedVertices* movedNow = nullptr;

/// Handlers may edit shapes, and tell of that meanwhile.
static void sendModifiedGeometry(Dag_node* node, const MSG_MovedVertices* moved) {
    if (!begins(rows::dag_modified_geometry, node)) return;
    const qxHearthBase::RecordsStay stay;
    // A handler may send this event again for another shape. The nested send puts its own list, or
    // null, in place and restores the outer one afterwards, so that the outer send's remaining
    // handlers don't read the wrong vertices.
    const MSG_MovedVertices* const outer = std::exchange(movedNow, moved);
    MSG_signal_dag_modified_geometry().send(MSG_code_dag_modified_geometry, node);
    movedNow = outer;
}
void MSG_send_dag_modified_geometry(Dag_node* node) {
    sendModifiedGeometry(node, nullptr);
}
void MSG_send_dag_moved_vertices(Dag_node* node, const MSG_MovedVertices& moved) {
    sendModifiedGeometry(node, &moved);
}
const MSG_MovedVertices* MSG_moved_vertices(int code) {
    // The code check keeps a handler of some other event, sent from within this one, from taking
    // the list for its own.
    return code == MSG_code_dag_modified_geometry ? movedNow : nullptr;
}

void MSG_send_dag_group_modified_pre(Dag_node* node, bool keepWorldPosition) {
    // A flag apart from that of dag_modified: a cascade of one event inside the other still has
    // its outermost node.
    static constinit bool running = false;
    const Cascade cascade(running);
    sendUpwards(
        node, [](Dag_node* each) { return begins(rows::dag_group_modified_pre, each); },
        [&](Dag_node* each) {
            MSG_signal_dag_group_modified_pre().send(MSG_code_dag_group_modified_pre, each, keepWorldPosition,
                                                     each == node && cascade.isOutermost());
        });
}

void MSG_send_dag_group_modified(Dag_node* node, bool keepWorldPosition) {
    sendUpwards(
        node, [](Dag_node* each) { return begins(rows::dag_group_modified, each); },
        [=](Dag_node* each) {
            MSG_signal_dag_group_modified().send(MSG_code_dag_group_modified, each, keepWorldPosition);
        });
}

void MSG_send_dag_modified_constraint(Dag_node* node) {
    sendUpwards(
        node, [](Dag_node* each) { return begins(rows::dag_modified_constraint, each); },
        [](Dag_node* each) {
            MSG_signal_dag_modified_constraint().send(MSG_code_dag_modified_constraint, each);
        });
}

void MSG_send_dag_visible(Dag_node* node, int visible, int recurse) {
    sendUpwards(
        node, [=](Dag_node* each) { return begins(rows::dag_visible, each, visible, recurse); },
        [=](Dag_node* each) { MSG_signal_dag_visible().send(MSG_code_dag_visible, each, visible); }, recurse);
}

void MSG_send_dag_templated(Dag_node* node, bool templated, int recurse) {
    sendUpwards(
        node, [=](Dag_node* each) { return begins(rows::dag_templated, each, templated, recurse); },
        [=](Dag_node* each) { MSG_signal_dag_templated().send(MSG_code_dag_templated, each, templated); },
        recurse);
}

void MSG_send_dag_disp_modified(Dag_node* node, int mask, bool value, int recurse) {
    sendUpwards(
        node, [=](Dag_node* each) { return begins(rows::dag_disp_modified, each, value, recurse); },
        [=](Dag_node* each) {
            MSG_signal_dag_disp_modified().send(MSG_code_dag_disp_modified, each, mask, value);
        },
        recurse);
}

void MSG_send_dag_apply_transform(Dag_node* node, const double matrix[4][4]) {
    if (!begins(rows::dag_apply_transform, node)) return;
    // This comes after the check, so a refused transform announces no members either. Nodes below
    // aren't visited.
    forEachClusterMember(node, MSG_send_dag_modified_geometry);
    MSG_signal_dag_apply_transform().send(MSG_code_dag_apply_transform, node, matrix);
}

void MSG_send_dag_trim_surface(Dag_node* node, int stage) {
    if (!node || !eventAsks.hasKernelSurface(node) || !begins(rows::dag_trim_surface, node, stage)) return;
    MSG_signal_dag_trim_surface().send(MSG_code_dag_trim_surface, node, stage);
}

void MSG_send_dag_untrim_surface(Dag_node* node, int stage) {
    if (!node || !eventAsks.hasKernelSurface(node) || !begins(rows::dag_untrim_surface, node)) return;
    MSG_signal_dag_untrim_surface().send(MSG_code_dag_untrim_surface, node, stage);
}

void MSG_send_list_modified_nodes(int kind, void* item, MSG_NodeRoutine routine, void* data) {
    if (!item || !routine) return;
    auto announce = [=](void* each) {
        MSG_signal_list_modified_nodes().send(MSG_code_list_modified_nodes, kind, each, routine, data);
    };
    if (kind != kNodeItem) {
        if (begins(rows::list_modified_nodes, kind, item)) announce(item);
        return;
    }
    sendUpwards(
        static_cast<Dag_node*>(item),
        [=](Dag_node* each) { return begins(rows::list_modified_nodes, kind, static_cast<void*>(each)); },
        [=](Dag_node* each) {
            // Goes through the whole sender again, so a member's own children, and its members if
            // it is a cluster, are announced before this node is.
            forEachClusterMember(each, [=](Dag_node* member) {
                MSG_send_list_modified_nodes(kNodeItem, member, routine, data);
            });
            announce(each);
        });
}

// ---- Layers

void MSG_send_layer_assign_dag(Dag_node* node, int layer, int flag) {
    events::trace(rows::layer_assign_dag, node, layer);  // also while node events are off
    // One common bit of the two masks is enough to stop both sends below; layer_assign has no
    // check of its own here.
    if (rows::layer_assign_dag.rules & events::silenced) return;
    MSG_signal_layer_assign_dag().send(MSG_code_layer_assign_dag, node, layer, flag);
    MSG_signal_layer_assign().send(MSG_code_layer_assign, layer);
}

void MSG_send_layer_assign_disp(VO_Displayable* displayable, int layer) {
    if (!begins(rows::layer_assign_disp, displayable, layer)) return;
    MSG_signal_layer_assign_disp().send(MSG_code_layer_assign_disp, displayable, layer);
    MSG_signal_layer_assign().send(MSG_code_layer_assign, layer);
}

// ---- Shader-list entries

namespace {

struct ShaderSenders {
    using Send = void (*)(IR_ShaderEntry* entry);
    // Has to be unique in the table: the search doesn't stop at the first match, so two rows with
    // one kind would both send.
    int kind;
    Send added, deleted, modified;
};

// Lights have no row: they announce themselves.
constexpr ShaderSenders kShaderSenders[] = {
    {1, MSG_send_shader_added, MSG_send_shader_deleted,
     [](IR_ShaderEntry* e) { MSG_send_shader_modified(e, 0); }},
    {2, MSG_send_texture_added, MSG_send_texture_deleted, MSG_send_texture_modified},
    {3, MSG_send_environment_shader_added, MSG_send_environment_shader_deleted,
     MSG_send_environment_shader_modified},
    {5, MSG_send_layeredshader_added, MSG_send_layeredshader_deleted, MSG_send_layeredshader_modified},
    {6, MSG_send_switchshader_added, MSG_send_switchshader_deleted, MSG_send_switchshader_modified},
};

// `change` picks the column and the entry's kind the row: kind 2 with &ShaderSenders::added calls
// MSG_send_texture_added. A kind without a row, such as 4, sends nothing.
void sendByKind(IR_ShaderEntry* entry, ShaderSenders::Send ShaderSenders::*change) {
    if (!entry || (events::silenced & events::Shader)) return;
    const int kind = eventAsks.shaderEntryKind(entry);
    for (const ShaderSenders& senders : kShaderSenders)
        if (senders.kind == kind) (senders.*change)(entry);
}

}  // namespace

void MSG_send_shader_entry_added(IR_ShaderEntry* entry) {
    sendByKind(entry, &ShaderSenders::added);
}
void MSG_send_shader_entry_deleted(IR_ShaderEntry* entry) {
    sendByKind(entry, &ShaderSenders::deleted);
}
void MSG_send_shader_entry_modified(IR_ShaderEntry* entry) {
    sendByKind(entry, &ShaderSenders::modified);
}

// ---- Picked items

void MSG_send_item_event(int kind, void* object, Dag_node* parent) {
    constexpr int kPartOfParent = 0x30000000;
    switch (kind) {
        case kNodeItem:
            return MSG_send_dag_modified(static_cast<Dag_node*>(object));
        case 81:  // curve on surface
            return MSG_send_cos_modified(static_cast<MO_Curve_on_Surface*>(object));
        case 82:  // kernel curve of a curve on surface
            return MSG_send_cos_modified(eventAsks.curveOnSurface(parent, object));
        case 85:
            return;
        // Vertices, edit points, rows of them and other parts of the parent's geometry
        case 2:
        case 30:
        case 67:
        case 69:
        case 70:
        case 83:
        case 104:
        case 105:
        case 106:
            return MSG_send_dag_modified_geometry(parent);
        default:
            // Either of the two bits is enough: 0x10000002 matches no case above but still reports
            // the parent. Other unlisted kinds send nothing.
            if (kind & kPartOfParent) MSG_send_dag_modified_geometry(parent);
    }
}

void MSG_send_item_modified(const Pick_item* item) {
    if (!item) return;
    const MSG_PickedItem picked = eventAsks.pickedItem(item);
    MSG_send_item_event(picked.kind, picked.object, picked.parent);
}

void MSG_send_item_deleted(const Pick_item* item) {
    if (!item) return;
    const MSG_PickedItem picked = eventAsks.pickedItem(item);
    // A node has a deletion event of its own. Of the other kinds just these three are told, as
    // modifications; kind 2, for example, which MSG_send_item_modified would report, sends nothing
    // here.
    if (picked.kind == kNodeItem)
        MSG_send_dag_deleted(static_cast<Dag_node*>(picked.object));
    else if (picked.kind == 30 || picked.kind == 81 || picked.kind == 82)
        MSG_send_item_event(picked.kind, picked.object, picked.parent);
}
