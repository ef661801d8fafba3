// Shaders, textures and environments, by their entries, and lights: all parameters with numbers that programs reach by a code.
#include <deque>
#include <set>

#include "animation/channels.h"
#include "animation/copies.h"
#include "animation/kinds/kinds.h"
#include "shading/lights.h"
#include "shading/parameters.h"
#include "shading/shader_entries.h"

namespace {

/// Fields of lights with successive codes that users switch together: two or three.
struct LightGroup {
    int first, count;
    const char* name;
};
constexpr LightGroup kLightGroups[] = {{10, 3, "Glow/Halo/Fog Type"},    {13, 3, "Glow/Halo/Fog Intensity"},
                                       {16, 3, "Glow/Halo/Fog Spread"},  {19, 2, "Glow/Fog 2D Noise"},
                                       {21, 2, "Glow/Fog Radial Noise"}, {23, 2, "Glow/Fog Star Level"},
                                       {25, 2, "Glow/Fog Opacity"},      {30, 2, "Noise Scale UV"},
                                       {32, 2, "Noise Uoffset UV"},      {110, 3, "Warp Intens/Step/Sample"}};

AI_Field inItsGroup(AI_Field field) {
    for (const auto& [first, count, name] : kLightGroups) {
        const int at = field.id - first;
        if (at < 0 || at >= count) continue;
        if (at == 0) field.label = name;
        field.place = static_cast<uint8_t>(at + (count == 2 ? 1 : 3));
    }
    return field;
}

/// How the fields of a kind are made from parameters.
struct Naming {
    bool ofLights;
    int lastCode;
    const char* colours[3];  ///< behind the colour's own name
    const char* triple;
};

std::vector<AI_Field> fieldsOf(const Naming& naming) {
    static std::deque<std::string> texts;
    const auto keep = [&](const std::string& text) { return texts.emplace_back(text).c_str(); };
    std::vector<AI_Field> fields;
    std::set<int> known;
    for (const AR_Parameter& parameter : Ir_all_parameters(naming.ofLights)) {
        const qx::Field& about = parameter.about;
        const int numbers = parameter.type->numbers;
        if (!numbers || about.code < 0 || about.code + numbers - 1 > naming.lastCode) continue;
        if (!known.insert(about.code).second) continue;
        const char* name = parameter.animatedAs ? parameter.animatedAs
                           : naming.ofLights    ? about.label
                                                : about.name;
        const AI_Field alone = {about.code, name, "", AI_Type::Float};
        if (numbers == 1) fields.push_back(naming.ofLights ? inItsGroup(alone) : alone);
        for (int i = 0; numbers > 1 && i < numbers; ++i)
            fields.push_back({about.code + i, keep(std::string(name) + naming.colours[i]),
                              i ? "" : keep(std::string(name) + naming.triple), AI_Type::Float,
                              static_cast<uint8_t>(3 + i)});
    }
    return fields;
}
const std::vector<AI_Field> kShaderFields = fieldsOf({false, kLastNumberCode, {" R", " G", " B"}, ""});
const std::vector<AI_Field> kLightFields = fieldsOf({true, 112, {" Red", " Green", " Blue"}, " RGB"});

IR_ShaderEntry* entryOf(const AI_Item& item) {
    return item.kind == ITEM_LIGHT ? Ir_get_shader_entry_for_light(static_cast<AR_LightInfo*>(item.record))
                                   : static_cast<IR_ShaderEntry*>(item.record);
}

AI_Item itemOf(IR_ShaderEntry* entry) {
    if (!entry) return {};
    return entry->kind == IR_RenderInfoType::Light ? AI_Item{ITEM_LIGHT, entry->record}
                                                   : AI_Item{ITEM_SHADER_ENTRY, entry};
}

bool read(const AI_Item& item, int32_t field, double& value) {
    return Ir_shader_get_field(entryOf(item), field, value);
}

void write(const AI_Item& item, std::span<AI_Value> values) {
    for (AI_Value& each : values) Ir_shader_set_field(entryOf(item), each.field, each.value);
}

Dag_node* nodeOfLight(const AI_Item& item) {
    return static_cast<AR_LightInfo*>(item.record)->node;
}

std::string nameOfLight(const AI_Item& item) {
    auto* light = static_cast<AR_LightInfo*>(item.record);
    return light->node ? light->node->name + "." + Ir_light_type_name(Ir_light_look(light)->type)
                       : std::string();
}

AI_Item walkFromLight(const AI_Item& item, AI_Way way) {
    if (way == AI_Way::Up && nodeOfLight(item)) return {ITEM_NODE, nodeOfLight(item)};
    return way == AI_Way::Down ? itemOf(entryOf(item)->members) : AI_Item();
}

AI_Item walk(const AI_Item& item, AI_Way way) {
    const IR_ShaderEntry* entry = entryOf(item);
    if (way == AI_Way::Up) return itemOf(entry->parent);
    if (way == AI_Way::Down) return itemOf(entry->members);
    if (way == AI_Way::Previous && entry->parent) return itemOf(entry->prev);
    if (way == AI_Way::Next && entry->parent) return itemOf(entry->next);
    return {};
}

}  // namespace

bool AN_copy_entry_animation(IR_ShaderEntry* from, IR_ShaderEntry* to) {
    return AI_anim_node_copy_channels(itemOf(from), itemOf(to), true);
}

const AI_Kind AI_shaderEntries = {
    .kind = ITEM_SHADER_ENTRY,
    .name = "Shading",
    .fields = kShaderFields,
    .read = read,
    .write = write,
    .nodeOf = nullptr,
    .nameOf = [](const AI_Item& item) { return std::string(Ir_get_entry_name(entryOf(item))); },
    .setName = [](const AI_Item& item,
                  const char* name) { return Ir_set_entry_name(entryOf(item), name), true; },
    .walk = walk,
};

const AI_Kind AI_lights = {
    .kind = ITEM_LIGHT,
    .name = "Light",
    .fields = kLightFields,
    .read = read,
    .write = write,
    .nodeOf = nodeOfLight,
    .nameOf = nameOfLight,
    .walk = walkFromLight,
};
