#include "commands/copied_inputs.h"

#include <algorithm>
#include <vector>

#include "commands/history.h"
#include "nurbs/faces/faces.h"
#include "nurbs/rings.h"
#include "scene/copies/copied_places.h"
#include "scene/shapes/surface_curves.h"

namespace {

std::vector<zq_tedge*> edgesOf(const Dag_node* surface) {
    std::vector<zq_tedge*> edges;
    zq_for_ring_edges(DAG_get_first_trim_region(surface), [&](zq_tedge* edge) { edges.push_back(edge); });
    return edges;
}
zq_tedge* sameEdge(zq_tedge* edge, const Dag_node* original, const Dag_node* copy) {
    const std::vector<zq_tedge*> from = edgesOf(original), to = edgesOf(copy);
    const auto place = static_cast<size_t>(std::ranges::find(from, edge) - from.begin());
    return place < to.size() ? to[place] : nullptr;
}

CommandThing onCopy(const CommandThing& input, const CopiedPlaces& copied) {
    const DagNodeInstance place = copied.onCopy(DagNodeInstance(input.node, input.path()));
    if (!input.contact) return place;
    PickRecord record{input.contact->contact(), place, input.contact->isReversed()};
    if (auto& curve = record.contact.curve) curve = MO_curve_on_copy(curve, place.node());
    if (auto& edge = record.contact.edge) edge = sameEdge(edge, input.node, place.node());
    return MoContact(record, input.contact->trimStage());
}

bool drawsOnCopied(const MO_Command& command, const CopiedPlaces& copied) {
    for (const MO_CmdReference* its = command.targets; its; its = its->next)
        if (copied.copies.contains(its->curve ? its->curve->surfaceNode : its->node)) return true;
    return false;
}

}  // namespace

void MO_cmd_go_over_to_copies(const CopiedPlaces& copied) {
    const CommandsInUse inUse;
    for (MO_Command* command : MO_cmd_users(copied.group, NodeUse::Read)) {
        if (drawsOnCopied(*command, copied)) {
            MO_cmd_delete(command);
            continue;
        }
        std::vector<CommandThing> inputs;
        for (const MO_CmdReference* its = command->constructors; its; its = its->next)
            if (!its->isPart && copied.have(its->node, its->path())) inputs.push_back(*its);
        for (CommandThing& input : inputs) {
            CommandThing copy = onCopy(input, copied);
            input.isSameInput = copy.isSameInput = true;  // and no other part of its curve
            MO_cmd_replace(command, input, copy);
        }
    }
}
