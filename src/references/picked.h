// What is picked of other scenes, down to single objects.
#pragma once
#include <vector>

#include "picking/pick_lists.h"
#include "references/placements.h"
#include "scene/reference_kinds.h"

namespace qxDMD {

/// Every object that a picked item means, groups aside; those that were removed don't count.
template <class Visit>
void eachObject(const Pick_item& item, Visit visit) {
    void* const thing = item.object();
    if (item.kind() == ITEM_REF_FILE) eachObject(*static_cast<RefFile*>(thing), false, visit);
    if (item.kind() == ITEM_REF_FILESET) eachObject(*static_cast<RefFileset*>(thing), false, visit);
    if (item.kind() == ITEM_REF_LAYER) eachObject(*static_cast<RefLayer*>(thing), false, visit);
    if (item.kind() == ITEM_REF_OBJECT) eachObject(*static_cast<RefObject*>(thing), visit);
}

}  // namespace qxDMD
