#include "picking/picked_sets.h"

#include <algorithm>

#include "picking/buddies.h"
#include "picking/pick_flags.h"
#include "picking/pick_lists.h"
#include "picking/selected.h"
#include "scene/sets/sets.h"
#include "system/user_messages.h"

namespace {

constexpr int kWarning = 4;

bool isPicked(const SetItem& member) {
    return PK_is_picked(member.type, member.item, ST_memberNode(member));
}

bool isPickable(const SetItem& member) {
    return PK_item_is_pickable(member.type, member.item, ST_memberNode(member));
}

/// A group around it is picked, or something that lies in it.
bool isCoveredByPicks(const SetItem& member) {
    const Dag_node* node = ST_nodeOf(member);
    const bool isNode = member.type == ST_NODE;
    return !isPicked(member) && (DAG_is_picked_upper(node) || (isNode && DAG_get_pick_index(node)));
}

void change(const Set& set, bool pick) {
    const bool isMixingAllowed = PK_set_mixing_allowed(true);
    for (const SetItem& member : set.items)
        if (pick || isPicked(member))
            PK_buddy_item_pick(member.type, member.item, ST_memberNode(member), pick);
    PK_set_mixing_allowed(isMixingAllowed);
    dag_send_pick_flags_modified();
    DAG_flush_pick_list_modified();
}

bool pickMembers(const Set& set) {
    if (!std::ranges::all_of(set.items, isPickable)) {
        api_typed_printf(kWarning,
                         "Warning: some members of set '%s' are not pickable or invisible.  Set not picked.",
                         set.name.c_str());
        return false;
    }
    if (std::ranges::any_of(set.items, isCoveredByPicks))
        api_typed_printf(kWarning, "Child item(s) are deselected when its parent(s) are also selected.");
    change(set, true);
    return !set.items.empty();
}

bool holdsPickedMemberOf(const Set& other, const Set& set) {
    return std::ranges::any_of(set.items,
                               [&](const SetItem& member) { return other.items.contains(member); });
}

bool unpickMembers(const Set& set) {
    if (std::ranges::none_of(set.items, isPicked)) return false;
    bool areShared = false;
    for (const Set* other = ST_firstSet(); other && !areShared; other = ST_nextSet(other))
        areShared = other != &set && holdsPickedMemberOf(*other, set) && ST_allMembersPicked(other);
    change(set, false);
    if (areShared)
        api_typed_printf(kWarning, "Warning: %s members belonging to active sets are unpicked",
                         set.name.c_str());
    return true;
}

}  // namespace

bool ST_allMembersPicked(const Set* set) {
    return ST_isSet(set) && !set->items.empty() && std::ranges::all_of(set->items, isPicked);
}

bool ST_setActive(Set* set, bool active) {
    return set && (active ? pickMembers(*set) : unpickMembers(*set));
}
