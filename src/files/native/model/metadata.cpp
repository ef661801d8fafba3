// What programs have written down about nodes. It stands behind the graph, node by node.
#include "scene/hanging/metadata.h"

#include "files/native/order.h"
#include "files/native/registry.h"
#include "options/global.h"
#include "scene/node.h"
#include "scene/walks/walkers.h"
#include "universe/universe.h"

namespace {

using qxDMD::DagNodeMetadata;

void readMetadata(hpfReadInterface& read) {
    auto* node = read.io.getReference<Dag_node>();
    // The reference comes first, so metadata of an unknown node is dropped before anything is
    // allocated.
    if (!node) return;
    auto* metadata = new DagNodeMetadata;
    // The node gets the record before its fields are read, so it has an owner whatever they bring.
    DAG_get_DagNode(node)->addAttribute(qxDMD::Owned<qxDMD::DagNodeAttribute>(metadata));
    bool isDependent = false;
    read.io(isDependent, *metadata);
    metadata->setDependent(isDependent);
}
const hpfPacketKind kind("qx.ht.dagmetadata", readMetadata);

void writeMetadata(hpfWriteInterface& out, const Dag_node* node) {
    // Attributes hang on the object, so a node without one has none to write.
    if (!node->object) return;
    for (const auto& attribute : node->object->attributes()) {
        const auto* metadata = dynamic_cast<const DagNodeMetadata*>(attribute.get());
        if (!metadata) continue;
        // Each metadata attribute gets its own packet, and the reader adds one attribute for each
        // packet.
        out.io.startPacket(kind.name, metadata);
        out.io.writeReference(node);
        out.io(metadata->isDependent(), *metadata);
        out.io.endPacket();
    }
}

}  // namespace

void hpfStoreMetadata(hpfWriteInterface& out, VO_Universe& universe) {
    // Zero turns off writing only: readMetadata doesn't ask for the option.
    if (tuiIntegerOption("mo_wire_metadata") == 0) return;
    for (DagEachNodeOnceWalker walker(universe.world, true); walker.notAtEnd(); walker.nextSkipInstances())
        if (out.stores(walker.current())) writeMetadata(out, walker.current());
}
