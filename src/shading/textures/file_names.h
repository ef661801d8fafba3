// The files that shaders, textures, environments and lights name, by the rows that say so (`NamesFile`, parameters.h).
#pragma once
#include <functional>
#include <set>
#include <string>

struct IR_ShaderEntry;

/// Each name that isn't empty, with those of the record's textures. The function may change it.
void Ir_each_file_name(const IR_ShaderEntry* entry, const std::function<void(std::string&)>& visit);
/// Those of the current universe.
std::set<std::string> Ir_all_file_names();
/// The file has another place now: what the current universe has of that name takes the new one.
void Ir_file_moved(const std::string& from, const std::string& to);
