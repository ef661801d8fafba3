#include "commands/subdiv/surface_to_subdiv.h"

#include <algorithm>
#include <numeric>
#include <optional>

#include "base/rounding.h"
#include "bodies/subdiv.h"
#include "commands/registry.h"
#include "commands/subdiv/cage_command.h"
#include "geometry/trims/faces_by_stage.h"
#include "geometry/world_copies.h"
#include "modelling/cage_match.h"
#include "modelling/cage_shapes.h"
#include "nurbs/faces/faces.h"
#include "nurbs/faces/stitch.h"
#include "nurbs/rings.h"
#include "nurbs/surfaces/surfaces.h"
#include "scene/edits.h"
#include "scene/places/drawn_space.h"
#include "scene/shapes/surface_curves.h"
#include "shapes/faces.h"
#include "warps/drivers.h"

using qxDMD::Subdiv;
using qxLinear::AffineMatrix, qxLinear::Point;

namespace {

const CommandRow row(SurfaceToSubdiv::kNumber, kRunsWhenTrimmed | kRunsWhenUntrimmed | kFollowsOpposite,
                     makeCommand<SurfaceToSubdiv>);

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

void SurfaceToSubdiv::noteNew() {
    const Subdiv::Cage& cage = Subdiv::get(body)->getControlCage();
    std::vector<int32_t> all(size_t(cage.vertexEnd()));
    std::iota(all.begin(), all.end(), 0);
    note(cage, all);
}

/// Of all surfaces since the last run; the identity where they went different ways.
AffineMatrix SurfaceToSubdiv::commonMove() const {
    std::optional<AffineMatrix> move;
    for (size_t i = 0; i < surfaces.size() && surfaces.size() == made.surfaces.size(); ++i) {
        const auto back = made.surfaces[i].inverse();
        if (!back) return {};
        const AffineMatrix its = *back * MO_drawn_to_world(surfaces[i]);
        if (move && !equivalent(*move, its, qx::kNothing)) return {};
        move = its;
    }
    return move.value_or(AffineMatrix());
}

/// `numbers`: the vertex of the made cage for each of the body's.
void SurfaceToSubdiv::note(const Subdiv::Cage& now, std::span<const int32_t> numbers) {
    const AffineMatrix asDrawn = *MO_drawn_to_own(body).inverse();
    made = {{}, MO_drawn_to_world(DagNodeInstance(body)), {}};
    for (const int32_t v : numbers)
        made.vertices.push_back(v == qxGeom::kNone ? Point() : now.vertex(v) * asDrawn);
    for (const DagNodeInstance& surface : surfaces) made.surfaces.push_back(MO_drawn_to_world(surface));
}

/// The body keeps its parts, and what others have done to them, where the surfaces need the same squares. `now` is in the body's own space.
bool SurfaceToSubdiv::takeAlong(Subdiv& old, const Subdiv::Cage& now) {
    Subdiv::Cage cage = old.getControlCage();
    const AffineMatrix toOwn = MO_drawn_to_own(body);
    const AffineMatrix move =
        *toOwn.inverse() * made.body * commonMove() * DagNodeInstance(body).inverseWorldMatrix();
    std::vector<Point> before(size_t(cage.vertexEnd())), expected = before;
    const bool isKnown = made.vertices.size() == before.size();
    // Users may have deleted some of its faces.
    const bool mayBeSame =
        isKnown ? now.vertexCount() == int32_t(before.size()) : now.faceCount() == cage.faceCount();
    if (!mayBeSame) return false;
    cage.eachVertex([&](int32_t v) {
        before[v] = isKnown ? made.vertices[v] * toOwn : cage.vertex(v);
        expected[v] = isKnown ? before[v] * move : before[v];
    });
    qxDGA::CageMatch found = qxDGA::matchCages(cage, expected, now);
    Subdiv::Cage turned = cage;
    qxDGD::turnCageRound(turned);
    if (auto other = qxDGA::matchCages(turned, expected, now); other.away2 < found.away2)
        found = std::move(other), cage = std::move(turned);
    if (!found) return false;
    const std::vector<int32_t>& match = found.vertices;

    // What was moved aside goes along with the faces around it.
    std::vector<AffineMatrix> turns(before.size());
    cage.eachVertex([&](int32_t v) {
        std::vector<Point> from, to;
        cage.eachFrom(v, [&](int32_t e) {
            cage.eachSide(cage.faceOf(e), [&](int32_t side) {
                from.push_back(expected[cage.from(side)]), to.push_back(now.vertex(match[cage.from(side)]));
            });
        });
        if (!from.empty()) turns[v] = qxWarp::nearestRigid(from, to);
    });
    const VertexMove take = [&](int32_t v, const Point& place) {
        if (!cage.hasVertex(v) || match[v] == qxGeom::kNone) return place;
        const double size = qxLinear::Vector(place).length();
        const bool isOwn = distance(place, before[v]) <= qx::kNothing * size;
        return isOwn ? now.vertex(match[v]) : place * move * turns[v];
    };
    MO_tell_vertices_taken(old, take);
    cage.eachVertex([&](int32_t v) { cage.editVertex(v) = take(v, cage.vertex(v)); });
    old.setControlCage(std::move(cage));
    note(now, match);
    return true;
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

    std::vector<Point> places;
    for (const auto& corner : corners) places.push_back((*corner)->position());
    qxDGA::FaceCageTask task{.corners = places, .tolerance = tolerance, .mostCells = mostCells};
    if (star) task.star = (**star)->position();
    qxDGA::FaceCage found = qxDGA::cageOnFaces(shells[0]->first, task);
    if (found.cells.empty()) return kNoCage;

    if (Subdiv* old = Subdiv::get(body)) {
        const AffineMatrix toBody = DagNodeInstance(body).inverseWorldMatrix();
        found.cage.eachVertex([&](int32_t v) { found.cage.editVertex(v) = found.cage.vertex(v) * toBody; });
        if (!takeAlong(*old, found.cage)) {
            old->setControlCage(found.cage);
            noteNew();
        }
    } else {
        Subdiv* created = qxDMD::createSubdiv(found.cage);
        if (!created) return kNoCage;
        DAG_set_name(created->dagNode(), "subdiv");
        showNew(body, created->dagNode());
        noteNew();
    }
    cells = std::move(found.cells);
    deviation = found.deviation;
    return found.status == qxDGA::FaceCageStatus::TooFar ? kTooFar : 0;
}
