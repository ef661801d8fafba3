#include "commands/subdiv/surface_to_subdiv.h"

#include <algorithm>

#include "bodies/subdiv.h"
#include "commands/registry.h"
#include "geometry/trims/faces_by_stage.h"
#include "geometry/world_copies.h"
#include "nurbs/faces/faces.h"
#include "nurbs/faces/stitch.h"
#include "nurbs/rings.h"
#include "nurbs/surfaces/surfaces.h"
#include "scene/edits.h"
#include "scene/shapes/surface_curves.h"
#include "shapes/faces.h"

using qxDMD::Subdiv;

namespace {

const CommandRow row(SurfaceToSubdiv::kNumber, kRunsWhenTrimmed | kRunsWhenUntrimmed | kFollowsOpposite,
                     makeCommand<SurfaceToSubdiv>);

/// With the same squares it keeps what users have done to them, and only its vertices move.
void putVertices(Subdiv::Cage& cage, const Subdiv::Cage& from) {
    from.eachVertex([&](int32_t v) { cage.editVertex(v) = from.vertex(v); });
}

/// Each on a surface of its own.
void addFaces(const DagNodeInstance& instance, int stage, std::vector<zq_face*>& faces) {
    if (stage == DAG_get_trim_face_count(instance.node())) return MO_copy_world_faces(instance, faces);
    const ZqOwned<zq_surface> surface = MO_copy_world_surface(instance.node(), instance.path());
    auto left = MO_copy_faces_by_stage(instance, stage);
    if (!surface || !left) return;
    std::vector<zq_face*> its = zq_ring_members(left->release());
    if (its.empty()) its.push_back(zq_face_srf(surface.get()));
    for (zq_face* face : its) {
        zq_leave_ring(face);
        const ZqOwned<zq_surface> own(zq_srf_copy(surface.get()));
        TR_setFaceSurface(face, own.get());
        face->flipNormal = face->flipNormal != instance.isFlipped();
        faces.push_back(face);
    }
}

}  // namespace

template class CommandOf<SurfaceToSubdiv>;

int SurfaceToSubdiv::stageOf(Dag_node* surface) {
    const auto known = std::ranges::find(stages, surface, &StageOfSurface::surface);
    if (known != stages.end()) return known->stage;
    return stages.emplace_back(surface, DAG_get_trim_face_count(surface)).stage;
}
void SurfaceToSubdiv::onInstanced(Dag_node* node, Dag_node* instance) {
    CommandOf::onInstanced(node, instance);
    for (StageOfSurface& its : stages)
        if (its.surface == node) its.surface = instance;
}
void SurfaceToSubdiv::forget(const void* record) {
    CommandOf::forget(record);
    std::erase_if(stages, [=](const StageOfSurface& its) { return its.surface == record; });
}

int SurfaceToSubdiv::run() {
    std::vector<zq_face*> faces;
    std::erase_if(stages, [&](const StageOfSurface& its) {
        return std::ranges::none_of(surfaces, [&](const auto& s) { return s->node() == its.surface; });
    });
    for (const DagNodeInstance& surface : surfaces) addFaces(surface, stageOf(surface.node()), faces);
    constexpr double kWide = 100;  // what users take for joined
    const auto shells = nurbs::stitched(faces, nurbs::reachAmong(faces, kWide * tolerances.apart));
    if (shells.size() != 1) return kApart;

    std::vector<qxLinear::Point> places;
    for (const auto& corner : corners) places.push_back((*corner)->position());
    qxDGA::FaceCageTask task{.corners = places, .tolerance = tolerance, .mostCells = mostCells};
    if (star) task.star = (**star)->position();
    qxDGA::FaceCage made = qxDGA::cageOnFaces(shells[0]->first, task);
    if (made.cells.empty()) return kNoCage;

    if (Subdiv* old = Subdiv::get(body)) {
        const qxLinear::AffineMatrix toBody = DagNodeInstance(body).inverseWorldMatrix();
        made.cage.eachVertex([&](int32_t v) { made.cage.editVertex(v) = made.cage.vertex(v) * toBody; });
        Subdiv::Cage cage = old->getControlCage();
        // Older files don't tell where panels meet.
        const bool hasSameCells = std::ranges::mismatch(cells, made.cells).in1 == cells.end();
        if (hasSameCells && cage.vertexCount() == made.cage.vertexCount() &&
            cage.vertexEnd() == made.cage.vertexEnd())
            putVertices(cage, made.cage);
        else
            cage = made.cage;
        old->setControlCage(std::move(cage));
    } else {
        Subdiv* created = qxDMD::createSubdiv(made.cage);
        if (!created) return kNoCage;
        DAG_set_name(created->dagNode(), "subdiv");
        showNew(body, created->dagNode());
    }
    cells = std::move(made.cells);
    deviation = made.deviation;
    return made.status == qxDGA::FaceCageStatus::TooFar ? kTooFar : 0;
}
