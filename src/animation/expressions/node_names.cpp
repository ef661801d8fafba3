/*
 * Finds nodes by the names that expressions can spell, from an index that is filled at the first
 * question of a scene. Events only note which nodes changed, and the next question reads their
 * names again before it looks anything up. Destroyed nodes leave the index at once, and a merged
 * or deleted scene empties it.
 */
#include "animation/expressions/node_names.h"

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

// Two maps mirror each other: each node listed under a name in `m_nodes` has that same name in
// `m_names`. Nodes whose cleaned name is empty are in neither.
class NodeNames {
 public:
    Dag_node* find(const std::string& name) {
        // Another scene than the indexed one, or none after clear(), means reading everything
        // anew.
        if (m_scene != VO_getUniverse()) {
            clear();
            m_scene = VO_getUniverse();
            addBelow(VO_getWorld());
            DAG_for_each_behind(VO_getWorld(), [this](Dag_node* node) { add(node); });
        }
        for (Dag_node* node : std::exchange(m_changed, {})) addBelow(node);

        const auto found = m_nodes.find(name);
        if (found == m_nodes.end()) return nullptr;
        Dag_node* spelt = nullptr;
        // Several names can clean to the same text. A node whose real name is the text wins;
        // otherwise it is the first in the list that isn't skipped.
        for (Dag_node* node : found->second) {
            if (DAG_get_state_0040(node)) continue;
            if (node->name == name) return node;
            if (!spelt) spelt = node;
        }
        return spelt;
    }

    void noteChange(Dag_node* node) {
        // Before the scene is indexed there is nothing to note, since the first question reads
        // every name anyway.
        if (m_scene && m_scene == VO_getUniverse()) m_changed.insert(node);
    }
    void forget(Dag_node* node) {
        // Both places hold bare pointers, so a destroyed node has to leave the pending changes as
        // well as the maps.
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
        // Takes the node from its old name first, or it would be found under both.
        remove(node);
        if (name.empty()) return;
        m_nodes[name].push_back(node);
        m_names.emplace(node, std::move(name));
    }
    void remove(Dag_node* node) {
        const auto known = m_names.find(node);
        if (known == m_names.end()) return;
        // The old name comes from `m_names`, because the node itself may already bear the new one.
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

}  // namespace

Dag_node* AN_find_node(const std::string& name) {
    return VO_getWorld() ? names().find(name) : nullptr;
}

void AN_listen_for_names() {
    const auto change = [](int, Dag_node* node, auto...) { names().noteChange(node); };
    MSG_connect_dag_inserted(change);
    MSG_connect_dag_undeleted(change);
    MSG_connect_dag_name_modified(change);
    MSG_connect_dag_destroyed([](int, Dag_node* node) { names().forget(node); });
    const auto clear = [](int, VO_Universe*, auto...) { names().clear(); };
    MSG_connect_universe_merged(clear);
    MSG_connect_universe_deleted(clear);
}
