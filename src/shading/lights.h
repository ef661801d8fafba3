// Lights: what each adds to the record that the scene knows (scene/viewing/lights.h). A light's nodes hold it, and its entry in
// the list of shaders comes and goes with them.
#pragma once
#include <vector>

#include "scene/viewing/lights.h"
#include "shading/emission.h"
#include "shading/parameters.h"
#include "shading/textures/maps.h"

// The numbers count: Ir_light_type_name uses them as an index, kLightTypes repeats them, and the
// range of the type's field runs from Point to Volume. A kind put in the middle would shift the
// ones behind it in all three.
enum class AR_LightType : int32_t { Point, Spot, Directional, Ambient, Area, Linear, Volume };
inline constexpr AR_Choice kLightTypes[] = {{0, "POINT"},   {1, "SPOT"}, {2, "DIRECTIONAL"},
                                            {3, "AMBIENT"}, {4, "AREA"}, {5, "LINEAR"}};
inline constexpr AR_Choice kGlowTypes[] = {{0, "OFF"},       {1, "LINEAR"},   {2, "EXPONENTIAL"},
                                           {3, "BALL_GLOW"}, {4, "SPECTRAL"}, {5, "RAINBOW"}};
// Up to 3 the numbers mean the same as for the glow, but 4 is a lens flare here and "SPECTRAL"
// there, and 5 a rim halo and not a rainbow. A type can't be carried over from one to the other.
inline constexpr AR_Choice kHaloTypes[] = {{0, "OFF"},       {1, "LINEAR"},     {2, "EXPONENTIAL"},
                                           {3, "BALL_GLOW"}, {4, "LENS FLARE"}, {5, "RIM HALO"}};
// Ends at 3: the kinds that glow and halo have beyond "BALL_GLOW" don't exist for fog.
inline constexpr AR_Choice kFogTypes[] = {{0, "OFF"}, {1, "LINEAR"}, {2, "EXPONENTIAL"}, {3, "BALL_GLOW"}};
inline constexpr AR_Choice kForceTypes[] = {{0, "OFF"},  {1, "GRAVITY"}, {2, "MAGNET"},
                                            {3, "WIND"}, {4, "DRAG"},    {5, "DAMP"}};
inline constexpr AR_Choice kWarpTypes[] = {{0, "OFF"}, {1, "TRIANGLE_RES"}, {2, "PIXEL_RES"}};
inline constexpr AR_Choice kVolumeShapes[] = {
    {0, "BOX"}, {1, "SPHERE"}, {2, "CYLINDER"}, {3, "CONE"}, {4, "TORUS"}};

// ---- What kinds of lights have for themselves. A light keeps all of it when it becomes another kind.

struct AR_SpotLight {
    float dropoff = 0;
    float spread = 90;  ///< degrees
    // May be negative: its range is -90 to 90, and it even starts below zero.
    float penumbra = -1;
    // The bits add up: 3 draws both the spread and the penumbra, 7 the way up too. Test single
    // bits and don't compare the whole number.
    int32_t displayBits = 1;  ///< 1 draws the spread, 2 the penumbra, 4 the way up

    // From here on it is about shadows. The rows for these members are at the end of the light's
    // list.
    int32_t resolution = 512;
    float edgeQuality = 2;
    int32_t fogSamples = 50;
    bool useDepthMap = false;
    float minDepth = 0.05F;
    float blendOffset = 1;
    float shadowOffset = 0;
};
template <class Io>
void fields(Io& io, AR_SpotLight& s) {
    // Has a lower end but no upper one, so 255 is just where the slider stops.
    io("dropoff", s.dropoff, Code(5), Label("Dropoff"), AnimatedAs("Spot dropoff"), AtLeast(0),
       Slider(0, 255));
    io("spread", s.spread, Code(6), Label("Spread"), AnimatedAs("Spot spread"), Range(2, 179));
    // The slider covers -10 to 10 and the range reaches to 90 either way, so a value outside the
    // slider can be a proper one.
    io("penumbra", s.penumbra, Code(7), Label("Penumbra"), AnimatedAs("Spot penumbra"), Range(-90, 90),
       Slider(-10, 10));
    // Goes without code and label, so it is passed on with the light but isn't described as a row.
    io("bit_field", s.displayBits);

    // Their parameters are rows of the light, which knows whether it casts shadows.
    io("resolution", s.resolution);
    io("edge_quality", s.edgeQuality);
    io("fog_samples", s.fogSamples);
    io("depth_out", s.useDepthMap);
    io("min_depth", s.minDepth);
    io("blend_offset", s.blendOffset);
    io("resoffset", s.shadowOffset);
}

struct AR_VolumeLight {
    // A number from kVolumeShapes; 1 is the sphere. The torus radius, the end radius of the cone
    // and the arc below matter for some shapes and are kept for the others.
    int32_t shape = 1;
    bool specular = true;
    float decay = 1;
    float decayStart = 0;
    float dropoff = 1;
    float dropoffStart = 0.5F;
    float torusRadius = 0.5F;
    float coneEndRadius = 0.1F;
    float arc = 360;
    float directionality = 1;
    float concentric = 1;
    float directional = 0;
    float radial = 0;

    bool exclude = false;
    // The turbulence has the same members and defaults as in AR_Dynamics, but belongs to one
    // light. Its intensity starts at 0.
    int32_t turbulenceType = 0;
    float turbulenceIntensity = 0;
    float turbulenceSpread = 0.5F;
    float turbulencePersistence = 5;
    bool turbulenceAnimated = true;
    bool directionalTurbulence = true;
    int32_t spaceResolution = 16;
    int32_t timeResolution = 16;
    float turbulenceRoughness = 0.5F;
    float turbulenceVariability = 0.5F;
    float turbulenceGranularity = 0;
};
template <class Io>
void fields(Io& io, AR_VolumeLight& v) {
    io("shape", v.shape, Code(81), Label("Shape"), AnimatedAs("Vol shape"), Menu(kVolumeShapes));
    // OnFrom tells from which number on the switch counts as on, as animation deals in numbers. It
    // is 1 here but 0.5 for exclude, so 0.7 turns on that one and not this.
    io("specular", v.specular, Code(82), Label("Specular"), AnimatedAs("Vol specular"), OnFrom(1));
    io("decay", v.decay, Code(80), Label("Decay"), AnimatedAs("Vol decay"), Slider(0, 10));
    io("decay_start", v.decayStart, Code(83), Label("Decay Start"), AnimatedAs("Vol decay start"),
       Slider(0, 1));
    io("dropoff", v.dropoff, Code(90), Label("Dropoff"), AnimatedAs("Vol dropoff"), Slider(0, 10));
    io("dropoff_start", v.dropoffStart, Code(91), Label("Dropoff Start"), AnimatedAs("Vol dropoff start"),
       Slider(0, 1));
    // The radius of the torus goes with shape 4, the end of the cone with shape 3, and the arc
    // with whatever isn't a box. A sphere, the default, thus shows the arc and neither radius.
    io("torus_radius", v.torusRadius, Code(88), Label("Torus Radius"), AnimatedAs("Vol torus radius"),
       ShownIf(v.shape == 4), Slider(0, 0.5));
    io("cone_end_radius", v.coneEndRadius, Code(89), Label("Cone End Rad"), AnimatedAs("Vol cone end rad"),
       ShownIf(v.shape == 3), Slider(0, 1));
    io("arc", v.arc, Code(92), Label("Arc"), AnimatedAs("Vol arc"), ShownIf(v.shape != 0), Slider(0, 360));
    io("directionality", v.directionality, Code(84), Label("Directionality"),
       AnimatedAs("Vol directionality"), Slider(0, 1));
    // The three directions are weights from -1 to 1 and don't exclude each other. The defaults are
    // 1, 0 and 0, so a new light has the concentric one alone.
    io("concentric", v.concentric, Code(85), Label("Concentric"), AnimatedAs("Vol concentric"),
       Section("Direction Vectors"), Slider(-1, 1));
    io("directional", v.directional, Code(86), Label("Directional"), AnimatedAs("Vol directional"),
       Slider(-1, 1));
    io("radial", v.radial, Code(87), Label("Radial"), AnimatedAs("Vol radial"), Slider(-1, 1));

    const ShownIf never(false);  // animation alone reaches them
    io("exclude", v.exclude, Code(94), Label("Exclude"), AnimatedAs("Vol exclude"), never, OnFrom(0.5));
    io("turbulence_type", v.turbulenceType, Code(95), Label("Type"), AnimatedAs("Vol turb type"), never);
    io("turbulence_intensity", v.turbulenceIntensity, Code(96), Label("Intensity"),
       AnimatedAs("Vol turb intensity"), never, Slider(0, 1));
    io("turbulence_spread", v.turbulenceSpread, Code(97), Label("Spread"), AnimatedAs("Vol turb spread"),
       never, Slider(0, 1));
    io("turbulence_persistence", v.turbulencePersistence, Code(98), Label("Persistence"),
       AnimatedAs("Vol turb persistence"), never, Slider(0, 10));
    io("turbulence_animated", v.turbulenceAnimated, Code(104), Label("Animated"),
       AnimatedAs("Vol turb animated"), never, OnFrom(0.5));
    io("directional_turbulence", v.directionalTurbulence, Code(93), Label("Directional"),
       AnimatedAs("Vol color turb"), never, OnFrom(1));
    // The limits let numbers in between through, such as 5, whereas the environment offers a fixed
    // list for the setting of the same name. Code that reads it can't count on a power of two.
    io("turbulence_space_resolution", v.spaceResolution, Code(99), Label("Space Res."),
       AnimatedAs("Vol turb space res"), never, Typed(1, 16));
    io("turbulence_time_resolution", v.timeResolution, Code(100), Label("Time Res."),
       AnimatedAs("Vol turb time res"), never, Typed(2, 32));
    io("turbulence_roughness", v.turbulenceRoughness, Code(101), Label("Roughness"),
       AnimatedAs("Vol turb roughness"), never, Slider(0, 1));
    io("turbulence_variability", v.turbulenceVariability, Code(102), Label("Variability"),
       AnimatedAs("Vol turb variability"), never, Slider(0, 1));
    io("turbulence_granularity", v.turbulenceGranularity, Code(103), Label("Granularity"),
       AnimatedAs("Vol turb granularity"), never, Slider(0, 1));
}

// ---- What all have

/// An object that the light shines on, and the light's place in its list.
struct AR_ObjectLink {
    // The place is a position and no pointer, so it has to be brought up to date when links before
    // it leave the object's list.
    AR_ObjectInfo* object;
    size_t place;
};

struct AR_LightLook {
    // Set by Ir_light_look. The light owns the look and not the other way round:
    // Ir_free_light_look deletes the look and leaves the light.
    AR_LightInfo* light = nullptr;
    IR_ShaderEntry* entry = nullptr;     ///< see Ir_get_shader_entry_for_light
    // Has to be emptied by unlinking before the look goes, or the objects would keep a light that
    // no longer has a look.
    std::vector<AR_ObjectLink> objects;  ///< linked to it: see IR_link_object_light

    AR_LightType type = AR_LightType::Point;
    bool isOn = true;
    AR_ColorMap color{255, 255, 255};
    float intensity = 1;
    int32_t decay = 1;
    float ambientShade = 0;
    bool exclusive = false;  ///< lights only what is linked to it
    float radius = 1;

    bool shadows = false;
    bool groundPlaneShadows = false;
    AR_Color shadowColor{};
    bool softShadows = false;
    bool useShadowMap = false;
    int32_t shadowSamples = 2;

    // Numbers from three different lists, with 0 for "OFF" in each. The members that follow are
    // kept while their effect is off.
    int32_t glowType = 0, haloType = 0, fogType = 0;
    bool flare = false;
    AR_ColorMap glowColor{255, 255, 255, 1}, haloColor{255, 255, 255, 1}, fogColor{255, 255, 255, 1};
    float glowIntensity = 1, haloIntensity = 1, fogIntensity = 1;
    float glowSpread = 1, haloSpread = 1, fogSpread = 1;
    float glowStarLevel = 0, fogStarLevel = 0;
    float glowRadialNoise = 0, fogRadialNoise = 0;
    float glowNoise = 0, fogNoise = 0;
    float glowOpacity = 0, fogOpacity = 0;

    AR_ColorMap flareColor{160, 160, 255, 1};
    float flareIntensity = 1;
    float flareCircles = 20;
    float flareMinSize = 0.1F, flareMaxSize = 1;
    float flareColorSpread = 0.5F;
    float flareFocus = 0.6F;
    float flareVertical = 0, flareHorizontal = 0;
    float flareLength = 1;
    bool hexagonFlare = false;

    // Shared by glow and fog, which is why there is one set of these and not two.
    float rotation = 0;
    float starPoints = 4;
    float radialFrequency = 0.5F;
    float noiseThreshold = 1;
    float noiseUScale = 1, noiseVScale = 1;
    float noiseUOffset = 0.5F, noiseVOffset = 0.5F;

    int32_t forceType = 0;
    float forceIntensity = 1;
    int32_t warp = 0;
    float warpIntensity = 1;
    float warpSteps = 1;
    float warpSampleSize = 0.1F;

    // These are the defaults before scaling, 2 by 1 for an area light. make_light multiplies them
    // by the default scale factor; a look that comes from Ir_light_look alone has them as written.
    std::array<float, 3> longSide{2, 0, 0}, shortSide{0, 1, 0};  ///< of an area light, from its place
    std::array<float, 3> otherEnd{2, 0, 0};                      ///< of a linear light, likewise
    AR_SpotLight spot;
    AR_VolumeLight volume;
    AR_Emission emission{true};
};

template <class Io>
void fields(Io& io, AR_LightLook& l) {
    using enum AR_LightType;
    // The conditions are worked out before the first field, from the values as they are now. A
    // point light with a glow that becomes ambient keeps its glowType but loses the rows, and has
    // them again when it turns back. Fog needs a point or spot light as well as a type.
    const bool isSpot = l.type == Spot, isPoint = l.type == Point, isVolume = l.type == Volume;
    const bool isAmbient = l.type == Ambient, isDirectional = l.type == Directional;
    const bool hasGlow = l.glowType && !isAmbient, hasHalo = l.haloType && !isAmbient;
    const bool hasFlare = l.flare && !isAmbient, hasFog = l.fogType && (isPoint || isSpot);
    // Radial settings show when either the glow or the fog is on; the halo alone doesn't bring
    // them up.
    const ShownIf glow(hasGlow), halo(hasHalo), flare(hasFlare), fog(hasFog), radial(hasGlow || hasFog);
    const ShownIf effects(!isAmbient), never(false);
    // Shadows on the ground plane count for directional and spot lights. A point light may still
    // have that switch set from an earlier kind, so the kind must be asked too, or its shadow rows
    // would show for nothing.
    const ShownIf shadow(l.shadows || ((isDirectional || isSpot) && l.groundPlaneShadows));

    // These three tie the look to one light, one entry and certain objects. A plain copy of them
    // would leave two looks with the same ties, so they are handled apart, as Ir_copy_light_look
    // does with the objects.
    io("light", l.light, ByHand);
    io("entry", l.entry, ByHand);
    io("objects", l.objects, ByHand);

    io("type", l.type, Label("Type"), OneOf(kLightTypes), Range(Point, Volume));
    // Codes are counted for each kind of record by itself: 40 to 50 are used here and in the
    // environment for different things. Among the fields of a light, with its spot and volume
    // parts, they must not repeat.
    io("light_emission", l.isOn, Code(40), Label("Light"), AnimatedAs("Light Emission"),
       Section("Active Effects"));
    io("shadows", l.shadows, Code(4), Label("Cast Shadows"), AnimatedAs("Shadows"), OnFrom(0.5));
    io("tgl_shade_shadows", l.groundPlaneShadows, Label("Ground Plane Shadows"),
       ShownIf(isDirectional || isSpot));
    // The type has no row of its own, but the force intensity below gets one as soon as something
    // else sets a type other than 0. The warp and its settings work the same way.
    io("force_type", l.forceType, Code(35), Label("Force"), AnimatedAs("Force Type"), never, Range(0, 5),
       Menu(kForceTypes));
    io("glow_type", l.glowType, Code(10), Label("Glow"), AnimatedAs("Glow Type"), effects, Range(0, 6),
       Menu(kGlowTypes));
    io("halo_type", l.haloType, Code(11), Label("Halo"), AnimatedAs("Halo Type"), effects, Range(0, 6),
       Menu(kHaloTypes));
    io("fog_type", l.fogType, Code(12), Label("Fog"), AnimatedAs("Fog Type"), ShownIf(isSpot || isPoint),
       Range(0, 6), Menu(kFogTypes));
    io("flare", l.flare, Code(105), Label("Lens Flare"), AnimatedAs("Flare"), effects);
    io("warp", l.warp, Code(109), Label("Warp Objects"), AnimatedAs("Warp"), never, Range(0, 2),
       Menu(kWarpTypes));

    io("color", l.color, Code(0), Label("Color"), Section("Common Parameters"));
    io("intensity", l.intensity, Code(3), Label("Intensity"), Slider(0, 100));
    io("force_intensity", l.forceIntensity, Code(36), Label("Force Intens."), AnimatedAs("Force Intensity"),
       ShownIf(l.forceType != 0), Slider(-10, 10));
    io("exclusive", l.exclusive, Code(120), Label("Exclusive Link"));
    // Area and linear lights have a size from their sides or their other end, so the radius isn't
    // offered for them.
    io("light_radius", l.radius, Code(45), Label("Light Radius"), ShownIf(l.type != Area && l.type != Linear),
       Slider(0, 1));

    const ShownIf warps(l.warp != 0);
    io("warp_intensity", l.warpIntensity, Code(110), Label("Warp Intens."), AnimatedAs("Warp Intensity"),
       Section("Object Warping"), warps, Slider(-5, 5));
    // A whole number may go up to 100, while the slider stops at 10.
    io("warp_steps", l.warpSteps, Code(111), Label("Warp Steps"), warps, Range(1, 100), Slider(1, 10));
    // The lower end lies just above zero, and the slider starts there too, so that a sample keeps
    // some size.
    io("warp_sample_size", l.warpSampleSize, Code(112), Label("Sample Size"), AnimatedAs("Warp Sample Size"),
       warps, AtLeast(0.001), Slider(0.001, 1));

    io("glow_color", l.glowColor, Code(50), Label("Glow Color"), Section("Glow"), glow);
    io("glow_intensity", l.glowIntensity, Code(13), Label("Intensity"), AnimatedAs("Glow Intensity"), glow,
       Slider(0, 5));
    io("glow_spread", l.glowSpread, Code(16), Label("Spread"), AnimatedAs("Glow Spread"), glow, Slider(0, 5));
    io("glow_star_level", l.glowStarLevel, Code(23), Label("Star Level"), AnimatedAs("Glow Star Level"), glow,
       Slider(0, 4));
    io("glow_radial_noise", l.glowRadialNoise, Code(21), Label("Radial Noise"),
       AnimatedAs("Glow Radial Noise "), glow, Slider(0, 1));
    io("glow_2Dnoise", l.glowNoise, Code(19), Label("2D Noise"), AnimatedAs("Glow 2D Noise"), glow,
       Slider(0, 1));
    io("glow_opacity", l.glowOpacity, Code(25), Label("Opacity"), AnimatedAs("Glow Opacity"), glow,
       Slider(0, 0.5));

    io("halo_color", l.haloColor, Code(53), Label("Halo Color"), Section("Halo"), halo);
    io("halo_intensity", l.haloIntensity, Code(14), Label("Intensity"), AnimatedAs("Halo Intensity"), halo,
       Slider(0, 5));
    io("halo_spread", l.haloSpread, Code(17), Label("Spread"), AnimatedAs("Halo Spread"), halo, Slider(0, 5));

    io("fog_color", l.fogColor, Code(56), Label("Fog Color"), Section("Fog Illumination"), fog);
    io("fog_intensity", l.fogIntensity, Code(15), Label("Intensity"), AnimatedAs("Fog Intensity"), fog,
       Slider(0, 5));
    io("fog_spread", l.fogSpread, Code(18), Label("Spread"), AnimatedAs("Fog Spread"), fog, Slider(0, 5));
    // Stays without a row even when there is fog, unlike its neighbours, though it has a code and
    // a name for animation.
    io("fog_star_level", l.fogStarLevel, Code(24), Label("Star Level"), AnimatedAs("Fog Star Level"), never);
    io("fog_radial_noise", l.fogRadialNoise, Code(22), Label("Radial Noise"), AnimatedAs("Fog  Radial Noise"),
       fog, Slider(0, 1));
    io("fog_2Dnoise", l.fogNoise, Code(20), Label("2D Noise"), AnimatedAs("Fog 2D Noise"), fog, Slider(0, 1));
    io("fog_opacity", l.fogOpacity, Code(26), Label("Opacity"), AnimatedAs("Fog Opacity"), fog,
       Slider(0, 0.5));

    io("flare_color", l.flareColor, Code(59), Label("Flare Color"), Section("Lens Flare"), flare);
    io("flare_intensity", l.flareIntensity, Code(62), Label("Intensity"), AnimatedAs("Flare Intensity"),
       flare, Slider(0, 5));
    io("flare_num_circles", l.flareCircles, Code(63), Label("Num Circles"), AnimatedAs("Flare Num Circles"),
       flare, Slider(0, 30));
    io("flare_min_size", l.flareMinSize, Code(64), Label("Min Size"), AnimatedAs("Flare Min Size"), flare,
       Slider(0, 5));
    io("flare_max_size", l.flareMaxSize, Code(65), Label("Max Size"), AnimatedAs("Flare Max Size"), flare,
       Slider(0, 5));
    io("flare_color_spread", l.flareColorSpread, Code(66), Label("Color Spread"),
       AnimatedAs("Flare Color Spread"), flare, Slider(0, 1));
    io("flare_focus", l.flareFocus, Code(67), Label("Focus"), AnimatedAs("Flare Focus"), flare, Slider(0, 1));
    io("flare_vertical", l.flareVertical, Code(106), Label("Vertical"), AnimatedAs("Flare Vertical"), flare,
       Slider(-1, 1));
    io("flare_horizontal", l.flareHorizontal, Code(107), Label("Horizontal"), AnimatedAs("Flare Horizontal"),
       flare, Slider(-1, 1));
    io("flare_length", l.flareLength, Code(108), Label("Length"), AnimatedAs("Flare Length"), flare,
       Slider(0, 1));
    io("hexagon_flare", l.hexagonFlare, Code(68), Label("Hexagon"), AnimatedAs("Hexagon Flare"), flare);

    // The animation name says glow, but the value is also that of the fog, as the condition tells.
    io("rotation", l.rotation, Code(29), Label("Rotation"), AnimatedAs("Glow Rotation"),
       Section("Radial Glow Effects"), radial, Slider(0, 360));
    io("star_points", l.starPoints, Code(28), Label("Star Points"), radial, Slider(0, 10));
    io("radial_frequency", l.radialFrequency, Code(27), Label("Noise Freq."),
       AnimatedAs("Radial Noise Freq."), radial, Slider(0, 5));
    // Here as well the condition covers glow and fog together, so changing the threshold or the
    // scales below touches both when both are on.
    io("noise_threshold", l.noiseThreshold, Code(34), Label("Threshold"), AnimatedAs("Noise Threshold"),
       Section("2D Glow Noise"), radial, Slider(0, 1));
    io("noise_uscale", l.noiseUScale, Code(30), Label("Uscale"), AnimatedAs("Noise Uscale"), radial,
       Slider(0, 5));
    io("noise_vscale", l.noiseVScale, Code(31), Label("Vscale"), AnimatedAs("Noise Vscale"), radial,
       Slider(0, 5));
    io("noise_uoffset", l.noiseUOffset, Code(32), Label("Uoffset"), AnimatedAs("Noise Uoffset"), radial,
       Slider(0, 1));
    io("noise_voffset", l.noiseVOffset, Code(33), Label("Voffset"), AnimatedAs("Noise Voffset"), radial,
       Slider(0, 1));

    io("emission", l.emission, never);

    // Shown for shadows of either sort, while the rows of the spot light's shadow casting further
    // down need the shadows switch itself. A spot light with ground plane shadows alone has a
    // shadow colour here but no resolution there.
    io("shadow_color", l.shadowColor, Code(42), Label("Shadow Color"), Section("Shadow Parameters"), shadow);
    io("soft_shadows", l.softShadows, Code(121), Label("Soft Shadows"), Section("Ray Tracer Soft Shadows"),
       shadow);
    io("use_shadow_map", l.useShadowMap, Code(48), Label("Use Shadow Map"), shadow, OnFrom(1));
    io("shadow_samples", l.shadowSamples, Code(46), Label("Shadow Samples"), shadow, Range(0, 100),
       Slider(1, 40));

    // OnlyIf is used where a parameter belongs to certain kinds of lights. Conditions that also
    // depend on a switch or a type of effect are given with ShownIf.
    io("ambient_shade", l.ambientShade, Code(8), Label("Ambient Shade"), AnimatedAs("Ambient shade"),
       Section("Parameters of the Kind"), OnlyIf(isAmbient), Range(0, 1));
    // One member with a code for each kind: 129 for a spot light, 133 for a linear and 134 for an
    // area one. That leaves 128 for point lights, as OnlyIf rules out ambient, directional and
    // volume lights. These have no decay here; a volume light brings its own, under the same
    // keyword.
    io("decay", l.decay,
       Code(isSpot             ? 129
            : l.type == Linear ? 133
            : l.type == Area   ? 134
                               : 128),
       Label("Decay"), OnlyIf(!isAmbient && !isDirectional && !isVolume), Range(0, 3));
    // Three vectors without code or label: they take part in whatever goes through the list, but
    // nothing here describes them as rows.
    io("long_side", l.longSide);
    io("short_side", l.shortSide);
    io("other_end", l.otherEnd);
    // A spot and a volume light both have a keyword "dropoff". It stays clear which is meant,
    // because the two parts belong to different kinds and a light is of one kind at a time.
    io("spot", l.spot, OnlyIf(isSpot));
    const OnlyIf ofSpot(isSpot);
    const ShownIf casts(l.shadows);
    // The second visit to this member, as the part above has passed it on already under the same
    // keyword but without a code. SecondRow marks it and the ones below, so that it can be told
    // from a further member. Leave the mark out of none of them.
    io("resolution", l.spot.resolution, Code(122), Label("Resolution"), Section("Shadow Casting"), ofSpot,
       casts, Typed(2, 4096), Slider(8, 1024), SecondRow);
    io("edge_quality", l.spot.edgeQuality, Code(123), Label("Edge quality"), ofSpot, casts, Typed(1, 10),
       Slider(1, 5), SecondRow);
    io("fog_samples", l.spot.fogSamples, Code(124), Label("Fog samples"), ofSpot, casts, Typed(4, 4096),
       Slider(4, 1024), SecondRow);
    io("depth_out", l.spot.useDepthMap, Code(125), Label("Use Depth Map"), ofSpot, casts, SecondRow);
    // Typed has no upper end here, so 10 is the limit of the slider alone.
    io("min_depth", l.spot.minDepth, Code(126), Label("Min Depth"), Section("Self Shadow Correction"), ofSpot,
       casts, Typed(0), Slider(0, 10), SecondRow);
    io("blend_offset", l.spot.blendOffset, Code(127), Label("Blend Offset"), ofSpot, casts, Typed(0),
       Slider(0, 10), SecondRow);
    io("volume", l.volume, OnlyIf(isVolume));
}

/// Sends "light_modified".
void announceChange(AR_LightLook* look);

/// What a light has beside its nodes, made with defaults when there is none yet.
AR_LightLook* Ir_light_look(AR_LightInfo* light);
/// "spot", as programs and handles have it.
const char* Ir_light_type_name(AR_LightType type);

/// A light with its nodes, in a group at that place of the user's world. Undoable. Null without a scene.
AR_LightInfo* make_light(AR_LightType type, double x, double y, double z);

// For the scene, whose lights come, go and are copied.
void Ir_copy_light_look(const AR_LightInfo* from, AR_LightInfo* to);
// Frees what shading added and not the light itself. The light has no look afterwards, so
// Ir_light_look would start a new one with defaults.
void Ir_free_light_look(AR_LightInfo* light);
/// While a light is out of the scene, the list doesn't have its entry.
void Ir_show_light(AR_LightInfo* light, bool show);
/// Takes the entry away for good.
void Ir_unfile_light(AR_LightInfo* light);

/// Its entry in the list of shaders, filed there when it isn't yet.
IR_ShaderEntry* Ir_get_shader_entry_for_light(AR_LightInfo* light);
