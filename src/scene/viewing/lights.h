// Lights and their handles: nodes at the points that a light looks at and has above it, which the user drags.
#pragma once
#include "scene/node.h"
#include "scene/viewing/cameras.h"

struct AR_LightLook;

/// What the scene knows of a light.
struct AR_LightInfo {
    Dag_node* node = nullptr;
    Hanger* hangers = nullptr;     ///< its handles among them
    AR_LightLook* look = nullptr;  ///< how it shines: shading/lights.h
};

template <class Io>
void fields(Io& io, AR_LightInfo& light) {
    io("node", light.node, ByHand);
    io("hangers", light.hangers, ByHand);
    io("look", light.look, ByHand);
}
/// Sends "light_modified".
void announceChange(AR_LightInfo* light);

/// What a handle does, by the kind of its light.
struct DAG_HandleKind {
    const char* name;
    uint32_t id;       ///< not unique: volume lights answer to the numbers of area lights
    uint32_t index;    ///< 0 for the point looked at, 1 for the one above
    uint32_t routine;  ///< of the spot light's handles; 0 for none
};
/// Null when there is none. Of several, the first.
const DAG_HandleKind* DAG_find_handle_kind(const char* name);
const DAG_HandleKind* DAG_find_handle_kind(uint32_t id);

struct DAG_Handle {
    Dag_node* node = nullptr;
    uint32_t words[3] = {};   ///< copied with the handle
    float matrix[4][3] = {};  ///< to the scene's space, as it was when the node got the handle
    AR_LightInfo* light = nullptr;
    const DAG_HandleKind* kind = nullptr;
};

template <class Io>
void fields(Io& io, DAG_Handle& handle) {
    io("words", handle.words);
    io("node", handle.node, ByHand);
    io("matrix", handle.matrix, ByHand);
    io("light", handle.light, ByHand);
    io("kind", handle.kind, ByHand);
}

/// The light of a light node, or of a handle's.
AR_LightInfo* DAG_get_light(const Dag_node* node);
DAG_Handle* DAG_get_handle(const Dag_node* node);
Dag_node* DAG_handle_node(const DAG_Handle* handle);
Dag_node* DAG_handle_light_node(const Dag_node* handleNode);

struct DAG_LightNodes {
    Dag_node* light = nullptr;
    Dag_node* view = nullptr;
    Dag_node* up = nullptr;
    explicit operator bool() const { return light; }
};
/// The nodes of a complete light, seen from any of them; all null for another one.
DAG_LightNodes DAG_get_light_handles(const Dag_node* node);
inline bool DAG_light_has_handles(const Dag_node* node) {
    return bool(DAG_get_light_handles(node));
}

/// New lights stand in a group of this name, which is of no use without them.
inline constexpr const char* DAG_lightGroupName = "Lightgroup";
inline bool DAG_is_light_group(const Dag_node* node) {
    return node && node->name.starts_with(DAG_lightGroupName);
}
Dag_node* DAG_new_light_node(AR_LightInfo* light, const char* name = nullptr);
Dag_node* DAG_new_handle_node(DAG_Handle* handle, const char* name = nullptr);
/// A handle of the named kind at a point.
Dag_node* DAG_new_light_handle(const char* kind, AR_LightInfo* light, const double point[3],
                               const char* name = nullptr);
/// The same for readers, who have the node already. Null for a kind that there isn't.
DAG_Handle* DAG_new_handle_record(const char* kind, AR_LightInfo* light);
/// The handle stays filed with its light as it was. An unknown name changes nothing.
void DAG_set_handle_kind(DAG_Handle* handle, const char* kind);

void DAG_show_light_in_shader_list(const Dag_node* node, bool show);

// Without undo. The nodes stay, as empty groups; `deleteNode` takes those of handles along.
void DAG_delete_light(Dag_node* node);
/// A handle of a light that has its node deletes the whole light.
void DAG_delete_handle(Dag_node* node);
void DAG_free_handle(DAG_Handle* handle, bool deleteNode);
void DAG_free_light_handles(AR_LightInfo* light, bool deleteNodes);

// Copies of a light and of its handles' nodes are made one by one, in any order; they find each other.

/// Gives a copied light handles of its own. Those whose nodes are being copied as well come to it by themselves.
void DAG_copy_light_handles(AR_LightInfo* copy, AR_LightInfo* original);
/// An empty node when the handle's light isn't being copied.
Dag_node* DAG_copy_handle_node(const Dag_node* handleNode);
/// Ends the copying of nodes: copied lights get their handles and show up among the shaders.
void DAG_complete_light_copies();
