// What the renderer goes by: the user's options as they were when the render began, and what follows from them.
#pragma once
#include "shading/render_options.h"
#include "vorel/renderFunctions.h"

struct AR_RenderGlobals {
    bool isQuick = false;  ///< for a window that is being worked in
    AR_RenderOptions options;
    AR_RenderQuality quality;  ///< that of the options which counts

    int32_t lastX = 0, lastY = 0;  ///< the first pixel is 0, 0
    bool firstField = false, secondField = false;
    bool evaluatesTextures = true;

    float frame = 1;
    float startFrame = 1, endFrame = 1, byFrame = 1;  ///< as animation is played
};

/// Nobody but `Ir_set_render_options` changes them.
const AR_RenderGlobals& AR_render_globals();
/// Call it before a render; programs do so without an argument, for one that isn't quick.
void Ir_set_render_options(bool isQuick);
