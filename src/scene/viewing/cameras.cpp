/*
 * Manages camera records and the three scene nodes that share each of them: making, naming,
 * deleting, replacing and copying. The table DAG_cameraContents ties nodes to records:
 * giveCameraTo files a node in the field that matches its type, and freeCameraOf lets go of it
 * again. Undoable deletion runs through DeleteCameraCommand, which keeps the record alive while
 * the deletion can still be undone, whereas DAG_delete_camera frees it at once. Copied nodes
 * arrive singly and collect in the list copies, which DAG_complete_camera_copies must empty when
 * the copying ends.
 */
#include "scene/viewing/cameras.h"

#include <array>
#include <utility>
#include <vector>

#include "application/value_commands.h"
#include "base/os/memory.h"
#include "events/deletions.h"
#include "events/events.h"
#include "options/global.h"
#include "scene/asks.h"
#include "scene/contents.h"
#include "scene/contents_swap.h"
#include "scene/copies/copies.h"
#include "scene/edits.h"
#include "scene/flags.h"
#include "scene/hanging/hangers.h"
#include "scene/item_kinds.h"
#include "scene/leaf_nodes.h"
#include "scene/undo.h"
#include "universe/names.h"
#include "universe/universe.h"

using qxHearthBase::ModelCommand;
using qxHearthBase::Touched;

namespace {

using NodeField = Dag_node* AR_camera_info::*;

struct Part {
    NodeField field;
    DagType type;
};
// Pairs each field with the node type that belongs in it. Arrays of three nodes elsewhere use the
// same order, so an index there is also an index here.
constexpr Part kParts[] = {{&AR_camera_info::eyeNode, DAG_CAMERA_EYE},
                           {&AR_camera_info::viewNode, DAG_CAMERA_VIEW},
                           {&AR_camera_info::upNode, DAG_CAMERA_UP}};

// The node stays in the scene with its place and children, as an empty group.
void hide(Dag_node* node) {
    if (node) DAG_put_contents(node, DAG_GROUP_EMPTY, nullptr);
}

bool isComplete(const AR_camera_info* camera) {
    return camera && camera->eyeNode && camera->viewNode && camera->upNode;
}

}  // namespace

void announceChange(AR_camera_info* camera) {
    MSG_send_camera_modified(camera);
}

AR_camera_info* DAG_new_camera_record() {
    auto* camera = qx::newRecord<AR_camera_info>();
    tuiGetFloat(nullptr, "mo_persp_gain", &camera->perspectiveGain);
    return camera;
}

// The eye node alone decides. The camera must not be null.
bool CAM_is_in_scene(const AR_camera_info* camera) {
    return camera->eyeNode && !DAG_is_deleted(camera->eyeNode);
}

AR_camera_info* DAG_get_camera(const Dag_node* node) {
    return DAG_type_is_camera(DAG_get_type(node)) ? static_cast<AR_camera_info*>(node->down) : nullptr;
}

Dag_node* DAG_new_camera_eye(AR_camera_info* camera, const char* name) {
    return DAG_new_leaf_node(camera, DAG_CAMERA_EYE, name);
}
Dag_node* DAG_new_camera_view(AR_camera_info* camera, const char* name) {
    return DAG_new_leaf_node(camera, DAG_CAMERA_VIEW, name);
}
Dag_node* DAG_new_camera_up(AR_camera_info* camera, const char* name) {
    return DAG_new_leaf_node(camera, DAG_CAMERA_UP, name);
}

bool DU_branch_has_parallel_camera(const Dag_node* node) {
    bool found = false;
    DAG_for_each_below(const_cast<Dag_node*>(node), [&](const Dag_node* below) {
        const AR_camera_info* camera = DAG_get_camera(below);
        // A camera may be met up to three times, once for each of its nodes, which doesn't alter
        // the answer.
        found |= camera && camera->kind != AR_camera_info::Perspective;
    });
    return found;
}

// Frees at once, without a command, so pointers to the record are invalid afterwards. The notices
// go out first, while the record and its eye node can still be looked up.
void DAG_delete_camera(AR_camera_info* camera) {
    if (!camera) return;
    api_notify_camera_deleted(camera);
    sceneAsks.itemDeleted(ITEM_CAMERA, camera, camera->eyeNode);
    MSG_send_camera_removed_from_dag(camera);
    // Each field is cleared before its node is emptied, so the record no longer points to a node
    // that has let go of it.
    for (const Part& part : kParts) hide(std::exchange(camera->*part.field, nullptr));
    sceneAsks.animationDeleted(ITEM_CAMERA, camera, nullptr);
    sceneAsks.forgetCamera(camera);
    free_hanger_list(camera->hangers);
    if (!camera->name.empty()) VO_removeShaderName(camera->name.c_str());
    qxHearthBase::undoForget(camera);
    qx::freeRecord(camera);
}

namespace {

/// The highest group around the node that holds nothing else.
Dag_node* withGroups(Dag_node* node) {
    // Climbing ends below the world or at the first node with a neighbour. In world > A > B > eye,
    // with nothing else in A and B, the result is A; if A holds something besides B, it is B.
    const auto isAlone = [](const Dag_node* each) { return !each->prev && !each->next; };
    while (node->parent && node->parent != VO_getWorld() && isAlone(node)) node = node->parent;
    return node;
}

}  // namespace

void CAM_delete(AR_camera_info* camera) {
    if (!camera) return;
    const qxHearthBase::RecordsStay stay;
    // The braces copy the three pointers before the first deletion, which clears the camera's
    // fields. When the three nodes share one group, eye and view have neighbours and go singly; up
    // is then alone and takes the group with it.
    for (Dag_node* node : {camera->eyeNode, camera->viewNode, camera->upNode})
        if (node && !DAG_is_deleted(node)) DAG_delete_node(withGroups(node));
}

void DAG_replace_camera(AR_camera_info* old, AR_camera_info* replacement) {
    if (!isComplete(old) || !isComplete(replacement) || old == replacement) return;
    VO_undo_call_unsupported("DAG_replace_camera");
    std::array<Dag_node*, 3> nodes;
    // Noted first, because DAG_delete_camera clears these fields and frees the record.
    for (int i = 0; i < 3; ++i) nodes[i] = old->*kParts[i].field;
    DAG_delete_camera(old);
    for (int i = 0; i < 3; ++i) {
        // The replacement lets go of its own node before it gets the old camera's. The other way
        // round, this line would clear the field just filled.
        hide(std::exchange(replacement->*kParts[i].field, nullptr));
        DAG_put_contents(nodes[i], kParts[i].type, replacement);
    }
}

// ---- Names

namespace {

// Swaps the camera's name with the one kept in the command, so the same function does, undoes and
// redoes. What goes back into `other` is the name that was really in use: if a wish was taken and
// the camera got a variant, redo asks for that variant.
void exchangeName(std::string& other, AR_camera_info* camera) {
    const std::string old = std::exchange(camera->name, {});
    // Released before a free name is sought, or the camera could collide with its own old name.
    if (!old.empty()) VO_removeShaderName(old.c_str());
    if (!other.empty()) VO_makeUniqueShaderName(other.c_str(), &camera->name);
    other = old;
    MSG_send_camera_renamed(old.c_str(), camera);
}
using CameraNameCommand = qxHearthBase::ExchangeCommand<exchangeName>;

}  // namespace

void CAM_set_name(AR_camera_info* camera, const char* name) {
    if (!camera || (name && *name && camera->name == name)) return;
    qxHearthBase::runCommand<CameraNameCommand>(camera, fileSafeName(name && *name ? name : "camera"));
}

// ---- Deletion of a camera's node takes the whole camera out of the scene

namespace {

class DeleteCameraCommand final : public ModelCommand<DeleteCameraCommand> {
 public:
    DeleteCameraCommand(qxUndo::Group* group, AR_camera_info* camera)
        : ModelCommand(group), m_camera(this, camera) {
        for (int i = 0; i < 3; ++i) m_nodes[i] = {this, camera->*kParts[i].field};
    }
    ~DeleteCameraCommand() override {
        // A deletion that still stands when the command goes leaves the record without nodes, so
        // the command frees it. After an undo it belongs to its nodes again.
        if (lastWasDoIt()) DAG_delete_camera(m_camera);
    }
    bool apply() override {
        api_notify_camera_deleted(m_camera);
        // Told before the loop below, which clears eyeNode.
        sceneAsks.itemDeleted(ITEM_CAMERA, m_camera, m_camera->eyeNode);
        sceneAsks.showCamera(m_camera, false);
        for (int i = 0; i < 3; ++i) hide(std::exchange(m_camera->*kParts[i].field, nullptr));
        return true;
    }
    bool undo() override {
        for (int i = 0; i < 3; ++i)
            if (m_nodes[i]) DAG_put_contents(m_nodes[i], kParts[i].type, m_camera);
        sceneAsks.showCamera(m_camera, true);
        return true;
    }

 private:
    Touched<AR_camera_info> m_camera;
    std::array<Touched<Dag_node>, 3> m_nodes;
};

void removeCamera(Dag_node* node) {
    AR_camera_info* camera = DAG_get_camera(node);
    if (!camera) return hide(node);
    qxHearthBase::runCommand<DeleteCameraCommand>(camera);
}

void giveCameraTo(Dag_node* node, void* contents) {
    for (const Part& part : kParts)
        if (part.type == DAG_get_type(node)) static_cast<AR_camera_info*>(contents)->*part.field = node;
}

/// A node whose making stands undone lets go of its camera; the last one takes it along.
void freeCameraOf(Dag_node* node, void* contents) {
    auto* camera = static_cast<AR_camera_info*>(contents);
    bool isShown = false;
    for (const Part& part : kParts) {
        if (camera->*part.field == node) camera->*part.field = nullptr;
        // Looked at after the line above, so the node that is going doesn't count as one that
        // still shows the camera.
        isShown |= camera->*part.field != nullptr;
    }
    if (!isShown) DAG_delete_camera(camera);
}

// ---- Copies. The nodes come one by one, and the copied camera gathers them.

struct Copy {
    AR_camera_info* original;
    AR_camera_info* copy;
};
// Filled while nodes are copied. Entries left over from an earlier copying would attract nodes of
// the next one.
std::vector<Copy> copies;

AR_camera_info* copyRecord(const AR_camera_info* original) {
    auto* copy = qx::newRecord<AR_camera_info>();
    qx::copyFields(*original, *copy);
    // The name is left out by copyFields, since two cameras can't share one.
    if (!original->name.empty()) VO_makeUniqueShaderName(original->name.c_str(), &copy->name);
    return copy;
}

/// The first copy that still lacks the node.
AR_camera_info* copyFor(AR_camera_info* original, NodeField field) {
    for (const Copy& each : copies)
        if (each.original == original && !(each.copy->*field)) return each.copy;
    copies.push_back({original, copyRecord(original)});
    return copies.back().copy;
}

/// Without the eye the copy stays an empty node.
bool copyPart(const Dag_node* from, Dag_node* to) {
    AR_camera_info* original = DAG_get_camera(from);
    if (!original || !original->eyeNode) return true;
    if (original->eyeNode != from && !DAG_is_being_copied(original->eyeNode)) return true;
    for (const Part& part : kParts)
        if (part.type == DAG_get_type(from)) DAG_swap_contents(to, part.type, copyFor(original, part.field));
    return true;
}

void showCameraOf(Dag_node* node, bool on) {
    AR_camera_info* camera = DAG_get_camera(node);
    // Three nodes share the camera, so the eye's node speaks for it and the request goes out once.
    if (camera->eyeNode == node) sceneAsks.showCamera(camera, on);
}

}  // namespace

extern constinit const DAG_Contents DAG_cameraContents = {
    .free = freeCameraOf,
    .belongTo = giveCameraTo,
    .show = showCameraOf,
    .remove = removeCamera,
    .copy = copyPart,
};

void DAG_complete_camera_copies() {
    for (const auto& [original, copy] : std::exchange(copies, {}))
        for (const Part& part : kParts) {
            Dag_node* node = original->*part.field;
            // Skips parts that the original lacks too, and those that were copied along. A camera
            // copied by its eye alone gets a new view and up node here.
            if (!node || copy->*part.field) continue;
            Dag_node* added = DAG_new_leaf_node(copy, part.type, DAG_get_name(node));
            DAG_copy_attributes(node, added);
            DAG_insert_beside(node, added);
        }
}
