#include "commands/moved_as_one.h"

#include <cmath>
#include <utility>

#include "commands/commands.h"
#include "commands/references.h"
#include "scene/look/render_info.h"
#include "scene/node.h"
#include "scene/places/instance.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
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

}  // namespace

/// False for what may change past its control points, or has no place.
bool MovedAsOne::describe(const CommandThing& thing, Thing& its) {
    if (thing.displayable || thing.cloud || thing.referenceGeometry || thing.point || thing.cage)
        return false;
    Dag_node* const node = thing.curve ? MO_cos_get_surface_node(thing.curve) : thing.node;
    const zq_surface* const surface = DAG_get_zq_surface(node);
    const zq_spline* const curve = surface ? DAG_cos_get_spline(thing.curve) : DAG_get_zq_spline(node);
    if (!node || (!surface && !curve && !DAG_is_group_type(node))) return false;
    its.record = thing.curve ? static_cast<const void*>(thing.curve) : node;
    its.shape =
        Fingerprint::of(surface, DAG_get_surface_orientation(node), DAG_get_first_trim_region(node), curve);
    its.place = DagNodeInstance(node, thing.path()).worldMatrix();
    return true;
}

std::vector<MovedAsOne::Thing> MovedAsOne::describe(const MO_Command& command) {
    std::vector<Thing> things;
    for (const MO_CmdReference* list : {command.constructors, command.targets})
        for (const MO_CmdReference* entry = list; entry; entry = entry->next)
            if (!describe(*entry, things.emplace_back())) return {};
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
