#include "checks/list_comparison.h"

#include <fmt/format.h>

#include <algorithm>

#include "checks/named_pairs.h"
#include "scene/layers/table.h"
#include "shading/shader_entries.h"

namespace {

NamedList<IR_ShaderEntry> shadersOf(const IR_ShaderEntry* first) {
    NamedList<IR_ShaderEntry> shaders;
    for (const IR_ShaderEntry* entry = first; entry; entry = entry->next)
        if (entry->kind == IR_RenderInfoType::Shader || entry->kind == IR_RenderInfoType::LayeredShader ||
            entry->kind == IR_RenderInfoType::SwitchShader)
            shaders.push_back({Ir_get_entry_name(entry), entry});
    return shaders;
}

const char* kindOf(const IR_ShaderEntry* shader) {
    switch (shader->kind) {
        case IR_RenderInfoType::LayeredShader:
            return "SL_LAYEREDSHADER";
        case IR_RenderInfoType::SwitchShader:
            return "SL_SWITCHSHADER";
        default:
            return "SL_SHADER";
    }
}

void addLayers(const MO_Layer* first, NamedList<MO_Layer>& layers) {
    for (const MO_Layer* layer = first; layer; layer = layer->next) {
        const char* name = layer_name(layer);
        layers.push_back({name ? name : "", layer});
        addLayers(layer->firstChild, layers);
    }
}

bool haveSameName(const MO_Layer* a, const MO_Layer* b) {
    return a && b ? a->name == b->name : a == b;
}

bool haveSamePlane(const MO_Layer& a, const MO_Layer& b) {
    return std::ranges::equal(a.symmetryPlane.origin, b.symmetryPlane.origin) &&
           std::ranges::equal(a.symmetryPlane.normal, b.symmetryPlane.normal);
}

}  // namespace

std::vector<std::string> MO_compare_shaders(const ComparedShaders& a, const ComparedShaders& b) {
    std::vector<std::string> lines;
    const std::string* const scenes[] = {&a.scene, &b.scene};
    NamedList<IR_ShaderEntry> shaders[] = {shadersOf(a.first), shadersOf(b.first)};
    if (shaders[0].size() != shaders[1].size())
        lines.push_back(
            fmt::format("[Material]: Different number of Layered-, Switch-, and normal Shaders: "
                        "{} in '{}', {} in '{}'.",
                        shaders[0].size(), a.scene, shaders[1].size(), b.scene));
    eachByName(
        shaders,
        [&](int side, const IR_ShaderEntry* shader) {
            lines.push_back(fmt::format("[Material]: Shader '{}' found only in universe '{}'.",
                                        Ir_get_entry_name(shader), *scenes[side]));
        },
        [&](std::string_view name, const IR_ShaderEntry* x, const IR_ShaderEntry* y) {
            if (x->kind != y->kind)
                lines.push_back(
                    fmt::format("[Material]: Shader '{}' has differing type: '{}' in '{}' and '{}' in "
                                "'{}'. No further checks possible.",
                                name, kindOf(x), a.scene, kindOf(y), b.scene));
            else if (!Ir_entries_are_same(x, y))
                lines.push_back(fmt::format("[Material]: Shader '{}' has differing data.", name));
        });
    return lines;
}

std::vector<std::string> MO_compare_layers(const ComparedLayers& a, const ComparedLayers& b) {
    std::vector<std::string> lines;
    const ComparedLayers* const tables[] = {&a, &b};
    NamedList<MO_Layer> layers[2];
    for (const int side : {0, 1})
        if (tables[side]->table) addLayers(layer_table_root(*tables[side]->table), layers[side]);
    if (layers[0].size() != layers[1].size())
        lines.push_back(fmt::format("[Layer]: Different number of Layers: {} in '{}', {} in '{}'.",
                                    layers[0].size(), a.scene, layers[1].size(), b.scene));
    eachByName(
        layers,
        [&](int side, const MO_Layer* layer) {
            lines.push_back(fmt::format("[Layer]: Layer '{}' found only in universe '{}'.", layer_name(layer),
                                        tables[side]->scene));
        },
        [&](std::string_view name, const MO_Layer* x, const MO_Layer* y) {
            const auto differs = [&](bool isSo, const char* what) {
                if (isSo) lines.push_back(fmt::format("[Layer]: Layer '{}' has differing {}.", name, what));
            };
            differs(!haveSameName(x->parent, y->parent), "parents");
            differs(!haveSameName(x->next, y->next), "siblings");
            differs(!haveSameName(x->prev, y->prev), "siblings");
            if (x->number != y->number)
                lines.push_back(
                    fmt::format("[Layer]: Layer '{}' has differing ID: {} in  '{}' and {} in '{}'.", name,
                                x->number, a.scene, y->number, b.scene));
            differs(x->colour != y->colour, "color");
            differs(!haveSamePlane(*x, *y), "symmetry plane");
            differs(x->flags != y->flags, "flag (invisible, pickable, ...)");
        });
    return lines;
}
