// Shaders, textures and environments, by their entries: all parameters with numbers that programs reach by a code.
#include <deque>
#include <set>

#include "animation/kinds/kinds.h"
#include "shading/parameters.h"
#include "shading/shader_entries.h"

namespace {

/// A colour is a triple that its keyword names as a whole.
std::vector<AI_Field> allFields() {
    static std::deque<std::string> names;
    std::vector<AI_Field> fields;
    std::set<int> known;
    for (const AR_Parameter& parameter : Ir_all_parameters()) {
        const qx::Field& about = parameter.about;
        const int numbers = parameter.type->numbers;
        if (!numbers || about.code <= 0 || about.code + numbers - 1 > kLastNumberCode) continue;
        if (!known.insert(about.code).second) continue;
        if (numbers == 1) fields.push_back({about.code, about.name, "", AI_Type::Float});
        for (int i = 0; numbers > 1 && i < numbers; ++i) {
            const std::string& name = names.emplace_back(std::string(about.name) + " " + "RGB"[i]);
            fields.push_back({about.code + i, name.c_str(), i ? "" : about.name, AI_Type::Float,
                              static_cast<uint8_t>(3 + i)});
        }
    }
    return fields;
}
const std::vector<AI_Field> kFields = allFields();

IR_ShaderEntry* entryOf(const AI_Item& item) {
    return static_cast<IR_ShaderEntry*>(item.record);
}

bool read(const AI_Item& item, int32_t field, double& value) {
    return Ir_shader_get_field(entryOf(item), field, value);
}

void write(const AI_Item& item, std::span<AI_Value> values) {
    for (AI_Value& each : values) Ir_shader_set_field(entryOf(item), each.field, each.value);
}

std::string nameOf(const AI_Item& item) {
    return Ir_get_entry_name(entryOf(item));
}

bool setName(const AI_Item& item, const char* name) {
    Ir_set_entry_name(entryOf(item), name);
    return true;
}

AI_Item walk(const AI_Item& item, AI_Way way) {
    const IR_ShaderEntry* entry = entryOf(item);
    IR_ShaderEntry* found = nullptr;
    if (way == AI_Way::Up) found = entry->parent;
    if (way == AI_Way::Down) found = entry->members;
    if (way == AI_Way::Previous && entry->parent) found = entry->prev;
    if (way == AI_Way::Next && entry->parent) found = entry->next;
    return found ? AI_Item{ITEM_SHADER_ENTRY, found} : AI_Item();
}

}  // namespace

const AI_Kind AI_shaderEntries = {
    .kind = ITEM_SHADER_ENTRY,
    .name = "Shading",
    .fields = kFields,
    .read = read,
    .write = write,
    .nodeOf = nullptr,
    .nameOf = nameOf,
    .setName = setName,
    .walk = walk,
};
