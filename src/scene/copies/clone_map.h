// What became of each node while nodes are being copied. Attributes that point to other nodes find the copies here, once
// all are made. Copies are made on the modelling thread only.
//
//     dag_copy_registry_acquire();
//     ... DAG_copy_node(first), DAG_copy_node(second) ...
//     qxDMD::endAttributeCloneMap();
#pragma once
#include <functional>
#include <unordered_map>
#include <utility>
#include <vector>

struct Dag_node;

namespace qxDMD {

class AttributeCloneMap {
 public:
    using Nodes = std::unordered_map<const Dag_node*, Dag_node*>;

    /// The newest copy of a node counts.
    void add(const Dag_node* from, Dag_node* to) { m_added.emplace_back(from, to); }
    /// Null for a node that wasn't copied.
    Dag_node* find(const Dag_node* from);
    const Nodes& nodeMap();

    /// To be done when all copies are made, the last one first.
    void defer(std::function<void()> action) { m_deferred.push_back(std::move(action)); }
    void runDeferred();

 private:
    Nodes m_nodes;
    std::vector<std::pair<const Dag_node*, Dag_node*>>
        m_added;  ///< not in the map yet: most copies ask for none
    std::vector<std::function<void()>> m_deferred;
};

/// Null while nothing is being copied.
AttributeCloneMap* getAttributeCloneMap();

/// Ends what dag_copy_registry_acquire began. True for the outermost end, after what was deferred is done.
bool endAttributeCloneMap();

}  // namespace qxDMD

/// Copies from now on belong together. These calls nest; true for the outermost.
bool dag_copy_registry_acquire();
