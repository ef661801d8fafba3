// Who answers what the look asks.
#include "shading/asks.h"

constinit const ShadingAsks shadingAsks = {
    .pictureAround = notBuilt,      // render/
    .evaluateTexture = notBuilt,    // render/
    .bakeSolidTextures = notBuilt,  // render/
};
