/*
 * Translates wrapper calls about a node's render info into calls on its AR_ObjectInfo record.
 * infoOf leads from the wrapper to that record and yields null when the wrapper has no node behind
 * it. The functions that reset a node first build a default VoRenderInfo and then store it, so
 * defaults and storage meet in one place.
 */
#include "vorel/renderFunctions.h"

#include "api/core/guards.h"
#include "api/look/worn.h"
#include "shading/render_info.h"
#include "vorel/VoDagNode.h"
#include "vorel/VoShader.h"

namespace {

AR_ObjectInfo* infoOf(const VoDagNode* wrapper) {
    auto* node = recordOf<Dag_node>(wrapper);
    return node ? IR_getRenderInfo(node) : nullptr;
}

}  // namespace

bool IR_getRenderInfo(const VoDagNode* node, VoRenderInfo& info) {
    return api::getRenderInfo(info, infoOf(node)) == kSuccess;
}

VoRenderInfo IR_newRenderInfo(const VoDagNode* node) {
    // The node only decides the subdivision. The other fields are those of a default
    // AR_ObjectInfo, so what the node wears now doesn't leak into the result, and a node without a
    // record still gets usual values.
    const AR_ObjectInfo* standing = infoOf(node);
    AR_ObjectInfo usual;
    usual.subdivision = IR_usual_subdivision(standing ? standing->node : nullptr);
    VoRenderInfo info;
    api::getRenderInfo(info, &usual);
    return info;
}

bool IR_allocRenderInfo(VoDagNode* node, const VoShader* shader) {
    AR_ObjectInfo* info = infoOf(node);
    if (!info || !VoIsValid(shader)) return false;
    while (!info->lights.empty()) IR_unlink_object_light(info, info->lights.back().light);
    // Whoever hears of the one may delete the other.
    const std::unique_ptr<VoDagNode> object(VoFriend::constructDagNode(info->node));
    // The shader is assigned only once the defaults are stored, because && stops at the first
    // failure. The light links are gone by then in either case. The record is looked up through
    // object after the reset instead of being kept from before it.
    return api::setRenderInfo(IR_newRenderInfo(node), info) == kSuccess &&
           api::assignShader(recordOf<Dag_node>(object.get()), shader) == kSuccess;
}

int IR_getRenderInfoSize(const VoDagNode* node) {
    const AR_ObjectInfo* info = infoOf(node);
    // One slot is added per shader, so a node with three comes to the struct plus 3 *
    // sizeof(AR_ShaderSlot). Memory that the fields hold elsewhere isn't counted.
    return info ? int(sizeof *info + info->shaders.size() * sizeof(AR_ShaderSlot)) : 0;
}

VoShader* IR_asShader(const VoDagNode* node) {
    const AR_ObjectInfo* info = infoOf(node);
    const AR_ShaderSlot* top = info ? &info->shaders.front() : nullptr;
    // Only the front slot decides. If it came from a layered or switch shader the answer is null,
    // even though the slot does hold a shader.
    return top && !top->layered && !top->switched ? api::firstShader(info) : nullptr;
}
VoLayeredShader* IR_asLayeredShader(const VoDagNode* node) {
    return api::layeredShader(infoOf(node));
}
VoSwitchShader* IR_asSwitchShader(const VoDagNode* node) {
    return api::switchShader(infoOf(node));
}
const char* IR_getShaderName(const VoDagNode* node) {
    const AR_ObjectInfo* info = infoOf(node);
    return info ? IR_getShaderName(info) : "";
}

int ir_writeTesselationFileString(const char*) {
    return 0;
}
