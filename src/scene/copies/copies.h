// Copies of nodes and of whole branches. A copy is linked nowhere, has names and identifiers of its own, and shares
// nothing with its original; what are instances of each other in the original are so in the copy. Making one is a single
// command, however large the branch is.
#pragma once
#include <cstddef>
#include <span>

struct Dag_node;
struct MO_DupOptions;

namespace qxRTB {
template <class... Args>
class Signal;
}

/// The node with everything below it. Null when its contents can't be copied; where that happens further down, the copy
/// goes without the node. Clusters, texture placements and IK handles become empty groups.
Dag_node* DAG_copy_node(Dag_node* node);
Dag_node* DAG_copy_node_wAnim(Dag_node* node, const MO_DupOptions* options);

/// The node alone: a leaf of its type that holds nothing yet, or an empty group.
Dag_node* Dag_copy_node_only(Dag_node* node);
Dag_node* DAG_copy_node_wAnim_only(Dag_node* node, const MO_DupOptions* options);

/// The same as an empty group, for what is to share or get contents.
Dag_node* DAG_copy_empty_node(Dag_node* node, const MO_DupOptions* options);

/// Transform, looks, colour, key points and metadata.
void DAG_copy_attributes(const Dag_node* from, Dag_node* to);

/// Sent for each node of a copy, with the options if there are any: rooms that keep something for nodes (animation,
/// clusters, constraints) give it to the copy.
qxRTB::Signal<const Dag_node*, Dag_node*, const MO_DupOptions*>& DAG_signal_node_copied();

/// Sent once for a copy that is whole, with its top node. Edits that answer it can be undone together with the copy.
qxRTB::Signal<const Dag_node*, Dag_node*, const MO_DupOptions*>& DAG_signal_copy_made();

/// Nodes that are copied while one lives are copied together: a camera keeps its eye and a light its handles, whichever
/// of the nodes they lie in. Scopes nest.
class DAG_CopiedTogether {
 public:
    explicit DAG_CopiedTogether(std::span<Dag_node* const> nodes);
    ~DAG_CopiedTogether();
    DAG_CopiedTogether(const DAG_CopiedTogether&) = delete;
    DAG_CopiedTogether& operator=(const DAG_CopiedTogether&) = delete;

 private:
    size_t m_before;
};
/// The node, or a group that it lies in, is one of them.
bool DAG_is_being_copied(const Dag_node* node);
