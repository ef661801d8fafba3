// Who answers what the event bus asks.
#include "events/asks.h"

#include "animation/clusters/clusters.h"
#include "picking/pick_lists.h"
#include "scene/flags.h"
#include "scene/node.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "shading/shader_entries.h"

constinit const EventAsks eventAsks = {
    .firstChild = [](Dag_node* node) { return DAG_get_first_child(node); },
    .next = [](Dag_node* node) { return DAG_get_next(node); },
    .isDeleted = [](Dag_node* node) { return DAG_is_deleted(node); },
    .type = [](Dag_node* node) { return static_cast<int>(DAG_get_type(node)); },
    .hasKernelSurface = [](Dag_node* node) { return DAG_get_zq_surface(node) != nullptr; },
    .curveOnSurface = [](Dag_node* node, void* item) { return DAG_find_picked_curve_on_surface(node, item); },

    .walkClusterLeafs = Cl_walk_cluster_leafs,

    .pickedItem =
        [](const Pick_item* item) {
            return MSG_PickedItem{item->kind(), item->object(), item->owner()};
        },
    .shaderEntryKind = [](const IR_ShaderEntry* entry) { return static_cast<int>(entry->kind); },
};
