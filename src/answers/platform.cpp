// Who answers what the platform asks of the library above it.
#include "base/undo.h"
#include "events/deletions.h"
#include "events/events.h"
#include "geometry/meshes/meshes.h"
#include "meshes/polyset.h"
#include "nurbs/records.h"
#include "scene/hanging/hangers.h"
#include "scene/item_kinds.h"
#include "universe/universe.h"

constinit const PolysetAsks polysetAsks = {
    .vertexEnds = MO_polysetVertexEnds,
    .polygonEnds = MO_polygonEnds,
};

// Commands are replayed in the universe they were made in, whichever is current by then.
constinit qxUndo::Surroundings qxUndo::surroundings = {
    .get = []() -> void* { return VO_getUniverse(); },
    .set = [](void* universe) { VO_returnToUniverse(universe); },
};

constinit ZqNodeHooks zq_node_hooks = {
    .curveNodeDeleted = [](zq_cnode* cv) { MO_control_node_deleted(cv); },
    .curveNodeReturned = [](zq_cnode* cv) { MSG_send_vertex_returned(ITEM_CURVE_CV, cv); },
    .curveNodeFreed = [](zq_cnode* cv) { MO_control_node_freed(cv); },
    .surfaceNodeDeleted = [](zq_snode* cv) { MO_control_node_deleted(cv); },
    .surfaceNodeReturned = [](zq_snode* cv) { MSG_send_vertex_returned(ITEM_SURFACE_CV, cv); },
    .surfaceNodeFreed = [](zq_snode* cv) { MO_control_node_freed(cv); },
    .freeHangers = free_hanger_list,
    .trimFreed = [](zq_ob* trim) { api_notify_trim_deleted(trim); },
};
