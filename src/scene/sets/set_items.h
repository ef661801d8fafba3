// What a selection set holds: first by kinds, then in the order in which things became members.
#pragma once
#include <algorithm>
#include <cstdint>
#include <limits>
#include <map>
#include <set>
#include <tuple>
#include <vector>

struct Dag_node;

/// The number kinds of items have in pick lists.
enum SetItemType : int {
    ST_NODE = 1,
    ST_LIGHT = 5,
    ST_CAMERA = 6,
    ST_CURVE_CV = 69,
    ST_SURFACE_CV = 70,
    ST_CURVE_ON_SURFACE = 81,
    ST_MESH_VERTEX = 91,
    ST_SUBDIV_VERTEX = 104,
    ST_SUBDIV_EDGE = 105,
    ST_SUBDIV_FACE = 106,
};

/// One member: a node, or a part with the node it belongs to.
struct SetItem {
    Dag_node* node;  ///< null when the item is a node itself
    void* item;
    int type;
    uint64_t place = 0;  ///< given by the set. Who left and comes back with it stands where it stood
};

template <class Visit>
void eachRecord(const SetItem& member, Visit visit) {
    visit(member.node);
    if (member.type == ST_NODE)
        visit(static_cast<Dag_node*>(member.item));
    else
        visit(member.item);
}

/// Each thing once. Members keep their address until they are erased.
class SetItems {
    struct InOrder {
        bool operator()(const SetItem& a, const SetItem& b) const {
            return std::tie(a.type, a.place) < std::tie(b.type, b.place);
        }
    };
    using Items = std::multiset<SetItem, InOrder>;

 public:
    using const_iterator = Items::const_iterator;

    const_iterator begin() const { return m_items.begin(); }
    const_iterator end() const { return m_items.end(); }
    size_t size() const { return m_items.size(); }
    bool empty() const { return m_items.empty(); }

    bool contains(const SetItem& item) const { return m_things.contains(thingOf(item)); }
    const_iterator find(const SetItem& item) const {
        const auto found = m_things.find(thingOf(item));
        return found == m_things.end() ? end() : found->second;
    }
    std::vector<SetItem> partsOf(Dag_node* node) const {
        std::vector<SetItem> parts;
        for (auto at = m_things.lower_bound({node, nullptr, std::numeric_limits<int>::min()});
             at != m_things.end() && std::get<0>(at->first) == node; ++at)
            parts.push_back(*at->second);
        std::ranges::sort(parts, InOrder());
        return parts;
    }

    /// False when it is there.
    bool insert(SetItem item) {
        const auto [at, isNew] = m_things.try_emplace(thingOf(item));
        if (!isNew) return false;
        if (item.place == 0) item.place = ++s_lastPlace;
        at->second = m_items.insert(m_items.end(), item);  // mostly that is its place
        return true;
    }
    bool erase(const SetItem& item) {
        const auto found = m_things.find(thingOf(item));
        if (found == m_things.end()) return false;
        m_items.erase(found->second);
        m_things.erase(found);
        return true;
    }

 private:
    using Thing = std::tuple<Dag_node*, void*, int>;
    static Thing thingOf(const SetItem& item) { return {item.node, item.item, item.type}; }

    Items m_items;
    std::map<Thing, const_iterator> m_things;
    static inline uint64_t s_lastPlace = 0;  ///< of all sets: members may move to another one
};
