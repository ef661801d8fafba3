#include "shading/combined_shaders.h"

#include <algorithm>

#include "shading/assignment.h"
#include "shading/shader_entries.h"
#include "shading/shaders.h"

namespace {

template <class Combined>
auto find(Combined* combined, const AR_ShaderInfo* shader) {
    return std::ranges::find(combined->members, shader, &AR_ShaderSlot::shader);
}

template <class Combined>
bool canTake(Combined* combined, const AR_ShaderInfo* shader) {
    return combined && shader && find(combined, shader) == combined->members.end();
}

template <class Combined>
void copyMembers(const Combined* from, Combined* to, bool (*add)(Combined*, AR_ShaderInfo*)) {
    if (!from) return;
    for (const AR_ShaderSlot& member : from->members) add(to, member.shader());
    to->plugins = from->plugins;
}

/// Objects that wear the shader through this one go on wearing it for itself. Nothing is worn through one that hasn't got it.
template <class Combined>
void letGo(const AR_ShaderInfo* shader, const Combined* combined, Combined* AR_ShaderSlot::*through) {
    for (AR_ShaderSlot* slot = shader->wearers; slot; slot = slot->nextWearer())
        if (slot->object && slot->*through == combined) slot->*through = nullptr;
}

bool isSameShader(const AR_ShaderSlot& a, const AR_ShaderSlot& b, bool exactNames) {
    return a.shader() == b.shader() || Ir_compare_shader(a.shader(), b.shader(), exactNames);
}

}  // namespace

void Ir_drop_member(AR_ShaderSlot* member) {
    const auto isIt = [=](const AR_ShaderSlot& each) { return &each == member; };
    if (AR_LayeredShaderInfo* layered = member->layered) return void(layered->members.remove_if(isIt));
    AR_SwitchShaderInfo* switched = member->switched;
    std::erase(switched->positions, member);
    switched->members.remove_if(isIt);
}

// ---- Layered shaders

AR_LayeredShaderInfo* Ir_new_layeredshader(const AR_LayeredShaderInfo* source, bool defaultName) {
    auto* layered = new AR_LayeredShaderInfo;
    layered->name = source && !defaultName ? source->name : "LayeredShader";
    copyMembers(source, layered, Ir_add_shader_to_layeredshader);
    return layered;
}

bool Ir_add_shader_to_layeredshader(AR_LayeredShaderInfo* layered, AR_ShaderInfo* shader) {
    if (!canTake(layered, shader)) return false;
    layered->members.emplace_back(shader, layered);
    return true;
}

bool Ir_layered_remove_member(AR_LayeredShaderInfo* layered, AR_ShaderInfo* shader) {
    if (!layered || find(layered, shader) == layered->members.end()) return false;
    Ir_drop_member(&*find(layered, shader));
    letGo(shader, layered, &AR_ShaderSlot::layered);
    return true;
}

bool Ir_layered_insert_member(AR_LayeredShaderInfo* layered, AR_ShaderInfo* shader, AR_ShaderInfo* beside,
                              bool before) {
    if (!canTake(layered, shader)) return false;
    auto place = find(layered, beside);
    if (place == layered->members.end()) return false;
    layered->members.emplace(before ? place : std::next(place), shader, layered);
    return true;
}

bool Ir_compare_layered_shader(const AR_LayeredShaderInfo* a, const AR_LayeredShaderInfo* b,
                               bool exactNames) {
    if (!a || !b || !Ir_compare_shader_names(a->name, b->name, exactNames) || qx::differingField(*a, *b))
        return false;
    return std::ranges::equal(a->members, b->members, [&](const AR_ShaderSlot& x, const AR_ShaderSlot& y) {
        return isSameShader(x, y, exactNames);
    });
}

// ---- Switch shaders

AR_SwitchShaderInfo* Ir_new_switchshader(const AR_SwitchShaderInfo* source, bool defaultName) {
    auto* switched = new AR_SwitchShaderInfo;
    switched->name = source && !defaultName ? source->name : "SwitchShader";
    copyMembers(source, switched, Ir_add_shader_to_switchshader);
    if (!source) Ir_add_shader_to_switchshader(switched, Ir_shader_of_new_objects());
    return switched;
}

bool Ir_add_shader_to_switchshader(AR_SwitchShaderInfo* switched, AR_ShaderInfo* shader) {
    if (!canTake(switched, shader)) return false;
    switched->positions.push_back(&switched->members.emplace_back(shader, nullptr, switched));
    return true;
}

bool Ir_switch_remove_member(AR_SwitchShaderInfo* switched, AR_ShaderInfo* shader) {
    if (!switched || find(switched, shader) == switched->members.end()) return false;
    Ir_drop_member(&*find(switched, shader));
    Ir_follow_switch_shader(switched, shader);
    letGo(shader, switched, &AR_ShaderSlot::switched);
    return true;
}

bool Ir_compare_switch_shader(const AR_SwitchShaderInfo* a, const AR_SwitchShaderInfo* b, bool exactNames) {
    if (!a || !b || !Ir_compare_shader_names(a->name, b->name, exactNames) || qx::differingField(*a, *b))
        return false;
    return std::ranges::all_of(a->members, [&](const AR_ShaderSlot& wanted) {
        return std::ranges::any_of(b->members, [&](const AR_ShaderSlot& member) {
            return isSameShader(wanted, member, exactNames);
        });
    });
}

AR_ShaderInfo* Ir_switchshader_get_active_shader(const AR_SwitchShaderInfo* switched) {
    return switched && !switched->members.empty() ? switched->members.back().shader() : nullptr;
}

AR_ShaderInfo* Ir_switchshader_get_next_shader(const AR_SwitchShaderInfo* switched,
                                               const AR_ShaderInfo* shader) {
    if (!switched || switched->members.empty()) return nullptr;
    auto member = find(switched, shader);
    if (member == switched->members.end()) --member;
    return member == switched->members.begin() ? nullptr : std::prev(member)->shader();
}

void Ir_switchshader_activate_shader_by_info_without_reorder(AR_SwitchShaderInfo* switched,
                                                             AR_ShaderInfo* shader) {
    if (!switched || find(switched, shader) == switched->members.end()) return;
    switched->members.splice(switched->members.end(), switched->members, find(switched, shader));
}

void Ir_switchshader_activate_shader_by_info(AR_SwitchShaderInfo* switched, AR_ShaderInfo* shader) {
    if (!switched) return;
    std::vector<ptrdiff_t> places;  // of the members, in their order
    for (const AR_ShaderSlot& member : switched->members)
        places.push_back(std::ranges::find(switched->positions, &member) - switched->positions.begin());
    Ir_switchshader_activate_shader_by_info_without_reorder(switched, shader);
    auto place = places.begin();
    for (AR_ShaderSlot& member : switched->members) switched->positions[*place++] = &member;
}
