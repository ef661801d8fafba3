#include "scene/layers/assignment.h"

#include <algorithm>
#include <iterator>
#include <unordered_set>
#include <utility>

#include "events/events.h"
#include "scene/contents.h"
#include "scene/edits.h"
#include "scene/flags.h"
#include "scene/layers/layers.h"
#include "scene/symmetry/symmetry_upkeep.h"
#include "scene/undo.h"
#include "scene/walks/node_index.h"
#include "scene/walks/walkers.h"
#include "system/nesting.h"
#include "universe/universe.h"

namespace {

constinit bool reparenting = false;

/// Stops when `visit` answers true, and answers that.
template <class Visit>
bool visitScene(Visit visit) {
    for (DagEachNodeOnceWalker walk(VO_getWorld(), true); walk.notAtEnd(); walk.nextSkipInstances())
        if (visit(walk.current())) return true;
    return false;
}

int layerOf(const Dag_node* node) {
    return node->layer;
}
using NodesByLayer = NodeIndex<layerOf>;

}  // namespace

// ---- Assigning

void DAG_set_layer_id(Dag_node* node, int number) {
    if (node && (number == 0 || layer_table_valid_number(number))) dagUndoSetLayer(node, number);
}

bool layer_assign_node(Dag_node* node, int number) {
    const MO_Layer* layer = LY_get_layer(number);
    if (!node || !layer) return false;
    if (layer->has(LY_FOLDER)) number = 0;

    // A group's layer holds for all that lies in it, so the nearest group with one has to give it up. The part of that
    // group that the node belongs to comes along.
    Dag_node* part = node;
    Dag_node* group = node->parent;
    while (group && group->layer == 0) part = std::exchange(group, group->parent);
    if (group && group->layer == number) {
        layer_assign_instances(node, number);
        return true;
    }
    layer_assign_branch(group ? part : node, number);
    for (; group; group = group->parent) layer_assign_instances(group, 0);
    return true;
}

void layer_assign_instances(Dag_node* node, int number) {
    const nesting::Postponed messages;
    for (Dag_node* instance = DAG_get_first_instance(node); instance; instance = instance->nextInstance)
        if (instance->layer != number) DAG_set_layer_id(instance, number);
}

void layer_assign_branch(Dag_node* top, int number) {
    const nesting::Postponed messages;
    std::unordered_set<const Dag_node*>
        done;  // a group can hold all instances of a node: one of them does for all
    DAG_for_each_below(top, [&](Dag_node* node) {
        if (DAG_is_instanced(node)) {
            if (done.contains(node)) return;
            for (Dag_node* instance = DAG_get_first_instance(node); instance;
                 instance = instance->nextInstance)
                done.insert(instance);
        }
        layer_assign_instances(node, number);
    });
}

void layer_assign_new_node(Dag_node* node) {
    const qxHearthBase::Unrecorded unrecorded;
    if (const int number = LY_current_layer_number()) DAG_set_layer_id(node, number);
}

void LY_listen() {
    DAG_signal_new_node().connect(layer_assign_new_node);
    NodesByLayer::listen();
    MSG_connect_layer_assign_dag(
        [](int, Dag_node* node, auto...) { NodesByLayer::instance().noteChange(node); });
}

void layer_assign_creation_layer_from(Dag_node* node) {
    const int number = LY_current_layer_number();
    for (; node; node = node->next) layer_assign_node(node, number);
}

void layer_group_from_children(Dag_node* group) {
    const Dag_node* first = DAG_get_first_child(group);
    const int shared = DAG_get_layer_id(first);
    bool allOnIt = shared != 0;
    for (const Dag_node* child = first; child && allOnIt; child = child->next)
        allOnIt = child->layer == shared;
    if (allOnIt)
        layer_assign_node(group, shared);
    else
        layer_assign_instances(group, 0);
}

std::vector<Dag_node*> layer_nodes_on(int number) {
    std::vector<Dag_node*> nodes;
    std::ranges::copy_if(
        NodesByLayer::instance().with(number), std::back_inserter(nodes),
        [=](const Dag_node* node) { return node->layer == number && !DAG_is_deleted(node); });
    return nodes;
}

void layer_move_nodes_to_default(std::span<const int> layers) {
    const LayerTable* table = VO_getLayerData();
    const bool quiet = table && table->loading;
    if (quiet) NodesByLayer::instance().clear();  // nothing is heard of nodes while a file is read
    const nesting::Postponed messages;
    std::vector<Dag_node*> reflected;
    for (const int layer : layers)
        for (Dag_node* node : layer_nodes_on(layer)) {
            if (quiet)
                DAG_set_layer_raw(node, 0);
            else
                DAG_set_layer_id(node, 0);
            if (!quiet && MO_symm_state(node) != SymmetryState::None) reflected.push_back(node);
        }
    std::ranges::for_each(reflected, MO_symm_assign_layer);
}

bool layer_assign_all_to_default() {
    visitScene([](Dag_node* node) { return layer_assign_instances(node, 0), false; });
    return VO_getWorld() != nullptr;
}

bool layer_clear_subtree(Dag_node* node) {
    DAG_for_each_below(node, [](Dag_node* below) { DAG_set_layer_id(below, 0); });
    return node != nullptr;
}

void layer_remap_nodes_after(Dag_node* node, const LayerRemapping& remapping) {
    const auto in = [](const auto& table, int number, auto otherwise) {
        return static_cast<size_t>(number) < table.size() ? table[number] : otherwise;
    };
    for (DagWalker walk(DAG_get_next(node), true); walk.notAtEnd(); walk.next()) {
        Dag_node* pasted = walk.current();
        const int from = LY_node_layer_number(pasted);
        const int to = in(remapping.to, from, LY_NONE);
        if (to == LY_NONE && DAG_is_group_type(pasted)) continue;

        if (in(remapping.marked, from, false)) DAG_set_xflag_4000(pasted, true);
        if (pasted->prevInstance) {
            walk.prune();
            continue;
        }
        if (to == from) continue;
        const bool moves = to != 0 && layer_assign_node(pasted, to);
        if (moves)
            walk.prune();
        else
            layer_assign_node(pasted, 0);
    }
}

void layer_renumber_nodes(const std::map<int, int>& numbers) {
    // Found first and assigned afterwards: a node that has moved to a layer that is renumbered too moves once.
    std::vector<std::pair<Dag_node*, int>> moves;
    for (DagWalker walk(DAG_get_next(VO_getWorld()), true); walk.notAtEnd(); walk.next()) {
        const auto renumbered = numbers.find(LY_node_layer_number(walk.current()));
        if (renumbered == numbers.end() || renumbered->first == 0) continue;
        moves.emplace_back(walk.current(), renumbered->second);
        walk.prune();
    }
    for (const auto& [node, number] : moves) layer_assign_node(node, number);
}

void layer_delete_nodes_on_layers(std::span<const int> layers) {
    std::vector<Dag_node*> doomed;
    for (DagWalker walk(DAG_get_next(VO_getWorld()), true); walk.skipNonFirstInstances(); walk.next()) {
        Dag_node* node = walk.current();
        const int number = LY_node_layer_number(node);
        const bool onLayer = std::ranges::find(layers, number) != layers.end();
        if (onLayer && !DAG_is_instanced(node)) doomed.push_back(node);
        if (onLayer ? !DAG_is_instanced(node) : number != 0) walk.prune();
    }
    for (Dag_node* node : doomed) {
        DAG_allow_symmetry_node(node, false);  // its reflection goes with it
        DAG_delete_node(node);
    }
}

// ---- Asking

bool layer_node_in_layer(const Dag_node* node, const MO_Layer* layer) {
    const MO_Layer* own = node ? LY_get_layer(LY_node_layer_number(node)) : nullptr;
    return own && layer && (own == layer || layer_is_below(own, layer));
}

bool layer_is_unused(int number) {
    return number != 0 &&
           !visitScene([number](Dag_node* node) { return LY_node_layer_number(node) == number; });
}

bool DAG_get_xflag_1000(const Dag_node* node) {
    for (DagEachNodeOnceWalker walk(const_cast<Dag_node*>(node)); walk.notAtEnd(); walk.nextSkipInstances())
        if (!LY_node_layer_unpickable(walk.current())) return true;
    return false;
}

// ---- Marks of pasted nodes

void layer_mark_nodes_after(Dag_node* node) {
    for (DagWalker walk(DAG_get_next(node), true); walk.notAtEnd(); walk.next())
        DAG_set_xflag_8000(walk.current(), true);
}

void layer_clear_marks() {
    visitScene([](Dag_node* node) {
        if (!DAG_get_xflag_8000(node)) return false;
        DAG_set_xflag_8000(node, false);
        DAG_set_xflag_4000(node, false);
        return false;
    });
}

void layer_set_reparenting(bool on) {
    reparenting = on;
}
bool layer_reparenting() {
    return reparenting;
}
