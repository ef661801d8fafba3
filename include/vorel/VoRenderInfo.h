// How an object is divided into triangles and shown, as VoSurface::renderInfo and its like answer it. Change fields and set it
// back.
#pragma once

struct VoRenderInfo {
    bool facesEye = true;   ///< what is seen from behind has its normals turned
    bool isTurned = false;  ///< the outer side is the one that the normals lead away from
    bool otherFlag1 = true;
    bool adaptive = true;  ///< divided finer where it bends more
    int adaptiveMin = 2;   ///< at least 1, as are the other counts
    int adaptiveMax = 4;
    double adaptiveThreshold = 0.96;  ///< 0 to 1: how flat a triangle has to be
    int uniformU = 3;
    int uniformV = 3;
    // For other renderers.
    int otherSetting1 = 1;
    int otherSetting2 = 1;
    bool otherFlag2 = false;
    int otherSetting3 = 2;  ///< 0 to 5
    int otherSetting4 = 1;  ///< at least 1
};
