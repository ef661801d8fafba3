#include "shading/render_info.h"

#include "shading/shader_entries.h"
#include "shading/shaders.h"

void AR_ShaderSlot::show(AR_ShaderInfo* shader) {
    if (m_shader) {
        (m_prevWearer ? m_prevWearer->m_nextWearer : m_shader->wearers) = m_nextWearer;
        if (m_nextWearer) m_nextWearer->m_prevWearer = m_prevWearer;
    }
    m_shader = shader;
    m_prevWearer = nullptr;
    m_nextWearer = shader ? shader->wearers : nullptr;
    if (m_nextWearer) m_nextWearer->m_prevWearer = this;
    if (shader) shader->wearers = this;
}

AR_ObjectInfo* IR_newRenderInfo(Dag_node* node) {
    auto* info = new AR_ObjectInfo;
    info->node = node;
    info->shaders.emplace_back(Ir_get_default_shader()).object = info;
    return info;
}
AR_ObjectInfo* IR_copyRenderInfo(const AR_ObjectInfo* info) {
    if (!info) return nullptr;
    auto* copy = new AR_ObjectInfo;
    copy->turned = info->turned;
    for (const AR_ShaderSlot& slot : info->shaders)
        copy->shaders.emplace_back(slot.shader(), slot.layered, slot.switched).object = copy;
    for (const auto& part : info->parts) copy->parts.emplace_back(IR_copyRenderInfo(part.get()));
    return copy;
}
void IR_deleteRenderInfo(AR_ObjectInfo* info) {
    delete info;
}

void IR_set_render_owner(AR_ObjectInfo* info, Dag_node* node) {
    info->node = node;
    for (const auto& part : info->parts) part->node = node;
}
