// How the shaders and the layers of two scenes differ, in words: one line for each difference. See `scene_comparison.h` for the nodes.
#pragma once
#include <string>
#include <vector>

struct IR_ShaderEntry;
struct LayerTable;

struct ComparedShaders {
    const IR_ShaderEntry* first;
    std::string scene;
};
/// By their names. Textures count as parts of their shaders; lights and environments don't count.
std::vector<std::string> MO_compare_shaders(const ComparedShaders& a, const ComparedShaders& b);

struct ComparedLayers {
    const LayerTable* table;
    std::string scene;
};
std::vector<std::string> MO_compare_layers(const ComparedLayers& a, const ComparedLayers& b);
