// Graphs of a scene that joins another one.
#include <map>

#include "bridge/graph_command.h"
#include "commands/commands.h"
#include "display/entities/displayables.h"
#include "files/scenes/merge.h"
#include "universe/universe.h"

using namespace qxVantor;

/// Objects that results take the place of are known by identifiers, which the other scene may have already. One that isn't there any more
/// is forgotten: its identifier may mean an object of the other scene.
void VO_mergeGraphs(VO_Merge& merge) {
    std::vector<GraphCommand*> graphs;
    std::vector<HiddenObject> hidden;
    VO_setUniverse(&merge.source);
    for (MO_Command* command : MO_commands())
        if (auto* graph = dynamic_cast<GraphCommand*>(command->object.get())) {
            graphs.push_back(graph);
            const std::vector<HiddenObject> its = graph->hidden();
            hidden.insert(hidden.end(), its.begin(), its.end());
        }
    FoundObjects found = findObjects(hidden);
    VO_setUniverse(&merge.target);
    merge.afterwards.push_back([graphs = std::move(graphs), found = std::move(found)] {
        std::map<HiddenObject, Uuid> now;
        for (const auto& [object, item] : found)
            now.emplace(object, object.isEntity ? item.asKind72()->uuid.get() : item.dagNode()->uuid.get());
        for (GraphCommand* graph : graphs)
            for (GraphResult& result : graph->results) {
                std::erase_if(result.hidden, [&](const HiddenObject& each) { return !now.contains(each); });
                for (HiddenObject& each : result.hidden) each.id = now.at(each);
            }
    });
}
