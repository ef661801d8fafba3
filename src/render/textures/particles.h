// Colours of particles.
#pragma once
#include <array>
#include <memory>

#include "render/textures/colors.h"

struct AR_Emission;

/// What emissions are rendered by.
struct AR_PreparedEmission {
    /// What a texture shows from its lower edge to the upper one.
    using Ramp = std::array<AR_Rgba, 255>;

    int startFrame, endFrame;
    float blobThreshold;
    std::unique_ptr<const Ramp> color, incandescence, transparency, size;  ///< null without a texture
};
/// Null for one that is switched off.
std::unique_ptr<const AR_PreparedEmission> AR_prepare(const AR_Emission& emission);
