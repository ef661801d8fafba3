#include "commands/editors/kept_rows.h"

#include <algorithm>
#include <cmath>

#include "commands/commands.h"
#include "commands/editors/object_symmetric.h"
#include "commands/editors/symmetric_align.h"
#include "commands/history.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/surfaces/surfaces.h"
#include "nurbs/transform.h"
#include "shapes/joints/pulled_legs.h"

namespace {

/// Those that join the node's edges, and were there before.
template <class Visit>
void eachElder(const Dag_node* node, const MO_Command* command, Visit visit) {
    for (const MO_Command* other : MO_cmd_users(node, NodeUse::Made)) {
        if (other == command || (command && other->age() > command->age())) continue;
        if (const auto* const keeper = dynamic_cast<const KeepsRows*>(other->object.get()))
            visit(*keeper, *other);
    }
}

}  // namespace

int MO_rows_kept_before(const Dag_node* node, const MO_Command* command, bool acrossV,
                        std::span<const SurfaceEdge> own) {
    int count = 0;
    eachElder(node, command, [&](const KeepsRows& keeper, const MO_Command&) {
        for (const JoinedRows& its : keeper.rowsKept(node)) {
            const auto isIts = [&](const SurfaceEdge& edge) {
                return edge.constantV == its.edge.constantV && edge.atEnd == its.edge.atEnd;
            };
            if (its.edge.constantV == acrossV && std::ranges::none_of(own, isIts))
                count += static_cast<int>(its.order) + 1 + its.calmRows;
        }
    });
    return count;
}

std::vector<JoinedRows> MO_rows_of_elders(const Dag_node* node, const MO_Command* command) {
    std::vector<JoinedRows> all;
    eachElder(node, command, [&](const KeepsRows& keeper, const MO_Command&) {
        const std::vector<JoinedRows> rows = keeper.rowsKept(node);
        all.insert(all.end(), rows.begin(), rows.end());
    });
    return all;
}

/// Who stays off tells so himself.
ElderJoints::ElderJoints(const Dag_node* node, const MO_Command* command, const zq_surface& inWorld)
    : m_tolerances{HUGE_VAL, HUGE_VAL, HUGE_VAL, HUGE_VAL} {
    eachElder(node, command, [&](const KeepsRows& keeper, const MO_Command& other) {
        if (other.status != 0) return;
        const std::vector<JointTask> joints = keeper.jointsKept(node, inWorld);
        if (joints.empty()) return;
        m_tasks.insert(m_tasks.end(), joints.begin(), joints.end());
        const std::vector<JoinedRows> rows = keeper.rowsKept(node);
        m_rows.insert(m_rows.end(), rows.begin(), rows.end());
        const JointDeviation its = keeper.tolerancesKept();
        m_tolerances = {std::min(m_tolerances.gap, its.gap), std::min(m_tolerances.angle, its.angle),
                        std::min(m_tolerances.curvature, its.curvature),
                        std::min(m_tolerances.change, its.change)};
    });
}

bool ElderJoints::areMet(const zq_surface& inWorld) const {
    return std::ranges::all_of(
        m_tasks, [&](const JointTask& joint) { return MO_is_joint_met(inWorld, joint, m_tolerances); });
}

void ElderJoints::join(zq_surface& inWorld) const {
    alignEdges(inWorld, m_tasks, m_tolerances, 0);
}

bool MO_is_joint_met(const zq_surface& inWorld, const JointTask& joint, const JointDeviation& tolerances) {
    const JointDeviation left = measureJoint(inWorld, joint.edge, joint.joint);
    return left.gap <= tolerances.gap &&
           (joint.order < JointOrder::Tangent || left.angle <= tolerances.angle) &&
           (joint.order < JointOrder::Curvature || left.curvature <= tolerances.curvature) &&
           (joint.order < JointOrder::Change || left.change <= tolerances.change);
}

static bool isSymmetry(const MO_Command& command) {
    return command.row.number == ObjectSymmetric::kNumber || command.row.number == SymmetricAlign::kNumber;
}

/// Null where none keeps the node symmetric.
static const MO_Command* lastSymmetry(const Dag_node* node) {
    const MO_Command* last = nullptr;
    for (const MO_Command* each : MO_cmd_users(node, NodeUse::Made))
        if (isSymmetry(*each) && (!last || each->age() > last->age())) last = each;
    return last;
}

/// The node's surface as the last one has left it that goes on from what the command has joined. Null where there is none.
static const zq_surface* leftByLaterJoint(const Dag_node* node, const MO_Command* command) {
    if (!command) return nullptr;  // it comes last
    const zq_surface* left = nullptr;
    const MO_Command* last = command;
    for (const MO_Command* each : MO_cmd_users(node, NodeUse::Made)) {
        const auto* const keeper = dynamic_cast<const KeepsRows*>(each->object.get());
        const zq_surface* const its =
            keeper && each->age() > last->age() ? keeper->surfaceLeft(node) : nullptr;
        if (its) left = its, last = each;
    }
    return left;
}

void MO_forget_later_commands(const MO_Command* command, const DagNodeInstance& whose, zq_surface& now,
                              const zq_surface& joined, const zq_surface& free,
                              std::span<const JoinedRows> rows) {
    const MO_Command* const last = lastSymmetry(whose.node());  // it comes behind all joints
    if (!last) {
        const zq_surface* const left = leftByLaterJoint(whose.node(), command);
        if (left) forgetEditsOfOther(now, *left, HUGE_VAL, joined, free, rows);
        return;
    }
    if (const auto* const half = dynamic_cast<const SymmetricAlign*>(last->object.get())) {
        const StoodUpright* const its = half->changed.find(whose);
        if (its && its->after) forgetEditsOfOther(now, *its->after, HUGE_VAL, joined, free, rows);
        return;
    }
    // Joints are symmetric but for their last digits. What lies farther off is what a user has done to the other half.
    constexpr double kLastDigits = 1e-3;
    const Mirrored* const its = static_cast<const ObjectSymmetric&>(*last->object).changed.find(whose);
    if (its && its->mirrored) forgetEditsOfOther(now, *its->mirrored, kLastDigits, joined, free, rows);
}

void MO_follow_pulled_legs(const KeepsRows& keeper, const MO_Command* command, const DagNodeInstance& whose,
                           zq_surface& now, const zq_surface& joined, const zq_surface& free,
                           KeptPulls& kept) {
    const std::vector<JoinedRows> rows = keeper.rowsKept(whose.node());
    if (haveSameLegs(now, joined, rows, 0)) return;
    if (kept.left && !haveSameLegs(*kept.left, free, rows, 0)) kept = {};
    double toWorld[4][4], back[4][4];
    whose.worldMatrixArray(toWorld), whose.inverseWorldMatrixArray(back);
    const auto inWorld = [&](const zq_surface* shape) {
        ZqOwned<zq_surface> there(shape ? zq_srf_copy(shape) : nullptr);
        if (there) zq_transform(there.get(), toWorld);
        return there;
    };
    const ZqOwned<zq_surface> joinedThere = inWorld(&joined), there = inWorld(&now);
    std::vector<JointTask> tasks = keeper.jointsKept(whose.node(), *joinedThere);
    std::erase_if(tasks, [&](const JointTask& task) {
        const auto isIts = [&](const JoinedRows& its) {
            return its.edge.constantV == task.edge.constantV && its.edge.atEnd == task.edge.atEnd;
        };
        const auto its = std::ranges::find_if(rows, isIts);
        const int count = nurbs::directionOf(joined, task.edge.constantV).cvCount();
        return !task.joint || its == rows.end() || its->keepsEdits || static_cast<int>(task.order) >= count;
    });
    const bool isMet = std::ranges::all_of(
        tasks, [&](const JointTask& task) { return MO_is_joint_met(*there, task, keeper.tolerancesKept()); });
    const auto asPulled = there->cvs;
    PulledLegs legs{inWorld(kept.begun.get()), inWorld(kept.before.get()), inWorld(kept.put.get()),
                    inWorld(kept.summed.get())};
    const bool isPulled = followPulledLegs(*there, *joinedThere, legs, tasks, keeper.tolerancesKept(),
                                           MO_rows_of_elders(whose.node(), command), isMet);
    if (!legs.before) kept = {};
    if (!isPulled) return;
    const auto inside = [&](ZqOwned<zq_surface>& shape) {
        zq_transform(shape.get(), back);
        return OwnShape<zq_surface>(std::move(shape));
    };
    kept = {inside(legs.before), inside(legs.put), inside(legs.summed), inside(legs.begun), {}};
    const auto followed = there->cvs;
    zq_transform(there.get(), back);
    // All others keep their last digits: what differs from the joined shape counts as an edit.
    for (size_t i = 0; i < now.cvs.size(); ++i)
        if (followed[i] != asPulled[i]) now.cvs[i] = there->cvs[i];
    zq_boxdel(&now);
}

void MO_come_before_symmetry(const MO_Command& command) {
    if (isSymmetry(command)) return;
    for (const MO_CmdReference* target = command.targets; target; target = target->next) {
        if (target->curve || !MO_cmd_is_constructor(&command, target->node)) continue;
        for (MO_Command* const other : MO_cmd_users(target->node, NodeUse::Made))
            if (isSymmetry(*other) && other->age() < command.age()) other->comeLast();
    }
}
