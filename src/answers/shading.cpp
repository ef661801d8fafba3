// Who answers what the look asks.
#include "shading/asks.h"

#include "render/textures/asked.h"
#include "render/textures/baking.h"

constinit const ShadingAsks shadingAsks = {
    .pictureAround = AR_paint_surroundings,
    .evaluateTexture = AR_evaluate_texture,
    .bakeSolidTextures = AR_bake_solid_textures,
};
