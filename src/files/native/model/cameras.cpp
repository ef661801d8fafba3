// Cameras. Each is one record that several nodes show.
#include "scene/viewing/cameras.h"

#include "base/os/memory.h"
#include "files/native/model/hangers.h"
#include "files/native/model/nodes.h"
#include "files/native/registry.h"
#include "scene/hanging/hangers.h"

namespace {

void freeCamera(AR_camera_info* camera) {
    free_hanger_list(camera->hangers);
    qx::freeRecord(camera);
}

void readCamera(hpfReadInterface& read) {
    auto* camera = qx::newRecord<AR_camera_info>();
    read.io.defineReference<freeCamera>(camera);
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

}  // namespace
