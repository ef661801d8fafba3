// Textures that fill space, so that a surface cuts through them: see texture_kinds.h.
#pragma once
#include "shading/textures/surface_textures.h"

/// Rows of the waves of noise that most solid textures begin with. Their codes follow one another in each kind: the ratio, the
/// two levels, then the three ripples.
template <class Io>
void fieldsOfNoise(Io& io, AR_SolidNoise& n, int ratioCode) {
    // The codes are counted from `ratioCode`, so a caller has to keep six numbers in sequence
    // free. AR_CloudTexture passes 229, which gives the ratio 229, the levels 230 and 231, and the
    // ripples 232 to 234.
    io("ratio", n.ratio, Code(ratioCode), Label("Ratio"), Section("Noise Parameters"), Typed(0, 1));
    // The two ranges differ: Typed goes up to 100 where the Slider ends at 25, so a level can lie
    // beyond the slider's end.
    io("level_min", n.levelMin, Code(ratioCode + 1), Label("Level Min"), Section("Recursion Depth"),
       Typed(0, 100), Slider(0, 25));
    io("level_max", n.levelMax, Code(ratioCode + 2), Label("Level Max"), Typed(0, 100), Slider(0, 25));
    io("xripples", n.xRipples, Code(ratioCode + 3), Label("X Ripples"), Section("Solid Noise Frequencies"),
       Typed(0), Slider(0, 20));
    io("yripples", n.yRipples, Code(ratioCode + 4), Label("Y Ripples"), Typed(0), Slider(0, 20));
    io("zripples", n.zRipples, Code(ratioCode + 5), Label("Z Ripples"), Typed(0), Slider(0, 20));
}

// Members and rows have the same order here, so each default can be read beside its ranges.
// AR_LeatherTexture has the same cell parameters except for `mixRatio`, but lists its own rows,
// since its codes are others.
struct AR_GraniteTexture {
    static constexpr AR_TextureKind kind{.name = "Granite", .form = AR_TextureForm::Solid};
    AR_Color color1{};
    AR_Color color2{140, 200, 100};
    AR_Color color3{160, 210, 210};
    AR_Color fillerColor{150, 75, 50};
    float cellSize = 0.15F;
    float density = 1;
    float mixRatio = 0.5F;
    float spottyness = 0.3F;
    float randomness = 1;
    float threshold = 0.5F;
    bool creases = true;
};
template <class Io>
void fields(Io& io, AR_GraniteTexture& t) {
    io("color1", t.color1, Code(364), Label("Color 1"));
    // A colour moves the code on by three, a single number by one: 364, 367, 370, 373, then 376
    // for the cell size. The run has no gap, so a new row can't take a number from within it.
    io("color2", t.color2, Code(367), Label("Color 2"));
    io("color3", t.color3, Code(370), Label("Color 3"));
    io("filler_color", t.fillerColor, Code(373), Label("Filler Color"));
    io("cell_size", t.cellSize, Code(376), Label("Cell Size"), Typed(0), Slider(0, 1));
    io("density", t.density, Code(377), Label("Density"), Typed(0), Slider(0, 1));
    io("mix_ratio", t.mixRatio, Code(378), Label("Mix Ratio"), Typed(0, 1));
    io("spottyness", t.spottyness, Code(379), Label("Spottyness"), Typed(0), Slider(0, 1));
    io("randomness", t.randomness, Code(380), Label("Randomness"), Typed(0), Slider(0, 1));
    io("threshold", t.threshold, Code(381), Label("Threshold"), Typed(0), Slider(0, 1));
    io("creases", t.creases, Code(382), Label("Creases"));
}

struct AR_LeatherTexture {
    static constexpr AR_TextureKind kind{.name = "Leather", .form = AR_TextureForm::Solid};
    AR_Color cellColor{95, 40, 15};
    AR_Color creaseColor{60, 30, 0};
    float cellSize = 0.5F;
    float density = 1;
    float spottyness = 0.1F;
    float randomness = 0.5F;
    float threshold = 0.83F;
    bool creases = true;
};
template <class Io>
void fields(Io& io, AR_LeatherTexture& t) {
    // These codes run from 351 to 362, again with three for each colour, and end just below the
    // granite's 364.
    io("cell_color", t.cellColor, Code(351), Label("Cell Color"));
    io("crease_color", t.creaseColor, Code(354), Label("Crease Color"));
    io("cell_size", t.cellSize, Code(357), Label("Cell Size"), Typed(0), Slider(0, 1));
    io("density", t.density, Code(358), Label("Density"), Typed(0), Slider(0, 1));
    io("spottyness", t.spottyness, Code(359), Label("Spottyness"), Typed(0), Slider(0, 1));
    io("randomness", t.randomness, Code(360), Label("Randomness"), Typed(0), Slider(0, 1));
    io("threshold", t.threshold, Code(361), Label("Threshold"), Typed(0), Slider(0, 1));
    io("creases", t.creases, Code(362), Label("Creases"));
}

struct AR_RockTexture {
    static constexpr AR_TextureKind kind{.name = "sRock", .form = AR_TextureForm::Solid};
    AR_Color color1{60, 0, 0};
    AR_Color color2{255, 255, 255};
    float grainSize = 0.01F;
    float diffusion = 1;
    float mixRatio = 0.5F;
};
template <class Io>
void fields(Io& io, AR_RockTexture& t) {
    io("color1", t.color1, Code(341), Label("Color 1"));
    io("color2", t.color2, Code(344), Label("Color 2"));
    // The slider ends at 0.1, so the default of 0.01 lies a tenth of the way along. On a slider up
    // to 1 it would be a hundredth.
    io("grain_size", t.grainSize, Code(347), Label("Grain Size"), Typed(0), Slider(0, 0.1));
    io("diffusion", t.diffusion, Code(348), Label("Diffusion"), Typed(0), Slider(0, 1));
    io("mix_ratio", t.mixRatio, Code(349), Label("Mix Ratio"), Typed(0), Slider(0, 1));
}

struct AR_CloudTexture {
    static constexpr AR_TextureKind kind{.name = "sCloud", .form = AR_TextureForm::Solid};
    AR_Color color1{60, 0, 0};
    AR_Color color2{255, 255, 255};
    float contrast = 0.5F;
    bool softEdges = true;
    float transparencyRange = 0.5F;
    float centerThreshold = 0;
    float edgeThreshold = 1;
    float amplitude = 1;
    AR_SolidNoise noise;
};
template <class Io>
void fields(Io& io, AR_CloudTexture& t) {
    io("color1", t.color1, Code(217), Label("Color 1"));
    io("color2", t.color2, Code(220), Label("Color 2"));
    io("contrast", t.contrast, Code(223), Label("Contrast"), Slider(0, 1));
    io("soft_edges", t.softEdges, Code(224), Label("Soft Edges"), Section("Edge Rolloff Parameters"));
    io("transparency_range", t.transparencyRange, Code(225), Label("Transp. Range"), Typed(0), Slider(0, 1));
    // The slider ranges of the two thresholds don't overlap: the center has -1 to 0, the edge 1 to
    // 2. By slider the center therefore stays at least 1 below the edge, and the defaults 0 and 1
    // are as close as they get.
    io("center_threshold", t.centerThreshold, Code(226), Label("Center Threshold"), Slider(-1, 0));
    io("edge_threshold", t.edgeThreshold, Code(227), Label("Edge Threshold"), Slider(1, 2));
    io("amplitude", t.amplitude, Code(228), Label("Amplitude"), Typed(0), Slider(0, 1));
    // Goes on directly behind the amplitude's 228. The helper brings its own section headings.
    fieldsOfNoise(io, t.noise, 229);
}

struct AR_SolidFractalTexture {
    static constexpr AR_TextureKind kind{.name = "sFractal", .form = AR_TextureForm::Solid};
    float threshold = 0;
    float amplitude = 1;
    // Only `levelMax` is set here; the other members keep the defaults of AR_SolidNoise.
    AR_SolidNoise noise{.levelMax = 20};
    float origin[3] = {};
};
template <class Io>
void fields(Io& io, AR_SolidFractalTexture& t) {
    io("threshold", t.threshold, Code(236), Label("Threshold"), Typed(0), Slider(0, 1));
    io("amplitude", t.amplitude, Code(237), Label("Amplitude"), Typed(0), Slider(0, 1));
    fieldsOfNoise(io, t.noise, 238);
    // A row with a name and a value alone, without code, label or ranges. The three numbers go as
    // one array.
    io("origin", t.origin);
}

// The colours, width, diffusion and contrast of the veins come from AR_VeinTexture, which is why
// this header needs surface_textures.h. A change to the defaults there changes this texture too.
struct AR_MarbleTexture : AR_VeinTexture {
    // Hides the `kind` of the base. Without it this type would give "Marble" and the surface form
    // as its own.
    static constexpr AR_TextureKind kind{.name = "sMarble", .form = AR_TextureForm::Solid};
    float xAmplitude = 1.5F;
    float amplitude = 1.5F;
    AR_SolidNoise noise{.levelMax = 20};
    float scale[2] = {1, 1};
    float offset[2] = {};
    float origin[3] = {};
};
template <class Io>
void fields(Io& io, AR_MarbleTexture& t) {
    // The cast picks the overload for the base. With a plain `t` this function would be the best
    // match and call itself without end. The base's rows use the codes 310 to 318, and the
    // amplitude below goes on with 319.
    fields(io, static_cast<AR_VeinTexture&>(t));
    io("xamplitude", t.xAmplitude);
    // The default of 1.5 lies above the slider's end of 1. Typed has no upper number here, so the
    // default still fits it.
    io("amplitude", t.amplitude, Code(319), Label("Amplitude"), Typed(0), Slider(0, 1));
    fieldsOfNoise(io, t.noise, 320);
    io("scale", t.scale);
    io("offset", t.offset);
    io("origin", t.origin);
}

struct AR_WoodTexture {
    static constexpr AR_TextureKind kind{.name = "sWood", .form = AR_TextureForm::Solid};
    AR_Color fillerColor{210, 160, 120};
    AR_Color veinColor{40, 20, 10};
    float veinSpread = 0.25F;
    float layerSize = 0.02F;
    float randomness = 0.5F;
    float age = 20;
    AR_Color grainColor{30, 10, 0};
    float grainContrast = 1;
    float grainSpacing = 0.01F;
    float centerU = 0.5F;
    float centerV = -0.5F;
    float xAmplitude = 0.1F;
    float yAmplitude = 0.1F;
    AR_SolidNoise noise{.ratio = 0.35F};
    float scale[2] = {1, 1};
    float offset[2] = {};
    float origin[3] = {};
};
template <class Io>
void fields(Io& io, AR_WoodTexture& t) {
    io("filler_color", t.fillerColor, Code(384), Label("Filler Color"));
    io("vein_color", t.veinColor, Code(387), Label("Vein Color"));
    io("vein_spread", t.veinSpread, Code(390), Label("Vein Spread"), Typed(0), Slider(0, 3));
    io("layer_size", t.layerSize, Code(391), Label("Layer Size"), Typed(0), Slider(0, 0.5));
    io("randomness", t.randomness, Code(392), Label("Randomness"), Typed(0, 1));
    io("age", t.age, Code(393), Label("Age"), Typed(0), Slider(0, 100));
    io("grain_color", t.grainColor, Code(394), Label("Grain Color"), Section("Grain Parameters (spots)"));
    io("grain_contrast", t.grainContrast, Code(397), Label("Grain Contrast"), Typed(0, 1));
    // Both ranges begin at 0.002 rather than 0, so a spacing of zero is outside of them.
    io("grain_spacing", t.grainSpacing, Code(398), Label("Grain Spacing"), Typed(0.002, 1),
       Slider(0.002, 0.1));
    io("center_u", t.centerU, Code(399), Label("Center U"), Section("Concentric Ring Location"),
       Slider(-1, 2));
    // The center may lie outside of 0 to 1 in either direction; the default v of -0.5 does.
    io("center_v", t.centerV, Code(400), Label("Center V"), Slider(-1, 2));
    io("xamplitude", t.xAmplitude, Code(401), Label("X Amplitude"), Section("Noise Parameters"), Typed(0),
       Slider(0, 1));
    io("yamplitude", t.yAmplitude, Code(402), Label("Y Amplitude"), Typed(0), Slider(0, 1));
    // Takes 403 to 408, right behind the Y amplitude's 402.
    fieldsOfNoise(io, t.noise, 403);
    io("scale", t.scale);
    io("offset", t.offset);
    io("origin", t.origin);
}

struct AR_SnowTexture {
    static constexpr AR_TextureKind kind{.name = "Snow", .form = AR_TextureForm::Solid};
    AR_Color snowColor{255, 255, 255};
    AR_Color surfaceColor{128, 0, 0};
    float threshold = 0.5F;
    float depthDecay = 5;
    float thickness = 1;
    float up[3] = {0, 1, 0};
};
template <class Io>
void fields(Io& io, AR_SnowTexture& t) {
    io("snow_color", t.snowColor, Code(327), Label("Snow Color"));
    io("surface_color", t.surfaceColor, Code(330), Label("Surface Color"));
    io("threshold", t.threshold, Code(333), Label("Threshold"), Typed(0, 1));
    io("depth_decay", t.depthDecay, Code(334), Label("Depth Decay"), Slider(0, 10));
    io("thickness", t.thickness, Code(335), Label("Thickness"), Typed(0, 1));
    // Passed as it is: nothing in this row brings the direction to unit length.
    io("up", t.up);
}

/// Throws another texture through space onto a surface.
struct AR_ProjectionTexture {
    // Goes by two names, and the row of its type still has the other one in it, as "sfile_type".
    static constexpr AR_TextureKind kind{
        .name = "Projection", .form = AR_TextureForm::Solid, .otherName = "sFile"};
    // The numbers begin at 1, so a zeroed `type` is none of the choices.
    static constexpr AR_Choice kTypes[] = {{1, "PLANAR"},     {2, "SPHERICAL"}, {3, "CYLINDRICAL"},
                                           {4, "BALL"},       {5, "CUBIC"},     {6, "TRIPLANAR"},
                                           {7, "CONCENTRIC"}, {8, "CAMERA"}};
    int32_t type = 1;
    AR_TextureMap image;
    float xAmplitude = 0;
    float yAmplitude = 0;
    // Designators have to follow the order in which AR_SolidNoise declares its members, so
    // `levelMax` stands before `ratio`, although the rows list the ratio first.
    AR_SolidNoise noise{.levelMax = 10, .ratio = 0.3F};
};
template <class Io>
void fields(Io& io, AR_ProjectionTexture& t) {
    io("sfile_type", t.type, Code(463), Label("Type"), OneOf(t.kTypes));
    // Holds a whole texture and not a file's name, so the row has no `NamesFile`.
    io("image", t.image, Code(676), Label("Source Texture"));
    // The codes of this texture aren't one run: 463 and 676 above, then 301 to 308 from here
    // through the noise.
    io("xamplitude", t.xAmplitude, Code(301), Label("X Amplitude"), Section("Noise Parameters"), Typed(0),
       Slider(0, 1));
    io("yamplitude", t.yAmplitude, Code(302), Label("Y Amplitude"), Typed(0), Slider(0, 1));
    fieldsOfNoise(io, t.noise, 303);
}
