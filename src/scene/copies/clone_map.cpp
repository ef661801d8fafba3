/*
 * Keeps one map from originals to copies while copying goes on. The first acquire makes it and
 * nested ones only count; the outermost end runs the deferred actions while the map can still be
 * asked, then drops it.
 */
#include "scene/copies/clone_map.h"

#include <memory>

namespace {
std::unique_ptr<qxDMD::AttributeCloneMap> cloneMap;
int nested = 0;
}  // namespace

namespace qxDMD {

const AttributeCloneMap::Nodes& AttributeCloneMap::nodeMap() {
    for (const auto& [from, to] : std::exchange(m_added, {})) m_nodes[from] = to;
    return m_nodes;
}

Dag_node* AttributeCloneMap::find(const Dag_node* from) {
    const auto found = nodeMap().find(from);
    return found == m_nodes.end() ? nullptr : found->second;
}

void AttributeCloneMap::runDeferred() {
    while (!m_deferred.empty()) {
        // Taken off the list before it runs, so that an action may defer another.
        const std::function<void()> action = std::move(m_deferred.back());
        m_deferred.pop_back();
        action();
    }
}

AttributeCloneMap* getAttributeCloneMap() {
    return cloneMap.get();
}

bool endAttributeCloneMap() {
    if (!cloneMap) return false;
    if (nested > 0) return --nested, false;
    cloneMap->runDeferred();
    cloneMap.reset();
    return true;
}

}  // namespace qxDMD

bool dag_copy_registry_acquire() {
    if (cloneMap) return ++nested, false;
    cloneMap = std::make_unique<qxDMD::AttributeCloneMap>();
    return true;
}
