// Picked parts of cages, whose numbers change.
#include <vector>

#include "bodies/subdiv_edits.h"
#include "events/events.h"
#include "picking/pick_flags.h"
#include "picking/pick_lists.h"

namespace {

using qxDMD::Subdiv, qxDMD::SubdivRemapping;

struct PickedPart {
    int32_t kind;
    SubdivRemapping::Target at;

    void* object() const { return reinterpret_cast<void*>(static_cast<intptr_t>(at.number) + 1); }
    bool isThere() const {
        const Subdiv* body = Subdiv::get(at.body);
        if (!body) return false;
        const Subdiv::Cage& cage = body->getControlCage();
        return kind == ITEM_SUBDIV_VERTEX ? cage.hasVertex(at.number)
               : kind == ITEM_SUBDIV_EDGE ? cage.hasEdge(at.number)
                                          : cage.hasFace(at.number);
    }
};

std::vector<PickedPart> partsPickedOf(const Dag_node* body) {
    std::vector<PickedPart> parts;
    for (const Pick_item* item = PK_active_list(); item; item = item->next)
        if (item->kind() >= ITEM_SUBDIV_VERTEX && item->kind() <= ITEM_SUBDIV_FACE && item->owner() == body)
            parts.push_back(
                {item->kind(),
                 {item->owner(), static_cast<int32_t>(reinterpret_cast<intptr_t>(item->object())) - 1}});
    return parts;
}

/// What was picked is picked still, whatever its number. What is gone isn't.
void partsRenumbered(SubdivRemapping* remapping) {
    std::vector<PickedPart> parts = partsPickedOf(remapping->body);
    for (const PickedPart& part : parts) PK_unpick_item(part.kind, part.object(), part.at.body);
    for (PickedPart& part : parts) {
        const SubdivRemapping::Map& map = part.kind == ITEM_SUBDIV_VERTEX ? remapping->vertices
                                          : part.kind == ITEM_SUBDIV_EDGE ? remapping->edges
                                                                          : remapping->faces;
        part.at = remapping->find(map, part.at.number);
        if (part.isThere()) PK_pick_item(part.kind, part.object(), part.at.body);
    }
}

void partsChanged(int, Dag_node* body) {
    for (const PickedPart& part : partsPickedOf(body))
        if (!part.isThere()) PK_unpick_item(part.kind, part.object(), part.at.body);
}

}  // namespace

void PK_cages_listen() {
    MSG_connect_subdiv_remapping(partsRenumbered);
    MSG_connect_subdiv_topology_modified(partsChanged);
}
