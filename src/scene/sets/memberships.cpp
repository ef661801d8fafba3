/*
 * Applies one change across all sets of an item or all members of a set, working from lists
 * gathered beforehand and leaving the changes of membership to the undoable functions of the sets.
 */
#include "scene/sets/memberships.h"

#include <algorithm>

#include "scene/flags.h"
#include "scene/layers/assignment.h"
#include "scene/layers/layers.h"
#include "scene/sets/sets.h"
#include "scene/symmetry/symmetry_upkeep.h"

bool ST_copyMemberships(int type, void* item, Dag_node* node, int sourceType, void* source,
                        Dag_node* sourceNode) {
    if (!item || (type != ST_NODE && !node)) return false;
    const std::vector<Set*> sets = ST_setsContainingItem(sourceType, source, sourceNode);
    // A node is stored with a null owner, the form in which lookups search for it.
    for (Set* set : sets) ST_addMembersUndoable(set, {{type == ST_NODE ? nullptr : node, item, type}});
    return !sets.empty();
}

bool ST_setMembersAreVisible(const Set* set) {
    return set && std::ranges::any_of(set->items, [](const SetItem& member) {
               const Dag_node* node = ST_nodeOf(member);
               return node && !DAG_get_disp_invisible(node);
           });
}

bool ST_assignMembersToLayer(Set* set, int layer, bool takeOut) {
    if (!set || !LY_exists(layer)) return false;
    std::vector<Dag_node*> nodes;
    for (const SetItem& member : set->items)
        if (member.type == ST_NODE) nodes.push_back(static_cast<Dag_node*>(member.item));
    // Walks the gathered list, not the set, because taking a node out erases it from the items.
    // Parts were passed over above and stay members.
    for (Dag_node* node : nodes) {
        layer_assign_node(node, layer);
        MO_symm_assign_layer(node);
        if (takeOut) ST_removeItemUndoable(set, ST_NODE, node, nullptr);
    }
    return true;
}
