// Subdivision bodies as targets.
#include "bodies/subdiv.h"

#include <algorithm>

#include "commands/deform/deform.h"
#include "scene/places/instance.h"
#include "warps/cage.h"

using qxDMD::Subdiv, qxLinear::AffineMatrix, qxLinear::Point;

namespace {

/// The cage as it was, where it still has the same vertices.
std::optional<Subdiv::Cage> cageAtRest(const Subdiv& body, const DeformBody& rest) {
    Subdiv::Cage cage = body.getControlCage();
    for (size_t i = 0; i < rest.vertices.size(); ++i) {
        if (!cage.hasVertex(rest.vertices[i]) || i >= rest.rest.size()) return std::nullopt;
        cage.editVertex(rest.vertices[i]) = rest.rest[i];
    }
    return cage;
}

}  // namespace

bool Deform::addBody(Dag_node* node, std::vector<int32_t> vertices) {
    const Subdiv* body = Subdiv::get(node);
    if (!body) return false;
    const Subdiv::Cage& cage = body->getControlCage();
    if (vertices.empty()) cage.eachVertex([&](int32_t vertex) { vertices.push_back(vertex); });
    DeformBody rest{std::move(vertices)};
    for (const int32_t vertex : rest.vertices) {
        if (!cage.hasVertex(vertex)) return false;
        rest.rest.push_back(cage.vertex(vertex));
    }
    bodies.emplace_back(node), restBodies.push_back(std::move(rest));
    return true;
}

bool Deform::moveBodies(const DeformMove& move) {
    std::vector<Subdiv::Cage> cages;
    for (size_t i = 0; i < bodies.size(); ++i) {
        const Subdiv* body = Subdiv::get(bodies[i]);
        const std::optional<Subdiv::Cage> rest = body ? cageAtRest(*body, restBodies[i]) : std::nullopt;
        if (!rest) return false;
        const DagNodeInstance node(bodies[i]);
        const AffineMatrix toWorld = node.worldMatrix(), fromWorld = node.inverseWorldMatrix();
        const nurbs::Warp warp = [&](std::span<Point> points) {
            for (Point& point : points) point = point * toWorld;
            if (move.warp && !move.warp(points)) return false;
            for (Point& point : points) point = (move.warp ? point : point * *move.rigid) * fromWorld;
            return true;
        };
        const std::optional<Subdiv::Cage> moved = qxWarp::warpedCage(*rest, restBodies[i].vertices, warp);
        if (!moved) return false;
        cages.push_back(*moved);
    }
    for (size_t i = 0; i < bodies.size(); ++i) Subdiv::get(bodies[i])->setControlCage(cages[i]);
    return true;
}

void Deform::restBodiesAgain() {
    for (size_t i = 0; i < bodies.size(); ++i)
        if (Subdiv* body = Subdiv::get(bodies[i]))
            if (const auto rest = cageAtRest(*body, restBodies[i])) body->setControlCage(*rest);
}
