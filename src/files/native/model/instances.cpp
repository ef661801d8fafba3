/*
 * Writes an instance as a sub-packet with the node, the length of its path and a reference to each
 * group on it, and reads them back in that order.
 */
#include "files/native/model/instances.h"

#include "files/native/interfaces.h"

void writeDagNodeInstance(hpfWriteInterface& out, const DagNodeInstance& instance) {
    out.io.startSubPacket();
    out.io.writeReference(instance.node());
    out.io(static_cast<int32_t>(MO_dag_path_length(instance.path())));
    if (instance.path())
        for (const Dag_node* group : instance.path()->nodes) out.io.writeReference(group);
    out.io.endSubPacket();
}

DagNodeInstance readDagNodeInstance(hpfReadInterface& read) {
    read.io.startSubPacket();
    auto* node = read.io.getReference<Dag_node>();
    Dag_path path;
    for (size_t count = read.io.getCount(); count > 0; --count) {
        path.nodes.push_back(read.io.getReference<Dag_node>());
        // One unknown group makes the whole instance invalid, but the loop goes on so that the
        // remaining references are consumed.
        if (!path.nodes.back()) node = nullptr;
    }
    read.io.endSubPacket();
    return node ? DagNodeInstance(node, path.nodes.empty() ? nullptr : &path) : DagNodeInstance();
}
