// What is picked, told at the nodes and at the parts of what they show: whoever draws asks here, not the pick lists.
//
// After picking or unpicking, whoever did it sends the two notices:
//
//     dag_send_pick_flags_modified();
//     DAG_flush_pick_list_modified();
#pragma once
#include <cstdint>
#include <span>

#include "scene/node.h"

/// Works out all marks anew from the pick lists, and announces the nodes whose marks have changed.
void dag_send_pick_flags_modified();
/// The same, and every node of the scene is announced.
void DAG_refresh_all_pick_flags();
/// Announces changes of the active list, once for all since the last time.
bool DAG_flush_pick_list_modified();

/// False for kinds of things that mark nothing when they are picked.
bool DAG_pick_has_marks(int32_t kind);
/// Marks are out of date: they are worked out with the next notice, at the end of an undo, or before a refresh.
void DAG_pick_flags_pending();
/// The node leaves the scene, and has no marks any more.
void DAG_forget_pick_flags(Dag_node* node);

// ---- Nodes

/// The pick word of a node. The lowest 23 bits count the picked things at and below it, and the picked groups above it.
enum PickBits : uint32_t {
    PICK_COUNT = 0x7FFFFF,
    PICK_RELATED =
        0x800000,  ///< in a branch that follows something picked: a cluster's member, a constraint's or a joint's
    PICK_ABOVE_RELATED = 0x4000000,
    PICK_BELOW_CURRENT = 0x8000000,
    PICK_CURRENT = 0x10000000,
    PICK_BELOW_ACTIVE = 0x20000000,
    PICK_ACTIVE = 0x40000000,
    PICK_INSTANCE = 0x80000000,  ///< an instance on the way to something picked
};

inline bool DAG_test_pick_word(const Dag_node* node, uint32_t mask) {
    return node && (node->pickWord & mask);
}
inline uint32_t DAG_get_pick_index(const Dag_node* node) {
    return node ? node->pickWord & PICK_COUNT : 0;
}
inline bool DAG_is_pick_word_set(const Dag_node* node) {
    return DAG_test_pick_word(node, ~0U);
}
inline bool DAG_is_picked_any(const Dag_node* node) {
    return DAG_test_pick_word(
        node, PICK_COUNT | PICK_RELATED | PICK_ABOVE_RELATED | PICK_BELOW_ACTIVE | PICK_ACTIVE);
}
/// It, or a group above it, is picked in the active list.
inline bool DAG_is_picked_upper(const Dag_node* node) {
    return DAG_test_pick_word(node, PICK_ACTIVE | PICK_BELOW_ACTIVE);
}
inline bool DAG_is_picked_bit30(const Dag_node* node) {
    return DAG_test_pick_word(node, PICK_ACTIVE);
}
inline bool DAG_is_picked_current_or_below(const Dag_node* node) {
    return DAG_test_pick_word(node, PICK_CURRENT | PICK_BELOW_CURRENT);
}
inline bool DAG_is_picked_current(const Dag_node* node) {
    return DAG_test_pick_word(node, PICK_CURRENT);
}
inline bool DAG_is_pick_related(const Dag_node* node) {
    return DAG_test_pick_word(node, PICK_RELATED);
}
inline bool DAG_is_pick_related_or_above(const Dag_node* node) {
    return DAG_test_pick_word(node, PICK_RELATED | PICK_ABOVE_RELATED);
}
inline bool DAG_is_pick_instance_marked(const Dag_node* node) {
    return DAG_test_pick_word(node, PICK_INSTANCE);
}

// ---- Parts of what a node shows: control vertices, edit points, trim edges, key points, curves on surface ...

/// How a control vertex is drawn. Surfaces have marks along u and along v.
enum PickMarks : uint8_t {
    MARK_PATCH = 0x2,       ///< surfaces: the patch that begins here follows a picked vertex
    MARK_PATCH_HULL = 0x4,  ///< and the hull's line from here on
    MARK_HULL = 0x8,        ///< curves: the hull's line from here on does
    MARK_EDIT_POINT = 0x10,
    MARK_MEMBER = 0x20,  ///< of a picked cluster; of a curve also: the span around a picked edit point
    MARK_VERTEX = 0x40,
    MARK_SPAN = 0x80,     ///< curves: the span that begins here
    MARK_ISOPARM = 0x80,  ///< surfaces: isoparametric curves begin here
};
uint8_t DAG_get_pick_marks(const zq_cnode* cv);
struct PickMarksUV {
    uint8_t u = 0, v = 0;
};
PickMarksUV DAG_get_pick_marks(const zq_snode* cv);
/// The numbers of the picked isoparametric curves at a control vertex, ascending.
std::span<const int32_t> DAG_get_highlighted_isoparms(const zq_snode* cv, bool alongV);

// ---- The kinds of things that may be picked

bool DAG_pick_mask_has(uint32_t bits);  ///< all of them
void DAG_pick_mask_add(uint32_t bits);
bool DAG_pick_mask_is_empty();
bool DAG_pick_filter_is(int32_t filter);
bool DAG_pick_mode_is(int32_t mode);
