#include "vorel/VoEnvironment.h"

#include "api/core/guards.h"
#include "api/look/entries.h"
#include "scene/item_kinds.h"
#include "shading/environment.h"
#include "shading/shader_entries.h"
#include "vorel/VoTexture.h"

namespace {

IR_ShaderEntry* entryOf(const VoEnvironment* environment) {
    return recordOf<IR_ShaderEntry>(environment);
}

/// The next one, or a new one where there is none.
void activateAnother(const IR_ShaderEntry* active) {
    IR_ShaderEntry* other = active->next;
    while (other && other->kind != IR_RenderInfoType::Environment) other = other->next;
    Ir_activate_environment_entry(other ? other : api::file(new AR_EnvironmentInfo));
}

}  // namespace

#define LOOK_CLASS VoEnvironment
#define LOOK_HAS_PARAMETERS
#include "api/look/entries.def"

VoEnvironment::VoEnvironment() = default;
VoEnvironment::~VoEnvironment() = default;

VoStatusCode VoEnvironment::create() {
    const nesting::Postponed messages;
    IR_ShaderEntry* entry = api::file(new AR_EnvironmentInfo);
    if (!entry || !setData(entry)) return kFailure;
    setActive();
    return kSuccess;
}
VoObjectType VoEnvironment::type() const {
    return kEnvironmentType;
}
VoStatusCode VoEnvironment::deleteObject() {
    if (!isValid()) return kInvalidWrapper;
    if (isActive()) activateAnother(entryOf(this));
    return Ir_delete_shader_entry(entryOf(this)) ? kSuccess : kFailure;
}

bool VoEnvironment::isActive() const {
    return isValid() && !entryOf(this)->prev;
}
void VoEnvironment::setActive() {
    Ir_activate_environment_entry(entryOf(this));
}

// ---- Parameters

VoStatusCode VoEnvironment::parameter(VoShadingFields field, double& value) const {
    if (!isValid()) return kInvalidWrapper;
    const VoStatusCode status = api::getParameter(entryOf(this), field, value);
    return status == kSuccess ? status : fail(24001, status);
}

// ---- Textures

VoTexture* VoEnvironment::nextTexture(const VoTexture* texture) const {
    return texture ? api::textureBehind(texture) : firstTexture();
}
VoStatusCode VoEnvironment::nextTextureD(VoTexture* texture) const {
    return isValid() ? api::moveToNext(texture, 24003) : kInvalidWrapper;
}
