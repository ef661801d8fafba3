// Particles that shaders and lights give off. Both have the same parameters, and programs know some of them by other codes.
#pragma once
#include <string>

#include "shading/parameters.h"
#include "shading/textures/maps.h"

// Powers of two, yet `fields` offers them as a single choice and compares with Off for equality,
// so they aren't combined.
enum class AR_ParticleFile : int32_t {
    Off = 0,
    Normal = 1,
    Transformed = 2,
    RunUp = 4,
    Emit = 8,
    EmitTransformed = 16
};
enum class AR_ParticleMotion : int32_t { Gas = 0, Solid = 2, Hair = 3 };
// Numbered from 0 by position: BlobbySurface is 2 and ThickCloud 3. One put in between would shift
// those behind it away from the numbers in kParticleRenderings.
enum class AR_ParticleRendering : int32_t { ThinGas, Cloud, BlobbySurface, ThickCloud, Tube };
enum class AR_BlobLighting : int32_t { Constant, Illuminated, SelfShadowing };
enum class AR_ParticleHit : int32_t { Bounce, Die, Split, SplitSkim };

// These tables pair numbers with names and repeat the enumerators' values by hand, so a change to
// one side has to be made on the other.
inline constexpr AR_Choice kParticleFiles[] = {{0, "OFF"},   {1, "NORMAL"}, {2, "TRANSFORMED"},
                                               {4, "RUNUP"}, {8, "EMIT"},   {16, "EMIT_XFORMED"}};
inline constexpr AR_Choice kParticleMotions[] = {{0, "GAS"}, {2, "SOLID"}, {3, "HAIR"}};
// Listed in another order than the numbers, with 3 ahead of 2. The number ties an entry to its
// enumerator, not its place.
inline constexpr AR_Choice kParticleRenderings[] = {
    {0, "THIN GAS"}, {1, "CLOUD"}, {3, "THICK CLOUD"}, {2, "BLOBBY SURFACE"}, {4, "TUBE"}};
inline constexpr AR_Choice kBlobLightings[] = {{0, "CONSTANT"}, {1, "ILLUMINATED"}, {2, "SELF_SHADOWING"}};
inline constexpr AR_Choice kParticleHits[] = {{0, "BOUNCE"}, {1, "DIE"}, {2, "SPLIT"}, {3, "SPLIT_SKIM"}};
// No enumeration stands behind these; AR_Emission::preset holds the bare number. 17 comes second
// in the list, so a place in it is no number either.
inline constexpr AR_Choice kParticlePresets[] = {
    {0, "DEFAULT"},   {17, "STEAM"},     {1, "SMOKE"},     {2, "CIGARETTE SMOKE"}, {3, "THICK CLOUDS"},
    {4, "CAMP FIRE"}, {5, "TORCH"},      {6, "CANDLE"},    {7, "ROCKET THRUST"},   {8, "WATER"},
    {9, "SWEAT"},     {10, "MELT"},      {11, "BUBBLES"},  {12, "STUBBLE"},        {13, "FUR"},
    {14, "HAIR"},     {15, "WAVY HAIR"}, {16, "TENTACLES"}};

// One record serves both kinds of owner. The parameters are the same, and `ofLight` decides which
// codes `fields` gives them and when their rows are shown.
struct AR_Emission {
    explicit AR_Emission(bool isOfLight = false) : ofLight(isOfLight) {}

    // Set by the constructor and handled by hand in `fields`, so walks that skip such rows don't
    // see it. Assigning a whole record takes it along: a shader that is given a light's particles
    // this way would go by a light's codes.
    bool ofLight;

    bool isOn = false;
    int32_t preset = 0;
    // Off means that the parameters below generate the particles. Any other value hides most rows
    // about generation and shows the file's name.
    AR_ParticleFile useFile = AR_ParticleFile::Off;
    std::string file;
    AR_ParticleMotion motion = AR_ParticleMotion::Gas;
    float startFrame = 1;
    float endFrame = 10000;

    AR_ParticleRendering rendering = AR_ParticleRendering::ThinGas;
    AR_BlobLighting blobLighting = AR_BlobLighting::Constant;
    AR_ColorMap color{255, 255, 255, 1};
    AR_ColorMap incandescence;
    AR_ColorMap transparency{100, 100, 100};
    // One map with two rows in `fields`, so changing it under either label changes both.
    AR_ColorMap blobMap{0.5F, 0.5F, 0.5F, 0.5F};  ///< how long hair is, where it is hair
    bool parentShading = false;
    float density = 1;
    float translucence = 0.6F;
    float surfaceShading = 0;
    float blobThreshold = 0.2F;
    float blobNoise = 0;
    float blobNoiseFrequency = 0.1F;
    float noiseAspect = 0;
    float blurQuality = 0.5F;
    float glowIntensity = 0;

    AR_ScalarMap size{0.5F};
    float mass = 0.1F;
    float elasticity = 0.707F;
    float friction = 0;
    float buoyancy = 0;
    float hairLengthMax = 2;
    float hairLengthMin = 1;
    float hairStiffness = 0.1F;
    int32_t hairSegments = 10;

    AR_ScalarMap particlesPerSecond{300};
    AR_ScalarMap speed{5};
    float speedRange = 0.1F;
    float speedDecay = 0.8F;
    float bendU = 0;
    float bendV = 0;
    int32_t lifespanMin = 10;
    int32_t lifespanMax = 50;
    bool timeRandom = true;

    bool diffusion = false;
    float diffusionRate = 1;
    bool collisions = false;
    AR_ParticleHit hitMethod = AR_ParticleHit::Bounce;
    float splitVelocityMin = 5;
    float curl = 0;
    float splitTime = 0;
    float numChildren = 2;
    float branchAngle = 45;
    float randomization = 0;
};

// Describes each parameter once for whoever walks the record: key, code, label and when to show
// it. The conditions are worked out from the values at the time of the call, so a change of
// motion, file or collisions shows in the rows only with the next walk.
template <class Io>
void fields(Io& io, AR_Emission& e) {
    // The shader's code comes first: code(623, 501) is 623 for a shader and 501 for a light. Rows
    // with a plain Code have the same one for both.
    const auto code = [&](int ofShader, int ofLight) { return Code(e.ofLight ? ofLight : ofShader); };
    const bool isGas = e.motion == AR_ParticleMotion::Gas, isHair = e.motion == AR_ParticleMotion::Hair;
    const bool isGenerated = e.useFile == AR_ParticleFile::Off;
    // Holds for shaders as well as lights: with a file in use, rows marked `generated` are hidden
    // in both.
    const ShownIf generated(isGenerated);
    /// Shaders show their particles' parameters whatever the motion.
    const auto inLights = [&](bool isShown) { return ShownIf(!e.ofLight || (isGenerated && isShown)); };
    // In lights, solid means anything but gas, so hair has mass and friction too. A light with
    // Hair and no file shows the solid and hair rows and hides the gas ones; with a file it hides
    // all three groups. A shader shows all three even with a file.
    const ShownIf solid = inLights(!isGas), gas = inLights(isGas), hair = inLights(isHair);

    io("of_light", e.ofLight, ByHand);
    io("psys_emission", e.isOn, code(623, 501), Label("Emit Particles"));

    io("psys_preset", e.preset, Code(627), Label("Presets"), Section("Particle Emission"),
       OneOf(kParticlePresets));
    io("use_particle_file", e.useFile, code(628, 555), Label("Use File"), OneOf(kParticleFiles));
    io("particle_file", e.file, Code(629), Label("Filename"), ShownIf(!isGenerated), NamesFile);
    io("psys_motion_type", e.motion, code(630, 503), Label("Motion Type"), OneOf(kParticleMotions));
    io("psys_start_frame", e.startFrame, code(631, 551), Label("Start Frame"), Slider(0, 100));
    // The default of 10000 lies far beyond the slider's 100, so don't take a slider's range for a
    // limit on the value.
    io("psys_end_frame", e.endFrame, code(632, 552), Label("End Frame"), Slider(0, 100));

    io("psys_render_type", e.rendering, Code(502), Label("Render Type"), Section("Render Parameters"),
       OneOf(kParticleRenderings));
    io("psys_blob_lighting", e.blobLighting, Code(548), Label("Blob Lighting"), OneOf(kBlobLightings));
    io("psys_color", e.color, Code(506), Label("Color"));
    io("psys_incandescence", e.incandescence, Code(509), Label("Incandescence"));
    io("psys_transparency", e.transparency, Code(512), Label("Transparency"));
    // A light whose motion is Hair hides this row and shows the same map as the hair's length
    // further down.
    io("psys_blob_map", e.blobMap, Code(633), Label("Blob Map"), inLights(!isHair));
    io("psys_parent_shading", e.parentShading, Code(505), Label("Parent Color"));
    io("psys_density", e.density, Code(520), Label("Density"), Slider(0, 1));
    io("psys_translucence", e.translucence, Code(516), Label("Translucence"), Slider(0, 1));
    io("psys_surface_shading", e.surfaceShading, Code(553), Label("Surf Shading"), Slider(0, 1));
    io("psys_blob_threshold", e.blobThreshold, Code(517), Label("Blob Threshold"), Slider(0, 1));
    io("psys_blob_noise", e.blobNoise, Code(518), Label("Blob Noise"), Slider(0, 1));
    io("psys_blob_noise_frequency", e.blobNoiseFrequency, Code(519), Label("Noise Freq"), Slider(0, 1));
    io("psys_noise_aspect", e.noiseAspect, Code(538), Label("Noise Aspect"), Slider(-1, 1));
    io("psys_blur_quality", e.blurQuality, Code(550), Label("Blur Quality"), Slider(0, 1));
    io("psys_glow_intensity", e.glowIntensity, Code(504), Label("Glow Intensity"), Slider(0, 1));

    io("psys_size", e.size, Code(521), Label("Size"), Section("Particle Properties"), Typed(0),
       Slider(0, 10));
    io("psys_mass", e.mass, Code(524), Label("Mass"), solid, Slider(0, 1));
    io("psys_elasticity", e.elasticity, Code(525), Label("Elasticity"), solid, Slider(0, 1));
    io("psys_friction", e.friction, Code(542), Label("Friction"), solid, Slider(0, 1));
    io("psys_buoyancy", e.buoyancy, Code(523), Label("Buoyancy"), gas, Slider(-1, 1));
    io("psys_hair_length_max", e.hairLengthMax, Code(556), Label("Hair Leng.Max"), hair, Typed(0),
       Slider(0, 5));
    io("psys_hair_length_min", e.hairLengthMin, Code(557), Label("Min"), hair, Typed(0), Slider(0, 5));
    // The second row of `blobMap`, under its own key and code. SecondRow marks it as such, so that
    // walks over stored fields meet the map once. In a shader both rows are shown together.
    io("psys_hair_length_map", e.blobMap, Code(634), Label("Hair Leng.Map"), hair, SecondRow);
    io("psys_hair_stiffness", e.hairStiffness, Code(558), Label("Hair Stiffness"), hair, Slider(0, 1));
    // Goes by the motion alone, unlike the other hair rows: a shader shows it only with Hair, and
    // a file in use doesn't hide it.
    io("psys_hair_segments", e.hairSegments, Code(559), Label("Hair Segments"), ShownIf(isHair), Typed(1),
       Slider(1, 20));

    io("psys_particles_per_sec", e.particlesPerSecond, Code(526), Label("Particles/Sec"),
       Section("Generation"), generated, Typed(0), Slider(0, 10000));
    io("psys_speed", e.speed, Code(527), Label("Speed"), generated, Slider(0, 20));
    io("psys_speed_range", e.speedRange, Code(528), Label("Speed Range"), generated, Slider(0, 1));
    // Tied to gas rather than to `generated` like its neighbours: a light shows it for Gas only,
    // and a shader shows it with a file too.
    io("psys_speed_decay", e.speedDecay, Code(544), Label("Speed Decay"), gas, Slider(0, 1));
    io("psys_bend_u", e.bendU, Code(545), Label("U Bend"), generated, Slider(-1, 1));
    io("psys_bend_v", e.bendV, Code(546), Label("V Bend"), generated, Slider(-1, 1));
    // Both ends of the lifespan and its randomness go together: lights hide them for hair, shaders
    // never do.
    io("psys_lifespan_min", e.lifespanMin, Code(529), Label("LifeSpan min"), inLights(!isHair), Typed(0),
       Slider(0, 1000));
    io("psys_lifespan_max", e.lifespanMax, Code(530), Label("max"), inLights(!isHair), Typed(0),
       Slider(0, 1000));
    io("psys_time_random", e.timeRandom, Code(532), Label("Time Random"), inLights(!isHair));

    // Not the `gas` condition, since a file hides this row in shaders as well. Without a file a
    // shader shows it for every motion, a light for Gas only.
    io("psys_diffusion", e.diffusion, code(635, 554), Label("Diffusion"), Section("Behavior"),
       ShownIf(isGenerated && (isGas || !e.ofLight)));
    // In a light it also waits for `diffusion`, which is off at first, so a new light shows the
    // switch without the rate. A new shader shows both.
    io("psys_diffusion_rate", e.diffusionRate, Code(636), Label("Diffusion Rate"),
       ShownIf(isGenerated && (!e.ofLight || (isGas && e.diffusion))), Slider(0, 2));
    io("psys_collisions", e.collisions, code(637, 533), Label("Collisions"), generated);
    // A light shows it only once collisions are on; a shader needs no more than particles without
    // a file.
    io("psys_hit_method", e.hitMethod, code(638, 534), Label("Hit Method"),
       ShownIf(isGenerated && (e.collisions || !e.ofLight)), OneOf(kParticleHits));
    // The last step of a chain in lights: no file, then collisions on, then Split as the hit
    // method. With Bounce, the default, it stays hidden there, while a shader without a file shows
    // it at once.
    io("split_velocity_min", e.splitVelocityMin, Code(536), Label("Split Vel. Min"),
       ShownIf(isGenerated && (!e.ofLight || (e.collisions && e.hitMethod == AR_ParticleHit::Split))),
       Slider(0, 10));
    io("psys_curl", e.curl, Code(547), Label("Curl"), generated, Slider(0, 1));

    // The rows for children depend on the file alone, not on collisions or the hit method, in
    // lights as in shaders.
    io("psys_split_time", e.splitTime, Code(539), Label("Split Time"), Section("Child Particles"), generated,
       Slider(0, 1));
    io("psys_num_children", e.numChildren, Code(540), Label("Num Children"), generated, Slider(0, 10));
    io("psys_branch_angle", e.branchAngle, Code(541), Label("Branch Angle"), generated, Slider(0, 180));
    io("psys_randomization", e.randomization, Code(531), Label("Randomization"), generated, Slider(0, 1));
}
