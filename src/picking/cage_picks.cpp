// Picked parts of cages, whose numbers change.
#include <vector>

#include "bodies/cage_parts.h"
#include "bodies/subdiv_edits.h"
#include "events/events.h"
#include "picking/pick_flags.h"
#include "picking/pick_lists.h"

namespace {

using qxDMD::CagePart, qxDMD::SubdivRemapping;

// Collects the parts first, because callers pick and unpick while they go through them, which
// would disturb a walk along the active list itself.
std::vector<CagePart> partsPickedOf(const Dag_node* body) {
    std::vector<CagePart> parts;
    for (const Pick_item* item = PK_active_list(); item; item = item->next)
        if (CagePart::isKind(item->kind()) && item->owner() == body)
            parts.push_back(CagePart::of(item->kind(), item->object(), item->owner()));
    return parts;
}

/// What was picked is picked still, whatever its number. What is gone isn't.
void partsRenumbered(SubdivRemapping* remapping) {
    const std::vector<CagePart> parts = partsPickedOf(remapping->body);
    // All are unpicked before any is picked again. If 3 becomes 4 and 4 becomes 5, going one by
    // one would pick the new 4 and then unpick it as the old 4.
    for (const CagePart& part : parts) PK_unpick_item(part.kind, part.item(), part.body);
    for (const CagePart& part : parts) {
        const CagePart now = part.after(*remapping);
        if (now.isThere()) PK_pick_item(now.kind, now.item(), now.body);
    }
}

// Numbers are taken as unchanged here, so it only drops parts that are gone.
void partsChanged(int, Dag_node* body) {
    for (const CagePart& part : partsPickedOf(body))
        if (!part.isThere()) PK_unpick_item(part.kind, part.item(), part.body);
}

}  // namespace

void PK_cages_listen() {
    MSG_connect_subdiv_remapping(partsRenumbered);
    MSG_connect_subdiv_topology_modified(partsChanged);
}
