#include "vorel/VoLightNode.h"

#include <memory>

#include "api/core/guards.h"
#include "scene/viewing/lights.h"
#include "vorel/VoLight.h"
#include "vorel/VoTM.h"

VoLightNode::VoLightNode() = default;

VoObjectType VoLightNode::type() const {
    return isUpNode() ? kLightUpNodeType : isLookAtNode() ? kLightLookAtNodeType : kLightNodeType;
}
VoObject* VoLightNode::copyWrapper() const {
    return VoFriend::construct<VoLightNode>(key());
}

VoStatusCode VoLightNode::deleteObject() {
    if (!isValid()) return kInvalidWrapper;
    if (!VoFriend::isLightNode(dagNode())) return kFailure;
    const std::unique_ptr<VoLight> owner(light());
    return owner ? owner->deleteObject() : VoDagNode::deleteObject();
}

bool VoLightNode::isPositionNode() const {
    return DAG_get_type(dagNode()) == DAG_LIGHT;
}
bool VoLightNode::isLookAtNode() const {
    return VoFriend::isHandleType(dagNode(), 0);
}
bool VoLightNode::isUpNode() const {
    return VoFriend::isHandleType(dagNode(), 1);
}

VoLight* VoLightNode::light() const {
    return VoFriend::constructLight(DAG_get_light(dagNode()));
}
VoLight* VoLightNode::light(VoTM& tm) const {
    VoLight* found = light();
    if (found) affectedTransformationMatrix(tm, tm);
    return found;
}
