#include "shading/assignment.h"

#include <algorithm>

#include "application/undo.h"
#include "events/events.h"
#include "scene/look/render_info.h"
#include "scene/node.h"
#include "scene/walks/walkers.h"
#include "shading/render_info.h"
#include "shading/shader_entries.h"
#include "shading/shaders.h"

namespace {

/// Changes what each object at or below the node wears. The edit answers whether it changed anything.
template <class Edit>
void editLooks(const char* label, Dag_node* top, Edit edit) {
    if (!top) return;
    VO_undo_call_unsupported(label, false);
    std::vector<Dag_node*> nodes;
    for (DagWalker walk(top); walk.notAtEnd(); walk.next())
        if (!DAG_get_first_child(walk.current())) nodes.push_back(walk.current());
    for (Dag_node* node : nodes) {
        AR_ObjectInfo* info = DAG_get_render_info(node, true);
        if (info && edit(*info)) MSG_send_dag_modified_shade_assignment(node);
    }
}

}  // namespace

void Ir_assign_shader_to_node(Dag_node* node, AR_ShaderInfo* shader) {
    if (!shader) return;
    editLooks("Ir_assign_shader_to_node", node, [&](AR_ObjectInfo& info) {
        info.shaders.clear();
        info.shaders.emplace_back(shader).object = &info;
        return true;
    });
}

void Ir_layer_shader_on_node(Dag_node* node, AR_ShaderInfo* shader) {
    if (!shader) return;
    editLooks("Ir_layer_shader_on_node", node, [&](AR_ObjectInfo& info) {
        if (std::ranges::find(info.shaders, shader, &AR_ShaderSlot::shader) != info.shaders.end())
            return false;
        info.shaders.emplace_front(shader).object = &info;
        return true;
    });
}

namespace {

/// Until nobody wears the shader.
template <class Edit>
void editWearers(AR_ShaderInfo* shader, Edit edit) {
    std::vector<Dag_node*> nodes;
    while (AR_ShaderSlot* slot = shader->wearers) {
        if (slot->object && slot->object->node) nodes.push_back(slot->object->node);
        edit(slot);
    }
    for (Dag_node* node : nodes) MSG_send_dag_modified_shade_assignment(node);
}

}  // namespace

void Ir_detach_shader(AR_ShaderInfo* shader) {
    AR_ShaderInfo* standard = Ir_get_default_shader();
    if (!shader || shader == standard) return;
    editWearers(shader, [&](AR_ShaderSlot* slot) {
        AR_ObjectInfo* object = slot->object;
        if (object->shaders.size() == 1) return slot->show(standard);
        object->shaders.remove_if([&](const AR_ShaderSlot& each) { return &each == slot; });
    });
}

void Ir_replace_shader_everywhere(AR_ShaderInfo* from, AR_ShaderInfo* to) {
    if (!from || !to || from == to) return;
    editWearers(from, [&](AR_ShaderSlot* slot) { slot->show(to); });
}
