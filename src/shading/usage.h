// Whether anything wears a shader, layered shader or switch shader.
#pragma once
#include <vector>

struct IR_ShaderEntry;

/// Some object wears it, or another one that plug-ins have connected to it. What a switch shader might show counts as worn.
bool Ir_shader_entry_is_used(const IR_ShaderEntry* entry);
/// A plug-in has connected something of the holder to it, or to what is connected to it, and so on.
bool Ir_isChildOfPluginShader(const IR_ShaderEntry* entry, const IR_ShaderEntry* holder);
/// The same as the first for many at once: those that are used leave the list and are answered. It costs a look at each object.
std::vector<IR_ShaderEntry*> Ir_partition_used_entries(std::vector<IR_ShaderEntry*>& candidates);
/// The same for what the picked objects wear themselves.
std::vector<IR_ShaderEntry*> Ir_collect_entries_on_picked_objects(std::vector<IR_ShaderEntry*>& candidates);
