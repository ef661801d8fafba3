#include "vorel/VoTextureNode.h"

#include "api/core/guards.h"
#include "scene/leaf_nodes.h"
#include "shading/textures/textures.h"
#include "vorel/VoTM.h"
#include "vorel/VoTexture.h"

VoTextureNode::VoTextureNode() = default;

VoObjectType VoTextureNode::type() const {
    return kTextureNodeType;
}
VoObject* VoTextureNode::copyWrapper() const {
    return VoFriend::construct<VoTextureNode>(key());
}
VoStatusCode VoTextureNode::deleteObject() {
    const std::unique_ptr<VoTexture> placed(texture());
    return placed ? placed->deleteObject() : VoDagNode::deleteObject();
}
bool VoTextureNode::isInstanceable() const {
    return false;
}

VoTexture* VoTextureNode::texture() const {
    const AR_TextureInfo* info = DAG_get_texture(recordOf<Dag_node>(this));
    return info ? VoFriend::constructTexture(info->entry) : nullptr;
}
VoTexture* VoTextureNode::texture(VoTM& matrix) const {
    VoTexture* found = texture();
    if (found) affectedTransformationMatrix(matrix, matrix);
    return found;
}
