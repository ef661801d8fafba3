/*
 * Keeps commands on subdivision cages in step with cages that others change too. CageMoves holds,
 * for each vertex of the parts, its start and the place where the command last put it: begin sorts
 * out whether it has been moved since, finish writes the new places, restore puts the starts back.
 * Handlers connected by MO_cage_users_listen run when parts are renumbered, a body is deleted, or
 * an undo or redo ends; the first two find the commands concerned through the dependence graph.
 */
#include "commands/subdiv/cage_command.h"

#include <utility>

#include "application/undo.h"
#include "base/rounding.h"
#include "bodies/limit_surface.h"
#include "bodies/subdiv_edits.h"
#include "commands/command.h"
#include "commands/commands.h"
#include "commands/deform/deform.h"
#include "commands/recording.h"
#include "events/events.h"
#include "modelling/cage_shapes.h"
#include "universe/universe.h"

using qxDMD::CageParts;
using qxDMD::Subdiv;

namespace {

/// But for a rounding, as by who keeps the cage symmetric
bool isSamePlace(const qxLinear::Point& a, const qxLinear::Point& b) {
    // The tolerance grows with the distance from the origin; two points at the origin itself still
    // pass, as equality counts.
    return distance(a, b) <= qx::kNothing * (qxLinear::Vector(a).length() + qxLinear::Vector(b).length());
}

}  // namespace

void CageMoves::begin(CageParts& parts, const Subdiv::Cage& cage) {
    size_t kept = 0;
    // Lists of other lengths, as after restore has emptied them, hold nothing to go by, so starts
    // are taken afresh from the cage.
    const bool isNew = starts.size() != parts.vertices.size() || places.size() != starts.size();
    if (isNew) starts.resize(parts.vertices.size()), places.resize(parts.vertices.size());
    for (size_t i = 0; i < parts.vertices.size(); ++i) {
        const int32_t v = parts.vertices[i];
        if (!cage.hasVertex(v)) continue;
        // Where the cage still has the vertex at its last place, the old start holds. With start 0
        // and place 5, a cage at 5 leaves the start 0; a cage at 7 makes it 7.
        const bool wasMoved = isNew || !isSamePlace(places[i], cage.vertex(v));
        starts[kept] = wasMoved ? cage.vertex(v) : starts[i];
        places[kept] = cage.vertex(v);
        // Closes the gaps in place: kept is never ahead of i, so no entry is overwritten before it
        // is read.
        parts.vertices[kept++] = v;
    }
    parts.vertices.resize(kept);
    starts.resize(kept);
    places.resize(kept);
}

namespace {

/// Where a vertex was that has moved with all others. If it is there it gets the very numbers: else a rounding would count as an edit.
qxLinear::Point movedAlong(const qxLinear::Point& place, const qxLinear::AffineMatrix& matrix,
                           const Subdiv::Cage& cage, int32_t vertex) {
    const qxLinear::Point moved = place * matrix;
    if (!cage.hasVertex(vertex)) return moved;
    const qxLinear::Point& now = cage.vertex(vertex);
    return isSamePlace(moved, now) ? now : moved;
}

}  // namespace

Subdiv::Cage MO_moved_with_cage(Subdiv::Cage before, const qxLinear::AffineMatrix& matrix,
                                const Subdiv& body) {
    Subdiv::Cage cage = before;
    qxDGD::placeCage(cage, matrix);
    before.eachVertex([&](int32_t v) {
        // Read from before, as cage has been moved already.
        cage.editVertex(v) = movedAlong(before.vertex(v), matrix, body.getControlCage(), v);
    });
    return cage;
}

void CageMoves::move(const CageParts& parts, const qxLinear::AffineMatrix& matrix) {
    const Subdiv* body = Subdiv::get(parts.body);
    for (size_t i = 0; body && i < places.size() && i < parts.vertices.size(); ++i) {
        starts[i] = starts[i] * matrix;
        // restore compares places exactly, so a place off by a rounding would leave its vertex
        // behind on undo.
        places[i] = movedAlong(places[i], matrix, body->getControlCage(), parts.vertices[i]);
    }
}

void CageMoves::move(const CageParts& parts, const VertexMove& move) {
    for (size_t i = 0; i < places.size() && i < parts.vertices.size(); ++i)
        for (qxLinear::Point* place : {&starts[i], &places[i]}) *place = move(parts.vertices[i], *place);
}

// The cage is a copy with the starts put in, so the limit points are those from before the
// command's own move. begin must have run, and the body must exist.
std::vector<qxLinear::Point> CageMoves::limitStarts(const CageParts& parts, Subdiv::Cage cage) const {
    for (size_t i = 0; i < starts.size(); ++i) cage.editVertex(parts.vertices[i]) = starts[i];
    return Subdiv::get(parts.body)->getLimitSurface().limitPoints(cage, parts.vertices);
}

bool CageMoves::finish(const CageParts& parts, std::span<const qxLinear::Point> targets, bool moveLimit) {
    Subdiv* body = Subdiv::get(parts.body);
    Subdiv::Cage cage = body->getControlCage();
    // Limit points are moved from the starts, not from the last result, so repeated runs don't add
    // up.
    for (size_t i = 0; i < starts.size(); ++i)
        cage.editVertex(parts.vertices[i]) = moveLimit ? starts[i] : targets[i];
    // Fails before places or the body are touched.
    if (moveLimit && !body->getLimitSurface().moveLimitPoints(cage, parts.vertices, targets)) return false;
    bool hasMoved = false;
    for (size_t i = 0; i < places.size(); ++i) {
        // Read back from the cage, since with moveLimit the vertices don't go to the targets
        // themselves.
        const qxLinear::Point& place = cage.vertex(parts.vertices[i]);
        hasMoved |= (place - places[i]).length() > 0;
        places[i] = place;
    }
    if (hasMoved) body->setControlCage(std::move(cage));
    return true;
}

void CageMoves::restore(const CageParts& parts) {
    Subdiv* body = Subdiv::get(parts.body);
    if (!body || starts.size() != parts.vertices.size() || places.size() != starts.size()) return;
    Subdiv::Cage cage = body->getControlCage();
    bool hasMoved = false;
    for (size_t i = 0; i < starts.size(); ++i) {
        const int32_t v = parts.vertices[i];
        // Compared exactly: a vertex that has been moved elsewhere since keeps its place.
        if (!cage.hasVertex(v) || cage.vertex(v) != places[i] || starts[i] == places[i]) continue;
        cage.editVertex(v) = starts[i], hasMoved = true;
    }
    if (hasMoved) body->setControlCage(std::move(cage));
    *this = {};
}

namespace {

std::vector<std::shared_ptr<Dependent*>> renumbered;  ///< by the undo or redo that is at work

// Takes null as well: dynamic_cast gives null for it. Freed commands and those of other kinds give
// null too.
CageUser* userOf(Dependent* dependent) {
    auto* command = dynamic_cast<MO_Command*>(dependent);
    return command && !command->isFreed ? dynamic_cast<CageUser*>(command->object.get()) : nullptr;
}

void partsRenumbered(qxDMD::SubdivRemapping* remapping) {
    const Subdiv* body = Subdiv::get(remapping->body);
    const Dependence* graph = VO_getDependence();
    if (!body || !graph) return;
    const CommandsInUse inUse;
    std::vector<Dependent*> all = graph->linkedWith(body, DependenceLink::Reads, Dependence::WithAbsent);
    const std::vector<Dependent*> makers =
        graph->linkedWith(remapping->body, DependenceLink::Makes, Dependence::WithAbsent);
    all.insert(all.end(), makers.begin(), makers.end());
    for (Dependent* dependent : all) {
        CageUser* const user = userOf(dependent);
        if (!user) continue;
        auto* command = static_cast<MO_Command*>(dependent);
        if (VO_undo_is_active()) renumbered.push_back(command->handle());
        // Before follow, while the parts still have their old numbers and body.
        if (remapping->moved) user->onCageMoved(remapping->body, *remapping->moved);
        // follow has changed the parts, so what the command declares is renewed; one that can't
        // follow is deleted, except while an undo is at work.
        if (user->follow(*remapping)) {
            command->object->declare();
        } else if (!VO_undo_is_active() && !command->isDeleted) {
            MO_cmd_delete(command);
        }
    }
}

void replayed(int, bool hasEnded) {
    if (!hasEnded) return;
    // The list is emptied before the calls, so the next undo begins with none of these.
    for (const auto& handle : std::exchange(renumbered, {}))
        if (CageUser* user = userOf(*handle)) user->onReplayed();
}

void bodyDeleted(int, Dag_node* node) {
    // While an undo is at work the body counts as null, and nothing is deleted.
    const Subdiv* body = VO_undo_is_active() ? nullptr : Subdiv::get(node);
    const Dependence* graph = VO_getDependence();
    if (!body || !graph) return;
    const CommandsInUse inUse;
    for (Dependent* dependent : graph->linkedWith(body, DependenceLink::Reads))
        if (auto* command = dynamic_cast<MO_Command*>(dependent); command && !command->isFreed)
            if (!command->object->onDagDeleted(node)) MO_cmd_delete(command);
}

}  // namespace

void MO_tell_vertices_taken(const Subdiv& body, const VertexMove& move) {
    const Dependence* graph = VO_getDependence();
    if (!graph) return;
    const CommandsInUse inUse;
    const auto tell = [&](const void* thing, const auto& take) {
        for (Dependent* dependent : graph->linkedWith(thing, DependenceLink::Reads)) {
            auto* command = dynamic_cast<MO_Command*>(dependent);
            if (!command || command->isFreed) continue;
            const CommandRecorder recorder(*command);
            take(command->object.get());
        }
    };
    tell(&body, [&](BaseCommand* object) {
        if (auto* user = dynamic_cast<CageUser*>(object)) user->onVerticesTaken(move);
    });
    // Deforms are looked up by the node, not by the body, hence the second round.
    tell(body.dagNode(), [&](BaseCommand* object) {
        if (auto* rig = dynamic_cast<Deform*>(object)) rig->takeVertices(body.dagNode(), move);
    });
}

void MO_cage_users_listen() {
    MSG_connect_subdiv_remapping(partsRenumbered);
    MSG_connect_undo_called(replayed);
    MSG_connect_redo_called(replayed);
    MSG_connect_dag_deleted(bodyDeleted);
}
