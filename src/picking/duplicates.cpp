/*
 * Copies what is picked and moves the picks to the copies. The options choose between whole nodes
 * with entities, and curves on surfaces with entities set along what they rest on. Either way the
 * copies of nodes and entities are made before the old picks are dropped, and nothing is unpicked
 * when there is nothing to show for it. Marks and listeners are brought up to date only after a
 * success.
 */
#include "picking/duplicates.h"

#include <vector>

#include "display/entities/duplicates.h"
#include "display/entities/picked.h"
#include "picking/pick_flags.h"
#include "picking/pick_lists.h"
#include "scene/copies/duplicate.h"
#include "scene/hanging/program_data.h"
#include "scene/item_kinds.h"
#include "scene/node.h"
#include "scene/shapes/surface_curves.h"
#include "system/user_messages.h"

namespace {

void pickNodes(const std::vector<Dag_node*>& nodes) {
    for (Dag_node* node : nodes) PK_pick_item(ITEM_NODE, node, DAG_get_parent(node));
}

void pickEntities(const std::vector<VO_Displayable*>& entities) {
    for (VO_Displayable* each : entities) PK_pick_item(ITEM_DISPLAYABLE, each, DISP_ground_node(each));
}

bool duplicateWholes(bool instance, MO_DupOptions& options, int& status) {
    // Entities and nodes are both read from the present picks, so all copying has to come before
    // the unpicking below.
    std::vector<VO_Displayable*> entities;
    for (const VO_Displayable* picked : DISP_picked())
        for (VO_Displayable* copy : DISP_duplicate(picked, options)) entities.push_back(copy);
    const std::vector<Dag_node*> copies =
        MO_duplicate_nodes(PK_active_whole_nodes(), instance, &options, &status);
    if (copies.empty() && entities.empty()) return false;
    PK_unpick_all();
    pickNodes(copies);
    pickEntities(entities);
    return true;
}

bool duplicateOnShapes(const MO_DupOptions& options, bool& hasCurves) {
    using Way = DISP_Row::Way;
    // Values of wayAlong other than 0 and 1 all mean backwards.
    const DISP_Row row = {options.numCopies, options.stepAlong,
                          options.wayAlong == 0   ? Way::ToFartherEnd
                          : options.wayAlong == 1 ? Way::Forwards
                                                  : Way::Backwards};
    std::vector<VO_Displayable*> entities;
    for (const VO_Displayable* picked : DISP_picked())
        for (VO_Displayable* copy : DISP_duplicate_along(picked, row)) entities.push_back(copy);
    // Gathered beforehand, because unpicking empties the list that is read here and the copies are
    // picked while the loop below runs.
    std::vector<MO_Curve_on_Surface*> picked;
    for (const Pick_item* item = PK_active_list(); item; item = item->next)
        if (MO_Curve_on_Surface* curve = item->asCurveOnSurface()) picked.push_back(curve);
    // With no copies asked for, picked curves don't count, and they stay picked unless entities
    // were copied.
    hasCurves = !picked.empty() && options.numCopies > 0;
    if (!hasCurves && entities.empty()) return false;
    PK_unpick_all();
    // Goes round by round: two copies of curves A and B are picked as A, B, A, B. A curve that
    // yields no copy is passed over.
    for (int k = 0; k < options.numCopies; ++k)
        for (const MO_Curve_on_Surface* curve : picked)
            if (MO_Curve_on_Surface* copy = MO_cos_copy_in_place(curve))
                PK_pick_item(ITEM_CURVE_ON_SURFACE, copy, copy->surfaceNode);
    pickEntities(entities);
    return true;
}

}  // namespace

void MO_duplicate_active(bool instance, MO_DupOptions* options) {
    if (!options) return;
    bool hasCurves = false;
    int status = 0;
    if (!(options->curveOnSurfaceMode ? duplicateOnShapes(*options, hasCurves)
                                      : duplicateWholes(instance, *options, status)))
        return;
    // The marks are renewed before listeners hear that the list has changed.
    dag_send_pick_flags_modified();
    DAG_flush_pick_list_modified();
    // Only the copying of whole nodes can set a status. It silences the closing message, while the
    // new picks stand.
    if (status) return;
    api_error_printf(hasCurves ? "Finished duplicating.  (Note: Curve on surface copies were made in place.)"
                               : "Finished duplicating.");
}

void MO_assign_active_pids() {
    MO_assign_pids(PK_active_whole_nodes());
}
void MO_remove_active_pids() {
    MO_remove_pids(PK_active_whole_nodes());
}
