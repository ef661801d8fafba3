// What universes ask of the rooms that keep something in them. The answers stand in src/answers/universe.cpp.
#pragma once
#include <memory>

#include "base/question.h"
#include "universe/universe.h"

struct UniverseAsks {
    // Shading
    /// What the first environment of a list holds.
    Question<AR_EnvironmentInfo*(IR_ShaderEntry* list)> environmentIn;
    /// Of a shader, or of several in one; null for other entries.
    Question<const char*(const IR_ShaderEntry* entry)> shaderName;
    /// The words that no shader can be called.
    Question<void(NameSpace* names)> seedReservedNames;

    // Animation, which knows things by their ItemKind
    Question<bool(int kind, const void* item)> isAnimated;
    /// Keyframes of a channel that hold one value get another one. False when there are none.
    Question<bool(int kind, void* item, int channel, double from, double to)> replaceKeyframes;
};
extern const UniverseAsks universeAsks;

/// Makes a member that a universe lacks, when somebody asks for it. Null: it stays without one until it is set.
struct NewMembers {
#define VO_MAKER(type, field, getter, setter) Question<std::shared_ptr<type>()> field;
    VO_UNIVERSE_MEMBERS(VO_MAKER)
#undef VO_MAKER
    Question<std::shared_ptr<MO_Blend_Lists>()> blends;
};
extern const NewMembers newMembers;
