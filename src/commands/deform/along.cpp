// Rigs that move as a whole: as a group that holds them, or with all that was picked.
#include <algorithm>
#include <cmath>

#include "application/undo.h"
#include "base/rounding.h"
#include "commands/commands.h"
#include "commands/deform/deform.h"
#include "commands/history.h"
#include "display/entities/displayables.h"
#include "events/events.h"
#include "nurbs/transform.h"

using qxLinear::AffineMatrix, qxLinear::Point, qxLinear::Vector;

namespace {

/// For points. They turn with nothing.
AffineMatrix placeAt(const Point& point) {
    AffineMatrix place(0.);
    place.setTranslation(point);
    return place;
}
AffineMatrix placeOf(Dag_node* node) {
    return DagNodeInstance(node).worldMatrix();
}
AffineMatrix placeOf(const DagNodeInstance& node) {
    return node.worldMatrix();
}
AffineMatrix placeOf(const MoContact& contact) {
    return contact.node() ? contact.instance().worldMatrix() : AffineMatrix();
}
AffineMatrix placeOf(const qx::Reference<qxDMD::Point>& point) {
    return placeAt(point->position());
}
AffineMatrix placeOf(const VO_Displayable* displayable) {
    Point at;
    displayable->position(at.data());
    return placeAt(at);
}

bool isSamePlace(const AffineMatrix& a, const AffineMatrix& b) {
    const double reach = 1 + Vector(a.translation()).length();
    for (const int i : {0, 1, 2})
        if (!((a.axis(i) - b.axis(i)).length() <= qx::kNothing * std::max(1.0, a.axis(i).length())))
            return false;
    return distance(a.translation(), b.translation()) <= qx::kNothing * reach;
}

}  // namespace

/// Calls `visit(thing)` with all that it reads, and with its bodies.
template <class Visit>
static void eachRead(const Deform& deform, const Visit& visit) {
    command_fields::eachThingOf(const_cast<Deform&>(deform), [&]<class T>(const T& thing) {
        if constexpr (command_fields::isInput<T>) visit(thing.value);
    });
    for (Dag_node* body : deform.bodies) visit(body);
}

std::vector<AffineMatrix> Deform::currentPlaces() const {
    std::vector<AffineMatrix> now;
    eachRead(*this, [&](const auto& thing) { now.push_back(placeOf(thing)); });
    return now;
}

void Deform::goAlong() {
    std::vector<AffineMatrix> now = currentPlaces();
    const std::vector<AffineMatrix> before = std::exchange(places, std::move(now));
    if (before.empty()) settleDrivers();
    if (before.size() != places.size()) return;
    const auto from = std::ranges::find_if(before, &AffineMatrix::isInvertible);
    if (from == before.end()) return;
    const AffineMatrix move = *from->inverse() * places[from - before.begin()];
    if (!move.isInvertible() || isSamePlace(move, AffineMatrix())) return;
    for (size_t i = 0; i < before.size(); ++i)
        if (!isSamePlace(before[i] * move, places[i])) return;
    moveRest(move);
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
    const std::optional<AffineMatrix> back = move.inverse();
    size_t i = 0;
    eachRead(*this, [&](const auto& thing) {
        if (i < places.size() && CommandThing(thing).node == node)
            places[i] = back ? *back * places[i] : AffineMatrix(0.);
        ++i;
    });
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
