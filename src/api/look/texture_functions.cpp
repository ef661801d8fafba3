#include "vorel/textureFunctions.h"

#include <algorithm>
#include <bit>
#include <string_view>
#include <vector>

#include "api/look/textures.h"
#include "render/textures/hardware.h"
#include "scene/node.h"
#include "shading/parameters.h"
#include "system/nesting.h"
#include "universe/universe.h"
#include "vorel/VoDagNode.h"

VoTexture* Ir_CreateTexture(const char* kind) {
    const nesting::Postponed messages;
    AR_TextureInfo* texture = kind && VO_getUniverse() ? Ir_CreateTexture(std::string_view(kind)) : nullptr;
    return texture ? VoFriend::constructTexture(Ir_append_shader_entry(texture)) : nullptr;
}
int Ir_DeleteTexture(VoTexture* texture) {
    return texture && texture->deleteObject() == kSuccess;
}

// ---- Where they stand

int Ir_create_texture_dag(VoTexture* texture) {
    AR_TextureInfo* info = api::textureOf(texture);
    if (info) Ir_create_texture_dag(info);
    return info && info->node;
}
int Ir_copy_texture_dag(const VoDagNode* from, VoDagNode* to) {
    return to && to->copyTransform(from) == kSuccess;
}
int Ir_init_all_texture_dags(const VoTexture* texture, bool) {
    return VoIsValid(texture);
}
int Ir_init_texture_transforms() {
    return 1;
}

// ---- As images

namespace {

/// What the texture stands in for.
AR_Rgba valueUnder(const VoTexture* texture) {
    const auto* entry = recordOf<IR_ShaderEntry>(texture);
    const char* field = entry && entry->parent ? texture->fieldType() : nullptr;
    const auto parameter = field ? Ir_find_parameter(entry->parent, field) : std::nullopt;
    return parameter ? parameter->map()->value : AR_Rgba();
}

template <class Pixel, class Convert>
int paint(const VoTexture* texture, int width, int height, Pixel* pixels, bool withoutPlacement,
          const VoDagNode* object, Convert convert) {
    const AR_TextureInfo* info = api::textureOf(texture);
    if (!info || !pixels || width < 1 || height < 1) return 0;
    const AR_Rgba under = valueUnder(texture);
    const auto* node = recordOf<Dag_node>(object);
    std::vector<AR_Rgba> colors = AR_paint_texture(*info, width, height, !withoutPlacement,
                                                   node ? std::string_view(node->name) : "", under);
    colors.resize(size_t(width) * size_t(height), under);  // one that is switched off shows nothing
    std::ranges::transform(colors, pixels, convert);
    return 1;
}

}  // namespace

int Ir_tglshade_texture_sample(const VoTexture* texture, int width, int height, VoPixel* pixels,
                               bool withoutPlacement, const VoDagNode* object) {
    return paint(texture, width, height, pixels, withoutPlacement, object,
                 [](const AR_Rgba& color) { return std::bit_cast<VoPixel>(AR_pixel_of(color)); });
}
int Ir_tglshade_texture_sample_bump(const VoTexture* texture, int width, int height, float* heights,
                                    bool withoutPlacement, const VoDagNode* object) {
    return paint(texture, width, height, heights, withoutPlacement, object, AR_height_of);
}
int Ir_tglshade_texture_sample_shademap(const VoTexture* texture, int width, int height, VoPixel* pixels,
                                        bool withoutPlacement, const VoDagNode* object) {
    return paint(texture, width, height, pixels, withoutPlacement, object,
                 [](const AR_Rgba& color) { return std::bit_cast<VoPixel>(AR_shading_pixel_of(color)); });
}
bool Ir_tglshade_texture_sample_hwxform(const VoTexture* texture, float& uOffset, float& vOffset,
                                        float& uScale, float& vScale) {
    const AR_TextureInfo* info = api::textureOf(texture);
    const auto placement = info ? AR_hardware_placement(*info) : std::nullopt;
    if (!placement) return false;
    uOffset = placement->uOffset, vOffset = placement->vOffset;
    uScale = placement->uScale, vScale = placement->vScale;
    return true;
}
