/*
 * Offers the shader list's functions to callers that hold wrappers. Most have the same name as a
 * function on records, and the argument types choose between them, so a call that looks recursive
 * goes to the record version. New layered and switch shaders pass through wrapNew and deletions
 * through deleteIfThere. Activating a member by name or without reordering happens within the life
 * of an api::Switching object.
 */
#include "vorel/shaderFunctions.h"

#include <vector>

#include "api/look/combined.h"
#include "api/look/entries.h"
#include "render/textures/prepared.h"
#include "shading/usage.h"

namespace {

/// Those who hear of the new one may delete it.
template <class Wrapper, class Info>
Wrapper* wrapNew(Wrapper* (*construct)(IR_ShaderEntry*), Info* info) {
    // Has to outlive construct. As a local it is destroyed after the return value is made, so the
    // wrapper is complete before listeners are told.
    const nesting::Postponed messages;
    return construct(api::file(info));
}

bool deleteIfThere(const VoObject* shader) {
    auto* entry = recordOf<IR_ShaderEntry>(shader);
    // Null, or a wrapper with no entry left, counts as already deleted and gives true. False
    // therefore means that an existing entry couldn't be deleted.
    return !entry || Ir_delete_shader_entry(entry);
}

}  // namespace

// ---- Layered shaders

VoLayeredShader* Ir_new_layeredshader(const VoLayeredShader* source, bool defaultName) {
    const AR_LayeredShaderInfo* info = api::infoOf(source);
    // A null source asks for a fresh shader. A source that was given but has no record is refused,
    // since passing its null info on would silently create a fresh one instead of a copy.
    if (source && !info) return nullptr;
    return wrapNew(VoFriend::constructLayeredShader, Ir_new_layeredshader(info, defaultName));
}
int Ir_add_shader_to_layeredshader(VoLayeredShader* layered, const VoShader* shader) {
    // The && reduces the answer to 0 or 1: 1 stands for any nonzero result of addShader, and a
    // null wrapper gives 0.
    return layered && layered->addShader(shader);
}
int Ir_assign_layeredshader(const VoLayeredShader* layered) {
    AR_LayeredShaderInfo* info = api::infoOf(layered);
    // Calls the version for records. The result only tells whether there was a record to assign,
    // not how the assignment went.
    if (info) Ir_assign_layeredshader(info);
    return info != nullptr;
}

// ---- Switch shaders

VoSwitchShader* Ir_new_switchshader(const VoSwitchShader* source, bool defaultName) {
    const AR_SwitchShaderInfo* info = api::infoOf(source);
    // As with layered shaders, only a null source may lead to a new shader that copies nothing.
    if (source && !info) return nullptr;
    return wrapNew(VoFriend::constructSwitchShader, Ir_new_switchshader(info, defaultName));
}
int Ir_add_shader_to_switchshader(VoSwitchShader* switched, const VoShader* shader) {
    return switched && switched->addShader(shader);
}
int Ir_assign_switchshader(const VoSwitchShader* switched) {
    AR_SwitchShaderInfo* info = api::infoOf(switched);
    if (info) Ir_assign_switchshader(info);
    return info != nullptr;
}

void Ir_switchshader_activate_shader(VoSwitchShader* switched, const char* name) {
    // The name is looked up only when there is a name and a valid switch shader. Otherwise, and
    // for an unknown name, shader is null and is still passed on below.
    AR_ShaderInfo* shader = name && VoIsValid(switched) ? Ir_find_shader_by_name(name) : nullptr;
    // Must be created before the active member changes and stay alive until the change is done, so
    // don't shorten its scope or move it below the call.
    const api::Switching objectsFollow(api::infoOf(switched));
    Ir_switchshader_activate_shader_by_info(api::infoOf(switched), shader);
}
void Ir_switchshader_activate_shader_by_info(VoSwitchShader* switched, const VoShader* shader) {
    if (switched) switched->setActiveShader(shader);
}
void Ir_switchshader_activate_shader_by_info_without_reorder(VoSwitchShader* switched,
                                                             const VoShader* shader) {
    const api::Switching objectsFollow(api::infoOf(switched));
    Ir_switchshader_activate_shader_by_info_without_reorder(api::infoOf(switched), api::infoOf(shader));
}
VoShader* Ir_switchshader_get_active_shader(const VoSwitchShader* switched) {
    return switched ? switched->getActiveShader() : nullptr;
}
VoShader* Ir_switchshader_get_next_shader(const VoSwitchShader* switched, const VoShader* shader) {
    return api::wrapperOf(Ir_switchshader_get_next_shader(api::infoOf(switched), api::infoOf(shader)));
}

bool Ir_build_shaderlist_map(const VoSwitchShader* switched, std::map<int, VoShader*>& members) {
    const AR_SwitchShaderInfo* info = api::infoOf(switched);
    // Returns before the map is touched, so on false the caller's map is as it was.
    if (!info || info->members.empty()) return false;
    std::vector<const AR_ShaderInfo*> shaders;
    // Collected into a vector first so that the members can be picked by number in the next loop.
    for (const AR_ShaderSlot& member : info->members) shaders.push_back(member.shader());
    // Each number is an index into the members, and the key is where it stands in the sequence.
    // For members A, B, C and positions 2, 0, 1 the map becomes 0 to C, 1 to A, 2 to B. Entries
    // already under these keys are overwritten, others stay.
    for (int position = 0; const int32_t number : info->members.positions())
        members[position++] = api::wrapperOf(shaders[size_t(number)]);
    return true;
}

// ---- Deleting them

bool Ir_shaderlister_delete_entry(VoShader* shader, bool) {
    // The flag is accepted for the signature but has no effect, here and in the two functions
    // below.
    return deleteIfThere(shader);
}
int Ir_shaderlister_delete_layeredshader(VoLayeredShader* layered, bool) {
    return deleteIfThere(layered);
}
int Ir_shaderlister_delete_switchshader(VoSwitchShader* switched, bool) {
    return deleteIfThere(switched);
}

bool Ir_isChildOfPluginShader(const VoObject* look, const VoObject* holder) {
    return Ir_isChildOfPluginShader(api::entryOfLook(look), api::entryOfLook(holder));
}

// ---- Before they are rendered

void Ir_InitSurface(const VoShader* shader) {
    const auto* entry = recordOf<IR_ShaderEntry>(shader);
    if (!entry) return;
    // Each AR_PreparedMap is built only for what its constructor does and is dropped at once.
    // Parameters without a map are passed over.
    for (const AR_Parameter& parameter : Ir_parameters(entry, true))
        if (const AR_TextureType* map = parameter.map()) const AR_PreparedMap reads(*map);
}
void Ir_InitShaderRGBout(const VoShader*) {}
