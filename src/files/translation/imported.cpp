#include "files/translation/imported.h"

#include <vector>

#include "scene/edits.h"
#include "scene/flags.h"
#include "scene/layers/assignment.h"
#include "scene/symmetry/symmetry_upkeep.h"
#include "scene/viewing/cameras.h"
#include "universe/universe.h"

namespace {

bool holdsCamera(Dag_node* top) {
    bool found = false;
    DAG_for_each_below(top, [&](const Dag_node* node) { found = found || DAG_get_camera(node); });
    return found;
}

}  // namespace

Dag_node* DT_groupImportedNodes(const char* name) {
    Dag_node* const world = VO_getWorld();
    std::vector<Dag_node*> imported;
    for (Dag_node* node = DAG_get_next(world); DAG_get_xflag_8000(node); node = node->next)
        if (!node->prevInstance && !holdsCamera(node)) imported.push_back(node);

    Dag_node* group = nullptr;
    if (!imported.empty()) {
        group = DAG_new_node(name);
        DAG_insert_beside(world, group);
        DAG_allow_symmetry_layer_callback(false);
        for (Dag_node* node : imported) DAG_group_ichain_below(group, node, true);
        DAG_allow_symmetry_layer_callback(true);
    }
    layer_clear_marks();
    return group;
}
