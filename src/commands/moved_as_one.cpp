#include "commands/moved_as_one.h"

#include <cmath>
#include <unordered_map>
#include <utility>

#include "commands/commands.h"
#include "commands/references.h"
#include "scene/look/render_info.h"
#include "scene/node.h"
#include "scene/places/instance.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "scene/shapes/waiting_curves.h"
#include "shapes/fingerprint.h"

using qxLinear::AffineMatrix;

namespace {

constexpr double kStill = 1e-9;  // what going through the matrices of groups leaves

/// Sizes and sides stay as they are.
bool isRigid(const AffineMatrix& move) {
    for (int i = 0; i < 3; ++i)
        for (int j = 0; j < 3; ++j)
            if (std::abs(dot(move.axis(i), move.axis(j)) - (i == j)) > kStill) return false;
    return move.det3x3() > 0;
}

/// Without trims, of which there may be thousands: who reads those is told when they change.
uint64_t shapeOf(const Dag_node* node) {
    return Fingerprint::of(DAG_get_zq_surface(node), DAG_get_surface_orientation(node),
                           DAG_get_zq_spline(node));
}

}  // namespace

/// Without what a curve lies on. False for what may change past its control points, or has no place.
bool MovedAsOne::describe(const CommandThing& thing, Thing& its) {
    if (thing.displayable || thing.cloud || thing.referenceGeometry || thing.point || thing.cage)
        return false;
    Dag_node* const node = thing.curve ? MO_cos_get_surface_node(thing.curve) : thing.node;
    if (!node || (!DAG_get_zq_surface(node) && !DAG_get_zq_spline(node) && !DAG_is_group_type(node)))
        return false;
    its.record = thing.curve ? static_cast<const void*>(thing.curve) : node;
    its.shape = thing.curve
                    ? Fingerprint::of(DAG_cos_get_spline(thing.curve), DAG_is_curve_waiting(thing.curve),
                                      DAG_is_ground_inside(thing.curve) == true)
                    : shapeOf(node);
    its.place = DagNodeInstance(node, thing.path()).worldMatrix();
    return true;
}

std::vector<MovedAsOne::Thing> MovedAsOne::describe(const MO_Command& command) {
    std::vector<Thing> things;
    std::unordered_map<const Dag_node*, uint64_t> grounds;  // thousands of curves may lie on one
    for (const MO_CmdReference* list : {command.constructors, command.targets})
        for (const MO_CmdReference* entry = list; entry; entry = entry->next) {
            Thing& its = things.emplace_back();
            if (!describe(*entry, its)) return {};
            if (!entry->curve) continue;
            const Dag_node* const ground = MO_cos_get_surface_node(entry->curve);
            const auto [known, isNew] = grounds.try_emplace(ground);
            if (isNew) known->second = shapeOf(ground);
            its.shape = Fingerprint::of(its.shape, known->second);
        }
    return things;
}

void MovedAsOne::note(const MO_Command& command) {
    m_things = command.object->isSameAnywhere() ? describe(command) : std::vector<Thing>();
    m_moved = {};
}

std::optional<AffineMatrix> MovedAsOne::follow(const MO_Command& command) {
    if (m_things.empty() || !command.object->isSameAnywhere()) return {};
    const std::vector<Thing> now = describe(command);
    const auto back = m_things[0].place.inverse();
    if (now.size() != m_things.size() || !back) return {};
    const AffineMatrix move = *back * now[0].place;
    // Somebody wants it to run where nothing has moved.
    if (!isRigid(move) || equivalent(move, m_moved, kStill)) return {};
    for (size_t i = 0; i < now.size(); ++i)
        if (now[i].record != m_things[i].record || now[i].shape != m_things[i].shape ||
            !equivalent(m_things[i].place * move, now[i].place, kStill))
            return {};
    return *std::exchange(m_moved, move).inverse() * move;
}
