// Paths tell apart the places where a node appears that lies below instanced groups. A path names the groups on the
// way from the root down to the node that are not the first of their instances; most nodes have an empty one.
#pragma once
#include <memory>
#include <span>
#include <vector>

struct Dag_node;

/// Doesn't own its nodes. It goes stale when instances are made or taken away.
struct Dag_path {
    std::vector<Dag_node*> nodes;
};

// Null stands for the empty path everywhere.

/// From the nodes on the way: the root first, the node itself last.
std::unique_ptr<Dag_path> MO_dag_path_from_vector(std::span<Dag_node* const> way);
/// Null in place of an empty path.
std::unique_ptr<Dag_path> MO_dag_path_from_vector_or_null(std::span<Dag_node* const> way);
std::unique_ptr<Dag_path> MO_dag_path_copy(const Dag_path* path);
/// A copy with one more node behind it. Null when there is neither path nor node.
std::unique_ptr<Dag_path> MO_dag_path_copy_append(const Dag_path* path, Dag_node* node);

/// Takes out the first mention of the node; false when there is none.
bool MO_dag_path_remove(Dag_path* path, const Dag_node* node);
/// The place in the path that names the node; another node may be put there.
Dag_node** MO_dag_path_find(Dag_path* path, const Dag_node* node);
Dag_node* MO_dag_path_last(const Dag_path* path);
int MO_dag_path_length(const Dag_path* path);
bool MO_dag_path_is_empty(const Dag_path* path);

/// The group above a node: the instance that the path names, else the first.
Dag_node* MO_dag_path_parent(const Dag_node* node, const Dag_path* path);

bool MO_dag_path_equal(const Dag_path* a, const Dag_path* b);
/// A strict order, for sorted containers: node by node, as they stand in the scene from top to bottom.
bool MO_dag_path_less(const Dag_path* a, const Dag_path* b);

void MO_dag_path_print(const Dag_path* path, bool verbose);
