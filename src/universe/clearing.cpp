/*
 * Empties a scene of its shapes without recording the changes, clearing the picks and sets before
 * the nodes go and letting symmetry upkeep rest meanwhile.
 */
#include "universe/clearing.h"

#include <vector>

#include "application/undo.h"
#include "events/events.h"
#include "picking/pick_lists.h"
#include "scene/edits.h"
#include "scene/flags.h"
#include "scene/places/construction_plane.h"
#include "scene/sets/sets.h"
#include "scene/symmetry/symmetry_upkeep.h"
#include "system/nesting.h"
#include "universe/universe.h"

namespace {

bool staysAlways(const Dag_node* node) {
    switch (DAG_get_type(node)) {
        case DAG_LIGHT:
        case DAG_CAMERA_EYE:
        case DAG_CAMERA_VIEW:
        case DAG_CAMERA_UP:
        case DAG_TEXTURE:
        case DAG_HANDLE:
            return true;
        default:
            return false;
    }
}

/// Instances go together, and groups behind what lies in them, when nothing is left of it.
void deleteShapes() {
    std::vector<Dag_node*> nodes;
    // Gathered first, because deleting during the walk would change the graph under it.
    DAG_for_each_behind(VO_getWorld(), [&](Dag_node* node) {
        if (!node->prevInstance && !staysAlways(node)) nodes.push_back(node);
    });
    // Going backwards, a group is tested after its contents: one with a cube alone is childless by
    // then and goes, one with a cube and a light stays for the light.
    for (auto node = nodes.rbegin(); node != nodes.rend(); ++node)
        if (!DAG_is_deleted(*node) && !DAG_get_first_child(*node)) DAG_delete_ichain(*node);
}

}  // namespace

void DU_clear_scene_keep_lights() {
    if (!VO_getWorld()) return;
    VO_undo_call_unsupported("DU_clear_scene_keep_lights");
    // Both objects last to the end of the function, so the closing message is still sent within
    // their scope.
    const qxHearthBase::Unrecorded unrecorded;
    const nesting::Postponed messages;
    MO_cplane_reset();
    PK_clear_picks();
    MSG_send_delete_all(1);
    ST_deleteAllSets();
    MO_symm_suspend();
    deleteShapes();
    MO_symm_resume();
    MSG_send_delete_all(0);
}
