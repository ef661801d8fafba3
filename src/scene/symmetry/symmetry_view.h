// The scene graph as users see it: the pairs of groups that show mirrored leaves (see symmetry.h) aren't there, and each
// leaf stands where its pair does.
#pragma once
#include "scene/flags.h"
#include "scene/node.h"

/// The group of a pair around the leaf, null for others.
inline Dag_node* MO_symm_wrapper(const Dag_node* node) {
    Dag_node* parent = DAG_get_parent(node);
    return DAG_get_symmetric(parent) ? parent : nullptr;
}

/// Where the node stands among the siblings that users see: a walk along them begins here.
inline Dag_node* MO_symm_place(Dag_node* node) {
    Dag_node* wrapper = MO_symm_wrapper(node);
    return wrapper ? DAG_get_first_instance(wrapper) : node;
}

inline Dag_node* MO_symm_parent(const Dag_node* node) {
    const Dag_node* wrapper = MO_symm_wrapper(node);
    return DAG_get_parent(wrapper ? wrapper : node);
}

/// From a node on: itself, or the leaf it mirrors. Pairs that hold nothing are passed by.
inline Dag_node* MO_symm_seen_from(Dag_node* node, Dag_node* Dag_node::*next) {
    while (DAG_get_symmetric(node)) {
        if (Dag_node* leaf = DAG_get_first_child(node)) return leaf;
        node = node->*next;
    }
    return node;
}

inline Dag_node* MO_symm_first_child(const Dag_node* group) {
    return MO_symm_seen_from(DAG_get_first_child(group), &Dag_node::next);
}
inline Dag_node* MO_symm_next_sibling(const Dag_node* node) {
    Dag_node* wrapper = MO_symm_wrapper(node);
    const Dag_node* last = wrapper ? DAG_get_last_instance(wrapper) : node;
    return MO_symm_seen_from(DAG_get_next(last), &Dag_node::next);
}
inline Dag_node* MO_symm_prev_sibling(const Dag_node* node) {
    Dag_node* wrapper = MO_symm_wrapper(node);
    const Dag_node* first = wrapper ? DAG_get_first_instance(wrapper) : node;
    return MO_symm_seen_from(DAG_get_prev(first), &Dag_node::prev);
}
