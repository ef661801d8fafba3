// Results of commands with several planes, or lengths: each stays with what it was made for, however many results the others have. Inputs
// have theirs in their records.
#pragma once
#include <vector>

#include "commands/command.h"
#include "commands/standing_results.h"

namespace command_fields {

/// `show` gets the results that belong to a key, and makes them what they are now. `keys` tells of each result what it belongs to;
/// those of this key come last afterwards.
template <class Record, class Key, class Show>
auto showFor(const Key& key, std::vector<Output<Record*>>& results, std::vector<Key>& keys, Show show) {
    keys.resize(results.size());
    std::vector<Output<Record*>> its;
    size_t kept = 0;
    for (size_t i = 0; i < results.size(); ++i) {
        if (keys[i] == key) {
            its.push_back(results[i]);
        } else {
            results[kept] = results[i];
            keys[kept++] = keys[i];
        }
    }
    results.resize(kept), keys.resize(kept);
    const auto answer = show(its);
    results.insert(results.end(), its.begin(), its.end());
    keys.resize(results.size(), key);
    return answer;
}

/// Where a curve or surface stands in the world, or would by now if it had gone along with the command's first input.
StandingPlace placeOf(const MO_Command& command, Dag_node* result);
/// Brings them into the order of the surfaces that are to be shown: each goes on as what stands there.
void keepPlaces(const MO_Command& command, const std::vector<const zq_surface*>& surfaces,
                std::vector<Output<Dag_node*>>& results, ShapeOrder order = ShapeOrder::OfInputs);
void keepPlaces(const MO_Command& command, const std::vector<ZqOwned<zq_spline>>& curves,
                std::vector<Output<Dag_node*>>& results, ShapeOrder order);
/// The same for what has a surface each.
template <class Shapes, class SurfaceOf>
void keepPlaces(const MO_Command& command, const Shapes& shapes, SurfaceOf surfaceOf,
                std::vector<Output<Dag_node*>>& results, ShapeOrder order) {
    std::vector<const zq_surface*> surfaces;
    for (const auto& shape : shapes) surfaces.push_back(surfaceOf(shape));
    keepPlaces(command, surfaces, results, order);
}

}  // namespace command_fields
