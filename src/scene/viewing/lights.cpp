/*
 * Manages light records, the view and up handles attached to them, and the scene nodes that show
 * all three. A light finds its handles through hangers numbered by index, and each handle points
 * back to its light; attach makes both links. Undoable deletion goes through removeLight and
 * DeleteLightCommand, which take the parts out together, while the DAG_free and DAG_delete
 * functions free records at once. Copied lights and handles arrive in no fixed order, wait as
 * PendingCopy hangers on the original, and are joined by DAG_complete_light_copies, which must
 * follow the copying.
 */
#include "scene/viewing/lights.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <memory>
#include <utility>
#include <vector>

#include "base/os/memory.h"
#include "events/deletions.h"
#include "events/events.h"
#include "picking/pick_lists.h"
#include "scene/asks.h"
#include "scene/contents.h"
#include "scene/contents_swap.h"
#include "scene/copies/copies.h"
#include "scene/edits.h"
#include "scene/hanging/hangers.h"
#include "scene/leaf_nodes.h"
#include "scene/places/construction_plane.h"
#include "scene/places/matrices.h"
#include "scene/places/transform.h"
#include "scene/undo.h"

using qxHearthBase::ModelCommand;
using qxHearthBase::Touched;

namespace {

// Each entry starts with name, id and index, where index 0 is a view handle and 1 an up handle.
// Handles keep pointers into this table, so kinds can be compared by address. The volume kinds
// share ids 10 and 11 with the area kinds, and a search by id finds the area ones because they
// come first.
constexpr DAG_HandleKind kHandleKinds[] = {
    {"spotview", 0, 0, 12},   {"spotup", 1, 1, 25},         {"pointview", 2, 0, 0},
    {"pointup", 3, 1, 0},     {"directionalview", 4, 0, 0}, {"directionalup", 5, 1, 0},
    {"ambientview", 6, 0, 0}, {"ambientup", 7, 1, 0},       {"linearview", 8, 0, 0},
    {"linearup", 9, 1, 0},    {"areaview", 10, 0, 0},       {"areaup", 11, 1, 0},
    {"volumeview", 10, 0, 0}, {"volumeup", 11, 1, 0},
};

template <class Matches>
const DAG_HandleKind* findKind(Matches matches) {
    const auto* kind = std::ranges::find_if(kHandleKinds, matches);
    return kind == std::end(kHandleKinds) ? nullptr : kind;
}

constexpr int32_t kViewHandle = 0, kUpHandle = 1;  // how a light's hangers are counted
// Shares the hanger type with the handles but holds a PendingCopy instead of a DAG_Handle, so this
// index must stay apart from 0 and 1.
constexpr int32_t kPendingCopy = 2;

/// The handle with that index; null when the light has none.
DAG_Handle* handleOf(const AR_LightInfo* light, int32_t index) {
    const Hanger* hanger = light ? MO_find_hanger(light->hangers, HL_LIGHT_HANDLE, index) : nullptr;
    return hanger ? static_cast<DAG_Handle*>(hanger->data) : nullptr;
}

// Expects that the light has no handle under this index yet, as it adds a hanger without looking
// for an earlier one.
void attach(DAG_Handle* handle, AR_LightInfo* light, const DAG_HandleKind* kind) {
    handle->light = light;
    handle->kind = kind;
    light->hangers =
        insert_hanger(light->hangers, HL_LIGHT_HANDLE, static_cast<int32_t>(kind->index), handle);
}

void hide(Dag_node* node) {
    if (node) DAG_put_contents(node, DAG_GROUP_EMPTY, nullptr);
}

void freeHandleRecord(DAG_Handle* handle) {
    // A handle whose light was freed first has no light here, because freeLightRecord clears the
    // link.
    if (AR_LightInfo* light = handle->light)
        light->hangers = MO_remove_hanger(light->hangers, MO_find_hanger_by_data(light->hangers, handle));
    qxHearthBase::undoForget(handle);
    qx::freeRecord(handle);
}

/// What is pending hangs on the light a copy is made of, until the other half of the copy arrives.
struct PendingCopy {
    uint32_t type;  ///< of `copy`: a light, or a handle
    void* copy;
};
// Lists the lights that DAG_complete_light_copies must clear of leftovers. A light may stand here
// several times, once for each copy that had to wait.
std::vector<AR_LightInfo*> originalsWithPending;

// Frees the light but not its handles, which live on without a light. The steps before the last
// cut what still leads to the record: the waiting list, the handles and the undo records.
void freeLightRecord(AR_LightInfo* light) {
    api_notify_light_deleted(light);
    std::erase(originalsWithPending, light);
    while (Hanger* pending = MO_find_hanger(light->hangers, HL_LIGHT_HANDLE, kPendingCopy)) {
        // Frees the note alone; the copied light or handle it names belongs to its own node.
        delete static_cast<PendingCopy*>(pending->data);
        light->hangers = MO_remove_hanger(light->hangers, pending);
    }
    for (const int32_t index : {kViewHandle, kUpHandle})
        if (DAG_Handle* handle = handleOf(light, index)) handle->light = nullptr;
    sceneAsks.emptyLight(light);
    free_hanger_list(light->hangers);
    qxHearthBase::undoForget(light);
    qx::freeRecord(light);
}

}  // namespace

void announceChange(AR_LightInfo* light) {
    MSG_send_light_modified(light);
}

const DAG_HandleKind* DAG_find_handle_kind(const char* name) {
    return name ? findKind([&](const DAG_HandleKind& kind) { return !std::strcmp(kind.name, name); })
                : nullptr;
}
const DAG_HandleKind* DAG_find_handle_kind(uint32_t id) {
    return findKind([&](const DAG_HandleKind& kind) { return kind.id == id; });
}

// ---- Reading

DAG_Handle* DAG_get_handle(const Dag_node* node) {
    return DAG_get_type(node) == DAG_HANDLE ? static_cast<DAG_Handle*>(node->down) : nullptr;
}

AR_LightInfo* DAG_get_light(const Dag_node* node) {
    if (DAG_get_type(node) == DAG_LIGHT) return static_cast<AR_LightInfo*>(node->down);
    const DAG_Handle* handle = DAG_get_handle(node);
    return handle ? handle->light : nullptr;
}

Dag_node* DAG_handle_node(const DAG_Handle* handle) {
    return handle ? handle->node : nullptr;
}

Dag_node* DAG_handle_light_node(const Dag_node* handleNode) {
    const DAG_Handle* handle = DAG_get_handle(handleNode);
    return handle && handle->light ? handle->light->node : nullptr;
}

// All or nothing: if the light lacks one of its three nodes, the result is empty, so callers need
// to test just one member.
DAG_LightNodes DAG_get_light_handles(const Dag_node* node) {
    const AR_LightInfo* light = DAG_get_light(node);
    if (!light) return {};
    const DAG_LightNodes nodes{light->node, DAG_handle_node(handleOf(light, kViewHandle)),
                               DAG_handle_node(handleOf(light, kUpHandle))};
    return nodes.light && nodes.view && nodes.up ? nodes : DAG_LightNodes();
}

// ---- Making

namespace {

// Needs handle->node, so it runs after the node has been given its handle.
void noteMatrix(DAG_Handle* handle) {
    const qxLinear::AffineMatrixFlt matrix = MO_get_global_float_matrix(handle->node, true);
    std::copy_n(matrix.data(), 12, handle->matrix[0]);
}

}  // namespace

Dag_node* DAG_new_light_node(AR_LightInfo* light, const char* name) {
    return DAG_new_leaf_node(light, DAG_LIGHT, name);
}

Dag_node* DAG_new_handle_node(DAG_Handle* handle, const char* name) {
    if (!DAG_new_leaf_node(handle, DAG_HANDLE, name)) return nullptr;
    noteMatrix(handle);
    return handle->node;
}

DAG_Handle* DAG_new_handle_record(const char* kindName, AR_LightInfo* light) {
    const DAG_HandleKind* kind = DAG_find_handle_kind(kindName);
    // Checked before the record is made, so an unknown kind or a missing light leaves nothing to
    // free.
    if (!light || !kind) return nullptr;
    auto* handle = qx::newRecord<DAG_Handle>();
    // The light can find the handle from here on, before the handle has a node.
    attach(handle, light, kind);
    return handle;
}

Dag_node* DAG_new_light_handle(const char* kindName, AR_LightInfo* light, const double point[3],
                               const char* name) {
    DAG_Handle* handle = DAG_new_handle_record(kindName, light);
    if (!handle) return nullptr;
    DAG_new_handle_node(handle, name);
    DagTransform transform = DAG_transform_get(handle->node);
    // The point is given on the construction plane, so both place and direction are converted;
    // angles of zero become the rotation of the plane itself.
    const qxLinear::Point place = MO_cplane_to_local_point(qxLinear::Point(point));
    const qxLinear::Vector turned = MO_cplane_to_local_angles(qxLinear::Vector());
    for (int i = 0; i < 3; ++i) transform.translation[i] = place[i], transform.rotation[i] = turned[i];
    DAG_transform_set(handle->node, transform);
    return handle->node;
}

void DAG_set_handle_kind(DAG_Handle* handle, const char* kindName) {
    const DAG_HandleKind* kind = DAG_find_handle_kind(kindName);
    // The hanger stays under the index it was attached with. From spotview to pointview, both 0,
    // the light finds the handle as before.
    if (handle && kind) handle->kind = kind;
}

void DAG_show_light_in_shader_list(const Dag_node* node, bool show) {
    if (AR_LightInfo* light = DAG_get_light(node)) sceneAsks.showLightInShaderList(light, show);
}

// ---- Deletion without undo

void DAG_free_handle(DAG_Handle* handle, bool deleteNode) {
    if (!handle) return;
    // The link is cut and the node emptied before the record goes. When the node is deleted below,
    // it is an empty group and doesn't take the light along.
    Dag_node* node = std::exchange(handle->node, nullptr);
    hide(node);
    freeHandleRecord(handle);
    if (!node || !deleteNode) return;
    PK_unpick_node(node);
    DAG_delete_node(node);
}

void DAG_free_light_handles(AR_LightInfo* light, bool deleteNodes) {
    for (const int32_t index : {kViewHandle, kUpHandle}) DAG_free_handle(handleOf(light, index), deleteNodes);
}

void DAG_delete_light(Dag_node* node) {
    // The type is tested as well, since DAG_get_light would also accept a handle's node.
    AR_LightInfo* light = DAG_get_type(node) == DAG_LIGHT ? DAG_get_light(node) : nullptr;
    if (!light) return;
    VO_undo_call_unsupported("DAG_delete_light");
    // Handles go first, because freeing one takes its hanger off the light, which must still
    // exist.
    DAG_free_light_handles(light, false);
    hide(node);
    freeLightRecord(light);
}

void DAG_delete_handle(Dag_node* node) {
    DAG_Handle* handle = DAG_get_handle(node);
    if (!handle) return;
    VO_undo_call_unsupported("DAG_delete_handle");
    // While the light has a node, the whole light goes, this handle included; otherwise the handle
    // goes alone.
    if (Dag_node* lightNode = DAG_handle_light_node(node); DAG_get_type(lightNode) == DAG_LIGHT)
        return DAG_delete_light(lightNode);
    DAG_free_handle(handle, false);
}

// ---- Deletion of a node of the light takes the light and its handles out of the scene

namespace {

// Holds the nodes of one light with their records and types. Applying empties the nodes and
// undoing fills them again, so the records outlive the deletion until the command itself goes.
class DeleteLightCommand final : public ModelCommand<DeleteLightCommand> {
 public:
    DeleteLightCommand(qxUndo::Group* group, Dag_node* node) : ModelCommand(group) {
        AR_LightInfo* light = DAG_get_light(node);
        // The light comes first in m_parts, and the other methods look it up through the front
        // entry. A handle without a light stands there alone. At least one node must have
        // contents, which removeLight sees to before it runs the command.
        take(light ? light->node : nullptr);
        for (const int32_t index : {kViewHandle, kUpHandle}) take(DAG_handle_node(handleOf(light, index)));
        if (!light) take(node);
    }
    ~DeleteLightCommand() override {
        // After an undo the nodes own their records again, and nothing may be freed.
        if (!lastWasDoIt()) return;
        for (auto part = m_parts.rbegin(); part != m_parts.rend(); ++part)  // handles go before their light
            DAG_contents(part->type).free(part->node, part->contents);
    }
    bool apply() override {
        // The light is found through its node, so the shader list and the notice come before the
        // nodes are emptied.
        showLight(false);
        if (AR_LightInfo* light = DAG_get_light(m_parts.front().node)) api_notify_light_deleted(light);
        for (const Part& part : m_parts) hide(part.node);
        return refresh();
    }
    bool undo() override {
        for (const Part& part : m_parts) DAG_put_contents(part.node, part.type, part.contents);
        // Comes after the loop, since the light can't be found before its node has it back.
        showLight(true);
        return refresh();
    }

 private:
    struct Part {
        Touched<Dag_node> node;
        Touched<void> contents;
        uint32_t type;
    };

    void take(Dag_node* node) {
        if (!node || !node->down) return;
        // The type is noted too, because an emptied node no longer tells what it was.
        m_parts.push_back({{this, node}, {this, node->down}, DAG_get_type(node)});
    }
    /// While the nodes hold their records.
    void showLight(bool show) { DAG_show_light_in_shader_list(m_parts.front().node, show); }
    bool refresh() {
        dag_undo_refresh(m_parts.front().node);
        return true;
    }

    std::vector<Part> m_parts;
};

/// The nodes of a light go together, wherever they lie.
void removeLight(Dag_node* node) {
    if (!node->down) return hide(node);
    const AR_LightInfo* light = DAG_get_light(node);
    // Collected before the command runs; afterwards the nodes are empty and can't lead to one
    // another.
    Dag_node* const all[] = {light ? light->node : nullptr, DAG_handle_node(handleOf(light, kViewHandle)),
                             DAG_handle_node(handleOf(light, kUpHandle))};
    qxHearthBase::runCommand<DeleteLightCommand>(node);
    for (Dag_node* each : all) {
        // This node is already being deleted by whoever called. Deleting the view handle, for
        // instance, removes the light and the up handle here.
        if (each == node) continue;
        Dag_node* const group = DAG_get_parent(each);
        DAG_delete_node(each);
        // The group that held the light goes with the last of its children, but stays if it holds
        // anything else.
        if (DAG_is_light_group(group) && !DAG_get_first_child(group)) DAG_delete_node(group);
    }
}

}  // namespace

// ---- Copies

namespace {

/// Who has waited longest for a copy of the other type. A light takes a handle of the kind it lacks.
Hanger* findPartner(const AR_LightInfo* original, const DAG_HandleKind* kind, uint32_t type) {
    Hanger* partner = nullptr;
    for (Hanger* hanger = MO_find_hanger(original->hangers, HL_LIGHT_HANDLE, kPendingCopy); hanger;
         hanger = MO_find_next_hanger(hanger, HL_LIGHT_HANDLE, kPendingCopy)) {
        const auto* pending = static_cast<PendingCopy*>(hanger->data);
        // The copy may be read as a handle only after a light has been ruled out.
        const bool fits = pending->type == DAG_LIGHT || static_cast<DAG_Handle*>(pending->copy)->kind == kind;
        if (pending->type != type && fits) partner = hanger;  // new ones are filed in front
    }
    return partner;
}

/// Joins a copied light and a copied handle: the first to come waits on the original.
void pairCopies(AR_LightInfo* original, const DAG_HandleKind* kind, uint32_t type, void* copy) {
    Hanger* hanger = findPartner(original, kind, type);
    if (!hanger) {
        original->hangers =
            insert_hanger(original->hangers, HL_LIGHT_HANDLE, kPendingCopy, new PendingCopy{type, copy});
        originalsWithPending.push_back(original);
        return;
    }
    auto* pending = static_cast<PendingCopy*>(hanger->data);
    auto* handle = static_cast<DAG_Handle*>(type == DAG_HANDLE ? copy : pending->copy);
    auto* light = static_cast<AR_LightInfo*>(type == DAG_HANDLE ? pending->copy : copy);
    attach(handle, light, handle->kind ? handle->kind : kind);
    delete pending;
    original->hangers = MO_remove_hanger(original->hangers, hanger);
}

}  // namespace

void DAG_copy_light_handles(AR_LightInfo* copy, AR_LightInfo* original) {
    if (!copy || !original) return;
    for (const int32_t index : {kViewHandle, kUpHandle}) {
        const DAG_Handle* handle = handleOf(original, index);
        // A handle that has no node or kind in the original has no counterpart in the copy.
        if (!handle || !handle->node || !handle->kind) continue;
        // If the handle's node is copied too, its copy is used. Otherwise the new light gets a
        // fresh handle of the same kind, beside the original's node.
        if (DAG_is_being_copied(handle->node)) {
            pairCopies(original, handle->kind, DAG_LIGHT, copy);
            continue;
        }
        Dag_node* node =
            DAG_new_light_handle(handle->kind->name, copy, DAG_transform_get(handle->node).translation,
                                 DAG_get_name(handle->node));
        DAG_insert_beside(handle->node, node);
    }
}

namespace {

struct Copy {
    AR_LightInfo* original;
    AR_LightInfo* copy;
};
std::vector<Copy> copies;

bool copyLight(const Dag_node* from, Dag_node* to) {
    AR_LightInfo* original = DAG_get_light(from);
    if (!original) return false;
    auto* copy = qx::newRecord<AR_LightInfo>();
    qx::copyFields(*original, *copy);
    sceneAsks.copyLight(original, copy);
    DAG_swap_contents(to, DAG_LIGHT, copy);
    // The handles have to wait until the copying ends, because their nodes may be copied after
    // this one.
    copies.push_back({original, copy});
    return true;
}

/// Without its light the copy stays an empty node.
bool copyHandle(const Dag_node* from, Dag_node* to) {
    const DAG_Handle* original = DAG_get_handle(from);
    const Dag_node* lightNode = DAG_handle_light_node(from);
    // True stands for handled as well: the new node is meant to stay empty.
    if (!lightNode || !DAG_is_being_copied(lightNode)) return true;

    auto* copy = qx::newRecord<DAG_Handle>();
    qx::copyFields(*original, *copy);
    copy->kind = original->kind;
    DAG_swap_contents(to, DAG_HANDLE, copy);
    // Reads the node that the swap has just given the copy, so it can't come earlier.
    noteMatrix(copy);
    pairCopies(original->light, original->kind, DAG_HANDLE, copy);
    return true;
}

}  // namespace

// Connects nodes of type DAG_LIGHT with the functions above. With constinit the table is ready
// before any dynamic initialization runs.
extern constinit const DAG_Contents DAG_lightContents = {
    .free = [](Dag_node*, void* light) { freeLightRecord(static_cast<AR_LightInfo*>(light)); },
    .belongTo = [](Dag_node* node, void* light) { static_cast<AR_LightInfo*>(light)->node = node; },
    .show = [](Dag_node* node, bool on) { DAG_show_light_in_shader_list(node, on); },
    .remove = removeLight,
    .copy = copyLight,
};
// Has no show function, since a light enters the shader list through its own node. Removal is
// shared with the light, so deleting a handle takes the whole light out.
extern constinit const DAG_Contents DAG_handleContents = {
    .free = [](Dag_node*, void* handle) { freeHandleRecord(static_cast<DAG_Handle*>(handle)); },
    .belongTo = [](Dag_node* node, void* handle) { static_cast<DAG_Handle*>(handle)->node = node; },
    .remove = removeLight,
    .copy = copyHandle,
};

Dag_node* DAG_copy_handle_node(const Dag_node* handleNode) {
    if (!DAG_get_handle(handleNode)) return nullptr;
    Dag_node* node = DAG_new_node(DAG_get_name(handleNode));
    // The new node gets a handle only while the light's node is being copied too, and that handle
    // then waits for its light like any other.
    copyHandle(handleNode, node);
    DAG_copy_transform(handleNode, node);
    return node;
}

void DAG_complete_light_copies() {
    // The list is emptied before the work starts. Light copies are served in the order they were
    // made, which together with findPartner keeps the first handles with the first light.
    for (const auto& [original, copy] : std::exchange(copies, {})) {
        DAG_copy_light_handles(copy, original);
        sceneAsks.showLightInShaderList(copy, true);
    }
    // A handle that was copied more often than its light leaves an empty node.
    for (AR_LightInfo* original : std::exchange(originalsWithPending, {}))
        while (Hanger* hanger = MO_find_hanger(original->hangers, HL_LIGHT_HANDLE, kPendingCopy)) {
            // Owns the note from here on, so it is freed at the end of each round. Removing the
            // hanger is what ends the loop. A light still waiting just loses its note.
            const std::unique_ptr<PendingCopy> pending(static_cast<PendingCopy*>(hanger->data));
            original->hangers = MO_remove_hanger(original->hangers, hanger);
            if (pending->type == DAG_HANDLE)
                DAG_remove_contents(static_cast<DAG_Handle*>(pending->copy)->node);
        }
}
