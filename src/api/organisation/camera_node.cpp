/*
 * Wraps the DAG nodes that stand for a camera's eye, view and up. One class serves all three, told
 * apart by the type given at construction, which copies must carry along. The camera itself is
 * found from the node at each call.
 */
#include "vorel/VoCameraNode.h"

#include <memory>

#include "api/core/guards.h"
#include "scene/viewing/cameras.h"
#include "vorel/VoCamera.h"
#include "vorel/VoTM.h"

VoCameraNode::VoCameraNode(VoObjectType type) : m_type(type) {}

VoObjectType VoCameraNode::type() const {
    return m_type;
}
VoObject* VoCameraNode::copyWrapper() const {
    return VoFriend::construct<VoCameraNode>(key(), m_type);
}
VoStatusCode VoCameraNode::deleteObject() {
    if (!isValid()) return kInvalidWrapper;
    // camera() makes a new wrapper, which has to be freed here; the record is not touched by that.
    const std::unique_ptr<VoCamera> whole(camera());
    return whole ? whole->deleteObject() : kSuccess;
}
bool VoCameraNode::isInstanceable() const {
    return false;
}

bool VoCameraNode::isEyeNode() const {
    return isValid() && m_type == kCameraEyeType;
}
bool VoCameraNode::isViewNode() const {
    return isValid() && m_type == kCameraViewType;
}
bool VoCameraNode::isUpNode() const {
    return isValid() && m_type == kCameraUpType;
}

VoCamera* VoCameraNode::camera() const {
    return VoFriend::constructCamera(DAG_get_camera(dagNode()));
}
VoCamera* VoCameraNode::camera(VoTM& tm) const {
    VoCamera* found = camera();
    // tm serves as both input and output, and stays as it was when the node has no camera.
    if (found) affectedTransformationMatrix(tm, tm);
    return found;
}
