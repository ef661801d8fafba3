#include "geometry/trims/faces_by_stage.h"

#include "geometry/trims/replay.h"
#include "geometry/trims/stages.h"
#include "geometry/world_copies.h"
#include "nurbs/rings.h"
#include "scene/shapes/surface_curves.h"
#include "shapes/faces.h"

static std::shared_ptr<const TrimFaces> facesWithout(Dag_node* surface, int stage,
                                                     std::span<const int> leftOut) {
    TrimReplay replay(surface);
    for (const int number : leftOut) replay.replace(number, {});
    replay.cutTo(stage);
    return replay.share();
}

std::optional<ZqOwnedFaces> MO_copy_faces_by_stage(const DagNodeInstance& surface, int stage,
                                                   bool withSurface, std::span<const int> leftOut) {
    Dag_node* const node = surface.node();
    if (DAG_get_trim_face_count(node) == stage && leftOut.empty()) {
        if (DAG_is_trimmed_away(node)) return {};
        return MO_copy_world_node_geometry(node, withSurface, true, surface.path());
    }
    const auto left = leftOut.empty() ? trimFacesAt(node, stage) : facesWithout(node, stage, leftOut);
    if (!left) return ZqOwnedFaces();
    if (!left->ring) return {};
    return MO_copy_world_face_list(left->ring.get(), node, withSurface, surface.path());
}

void MO_copy_shape_by_stage(const DagNodeInstance& shape, int stage, std::vector<zq_face*>& faces) {
    if (stage == DAG_get_trim_face_count(shape.node())) return MO_copy_world_faces(shape, faces);
    const ZqOwned<zq_surface> surface = MO_copy_world_surface(shape.node(), shape.path());
    auto left = MO_copy_faces_by_stage(shape, stage);
    if (!surface || !left) return;
    std::vector<zq_face*> its = zq_ring_members(left->release());
    if (its.empty()) its.push_back(zq_face_srf(surface.get()));
    for (zq_face* face : its) {
        zq_leave_ring(face);
        const ZqOwned<zq_surface> own(zq_srf_copy(surface.get()));
        TR_setFaceSurface(face, own.get());
        face->flipNormal = face->flipNormal != shape.isFlipped();
        faces.push_back(face);
    }
}
