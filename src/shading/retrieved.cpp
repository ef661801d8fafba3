// Looks of a scene that was read, before it joins another one.
#include "files/native/packet_file.h"
#include "files/native/retrieve.h"
#include "scene/walks/walkers.h"
#include "shading/assignment.h"
#include "shading/records.h"
#include "universe/universe.h"

/// What was read wears the shader that objects of the target have without one of their own.
bool SR_pruneShaders(SR_WireFileAttributes& file) {
    VO_setUniverse(file.target);
    AR_ShaderInfo* shader = Ir_get_default_shader();
    VO_setUniverse(file.read);
    for (Dag_node* node = file.read->world; node; node = node->next) Ir_assign_shader_to_node(node, shader);
    using enum IR_RenderInfoType;
    Ir_drop_shader_entries({LayeredShader, SwitchShader, Shader});
    return true;
}

bool SR_pruneEnvironments(SR_WireFileAttributes&) {
    Ir_drop_shader_entries({IR_RenderInfoType::Environment});
    return true;
}

/// Files of single shaders, textures and lights know no layers: the numbers are those of another scene.
bool SR_prepareShaders(SR_WireFileAttributes& file) {
    if (file.header.getKind() != kModelFile)
        DAG_for_each_behind(file.read->world, [](Dag_node* node) { node->layer = 0; });
    return true;
}

/// Lights of older files have no look, and no place in the list. What kind they are shows by their handles.
bool SR_prepareLights(SR_WireFileAttributes& file) {
    DAG_for_each_behind(file.read->world, [](Dag_node* node) {
        AR_LightInfo* light = DAG_get_type(node) == DAG_LIGHT ? DAG_get_light(node) : nullptr;
        if (!light || light->node != node) return;
        if (const DAG_LightNodes nodes = DAG_get_light_handles(node); nodes && !light->look)
            for (int i = 0; i <= static_cast<int>(AR_LightType::Volume); ++i) {
                const auto type = static_cast<AR_LightType>(i);
                const std::string_view handle = DAG_get_handle(nodes.view)->kind->name;
                if (handle.starts_with(Ir_light_type_name(type))) Ir_light_look(light)->type = type;
            }
        Ir_get_shader_entry_for_light(light);
    });
    return true;
}
