// Which items take part when frames are shown.
#pragma once
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "animation/items.h"

struct AN_Selection {
    enum Which { Picked, InSets, All, Listed };
    enum Reach { Alone, Above, Below, Both };  ///< of what is picked, in sets or listed
    enum Filter { Everything, GlobalControl, LocalControl, Changed };

    Which which = All;
    Reach reach = Below;
    std::vector<AI_Item> list = {};
    /// Of their channels, those on fields that the parameter control has on, or whose fields were changed since animation last
    /// wrote them.
    Filter filter = Everything;
    /// Channels that hold one value are written once, when the first frame is prepared.
    bool skipConstant = true;
    /// The user hears how much there is to prepare.
    bool tellsProgress = false;
};

/// The items of a selection, as the scene is now.
class AN_Selected {
 public:
    explicit AN_Selected(const AN_Selection& selection);
    bool contains(const AI_Item& item);

 private:
    void add(const AI_Item& item);
    bool isBelow(Dag_node* node);

    const AN_Selection::Which m_which;
    const AN_Selection::Reach m_reach;
    std::unordered_set<const void*> m_items;
    std::unordered_set<const void*> m_above;
    std::unordered_map<const Dag_node*, bool> m_isBelow;  ///< of the nodes that were asked for
};
