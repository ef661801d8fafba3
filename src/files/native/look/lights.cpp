// Lights: how they shine, and the handles that the user drags. The list of shaders comes later (entries.cpp).
#include "shading/lights.h"

#include <algorithm>

#include "base/os/memory.h"
#include "files/native/model/hangers.h"
#include "files/native/model/nodes.h"
#include "files/native/order.h"
#include "files/native/registry.h"
#include "scene/contents.h"
#include "scene/hanging/hangers.h"
#include "scene/walks/walkers.h"
#include "shading/textures/textures.h"
#include "universe/universe.h"

namespace {

// Look and hangers go before the record itself, since both calls still reach into it.
void freeLight(AR_LightInfo* light) {
    Ir_free_light_look(light);
    free_hanger_list(light->hangers);
    qx::freeRecord(light);
}

void readLight(hpfReadInterface& read) {
    auto* light = qx::newRecord<AR_LightInfo>();
    // The light is filed under its packet's reference, with freeLight named as the way to free it;
    // lightNodes takes it from there as the contents of a node.
    read.io.defineReference<freeLight>(light);
    readHangers(read, light->hangers);
    if (read.io.chunk()) read.io(*Ir_light_look(light));  // older files have a light without any kind
}
const hpfPacketKind lights("qx.ht.light", readLight);

void writeLight(hpfWriteInterface& out, Dag_node* node) {
    auto* light = static_cast<AR_LightInfo*>(node->down);
    out.io.startPacket(lights.name, light);
    if (light) {
        writeHangers(out, light->hangers);
        // The chunk mark parts the hangers from the look, so that readLight can ask whether a look
        // follows at all.
        out.io.chunk();
        out.io(*Ir_light_look(light));
    }
    out.io.endPacket();
}

const hpfNodeContents lightNodes({DAG_LIGHT}, writeLight, [](hpfReadInterface& read, Dag_node*) -> void* {
    return read.io.takeReference<AR_LightInfo>();
});

// ---- Handles. They stand behind the graph, where every light has its node, and their own nodes are there.

void readHandles(hpfReadInterface& read) {
    // The order is that of hpfStoreLightHandles: the light's node, then for each handle a true,
    // its node, its kind and three words, and a false at the end.
    const auto* lightNode = read.io.getReference<Dag_node>();
    while (read.io.getBool()) {
        auto* node = read.io.getReference<Dag_node>();
        std::string kind;
        uint32_t words[3] = {};
        read.io(kind, words);
        // Only a node with nothing below it and no instances may take a handle; one that already
        // has contents keeps them.
        const bool isFree = node && !node->down && !node->prevInstance && !node->nextInstance;
        AR_LightInfo* light = DAG_get_type(lightNode) == DAG_LIGHT ? DAG_get_light(lightNode) : nullptr;
        DAG_Handle* handle = isFree ? DAG_new_handle_record(kind.c_str(), light) : nullptr;
        // Kind and words are already read here, so a handle that is left out doesn't upset the
        // reading of the next.
        if (!handle) continue;
        std::copy_n(words, 3, handle->words);
        node->typeWord = DAG_HANDLE;
        node->down = handle;
        DAG_own_contents(node);
    }
}
const hpfPacketKind handles("qx.ht.lightHandles", readHandles);

}  // namespace

void hpfStoreLightHandles(hpfWriteInterface& out, VO_Universe& universe) {
    for (DagEachNodeOnceWalker walker(universe.world, true); walker.notAtEnd(); walker.nextSkipInstances()) {
        const DAG_LightNodes nodes = DAG_get_type(walker.current()) == DAG_LIGHT
                                         ? DAG_get_light_handles(walker.current())
                                         : DAG_LightNodes();
        // Nodes that aren't lights have an empty DAG_LightNodes and drop out here. So do lights
        // whose node isn't stored, as the packet begins with a reference to it.
        if (!nodes || !out.stores(nodes.light)) continue;
        out.io.startPacket(handles.name, nullptr);
        out.io.writeReference(nodes.light);
        for (const Dag_node* each : {nodes.view, nodes.up}) {
            const DAG_Handle* handle = DAG_get_handle(each);
            out.io(true);
            out.io.writeReference(each);
            out.io(std::string(handle->kind->name), handle->words);
        }
        out.io(false);
        out.io.endPacket();
    }
}
