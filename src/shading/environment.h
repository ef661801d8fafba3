// The environment: what surrounds a whole scene, and what its shaders and lights have in common.
#pragma once
#include <string>

#include "shading/parameters.h"
#include "shading/plugin_data.h"
#include "shading/textures/maps.h"

/// An image that lights the scene.
struct AR_ImageLighting {
    // The numbers start out neutral: a gamma of 1 leaves values as they are, and exposure 0 and
    // saturation 1 are the middles of their sliders, -2 to 2 and 0 to 2.
    std::string image;
    float rotation = 0;
    float gamma = 1, exposure = 0, saturation = 1;
};
// Lists like this hand each member to io with a fixed keyword, so one list can serve several uses,
// whatever Io is. A member that is added to the struct but not here goes unnoticed by whatever
// works through the list.
template <class Io>
void fields(Io& io, AR_ImageLighting& i) {
    // Only the first field of a group carries the Section, and the rotation behind it has none.
    // The order of the lines therefore counts: a new field belongs behind this one to stand under
    // the same heading.
    io("reflection_map", i.image, Code(681), Label("Reflection Map"), Section("Image-Based Lighting"),
       NamesFile);
    io("ibl_rotation", i.rotation, Code(682), Label("Rotation"), Slider(-180, 180));
    // Opens a section of its own although its values are stored with the image, so the headings
    // follow these lines and not the structs.
    io("gamma", i.gamma, Code(649), Label("Gamma"), Section("Tone Mapping"), Slider(0.4, 2.2));
    io("exposure", i.exposure, Code(650), Label("Exposure"), Slider(-2, 2));
    io("saturation", i.saturation, Code(651), Label("Saturation"), Slider(0, 2));
}

struct AR_Background {
    AR_ColorMap color;
    std::string backdrop;
    bool sequence = false;
};
template <class Io>
void fields(Io& io, AR_Background& b) {
    // The light tunnel has a keyword "Color" that differs from this one by its capital alone, just
    // as "Intensity" there differs from the environment's own "intensity". A search for keywords
    // must mind the case.
    io("color", b.color, Code(35), Label("Color"), Section("Background"));
    io("backdrop", b.backdrop, Code(680), Label("Backdrop"), NamesFile);
    io("sequence", b.sequence, Code(646), Label("Sequence"));
}

struct AR_GroundPlane {
    // The number in front is what shadowPosition holds, and it isn't the place in the list: the
    // default 3 is "Directly above", and 0 comes last. Rows can change their order freely, but
    // their numbers have to stay with their texts.
    static constexpr AR_Choice kPositions[] = {
        {1, "45 degrees right"}, {2, "45 degrees left"}, {3, "Directly above"}, {0, "User defined"}};
    bool preview = false;
    float height = 0;
    bool shadows = true;
    float shadowBlur = 0;
    int32_t shadowPosition = 3;
    float shadowTransparency = 0.25F;
    bool reflection = false;
    float reflectivity = 0.5F;
    float reflectionDepth = 100;
    float reflectionBlur = 0;
    float reflectionBlurDepth = 0;
};
template <class Io>
void fields(Io& io, AR_GroundPlane& g) {
    // Both conditions are taken from the values at the moment of the call, so the list has to be
    // gone through again after a switch changes. By default shadows is on and reflection off: the
    // blur of the shadow has its row, the reflectivity has not. Hidden members are still handed to
    // io, and keep their values.
    const ShownIf shadows(g.shadows), reflection(g.reflection);
    io("ground_plane", g.preview, Code(652), Label("Preview"), Section("Ground Plane"));
    io("height", g.height, Code(653), Label("Height"), Slider(-100, 100));
    io("ground_shadows", g.shadows, Code(654), Label("Shadows"));
    io("shadow_blur", g.shadowBlur, Code(655), Label("Shadow Blur"), shadows, Typed(0, 1));
    io("shadow_position", g.shadowPosition, Code(656), Label("Shadow Position"), shadows,
       OneOf(g.kPositions));
    io("shadow_transparency", g.shadowTransparency, Code(657), Label("Shadow Transparency"), shadows,
       Typed(0, 1));
    io("ground_reflection", g.reflection, Code(658), Label("Reflection"));
    io("ground_reflectivity", g.reflectivity, Code(659), Label("Reflectivity"), reflection, Typed(0, 1));
    // Typed and Slider are limits of their own. Here Typed has just a lower end, 0, whereas the
    // slider stops at 1000, so the top of the slider isn't the top of the range.
    io("reflection_depth", g.reflectionDepth, Code(660), Label("Reflection Depth"), reflection, Typed(0),
       Slider(0, 1000));
    io("reflection_blur", g.reflectionBlur, Code(661), Label("Reflection Blur"), reflection, Typed(0, 1));
    io("reflection_blur_depth", g.reflectionBlurDepth, Code(662), Label("Reflection Blur Depth"), reflection,
       Typed(0), Slider(0, 1000));
}

struct AR_Fog {
    static constexpr AR_Choice kTypes[] = {{0, "Off"}, {1, "Constant"}, {2, "Layered"}, {3, "Min/Max"}};
    // Picks which of the members below matter: the altitudes, column and density go with type 2,
    // min and max with type 3.
    int32_t type = 0;
    AR_Color color{255, 255, 255};
    AR_Color depth{10, 10, 10};
    float alphaGain = 1, alphaOffset = 0;
    float minAltitude = 0, maxAltitude = 1;
    float column = 0.5F;
    AR_TextureMap density;
    float min = 0, max = 10;
};
template <class Io>
void fields(Io& io, AR_Fog& f) {
    // Types 0 and 1 show neither group. Changing the type writes to no other member, so the values
    // of the layered fog are there again when the type returns to 2.
    const ShownIf layered(f.type == 2), between(f.type == 3);
    io("fogtype", f.type, Code(49), Label("Fog Type"), Section("Fog"), OneOf(f.kTypes));
    // From here to the alpha offset there is no condition, so these rows stay even while the fog
    // is off.
    io("fog_color", f.color, Code(39), Label("Fog Color"));
    io("depth", f.depth, Code(42), Label("Fog Depth"));
    io("amult", f.alphaGain, Code(47), Label("Alpha Gain"), Slider(0, 1));
    io("aoffset", f.alphaOffset, Code(48), Label("Alpha Offset"), Slider(0, 1));
    io("min_altitude", f.minAltitude, Code(45), Label("Min Altitude"), Section("Layered Fog Parameters"),
       layered, Slider(-10, 10));
    io("max_altitude", f.maxAltitude, Code(46), Label("Max Altitude"), layered, Slider(-10, 10));
    io("column", f.column, Code(50), Label("Column"), layered, Typed(0, 1));
    io("density_map", f.density, Code(647), Label("Density Map"), layered);
    io("fog_min", f.min, Code(594), Label("Min"), Section("Min/Max Fog Parameters"), between);
    io("fog_max", f.max, Code(595), Label("Max"), between);
}

/// Around whatever shines, by its shader's glow intensity.
struct AR_ShaderGlow {
    // The numbers have gaps: 4 is the third row and 5 the fourth. Code that reads a type must
    // compare with these numbers and not count rows. Glow and halo share the list.
    static constexpr AR_Choice kTypes[] = {{0, "Off"}, {1, "Linear"}, {4, "Spectral"}, {5, "Rim halo"}};
    // Glow and halo have the same set of members, except that opacity belongs to the glow alone
    // and the lens flare to the halo alone. Both types start at 1, "Linear", and not at "Off".
    int32_t glowType = 1, haloType = 1;
    bool autoExposure = true;
    float quality = 0.5F;
    float threshold = 0;
    AR_ColorMap glowColor{100, 100, 100, 1}, haloColor{100, 100, 100, 1};
    float glowIntensity = 1, haloIntensity = 1;
    float glowSpread = 0.05F, haloSpread = 0.3F;
    float glowEccentricity = 0.1F, haloEccentricity = 0.1F;
    float glowRadialNoise = 0, haloRadialNoise = 0;
    float glowStarLevel = 0, haloStarLevel = 0;
    float glowOpacity = 0, haloLensFlare = 0;
    float rotation = 0;
    float radialNoiseFrequency = 0.5F;
    float starPoints = 4;
};
template <class Io>
void fields(Io& io, AR_ShaderGlow& g) {
    // No field of this list has a condition, so the rows are the same whether the types are "Off"
    // or not.
    io("glow_type", g.glowType, Code(466), Label("Glow Type"), Section("ShaderGlow"), OneOf(g.kTypes));
    io("halo_type", g.haloType, Code(467), Label("Halo Type"), OneOf(g.kTypes));
    io("auto_exposure", g.autoExposure, Code(648), Label("Auto Exposure"));
    io("quality", g.quality, Code(468), Label("Quality"), Slider(0, 5));
    io("threshold", g.threshold, Code(469), Label("Threshold"), Slider(0, 1));
    io("glow_color", g.glowColor, Code(470), Label("Glow Color"), Section("Glow"));
    // The label "Intensity" comes back for the halo, and others do too, so a label doesn't tell
    // which member is meant. The prefix in the keyword does.
    io("glow_intensity", g.glowIntensity, Code(473), Label("Intensity"), Slider(0, 10));
    io("glow_spread", g.glowSpread, Code(474), Label("Spread"), Slider(0, 1));
    io("glow_eccentricity", g.glowEccentricity, Code(475), Label("Eccentricity"), Slider(0, 1));
    io("glow_radial_noise", g.glowRadialNoise, Code(476), Label("Radial Noise"), Slider(0, 4));
    io("glow_star_level", g.glowStarLevel, Code(477), Label("Star Level"), Slider(0, 4));
    io("glow_opacity", g.glowOpacity, Code(478), Label("Opacity"), Slider(0, 1));
    io("halo_color", g.haloColor, Code(479), Label("Halo Color"), Section("Halo"));
    io("halo_intensity", g.haloIntensity, Code(599), Label("Intensity"), Slider(0, 10));
    io("halo_spread", g.haloSpread, Code(482), Label("Spread"), Slider(0, 1));
    io("halo_eccentricity", g.haloEccentricity, Code(483), Label("Eccentricity"), Slider(0, 1));
    io("halo_radial_noise", g.haloRadialNoise, Code(484), Label("Radial Noise"), Slider(0, 4));
    io("halo_star_level", g.haloStarLevel, Code(485), Label("Star Level"), Slider(0, 4));
    io("halo_lens_flare", g.haloLensFlare, Code(486), Label("Lens Flare"), Slider(0, 1));
    io("rotation", g.rotation, Code(487), Label("Rotation"), Section("Radial Effects"), Slider(0, 180));
    io("radial_noise_frequency", g.radialNoiseFrequency, Code(488), Label("Noise Freq."), Slider(0, 1));
    io("star_points", g.starPoints, Code(489), Label("Star Points"), Slider(0, 10));
}

/// Bands of light along the scene, to judge surfaces by their reflections.
struct AR_LightTunnelInfo {
    bool isShown = false;
    AR_Color color{255, 255, 255};
    float intensity = 1;
    int32_t bands = 10;
    float bandWidth = 0.2F;
    float bandFringe = 0;
    // Two of the eight are given and the other six start at zero, as the language fills up an
    // array.
    double measures[8] = {1000, 100};
};
template <class Io>
void fields(Io& io, AR_LightTunnelInfo& t) {
    // The keywords of this struct are spelled like their labels, with capitals and spaces. They
    // are still keywords, so a changed label mustn't take its keyword along.
    io("Show Tunnel", t.isShown, Code(612), Label("Show Tunnel"), Section("Linear Reflection Controls"));
    io("Color", t.color, Label("Color"));  // by its keyword alone: the codes are taken
    io("Intensity", t.intensity, Code(608), Label("Intensity"), Slider(0, 10));
    io("Number of Bands", t.bands, Code(607), Label("Number of Bands"), Typed(0, 100));
    io("Band Width", t.bandWidth, Code(610), Label("Band Width"), Slider(0, 1));
    io("Band Fringe", t.bandFringe, Code(611), Label("Band Fringe"), Slider(0, 10));
    // Has neither a Code nor a Label: it is passed on with the rest, but carries nothing that
    // would describe it as a row.
    io("measures", t.measures);
}

/// What moves particles and soft objects, and the walls that hold them.
struct AR_Dynamics {
    float gravity = 1;
    float airDensity = 0.05F;
    // A wall is a switch here and a place in the line below, so a wall that is off keeps its
    // place. At first there is just the floor, at 0. With all six on, the defaults enclose a box
    // of 20 each way: -10 to 10 from left to right and from front to back, and 0 to 20 from floor
    // to ceiling.
    bool hasFloor = true, hasCeiling = false, hasLeft = false, hasRight = false, hasFront = false,
         hasBack = false;
    float floor = 0, ceiling = 20, left = -10, right = 10, front = -10, back = 10;
    float wallFriction = 0;
    float wallElasticity = 0.707F;
    float turbulenceIntensity = 0;
    float turbulenceSpread = 0.5F;
    float turbulencePersistence = 5;
    bool turbulenceAnimated = true;
    // Both resolutions have to be numbers out of the two lists below, or no choice matches them.
    int32_t spaceResolution = 16;
    int32_t timeResolution = 16;
    float turbulenceRoughness = 0.5F;
    float turbulenceVariability = 0.5F;
    float turbulenceGranularity = 0;
};
// Powers of two, with the number itself as its text. The default 16 is the last choice for space
// but the fourth of five for time, as that list starts at 2 and ends at 32.
inline constexpr AR_Choice kSpaceResolutions[] = {{1, "1"}, {2, "2"}, {4, "4"}, {8, "8"}, {16, "16"}};
inline constexpr AR_Choice kTimeResolutions[] = {{2, "2"}, {4, "4"}, {8, "8"}, {16, "16"}, {32, "32"}};
template <class Io>
void fields(Io& io, AR_Dynamics& d) {
    const ShownIf never(false);  // programs and animation alone reach them
    // The condition takes away the row and not the field: code, label and limits are still given,
    // for those who come by another way.
    io("gravity", d.gravity, Code(565), Label("Gravity"), Section("Dynamics Globals"), never, Slider(0, 10));
    io("air_density", d.airDensity, Code(566), Label("Air Density"), never, Slider(0, 1));
    io("Floor", d.hasFloor, Code(569), Label("Floor"), Section("Collision Walls"), never);
    io("floor_offset", d.floor, Code(570), Label("Floor Offset"), never);
    io("ceiling", d.hasCeiling, Code(571), Label("Ceiling"), never);
    io("ceiling_offset", d.ceiling, Code(572), Label("Ceiling Offset"), never);
    io("left", d.hasLeft, Code(573), Label("Left"), never);
    io("left_offset", d.left, Code(574), Label("Left Offset"), never);
    io("right", d.hasRight, Code(575), Label("Right"), never);
    io("right_offset", d.right, Code(576), Label("Right Offset"), never);
    io("front", d.hasFront, Code(577), Label("Front"), never);
    io("front_offset", d.front, Code(578), Label("Front Offset"), never);
    io("back", d.hasBack, Code(579), Label("Back"), never);
    io("back_offset", d.back, Code(580), Label("Back Offset"), never);
    io("wall_friction", d.wallFriction, Code(591), Label("Wall Friction"), never, Slider(0, 1));
    io("wall_elasticity", d.wallElasticity, Code(592), Label("Elasticity"), never, Slider(0, 1));
    io("turbulence_intensity", d.turbulenceIntensity, Code(582), Label("Intensity"),
       Section("Turbulence(noise)"), never, Slider(0, 1));
    io("turbulence_spread", d.turbulenceSpread, Code(583), Label("Spread"), never, Slider(0, 1));
    io("turbulence_persistence", d.turbulencePersistence, Code(584), Label("Persistence"), never,
       Slider(0, 10));
    io("turbulence_animated", d.turbulenceAnimated, Code(590), Label("Animated"), never);
    io("turbulence_space_resolution", d.spaceResolution, Code(585), Label("Space Res."),
       Section("Turbulence Table"), never, OneOf(kSpaceResolutions));
    io("turbulence_time_resolution", d.timeResolution, Code(586), Label("Time Res."), never,
       OneOf(kTimeResolutions));
    io("turbulence_roughness", d.turbulenceRoughness, Code(587), Label("Roughness"), never, Slider(0, 1));
    io("turbulence_variability", d.turbulenceVariability, Code(588), Label("Variability"), never,
       Slider(0, 1));
    io("turbulence_granularity", d.turbulenceGranularity, Code(589), Label("Granularity"), never,
       Slider(0, 1));
}

// Holds its settings by value, group by group, so they live and die with the record. The entry is
// a plain pointer, and this struct has no destructor that would take it out of the list.
struct AR_EnvironmentInfo {
    std::string name;                 ///< its own from when it is filed
    IR_ShaderEntry* entry = nullptr;  ///< null while it isn't filed
    AR_PluginShaderInfo plugins;

    AR_ImageLighting imageLighting;
    AR_Background background;
    AR_GroundPlane groundPlane;
    AR_Fog fog;
    AR_ShaderGlow shaderGlow;
    float filmGrain = 0;
    AR_ColorMap filter{255, 255, 255, 1};
    AR_LightTunnelInfo lightTunnel;

    float intensity = 1;
    AR_Color lightColor{255, 255, 255};
    float aoContrast = 1;
    AR_Dynamics dynamics;
};

template <class Io>
void fields(Io& io, AR_EnvironmentInfo& e) {
    // A copy keeps the name it has instead of taking that of its source.
    io("name", e.name, NotCopied);
    // Left out of the common handling, since the entry stands for one record's place in the list,
    // and two records with the same entry would both claim it.
    io("entry", e.entry, ByHand);
    // Environments that differ in nothing but their plugin data therefore count as equal, and one
    // with such data can still pass for a default one.
    io("plugins", e.plugins, NotCompared);

    // The groups are lists of their own, yet they share one set of codes: none of the codes
    // written in them or here is used twice. A new field needs one that is free in the whole
    // environment, not just in its group.
    io("image_lighting", e.imageLighting);
    io("background", e.background);
    io("ground_plane", e.groundPlane);
    io("fog", e.fog);
    io("shader_glow", e.shaderGlow);
    // This and the filter are single members between two groups, and open a section of their own
    // so as not to fall under the last one of the glow.
    io("film_grain", e.filmGrain, Code(490), Label("Film Grain"), Section("Photo Effects"), Slider(0, 1));
    io("filter", e.filter, Code(491), Label("Filter"));
    io("light_tunnel", e.lightTunnel);

    io("intensity", e.intensity, Code(494), Label("Intensity"), Section("Master Lighting Control"),
       Slider(0, 10));
    io("light_color", e.lightColor, Code(495), Label("Light Color"));
    io("ao_contrast", e.aoContrast, Code(618), Label("Ambient Occlusion Contrast"), Slider(0, 2));
    io("dynamics", e.dynamics);
}
/// Announces the environment's entry as modified.
void announceChange(AR_EnvironmentInfo* environment);

/// Names count, but for a number behind "#" unless `exactNames`.
bool Ir_compare_environment(const AR_EnvironmentInfo* a, const AR_EnvironmentInfo* b, bool exactNames);
/// Nothing of it was ever changed.
bool Ir_is_default_environment(const AR_EnvironmentInfo* environment);
