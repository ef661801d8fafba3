// Results of commands with several inputs, or with several planes: each stays with what it was made of, however many results the
// others have.
#pragma once
#include <vector>

#include "commands/command.h"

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

/// The input with this number has gone: what was made of it stays in the scene, and those behind it move up.
template <class Record>
void dropResultsOf(int32_t input, std::vector<Output<Record*>>& results, std::vector<int32_t>& keys) {
    keys.resize(results.size(), -1);
    for (size_t i = results.size(); i-- > 0;)
        if (keys[i] == input) results.erase(results.begin() + i), keys.erase(keys.begin() + i);
    for (int32_t& key : keys) key -= key > input;
}

}  // namespace command_fields
