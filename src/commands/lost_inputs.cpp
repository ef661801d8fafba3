#include "commands/lost_inputs.h"

#include <algorithm>
#include <memory>
#include <unordered_map>
#include <utility>
#include <vector>

#include "application/undo.h"
#include "bodies/subdiv.h"
#include "commands/command.h"
#include "commands/commands.h"
#include "commands/history.h"
#include "commands/picked_lines.h"
#include "commands/recording.h"
#include "commands/trim/absent.h"
#include "commands/trim/trim_surface.h"
#include "construction/dependence_things.h"
#include "construction/points/points_on_nodes.h"
#include "display/entities/displayables.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "scene/shapes/waiting_curves.h"

namespace {

/// The node that the input is or lies on. Null for points in space.
const Dag_node* groundOf(const CommandThing& input) {
    if (input.displayable) return DISP_ground_node(input.displayable);
    if (input.curve) return input.curve->surfaceNode;
    const auto point =
        qxDMD::pointAs<const qxDMD::GroundedPoint>(input.point ? input.point->base() : nullptr);
    return point ? point->instance().node() : input.node;
}

std::vector<CommandThing> waitingInputs(const MO_Command& command) {
    std::vector<CommandThing> waiting;
    for (const MO_CmdReference* input = command.constructors; input; input = input->next)
        if (MO_is_absent(groundOf(*input))) waiting.push_back(*input);
    return waiting;
}

bool areAllWaiting(const MO_Command& command) {
    const MO_CmdReference* input = command.constructors;
    while (input && MO_is_absent(input->node)) input = input->next;
    return !input;
}

bool canDoWithout(const BaseCommand& object, const std::vector<CommandThing>& inputs) {
    const std::unique_ptr<BaseCommand> others = object.clone();
    const auto mayGo = [&](const CommandThing& input) { return others->takeOut(input); };
    return others && std::ranges::all_of(inputs, mayGo) && others->validate() == 0;
}

/// None where others end at what it draws, and get back what it has changed.
std::vector<Output<Dag_node*>> resultsThatCanWait(const MO_Command& command) {
    std::vector<Output<Dag_node*>> results;
    for (const MO_CmdReference* made = command.targets; made; made = made->next) {
        if (made->curve || MO_cmd_is_constructor(&command, made->node)) return {};
        if (DAG_get_zq_surface(made->node) || DAG_get_zq_spline(made->node) || MO_is_absent(made->node))
            results.emplace_back(made->node);
    }
    return results;
}

/// Who makes the input, or what it lies on. Those that only change or trim it don't count.
std::vector<MO_Command*> makersOf(const CommandThing& input, const Dag_node* ground) {
    const auto* const body = qxDMD::Subdiv::findOwner(ground);
    const Dag_node* const node = body ? body->dagNode() : ground;
    std::vector<MO_Command*> makers = MO_cmd_users(node, NodeUse::Made);
    std::erase_if(makers, [=](const MO_Command* maker) {
        return maker->row.number == TrimSurface::kNumber || MO_cmd_is_constructor(maker, node) ||
               (body && Dependence::areLinked(*maker, body, DependenceLink::Reads));
    });
    for (const auto& others :
         {MO_cmd_users(input.curve, NodeUse::Made), MO_cmd_users(input.displayable, NodeUse::Made)})
        makers.insert(makers.end(), others.begin(), others.end());
    return makers;
}

/// It waits, or its command finds nowhere to draw it.
bool isAway(const MO_Curve_on_Surface* curve) {
    return DAG_is_curve_waiting(curve) || DAG_stays_curve_behind(curve);
}

/// Who goes along the rim of a window that has come to lie over a border lacks nothing there: that is all of the rim.
bool goesAlongOthers(const MO_Command& reader) {
    if (!dynamic_cast<const GoesAlongLines*>(reader.object.get())) return false;
    const MO_CmdReference* input = reader.constructors;
    while (input && !(input->curve && !isAway(input->curve))) input = input->next;
    return input;
}

/// A trim is right without curves that have left its surface, as once a window or a tool has moved on.
bool isCutWithout(const MO_Command& reader, const MO_Curve_on_Surface* curve) {
    return reader.row.number == TrimSurface::kNumber && !DAG_stays_curve_behind(curve);
}

bool isLost(const MO_Command& reader, const CommandThing& input, const Dag_node* ground) {
    return MO_is_absent(ground) || (input.curve && isAway(input.curve) && !goesAlongOthers(reader) &&
                                    !isCutWithout(reader, input.curve));
}

/// It can do without, and what it makes of others is the same.
bool isMadeApart(const BaseCommand& object, const CommandThing& input) {
    const auto* const its = dynamic_cast<const SharesInputs*>(&object);
    return object.hasResultsOfInputs() && !(its && its->isShared(input)) && canDoWithout(object, {input});
}

/// Finds out which commands stand on what isn't true, over any number of others. It keeps all answers until something changes, so that
/// asking thousands takes no longer.
class StandingOnFormer {
 public:
    bool holdsFor(const MO_Command& command) {
        // In the middle of a run or an undo the next answer may be another one.
        const bool isSettled = !MO_cmd_current() && !VO_undo_is_active();
        if (!isSettled || std::exchange(m_asOf, lastDependenceNumber) != lastDependenceNumber)
            m_known.clear();
        if (const auto known = m_known.find(&command); known != m_known.end()) return known->second;
        look(command);
        const bool isSo = m_known[&command];
        if (!isSettled) m_known.clear();
        return isSo;
    }

 private:
    void look(const MO_Command& asked) {
        m_known[&asked] = false;
        std::vector<const MO_Command*> next{&asked}, lost;
        while (!next.empty()) {
            const MO_Command* const reader = next.back();
            next.pop_back();
            if (isLostItself(*reader, next)) lost.push_back(reader);
        }
        while (!lost.empty()) {
            const MO_Command* const its = lost.back();
            lost.pop_back();
            if (std::exchange(m_known[its], true)) continue;
            const std::vector<const MO_Command*>& readers = m_readers[its];
            lost.insert(lost.end(), readers.begin(), readers.end());
        }
        m_readers.clear();
    }
    /// Or by one that is known to be. Makers that aren't known yet come next.
    bool isLostItself(const MO_Command& reader, std::vector<const MO_Command*>& next) {
        for (const MO_CmdReference* input = reader.constructors; input; input = input->next) {
            const Dag_node* const ground = groundOf(*input);
            if (isLost(reader, *input, ground)) {
                if (!isMadeApart(*reader.object, *input)) return true;
                continue;
            }
            for (const MO_Command* maker : makersOf(*input, ground)) {
                if (maker->keepsFormer || (maker->status != 0 && MO_cmd_is_left(ground))) return true;
                const auto [known, isNew] = m_known.try_emplace(maker, false);
                if (known->second) return true;
                m_readers[maker].push_back(&reader);
                if (isNew) next.push_back(maker);
            }
        }
        return false;
    }

    uint64_t m_asOf = 0;
    std::unordered_map<const MO_Command*, bool> m_known;
    std::unordered_map<const MO_Command*, std::vector<const MO_Command*>> m_readers;  ///< while it looks
};

}  // namespace

int MO_status_with_inputs(const MO_Command& command) {
    if (command.status != 0) return command.status;
    for (const MO_CmdReference* input = command.constructors; input; input = input->next)
        if (isLost(command, *input, groundOf(*input))) return kLacksInput;
    static StandingOnFormer all;
    return all.holdsFor(command) ? kLacksInput : 0;
}

std::optional<int> MO_wait_with_inputs(const MO_Command& command, RunWithout run) {
    const std::vector<CommandThing> waiting = waitingInputs(command);
    if (waiting.empty()) return std::nullopt;
    const std::vector<Output<Dag_node*>> results = resultsThatCanWait(command);
    const bool lacksCurve = std::ranges::any_of(
        waiting, [](const CommandThing& input) { return input.contact && input.contact->isFreeCurve(); });
    if (results.empty()) return lacksCurve ? std::optional(kLacksInput) : std::nullopt;
    std::vector<CommandThing> edges = waiting;
    std::erase_if(edges, [](const CommandThing& input) { return !input.contact; });
    const bool areNeeded = !edges.empty() && !canDoWithout(*command.object, edges);
    // Who has results of each input sees to those of whole surfaces itself.
    const bool isNothingLeft =
        !command.object->hasResultsOfInputs() && (run == RunWithout::HasFailed || areAllWaiting(command));
    if (!areNeeded && !isNothingLeft) return std::nullopt;
    MO_wait_together(results);
    return kLacksInput;
}
