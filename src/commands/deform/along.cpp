// Rigs that move as a whole: as a group that holds them, or with all that was picked.
#include <algorithm>
#include <cmath>
#include <numeric>

#include "application/tolerances.h"
#include "application/undo.h"
#include "commands/commands.h"
#include "commands/deform/deform.h"
#include "commands/history.h"
#include "display/entities/displayables.h"
#include "events/events.h"
#include "geometry/meshes/meshes.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/transform.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/polysets.h"
#include "warps/drivers.h"

using qxLinear::AffineMatrix, qxLinear::Point, qxLinear::Vector;

namespace {

DeformPlace placeOf(const DagNodeInstance& node) {
    DeformPlace place{node.worldMatrix()};
    if (const zq_surface* surface = node.isSurface() ? DAG_get_zq_surface(node.node()) : nullptr) {
        for (const double u : {surface->u.start(), surface->u.end()})
            for (const double v : {surface->v.start(), surface->v.end()})
                place.marks.push_back(nurbs::pointAt(*surface, u, v));
    } else if (const zq_spline* curve = DAG_get_zq_spline(node.node())) {
        for (const double t : {curve->start(), std::midpoint(curve->start(), curve->end()), curve->end()})
            place.marks.push_back(nurbs::pointAt(*curve, t));
    } else if (node.hasMesh()) {
        const auto& vertices = DAG_get_mesh(node.node())->mesh.vertices;
        constexpr size_t kParts = 3;
        for (size_t i = 0; i <= kParts && !vertices.empty(); ++i)
            place.marks.emplace_back(vertices[(vertices.size() - 1) * i / kParts].data());
    }
    for (Point& mark : place.marks) mark = mark * place.matrix;
    return place;
}
DeformPlace placeOf(const MoContact& contact) {
    DeformPlace place;
    if (contact.node()) place.matrix = contact.instance().worldMatrix();
    if (const zq_spline* curve = contact.xyzCurve(true))
        for (const double t : {curve->start(), std::midpoint(curve->start(), curve->end()), curve->end()})
            place.marks.push_back(nurbs::pointAt(*curve, t));
    return place;
}
DeformPlace placeOf(const qx::Reference<qxDMD::Point>& point) {
    return {.marks = {point->position()}};
}
DeformPlace placeOf(const VO_Displayable* displayable) {
    Point at;
    displayable->position(at.data());
    return {.marks = {at}};
}
DeformPlace placeOf(Dag_node* body, const DeformBody& rest) {
    DeformPlace place{DagNodeInstance(body).worldMatrix()};
    constexpr size_t kParts = 3;
    for (size_t i = 0; i <= kParts && !rest.rest.empty(); ++i)
        place.marks.push_back(rest.rest[(rest.rest.size() - 1) * i / kParts] * place.matrix);
    return place;
}

/// What may have moved all: that of the first node that has moved, or else what brings the marks together.
AffineMatrix moveBetween(const std::vector<DeformPlace>& before, const std::vector<DeformPlace>& now) {
    std::vector<Point> from, to;
    for (size_t i = 0; i < before.size(); ++i) {
        if (const auto back = before[i].matrix.inverse(); back && !(before[i].matrix == now[i].matrix))
            return *back * now[i].matrix;
        from.insert(from.end(), before[i].marks.begin(), before[i].marks.end());
        to.insert(to.end(), now[i].marks.begin(), now[i].marks.end());
    }
    return from == to || from.size() != to.size() ? AffineMatrix() : qxWarp::nearestRigid(from, to);
}

/// All marks have gone along, but for how closely commands work, which is nothing beside the move.
bool hasMovedAll(const AffineMatrix& move, const std::vector<DeformPlace>& before,
                 const std::vector<DeformPlace>& now) {
    constexpr double kBesideMove = 1e-4;
    double way = 0, off = 0;
    for (size_t i = 0; i < before.size(); ++i) {
        if (before[i].marks.size() != now[i].marks.size()) return false;
        for (size_t k = 0; k < before[i].marks.size(); ++k) {
            way = std::max(way, distance(before[i].marks[k], now[i].marks[k]));
            off = std::max(off, distance(before[i].marks[k] * move, now[i].marks[k]));
        }
    }
    return way > 0 && off <= std::min(kBesideMove * way, get_max_continuity_gap());
}

}  // namespace

std::vector<DeformPlace> Deform::currentPlaces() const {
    std::vector<DeformPlace> now;
    command_fields::eachThingOf(self(), [&]<class T>(const T& thing) {
        if constexpr (command_fields::isInput<T>) now.push_back(placeOf(thing.value));
    });
    for (size_t i = 0; i < bodies.size(); ++i) now.push_back(placeOf(bodies[i], restBodies[i]));
    return now;
}

void Deform::goAlong() {
    const std::vector<DeformPlace> before = std::exchange(places, currentPlaces());
    if (before.empty()) settleDrivers();
    if (before.size() != places.size()) return;
    const AffineMatrix move = moveBetween(before, places);
    if (move.isInvertible() && hasMovedAll(move, before, places)) moveRest(move);
}

void Deform::moveRest(const AffineMatrix& move) {
    if (restPlane.isInvertible()) {
        // Its axes stay 1 long and right-handed; z still leads to the side that was up.
        const Vector x = restPlane.axis(0) * move, up = restPlane.axis(2) * move;
        Vector z = cross(x, restPlane.axis(1) * move);
        if (dot(z, up) < 0) z = -z;
        const qxLinear::Normal along(x), across(z);
        restPlane.setFrame(restPlane.translation() * move, along, cross<double>(across, along), across);
    }
    if (restAxis) {
        ZqOwned<zq_spline> moved(zq_bs_copy(restAxis.get()));
        double rows[4][4];
        move.get(rows);
        zq_transform(moved.get(), rows);
        restAxis = std::move(moved);
    }
    lattice.place = lattice.place * move;
    for (Vector& vertex : lattice.moves) vertex = vertex * move;
    driverSpace = driverSpace * move;
}

void Deform::onContentsMoved(const Dag_node* node, const AffineMatrix& move) {
    // What was a mirror image by its place is one by its shape now: see `placementOn`.
    const auto isGoal = [=](const auto& inputs) { return !inputs.empty() && inputs[0]->node() == node; };
    if (move.det3x3() < 0 && (isGoal(axis) || isGoal(onto))) {
        placement.across = -placement.across, placement.turn = -placement.turn;
        for (DeformTurn& turn : twist) turn.angle = -turn.angle;
    }
    for (size_t k = 0; k < bodies.size() && k < restBodies.size(); ++k)
        if (bodies[k] == node)
            for (Point& vertex : restBodies[k].rest) vertex = vertex * move;
}

void MO_rigs_listen() {
    MSG_connect_dag_apply_transform([](int, Dag_node* node, const double matrix[4][4]) {
        if (VO_undo_is_active()) return;
        const CommandsInUse inUse;
        for (const NodeUse use : {NodeUse::Read, NodeUse::Made})
            for (MO_Command* command : MO_cmd_users(node, use))
                if (command->row.number == Deform::kNumber)
                    MO_cmd_edit(command, [&](BaseCommand& object) {
                        static_cast<Deform&>(object).onContentsMoved(node, AffineMatrix(matrix));
                        return true;
                    });
    });
}
