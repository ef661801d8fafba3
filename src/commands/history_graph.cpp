#include "commands/history_graph.h"

#include <algorithm>
#include <unordered_map>
#include <unordered_set>

#include "commands/history.h"
#include "display/entities/displayables.h"
#include "scene/node.h"
#include "scene/shapes/surface_curves.h"

namespace qxDMD {

std::string HistoryDependency::name() const {
    const CommandThing& thing = *references.front();
    if (thing.curve) {
        const Dag_node* surface = MO_cos_get_surface_node(thing.curve);
        return (surface ? surface->name : "") + ".cos" +
               std::to_string(DAG_count_curves_on_surface(thing.curve));
    }
    if (thing.node) return thing.node->name;
    return thing.displayable ? thing.displayable->name : "";
}

// ---- Building

class HistoryGraph::Builder {
 public:
    explicit Builder(HistoryGraph& graph) : m_graph(graph) {}

    void add(MO_Command* command) {
        HistoryCommand& node = m_graph.m_commands.emplace_back();
        node.command = command;
        link(node, node.inputs, command->constructors, &HistoryDependency::consumers);
        link(node, node.outputs, command->targets, &HistoryDependency::producers);
    }

    void findRoots() {
        for (HistoryDependency& thing : m_graph.m_dependencies) {
            const std::unordered_set<const HistoryCommand*> readers(thing.consumers.begin(),
                                                                    thing.consumers.end());
            const bool isMade =
                !std::ranges::all_of(thing.producers, [&](auto* maker) { return readers.contains(maker); });
            if (isMade) m_made.insert(&thing);
        }
        for (HistoryCommand& command : m_graph.m_commands)
            if (std::ranges::none_of(command.inputs,
                                     [&](auto& edge) { return m_made.contains(edge.dependency); }))
                m_graph.m_roots.push_back(&command);
    }

    void numberGroups() {
        for (HistoryCommand* root : m_graph.m_roots)
            if (root->group == -1) spread(root, m_graph.m_groupCount++);
        std::ranges::stable_sort(m_graph.m_roots, {}, &HistoryCommand::group);
    }

 private:
    static const void* keyOf(const CommandThing& thing) {
        if (thing.curve) return thing.curve;
        if (thing.node) return thing.node;
        if (thing.displayable) return thing.displayable;
        return thing.referenceGeometry;
    }

    void link(HistoryCommand& command, std::vector<HistoryCommand::Edge>& edges, const MO_CmdReference* entry,
              std::vector<HistoryCommand*> HistoryDependency::*side) {
        for (; entry; entry = entry->next) {
            const void* key = keyOf(*entry);
            if (!key) continue;
            HistoryDependency*& thing = m_things[key];
            if (!thing) thing = &m_graph.m_dependencies.emplace_back();
            auto place =
                std::ranges::find_if(thing->references, [&](auto* known) { return *known == *entry; });
            const HistoryCommand::Edge edge{thing, static_cast<size_t>(place - thing->references.begin())};
            if (place == thing->references.end()) thing->references.push_back(entry);
            if (std::ranges::find(edges, edge) != edges.end()) continue;
            edges.push_back(edge);
            (thing->*side).push_back(&command);
        }
    }

    void spread(HistoryCommand* from, int group) {
        std::vector<HistoryCommand*> open = {from};
        from->group = group;
        while (!open.empty()) {
            const HistoryCommand* command = open.back();
            open.pop_back();
            for (const auto* edges : {&command->inputs, &command->outputs})
                for (const HistoryCommand::Edge& edge : *edges) {
                    if (!m_spread.insert(edge.dependency).second) continue;
                    for (const auto* side : {&edge.dependency->producers, &edge.dependency->consumers})
                        for (HistoryCommand* other : *side)
                            if (other->group == -1) other->group = group, open.push_back(other);
                }
        }
    }

    HistoryGraph& m_graph;
    std::unordered_map<const void*, HistoryDependency*> m_things;
    std::unordered_set<const HistoryDependency*> m_made, m_spread;
};

HistoryGraph::HistoryGraph() {
    Builder builder(*this);
    for (MO_Command* command : MO_commands()) builder.add(command);
    builder.findRoots();
    builder.numberGroups();
}

// ---- Walks

namespace {

template <class Visit>
void eachFollower(const HistoryCommand& command, Visit visit) {
    for (const HistoryCommand::Edge& edge : command.outputs)
        for (const HistoryCommand* follower : edge.dependency->consumers)
            if (follower != &command) visit(follower);
}

}  // namespace

std::vector<const HistoryCommand*> HistoryGraph::beginning(const MO_Command* start) const {
    if (!start) return {m_roots.begin(), m_roots.end()};
    const auto found = std::ranges::find(m_commands, start, &HistoryCommand::command);
    return found == m_commands.end() ? std::vector<const HistoryCommand*>() : std::vector{&*found};
}

std::vector<HistoryGraph::Step> HistoryGraph::byLevels(const MO_Command* start) const {
    const std::vector<const HistoryCommand*> first = beginning(start);

    // How many ways lead to each command that can be reached
    std::unordered_map<const HistoryCommand*, int> waiting;
    std::vector<const HistoryCommand*> open = first;
    for (const HistoryCommand* command : first) waiting[command] = 0;
    while (!open.empty()) {
        const HistoryCommand* command = open.back();
        open.pop_back();
        const bool isWaitedFor = !MO_cmd_modifies_in_place(command->command);
        eachFollower(*command, [&](const HistoryCommand* follower) {
            const auto [place, isNew] = waiting.try_emplace(follower, 0);
            if (isNew) open.push_back(follower);
            place->second += isWaitedFor;
        });
    }

    std::vector<Step> steps;
    std::unordered_set<const HistoryCommand*> seen;
    for (size_t from = 0; from < first.size();) {
        std::vector<const HistoryCommand*> level;
        for (const int group = first[from]->group; from < first.size() && first[from]->group == group; ++from)
            if (seen.insert(first[from]).second) level.push_back(first[from]);
        for (int depth = 0; !level.empty(); ++depth) {
            std::vector<const HistoryCommand*> next;
            for (const HistoryCommand* command : level) {
                steps.push_back({command, depth});
                const bool isWaitedFor = !MO_cmd_modifies_in_place(command->command);
                eachFollower(*command, [&](const HistoryCommand* follower) {
                    int& ways = waiting[follower];
                    ways -= isWaitedFor;
                    if (ways == 0 && seen.insert(follower).second) next.push_back(follower);
                });
            }
            level = std::move(next);
        }
    }
    return steps;
}

std::vector<HistoryGraph::Step> HistoryGraph::inDepth(const MO_Command* start) const {
    std::vector<Step> steps, open;
    std::unordered_set<const HistoryCommand*> seen;
    const std::vector<const HistoryCommand*> first = beginning(start);
    for (const HistoryCommand* command : first) seen.insert(command);
    for (auto command = first.rbegin(); command != first.rend(); ++command) open.push_back({*command, 0});
    while (!open.empty()) {
        const Step step = open.back();
        open.pop_back();
        steps.push_back(step);
        const auto followers = static_cast<ptrdiff_t>(open.size());
        eachFollower(*step.command, [&](const HistoryCommand* follower) {
            if (seen.insert(follower).second) open.push_back({follower, step.level + 1});
        });
        std::reverse(open.begin() + followers, open.end());
    }
    return steps;
}

}  // namespace qxDMD
