/*
 * Gives each kind of render info a constant table of functions, so that code which holds an entry
 * and an untyped record can name, announce and free it without knowing the record's type. The
 * template kindOf writes the table for records that have a name and an entry of their own. Lights
 * get theirs by hand, since their entry sits in their look and their name on a node. entryKind
 * picks a table by the kind and returns a reference to a constant, so callers may keep it and have
 * nothing to free.
 */
#include "shading/entry_kinds.h"

#include "events/events.h"
#include "shading/combined_shaders.h"
#include "shading/environment.h"
#include "shading/lights.h"
#include "shading/shaders.h"
#include "shading/textures/textures.h"

namespace {

// The lambdas capture nothing, which lets them turn into plain function pointers. Their casts from
// void* are unchecked: a record given to the table of another kind is read, or even deleted, as
// the wrong type.
template <class Record>
constexpr EntryKind kindOf(const char* defaultName, EntryKind::Send added, EntryKind::Send deleted,
                           void (*modified)(IR_ShaderEntry*, int)) {
    return {defaultName,
            added,
            deleted,
            modified,
            [](void* record) { return &static_cast<Record*>(record)->name; },
            [](void* record) -> IR_ShaderEntry*& { return static_cast<Record*>(record)->entry; },
            [](void* record) { delete static_cast<Record*>(record); },
            [](void* record) -> AR_PluginShaderInfo* {
                // Settled while compiling, once for each Record, so types without a plugins member
                // fit the template too. Their tables answer null here, which a caller has to
                // expect.
                if constexpr (requires(Record each) { each.plugins; })
                    return &static_cast<Record*>(record)->plugins;
                return nullptr;
            }};
}

/// They go with their nodes.
constexpr EntryKind kLight = {
    nullptr,
    MSG_send_light_added,
    MSG_send_light_deleted,
    [](IR_ShaderEntry* entry, int) { MSG_send_light_modified(static_cast<AR_LightInfo*>(entry->record)); },
    nullptr,
    [](void* record) -> IR_ShaderEntry*& { return static_cast<AR_LightInfo*>(record)->look->entry; },
    [](void*) {},
    [](void*) -> AR_PluginShaderInfo* { return nullptr; }};

}  // namespace

// The field number reaches the modified message of shaders alone; the small lambdas of the other
// kinds drop it.
const EntryKind& entryKind(IR_RenderInfoType kind) {
    static constexpr EntryKind kShader = kindOf<AR_ShaderInfo>(
        "Shader", MSG_send_shader_added, MSG_send_shader_deleted, MSG_send_shader_modified);
    static constexpr EntryKind kTexture =
        kindOf<AR_TextureInfo>("Texture", MSG_send_texture_added, MSG_send_texture_deleted,
                               [](IR_ShaderEntry* entry, int) { MSG_send_texture_modified(entry); });
    static constexpr EntryKind kEnvironment = kindOf<AR_EnvironmentInfo>(
        "Environment", MSG_send_environment_shader_added, MSG_send_environment_shader_deleted,
        [](IR_ShaderEntry* entry, int) { MSG_send_environment_shader_modified(entry); });
    static constexpr EntryKind kLayered = kindOf<AR_LayeredShaderInfo>(
        "LayeredShader", MSG_send_layeredshader_added, MSG_send_layeredshader_deleted,
        [](IR_ShaderEntry* entry, int) { MSG_send_layeredshader_modified(entry); });
    static constexpr EntryKind kSwitch = kindOf<AR_SwitchShaderInfo>(
        "SwitchShader", MSG_send_switchshader_added, MSG_send_switchshader_deleted,
        [](IR_ShaderEntry* entry, int) { MSG_send_switchshader_modified(entry); });
    switch (kind) {
        case IR_RenderInfoType::Light:
            return kLight;
        case IR_RenderInfoType::Texture:
            return kTexture;
        case IR_RenderInfoType::Environment:
            return kEnvironment;
        case IR_RenderInfoType::LayeredShader:
            return kLayered;
        case IR_RenderInfoType::SwitchShader:
            return kSwitch;
        // Leaves the switch instead of returning, so a value without a case of its own ends up
        // with the table of shaders as well, and there is a table to return on every path.
        case IR_RenderInfoType::Shader:
            break;
    }
    return kShader;
}
