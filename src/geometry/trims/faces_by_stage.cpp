#include "geometry/trims/faces_by_stage.h"

#include "geometry/trims/stages.h"
#include "geometry/world_copies.h"
#include "scene/shapes/surface_curves.h"
#include "shapes/faces.h"

std::optional<ZqOwnedFaces> MO_copy_faces_by_stage(const DagNodeInstance& surface, int stage) {
    Dag_node* const node = surface.node();
    if (DAG_get_trim_face_count(node) == stage) {
        if (DAG_is_trimmed_away(node)) return {};
        return MO_copy_world_node_geometry(node, false, true, surface.path());
    }
    const auto left = trimFacesAt(node, stage);
    if (!left) return ZqOwnedFaces();
    if (!left->ring) return {};
    return MO_copy_world_face_list(left->ring.get(), node, false, surface.path());
}
