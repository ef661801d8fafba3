// Textures that lie on a surface, in its parameters. Each kind is a record with its defaults, a line on what it is, and the
// list of its parameters; it exists once it stands among the kinds in textures.h.
#pragma once
#include "shading/maps.h"
#include "shading/parameters.h"

enum class AR_TextureForm : uint8_t {
    Surface,      ///< laid on the surface by its parameters
    Shape,        ///< follows from how the surface is bent or turned
    Solid,        ///< fills the space in which its node places it
    Environment,  ///< lies around the scene, turned by its node
};

struct AR_TextureKind {
    const char* name;  ///< by which programs and files ask for it
    AR_TextureForm form;
    const char* newName = name;    ///< what new ones are called
    const char* type = name;       ///< what programs are told
    const char* otherName = name;  ///< means the same
    float uRepeat = 1, vRepeat = 1;
    float blur = 1;
};

struct AR_BulgeTexture {
    static constexpr AR_TextureKind kind{
        .name = "Bulge", .form = AR_TextureForm::Surface, .uRepeat = 4, .vRepeat = 4};
    float uWidth = 0.1F;
    float vWidth = 0.1F;
};
template <class Io>
void fields(Io& io, AR_BulgeTexture& t) {
    io("uwidth", t.uWidth, Code(78), Label("U Width"), Range(0, 1), Slider(0, 0.5));
    io("vwidth", t.vWidth, Code(79), Label("V Width"), Range(0, 1), Slider(0, 0.5));
}

struct AR_CheckerTexture {
    static constexpr AR_TextureKind kind{
        .name = "Checker", .form = AR_TextureForm::Surface, .uRepeat = 4, .vRepeat = 4, .blur = 0.2F};
    float contrast = 1;
    AR_Color color1{255, 255, 255};
    AR_Color color2{};
};
template <class Io>
void fields(Io& io, AR_CheckerTexture& t) {
    io("contrast", t.contrast, Code(99), Label("Contrast"), Range(0, 1), Slider(0, 1));
    io("color1", t.color1, Code(93), Label("Color 1"));
    io("color2", t.color2, Code(96), Label("Color 2"));
}
