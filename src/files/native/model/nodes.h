// The scene graph in packets: first its shape, then each node with what it holds.
#pragma once
#include <cstdint>
#include <initializer_list>

#include "scene/records.h"

class hpfReadInterface;
class hpfWriteInterface;
struct Dag_node;
struct zq_ob;

/// What the leaves of some types hold: one row for each, a static object of the room that knows it.
class hpfNodeContents {
 public:
    /// Writes the packets that the node's contents consist of. The node will refer to `node->down`.
    using Writer = void (*)(hpfWriteInterface& out, Dag_node* node);
    /// Reads that reference and gives the node its contents, which belong to it from then on. Null when there are none:
    /// the node then is an empty group.
    using Taker = void* (*)(hpfReadInterface& read, Dag_node* node);

    hpfNodeContents(std::initializer_list<uint32_t> types, Writer writer, Taker taker);
};

template <class Io>
void colourFields(Io& io, DagColourInfo& colour) {
    io(colour.red, colour.green, colour.blue, colour.alpha, colour.specularity, colour.transparency);
}

/// Contents that name other nodes have packets of their own behind the graph. Their nodes wait for them as empty groups.
bool isNodeWithoutContents(const Dag_node* node);
/// For such a node, which owns them from now on.
void giveNodeContents(Dag_node* node, uint32_t type, void* contents);

/// Gives geometry what everybody expects of it in a scene: three coordinates and a weight. False when it can't have them.
bool makeSpatial(zq_ob* geometry);
