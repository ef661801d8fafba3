// Shaders, textures, lights and environments of a scene that joins another one. What the other has already isn't doubled.
#include "universe/merge.h"

#include <algorithm>
#include <map>
#include <string>
#include <vector>

#include "shading/assignment.h"
#include "shading/combined_shaders.h"
#include "shading/environment.h"
#include "shading/shader_entries.h"
#include "shading/shaders.h"
#include "universe/universe.h"

void VO_mergeShaders(VO_Merge& merge);

namespace {

std::vector<IR_ShaderEntry*> entriesOf(const VO_Universe& universe) {
    std::vector<IR_ShaderEntry*> found;
    for (TiteratorShaderList each(universe.shaders.get(), false); each.notAtEnd(); each.next())
        found.push_back(each.current());
    return found;
}

bool isSame(const IR_ShaderEntry* a, const IR_ShaderEntry* b) {
    const auto compare = [&]<class Record>(bool (*same)(const Record*, const Record*, bool)) {
        return same(static_cast<const Record*>(a->record), static_cast<const Record*>(b->record), false);
    };
    if (a->kind != b->kind) return false;
    if (a->kind == IR_RenderInfoType::Shader) return compare(Ir_compare_shader);
    if (a->kind == IR_RenderInfoType::LayeredShader) return compare(Ir_compare_layered_shader);
    if (a->kind == IR_RenderInfoType::SwitchShader) return compare(Ir_compare_switch_shader);
    return a->kind == IR_RenderInfoType::Environment && compare(Ir_compare_environment);
}

/// What was worn of the one is worn of the other.
void replace(const IR_ShaderEntry* from, const IR_ShaderEntry* to) {
    if (from->kind == IR_RenderInfoType::Shader)
        Ir_replace_shader_everywhere(static_cast<AR_ShaderInfo*>(from->record),
                                     static_cast<AR_ShaderInfo*>(to->record));
    if (from->kind == IR_RenderInfoType::LayeredShader)
        Ir_replace_layered_shader_everywhere(static_cast<AR_LayeredShaderInfo*>(from->record),
                                             static_cast<AR_LayeredShaderInfo*>(to->record));
    if (from->kind == IR_RenderInfoType::SwitchShader)
        Ir_replace_switch_shader_everywhere(static_cast<AR_SwitchShaderInfo*>(from->record),
                                            static_cast<AR_SwitchShaderInfo*>(to->record));
}

bool isUntouchedEnvironment(const IR_ShaderEntry* entry) {
    return entry->kind == IR_RenderInfoType::Environment &&
           Ir_is_default_environment(static_cast<AR_EnvironmentInfo*>(entry->record));
}

}  // namespace

void VO_mergeShaders(VO_Merge& merge) {
    const std::vector<IR_ShaderEntry*> coming = entriesOf(merge.source);
    if (coming.empty()) return;
    Ir_get_default_shader();
    std::multimap<std::string, IR_ShaderEntry*> there;  // by their names, but for the numbers
    const auto baseName = [](const IR_ShaderEntry* entry) {
        const std::string name = Ir_get_entry_name(entry);
        return name.substr(0, name.rfind('#'));
    };
    for (IR_ShaderEntry* entry : entriesOf(merge.target)) there.emplace(baseName(entry), entry);

    IR_ShaderEntry* environment = merge.target.shaders.get();
    const bool takesEnvironment = isUntouchedEnvironment(environment) && !isUntouchedEnvironment(coming[0]);
    // Layered and switch shaders first: they are compared by their members, which shaders that are the same would leave.
    const auto isCombined = [](const IR_ShaderEntry* entry) {
        return entry->kind == IR_RenderInfoType::LayeredShader ||
               entry->kind == IR_RenderInfoType::SwitchShader;
    };
    for (const bool combined : {true, false})
        for (IR_ShaderEntry* entry : coming) {
            if (isCombined(entry) != combined) continue;
            const auto [from, to] = there.equal_range(baseName(entry));
            const auto same =
                std::find_if(from, to, [&](const auto& each) { return isSame(entry, each.second); });
            if (same == to || entry->kind == IR_RenderInfoType::Light)
                Ir_move_shader_entry(entry, merge.source);
            else
                replace(entry, same->second);
        }
    // The others go at once: the nodes of their textures would join the scene.
    VO_setUniverse(&merge.source);
    merge.source.shaders.reset();
    VO_setUniverse(&merge.target);
    if (takesEnvironment) Ir_activate_environment_entry(coming[0]);
}
