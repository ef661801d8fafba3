/*
 * Builds, changes and compares layered and switch shaders, both of which keep an ordered list of
 * member slots that point back at the shader they belong to. Taking a member out also has to
 * settle the objects that wear it through this shader, and these are found from the member's own
 * chain of wearers. In a switch shader the end of the list is what shows, so whatever alters the
 * end alters its look. Comparisons look at names, then at the described fields, then at members:
 * in order for layered shaders, as a subset for switch shaders.
 */
#include "shading/combined_shaders.h"

#include <algorithm>
#include <unordered_map>

#include "shading/assignment.h"
#include "shading/content_hash.h"
#include "shading/shader_entries.h"
#include "shading/shaders.h"

namespace {

// Adding in the source's order keeps the stacking, and the same member goes on showing in a switch
// shader. Without a source the new one stays empty.
template <class Combined>
void copyMembers(const Combined* from, Combined* to, bool (*add)(Combined*, AR_ShaderInfo*)) {
    if (!from) return;
    for (const AR_ShaderSlot& member : from->members) add(to, member.shader());
    to->plugins = from->plugins;
}

/// Objects that wear the shader through this one go on wearing it for itself. Nothing is worn through one that hasn't got it.
template <class Combined>
void letGo(const AR_ShaderInfo* shader, const Combined* combined, Combined* AR_ShaderSlot::*through) {
    // Only the pointer is cleared and no slot leaves the chain, so next() still leads to the
    // following wearer.
    for (AR_ShaderSlot* slot = shader->wearers; slot; slot = slot->next())
        if (slot->*through == combined) slot->*through = nullptr;
}

// The same pointer settles it without comparing the records.
bool isSameShader(const AR_ShaderSlot& a, const AR_ShaderSlot& b, bool exactNames) {
    return a.shader() == b.shader() || Ir_compare_shader(a.shader(), b.shader(), exactNames);
}

}  // namespace

// The slot must be a member's, which has one of the two pointers set by the functions that insert
// it. A slot with neither would dereference null.
AR_ShaderMembers& Ir_members_with(const AR_ShaderSlot& member) {
    return member.layered ? member.layered->members : member.switched->members;
}

// ---- Layered shaders

AR_LayeredShaderInfo* Ir_new_layeredshader(const AR_LayeredShaderInfo* source, bool defaultName) {
    auto* layered = new AR_LayeredShaderInfo;
    layered->name = source && !defaultName ? source->name : "LayeredShader";
    copyMembers(source, layered, Ir_add_shader_to_layeredshader);
    return layered;
}

bool Ir_add_shader_to_layeredshader(AR_LayeredShaderInfo* layered, AR_ShaderInfo* shader) {
    return layered && layered->members.insert(layered->members.end(), shader, layered, nullptr);
}

bool Ir_layered_remove_member(AR_LayeredShaderInfo* layered, AR_ShaderInfo* shader) {
    if (!layered || !layered->members.contains(shader)) return false;
    layered->members.erase(shader);
    letGo(shader, layered, &AR_ShaderSlot::layered);
    return true;
}

bool Ir_layered_insert_member(AR_LayeredShaderInfo* layered, AR_ShaderInfo* shader, AR_ShaderInfo* beside,
                              bool before) {
    if (!layered || !layered->members.contains(beside)) return false;
    // With members A, B and a new C beside A, `before` gives C, A, B and otherwise A, C, B. Beside
    // the last member, std::next is the end.
    const auto place = layered->members.find(beside);
    return layered->members.insert(before ? place : std::next(place), shader, layered, nullptr);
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
    // Gives it something to show from the start. A source without members is still copied as an
    // empty one.
    if (!source) Ir_add_shader_to_switchshader(switched, Ir_shader_of_new_objects());
    return switched;
}

bool Ir_add_shader_to_switchshader(AR_SwitchShaderInfo* switched, AR_ShaderInfo* shader) {
    return switched && switched->members.insert(switched->members.end(), shader, nullptr, switched);
}

bool Ir_switch_remove_member(AR_SwitchShaderInfo* switched, AR_ShaderInfo* shader) {
    if (!switched || !switched->members.contains(shader)) return false;
    switched->members.erase(shader);
    // Runs after the erasing, so that the end of the list is already the member that shows now,
    // and before letGo, which clears the pointers that tell who wears the shader through this one.
    Ir_follow_switch_shader(switched, shader);
    letGo(shader, switched, &AR_ShaderSlot::switched);
    return true;
}

bool Ir_compare_switch_shader(const AR_SwitchShaderInfo* a, const AR_SwitchShaderInfo* b, bool exactNames) {
    if (!a || !b || !Ir_compare_shader_names(a->name, b->name, exactNames) || qx::differingField(*a, *b))
        return false;
    // Filed by likeness, which leaves out the number behind "#", so "red#1" and "red#2" can meet
    // under one key whatever `exactNames` says. isSameShader then decides on the names.
    std::unordered_multimap<size_t, const AR_ShaderSlot*> members;
    for (const AR_ShaderSlot& member : b->members) members.emplace(AR_likeness(*member.shader()), &member);
    // One-sided: if b has all of a's members and one unlike them, a against b holds but b against
    // a doesn't. The order of members plays no part.
    return std::ranges::all_of(a->members, [&](const AR_ShaderSlot& wanted) {
        const auto [from, to] = members.equal_range(AR_likeness(*wanted.shader()));
        return std::any_of(from, to,
                           [&](const auto& each) { return isSameShader(wanted, *each.second, exactNames); });
    });
}

AR_ShaderInfo* Ir_switchshader_get_active_shader(const AR_SwitchShaderInfo* switched) {
    return switched && !switched->members.empty() ? switched->members.back().shader() : nullptr;
}

AR_ShaderInfo* Ir_switchshader_get_next_shader(const AR_SwitchShaderInfo* switched,
                                               const AR_ShaderInfo* shader) {
    if (!switched || switched->members.empty()) return nullptr;
    const AR_ShaderMembers& members = switched->members;
    // A shader that is no member counts as the one that shows. With A, B, C: C gives B, A gives
    // null, and a stranger gives B.
    return members.before(members.contains(shader) ? shader : members.back().shader());
}

void Ir_switchshader_activate_shader_by_info_without_reorder(AR_SwitchShaderInfo* switched,
                                                             AR_ShaderInfo* shader) {
    if (switched) switched->members.moveToEnd(shader, false);
}

void Ir_switchshader_activate_shader_by_info(AR_SwitchShaderInfo* switched, AR_ShaderInfo* shader) {
    if (switched) switched->members.moveToEnd(shader, true);
}
