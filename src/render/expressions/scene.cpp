/*
 * Resolves a symbol to the scene object that bears its text as name. The symbol's type is checked
 * before any search, and no result is kept here between calls. Lights are found through their
 * node, while shaders and textures have searches of their own.
 */
#include "render/expressions/scene.h"

#include "render/expressions/symbols.h"
#include "scene/viewing/lights.h"
#include "scene/walks/named_nodes.h"
#include "shading/shader_entries.h"
#include "shading/shaders.h"
#include "shading/textures/textures.h"

namespace {

// False for null too, so callers may read the symbol once this holds.
bool isOf(const AR_Symbol* symbol, AR_ExpType type) {
    return symbol && symbol->type == type;
}

}  // namespace

Dag_node* AR_node_of(const AR_Symbol* symbol) {
    if (!symbol || !AR_is_of_scene(symbol->type)) return nullptr;
    switch (symbol->type) {
        case AR_EXP_TYPE_SHADER:
        case AR_EXP_TYPE_TEXTURE:
        case AR_EXP_TYPE_PARAM_CV_CURVE:  // an action
            return nullptr;
        default:
            return DAG_find_spelt(std::string(symbol->text()));
    }
}

AR_LightInfo* AR_light_of(const AR_Symbol* symbol) {
    const Dag_node* node = isOf(symbol, AR_EXP_TYPE_LIGHT) ? AR_node_of(symbol) : nullptr;
    return node ? DAG_get_light(node) : nullptr;
}

AR_ShaderInfo* AR_shader_of(const AR_Symbol* symbol) {
    return isOf(symbol, AR_EXP_TYPE_SHADER) ? Ir_find_shader_by_name(symbol->text()) : nullptr;
}

AR_TextureInfo* AR_texture_of(const AR_Symbol* symbol) {
    if (!isOf(symbol, AR_EXP_TYPE_TEXTURE)) return nullptr;
    // Entries without a texture are passed over, and the first with a matching name wins.
    for (TiteratorShaderList each(true); each.notAtEnd(); each.next())
        if (each.texture() && each.texture()->name == symbol->text()) return each.texture();
    return nullptr;
}
