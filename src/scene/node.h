// Reading nodes: links, types, names, and the geometry record below a node. Every function takes null for "no
// node" and then answers null, 0 or false, and 0xFFFFFFFF for codes and positions.
//
// The setters here write one field: no undo, no event, no look at the old value. What users do goes through
// edits.h, flags.h and transform.h.
#pragma once
#include <cstdint>

#include "scene/records.h"

struct MO_Mesh;
struct PS_Polyset;

/// What hangs below a polyset or mesh node: one of the two.
struct MeshPair {
    MO_Mesh* mesh = nullptr;
    PS_Polyset* polyset = nullptr;
};

inline constexpr uint32_t DAG_NOWHERE = 0xFFFFFFFF;
inline constexpr uint32_t DAG_TEMPLATE_BIT = 0x40000000;  ///< of the type word

// ---- Types

inline DagType DAG_get_type(const Dag_node* node) {
    return node ? static_cast<DagType>(node->typeWord & ~DAG_TEMPLATE_BIT) : DAG_NO_TYPE;
}
inline bool DAG_is_group_type(const Dag_node* node) {
    return DAG_get_type(node) <= DAG_GROUP;
}
/// Everything but a group with children, an empty group included.
inline bool DAG_is_not_group(const Dag_node* node) {
    return DAG_get_type(node) != DAG_GROUP;
}
/// The types whose contents are Spline_surface records.
constexpr bool DAG_type_has_splines(uint32_t type) {
    return (type >= DAG_CURVE && type <= DAG_FACE) || type == DAG_SURFACE_WITH_CURVES ||
           type == DAG_SURFACE_TRIMMED || type == DAG_CURVE_2 || type == DAG_SHELL;
}
constexpr bool DAG_type_is_camera(uint32_t type) {
    return type >= DAG_CAMERA_EYE && type <= DAG_CAMERA_UP;
}
/// The types that stand for a thing there is once: it can't be in two places.
constexpr bool DAG_type_is_single(uint32_t type) {
    return type == DAG_LIGHT || DAG_type_is_camera(type) || type == DAG_CLUSTER || type == DAG_TEXTURE ||
           type == DAG_HANDLE || type == DAG_IK_HANDLE;
}

// ---- Links

inline Dag_node* DAG_get_next(const Dag_node* node) {
    return node ? node->next : nullptr;
}
inline Dag_node* DAG_get_prev(const Dag_node* node) {
    return node ? node->prev : nullptr;
}
inline Dag_node* DAG_get_parent(const Dag_node* node) {
    return node ? node->parent : nullptr;
}
inline void* DAG_get_down(const Dag_node* node) {
    return node ? node->down : nullptr;
}
inline Dag_node* DAG_get_first_child(const Dag_node* node) {
    return DAG_get_type(node) == DAG_GROUP ? static_cast<Dag_node*>(node->down) : nullptr;
}
Dag_node* DAG_get_last_child(const Dag_node* node);

inline Dag_node* DAG_get_next_instance(const Dag_node* node) {
    return node ? node->nextInstance : nullptr;
}
inline Dag_node* DAG_get_prev_instance(const Dag_node* node) {
    return node ? node->prevInstance : nullptr;
}
inline bool DAG_is_instanced(const Dag_node* node) {
    return node && (node->nextInstance || node->prevInstance);
}
inline bool DAG_is_instance_head(const Dag_node* node) {
    return node && node->nextInstance && !node->prevInstance;
}

// The node itself where nothing lies further on.
Dag_node* DAG_get_first_instance(Dag_node* node);
Dag_node* DAG_get_last_instance(Dag_node* node);
Dag_node* DAG_get_first_sibling(Dag_node* node);
Dag_node* DAG_get_last_sibling(Dag_node* node);
Dag_node* DAG_get_root(Dag_node* node);

/// The next sibling that is no further instance of one before it.
Dag_node* DAG_get_next_skip_instances(const Dag_node* node);
/// How many siblings stand before the node.
uint32_t DAG_get_sibling_index(const Dag_node* node);
/// How many groups the node lies in.
uint32_t DAG_get_depth(const Dag_node* node);
uint32_t DAG_count_children(const Dag_node* group);

/// The node is invisible, or lies in an invisible group none of whose later instances can be seen.
bool DAG_is_hidden_by_ancestor(const Dag_node* node);

/// Calls `visit(node)` for a node and everything below it, parents first, however deep that is. What
/// instances share comes once. `visit` may change anything but the links of the branch.
template <class Visit>
void DAG_for_each_below(Dag_node* top, Visit visit) {
    for (Dag_node* node = top; node;) {
        visit(node);
        Dag_node* child = node == top || !node->prevInstance ? DAG_get_first_child(node) : nullptr;
        if (child) {
            node = child;
            continue;
        }
        // Upwards to the next sibling. Children name the first instance of their group, top may be a later
        // one.
        while (node != top && !node->next) node = node->parent->down == top->down ? top : node->parent;
        node = node == top ? nullptr : node->next;
    }
}

/// The same for all siblings behind a node and what is below them: behind the world node that is the whole scene.
template <class Visit>
void DAG_for_each_behind(const Dag_node* node, Visit visit) {
    for (Dag_node* top = DAG_get_next(node); top; top = top->next) {
        if (top->prevInstance)
            visit(top);
        else
            DAG_for_each_below(top, visit);
    }
}

// ---- Name, layer, identifier, version

/// Null for a node without a name.
inline const char* DAG_get_name(const Dag_node* node) {
    return node && !node->name.empty() ? node->name.c_str() : nullptr;
}
inline int32_t DAG_get_layer_id(const Dag_node* node) {
    return node ? node->layer : 0;
}
inline const qxOS::Uuid* DAG_get_uuid(const Dag_node* node) {
    return node ? &node->uuid : nullptr;
}
/// The current scene's node with that identifier. Null when it isn't there, or not any more.
Dag_node* DAG_find_node(const qxOS::Uuid& uuid);
inline uint32_t DAG_get_version(const Dag_node* node) {
    return node ? node->version : 0;
}
inline bool DAG_get_modified(const Dag_node* node) {
    return node && node->modified;
}

// ---- What hangs below a leaf

inline MO_Mesh* DAG_get_mesh(const Dag_node* node) {
    return DAG_get_type(node) == DAG_POLYSET && node->down ? static_cast<MeshPair*>(node->down)->mesh
                                                           : nullptr;
}
inline PS_Polyset* DAG_get_polyset(const Dag_node* node) {
    return DAG_get_type(node) == DAG_POLYSET && node->down ? static_cast<MeshPair*>(node->down)->polyset
                                                           : nullptr;
}
/// The first geometry record of a curve, surface, face or shell.
inline Spline_surface* DAG_get_spline_surface(const Dag_node* node) {
    return DAG_type_has_splines(DAG_get_type(node)) ? static_cast<Spline_surface*>(node->down) : nullptr;
}

inline Spline_surface* DAG_ss_get_next(const Spline_surface* ss) {
    return ss ? ss->next : nullptr;
}
inline Spline_surface* DAG_ss_get_prev(const Spline_surface* ss) {
    return ss ? ss->prev : nullptr;
}
inline Dag_node* DAG_ss_get_dag_node(const Spline_surface* ss) {
    return ss ? ss->node : nullptr;
}
inline zq_spline* DAG_ss_get_zq_spline(const Spline_surface* ss) {
    return ss ? reinterpret_cast<zq_spline*>(ss->geometry) : nullptr;
}
inline zq_surface* DAG_ss_get_zq_surface(const Spline_surface* ss) {
    return ss ? reinterpret_cast<zq_surface*>(ss->geometry) : nullptr;
}
inline zq_shell* DAG_ss_get_zq_shell(const Spline_surface* ss) {
    return ss ? reinterpret_cast<zq_shell*>(ss->geometry) : nullptr;
}
inline AR_ObjectInfo* DAG_ss_get_render_info(const Spline_surface* ss) {
    return ss ? ss->renderInfo : nullptr;
}
inline Trim_info* DAG_ss_get_zq_face(const Spline_surface* ss) {
    return ss ? ss->trimInfo.get() : nullptr;
}
inline zq_face* DAG_ss_get_first_trim_region(const Spline_surface* ss) {
    return ss && ss->trimInfo ? ss->trimInfo->face : nullptr;
}
/// A record of no node yet, freed with DAG_free_spline_surface.
Spline_surface* DAG_new_spline_surface();
/// Makes every geometry record below the node name it as its owner.
void DAG_relink_spline_surfaces(Dag_node* node);

// ---- Raw making and writing

/// A node that is linked nowhere, has no name and is an empty group. DAG_new_node makes one for the scene.
Dag_node* DAG_alloc();
/// Frees the record alone: neither links nor contents nor hangers.
void DAG_free(Dag_node* node);
/// How many nodes have been freed so far. Whoever notes it with a node knows later whether the pointer is still good.
uint64_t DAG_get_freed_count();

void DAG_free_name(Dag_node* node);
/// Null takes the name away. The name space isn't told: DAG_set_name renames.
void DAG_set_name_copy(Dag_node* node, const char* name);
void DAG_set_uuid(Dag_node* node, const qxOS::Uuid& uuid);
/// Ends the recorded history where something is put in place of something else.
void DAG_set_down(Dag_node* node, void* contents);

void DAG_mark_modified(Dag_node* node);
/// A modified node gets the next version number and counts as unmodified again.
void DAG_set_version(Dag_node* node);
/// From then on the events about changed geometry mark their nodes as modified. Done when the library is initialized.
void DAG_version_install_handlers();

// These need a node.
void DAG_set_next(Dag_node* node, Dag_node* sibling);
void DAG_set_prev(Dag_node* node, Dag_node* sibling);
void DAG_set_parent(Dag_node* node, Dag_node* parent);
void DAG_set_down_raw(Dag_node* node, void* contents);
inline void* DAG_get_down_raw(const Dag_node* node) {
    return node->down;
}
inline void DAG_set_type_word(Dag_node* node, uint32_t word) {
    node->typeWord = word;
}
inline void DAG_set_layer_raw(Dag_node* node, int32_t layer) {
    node->layer = layer;
}
inline zq_ob* DAG_ss_get_geometry_raw(const Spline_surface* ss) {
    return ss->geometry;
}
inline void DAG_ss_set_geometry_raw(Spline_surface* ss, zq_ob* geometry) {
    ss->geometry = geometry;
}
inline void DAG_ss_set_dag_node_raw(Spline_surface* ss, Dag_node* node) {
    ss->node = node;
}

/// For callback slots.
inline bool DAG_always_false(const Dag_node*) {
    return false;
}
inline bool DAG_always_true(const Dag_node*) {
    return true;
}
