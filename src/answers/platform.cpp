// Who answers what the platform asks of the library above it.
#include <utility>

#include "base/undo.h"
#include "events/deletions.h"
#include "geometry/meshes.h"
#include "meshes/polyset.h"
#include "nurbs/records.h"
#include "scene/hanging/hangers.h"
#include "universe/universe.h"

constinit const PolysetAsks polysetAsks = {
    .vertexEnds = MO_polysetVertexEnds,
    .polygonEnds = MO_polygonEnds,
};

// The kernel and the undo history work without a library above them, so these are filled in.
[[maybe_unused]] static const bool areFilled = [] {
    // Commands are replayed in the universe they were made in, whichever is current by then.
    qxUndo::surroundings = {
        .get = []() -> void* { return VO_getUniverse(); },
        .set = [](void* universe) { VO_returnToUniverse(universe); },
    };
    zq_node_hooks = {
        .curveNodeDeleted = [](zq_cnode* cv) { MO_control_node_deleted(cv); },
        .curveNodeFreed = [](zq_cnode* cv) { free_hanger_list(std::exchange(cv->hangers, nullptr)); },
        .surfaceNodeDeleted = [](zq_snode* cv) { MO_control_node_deleted(cv); },
        .surfaceNodeFreed = [](zq_snode* cv) { free_hanger_list(std::exchange(cv->hangers, nullptr)); },
        .freeHangers = free_hanger_list,
        .trimFreed = [](zq_ob* trim) { api_notify_trim_deleted(trim); },
    };
    return true;
}();
