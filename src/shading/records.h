// What an entry stands for, as what it is.
#pragma once
#include "shading/combined_shaders.h"
#include "shading/environment.h"
#include "shading/lights.h"
#include "shading/shader_entries.h"
#include "shading/shaders.h"
#include "shading/textures/textures.h"

/// Calls the function with the record that has the list of fields: of a light, its look. Not at all for an entry without one.
template <class Visit>
void Ir_visit_record(const IR_ShaderEntry* entry, Visit visit) {
    if (!entry || !entry->record) return;
    switch (entry->kind) {
        case IR_RenderInfoType::Shader:
            return visit(*static_cast<AR_ShaderInfo*>(entry->record));
        case IR_RenderInfoType::Texture:
            return visit(*static_cast<AR_TextureInfo*>(entry->record));
        case IR_RenderInfoType::Environment:
            return visit(*static_cast<AR_EnvironmentInfo*>(entry->record));
        case IR_RenderInfoType::Light:
            return visit(*Ir_light_look(static_cast<AR_LightInfo*>(entry->record)));
        case IR_RenderInfoType::LayeredShader:
            return visit(*static_cast<AR_LayeredShaderInfo*>(entry->record));
        case IR_RenderInfoType::SwitchShader:
            return visit(*static_cast<AR_SwitchShaderInfo*>(entry->record));
    }
}
