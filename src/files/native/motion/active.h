// What a node needs to move as it does.
#pragma once
#include <vector>

struct Dag_node;

/// Nodes that have to travel with it, each with what lies below: joints and their handles, what it is constrained to, its clusters
/// and their members, and what its animation reads. Some may be null.
std::vector<Dag_node*> motionNeedsOf(const Dag_node* node);
