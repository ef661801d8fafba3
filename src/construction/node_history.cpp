/*
 * Asks for and ends a node's history by passing each request on to both the commands and the blend
 * curves.
 */
#include "construction/node_history.h"

#include <vector>

#include "commands/history.h"
#include "construction/blends/blend_curves.h"
#include "scene/node.h"

namespace {

// The list is complete before callers touch any node, so what they end or delete can't disturb the
// walk.
std::vector<Dag_node*> allBelow(Dag_node* top) {
    std::vector<Dag_node*> all;
    DAG_for_each_below(top, [&](Dag_node* node) { all.push_back(node); });
    return all;
}

}  // namespace

bool mo_history_exists(const Dag_node* node) {
    return MO_cmd_node_has_history(node) || MO_blend_curve_of_node(node);
}

void mo_history_delete(Dag_node* node) {
    if (!node) return;
    MO_cmd_delete_history_of(node, true);
    for (Dag_node* each : allBelow(node)) MO_blend_curve_release(MO_blend_curve_of_node(each));
}

void mo_history_on_node_deleted(Dag_node* node) {
    if (!node) return;
    MO_cmd_delete_history_of(node, true);
    for (Dag_node* each : allBelow(node)) {
        MO_cmd_delete_users(each, NodeUse::Read);
        MO_blend_delete_history(each);
    }
}
