// Shaders made of others: layered shaders lay theirs on each other, switch shaders show one of theirs. No shader stands twice
// in one of them, and a shader that is deleted leaves all of them.
#pragma once
#include <string>

#include "base/uuid.h"
#include "shading/members.h"
#include "shading/parameters.h"
#include "shading/plugin_data.h"

struct AR_LayeredShaderInfo {
    std::string name;                 ///< its own from when it is filed
    IR_ShaderEntry* entry = nullptr;  ///< null while it isn't filed
    AR_ShaderMembers members;
    std::string materialUuid;  ///< in another renderer
    AR_PluginShaderInfo plugins;
};

template <class Io>
void fields(Io& io, AR_LayeredShaderInfo& s) {
    io("name", s.name, NotCopied);
    io("entry", s.entry, ByHand);
    io("members", s.members, ByHand);
    io("prax_uuid", s.materialUuid, StaysBehind);
    io("plugins", s.plugins, ByHand);
}

/// The last member is the one that shows.
struct AR_SwitchShaderInfo {
    std::string name;                 ///< its own from when it is filed
    IR_ShaderEntry* entry = nullptr;  ///< null while it isn't filed
    AR_ShaderMembers members;
    qxOS::Uuid uuid = qxOS::Uuid::generate();
    std::string materialUuid;  ///< in another renderer
    AR_PluginShaderInfo plugins;
};

template <class Io>
void fields(Io& io, AR_SwitchShaderInfo& s) {
    io("name", s.name, NotCopied);
    io("entry", s.entry, ByHand);
    io("members", s.members, ByHand);
    io("uuid", s.uuid, ByHand);
    io("prax_uuid", s.materialUuid, StaysBehind);
    io("plugins", s.plugins, ByHand);
}

// New ones have the source's members, and its name, or their kind's, as a wish. File them with `Ir_new_shader_entry`. A new
// switch shader without a source has one member: the shader that new objects wear.
AR_LayeredShaderInfo* Ir_new_layeredshader(const AR_LayeredShaderInfo* source, bool defaultName = false);
AR_SwitchShaderInfo* Ir_new_switchshader(const AR_SwitchShaderInfo* source, bool defaultName = false);

// At the end, which makes it the one that a switch shader shows. False for a shader that is a member.
bool Ir_add_shader_to_layeredshader(AR_LayeredShaderInfo* layered, AR_ShaderInfo* shader);
bool Ir_add_shader_to_switchshader(AR_SwitchShaderInfo* switched, AR_ShaderInfo* shader);
// False for a shader that is no member. Objects that wear it through a layered shader keep it, those of a switch shader wear what
// that shows now.
bool Ir_layered_remove_member(AR_LayeredShaderInfo* layered, AR_ShaderInfo* shader);
bool Ir_switch_remove_member(AR_SwitchShaderInfo* switched, AR_ShaderInfo* shader);
/// The same for a member's place, for whoever has seen to the objects that wear it.
AR_ShaderMembers& Ir_members_with(const AR_ShaderSlot& member);
/// Next to the member that holds `beside`.
bool Ir_layered_insert_member(AR_LayeredShaderInfo* layered, AR_ShaderInfo* shader, AR_ShaderInfo* beside,
                              bool before);

// Names count, but for a number behind "#" unless `exactNames`. A switch shader only has to have all members of the other one.
bool Ir_compare_layered_shader(const AR_LayeredShaderInfo* a, const AR_LayeredShaderInfo* b, bool exactNames);
bool Ir_compare_switch_shader(const AR_SwitchShaderInfo* a, const AR_SwitchShaderInfo* b, bool exactNames);

AR_ShaderInfo* Ir_switchshader_get_active_shader(const AR_SwitchShaderInfo* switched);
/// The member in front of it; null for the first.
AR_ShaderInfo* Ir_switchshader_get_next_shader(const AR_SwitchShaderInfo* switched,
                                               const AR_ShaderInfo* shader);
// The member comes to the end. It keeps its position, or the positions follow the members' new order.
void Ir_switchshader_activate_shader_by_info_without_reorder(AR_SwitchShaderInfo* switched,
                                                             AR_ShaderInfo* shader);
void Ir_switchshader_activate_shader_by_info(AR_SwitchShaderInfo* switched, AR_ShaderInfo* shader);
