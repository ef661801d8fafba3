#include "vorel/VoTextureExt.h"

#include <algorithm>

#include "api/look/textures.h"
#include "files/native/extracted.h"
#include "shading/environment.h"
#include "universe/universe.h"
#include "vorel/VoList.h"
#include "vorel/VoRampFieldItem.h"

bool VoTextureExt::isACubeEnvironmentTexture(const VoTexture* texture) {
    return api::textureOf<AR_CubeTexture>(texture);
}
bool VoTextureExt::isARampTexture(const VoTexture* texture) {
    return api::textureOf<AR_RampTexture>(texture);
}
bool VoTextureExt::isAStencilTexture(const VoTexture* texture) {
    return api::textureOf<AR_StencilTexture>(texture);
}

static const char* imageOf(const AR_TextureMap& side) {
    const auto* file = side.texture ? side.texture->data.as<AR_FileTexture>() : nullptr;
    return file && !file->image.empty() ? file->image.c_str() : nullptr;
}

VoStatusCode VoTextureExt::cubePixFileParameters(const VoTexture* texture, const char*& left,
                                                 const char*& right, const char*& top, const char*& bottom,
                                                 const char*& front, const char*& back) {
    if (!VoIsValid(texture)) return kInvalidWrapper;
    const auto* cube = api::textureOf<AR_CubeTexture>(texture);
    if (!cube || !left || !right || !top || !bottom || !front || !back) return kInvalidArgument;
    left = imageOf(cube->left);
    right = imageOf(cube->right);
    top = imageOf(cube->top);
    bottom = imageOf(cube->bottom);
    front = imageOf(cube->front);
    back = imageOf(cube->back);
    return kSuccess;
}

VoList* VoTextureExt::rampFields(const VoTexture* texture) {
    const auto* ramp = api::textureOf<AR_RampTexture>(texture);
    if (!ramp || ramp->entries.empty()) return nullptr;
    auto* list = new VoList;
    for (const auto& [position, color, alpha] : ramp->entries)
        list->append(new VoRampFieldItem(color[0], color[1], color[2], alpha, position));
    return list;
}

VoStatusCode VoTextureExt::stencilImageParameters(const VoTexture* texture, float& red, float& green,
                                                  float& blue, float& value) {
    if (!VoIsValid(texture)) return kInvalidWrapper;
    const auto* stencil = api::textureOf<AR_StencilTexture>(texture);
    if (!stencil) return kInvalidArgument;
    red = stencil->image.value[0];
    green = stencil->image.value[1];
    blue = stencil->image.value[2];
    value = stencil->image.value[3];
    return kSuccess;
}
VoStatusCode VoTextureExt::stencilMaskParameter(const VoTexture* texture, float& value) {
    if (!VoIsValid(texture)) return kInvalidWrapper;
    const auto* stencil = api::textureOf<AR_StencilTexture>(texture);
    if (!stencil) return kInvalidArgument;
    value = stencil->mask.number();
    return kSuccess;
}

// ---- The background

static const AR_Background* background() {
    const AR_EnvironmentInfo* environment = IR_first_environment(VO_getShaderList());
    return environment ? &environment->background : nullptr;
}
const char* VoTextureExt::environmentPixFileBackdrop() {
    const AR_Background* behind = background();
    return behind && !behind->backdrop.empty() ? behind->backdrop.c_str() : nullptr;
}
bool VoTextureExt::environmentPixFileSequence() {
    return background() && background()->sequence;
}

// ---- Images that came with the scene

bool VoTextureExt::isTextureEmbedded(const VoTexture* texture) {
    const char* image = VoIsValid(texture) ? texture->filename() : nullptr;
    return image && isEmbeddedFile(image);
}
bool VoTextureExt::extractTexture(const VoTexture* texture, const char* destination) {
    return destination && isTextureEmbedded(texture) &&
           extractFileReference(destination, texture->filename());
}

VoShader* VoTextureExt::getShader(const VoTexture* texture) {
    const auto* own = recordOf<IR_ShaderEntry>(texture);
    IR_ShaderEntry* entry = own ? own->parent : nullptr;
    if (entry && entry->kind == IR_RenderInfoType::Texture) entry = entry->parent;
    return entry && entry->kind == IR_RenderInfoType::Shader ? VoFriend::constructShader(entry) : nullptr;
}
