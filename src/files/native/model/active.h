// What a store of the active objects takes along: their branches, the groups that they lie in, the layers and folders of
// all these, and the windows whose cameras are among them. What they wear is in look/active.cpp, what moves them in motion/active.cpp.
#pragma once

class hpfWriteInterface;
struct Dag_node;
struct VO_Universe;

void takeBranchAlong(hpfWriteInterface& out, const VO_Universe& universe, Dag_node* top);
