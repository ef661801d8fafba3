// What kinds of textures have in common.
//
// A kind is a record with its defaults, a row on what it is, and the list of its parameters. It exists once it stands among the
// kinds in textures.h. Kinds that can't do without textures of their own make them in `complete`, which is called for new
// textures and for copies.
#pragma once
#include "shading/parameters.h"
#include "shading/textures/maps.h"

enum class AR_TextureForm : uint8_t {
    Surface,      ///< laid on the surface by its parameters
    Shape,        ///< follows from how the surface is bent or turned
    Solid,        ///< fills the space in which its node places it
    Environment,  ///< lies around the scene, turned by its node
};

struct AR_TextureKind {
    const char* name;  ///< by which programs and files know it
    AR_TextureForm form;
    const char* newName = name;    ///< what new ones are called
    const char* otherName = name;  ///< means the same
    float uRepeat = 1, vRepeat = 1;
    float blur = 1;
};

/// Waves of noise upon each other, each finer and weaker than the last.
struct AR_SolidNoise {
    float xRipples = 1, yRipples = 1, zRipples = 1;
    float levelMin = 0;
    float levelMax = 8;
    float ratio = 0.707F;
};
