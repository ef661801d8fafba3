// Shaders: what a surface looks like. Each is filed in its universe's list (shader_entries.h) and worn by nodes
// (assignment.h).
#pragma once
#include <string>

#include "shading/emission.h"
#include "shading/parameters.h"
#include "shading/plugin_data.h"
#include "shading/textures/maps.h"

struct AR_ShaderSlot;
struct IR_ShaderEntry;

// The numbers follow from the order: Blinn 0, Lightsource 1, Lambert 2, Phong 3. The table below
// repeats them as plain numbers in an order of its own, so a model that is inserted or moved here
// has to be changed there as well.
enum class AR_ShadingModel : int32_t { Blinn, Lightsource, Lambert, Phong };
inline constexpr AR_Choice kShadingModels[] = {
    {0, "BLINN"}, {3, "PHONG"}, {2, "LAMBERT"}, {1, "LIGHTSOURCE"}};

/// The materials of another renderer.
inline constexpr AR_Choice kMaterialTags[] = {{16, "Line Chrome"},
                                              {15, "Woven Cloth"},
                                              {14, "Velvet"},
                                              {13, "Tire"},
                                              {12, "Carbon"},
                                              {11, "Glass"},
                                              {10, "Flipflop Carpaint"},
                                              {9, "Metallic Carpaint"},
                                              {8, "Unicolor Carpaint"},
                                              {7, "Brushed Metal"},
                                              {6, "Chrome"},
                                              {5, "Reflective Triplanar"},
                                              {4, "Reflective Plastic"},
                                              {3, "Triplanar"},
                                              {2, "Plastic"},
                                              {1, "Phong"},
                                              {0, "None"}};

/// How light comes back from the surface. What several models have keeps its value when the model changes.
struct AR_Shading {
    AR_ShadingModel model = AR_ShadingModel::Blinn;
    // The plain number is the fourth of the map's values, value[3], which fields() also hands out
    // by itself.
    AR_ScalarMap diffuse{1};  ///< a texture on it tells how much of the surroundings a place sees
    float gloss = 0.8F;
    AR_ColorMap specular{0.15F, 0.1492549F, 0.14513725F};  ///< 0 to 1
    // setRoughness stores 0 here for a mirror and puts 1 in place of that 0 when the surface
    // becomes rough again.
    float specularity = 1;
    float specularRolloff = 0.5F;
    // Matters for Blinn only. setRoughness stops at 0.999, which is also the most that can be
    // typed.
    float eccentricity = 0.35F;
    // Phong's counterpart to eccentricity, but it runs the other way: the rougher the surface, the
    // smaller the number. setRoughness gives 33 for 0.1 and 1 for 0.5.
    int32_t shinyness = 20;
    AR_ScalarMap reflectivity{0.5F};
    AR_TextureMap reflection;

    /// As other renderers have it: 0 is a mirror, 1 dull.
    void setRoughness(double roughness);
};

// Hands each member to `io` with its keyword and marks. Keywords are the same for all models, but
// codes and the OnlyIf conditions depend on the model the record has at that moment.
// Ir_set_shading_model relies on this: it collects the parameters before and after the change and
// pairs them by keyword.
template <class Io>
void fields(Io& io, AR_Shading& s) {
    const bool isBlinn = s.model == AR_ShadingModel::Blinn, isPhong = s.model == AR_ShadingModel::Phong;
    const OnlyIf shiny(isBlinn || isPhong);
    // The second code goes to every model but Blinn, so Lambert and Lightsource get Phong's as
    // well. For them it has no use, because the parameters that take their code from here are also
    // marked `shiny`, except for diffuse, which makes its own choice.
    const auto code = [&](int blinn, int phong) { return Code(isBlinn ? blinn : phong); };

    io("shading_model", s.model, Label("Shading Model"), OneOf(kShadingModels));
    io("diffuse", s.diffuse.value[3]);  // files had it before textures could stand in for it
    // Three codes for one keyword: 27 for Blinn, 20 for Phong and 18 for Lambert. Lightsource
    // would get 18 too, but OnlyIf rules the parameter out there.
    io("diffuse", s.diffuse, code(27, isPhong ? 20 : 18), Label("Diffuse"),
       OnlyIf(s.model != AR_ShadingModel::Lightsource), Typed(0, 1), SecondRow);
    io("gloss", s.gloss, code(642, 639), Label("Gloss"), shiny, Slider(0, 1));
    io("specular", s.specular, code(28, 21), Label("Specular"), shiny);
    io("specular_intensity", s.specularity, code(643, 640), Label("Specularity"), shiny, Slider(0, 1));
    io("specular_rolloff", s.specularRolloff, Code(31), Label("Spec. Rolloff"), OnlyIf(isBlinn),
       Slider(0, 1));
    io("eccentricity", s.eccentricity, Code(32), Label("Eccentricity"), OnlyIf(isBlinn), Typed(0, 0.999));
    io("shinyness", s.shinyness, Code(24), Label("Shinyness"), OnlyIf(isPhong), Typed(2, 1000),
       Slider(2, 100));
    io("reflectivity", s.reflectivity, code(33, 25), Label("Reflectivity"), shiny, Slider(0, 1));
    io("reflection", s.reflection, code(644, 641), Label("Reflection"), shiny);
    // The same member once more, under a keyword of its own: "diffuse" at the top carries just the
    // number, this one the map with its texture.
    io("diffuse_map", s.diffuse, Since(2));
}

struct AR_ShaderInfo {
    std::string name;                      ///< its own from when it is filed
    IR_ShaderEntry* entry = nullptr;       ///< null while it isn't filed
    // Head of a list that the destructor empties by calling show(nullptr) on the first slot until
    // none is left.
    AR_ShaderSlot* wearers = nullptr;      ///< the first of its places on objects
    AR_ShaderSlot* memberships = nullptr;  ///< the first of those in layered and switch shaders

    AR_Shading shading;
    bool reflectBackground = true;

    // Counted up to 255, unlike the specular colour, which goes from 0 to 1: the 153 here is 0.6
    // of full blue.
    AR_ColorMap color{145.35F, 146.63F, 153};
    AR_ColorMap incandescence;
    AR_ColorMap transparency;
    AR_TextureMap bump;
    AR_TextureMap displacement;
    AR_ColorMap shadingMap;
    float translucence = 0;
    float translucenceDepth = 0.5F;
    float opacityDepth = 0;
    bool useBackgroundColor = false;
    float matteFraction = 0;
    float aoConcentration = 0.3F;
    float aoContrast = 1;
    float glowIntensity = 0;
    bool hideGlowSource = false;

    bool useClearcoat = false;
    float clearcoatIndex = 1.8F;
    float clearcoatScale = 1.55F;
    float clearcoatBias = -0.1F;

    float refractiveIndex = 1.6F;
    int32_t reflectionLimit = 1;
    int32_t refractionLimit = 6;
    int32_t shadowLevelLimit = 0;
    float surfaceWidth = 0;
    float transparencyShade = 0;
    float transparencyDepth = 0;
    float chromaticAberration = 0;
    float refractionJitter = 0;
    int32_t refractionSamples = 0;
    bool respectReflectionMap = false;

    bool useFillColor = true;
    AR_Color fillColor{255, 255, 255};
    int32_t uPatchLines = 0;
    int32_t vPatchLines = 0;

    int32_t materialTag = 0;
    std::string materialUuid;
    AR_PluginShaderInfo plugins;

    float density = 1;
    float elasticity = 0.707F;
    float friction = 0;
    float dragCoefficient = 0.5F;
    AR_Emission emission;

    AR_ShaderInfo() = default;
    // The entry and both slot lists belong to one record, so a plain copy would claim the places
    // of another shader. Ir_new_shader makes a fresh record and copies the fields instead.
    AR_ShaderInfo(const AR_ShaderInfo&) = delete;
    ~AR_ShaderInfo();
};

// The one list of a shader's parameters, with the keyword, code and limits of each. Typed limits
// what can be entered and Slider only what the slider spans, so a value outside the slider's range
// can still be valid. A new member that is missing here has no keyword or code by which it could
// be found.
template <class Io>
void fields(Io& io, AR_ShaderInfo& s) {
    // The same condition as in fields() for AR_Shading, repeated because the environment and
    // clearcoat parameters live here. If another model becomes shiny, both places have to change.
    const bool isShiny =
        s.shading.model == AR_ShadingModel::Blinn || s.shading.model == AR_ShadingModel::Phong;
    const OnlyIf shiny(isShiny);

    // Not copied, because Ir_new_shader decides on the name itself: the source's or "Shader".
    io("name", s.name, Label("Shader Name"), NotCopied);
    // These three links say where this very record is filed and worn. A copy that took them over
    // would, when it is deleted, clear the slots of its source.
    io("entry", s.entry, ByHand);
    io("wearers", s.wearers, ByHand);
    io("memberships", s.memberships, ByHand);

    // The codes in there share one range with those below, as a channel is looked up by the
    // shader's entry and a code alone. A new code must be free in both lists, and for every
    // shading model.
    io("shading", s.shading);
    io("reflect_background", s.reflectBackground, Code(598), Label("Use Environment"), shiny);

    // A colour's numbers have codes in a row: 1, 2 and 3 here, so the next parameter starts at 4.
    // Ir_set_shading_model counts on that when it adds i to a code.
    io("color", s.color, Code(1), Label("Color"), Section("Common Shader Parameters"));
    io("incandescence", s.incandescence, Code(4), Label("Incandescence"));
    io("transparency", s.transparency, Code(7), Label("Transparency"));
    io("bump", s.bump, Code(620), Label("Bump"), Section("Special Effects"));
    io("displacement", s.displacement, Code(621), Label("Displacement"));
    io("shading_map", s.shadingMap, Code(622), Label("Shading Map"));
    io("translucence", s.translucence, Code(498), Label("Translucence"), Slider(0, 1));
    io("translucence_depth", s.translucenceDepth, Code(499), Label("Transl. Depth"), Slider(0, 5));
    io("opacity_depth", s.opacityDepth, Code(500), Label("Opacity Depth"), Slider(0, 5));
    io("use_background_color", s.useBackgroundColor, Code(10), Label("Use Back Color"));
    io("matte_fraction", s.matteFraction, Code(593), Label("Matte Transp."), Slider(-1, 1));
    io("aoConcentration", s.aoConcentration, Code(624), Label("Concentration"), Section("Ambient Occlusion"),
       Slider(0, 1));
    io("aoContrast", s.aoContrast, Code(625), Label("Contrast"), Slider(0, 1));
    io("glow_intensity", s.glowIntensity, Code(437), Label("Glow Intens."), Section("Glow"), Slider(0, 1));
    io("hide_glow_source", s.hideGlowSource, Code(438), Label("Hide Source"));

    io("use_clearcoat", s.useClearcoat, Code(600), Label("Clearcoat"), Section("Clearcoat Settings"), shiny);
    // The lower limit of 0.01 keeps an index of 0 from being typed. There is no upper one, so 6
    // can be entered although the slider ends at 5.
    io("clearcoat_index", s.clearcoatIndex, Code(601), Label("CC Refractive Index"), shiny, Typed(0.01),
       Slider(1, 5));
    io("clearcoat_scale", s.clearcoatScale, Code(602), Label("Brightness"), shiny, Slider(0, 5));
    io("clearcoat_bias", s.clearcoatBias, Code(603), Label("Contrast"), shiny, Slider(-1, 1));

    io("refractive_index", s.refractiveIndex, Code(11), Label("Refractive Index"),
       Section("Raytrace Parameters"), Typed(0.01), Slider(0.01, 3));
    io("reflection_limit", s.reflectionLimit, Code(12), Label("Reflect Limit"), Typed(0), Slider(0, 10));
    io("refraction_limit", s.refractionLimit, Code(13), Label("Refract Limit"), Typed(0), Slider(0, 10));
    // Unlike the two limits above, this one can go down to -1, so code that reads it must not take
    // it for a count.
    io("shadow_level_limit", s.shadowLevelLimit, Code(14), Label("Shadow Limit"), Typed(-1), Slider(-1, 10));
    io("surface_width", s.surfaceWidth, Code(439), Label("Surface Width"), Section("Raytrace Effects"),
       Slider(0, 1));
    io("transparency_shade", s.transparencyShade, Code(15), Label("Transp. Shade"), Slider(0, 1));
    io("transparency_depth", s.transparencyDepth, Code(440), Label("Transp. Depth"), Typed(0), Slider(0, 10));
    // The keyword has its own spelling, with a double b. Lookups go by the keyword and not by the
    // member's name, so it has to stay as it is.
    io("chromatic_abberation", s.chromaticAberration, Code(441), Label("Chroma Abber."), Slider(0, 1));
    io("refraction_jitter", s.refractionJitter, Code(442), Label("Refrac Jitter"), Slider(0, 1));
    // The default of 0 can be typed but lies below the slider, which starts at 1.
    io("refraction_samples", s.refractionSamples, Code(443), Label("Refrac Samples"), Typed(0),
       Slider(1, 10));
    io("respect_reflection_map", s.respectReflectionMap, Code(16), Label("Use Refl. Map"));

    io("use_fill_color", s.useFillColor, Code(444), Label("Use Fill Color"),
       Section("Hidden Line Rendering Parameters"));
    io("fill_color", s.fillColor, Code(445), Label("Fill Color"));
    io("u_patch_lines", s.uPatchLines, Code(449), Label("U Patch Lines"), Typed(0), Slider(0, 8));
    io("v_patch_lines", s.vPatchLines, Code(450), Label("V Patch Lines"), Typed(0), Slider(0, 8));

    io("prax_material_tag", s.materialTag, Code(692), Label("PRAX Material Tag"),
       Section("Data Transfer Information"), OneOf(kMaterialTags), StaysBehind);
    io("prax_uuid", s.materialUuid, StaysBehind);
    // Shaders that differ only in their plugin data count as alike in Ir_compare_shader.
    io("plugins", s.plugins, NotCompared);

    io("density", s.density, Code(561), Label("Density"), Section("Dynamics Properties"), Slider(0, 10));
    io("elasticity", s.elasticity, Code(562), Label("Elasticity"), Slider(0, 1));
    io("friction", s.friction, Code(563), Label("Friction"), Slider(0, 1));
    io("drag_coeff", s.dragCoefficient, Code(564), Label("Drag Coeff"), Slider(0, 1));
    io("emission", s.emission);
}
/// Announces the shader's entry as modified.
void announceChange(AR_ShaderInfo* shader);

/// A shader like the source, or like a new scene's default, to be filed with `Ir_new_shader_entry`. Its name is to be the
/// source's or "Shader".
AR_ShaderInfo* Ir_new_shader(const AR_ShaderInfo* source, bool defaultName = false);
/// Names count as well, but for a number behind "#" unless `exactNames`.
bool Ir_compare_shader(const AR_ShaderInfo* a, const AR_ShaderInfo* b, bool exactNames);
bool Ir_compare_shader_names(std::string_view a, std::string_view b, bool exact);

/// Textures and animation of parameters that the new model lacks go.
void Ir_set_shading_model(AR_ShaderInfo* shader, AR_ShadingModel model);
