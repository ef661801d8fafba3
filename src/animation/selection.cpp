#include "animation/selection.h"

#include "picking/pick_lists.h"
#include "scene/node.h"
#include "scene/sets/sets.h"

AN_Selected::AN_Selected(const AN_Selection& selection) : m_which(selection.which), m_reach(selection.reach) {
    switch (m_which) {
        case AN_Selection::All:
            break;
        case AN_Selection::Picked:
            for (const Pick_item* pick = PK_active_list(); pick; pick = pick->next)
                add({pick->kind(), pick->object()});
            break;
        case AN_Selection::InSets:
            for (const Set* set = ST_firstSet(); set; set = ST_nextSet(set))
                for (const SetItem& member : set->items) add({member.type, member.item});
            break;
        case AN_Selection::Listed:
            for (const AI_Item& item : selection.list) add(item);
    }
}

/// Nodes stand for all their instances.
void AN_Selected::add(const AI_Item& item) {
    if (!item) return;
    m_items.insert(item.record);
    if (item.kind == ITEM_SHADER_ENTRY)
        for (AI_Item above = AI_walk(item, AI_Way::Up); above; above = AI_walk(above, AI_Way::Up))
            m_above.insert(above.record);
    Dag_node* const node = AI_node_of(item);
    if (!node) return;
    for (Dag_node* each = DAG_get_first_instance(node); each; each = DAG_get_next_instance(each)) {
        if (item.kind == ITEM_NODE) m_items.insert(each);
        Dag_node* above = item.kind == ITEM_NODE ? DAG_get_parent(each) : each;
        while (above && m_above.insert(above).second) above = DAG_get_parent(above);
    }
}

bool AN_Selected::isBelow(Dag_node* node) {
    std::vector<const Dag_node*> way;
    bool isFound = false;
    for (; node && !isFound; node = DAG_get_parent(node)) {
        if (const auto known = m_isBelow.find(node); known != m_isBelow.end()) {
            isFound = known->second;
            break;
        }
        way.push_back(node);
        isFound = m_items.contains(node);
    }
    for (const Dag_node* each : way) m_isBelow.emplace(each, isFound);
    return isFound;
}

bool AN_Selected::contains(const AI_Item& item) {
    if (m_which == AN_Selection::All || m_items.contains(item.record)) return true;
    const bool reachesUp = m_reach == AN_Selection::Above || m_reach == AN_Selection::Both;
    const bool reachesDown = m_reach == AN_Selection::Below || m_reach == AN_Selection::Both;
    if (item.kind == ITEM_SHADER_ENTRY) {  // textures lie below what they are on
        if (reachesUp && m_above.contains(item.record)) return true;
        for (AI_Item above = reachesDown ? AI_walk(item, AI_Way::Up) : AI_Item(); above;
             above = AI_walk(above, AI_Way::Up))
            if (m_items.contains(above.record)) return true;
    }
    Dag_node* const node = AI_node_of(item);
    if (!node) return false;
    return (reachesUp && item.kind == ITEM_NODE && m_above.contains(node)) || (reachesDown && isBelow(node));
}
