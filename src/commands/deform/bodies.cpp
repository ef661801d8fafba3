// Subdivision bodies as targets.
#include "bodies/subdiv.h"

#include <algorithm>
#include <iterator>

#include "bodies/limit_surface.h"
#include "commands/commands.h"
#include "commands/deform/deform.h"
#include "events/events.h"
#include "modelling/limit_surface.h"
#include "scene/places/instance.h"
#include "universe/universe.h"
#include "warps/cage.h"

using qxDMD::Subdiv, qxLinear::AffineMatrix, qxLinear::Point;

namespace {

/// The cage as it was. Vertices that are gone leave the record. Nothing where the node has none.
std::optional<Subdiv::Cage> cageAtRest(const DeformBody& body) {
    const Subdiv* subdiv = Subdiv::get(body.node);
    if (!subdiv) return std::nullopt;
    Subdiv::Cage cage = subdiv->getControlCage();
    for (size_t i = 0; i < body.vertices.size(); ++i)
        if (cage.hasVertex(body.vertices[i])) cage.editVertex(body.vertices[i]) = body.rest[i];
    return cage;
}

/// Its surfaces, as they were.
std::vector<qxZQ::zqCompactSurface> surfacesOf(const DeformBody& body) {
    const std::optional<Subdiv::Cage> cage = cageAtRest(body);
    std::vector<int32_t> faces;
    if (cage) cage->eachFace([&](int32_t face) { faces.push_back(face); });
    return faces.empty() ? std::vector<qxZQ::zqCompactSurface>() : qxDGA::limitSurfaces(*cage, faces);
}

/// All of its cage as it is now, or these vertices. False where one isn't there.
bool noteRest(DeformBody& body) {
    const Subdiv* subdiv = Subdiv::get(body.node);
    if (!subdiv) return false;
    const Subdiv::Cage& cage = subdiv->getControlCage();
    if (body.vertices.empty()) cage.eachVertex([&](int32_t vertex) { body.vertices.push_back(vertex); });
    body.rest.clear(), body.made.clear();
    for (const int32_t vertex : body.vertices) {
        if (!cage.hasVertex(vertex)) return false;
        body.rest.push_back(cage.vertex(vertex));
    }
    return true;
}

void forgetVertex(DeformBody& body, size_t i) {
    const auto at = static_cast<std::ptrdiff_t>(i);
    body.vertices.erase(body.vertices.begin() + at), body.rest.erase(body.rest.begin() + at);
    if (i < body.made.size()) body.made.erase(body.made.begin() + at);
}

}  // namespace

bool Deform::addBody(Dag_node* node, std::vector<int32_t> vertices) {
    DeformBody body{.node = node, .vertices = std::move(vertices)};
    if (!noteRest(body)) return false;
    bodies.push_back(std::move(body));
    return true;
}

/// Control points of their surfaces
std::vector<Point> Deform::cornersOfBodies() const {
    std::vector<Point> corners;
    for (const DeformBody& body : bodies) {
        const AffineMatrix toWorld = body.node.place().worldMatrix();
        for (const qxZQ::zqCompactSurface& surface : surfacesOf(body))
            for (size_t i = 0; i + 2 < surface.cvs.size(); i += static_cast<size_t>(surface.dimh()))
                corners.push_back(Point(&surface.cvs[i]) * toWorld);
    }
    return corners;
}

std::vector<Point> Deform::placesOfBodies() const {
    std::vector<Point> places;
    for (const DeformBody& body : bodies) {
        const AffineMatrix toWorld = body.node.place().worldMatrix();
        for (const qxZQ::zqCompactSurface& surface : surfacesOf(body)) {
            const DeformShape shape{ZqOwned<zq_surface>(surface.toZQ()), nullptr, nullptr};
            for (const Point& place : shape.places()) places.push_back(place * toWorld);
        }
    }
    return places;
}

DeformPlaces Deform::placesOfRigidBodies() const {
    DeformPlaces places;
    for (const DeformBody& body : bodies) {
        if (body.rigidGroup == 0) continue;
        const AffineMatrix toWorld = body.node.place().worldMatrix();
        for (const Point& vertex : body.rest) places[body.rigidGroup].push_back(vertex * toWorld);
    }
    return places;
}

bool Deform::moveBodies(const DeformMove& move, const DeformRigidMoves& groups) {
    std::vector<std::vector<Point>> goals;
    for (DeformBody& body : bodies) {
        const Subdiv* subdiv = Subdiv::get(body.node);
        if (!subdiv || (body.rest.empty() && !noteRest(body))) return false;
        for (size_t i = body.vertices.size(); i-- > 0;)
            if (!subdiv->getControlCage().hasVertex(body.vertices[i])) forgetVertex(body, i);

        const DagNodeInstance node = body.node;
        const AffineMatrix toWorld = node.worldMatrix(), fromWorld = node.inverseWorldMatrix();
        const auto group = groups.find(body.rigidGroup);
        const bool isWarped = move.warp && group == groups.end();
        if (!isWarped) {
            const AffineMatrix rigid = toWorld * (move.warp ? group->second : *move.rigid) * fromWorld;
            std::vector<Point>& its = goals.emplace_back(body.rest);
            for (Point& vertex : its) vertex = vertex * rigid;
            continue;
        }
        const nurbs::Warp warp = [&](std::span<Point> points) {
            for (Point& point : points) point = point * toWorld;
            if (!move.warp(points)) return false;
            for (Point& point : points) point = point * fromWorld;
            return true;
        };
        const auto plane = subdiv->getLimitSurface().findMirror();
        std::optional<qxDGA::CageMirror> mirror;
        if (plane) mirror.emplace(plane->plane, plane->tolerance);
        const auto moved =
            qxWarp::warpedCage(*cageAtRest(body), body.vertices, warp, mirror ? &*mirror : nullptr);
        if (!moved) return false;
        std::vector<Point>& its = goals.emplace_back();
        for (const int32_t vertex : body.vertices) its.push_back(moved->vertex(vertex));
    }

    // What a warp was worked out from before leaves traces far below the tolerance.
    constexpr double kTraces = 0.1;
    for (size_t k = 0; k < bodies.size(); ++k) {
        DeformBody& body = bodies[k];
        Subdiv* const subdiv = Subdiv::get(body.node);
        Subdiv::Cage cage = subdiv->getControlCage();
        const double scale = std::cbrt(std::abs(body.node.place().worldMatrix().det3x3()));
        const bool isFirst = body.made.size() != goals[k].size();
        if (isFirst) body.made = goals[k];
        bool hasChanged = false;
        for (size_t i = 0; i < goals[k].size(); ++i) {
            if (!isFirst && distance(body.made[i], goals[k][i]) * scale <= kTraces * tolerance()) continue;
            cage.editVertex(body.vertices[i]) = body.made[i] = goals[k][i];
            hasChanged = true;
        }
        if (hasChanged) subdiv->setControlCage(std::move(cage));
    }
    return true;
}

void Deform::restBodiesAgain() {
    for (DeformBody& body : bodies) {
        if (const auto rest = cageAtRest(body)) Subdiv::get(body.node)->setControlCage(*rest);
        body.made.clear();
    }
}

void Deform::takeVertices(const Dag_node* node, const VertexMove& move) {
    for (DeformBody& body : bodies)
        for (size_t i = 0; body.node.value == node && i < body.rest.size(); ++i) {
            body.rest[i] = move(body.vertices[i], body.rest[i]);
            if (i < body.made.size()) body.made[i] = move(body.vertices[i], body.made[i]);
        }
}

// ---- New numbers

void Deform::follow(const qxDMD::SubdivRemapping& remapping) {
    std::vector<DeformBody> all;
    const auto recordOf = [&](Dag_node* node, int32_t rigidGroup) -> DeformBody& {
        const auto known =
            std::ranges::find(all, node, [](const DeformBody& body) { return body.node.value; });
        return known != all.end() ? *known
                                  : all.emplace_back(DeformBody{.node = node, .rigidGroup = rigidGroup});
    };
    for (const DeformBody& body : bodies) {
        const bool hasMade = body.made.size() == body.rest.size();
        for (size_t i = 0; i < body.vertices.size(); ++i) {
            const qxDMD::SubdivRemapping::Target to =
                body.node.value == remapping.body
                    ? remapping.find(remapping.vertices, body.vertices[i])
                    : qxDMD::SubdivRemapping::Target{body.node, body.vertices[i]};
            DeformBody& its = recordOf(to.body, body.rigidGroup);
            its.vertices.push_back(to.number), its.rest.push_back(body.rest[i]);
            if (hasMade) its.made.push_back(body.made[i]);
        }
    }
    bodies = std::move(all);
}

void MO_rigs_listen() {
    MSG_connect_subdiv_remapping([](qxDMD::SubdivRemapping* remapping) {
        const Dependence* graph = VO_getDependence();
        if (!graph || remapping->vertices.empty()) return;
        const CommandsInUse inUse;
        for (Dependent* dependent :
             graph->linkedWith(remapping->body, DependenceLink::Reads, Dependence::WithAbsent)) {
            auto* command = dynamic_cast<MO_Command*>(dependent);
            if (!command || command->isFreed || command->row.number != Deform::kNumber) continue;
            static_cast<Deform&>(*command->object).follow(*remapping);
            command->object->declare();
        }
    });
}
