// Appearances of nodes in packets: which node, and below which instances of its groups.
#pragma once
#include "scene/places/instance.h"

class hpfReadInterface;
class hpfWriteInterface;

/// To be called at the same place of a packet's fields on both ways, behind the scene graph. What names a node that the file
/// doesn't have comes back invalid.
void writeDagNodeInstance(hpfWriteInterface& out, const DagNodeInstance& instance);
DagNodeInstance readDagNodeInstance(hpfReadInterface& read);
