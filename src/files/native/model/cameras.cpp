// Cameras and lights. Each is one record that several nodes show.
#include "scene/viewing/cameras.h"

#include <algorithm>

#include "base/memory.h"
#include "files/native/model/hangers.h"
#include "files/native/model/nodes.h"
#include "files/native/order.h"
#include "files/native/registry.h"
#include "scene/contents.h"
#include "scene/hanging/hangers.h"
#include "scene/viewing/lights.h"
#include "scene/walks/walkers.h"
#include "universe/universe.h"

// ---- Cameras

namespace {

template <class Record>
void freeWithHangers(Record* record) {
    free_hanger_list(record->hangers);
    qx::freeRecord(record);
}

void readCamera(hpfReadInterface& read) {
    auto* camera = qx::newRecord<AR_camera_info>();
    read.io.defineReference<freeWithHangers<AR_camera_info>>(camera);
    read.io(*camera);
    readHangers(read, camera->hangers);
}
const hpfPacketKind cameras("qx.ht.camera", readCamera);

void writeCamera(hpfWriteInterface& out, Dag_node* node) {
    const AR_camera_info* camera = DAG_get_camera(node);
    if (!camera || out.io.isReferenceDefined(camera)) return;
    out.io.startPacket(cameras.name, camera);
    out.io(*camera);
    writeHangers(out, camera->hangers);
    out.io.endPacket();
}

/// The first node takes the camera over; it has one place for each kind of node.
void* takeCamera(hpfReadInterface& read, Dag_node* node) {
    const uint32_t id = read.io.readReferenceId();
    auto* camera = read.io.getReferenceDefinition<AR_camera_info>(id);
    if (!camera) return nullptr;
    const uint32_t type = DAG_get_type(node);
    const Dag_node* standing = type == DAG_CAMERA_EYE    ? camera->eyeNode
                               : type == DAG_CAMERA_VIEW ? camera->viewNode
                                                         : camera->upNode;
    const bool isShown = camera->eyeNode || camera->viewNode || camera->upNode;
    if (standing || (!isShown && !read.io.takeReferenceDefinition<AR_camera_info>(id))) return nullptr;
    return camera;
}
const hpfNodeContents cameraNodes({DAG_CAMERA_EYE, DAG_CAMERA_VIEW, DAG_CAMERA_UP}, writeCamera, takeCamera);

// ---- Lights. A light brings its handles to their nodes, which stand already.

void readLight(hpfReadInterface& read) {
    auto* light = qx::newRecord<AR_LightInfo>();
    read.io.defineReference<freeWithHangers<AR_LightInfo>>(light);
    readHangers(read, light->hangers);
    read.io(*light);
}
const hpfPacketKind lights("qx.ht.light", readLight);

void readHandles(hpfReadInterface& read) {
    const auto* lightNode = read.io.getReference<Dag_node>();
    while (read.io.getBool()) {
        auto* node = read.io.getReference<Dag_node>();
        std::string kind;
        uint32_t words[3] = {};
        read.io(kind, words);
        const bool isFree = node && !node->down && !node->prevInstance && !node->nextInstance;
        AR_LightInfo* light = DAG_get_type(lightNode) == DAG_LIGHT ? DAG_get_light(lightNode) : nullptr;
        DAG_Handle* handle = isFree ? DAG_new_handle_record(kind.c_str(), light) : nullptr;
        if (!handle) continue;
        std::copy_n(words, 3, handle->words);
        node->typeWord = DAG_HANDLE;
        node->down = handle;
        DAG_own_contents(node);
    }
}
const hpfPacketKind handles("qx.ht.lightHandles", readHandles);

void writeLight(hpfWriteInterface& out, Dag_node* node) {
    const auto* light = static_cast<const AR_LightInfo*>(node->down);
    out.io.startPacket(lights.name, light);
    if (light) writeHangers(out, light->hangers);
    if (light) out.io(*light);
    out.io.endPacket();
}

}  // namespace

/// Behind the graph: every light has its node by then.
void hpfStoreLightHandles(hpfWriteInterface& out, VO_Universe& universe) {
    for (DagEachNodeOnceWalker walker(universe.world, true); walker.notAtEnd(); walker.nextSkipInstances()) {
        const DAG_LightNodes nodes = DAG_get_type(walker.current()) == DAG_LIGHT
                                         ? DAG_get_light_handles(walker.current())
                                         : DAG_LightNodes();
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

namespace {

const hpfNodeContents lightNodes({DAG_LIGHT}, writeLight, [](hpfReadInterface& read, Dag_node*) -> void* {
    return read.io.takeReference<AR_LightInfo>();
});

}  // namespace
