// What scene descriptions say of textures, shaders and lights: expressions become values of the records.
#pragma once
#include <span>
#include <string_view>

struct AR_LightInfo;
struct AR_Shading;
struct AR_TextureInfo;
struct RR_ExpNode;

/// "eccentricity", and the expression that stands behind it.
struct AR_Described {
    std::string_view name;
    const RR_ExpNode* value;
};

// For records that nobody sees yet. False, and the user is told, where the record has nothing of a name, or the expression no value that
// is good for it: such a record isn't to be used.

/// By the keywords of its kind, and of all textures. What isn't described stays as it is.
bool AR_describe(AR_TextureInfo& texture, std::span<const AR_Described> values);
/// What the model has and isn't described gets the value that descriptions count on, which isn't that of new shaders.
bool AR_describe(AR_Shading& shading, std::span<const AR_Described> values);
/// The same by the light's type. It has to have its nodes: "shineAt", "Up" and "direction" move and turn them.
bool AR_describe(AR_LightInfo& light, std::span<const AR_Described> values);
