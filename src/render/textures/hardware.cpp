/*
 * Turns a texture into what a graphics card can use: an image and, where the placement is simple
 * enough, a scale and an offset for reading it. If AR_hardware_placement gives a result,
 * AR_paint_texture can paint one neutral tile with isPlaced false; otherwise the placement has to
 * go into the image with isPlaced true. Painted colours are floats, with red, green and blue on a
 * scale to 255 and alpha on a scale to 1, which the functions at the end pack.
 */
#include "render/textures/hardware.h"

#include <cmath>
#include <limits>
#include <numbers>

#include "base/os/tasks.h"
#include "render/textures/prepared.h"
#include "shading/textures/textures.h"

namespace {

bool isShown(const AR_TextureInfo* texture) {
    const auto* file = texture ? texture->data.as<AR_FileTexture>() : nullptr;
    return texture && texture->active && !(file && file->image.empty());
}

/// One way of the surface: what is scaled can't be moved as well, unless it goes on for ever.
bool isPlain(bool wraps, float coverage, float repeat, float offset) {
    // With wrapping, repeat and offset are free but coverage has to be 1; without it, coverage is
    // free but repeat and offset must be neutral.
    constexpr float kNothing = std::numeric_limits<float>::epsilon();
    return wraps ? std::abs(coverage - 1) <= kNothing
                 : std::abs(offset) <= kNothing && std::abs(repeat - 1) <= kNothing;
}

}  // namespace

bool AR_shows_in_hardware(const AR_TextureType& map) {
    return isShown(map.texture.get());
}

std::optional<AR_HardwarePlacement> AR_hardware_placement(const AR_TextureInfo& t) {
    if (!isPlain(t.uWrap, t.uCoverage, t.uRepeat, t.uOffset) ||
        !isPlain(t.vWrap, t.vCoverage, t.vRepeat, t.vOffset) ||
        (t.stagger && (t.uRepeat != 1 || t.vRepeat != 1)) || t.rotate != 0 || t.mirror ||
        isShown(t.overlay.texture.get()))
        return std::nullopt;
    constexpr float kLeast = std::numeric_limits<float>::epsilon();
    const float u = t.uRepeat / std::max(t.uCoverage, kLeast), v = t.vRepeat / std::max(t.vCoverage, kLeast);
    // A repeat of 0 would make the offsets below divide by 0.
    if (u == 0 || v == 0) return std::nullopt;
    // Repeat 4, coverage 1, offset 0.5 and translation 0.25 give scale 4 and offset 0.5 / 4 - 0.25
    // = -0.125, so the surface's 0.5 reads the image at 1.5.
    return AR_HardwarePlacement{u, v, t.uOffset / u - t.uTranslate, t.vOffset / v - t.vTranslate};
}

std::vector<AR_Rgba> AR_paint_texture(const AR_TextureInfo& texture, int width, int height, bool isPlaced,
                                      std::string_view object, const AR_Rgba& under) {
    std::shared_ptr<const AR_PreparedTexture> prepared;
    if (isPlaced || texture.isInSpace()) {
        prepared = AR_prepare(texture, object);
    } else {
        // The copy loses its placement but keeps its colour balance and smearing, which the card
        // can't add later.
        AR_TextureInfo plain(texture);
        plain.rotate = 0, plain.mirror = plain.stagger = false;
        plain.uRepeat = plain.vRepeat = plain.uCoverage = plain.vCoverage = 1;
        plain.uOffset = plain.vOffset = plain.uTranslate = plain.vTranslate = 0;
        plain.uWrap = plain.vWrap = true;
        prepared = AR_prepare(plain, object);
    }
    // Sizes below 1 must end here, before they are cast to size_t.
    if (!prepared || width < 1 || height < 1) return {};

    const bool isAround = texture.kind().form == AR_TextureForm::Environment;
    const double scale = Ir_default_scale_factor();
    const qxLinear::Point middle = isAround ? texture.placeInWorld().translation() : qxLinear::Point();
    const float uWidth = 1 / static_cast<float>(width), vWidth = 1 / static_cast<float>(height);
    std::vector<AR_Rgba> colors(size_t(width) * size_t(height));
    // Rows can be painted in parallel because each writes just its own part of `colors`.
    qxUtil::parallelFor(size_t(height), 1, [&](size_t row) {
        const float v = (static_cast<float>(row) + 0.5F) * vWidth;
        const double up = std::numbers::pi * (v - 0.5);
        for (size_t column = 0; column < size_t(width); ++column) {
            const float u = (static_cast<float>(column) + 0.5F) * uWidth;
            // The middle column looks along y, and rows rise from -z to +z.
            const double way = 2 * std::numbers::pi * (u - 0.5);
            const qxLinear::Vector direction(std::cos(up) * std::sin(way), std::cos(up) * std::cos(way),
                                             std::sin(up));
            const AR_Spot spot{.point = isAround ? middle : qxLinear::Point(u * scale, v * scale, 0),
                               .normal = direction,
                               .direction = direction,
                               .size = scale * std::max(uWidth, vWidth),
                               .angle = 2 * std::numbers::pi * uWidth};
            colors[row * size_t(width) + column] = prepared->at(u, v, uWidth, vWidth, spot, under);
        }
    });
    return colors;
}

uint32_t AR_pixel_of(const AR_Rgba& color) {
    const auto byte = [](float value) {
        // The limit comes before the cast, which is undefined for floats out of range. Adding 0.5
        // rounds: 127.5 becomes 128.
        return value > 0 ? static_cast<uint32_t>(std::min(value, 255.0F) + 0.5F) : 0;  // also for no number
    };
    return byte(color[0]) | byte(color[1]) << 8 | byte(color[2]) << 16 | byte(255 * color[3]) << 24;
}
uint32_t AR_shading_pixel_of(const AR_Rgba& color) {
    // An alpha of 0.004 makes 1.02 and counts as 1; 0.003 makes 0.765 and counts as 0.
    return AR_pixel_of({color[0], color[1], color[2], float(255 * color[3] >= 1)});
}
float AR_height_of(const AR_Rgba& color) {
    return (color[0] + color[1] + color[2]) / (3 * 255);
}
