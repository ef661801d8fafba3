// Textures that lie on a surface: see texture_kinds.h.
#pragma once
#include <string>
#include <vector>

#include "shading/textures/object_images.h"
#include "shading/textures/texture_kinds.h"

// Shows the pattern of the textures below: `kind` gives the name, the form and, where needed,
// repeats and blur; the members hold the defaults; and the free template `fields` presents members
// to a visitor with their name, code, label and ranges. A member without a row there is passed
// over by whatever goes through the rows, so the two have to be extended together.
struct AR_BulgeTexture {
    static constexpr AR_TextureKind kind{
        .name = "Bulge", .form = AR_TextureForm::Surface, .uRepeat = 4, .vRepeat = 4};
    float uWidth = 0.1F;
    float vWidth = 0.1F;
};
template <class Io>
void fields(Io& io, AR_BulgeTexture& t) {
    // The slider covers the lower half of what Typed allows, 0 to 0.5 out of 0 to 1.
    io("uwidth", t.uWidth, Code(78), Label("U Width"), Typed(0, 1), Slider(0, 0.5));
    io("vwidth", t.vWidth, Code(79), Label("V Width"), Typed(0, 1), Slider(0, 0.5));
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
    // Rows and codes are ordered differently here: the contrast comes first but has 99, behind the
    // colours with 93 and 96.
    io("contrast", t.contrast, Code(99), Label("Contrast"), Typed(0, 1));
    io("color1", t.color1, Code(93), Label("Color 1"));
    io("color2", t.color2, Code(96), Label("Color 2"));
}

struct AR_ClothTexture {
    static constexpr AR_TextureKind kind{
        .name = "Cloth", .form = AR_TextureForm::Surface, .uRepeat = 10, .vRepeat = 10};
    float uThreadWidth = 0.75F;
    float vThreadWidth = 0.75F;
    float uWave = 0;
    float vWave = 0;
    float randomness = 0;
    float brightnessSpread = 0;
    float widthSpread = 0;
    AR_Color uThreadColor{255, 255, 255};
    AR_Color vThreadColor{255, 0, 0};
    AR_Color gapColor{};
};
template <class Io>
void fields(Io& io, AR_ClothTexture& t) {
    // The numbers of this texture come first and have 110 to 116; the colours follow with the
    // lower codes 101, 104 and 107.
    io("u_thread_width", t.uThreadWidth, Code(110), Label("U Thread Width"), Typed(0, 1));
    io("v_thread_width", t.vThreadWidth, Code(111), Label("V Thread Width"), Typed(0, 1));
    // The waves have a slider but no Typed range, so this row states no limit for a value that is
    // entered otherwise.
    io("u_wave", t.uWave, Code(112), Label("U Wave"), Slider(0, 0.5));
    io("v_wave", t.vWave, Code(113), Label("V Wave"), Slider(0, 0.5));
    io("randomness", t.randomness, Code(114), Label("Randomness"), Typed(0), Slider(0, 1));
    // This row and the next have their codes crossed, 116 before 115. The code belongs to the
    // name: numbering the rows by their order would exchange the two spreads.
    io("brightness_spread", t.brightnessSpread, Code(116), Label("Brightness Spread"), Typed(0, 1));
    io("width_spread", t.widthSpread, Code(115), Label("Width Spread"), Typed(0, 1));
    io("u_thread_color", t.uThreadColor, Code(101), Label("U Thread Color"));
    io("v_thread_color", t.vThreadColor, Code(104), Label("V Thread Color"));
    io("gap_color", t.gapColor, Code(107), Label("Gap Color"));
}

struct AR_FractalTexture {
    static constexpr AR_TextureKind kind{.name = "Fractal", .form = AR_TextureForm::Surface};
    bool animated = false;
    float levelMin = 0;
    float levelMax = 9;
    float time = 0;
    float ratio = 0.707F;
    float amplitude = 1;
    float threshold = 0;
};
template <class Io>
void fields(Io& io, AR_FractalTexture& t) {
    // The order is that of the codes, 155 to 161, and not that of the members. Defaults and ranges
    // therefore have to be matched by name.
    io("amplitude", t.amplitude, Code(155), Label("Amplitude"), Typed(0), Slider(0, 1));
    io("threshold", t.threshold, Code(156), Label("Threshold"), Typed(0), Slider(0, 1));
    io("ratio", t.ratio, Code(157), Label("Ratio"), Typed(0, 1));
    io("level_min", t.levelMin, Code(158), Label("Level Min"), Typed(0, 100), Slider(0, 25));
    // The default of 9 lies well within the slider's 25, and Typed goes up to 100.
    io("level_max", t.levelMax, Code(159), Label("Level Max"), Typed(0, 100), Slider(0, 25));
    io("animated", t.animated, Code(160), Label("Animated"));
    io("time", t.time, Code(161), Label("Time"), Slider(0, 1));
}

struct AR_GridTexture {
    // The repeats aren't equal: 4 along u and 8 along v, where the checker has 4 for both. The
    // designators have to keep the order in which AR_TextureKind declares its members.
    static constexpr AR_TextureKind kind{.name = "Grid",
                                         .form = AR_TextureForm::Surface,
                                         .newName = "GridTexture",
                                         .uRepeat = 4,
                                         .vRepeat = 8,
                                         .blur = 0.2F};
    float uWidth = 0.1F;
    float vWidth = 0.1F;
    float contrast = 1;
    AR_Color lineColor{255, 255, 255};
    AR_Color fillerColor{};
};
template <class Io>
void fields(Io& io, AR_GridTexture& t) {
    io("line_color", t.lineColor, Code(163), Label("Line Color"));
    io("filler_color", t.fillerColor, Code(166), Label("Filler Color"));
    // Follows the two colours, which take 163 to 168, so the widths have 169 and 170 and the
    // contrast 171.
    io("uwidth", t.uWidth, Code(169), Label("U Width"), Typed(0, 1), Slider(0, 0.5));
    io("vwidth", t.vWidth, Code(170), Label("V Width"), Typed(0, 1), Slider(0, 0.5));
    io("contrast", t.contrast, Code(171), Label("Contrast"), Typed(0, 1));
}

/// Straight veins along u. "sMarble" has them in space, and wavy.
struct AR_VeinTexture {
    // AR_MarbleTexture derives from this type and replaces only the `kind`. A member added here
    // appears in both textures.
    static constexpr AR_TextureKind kind{.name = "Marble", .form = AR_TextureForm::Surface};
    AR_Color fillerColor{255, 255, 255};
    AR_Color veinColor{76, 0, 0};
    float veinWidth = 0.1F;
    float diffusion = 0.5F;
    float contrast = 0.5F;
};
template <class Io>
void fields(Io& io, AR_VeinTexture& t) {
    // These rows serve "sMarble" as well, which calls this function first and goes on with code
    // 319. As the contrast ends at 318, there is no number left between the two for another row.
    io("filler_color", t.fillerColor, Code(310), Label("Filler Color"));
    io("vein_color", t.veinColor, Code(313), Label("Vein Color"));
    io("vein_width", t.veinWidth, Code(316), Label("Vein Width"), Slider(0, 1));
    io("diffusion", t.diffusion, Code(317), Label("Diffusion"), Slider(0, 1));
    io("contrast", t.contrast, Code(318), Label("Contrast"), Slider(0, 1));
}

struct AR_MountainTexture {
    // Two names lead to this kind, the short "Mount" and the full "Mountain".
    static constexpr AR_TextureKind kind{
        .name = "Mount", .form = AR_TextureForm::Surface, .otherName = "Mountain"};
    AR_Color snowColor{255, 255, 255};
    AR_Color rockColor{90, 110, 120};
    float amplitude = 1;
    float snowRoughness = 0.4F;
    float rockRoughness = 0.707F;
    float boundaryRoughness = 1;
    float snowAltitude = 0.5F;
    // The default of 2 is twice the slider's end of 1, though within Typed, which has only a lower
    // number.
    float snowDropoff = 2;
    float snowMaxSlope = 0.8F;
    float levelMax = 20;
};
template <class Io>
void fields(Io& io, AR_MountainTexture& t) {
    io("snow_color", t.snowColor, Code(179), Label("Snow Color"));
    io("rock_color", t.rockColor, Code(182), Label("Rock Color"));
    io("amplitude", t.amplitude, Code(185), Label("Amplitude"), Section("Roughness of Features"), Typed(0),
       Slider(0, 1));
    io("snow_roughness", t.snowRoughness, Code(186), Label("Snow Roughness"), Typed(0, 1));
    io("rock_roughness", t.rockRoughness, Code(187), Label("Rock Roughness"), Typed(0, 1));
    // The label leaves out the word roughness, which the section heading above the amplitude
    // already says.
    io("boundary_roughness", t.boundaryRoughness, Code(188), Label("Boundary"), Typed(0, 1));
    io("snow_altitude", t.snowAltitude, Code(189), Label("Snow Altitude"), Section("Snow Levels"), Typed(0),
       Slider(0, 1));
    io("snow_dropoff", t.snowDropoff, Code(190), Label("Snow Dropoff"), Typed(0), Slider(0, 1));
    io("snow_max_slope", t.snowMaxSlope, Code(191), Label("Snow Max Slope"), Typed(0), Slider(0, 3));
    // Typed ends at 40 here and there is no Slider, unlike the recursion levels of the fractal
    // with 100 and 25. The default of 20 is the middle.
    io("level_max", t.levelMax, Code(192), Label("Level Max"), Section("Recursion Depth"), Typed(0, 40));
}

struct AR_NoiseTexture {
    static constexpr AR_TextureKind kind{.name = "Noise", .form = AR_TextureForm::Surface};
    float amplitude = 1;
    float threshold = 0;
    bool animated = false;
    float time = 0;
};
template <class Io>
void fields(Io& io, AR_NoiseTexture& t) {
    // Names repeat from texture to texture but codes don't: "amplitude" has 155 in the fractal and
    // 194 here. A name therefore means something only together with its texture.
    io("amplitude", t.amplitude, Code(194), Label("Amplitude"), Typed(0), Slider(0, 1));
    io("threshold", t.threshold, Code(195), Label("Threshold"), Typed(0), Slider(0, 1));
    io("animated", t.animated, Code(196), Label("Animated"));
    io("time", t.time, Code(197), Label("Time"), Slider(0, 1));
}

// ---- Ramps

struct AR_RampEntry {
    // The position has to stay the first member, because data() takes its address as the start of
    // the row.
    float position = 0;  ///< 0 to 1
    AR_Color color{};
    float alpha = 0;

    // Compares the floats exactly, without a tolerance, and lets vectors of entries be compared as
    // a whole.
    bool operator==(const AR_RampEntry&) const = default;
    /// A row of five numbers.
    float* data() { return &position; }
    // Index 0 is the position, 1 to 3 are the colour and 4 is the alpha. The middle entry of a new
    // ramp reads 0.5, 255, 0, 0, 1. A member put between them, or one of another size, would shift
    // what callers find at an index.
    const float* data() const { return &position; }
};

// The numbers aren't places in this array: 7 doesn't occur, and "TARTAN" with 9 stands before
// "FOUR CORNER" with 8. Taking kRampTypes[7] for type 7 would give the tartan, so a type has to be
// searched for by its number.
inline constexpr AR_Choice kRampTypes[] = {{0, "V RAMP"},  {1, "U RAMP"},   {2, "DIAGONAL"},
                                           {3, "RADIAL"},  {4, "CIRCULAR"}, {5, "BOX"},
                                           {6, "UV_RAMP"}, {9, "TARTAN"},   {8, "FOUR CORNER"}};
// Here number and place agree, from 0 to 6. The default of 1 in AR_RampTexture is "LINEAR_RAMP".
inline constexpr AR_Choice kRampInterpolations[] = {{0, "NONE"},      {1, "LINEAR_RAMP"}, {2, "RAMP UP"},
                                                    {3, "RAMP DOWN"}, {4, "SMOOTH"},      {5, "BUMP OUT"},
                                                    {6, "BUMP IN"}};

struct AR_RampTexture {
    static constexpr AR_TextureKind kind{.name = "Ramp", .form = AR_TextureForm::Surface};
    int32_t type = 0;
    int32_t interpolation = 1;
    // A new ramp starts with three entries, at 0, 0.5 and 1, of which only the red one in the
    // middle has an alpha other than 0. Code that writes to the vector directly has to keep the
    // order by position itself.
    std::vector<AR_RampEntry> entries = {
        {0, {}, 0}, {0.5F, {255, 0, 0}, 1}, {1, {0, 0, 255}, 0}};  ///< sorted
    float uWave = 0;
    float vWave = 0;
    float noise = 0;
    float noiseFrequency = 0.5F;
    float hueNoise = 0;
    float hueNoiseFrequency = 0.5F;
    float satNoise = 0;
    float satNoiseFrequency = 0.5F;
    float valNoise = 0;
    float valNoiseFrequency = 0.5F;

    // They keep the entries sorted. Those at one place stay in the order in which they came.

    /// Its place among the entries; -1 for a position outside of the ramp.
    int add(const AR_RampEntry& entry);
    bool remove(int index);
    // As the order is kept, an entry can get another index: moving the first of the three defaults
    // to 0.7 puts it behind the one at 0.5, at index 1. Indices kept from before then mean other
    // entries.
    int move(int index, float position);
};
template <class Io>
void fields(Io& io, AR_RampTexture& t) {
    io("ramp_type", t.type, Code(458), Label("Ramp Type"), OneOf(kRampTypes));
    io("interpolation", t.interpolation, Code(459), Label("Interpolation"), OneOf(kRampInterpolations));
    // Hands over the whole vector and does no sorting of its own, so entries that come in this way
    // have to be in order already.
    io("entries", t.entries);
    io("u_wave", t.uWave, Code(199), Label("U Wave"), Slider(0, 1));
    io("v_wave", t.vWave, Code(200), Label("V Wave"), Slider(0, 1));
    io("noise", t.noise, Code(201), Label("Noise"), Slider(0, 1));
    io("noise_frequency", t.noiseFrequency, Code(202), Label("Noise Freq"), Slider(0, 1));
    io("hue_noise", t.hueNoise, Code(203), Label("Hue Noise"), Section("HSV Color Noise"), Slider(0, 1));
    // The rows go pair by pair, noise and then frequency, while the codes go by group: 203 to 205
    // for the noise of hue, saturation and value, 206 to 208 for their frequencies. That makes
    // each frequency's code three above that of its noise.
    io("hue_noise_frequency", t.hueNoiseFrequency, Code(206), Label("Hue Noise Freq"), Slider(0, 1));
    io("sat_noise", t.satNoise, Code(204), Label("Sat Noise"), Slider(0, 1));
    io("sat_noise_frequency", t.satNoiseFrequency, Code(207), Label("Sat Noise Freq"), Slider(0, 1));
    io("val_noise", t.valNoise, Code(205), Label("Val Noise"), Slider(0, 1));
    io("val_noise_frequency", t.valNoiseFrequency, Code(208), Label("Val Noise Freq"), Slider(0, 1));
}

/// Colours a surface by how much it is bent.
struct AR_CurvatureTexture {
    // Has the shape form, which it shares with AR_HighlightTexture; the other textures of this
    // header lie on the surface. The new name differs from the name only in its first letter's
    // case, so a comparison has to heed case to tell them apart.
    static constexpr AR_TextureKind kind{
        .name = "Curvature", .form = AR_TextureForm::Shape, .newName = "curvature"};
    static constexpr AR_Choice kScales[] = {{0, "LINEAR"}, {1, "LOG"}};
    // The numbers are what `type` stores. A new choice needs a new number, since changing one
    // would give stored textures another meaning.
    static constexpr AR_Choice kTypes[] = {{0, "MEAN"}, {1, "GAUSSIAN"}, {2, "PRINC MIN"}, {3, "PRINC MAX"}};
    static constexpr AR_Choice kValues[] = {{0, "CURVATURE"}, {1, "RADIUS"}};
    float min = -10;
    float max = 10;
    int32_t scale = 0;
    int32_t type = 0;
    int32_t value = 0;
    AR_TextureMap ramp;

    // Belongs to the two shape textures, which also have a `ramp` whose default is no texture.
    void complete();
    /// Where between `min` and `max` a point lies: from 0 to 1 within.
    double share(double curvature1, double curvature2) const;
    /// Where on the ramp it is shown, from 0 to 1.
    float position(double curvature1, double curvature2) const;
};
template <class Io>
void fields(Io& io, AR_CurvatureTexture& t) {
    io("curvature_type", t.type, Code(677), Label("Curvature Type"), OneOf(t.kTypes));
    io("cvalue", t.value, Code(678), Label("Value"), OneOf(t.kValues));
    io("cscale", t.scale, Code(679), Label("Scale"), OneOf(t.kScales));
    // The slider begins at -10.1, a little below the default of -10, and the same range serves
    // `max`. Neither row has anything that keeps `min` below `max`.
    io("min", t.min, Code(151), Label("Min"), Slider(-10.1, 10));
    io("max", t.max, Code(152), Label("Max"), Slider(-10.1, 10));
    // Has a label but no code, unlike the image of AR_ProjectionTexture.
    io("ramp", t.ramp, Label("Ramp"));
}

/// Colours a surface by its angle to a direction.
struct AR_HighlightTexture {
    // Three names belong to this kind, and two of them differ only in case.
    static constexpr AR_TextureKind kind{.name = "Directional",
                                         .form = AR_TextureForm::Shape,
                                         .newName = "highlight",
                                         .otherName = "Highlight"};
    float angleMin = -90;
    float angleMax = 90;
    float direction[3] = {1, 0, 0};
    AR_TextureMap ramp;

    void complete();
};
template <class Io>
void fields(Io& io, AR_HighlightTexture& t) {
    io("angle_min", t.angleMin, Code(173), Label("Angle Min"), Slider(-90.1, 90));
    io("angle_max", t.angleMax, Code(174), Label("Angle Max"), Slider(-90.1, 90));
    // The direction is one array in memory but three rows, with the codes 175 to 177. The `up` of
    // AR_SnowTexture goes as a single row instead.
    io("hldirection_x", t.direction[0], Code(175), Label("Direction X"), Slider(-1, 1));
    io("hldirection_y", t.direction[1], Code(176), Label("Y"), Slider(-1, 1));
    io("hldirection_z", t.direction[2], Code(177), Label("Z"), Slider(-1, 1));
    io("ramp", t.ramp, Label("Ramp"));
}

/// Cuts an image by a mask, or by a colour in it.
struct AR_StencilTexture {
    static constexpr AR_TextureKind kind{.name = "Stencil", .form = AR_TextureForm::Surface, .blur = 0.2F};
    // Either a colour or a texture in its place. The default is a value of 0 for red, green, blue
    // and alpha, without a texture.
    AR_ColorMap image;
    // The number of a scalar map lies in the fourth place of its value, where a colour has its
    // alpha, so read it with number().
    AR_ScalarMap mask;
    float maskBlur = 0;
    float maskLevel = 1;
    float edgeBlend = 0;
    bool keyMasking = false;
    bool positiveKey = false;
    AR_Color colorKey{};
    float hueRange = 0.5F;
    float satRange = 0.5F;
    float valRange = 0.5F;
    float threshold = 0.5F;
};
template <class Io>
void fields(Io& io, AR_StencilTexture& t) {
    // Despite the name this row carries a map and not a file's name, so it has no `NamesFile`.
    // File names are found in the texture that the map may own.
    io("image_file", t.image, Code(669), Label("Image"));
    io("mask_file", t.mask, Code(670), Label("Mask"), Slider(0, 1));
    // This row and the next pass a name and a value only, without code or label.
    io("mask_blur", t.maskBlur);
    io("mask_level", t.maskLevel);
    io("edge_blend", t.edgeBlend, Code(282), Label("Edge Blend"), Typed(0), Slider(0, 1));
    io("key_masking", t.keyMasking, Code(285), Label("Key Masking"), Section("HSV Color Key"));
    io("positive_key", t.positiveKey, Code(286), Label("Positive Key"));
    io("color_key", t.colorKey, Code(287), Label("Color Key"));
    // The color key takes 287 to 289, so the ranges begin at 290. Hue, saturation and value each
    // have a range of their own, and the threshold follows with 293.
    io("hue_range", t.hueRange, Code(290), Label("Hue Range"), Typed(0), Slider(0, 1));
    io("sat_range", t.satRange, Code(291), Label("Sat Range"), Typed(0), Slider(0, 1));
    io("val_range", t.valRange, Code(292), Label("Val Range"), Typed(0), Slider(0, 1));
    io("threshold", t.threshold, Code(293), Label("Threshold"), Typed(0), Slider(0, 1));
}

struct AR_WaterTexture {
    static constexpr AR_TextureKind kind{.name = "Water", .form = AR_TextureForm::Surface};
    // Two systems of waves share this texture: the linear ones up to `waveOrigin`, and the
    // concentric ripples after it. Each has its own time, amplitude, frequency and origin, so
    // setting `waveTime` leaves the ripples where they are.
    int32_t numWaves = 8;
    float waveTime = 0;
    float waveVelocity = 1;
    float waveAmplitude = 0.05F;
    float frequency = 4;
    float subFrequency = 0.125F;
    float smoothness = 2;
    float windU = 1;
    float windV = 0;
    float waveOrigin[2] = {};

    float rippleTime = 0;
    // The default of 25 lies beyond the slider's end of 20. The row's Typed has no upper number,
    // so the value still fits it.
    float rippleFrequency = 25;
    float rippleAmplitude = 0.05F;
    float rippleDropSize = 0.3F;
    float rippleUOrigin = 0.5F;
    float rippleVOrigin = 0.5F;
    float rippleGroupVelocity = 1;
    float ripplePhaseVelocity = 2.5F;
    float rippleSpreadStart = 0.005F;
    float rippleSpreadRate = 0.3F;
    bool reflectionBoundary = false;
    // The bounds of u and v, by default the square from 0 to 1. Their rows stand in the section
    // that `reflectionBoundary` opens.
    float uMin = 0, uMax = 1, vMin = 0, vMax = 1;
};
template <class Io>
void fields(Io& io, AR_WaterTexture& t) {
    // Up to 100 waves fit Typed, while the slider stops at 32. From here to `vmax` the codes run
    // from 413 to 436 without a gap, in the order of the rows.
    io("numwaves", t.numWaves, Code(413), Label("Num Waves"), Section("Linear Wave Parameters"),
       Typed(0, 100), Slider(0, 32));
    io("wave_time", t.waveTime, Code(414), Label("Wave Time"), Slider(0, 1));
    io("wave_velocity", t.waveVelocity, Code(415), Label("Wave Velocity"), Typed(0), Slider(0, 1));
    io("wave_amplitude", t.waveAmplitude, Code(416), Label("Wave Amplitude"), Typed(0), Slider(0, 1));
    io("frequency", t.frequency, Code(417), Label("Frequency"), Section("Wave Frequencies"), Typed(0),
       Slider(0, 20));
    io("sub_frequency", t.subFrequency, Code(418), Label("Sub Frequency"), Typed(0), Slider(0, 1));
    io("smoothness", t.smoothness, Code(419), Label("Smoothness"), Typed(0), Slider(0, 5));
    io("wind_u", t.windU, Code(420), Label("Wind U"), Section("Wind Direction"), Slider(-1, 1));
    io("wind_v", t.windV, Code(421), Label("Wind V"), Slider(-1, 1));
    // Both coordinates go as one row without a code, so it takes no number between the wind's 421
    // and the ripples' 422.
    io("wave_origin", t.waveOrigin);

    io("ripple_time", t.rippleTime, Code(422), Label("Ripple Time"), Section("Concentric Ripple Parameters"),
       Slider(0, 1));
    io("ripple_frequency", t.rippleFrequency, Code(423), Label("Ripple Frequency"), Typed(0), Slider(0, 20));
    io("ripple_amplitude", t.rippleAmplitude, Code(424), Label("Ripple Amplitude"), Typed(0), Slider(0, 1));
    io("ripple_drop_size", t.rippleDropSize, Code(425), Label("Drop Size"), Typed(0), Slider(0, 1));
    io("ripple_u_origin", t.rippleUOrigin, Code(426), Label("U Origin"), Section("Ripple Center"),
       Slider(0, 1));
    io("ripple_v_origin", t.rippleVOrigin, Code(427), Label("V Origin"), Slider(0, 1));
    io("ripple_group_velocity", t.rippleGroupVelocity, Code(428), Label("Group Velocity"),
       Section("Ripple Wavelets"), Typed(0), Slider(0, 10));
    io("ripple_phase_velocity", t.ripplePhaseVelocity, Code(429), Label("Phase Velocity"), Typed(0),
       Slider(0, 10));
    io("ripple_spread_start", t.rippleSpreadStart, Code(430), Label("Spread Start"), Typed(0), Slider(0, 1));
    io("ripple_spread_rate", t.rippleSpreadRate, Code(431), Label("Spread Rate"), Typed(0), Slider(0, 1));
    io("reflection_boundary", t.reflectionBoundary, Code(432), Label("Reflections"),
       Section("Ripple Reflections"));
    // The four bounds can go from -5 to 5 by slider, well past the default square, and no row
    // compares a minimum with its maximum.
    io("umin", t.uMin, Code(433), Label("U Min"), Slider(-5, 5));
    io("umax", t.uMax, Code(434), Label("U Max"), Slider(-5, 5));
    io("vmin", t.vMin, Code(435), Label("V Min"), Slider(-5, 5));
    io("vmax", t.vMax, Code(436), Label("V Max"), Slider(-5, 5));
}

// ---- Images

struct AR_FileTexture {
    // Name and new name differ only in the case of the first letter.
    static constexpr AR_TextureKind kind{
        .name = "file", .form = AR_TextureForm::Surface, .newName = "File", .blur = 0.2F};
    static constexpr AR_Choice kFilters[] = {{0, "OFF"},       {1, "BLEND"},   {2, "BOX"},
                                             {3, "QUADRATIC"}, {4, "QUARTIC"}, {5, "GAUSS"}};
    std::string image;
    bool useExtension = false;
    int32_t frameExtension = 1;
    int32_t filter = 1;
    float filterWidth = 0.707F;
    bool cache = false;
    AR_ObjectImages objectImages;  ///< in place of `image` on these objects
};
template <class Io>
void fields(Io& io, AR_FileTexture& t) {
    // The `NamesFile` mark is what lets a walk over file names find this string, and change it
    // when the file has moved. The images of single objects have the same mark on their own rows.
    io("image", t.image, Code(691), Label("Image"), Section("File Texture Parameters"), NamesFile);
    io("use_extension", t.useExtension, Code(461), Label("Use Extension"));
    io("frame_extension", t.frameExtension, Code(462), Label("Frame Extension"), Slider(0, 100));
    io("filter", t.filter, Code(596), Label("Filter"), OneOf(t.kFilters));
    // The width has neither code nor label, although the filter above it has both.
    io("filter_width", t.filterWidth);
    io("cache", t.cache, Code(597), Label("Cache"));
    // Visitors that have `isReading` get the plain vector, others the object itself. The condition
    // depends on the template parameter, so a visitor without that member gives false instead of
    // an error. Calling list() also empties the index, which ends pointers from an earlier find().
    // When images are read in with one object named twice, the next search by object keeps only
    // the first.
    if constexpr (requires { Io::isReading; })
        io("object_images", t.objectImages.list());  // as files have it
    else
        io("object_images", t.objectImages);
}
