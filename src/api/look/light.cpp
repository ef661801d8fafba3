// VoLight: what all lights have in common, and how they are made and deleted.
#include "vorel/VoLight.h"

#include <memory>
#include <string>

#include "animation/channels.h"
#include "api/look/lights.h"
#include "api/look/values.h"
#include "application/undo.h"
#include "picking/pick_lists.h"
#include "scene/item_kinds.h"
#include "scene/places/world_matrices.h"
#include "shading/shader_entries.h"
#include "vorel/VoLightExt.h"
#include "vorel/VoLightNode.h"

AR_LightType api::lightTypeOf(VoObjectType type) {
    switch (type) {
        case kPointLightType:
            return AR_LightType::Point;
        case kDirectionLightType:
            return AR_LightType::Directional;
        case kSpotLightType:
            return AR_LightType::Spot;
        case kLinearLightType:
            return AR_LightType::Linear;
        case kAreaLightType:
            return AR_LightType::Area;
        case kAmbientLightType:
            return AR_LightType::Ambient;
        default:
            return AR_LightType::Volume;
    }
}

std::optional<qxLinear::AffineMatrix> api::worldMatrixOf(const VoHashable* light) {
    const auto* record = recordOf<AR_LightInfo>(light);
    if (!record || !record->node) return {};
    return MO_global_affine(record->node, true);
}

VoLight::VoLight() = default;
VoLight::~VoLight() = default;

VoObjectType VoLight::type() const {
    return kLightType;
}
VoObject* VoLight::copyWrapper() const {
    return nullptr;
}
bool VoLight::extractType(int& kind, void*& record, void*& parent) const {
    auto* light = recordOf<AR_LightInfo>(this);
    if (!light) return false;
    kind = ITEM_LIGHT;
    record = light;
    parent = light->node;
    return true;
}

// ---- Life

VoStatusCode VoLight::createLight() {
    AR_LightInfo* light = make_light(api::lightTypeOf(type()), 0, 0, 0);
    return light && setData(light) ? kSuccess : kNotCreated;
}

VoStatusCode VoLight::deleteObject() {
    auto* light = recordOf<AR_LightInfo>(this);
    if (!light) return kInvalidWrapper;
    if (!light->node) return kFailure;
    const qxHearthBase::RecordsStay stay;
    return Ir_delete_shader_entry(Ir_get_shader_entry_for_light(light)) ? kSuccess : kFailure;
}

const char* VoLight::name() const {
    const auto* light = recordOf<AR_LightInfo>(this);
    return light ? DAG_get_name(light->node) : nullptr;
}
VoStatusCode VoLight::setName(const char* name) {
    if (!isValid()) return kInvalidWrapper;
    const std::unique_ptr<VoLightNode> node(lightNode());
    if (!node || !name) return node ? kInvalidArgument : kFailure;
    const std::string wanted = name;  // it may be the light's own
    const VoStatusCode status = node->setName(name);
    const char* got = node->name();
    return status == kFailure && got && *got && got != wanted ? kNameMadeUnique : status;
}

// ---- Nodes

VoLightNode* VoLight::lightNode() const {
    const auto* light = recordOf<AR_LightInfo>(this);
    return light ? VoFriend::constructLightNode(light->node) : nullptr;
}
VoLightNode* VoLight::lookAtNode() const {
    const auto* light = recordOf<AR_LightInfo>(this);
    return light ? VoFriend::constructLightNode(DAG_get_light_handles(light->node).view) : nullptr;
}
VoLightNode* VoLight::upNode() const {
    const auto* light = recordOf<AR_LightInfo>(this);
    return light ? VoFriend::constructLightNode(DAG_get_light_handles(light->node).up) : nullptr;
}

VoStatusCode VoLight::worldPosition(double& x, double& y, double& z) const {
    if (!isValid()) return kInvalidWrapper;
    const auto matrix = api::worldMatrixOf(this);
    if (!matrix) return kFailure;
    x = (*matrix)[3][0], y = (*matrix)[3][1], z = (*matrix)[3][2];
    return kSuccess;
}

// ---- Parameters

VoStatusCode VoLight::color(double& red, double& green, double& blue) const {
    const AR_LightLook* look = api::lookOf(this);
    if (!look) return kInvalidWrapper;
    const auto& value = look->color.value;
    red = value[0], green = value[1], blue = value[2];
    return kSuccess;
}
VoStatusCode VoLight::setColor(double red, double green, double blue) {
    AR_LightLook* look = api::lookOf(this);
    if (!look) return kInvalidWrapper;
    auto value = look->color.value;
    for (int i = 0; double part : {red, green, blue}) {
        if (!api::nearly<0, 255>(part)) return kInvalidArgument;
        value[i++] = static_cast<float>(part);
    }
    return api::setValue(
        look, [](auto& l) -> auto& { return l.color.value; }, value);
}

VoStatusCode VoLight::parameter(VoLightFields field, double& value) const {
    auto* light = recordOf<AR_LightInfo>(this);
    if (!light) return kInvalidWrapper;
    return Ir_shader_get_field(Ir_get_shader_entry_for_light(light), field, value) ? kSuccess : kFailure;
}
VoStatusCode VoLight::setParameter(VoLightFields field, double value) {
    auto* light = recordOf<AR_LightInfo>(this);
    if (!light) return kInvalidWrapper;
    return Ir_shader_set_field(Ir_get_shader_entry_for_light(light), field, value) ? kSuccess : kFailure;
}

// ---- Shadows

namespace {

/// Null also for those that have none of these.
const AR_LightLook* castingLook(const VoLight* light) {
    const AR_LightLook* look = api::lookOf(light);
    return look && look->type != AR_LightType::Area && look->type != AR_LightType::Linear ? look : nullptr;
}

}  // namespace

bool VoLightExt::rayTracerSoftShadows(const VoLight* light) {
    return castingLook(light);
}
bool VoLightExt::shadowMap(const VoLight* light) {
    const AR_LightLook* look = castingLook(light);
    return look && look->useShadowMap;
}
bool VoLightExt::shadowSoft(const VoLight* light) {
    const AR_LightLook* look = castingLook(light);
    return look && look->softShadows;
}
VoStatusCode VoLightExt::shadowSamples(const VoLight* light, int& samples) {
    if (!VoIsValid(light)) return kInvalidWrapper;
    const AR_LightLook* look = castingLook(light);
    if (!look) return kInvalidArgument;
    samples = look->shadowSamples;
    return kSuccess;
}
