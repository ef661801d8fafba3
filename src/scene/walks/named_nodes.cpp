#include "scene/walks/named_nodes.h"

#include "events/events.h"
#include "render/expressions/sdl_writer.h"
#include "scene/flags.h"
#include "scene/node.h"
#include "scene/walks/node_index.h"
#include "universe/universe.h"

namespace {

/// As texts spell it.
std::string nameOf(const Dag_node* node) {
    return Ir_sdl_clean_name(node->name);
}
using NodesByName = NodeIndex<nameOf>;

/// Of two in one row. It looks both ways at once: searches mostly begin near an end.
bool isBehind(const Dag_node* node, const Dag_node* first) {
    const Dag_node *after = first, *before = first;
    while (after && before) {
        after = after->next;
        before = before->prev;
        if (after == node) return true;
        if (before == node) return false;
    }
    return !before;
}

/// Upwards from the node, which takes the way through first instances, as the walk does but for its start.
bool isMetFrom(const Dag_node* first, const Dag_node* node) {
    for (const Dag_node* at = node; at; at = at->parent) {
        const bool isInstanceOfFirst = at != node && at->down == first->down;
        if (at == first || isInstanceOfFirst) return true;
        if (at->parent == first->parent && isBehind(at, first)) return true;
    }
    return false;
}

}  // namespace

Dag_node* DAG_find_named(Dag_node* first, const std::string& name) {
    if (!first || !VO_getWorld()) return nullptr;
    for (Dag_node* node : NodesByName::instance().with(Ir_sdl_clean_name(name)))
        if (node->name == name && !DAG_is_deleted(node) && isMetFrom(first, node)) return node;
    return nullptr;
}

Dag_node* DAG_find_spelt(const std::string& name) {
    if (!VO_getWorld()) return nullptr;
    Dag_node* spelt = nullptr;
    for (Dag_node* node : NodesByName::instance().with(name)) {
        if (DAG_is_deleted(node)) continue;
        if (node->name == name) return node;
        if (!spelt) spelt = node;
    }
    return spelt;
}

void DAG_listen_for_names() {
    NodesByName::listen();
    MSG_connect_dag_name_modified(
        [](int, Dag_node* node, auto...) { NodesByName::instance().noteChange(node); });
}
