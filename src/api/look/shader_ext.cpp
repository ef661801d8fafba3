/*
 * Reads and writes shader values that lie outside VoShader's parameter calls, among them gloss,
 * material tags and ids for other renderers, and plugin data. The functions go from the wrapper to
 * its record; getters read the field directly, while setters go through api::setValue and turn its
 * zero status into true. Two functions stand apart: one finds the layered shader that a node
 * wears, the other copies an icon image.
 */
#include "vorel/VoShaderExt.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <string_view>
#include <vector>

#include "api/look/combined.h"
#include "api/look/values.h"
#include "scene/look/render_info.h"
#include "shading/render_info.h"
#include "vorel/VoDagNode.h"

AR_ShaderInfo* VoShaderExt::getShaderPtr(const VoShader* shader) {
    // Hands out the record itself, not a copy, so writing through it changes the shader without
    // passing through api::setValue.
    return api::infoOf(shader);
}

// ---- Values

/// Null for a shader whose model doesn't shine.
static AR_ShaderInfo* shinyOf(const VoShader* shader) {
    AR_ShaderInfo* info = api::infoOf(shader);
    if (!info) return nullptr;
    const AR_ShadingModel model = info->shading.model;
    // Only Phong and Blinn pass. The gloss and specularity calls all go through here, so for other
    // models the getters give 0 and the setters refuse with false.
    return model == AR_ShadingModel::Phong || model == AR_ShadingModel::Blinn ? info : nullptr;
}

float VoShaderExt::getGloss(const VoShader* shader) {
    const AR_ShaderInfo* info = shinyOf(shader);
    return info ? info->shading.gloss : 0;
}
bool VoShaderExt::setGloss(VoShader* shader, float gloss) {
    AR_ShaderInfo* info = shinyOf(shader);
    // The lambda names the field and setValue does the writing. Its status is zero on success,
    // hence the negation.
    return info && !api::setValue(
                       info, [](AR_ShaderInfo& s) -> float& { return s.shading.gloss; }, gloss);
}
float VoShaderExt::getSpecularity(const VoShader* shader) {
    const AR_ShaderInfo* info = shinyOf(shader);
    return info ? info->shading.specularity : 0;
}
bool VoShaderExt::setSpecularity(VoShader* shader, float specularity) {
    AR_ShaderInfo* info = shinyOf(shader);
    return info && !api::setValue(
                       info, [](AR_ShaderInfo& s) -> float& { return s.shading.specularity; }, specularity);
}

// ---- Other renderers

void VoShaderExt::getPRAXMaterialTag(const VoShader* shader, char** tag) {
    const AR_ShaderInfo* info = api::infoOf(shader);
    if (!info || !tag) return;
    // Searches the table by number through the projection onto value. A number without a row reads
    // as "None". The text is made with strdup, so the caller releases it with free; if the shader
    // has no record, *tag isn't touched.
    const auto* found = std::ranges::find(kMaterialTags, info->materialTag, &AR_Choice::value);
    *tag = strdup(found == std::end(kMaterialTags) ? "None" : found->label);
}
bool VoShaderExt::setPRAXMaterialTag(VoShader* shader, const char* tag) {
    AR_ShaderInfo* info = api::infoOf(shader);
    if (!info) return false;
    const auto isMeant = [&](const AR_Choice& each) { return tag && each.label == std::string_view(tag); };
    const auto* found = std::ranges::find_if(kMaterialTags, isMeant);
    // An unknown or null tag isn't refused but stored as 0, so true means that a value was stored,
    // not that the tag was known.
    const int code = found == std::end(kMaterialTags) ? 0 : found->value;
    return !api::setValue(
        info, [](AR_ShaderInfo& s) -> int32_t& { return s.materialTag; }, code);
}
void VoShaderExt::getPRAXUuid(const VoShader* shader, char** uuid) {
    if (const AR_ShaderInfo* info = api::infoOf(shader)) api::copyUuid(info->materialUuid, uuid);
}
bool VoShaderExt::setPRAXUuid(VoShader* shader, const char* uuid) {
    AR_ShaderInfo* info = api::infoOf(shader);
    // A null id is stored as an empty string, which clears the old one.
    return info &&
           !api::setValue(
               info, [](AR_ShaderInfo& s) -> std::string& { return s.materialUuid; }, uuid ? uuid : "");
}

VoStatusCode VoShaderExt::getRenderMaterialData(const VoShader* shader, const char* key,
                                                unsigned long long& size, const char*& data) {
    return api::getPluginData(api::infoOf(shader), key, size, data);
}

// ---- Layers on a node

const char* VoShaderExt::GetDagLayeredShaderName(const VoDagNode* node) {
    const AR_ObjectInfo* worn = DAG_get_render_info(recordOf<Dag_node>(node), true);
    if (!worn) return nullptr;
    // Nothing on the node is asked for a layered shader's name; it is found by comparing the
    // node's slots with each layered shader in the list. If two hold the same members in the same
    // order, the first in the list wins.
    for (TiteratorShaderList each(false); each.notAtEnd(); each.next()) {
        const AR_LayeredShaderInfo* layered = each.layeredShader();
        const auto isSame = [](const AR_ShaderSlot& a, const AR_ShaderSlot& b) {
            return a.shader() == b.shader();
        };
        // The node's slots run opposite to the members: members A, B, C match slots C, B, A.
        // Because both ends are given, std::equal also demands equal counts, so a node wearing
        // only C and B doesn't match.
        if (layered && std::equal(worn->shaders.begin(), worn->shaders.end(), layered->members.rbegin(),
                                  layered->members.rend(), isSame))
            return layered->name.c_str();
    }
    return nullptr;
}

void VoShaderExt::storeShaderIcon(const char* source, const char* destination) {
    VoPixFile from, to;
    // The destination is opened only after the source could be read, so a bad source leaves an
    // existing file there untouched. Failures end quietly, as there is no result to report them.
    if (from.openForRead(source) != kSuccess) return;
    if (to.openForWrite(destination, from.width(), from.height(), 3, VoPixFile::kPng) != kSuccess) return;
    // One row serves both files, because the destination was opened with the width of the source.
    std::vector<VoPixel> row(size_t(from.width()));
    while (from.read(row.data()) > 0) to.write(row.data());
}
