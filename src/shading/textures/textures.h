// Textures: images and patterns that stand in for values of shaders, lights, environments and other textures. The map whose
// value a texture stands in for owns it (maps.h).
#pragma once
#include <string>

#include "base/linear/matrix.h"
#include "scene/records.h"
#include "shading/one_of_several.h"
#include "shading/textures/environment_textures.h"
#include "shading/textures/solid_textures.h"
#include "shading/textures/surface_textures.h"

/// New kinds go to the end: files tell them by their places.
using AR_TextureData =
    AR_OneOfSeveral<AR_BulgeTexture, AR_CheckerTexture, AR_ClothTexture, AR_CurvatureTexture, AR_FileTexture,
                    AR_FractalTexture, AR_GridTexture, AR_HighlightTexture, AR_MountainTexture,
                    AR_NoiseTexture, AR_RampTexture, AR_StencilTexture, AR_WaterTexture,  //
                    AR_CloudTexture, AR_GraniteTexture, AR_LeatherTexture, AR_MarbleTexture,
                    AR_ProjectionTexture, AR_RockTexture, AR_SnowTexture, AR_SolidFractalTexture,
                    AR_WoodTexture,  //
                    AR_BallTexture, AR_ChromeTexture, AR_CubeTexture, AR_GeometricTexture, AR_SkyTexture,
                    AR_SphereTexture, AR_VolumeTexture,  //
                    AR_VeinTexture>;

struct AR_TextureInfo {
    std::string name;                 ///< its own from when it is filed
    IR_ShaderEntry* entry = nullptr;  ///< below the one of whoever owns the texture
    Dag_node* node = nullptr;         ///< places textures in space, while they are filed
    DagTransform placement;           ///< of the node that is to come

    bool active = true;
    AR_TextureData data;

    AR_ColorMap gain{1, 1, 1, 1};
    AR_ColorMap offset;
    float blurMultiplier = 1;
    float blurOffset = 0;

    float rotate = 0;
    float uRepeat = 1;
    float vRepeat = 1;
    float uOffset = 0;
    float vOffset = 0;
    bool mirror = false;
    bool stagger = false;
    bool chordLength = false;
    float uCoverage = 1;
    float vCoverage = 1;
    float uTranslate = 0;
    float vTranslate = 0;
    bool uWrap = true;
    bool vWrap = true;
    bool wrap = true;  ///< this and the next of textures in space
    float blend = 0;

    bool invert = false;
    AR_TextureMap overlay;
    AR_TextureMap colorRemap;
    AR_TextureMap smearMap;

    AR_TextureInfo() = default;
    AR_TextureInfo(const AR_TextureInfo& other);  ///< isn't filed
    AR_TextureInfo& operator=(const AR_TextureInfo&) = delete;
    /// Its entry goes with it.
    ~AR_TextureInfo();

    const AR_TextureKind& kind() const;
    bool isInSpace() const;
    /// For those in space: where their node stands, or will.
    qxLinear::AffineMatrix placeInWorld() const;
};

template <class Io>
void fields(Io& io, AR_TextureInfo& t) {
    const AR_TextureForm form = t.kind().form;
    const OnlyIf onSurface(form == AR_TextureForm::Surface);
    const OnlyIf inSpace(t.isInSpace());
    const bool isProjection = t.data.as<AR_ProjectionTexture>() != nullptr;
    const OnlyIf placed(form != AR_TextureForm::Shape);

    io("name", t.name, NotCopied);
    io("entry", t.entry, ByHand);
    io("node", t.node, ByHand);
    io("placement", t.placement, ByHand);

    io("active", t.active, Code(52), Label("Active"), Section("Active Flag"));
    io("parameters", t.data);

    io("rgbmult", t.gain, Code(54), Label("Color Gain"), Section("Color Balance"));
    io("rgboffset", t.offset, Code(57), Label("Color Offset"));
    io("amult", t.gain.value[3], Code(60), Label("Alpha Gain"), Section("Intensity"), Slider(0, 1),
       SecondRow);
    io("aoffset", t.offset.value[3], Code(61), Label("Alpha Offset"), Slider(0, 1), SecondRow);
    io("blurmult", t.blurMultiplier, Code(62), Label("Blur Mult."), Section("Blur"), placed, Typed(0),
       Slider(0, 1));
    io("bluroffset", t.blurOffset, Code(63), Label("Blur Offset"), placed, Slider(0, 1));

    io("rotate", t.rotate, Code(64), Label("Rotate"), Section("Surface Placement"), onSurface,
       Slider(0, 360));
    io("urepeat", t.uRepeat, Code(65), Label("U Repeat"), onSurface, Slider(0.001, 10));
    io("vrepeat", t.vRepeat, Code(66), Label("V Repeat"), onSurface, Slider(0.001, 10));
    io("uoffset", t.uOffset, Code(67), Label("U Offset"), onSurface, Slider(0, 1));
    io("voffset", t.vOffset, Code(68), Label("V Offset"), onSurface, Slider(0, 1));
    io("mirror", t.mirror, Code(69), Label("Mirror"), onSurface);
    io("stagger", t.stagger, Code(isProjection ? 464 : 452), Label("Stagger"),
       OnlyIf(isProjection || form == AR_TextureForm::Surface));
    io("chord_length", t.chordLength, Code(455), Label("Chord Length"), onSurface);

    io("ucoverage", t.uCoverage, Code(71), Label("U Coverage"), Section("Label Mapping"), onSurface,
       Slider(0.01, 1));
    io("vcoverage", t.vCoverage, Code(72), Label("V Coverage"), onSurface, Slider(0.01, 1));
    io("utranslate", t.uTranslate, Code(73), Label("U Translate"), onSurface, Slider(0, 1));
    io("vtranslate", t.vTranslate, Code(74), Label("V Translate"), onSurface, Slider(0, 1));
    io("uwrap", t.uWrap, Code(75), Label("U Wrap"), onSurface);
    io("vwrap", t.vWrap, Code(76), Label("V Wrap"), onSurface);

    io("wrap", t.wrap, Code(456), Label("Wrap"), Section("3D Placement"), inSpace);
    io("blend", t.blend, Code(457), Label("Blend"), inSpace, Slider(0, 1));

    io("invert", t.invert, Code(454), Label("Invert"), Section("Effects"), placed);
    io("overlay", t.overlay, Code(663), Label("Overlay"), placed);
    io("color_remap", t.colorRemap, Code(664), Label("Color Remap"), placed);
    io("smear_map", t.smearMap, Code(665), Label("Smear Map"), placed);
}
/// Announces the texture's entry as modified.
void announceChange(AR_TextureInfo* texture);

/// Null for names of no kind.
const AR_TextureKind* Ir_texture_kind(std::string_view name);
/// A texture of that kind with its defaults, for a map that the caller puts it into. Null for names of no kind. Some begin with
/// textures of their own, such as a ramp or the sides of a cube, which users may take away.
AR_TextureInfo* Ir_CreateTexture(std::string_view kindName);
/// They look the same, and so does where they stand. Names don't count.
bool Ir_compare_texture(const AR_TextureInfo* a, const AR_TextureInfo* b);

/// How large new things are in the user's scenes.
double Ir_default_scale_factor();

// For the list of shaders: textures in space stand at a node of their own beside the scene's groups. The user moves it, and
// only deleting the texture takes it away.
void Ir_create_texture_dag(AR_TextureInfo* texture);
void Ir_delete_texture_dag(AR_TextureInfo* texture);
