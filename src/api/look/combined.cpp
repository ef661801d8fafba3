// Layered and switch shaders.
#include "api/look/combined.h"

#include "api/look/entries.h"
#include "shading/usage.h"
#include "vorel/shaderFunctions.h"

namespace {

IR_ShaderEntry* entryOf(const VoObject* shader) {
    return recordOf<IR_ShaderEntry>(shader);
}
VoStatusCode deleteEntry(const VoObject* shader) {
    if (!VoIsValid(shader)) return kInvalidWrapper;
    return Ir_delete_shader_entry(entryOf(shader)) ? kSuccess : kFailure;
}

}  // namespace

// ---- Layered shaders

#define LOOK_CLASS VoLayeredShader
#include "api/look/entries.def"

VoLayeredShader::VoLayeredShader() = default;
VoLayeredShader::~VoLayeredShader() = default;

VoStatusCode VoLayeredShader::create() {
    const nesting::Postponed messages;
    IR_ShaderEntry* entry = api::file(Ir_new_layeredshader(nullptr));
    return entry && setData(entry) ? kSuccess : fail(44001);
}
VoLayeredShader* VoLayeredShader::copyObject() const {
    return Ir_new_layeredshader(this, true);
}
VoObjectType VoLayeredShader::type() const {
    return kLayeredShaderType;
}
VoStatusCode VoLayeredShader::deleteObject() {
    return deleteEntry(this);
}

bool VoLayeredShader::isUsed() const {
    return isValid() && Ir_shader_entry_is_used(entryOf(this));
}

bool VoLayeredShader::addShader(const VoShader* shader) {
    return Ir_add_shader_to_layeredshader(api::infoOf(this), api::infoOf(shader));
}
bool VoLayeredShader::removeShader(const VoShader* shader) {
    if (!isValid() || !VoIsValid(shader)) return false;
    Ir_layered_remove_member(api::infoOf(this), api::infoOf(shader));
    return true;
}
VoShader* VoLayeredShader::getFirstShader() const {
    return api::lastMember(api::infoOf(this));
}
VoShader* VoLayeredShader::getNextShader(const VoShader* shader) const {
    return api::memberBefore(api::infoOf(this), api::infoOf(shader));
}

// ---- Switch shaders

#define LOOK_CLASS VoSwitchShader
#include "api/look/entries.def"

VoSwitchShader::VoSwitchShader() = default;
VoSwitchShader::~VoSwitchShader() = default;

VoStatusCode VoSwitchShader::create() {
    const nesting::Postponed messages;
    IR_ShaderEntry* entry = api::file(Ir_new_switchshader(nullptr));
    return entry && setData(entry) ? kSuccess : fail(44001);
}
VoSwitchShader* VoSwitchShader::copyObject() const {
    return Ir_new_switchshader(this, true);
}
VoObjectType VoSwitchShader::type() const {
    return kSwitchShaderType;
}
VoStatusCode VoSwitchShader::deleteObject() {
    return deleteEntry(this);
}

bool VoSwitchShader::isUsed() const {
    return isValid() && Ir_shader_entry_is_used(entryOf(this));
}

bool VoSwitchShader::addShader(const VoShader* shader) {
    const api::Switching objectsFollow(api::infoOf(this));
    return Ir_add_shader_to_switchshader(api::infoOf(this), api::infoOf(shader));
}
bool VoSwitchShader::removeShader(const VoShader* shader) {
    if (!isValid() || !VoIsValid(shader)) return false;
    Ir_switch_remove_member(api::infoOf(this), api::infoOf(shader));
    return true;
}
void VoSwitchShader::setActiveShader(const VoShader* shader) {
    const api::Switching objectsFollow(api::infoOf(this));
    Ir_switchshader_activate_shader_by_info(api::infoOf(this), api::infoOf(shader));
}
VoShader* VoSwitchShader::getActiveShader() const {
    return api::lastMember(api::infoOf(this));
}
VoShader* VoSwitchShader::getFirstInactiveShader() const {
    const AR_SwitchShaderInfo* info = api::infoOf(this);
    return api::memberBefore(info, Ir_switchshader_get_active_shader(info));
}
VoShader* VoSwitchShader::getNextInactiveShader(const VoShader* shader) const {
    return api::memberBefore(api::infoOf(this), api::infoOf(shader));
}

const unsigned int* VoSwitchShader::uuid() const {
    const AR_SwitchShaderInfo* info = api::infoOf(this);
    return info ? info->uuid.get().data() : nullptr;
}
