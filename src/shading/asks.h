// What programs ask of textures and src/render/ answers. The answers stand in src/answers/shading.cpp.
#pragma once
#include <cstdint>

#include "base/question.h"

struct AR_ShaderInfo;
struct AR_TextureInfo;
struct Dag_node;

/// Where a texture is asked for its colour.
struct AR_TextureSample {
    double u, v;
    double point[3], normal[3];  ///< in space
    double uWidth, vWidth;       ///< how much of the surface counts
    double color[4];             ///< 0 to 255, and alpha to 1; what lies below the texture, then what is seen
};

struct ShadingAsks {
    /// What an environment texture shows all around: `resolution` rows of as many pixels, the lowest first. Red is the highest
    /// byte of a pixel, alpha the lowest.
    Question<bool(AR_TextureInfo* texture, int resolution, uint32_t* pixels)> pictureAround;
    Question<bool(AR_TextureInfo* texture, AR_TextureSample& sample)> evaluateTexture;
    /// Puts images in the place of the shader's solid textures: files of that name with "_" and the parameter's keyword, of
    /// what they show on the node.
    Question<bool(AR_ShaderInfo* shader, Dag_node* node, int resolution, bool smooth, const char* fileName)>
        bakeSolidTextures;
};
extern const ShadingAsks shadingAsks;
