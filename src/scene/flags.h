// The flags of nodes. Getters answer false for null, setters ignore it and do nothing when the value is there
// already. Which flag is which, and which setters can be undone, is told by flags.def.
#pragma once
#include "scene/node.h"

#define DISPLAY(getter, setter, mask)                 \
    inline bool getter(const Dag_node* node) {        \
        return node && (node->displayFlags & (mask)); \
    }                                                 \
    void setter(Dag_node* node, bool value);
#define EXTRA(getter, setter, mask)                 \
    inline bool getter(const Dag_node* node) {      \
        return node && (node->extraFlags & (mask)); \
    }                                               \
    void setter(Dag_node* node, bool value);
#define STATE(getter, setter, mask)            \
    inline bool getter(const Dag_node* node) { \
        return node && (node->state & (mask)); \
    }                                          \
    void setter(Dag_node* node, bool value);
#define DRAWN_UNDOABLE(getter, setter, mask) \
    bool getter(const Dag_node* node);       \
    void setter(Dag_node* node, bool value);
#include "scene/flags.def"

// Bits of the state word that the room sets itself.
inline constexpr uint32_t DAG_STATE_DOOMED = 0x20;   ///< a deletion under way will come to the node
inline constexpr uint32_t DAG_STATE_DELETED = 0x40;  ///< out of the scene, kept for undo
inline constexpr uint32_t DAG_STATE_PICK_CHANGED = 0x80;

inline bool DAG_is_deleted(const Dag_node* node) {
    return node && (node->state & DAG_STATE_DELETED);
}

// True when any bit of the mask is set.
inline bool DAG_test_disp_flags(const Dag_node* node, uint32_t mask) {
    return node && (node->displayFlags & mask);
}
inline bool DAG_test_xflags(const Dag_node* node, uint32_t mask) {
    return node && (node->extraFlags & mask);
}
inline bool DAG_test_state(const Dag_node* node, uint32_t mask) {
    return node && (node->state & mask);
}
bool DAG_test_draw_flags(const Dag_node* node, uint32_t mask);
bool DAG_test_draw_or_mesh_flags(const Dag_node* node, uint32_t mask);

/// A joint's bones are drawn. Only joints with joint data take it.
bool DAG_get_disp_skeleton(const Dag_node* node);
void DAG_set_disp_skeleton(Dag_node* node, bool value);
/// The curve came out of a scan. Only curves take it.
bool DAG_get_scan_data(const Dag_node* node);
void DAG_set_scan_data(Dag_node* node, bool value);

// More of the first geometry record
bool DAG_get_disp_draw_model(const Dag_node* node);  ///< of a mesh as well
void DAG_set_disp_draw_model(Dag_node* node, bool value);
bool DAG_get_disp_draw_cvs_and_hull(const Dag_node* node);
bool DAG_get_disp_toggle_shaded(const Dag_node* node);
void DAG_set_disp_toggle_shaded(Dag_node* node, bool value);
bool DAG_get_draw_flag_1000(const Dag_node* node);  ///< of a mesh as well
void DAG_set_draw_flag_1000(Dag_node* node, bool value);
bool DAG_get_draw_flag_4000(const Dag_node* node);
bool DAG_get_tangent_locked(const Dag_node* node);
void DAG_set_tangent_locked(Dag_node* node, bool value);

/// Dashes or undashes the curves and surfaces at and below a node; templates stay as they are. At the first node that has
/// no lines it ends with false, and the user is told.
bool MO_set_dashed(Dag_node* node, bool dashed);

/// The node is the target of a constraint: hanger 140 hangs on it.
bool DAG_has_hanger_140(const Dag_node* node);

/// Makes a node look like another: what is drawn of it, its layer, template and visibility.
void DAG_copy_display(const Dag_node* from, Dag_node* to);

/// Frees what the renderer knows of the first geometry record, at once and for good.
void DAG_delete_render_info(Dag_node* node);
