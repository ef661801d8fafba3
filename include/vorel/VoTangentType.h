// How a keyframe's curve arrives and leaves.
#pragma once

enum VoTangentType : int {
    kTangentSmooth = 0,
    kTangentLinear = 1,  ///< towards the neighbour
    kTangentFlat = 2,
    kTangentStep = 3,  ///< the value holds until the next key; arriving, the same as smooth
    kTangentSlow = 4,
    kTangentInOut = 5,
    kTangentFast = 6,
    kTangentFixed = 7,      ///< stays as it was set
    kTangentUnchanged = 8,  ///< to set only the other side
};
