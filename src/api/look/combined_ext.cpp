// Handles of layered and switch shaders.
#include "api/look/combined.h"
#include "vorel/VoLayeredShaderExt.h"
#include "vorel/VoLayeredShaderPtr.h"
#include "vorel/VoSwitchShaderExt.h"
#include "vorel/VoSwitchShaderPtr.h"
#include "vorel/VoUniverse.h"

#define SHADER_CLASS VoLayeredShader
#define PTR_CLASS VoLayeredShaderPtr
#define EXT_CLASS VoLayeredShaderExt
#define FIRST firstLayeredShader
#define NEXT nextLayeredShader
#define ENTRY getLayeredShaderEntry
#include "api/look/combined_ext.def"

VoShader* VoLayeredShaderPtr::getFirstShader() const {
    return m_shader->getFirstShader();
}
VoShader* VoLayeredShaderPtr::getNextShader(const VoShader* shader) const {
    return m_shader->getNextShader(shader);
}

#define SHADER_CLASS VoSwitchShader
#define PTR_CLASS VoSwitchShaderPtr
#define EXT_CLASS VoSwitchShaderExt
#define FIRST firstSwitchShader
#define NEXT nextSwitchShader
#define ENTRY getSwitchShaderEntry
#include "api/look/combined_ext.def"

VoShader* VoSwitchShaderPtr::getActiveShader() const {
    return m_shader->getActiveShader();
}
VoShader* VoSwitchShaderPtr::getFirstInactiveShader() const {
    return m_shader->getFirstInactiveShader();
}
VoShader* VoSwitchShaderPtr::getNextInactiveShader(const VoShader* shader) const {
    return m_shader->getNextInactiveShader(shader);
}
void VoSwitchShaderPtr::setActiveShader(const VoShader* shader, bool reorder) {
    if (reorder) return m_shader->setActiveShader(shader);
    AR_SwitchShaderInfo* switched = api::infoOf(m_shader.get());
    const api::Switching objectsFollow(switched);
    Ir_switchshader_activate_shader_by_info_without_reorder(switched, api::infoOf(shader));
}
const unsigned int* VoSwitchShaderPtr::getShaderUuid() const {
    return m_shader->uuid();
}
