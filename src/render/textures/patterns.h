// What each kind of texture shows, without its placement and colour balance: those are the same for all (prepared.cpp).
//
// A kind is a class of its own in one of this room's files, and a line at the end of this list. Without it, nothing compiles.
#pragma once
#include <memory>
#include <string_view>

#include "render/textures/prepared.h"
#include "shading/textures/textures.h"

class AR_Pattern {
 public:
    virtual ~AR_Pattern() = default;
    /// On surfaces, u and v run from 0 to 1 over each tile and go on beyond. In space, the spot is in the texture's own.
    virtual AR_Rgba at(float u, float v, float width, const AR_Spot& spot, AR_Rgba under) const = 0;
    /// In space: how much of what lies below shows at a place, from 0 to 1.
    virtual float opennessAt(const qxLinear::Point& place, bool wraps, float blend) const { return 0; }
};

using AR_PatternOwner = std::unique_ptr<const AR_Pattern>;

/// What the user has a texture blurred by.
struct AR_Blur {
    float factor, more;
    float operator()(float width) const { return width * factor + more; }
};

/// What there is for making a pattern, besides the record of its kind.
struct AR_Preparation {
    const AR_TextureInfo& texture;
    std::string_view object;  ///< that wears the texture
    bool isBare = false;      ///< no colour balance, and nothing follows behind the edges

    AR_Blur blur() const { return {texture.blurMultiplier, texture.blurOffset}; }
    std::shared_ptr<const AR_PreparedTexture> textureOf(const AR_TextureType& map) const {
        return AR_PreparedMap(map, object).texture;
    }
    /// A side of something larger: only the pattern counts, without placement and colour balance.
    AR_PatternOwner sideOf(const AR_TextureType& map) const;
};

/// Where on the image a projection is read: see AR_prepare_parameters.
AR_PatternOwner AR_parameters_of(const AR_ProjectionTexture& record, const AR_Preparation& with);

/// Null for a texture that shows nothing: without an image, or without a colour.
AR_PatternOwner AR_pattern(const AR_BulgeTexture& record, const AR_Preparation& with);
AR_PatternOwner AR_pattern(const AR_CheckerTexture& record, const AR_Preparation& with);
AR_PatternOwner AR_pattern(const AR_ClothTexture& record, const AR_Preparation& with);
AR_PatternOwner AR_pattern(const AR_CurvatureTexture& record, const AR_Preparation& with);
AR_PatternOwner AR_pattern(const AR_FileTexture& record, const AR_Preparation& with);
AR_PatternOwner AR_pattern(const AR_FractalTexture& record, const AR_Preparation& with);
AR_PatternOwner AR_pattern(const AR_GridTexture& record, const AR_Preparation& with);
AR_PatternOwner AR_pattern(const AR_HighlightTexture& record, const AR_Preparation& with);
AR_PatternOwner AR_pattern(const AR_MountainTexture& record, const AR_Preparation& with);
AR_PatternOwner AR_pattern(const AR_NoiseTexture& record, const AR_Preparation& with);
AR_PatternOwner AR_pattern(const AR_RampTexture& record, const AR_Preparation& with);
AR_PatternOwner AR_pattern(const AR_StencilTexture& record, const AR_Preparation& with);
AR_PatternOwner AR_pattern(const AR_WaterTexture& record, const AR_Preparation& with);
AR_PatternOwner AR_pattern(const AR_CloudTexture& record, const AR_Preparation& with);
AR_PatternOwner AR_pattern(const AR_GraniteTexture& record, const AR_Preparation& with);
AR_PatternOwner AR_pattern(const AR_LeatherTexture& record, const AR_Preparation& with);
AR_PatternOwner AR_pattern(const AR_MarbleTexture& record, const AR_Preparation& with);
AR_PatternOwner AR_pattern(const AR_ProjectionTexture& record, const AR_Preparation& with);
AR_PatternOwner AR_pattern(const AR_RockTexture& record, const AR_Preparation& with);
AR_PatternOwner AR_pattern(const AR_SnowTexture& record, const AR_Preparation& with);
AR_PatternOwner AR_pattern(const AR_SolidFractalTexture& record, const AR_Preparation& with);
AR_PatternOwner AR_pattern(const AR_WoodTexture& record, const AR_Preparation& with);
AR_PatternOwner AR_pattern(const AR_BallTexture& record, const AR_Preparation& with);
AR_PatternOwner AR_pattern(const AR_ChromeTexture& record, const AR_Preparation& with);
AR_PatternOwner AR_pattern(const AR_CubeTexture& record, const AR_Preparation& with);
AR_PatternOwner AR_pattern(const AR_GeometricTexture& record, const AR_Preparation& with);
AR_PatternOwner AR_pattern(const AR_SkyTexture& record, const AR_Preparation& with);
AR_PatternOwner AR_pattern(const AR_SphereTexture& record, const AR_Preparation& with);
AR_PatternOwner AR_pattern(const AR_VolumeTexture& record, const AR_Preparation& with);
AR_PatternOwner AR_pattern(const AR_VeinTexture& record, const AR_Preparation& with);
