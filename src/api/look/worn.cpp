#include "api/look/worn.h"

#include <algorithm>

#include "api/look/combined.h"
#include "scene/look/render_info.h"
#include "scene/node.h"
#include "shading/assignment.h"
#include "shading/render_info.h"
#include "vorel/VoRenderInfo.h"

namespace api {

AR_ObjectInfo* infoOfGeometry(const Spline_surface* record) {
    AR_ObjectInfo* info = DAG_ss_get_render_info(record);
    return info ? info : DAG_get_render_info(DAG_ss_get_dag_node(record), true);
}

// ---- Shaders

namespace {

/// The next layer below the one that shows the shader. What layers above show already is passed over, since a
/// walk would start again there.
AR_ShaderInfo* layerBelow(const AR_ObjectInfo* info, const AR_ShaderInfo* shader) {
    if (!info || !shader) return nullptr;
    const auto first = info->shaders.begin(), end = info->shaders.end();
    auto layer = std::ranges::find(first, end, shader, &AR_ShaderSlot::shader);
    if (layer == end) return nullptr;
    const auto isAbove = [&](const AR_ShaderSlot& slot) {
        return std::ranges::find(first, layer, slot.shader(), &AR_ShaderSlot::shader) != layer;
    };
    while (++layer != end)
        if (!isAbove(*layer)) return layer->shader();
    return nullptr;
}

}  // namespace

VoShader* firstShader(const AR_ObjectInfo* info) {
    return info && !info->shaders.empty() ? wrapperOf(info->shaders.front().shader()) : nullptr;
}
VoShader* nextShader(const AR_ObjectInfo* info, const VoShader* shader) {
    return VoIsValid(shader) ? wrapperOf(layerBelow(info, infoOf(shader))) : firstShader(info);
}
VoStatusCode moveToNext(const AR_ObjectInfo* info, VoShader* shader) {
    if (!VoIsValid(shader)) return kInvalidArgument;
    const AR_ShaderInfo* next = layerBelow(info, infoOf(shader));
    if (!next) return kFailure;
    VoFriend::setDataOf(shader, next->entry);
    return kSuccess;
}
VoLayeredShader* layeredShader(const AR_ObjectInfo* info) {
    const auto* layered = info && !info->shaders.empty() ? info->shaders.front().layered : nullptr;
    return layered ? VoFriend::constructLayeredShader(layered->entry) : nullptr;
}
VoSwitchShader* switchShader(const AR_ObjectInfo* info) {
    const auto* switched = info && !info->shaders.empty() ? info->shaders.front().switched : nullptr;
    return switched ? VoFriend::constructSwitchShader(switched->entry) : nullptr;
}

/// What assigns the record behind a shader to a node.
template <class Shader, class Info>
static VoStatusCode dress(Dag_node* node, const Shader* shader, int errorWithoutNode,
                          void (*assign)(Dag_node*, Info*)) {
    if (!VoIsValid(shader)) return kInvalidArgument;
    if (!node) return errorWithoutNode ? fail(errorWithoutNode) : kFailure;
    assign(node, infoOf(shader));
    return kSuccess;
}

VoStatusCode assignShader(Dag_node* node, const VoShader* shader, int errorWithoutNode) {
    return dress(node, shader, errorWithoutNode, Ir_assign_shader_to_node);
}
VoStatusCode assignShader(Dag_node* node, const VoLayeredShader* shader, int errorWithoutNode) {
    return dress(node, shader, errorWithoutNode, Ir_assign_layered_shader);
}
VoStatusCode assignShader(Dag_node* node, const VoSwitchShader* shader, int errorWithoutNode) {
    return dress(node, shader, errorWithoutNode, Ir_assign_switch_shader);
}
VoStatusCode layerShader(Dag_node* node, const VoShader* shader, int errorWithoutNode) {
    return dress(node, shader, errorWithoutNode, Ir_layer_shader_on_node);
}

// ---- Render information

VoStatusCode getRenderInfo(VoRenderInfo& to, const AR_ObjectInfo* info) {
    if (!info) return kFailure;
    const AR_Subdivision& s = info->subdivision;
    to = {.facesEye = info->facesEye,
          .isTurned = info->turned != 0,
          .otherFlag1 = info->otherFlags[0],
          .adaptive = s.adaptive,
          .adaptiveMin = s.adaptiveMin,
          .adaptiveMax = s.adaptiveMax,
          .adaptiveThreshold = s.adaptiveThreshold,
          .uniformU = s.uniformU,
          .uniformV = s.uniformV,
          .otherSetting1 = info->otherSettings[0],
          .otherSetting2 = info->otherSettings[1],
          .otherFlag2 = info->otherFlags[1],
          .otherSetting3 = info->otherSettings[2],
          .otherSetting4 = info->otherSettings[3]};
    return kSuccess;
}

VoStatusCode setRenderInfo(const VoRenderInfo& from, AR_ObjectInfo* info) {
    if (!info) return kFailure;
    const bool areCounts =
        std::min({from.adaptiveMin, from.adaptiveMax, from.uniformU, from.uniformV, from.otherSetting4}) >= 1;
    if (!areCounts || !(from.adaptiveThreshold >= 0 && from.adaptiveThreshold <= 1)) return kInvalidArgument;
    if (from.otherSetting3 < 0 || from.otherSetting3 > 5) return kInvalidArgument;
    info->facesEye = from.facesEye;
    AR_Subdivision& s = info->subdivision;
    s.adaptive = from.adaptive;
    s.adaptiveMin = from.adaptiveMin;
    s.adaptiveMax = from.adaptiveMax;
    s.adaptiveThreshold = static_cast<float>(from.adaptiveThreshold);
    s.uniformU = from.uniformU;
    s.uniformV = from.uniformV;
    info->otherFlags[0] = from.otherFlag1;
    info->otherFlags[1] = from.otherFlag2;
    const int settings[] = {from.otherSetting1, from.otherSetting2, from.otherSetting3, from.otherSetting4};
    std::ranges::copy(settings, info->otherSettings);
    if (info->node)
        DAG_set_surface_orientation(info->node, from.isTurned);  // whoever hears of it may delete the node
    else
        info->turned = from.isTurned;
    return kSuccess;
}

}  // namespace api
