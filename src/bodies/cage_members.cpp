// Parts of cages in selection sets, whose numbers change.
#include <vector>

#include "application/undo.h"
#include "bodies/cage_parts.h"
#include "bodies/subdiv_edits.h"
#include "events/events.h"
#include "scene/sets/sets.h"

namespace {

using qxDMD::CagePart, qxDMD::SubdivRemapping;

/// Undo and redo tell it as well: nothing of it is recorded.
void partsRenumbered(SubdivRemapping* remapping) {
    for (Set* set : ST_setsWithNode(remapping->body)) {
        std::vector<SetItem> before, after;
        for (const SetItem& member : ST_partsInSet(set, remapping->body)) {
            if (!CagePart::isKind(member.type)) continue;
            const CagePart was = CagePart::of(member.type, member.item, member.node),
                           is = was.after(*remapping);
            if (was == is) continue;
            before.push_back(member);
            after.push_back({is.body, is.item(), is.kind});
        }
        ST_replaceMembers(set, before, after);
    }
}

/// What the user has taken from a cage leaves its sets, and comes back to them with an undo.
void partsChanged(int, Dag_node* body) {
    if (VO_undo_is_active()) return;
    for (Set* set : ST_setsWithNode(body))
        for (const SetItem& member : ST_partsInSet(set, body))
            if (CagePart::isKind(member.type) &&
                !CagePart::of(member.type, member.item, member.node).isThere())
                ST_removeItemUndoable(set, member.type, member.item, member.node);
}

}  // namespace

void ST_cages_listen() {
    MSG_connect_subdiv_remapping(partsRenumbered);
    MSG_connect_subdiv_topology_modified(partsChanged);
}
