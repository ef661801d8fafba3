// How the user wants pictures to be rendered. There is one set for all scenes, which programs reach through the interface and
// scenes store.
#pragma once
#include <array>

#include "base/fields.h"
#include "shading/parameters.h"
#include "shading/render_info.h"

struct AR_RenderQuality {
    bool forAllObjects = false;  ///< its subdivision counts, not that of each object
    AR_Subdivision subdivision{};
    int32_t samplesMin = 0;  ///< of a pixel
    int32_t samplesMax = 4;
    float samplesThreshold = 0.1F;
    int32_t maxReflections = 1;
    int32_t maxRefractions = 1;
    int32_t maxShadowLevels = 1;  ///< -1 for any number
    bool createPreview = false;
};
template <class Io>
void fields(Io& io, AR_RenderQuality& q) {
    io("for_all_objects", q.forAllObjects);
    io("subdivision", q.subdivision);
    io("samples_min", q.samplesMin, Range(0, 36));
    io("samples_max", q.samplesMax, Range(0, 36));
    io("samples_threshold", q.samplesThreshold, Range(0, 1));
    io("max_reflections", q.maxReflections, AtLeast(0));
    io("max_refractions", q.maxRefractions, AtLeast(0));
    io("max_shadow_levels", q.maxShadowLevels, AtLeast(-1));
    io("create_preview", q.createPreview);
}

enum class AR_FrameRange : int32_t { Timeline = 1, MinMax = 2, Own = 3 };
enum class AR_RenderFields : int32_t { Off, Both, First, Second };

struct AR_RenderOptions {
    bool source = false;  ///< only what is picked
    bool textures = true;
    int32_t quality = 0;  ///< which of the three is in use
    std::array<AR_RenderQuality, 3> qualities{
        {{},  // the fastest
         {.samplesMin = 4,
          .samplesMax = 4,
          .samplesThreshold = 0.000293F,
          .maxReflections = 3,
          .maxRefractions = 3},
         {.samplesMin = 3, .samplesMax = 16, .maxReflections = 8, .maxRefractions = 8}}};
    int32_t subdivideRecurse = 1;

    int32_t resolutionX = 645, resolutionY = 486;
    float aspectRatio = 1;
    bool keepsRatio = false;
    float keptRatio = 1;
    int32_t imageFormat = 1;
    int32_t depthFormat = 0;
    float gamma = 1;
    bool ignoresFilmGate = false;
    AR_RenderFields fieldsMode = AR_RenderFields::Off;
    bool oddFirst = true;

    bool animation = false;
    AR_FrameRange range = AR_FrameRange::MinMax;
    float rangeStart = 1, rangeEnd = 1, rangeBy = 1;
    int32_t startExtension = 1, byExtension = 1, extensionPadding = 0;
    bool modifiesExtensions = false;

    bool motionBlur = false;
    float shutterAngle = 144;
    bool postFilter = false;
    int32_t postCenter = 0, postAdjacent = 0, postDiagonal = 0;

    bool composites = false;
    float coverageThreshold = 0;
    bool noTransparencyInDepth = false;
    float transparency = 0;
    bool keepsNonglowedImage = false;
    bool spotLightDepthMaps = false;
    bool depthMapsInMemory = false;
    bool attenuatesTransparency = false;

    bool hiddenLinesForAll = false;
    AR_Color lineColor{};
    AR_Color fillColor{255, 255, 255};
    bool usesFillColor = true;
    int32_t patchLinesU = 0, patchLinesV = 0;

    bool showsParticles = true;
    int32_t simulationSubsteps = 1;
    int32_t framesPerSecond = 30;
};
template <class Io>
void fields(Io& io, AR_RenderOptions& o) {
    io("source", o.source);
    io("textures", o.textures);
    io("quality", o.quality, Range(0, 2));
    io("quality_0", o.qualities[0]);
    io("quality_1", o.qualities[1]);
    io("quality_2", o.qualities[2]);
    io("subdivide_recurse", o.subdivideRecurse, Range(1, 4));

    io("resolution_x", o.resolutionX, AtLeast(0));
    io("resolution_y", o.resolutionY, AtLeast(0));
    io("aspect_ratio", o.aspectRatio, Range(0, 1e14));
    io("keeps_ratio", o.keepsRatio);
    io("kept_ratio", o.keptRatio);
    io("image_format", o.imageFormat);
    io("depth_format", o.depthFormat, Range(0, 1));
    io("gamma", o.gamma, Range(0, 1e14));
    io("ignores_film_gate", o.ignoresFilmGate);
    io("fields", o.fieldsMode, Range(AR_RenderFields::Off, AR_RenderFields::Second));
    io("odd_first", o.oddFirst);

    io("animation", o.animation);
    io("range", o.range, Range(AR_FrameRange::Timeline, AR_FrameRange::Own));
    io("range_start", o.rangeStart);
    io("range_end", o.rangeEnd);
    io("range_by", o.rangeBy);
    io("start_extension", o.startExtension);
    io("by_extension", o.byExtension);
    io("extension_padding", o.extensionPadding);
    io("modifies_extensions", o.modifiesExtensions);

    io("motion_blur", o.motionBlur);
    io("shutter_angle", o.shutterAngle, Range(1, 360));
    io("post_filter", o.postFilter);
    io("post_center", o.postCenter, Range(0, 1000));
    io("post_adjacent", o.postAdjacent, Range(0, 1000));
    io("post_diagonal", o.postDiagonal, Range(0, 1000));

    io("composites", o.composites);
    io("coverage_threshold", o.coverageThreshold, Range(0, 1));
    io("no_transparency_in_depth", o.noTransparencyInDepth);
    io("transparency", o.transparency, Range(0, 1));
    io("keeps_nonglowed_image", o.keepsNonglowedImage);
    io("spot_light_depth_maps", o.spotLightDepthMaps);
    io("depth_maps_in_memory", o.depthMapsInMemory);
    io("attenuates_transparency", o.attenuatesTransparency);

    io("hidden_lines_for_all", o.hiddenLinesForAll);
    io("line_color", o.lineColor, Range(0, 255));
    io("fill_color", o.fillColor, Range(0, 255));
    io("uses_fill_color", o.usesFillColor);
    io("patch_lines_u", o.patchLinesU, AtLeast(0));
    io("patch_lines_v", o.patchLinesV, AtLeast(0));

    io("shows_particles", o.showsParticles);
    io("simulation_substeps", o.simulationSubsteps, AtLeast(1));
    io("frames_per_second", o.framesPerSecond, AtLeast(1));
}

extern AR_RenderOptions Render_opt;

/// Call it when the resolution has changed: the ratio follows, if it is kept.
void Save_render_opt_table();

/// Puts the user's options back at the end of a scope that needs others. With `fromDefaults` it begins with the standard ones.
class AR_OtherRenderOptions {
 public:
    explicit AR_OtherRenderOptions(bool fromDefaults = false);
    ~AR_OtherRenderOptions();
    AR_OtherRenderOptions(const AR_OtherRenderOptions&) = delete;
    AR_OtherRenderOptions& operator=(const AR_OtherRenderOptions&) = delete;

 private:
    const AR_RenderOptions m_users;
};
