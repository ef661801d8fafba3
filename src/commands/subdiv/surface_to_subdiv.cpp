#include "commands/subdiv/surface_to_subdiv.h"

#include "bodies/subdiv.h"
#include "commands/registry.h"
#include "geometry/world_copies.h"
#include "nurbs/faces/stitch.h"
#include "scene/edits.h"

using qxDMD::Subdiv;

namespace {

const CommandRow row(SurfaceToSubdiv::kNumber, kRunsWhenTrimmed | kRunsWhenUntrimmed,
                     makeCommand<SurfaceToSubdiv>);

/// With the same squares it keeps what users have done to them, and only its vertices move.
void putVertices(Subdiv::Cage& cage, const Subdiv::Cage& from) {
    from.eachVertex([&](int32_t v) { cage.editVertex(v) = from.vertex(v); });
}

}  // namespace

template class CommandOf<SurfaceToSubdiv>;

int SurfaceToSubdiv::run() {
    std::vector<zq_face*> faces;
    for (const DagNodeInstance& surface : surfaces) MO_copy_world_faces(surface, faces);
    constexpr double kWide = 100;  // what users take for joined
    const auto shells = nurbs::stitched(faces, kWide * tolerances.apart);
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
        if (cells == made.cells && cage.vertexCount() == made.cage.vertexCount() &&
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
