// The record behind a VoTexture.
#pragma once
#include "api/core/guards.h"
#include "shading/shader_entries.h"
#include "shading/textures/textures.h"
#include "vorel/VoTexture.h"

namespace api {

/// Null for a texture that is gone.
inline AR_TextureInfo* textureOf(const VoTexture* texture) {
    const auto* entry = recordOf<IR_ShaderEntry>(texture);
    return entry ? static_cast<AR_TextureInfo*>(entry->record) : nullptr;
}
/// What that kind of texture has for itself; null for others.
template <class Kind>
Kind* textureOf(const VoTexture* texture) {
    AR_TextureInfo* info = textureOf(texture);
    return info ? info->data.template as<Kind>() : nullptr;
}

}  // namespace api
