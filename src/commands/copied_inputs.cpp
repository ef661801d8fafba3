#include "commands/copied_inputs.h"

#include <algorithm>
#include <vector>

#include "commands/history.h"
#include "nurbs/faces/faces.h"
#include "nurbs/rings.h"
#include "scene/shapes/surface_curves.h"

namespace {

using Copies = std::unordered_map<const Dag_node*, Dag_node*>;

MO_Curve_on_Surface* sameCurve(const MO_Curve_on_Surface* curve, const Dag_node* original,
                               const Dag_node* copy) {
    MO_Curve_on_Surface* its = DAG_get_curves_on_surface(copy);
    for (const auto* each = DAG_get_curves_on_surface(original); its && each != curve; each = each->next)
        its = its->next;
    return its;
}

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

/// By the way that is left of the former one.
DagNodeInstance onCopy(Dag_node* node, const Dag_path* path, const Dag_node* group, const Copies& copies) {
    std::unique_ptr<Dag_path> way = MO_dag_path_copy(path);
    MO_dag_path_remove(way.get(), group);
    DagNodeInstance place(node, MO_dag_path_is_empty(way.get()) ? nullptr : std::move(way));
    for (Dag_node* each : path->nodes)
        if (const auto its = copies.find(each); its != copies.end()) place.replaceNode(each, its->second);
    place.replaceNode(node, copies.at(node));
    return place;
}

CommandThing onCopy(const CommandThing& input, const Dag_node* group, const Copies& copies) {
    const DagNodeInstance place = onCopy(input.node, input.path(), group, copies);
    if (!input.contact) return place;
    PickRecord record{input.contact->contact(), place, input.contact->isReversed()};
    if (auto& curve = record.contact.curve) curve = sameCurve(curve, input.node, place.node());
    if (auto& edge = record.contact.edge) edge = sameEdge(edge, input.node, place.node());
    return MoContact(record, input.contact->trimStage());
}

bool drawsOnCopied(const MO_Command& command, const Copies& copies) {
    for (const MO_CmdReference* its = command.targets; its; its = its->next)
        if (copies.contains(its->curve ? its->curve->surfaceNode : its->node)) return true;
    return false;
}

}  // namespace

void MO_cmd_go_over_to_copies(const Dag_node* group, const Copies& copies) {
    const CommandsInUse inUse;
    for (MO_Command* command : MO_cmd_users(group, NodeUse::Read)) {
        if (drawsOnCopied(*command, copies)) {
            MO_cmd_delete(command);
            continue;
        }
        std::vector<CommandThing> inputs;
        for (const MO_CmdReference* its = command->constructors; its; its = its->next) {
            const Dag_path* const path = its->isPart ? nullptr : its->path();
            if (path && std::ranges::find(path->nodes, group) != path->nodes.end() &&
                copies.contains(its->node))
                inputs.push_back(*its);
        }
        for (CommandThing& input : inputs) {
            CommandThing copy = onCopy(input, group, copies);
            input.isSameInput = copy.isSameInput = true;  // and no other part of its curve
            MO_cmd_replace(command, input, copy);
        }
    }
}
