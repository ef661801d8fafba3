/*
 * Makes, compares and changes shaders, and detaches those that are deleted from the places that
 * show them. A shader is a bare record until it is filed; later changes are announced through its
 * entry. A parameter's code can depend on the shading model, so a change of model matches textures
 * and animation by keyword.
 */
#include "shading/shaders.h"

#include <algorithm>
#include <map>

#include "animation/channels.h"
#include "application/undo.h"
#include "shading/render_info.h"
#include "shading/shader_entries.h"

void announceChange(AR_ShaderInfo* shader) {
    Ir_announce_entry_modified(shader->entry);
}

// Each show(nullptr) has to take its slot off the front of the list, or these loops would never
// end.
AR_ShaderInfo::~AR_ShaderInfo() {
    while (wearers) wearers->show(nullptr);
    while (memberships) memberships->show(nullptr);
}

AR_ShaderInfo* Ir_new_shader(const AR_ShaderInfo* source, bool defaultName) {
    auto* shader = new AR_ShaderInfo;
    if (source) qx::copyFields(*source, *shader);
    shader->name = source && !defaultName ? source->name : "Shader";
    return shader;
}

// Without `exact`, everything from the last # on is cut off: "Shader#2" and "Shader#15" both
// become "Shader". A name without # stays whole.
bool Ir_compare_shader_names(std::string_view a, std::string_view b, bool exact) {
    return exact ? a == b : a.substr(0, a.rfind('#')) == b.substr(0, b.rfind('#'));
}

bool Ir_compare_shader(const AR_ShaderInfo* a, const AR_ShaderInfo* b, bool exactNames) {
    return a && b && Ir_compare_shader_names(a->name, b->name, exactNames) && !qx::differingField(*a, *b);
}

void AR_Shading::setRoughness(double roughness) {
    const bool isMirror = !(roughness > 0);
    // Only a specularity of 0 is raised to 1 when the surface stops being a mirror; other values
    // are kept.
    specularity = isMirror ? 0 : specularity == 0 ? 1 : specularity;
    // For a roughness of 0.1, Phong gets 1 / 0.03, cut to 33, and the other models an eccentricity
    // of 0.22.
    if (model == AR_ShadingModel::Phong)
        shinyness = isMirror ? 20 : static_cast<int32_t>(std::min(1 / (3 * roughness * roughness), 1000.0));
    else if (!isMirror)
        eccentricity = static_cast<float>(std::min(2.2 * roughness, 0.999));
}

// ---- Another shading model

namespace {

/// The parameters that matter, by their keywords.
std::map<std::string_view, AR_Parameter> parametersOf(AR_ShaderInfo* shader) {
    IR_ShaderEntry standIn;  // the shader may not be filed
    standIn.record = shader;
    std::map<std::string_view, AR_Parameter> found;
    for (const AR_Parameter& parameter : Ir_parameters(&standIn, true))
        found.emplace(parameter.about.name, parameter);
    return found;
}

}  // namespace

void Ir_set_shading_model(AR_ShaderInfo* shader, AR_ShadingModel model) {
    if (!shader || shader->shading.model == model) return;
    VO_undo_call_unsupported("Ir_set_shading_model", false);
    // Must be read before the model changes, since the codes in it are those of the old model.
    const auto before = parametersOf(shader);
    shader->shading.model = model;
    shader->shading.gloss = 1;
    shader->shading.specularRolloff = shader->shading.eccentricity = 0.3F;
    shader->shading.shinyness = 20;

    const auto now = parametersOf(shader);
    const AI_Item item{ITEM_SHADER_ENTRY, shader->entry};
    for (const auto& [keyword, parameter] : before) {
        const auto same = now.find(keyword);
        for (int i = 0; i < parameter.type->numbers; ++i) {
            Aa_Channel* channel = AI_find_channel_for_field(item, parameter.about.code + i);
            // From Blinn to Phong, the channels of specular move from 28 + i to 21 + i, while that
            // of eccentricity, which Phong lacks, is deleted. A channel that can't be reattached
            // is deleted too.
            if (!channel || (same != now.end() && same->second.about.code == parameter.about.code)) continue;
            if (same == now.end() ||
                Aa_channel_reattach(channel, item, same->second.about.code + i) != AA_Status::Ok)
                Aa_channel_delete(channel);
        }
        if (same == now.end() && parameter.map()) parameter.map()->texture = {};
    }
    announceChange(shader);
}
