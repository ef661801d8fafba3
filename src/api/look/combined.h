// What layered and switch shaders have in common. `Info` is the record behind a wrapper of the one or the other.
#pragma once
#include <cstring>
#include <string>

#include "api/core/guards.h"
#include "shading/assignment.h"
#include "shading/combined_shaders.h"
#include "shading/shader_entries.h"
#include "shading/shaders.h"
#include "vorel/VoLayeredShader.h"
#include "vorel/VoShader.h"
#include "vorel/VoSwitchShader.h"

namespace api {

template <class Info>
Info* combinedIn(const IR_ShaderEntry* entry) {
    return entry ? static_cast<Info*>(entry->record) : nullptr;
}
inline AR_LayeredShaderInfo* infoOf(const VoLayeredShader* shader) {
    return combinedIn<AR_LayeredShaderInfo>(recordOf<IR_ShaderEntry>(shader));
}
inline AR_SwitchShaderInfo* infoOf(const VoSwitchShader* shader) {
    return combinedIn<AR_SwitchShaderInfo>(recordOf<IR_ShaderEntry>(shader));
}
inline AR_ShaderInfo* infoOf(const VoShader* shader) {
    return combinedIn<AR_ShaderInfo>(recordOf<IR_ShaderEntry>(shader));
}

inline VoShader* wrapperOf(const AR_ShaderInfo* shader) {
    return shader ? VoFriend::constructShader(shader->entry) : nullptr;
}

/// A new text, or null for an empty one.
inline void copyUuid(const std::string& uuid, char** copy) {
    if (copy) *copy = uuid.empty() ? nullptr : strdup(uuid.c_str());
}

/// What a rendering plug-in keeps with a shader, layered shader or switch shader.
template <class Info>
VoStatusCode getPluginData(Info* info, const char* key, unsigned long long& size, const char*& data) {
    if (!info) return kInvalidWrapper;
    if (!key || !*key) return kInvalidArgument;
    const AR_PluginShader* found = info->plugins.find(key);
    size = found ? found->data.size() : 0;
    data = found ? found->data.data() : nullptr;
    return found ? kSuccess : kFailure;
}

/// Members are walked from the last to the first.
template <class Info>
VoShader* lastMember(const Info* info) {
    return info && !info->members.empty() ? wrapperOf(info->members.back().shader()) : nullptr;
}
template <class Info>
VoShader* memberBefore(const Info* info, const AR_ShaderInfo* shader) {
    return info ? wrapperOf(info->members.before(shader)) : nullptr;
}

/// While it lives the switch shader may come to show another member. Objects that wear it follow.
class Switching {
 public:
    explicit Switching(AR_SwitchShaderInfo* switched)
        : m_switched(switched), m_before(Ir_switchshader_get_active_shader(switched)) {}
    Switching(const Switching&) = delete;
    ~Switching() { Ir_follow_switch_shader(m_switched, m_before); }

 private:
    AR_SwitchShaderInfo* m_switched;
    AR_ShaderInfo* m_before;
};

}  // namespace api
