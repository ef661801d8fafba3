#include "scene/walks/named_nodes.h"

#include <span>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

#include "events/events.h"
#include "render/expressions/sdl_writer.h"
#include "scene/flags.h"
#include "scene/node.h"
#include "universe/universe.h"

namespace {

class NodeNames {
 public:
    /// All that are spelt so, deleted ones among them.
    std::span<Dag_node* const> spelt(const std::string& name) {
        if (m_scene != VO_getUniverse()) {
            clear();
            m_scene = VO_getUniverse();
            addBelow(VO_getWorld());
            DAG_for_each_behind(VO_getWorld(), [this](Dag_node* node) { add(node); });
        }
        for (Dag_node* node : std::exchange(m_changed, {})) addBelow(node);

        const auto found = m_nodes.find(name);
        if (found == m_nodes.end()) return {};
        return found->second;
    }

    void noteChange(Dag_node* node) {
        if (m_scene && m_scene == VO_getUniverse()) m_changed.insert(node);
    }
    void forget(Dag_node* node) {
        m_changed.erase(node);
        remove(node);
    }
    void clear() {
        m_scene = nullptr;
        m_nodes.clear();
        m_names.clear();
        m_changed.clear();
    }

 private:
    void addBelow(Dag_node* top) {
        DAG_for_each_below(top, [this](Dag_node* node) { add(node); });
    }
    void add(Dag_node* node) {
        std::string name = Ir_sdl_clean_name(node->name);
        const auto known = m_names.find(node);
        if (known != m_names.end() && known->second == name) return;
        remove(node);
        if (name.empty()) return;
        m_nodes[name].push_back(node);
        m_names.emplace(node, std::move(name));
    }
    void remove(Dag_node* node) {
        const auto known = m_names.find(node);
        if (known == m_names.end()) return;
        const auto entry = m_nodes.find(known->second);
        std::erase(entry->second, node);
        if (entry->second.empty()) m_nodes.erase(entry);
        m_names.erase(known);
    }

    const VO_Universe* m_scene = nullptr;
    std::unordered_map<std::string, std::vector<Dag_node*>> m_nodes;  ///< by their names as texts spell them
    std::unordered_map<const Dag_node*, std::string> m_names;         ///< under which they stand there
    std::unordered_set<Dag_node*> m_changed;                          ///< with what lies below them
};

NodeNames& names() {
    static NodeNames& instance =
        *new NodeNames;  // until the process ends: scenes may go after static objects
    return instance;
}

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
    for (Dag_node* node : names().spelt(Ir_sdl_clean_name(name)))
        if (node->name == name && !DAG_get_state_0040(node) && isMetFrom(first, node)) return node;
    return nullptr;
}

Dag_node* DAG_find_spelt(const std::string& name) {
    if (!VO_getWorld()) return nullptr;
    Dag_node* spelt = nullptr;
    for (Dag_node* node : names().spelt(name)) {
        if (DAG_get_state_0040(node)) continue;
        if (node->name == name) return node;
        if (!spelt) spelt = node;
    }
    return spelt;
}

void DAG_listen_for_names() {
    const auto change = [](int, Dag_node* node, auto...) { names().noteChange(node); };
    MSG_connect_dag_inserted(change);
    MSG_connect_dag_undeleted(change);
    MSG_connect_dag_name_modified(change);
    MSG_connect_dag_destroyed([](int, Dag_node* node) { names().forget(node); });
    const auto clear = [](int, VO_Universe*, auto...) { names().clear(); };
    MSG_connect_universe_merged(clear);
    MSG_connect_universe_deleted(clear);
}
