#include "api/look/entries.h"

#include <cstring>
#include <memory>
#include <vector>

#include "api/core/guards.h"
#include "api/core/records/lent.h"
#include "shading/parameters.h"
#include "shading/shader_entries.h"
#include "shading/textures/textures.h"
#include "vorel/VoIterator.h"
#include "vorel/VoList.h"
#include "vorel/VoMappedFieldItem.h"
#include "vorel/VoShadingFieldItem.h"
#include "vorel/VoTexture.h"

namespace api {

IR_ShaderEntry* entryOfLook(const VoObject* look) {
    auto* object = const_cast<VoObject*>(look);  // only looked at
    const bool hasEntry =
        object && (object->asShaderPtr() || object->asLayeredShaderPtr() || object->asSwitchShaderPtr() ||
                   object->asTexturePtr() || object->asEnvironmentPtr());
    return hasEntry ? recordOf<IR_ShaderEntry>(look) : nullptr;
}

// ---- Parameters

VoList* fieldsOf(const IR_ShaderEntry* entry) {
    auto list = std::make_unique<VoList>();
    for (const AR_Parameter& parameter : Ir_parameters(entry, true)) {
        const int first = parameter.about.code, numbers = parameter.type->numbers;
        if (first < 0 || first + numbers - 1 > kLastNumberCode) continue;
        for (int code = first; code < first + numbers; ++code)
            list->append(VoFriend::allocate<VoShadingFieldItem>(static_cast<VoShadingFields>(code)));
    }
    return list->first() ? list.release() : nullptr;
}

VoStatusCode getParameter(const IR_ShaderEntry* entry, int code, double& value) {
    return Ir_shader_get_field(entry, code, value) ? kSuccess : kInvalidArgument;
}
VoStatusCode setParameter(IR_ShaderEntry* entry, int code, double value) {
    return Ir_shader_set_field(entry, code, value) ? kSuccess : kInvalidArgument;
}

// ---- Names

VoStatusCode setEntryName(IR_ShaderEntry* entry, const char* name) {
    if (!name) return kInvalidArgument;
    if (!std::strcmp(name, Ir_get_entry_name(entry))) return kSuccess;
    const std::string wish = name;  // it may be a text of the entry's own
    Ir_set_entry_name(entry, name);
    return wish == Ir_get_entry_name(entry) ? kSuccess : kNameMadeUnique;
}

// ---- Textures

namespace {

/// The texture that stands in for that parameter; null without one.
AR_TextureInfo* textureIn(const IR_ShaderEntry* entry, const char* field) {
    const auto parameter = Ir_find_parameter(entry, field);
    return parameter && parameter->map() ? parameter->map()->texture.get() : nullptr;
}

}  // namespace

VoList* mappedFieldsOf(const IR_ShaderEntry* entry) {
    auto* list = new VoList;
    for (const AR_Parameter& parameter : Ir_parameters(entry, true))
        if (parameter.map()) list->append(VoFriend::allocate<VoMappedFieldItem>(parameter.about.name));
    return list;
}

VoStatusCode addTexture(const VoHashable* owner, const char* field, const char* kind, VoTexture** added) {
    const auto* entry = recordOf<IR_ShaderEntry>(owner);
    if (!entry) return kInvalidWrapper;
    if (!field || !kind) return kInvalidArgument;
    const auto parameter = Ir_find_parameter(entry, field);
    if (!parameter || !parameter->map() || !Ir_texture_kind(kind)) return kInvalidArgument;
    if (!Ir_can_have_textures(entry)) return kFailure;
    if (const AR_TextureInfo* before = textureIn(entry, field))
        if (before->entry && !Ir_delete_shader_entry(before->entry)) return kNotDeleted;

    // Whoever heard of the deletion may have deleted the owner as well.
    auto* stillThere = recordOf<IR_ShaderEntry>(owner);
    if (!stillThere) return kFailure;
    const nesting::Postponed messages;
    IR_ShaderEntry* texture = Ir_map_texture(stillThere, field, Ir_CreateTexture(kind));
    if (added) *added = VoFriend::constructTexture(texture);
    return texture ? kSuccess : kFailure;
}

VoStatusCode removeTexture(const IR_ShaderEntry* entry, const char* field) {
    if (!field) return kInvalidArgument;
    const auto parameter = Ir_find_parameter(entry, field);
    if (!parameter || !parameter->map()) return kInvalidArgument;
    const AR_TextureInfo* texture = parameter->map()->texture.get();
    if (!texture || !texture->entry) return kFailure;
    return Ir_delete_shader_entry(texture->entry) ? kSuccess : kNotDeleted;
}

/// Textures that came without an owner have entries of other kinds beside them.
static IR_ShaderEntry* entryBehind(const VoTexture* texture) {
    const auto* entry = recordOf<IR_ShaderEntry>(texture);
    IR_ShaderEntry* next = entry ? entry->next : nullptr;
    return next && next->kind == IR_RenderInfoType::Texture ? next : nullptr;
}
VoTexture* textureBehind(const VoTexture* texture) {
    return VoFriend::constructTexture(entryBehind(texture));
}
VoStatusCode moveToNext(VoTexture* texture, int atTheEnd) {
    if (!VoIsValid(texture)) return kInvalidArgument;
    IR_ShaderEntry* next = entryBehind(texture);
    if (!next) return atTheEnd ? fail(atTheEnd) : kFailure;
    VoFriend::setDataOf(texture, next);
    return kSuccess;
}

void applyToTextures(const IR_ShaderEntry* entry, VoIterator& iterator, int& result) {
    // The iterator may delete any of them.
    std::vector<Lent<VoTexture>> textures;
    for (IR_ShaderEntry* each = entry->members; each; each = each->next)
        textures.push_back(lend(VoFriend::constructTexture(each)));
    for (const auto& texture : textures) {
        if (!VoIsValid(texture.get())) continue;
        result = iterator.func(texture.get());
        if (result) return;
    }
}

}  // namespace api
