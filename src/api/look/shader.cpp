/*
 * Implements the VoShader wrapper on top of the shader list's entries. entryOf leads from the
 * wrapper to its entry and infoOf one step further to the AR_ShaderInfo record; when there is
 * none, the members answer with null, false or an error status. A default-built wrapper is tied to
 * an entry by create, which files a new record first. Members shared with VoTexture come from
 * entries.def.
 */
#include "vorel/VoShader.h"

#include <algorithm>
#include <string_view>

#include "api/core/guards.h"
#include "api/core/records/blind_data.h"
#include "api/look/entries.h"
#include "scene/item_kinds.h"
#include "shading/shader_entries.h"
#include "shading/shaders.h"
#include "shading/usage.h"
#include "vorel/VoTexture.h"

namespace {

IR_ShaderEntry* entryOf(const VoShader* shader) {
    return recordOf<IR_ShaderEntry>(shader);
}
AR_ShaderInfo* infoOf(const VoShader* shader) {
    const IR_ShaderEntry* entry = entryOf(shader);
    // The entry's record is untyped, so this cast relies on a VoShader being tied only to entries
    // that hold an AR_ShaderInfo.
    return entry ? static_cast<AR_ShaderInfo*>(entry->record) : nullptr;
}

}  // namespace

// The macros must be defined before the include, which builds the members for the class named
// here.
#define LOOK_CLASS VoShader
#define LOOK_HAS_PARAMETERS
#include "api/look/entries.def"

VoShader::VoShader() = default;
VoShader::~VoShader() = default;

VoStatusCode VoShader::create() {
    // Lives until the function returns, so those who hear of the new entry do so only after
    // setData has tied this wrapper to it.
    const nesting::Postponed messages;
    IR_ShaderEntry* entry = api::file(Ir_new_shader(nullptr));
    return entry && setData(entry) ? kSuccess : fail(44001);
}
VoShader* VoShader::copyObject() const {
    const nesting::Postponed messages;
    const AR_ShaderInfo* info = infoOf(this);
    // The return value is built while messages are still held back, so the wrapper exists before
    // others hear of the copy. The new wrapper is the caller's to delete.
    return info ? VoFriend::constructShader(api::file(Ir_new_shader(info, true))) : nullptr;
}
VoObjectType VoShader::type() const {
    return kShaderType;
}
VoStatusCode VoShader::deleteObject() {
    // Tested first so that a wrapper without an entry can be told from an entry that refuses to be
    // deleted, which gives kFailure.
    if (!isValid()) return kInvalidWrapper;
    return Ir_delete_shader_entry(entryOf(this)) ? kSuccess : kFailure;
}

bool VoShader::isUsed() const {
    return isValid() && Ir_shader_entry_is_used(entryOf(this));
}

// ---- Parameters

const char* VoShader::shadingModel() const {
    const AR_ShaderInfo* info = infoOf(this);
    if (!info) return nullptr;
    const auto is = [&](const AR_Choice& model) { return model.value == int(info->shading.model); };
    // The row found is read without comparing it to the end, so every shading model needs its row
    // in kShadingModels. Adding a model means adding a row.
    return std::ranges::find_if(kShadingModels, is)->label;
}
VoStatusCode VoShader::setShadingModel(const char* model) {
    AR_ShaderInfo* info = infoOf(this);
    if (!info) return kInvalidWrapper;
    // Compares the text, not the pointers, and has to match exactly, including case. A null model
    // matches no row and ends as kInvalidArgument.
    const auto is = [&](const AR_Choice& each) { return model && each.label == std::string_view(model); };
    const auto* found = std::ranges::find_if(kShadingModels, is);
    if (found == std::end(kShadingModels)) return kInvalidArgument;
    Ir_set_shading_model(info, static_cast<AR_ShadingModel>(found->value));
    return kSuccess;
}

VoStatusCode VoShader::parameter(VoShadingFields field, double& value) const {
    return isValid() ? api::getParameter(entryOf(this), field, value) : kInvalidWrapper;
}

// ---- Textures

VoTexture* VoShader::nextTexture(const VoTexture* texture) const {
    // Null asks for the start, so a loop can begin with null and pass in each result in turn.
    if (!texture) return firstTexture();
    return isValid() ? api::textureBehind(texture) : nullptr;
}
VoStatusCode VoShader::nextTextureD(VoTexture* texture) const {
    return isValid() ? api::moveToNext(texture, 0) : kInvalidWrapper;
}

// ---- Bytes of the program's own

VoStatusCode VoShader::blindData(int userType, long& size, const char*& data) const {
    return blindDataOn(ITEM_SHADER_ENTRY, entryOf(this), userType, size, data);
}
VoStatusCode VoShader::setBlindData(int userType, long size, const char* data) {
    return setBlindDataOn(ITEM_SHADER_ENTRY, entryOf(this), userType, size, data);
}
VoStatusCode VoShader::removeBlindData(int userType) {
    return removeBlindDataOn(ITEM_SHADER_ENTRY, entryOf(this), userType);
}
