// Nodes of the current scene by something that each has. The first question of a scene looks through all of it; after that, only
// what changes is looked at again.
#pragma once
#include <span>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

#include "events/events.h"
#include "scene/flags.h"
#include "scene/node.h"
#include "universe/universe.h"

/// `keyOf` is a function, which answers the empty key for nodes that nobody looks for.
template <auto keyOf>
class NodeIndex {
 public:
    using Key = decltype(keyOf(static_cast<const Dag_node*>(nullptr)));

    static NodeIndex& instance() {
        static auto& its = *new NodeIndex;  // until the process ends: scenes may go after static objects
        return its;
    }
    /// To nodes that come and go. Changes of their keys are to be told by `noteChange`.
    static void listen() {
        const auto comes = [](int, Dag_node* node, auto...) { instance().noteChange(node); };
        MSG_connect_dag_inserted(comes);
        MSG_connect_dag_undeleted(comes);
        MSG_connect_dag_destroyed([](int, Dag_node* node) { instance().forget(node); });
        const auto clear = [](int, VO_Universe*, auto...) { instance().clear(); };
        MSG_connect_universe_merged(clear);
        MSG_connect_universe_deleted(clear);
    }

    /// Deleted ones among them.
    std::span<Dag_node* const> with(const Key& key) {
        if (m_scene != VO_getUniverse()) {
            clear();
            m_scene = VO_getUniverse();
            addBelow(VO_getWorld());
            DAG_for_each_behind(VO_getWorld(), [this](Dag_node* node) { add(node); });
        }
        for (Dag_node* node : std::exchange(m_changed, {})) addBelow(node);

        const auto found = m_nodes.find(key);
        if (found == m_nodes.end()) return {};
        return found->second;
    }

    /// The node, or something below it, has come or has another key.
    void noteChange(Dag_node* node) {
        if (m_scene && m_scene == VO_getUniverse()) m_changed.insert(node);
    }
    void clear() {
        m_scene = nullptr;
        m_nodes.clear();
        m_places.clear();
        m_changed.clear();
    }

 private:
    struct Place {
        Key key;
        size_t number;  ///< among those with the key
    };

    NodeIndex() = default;

    void forget(Dag_node* node) {
        m_changed.erase(node);
        remove(node);
    }
    void addBelow(Dag_node* top) {
        DAG_for_each_below(top, [this](Dag_node* node) { add(node); });
    }
    void add(Dag_node* node) {
        Key key = keyOf(node);
        const auto known = m_places.find(node);
        if (known != m_places.end() && known->second.key == key) return;
        remove(node);
        if (key == Key()) return;
        std::vector<Dag_node*>& others = m_nodes[key];
        others.push_back(node);
        m_places.emplace(node, Place{std::move(key), others.size() - 1});
    }
    /// The last one of those with the key takes its place.
    void remove(Dag_node* node) {
        const auto known = m_places.find(node);
        if (known == m_places.end()) return;
        const Place place = known->second;
        m_places.erase(known);
        const auto entry = m_nodes.find(place.key);
        std::vector<Dag_node*>& others = entry->second;
        if (others.back() != node) {
            others[place.number] = others.back();
            m_places.at(others.back()).number = place.number;
        }
        others.pop_back();
        if (others.empty()) m_nodes.erase(entry);
    }

    const VO_Universe* m_scene = nullptr;
    std::unordered_map<Key, std::vector<Dag_node*>> m_nodes;
    std::unordered_map<const Dag_node*, Place> m_places;
    std::unordered_set<Dag_node*> m_changed;  ///< with what lies below them
};
