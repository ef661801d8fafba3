// Textures for graphics cards, which know nothing but images.
#pragma once
#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

#include "render/textures/colors.h"

struct AR_TextureInfo;
struct AR_TextureType;

/// Whether there is anything that a card could show.
bool AR_shows_in_hardware(const AR_TextureType& map);

/// Where a card has to look: the image's u is uScale * (u + uOffset).
struct AR_HardwarePlacement {
    float uScale, vScale, uOffset, vOffset;
};
/// Nothing where the placement is more than that, or an overlay has one of its own.
std::optional<AR_HardwarePlacement> AR_hardware_placement(const AR_TextureInfo& texture);

/// What the texture shows all over a surface, or all around, the lowest row first. Without its placement it is what
/// AR_hardware_placement leads to. Where it has nothing, `under` shows. Empty for textures that are switched off.
std::vector<AR_Rgba> AR_paint_texture(const AR_TextureInfo& texture, int width, int height, bool isPlaced,
                                      std::string_view object = {}, const AR_Rgba& under = {});

// What cards take for a colour.

/// Four bytes, red first in memory.
uint32_t AR_pixel_of(const AR_Rgba& color);
/// The same for what a texture does to light: alpha is all or nothing.
uint32_t AR_shading_pixel_of(const AR_Rgba& color);
/// From 0 to 1.
float AR_height_of(const AR_Rgba& color);
