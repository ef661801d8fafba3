// What a store of the active objects takes along: their branches, the groups that they lie in, the layers and folders of
// all these, and the windows whose cameras are among them. What they wear is in look/active.cpp, what moves them in motion/active.cpp.
#pragma once
#include <unordered_set>

class hpfWriteInterface;
struct Dag_node;
struct VO_Universe;

/// For one store, `out.with<hpfActiveBranches>()`: the nodes that come with all that lies below them.
struct hpfActiveBranches {
    explicit hpfActiveBranches(hpfWriteInterface&) {}
    std::unordered_set<const Dag_node*> tops;
};

void takeBranchAlong(hpfWriteInterface& out, const VO_Universe& universe, Dag_node* top);
