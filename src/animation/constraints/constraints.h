// Constraints: a node stands where another one stands, is turned as that one is, or points at it. Several on one node share it by
// their weights. The update cycle moves the nodes, each behind those that it follows.
#pragma once
#include <cstdint>
#include <set>
#include <string>
#include <vector>

#include "application/change.h"
#include "display/entities/shape_points.h"

struct Dag_node;

/// The number by which programs and animation know a constraint, beside those of scene/item_kinds.h.
inline constexpr int32_t ITEM_CONSTRAINT = 92;

enum class CN_Kind : int32_t { Point = 1, Orientation = 2, Aim = 3 };

struct MO_constraint_s {
    CN_Kind kind = CN_Kind::Point;
    Dag_node* source = nullptr;       ///< the node that follows
    Dag_node* destination = nullptr;  ///< null once it is gone for good: the goal stays as it was
    /// How many of the uv name a place on the destination: 1 on a curve, 2 on a surface, 0 for the node itself.
    int32_t parameters = 0;
    double uv[2] = {0, 0};
    DISP_HeldPlace held;  ///< the same place, which stays where it is when the shape gets other parameters
    bool isOn = true;
    double weight = 2;
    int32_t aimAxis = 0, upAxis = 1;  ///< never the same
    int32_t number = 1;               ///< among those of its node, as they were made

    // What the destination last asked for, in the world
    double place[3] = {0, 0, 0};
    double x[3] = {1, 0, 0}, y[3] = {0, 1, 0}, z[3] = {0, 0, 1};

    uint64_t age = 0;     ///< elder ones have smaller numbers
    bool isTied = false;  ///< else it waits in the history
};

template <class Io>
void fields(Io& io, MO_constraint_s& constraint) {
    io("kind", constraint.kind, ByHand);
    io("source", constraint.source, ByHand);
    io("destination", constraint.destination, ByHand);
    io("parameters", constraint.parameters, ByHand);
    io("uv", constraint.uv);
    io("held", constraint.held, ByHand);
    io("isOn", constraint.isOn);
    io("weight", constraint.weight, AtLeast(0));
    io("aimAxis", constraint.aimAxis, Range(0, 2));
    io("upAxis", constraint.upAxis, Range(0, 2));
    io("number", constraint.number, NotCopied);
    io("place", constraint.place);
    io("x", constraint.x);
    io("y", constraint.y);
    io("z", constraint.z);
    io("age", constraint.age, ByHand);
    io("isTied", constraint.isTied, ByHand);
}
/// Sends "dag_modified_constraint" for the source, which follows anew.
void announceChange(MO_constraint_s* constraint);

// ---- Making them. Undoable.

/// One that there is already between the two is answered again, unless it is tied to a place on the destination. Null for a node
/// that can't follow. What holds a joint is often the node of its handle, which then is the source.
MO_constraint_s* CN_make_constraint(CN_Kind kind, Dag_node* source, Dag_node* destination,
                                    int parameters = 0);
void CN_constraint_delete(MO_constraint_s* constraint);
/// Gives a node the same constraints, but none towards itself.
void CN_copy_constraints(const Dag_node* from, Dag_node* to);

// For files

/// A constraint as it was, with its source, kind and number. Elder ones come first. The node of a settled one follows when something
/// changes, and stays where it is until then: nodes that follow each other in a circle would go on moving.
void CN_restore_constraint(const MO_constraint_s& stored, bool isSettled);
/// It is where its constraints want it.
bool CN_is_settled(const Dag_node* node);

/// One axis makes way for the other. False for axes that there aren't, and other kinds.
bool CN_set_aim_axis(MO_constraint_s* constraint, int axis);
bool CN_set_up_axis(MO_constraint_s* constraint, int axis);

// ---- Finding them

struct CN_NewestFirst {
    bool operator()(const MO_constraint_s* a, const MO_constraint_s* b) const {
        return a->number != b->number ? a->number > b->number : a->age > b->age;
    }
};
using CN_Constraints = std::set<MO_constraint_s*, CN_NewestFirst>;

const CN_Constraints& CN_node_constraints(const Dag_node* node);
/// Those that name the node as their destination.
std::vector<MO_constraint_s*> CN_constraints_towards(const Dag_node* node);
MO_constraint_s* CN_next(const MO_constraint_s* constraint);
/// Not only placed: an orientation or aim constraint is on it.
bool CN_node_is_turned(const Dag_node* node);
/// "Aim", or "UV Point#2" for later ones that are tied to a place on something.
std::string CN_constraint_name(const MO_constraint_s* constraint);

/// A motion path lies at the node or below it. Whoever runs along it relies on its place.
bool DU_has_type17_curve_below(Dag_node* node);

// ---- Following

/// Answers what it was. Nodes that had to wait follow in the next update.
bool CN_set_enabled(bool enabled);
