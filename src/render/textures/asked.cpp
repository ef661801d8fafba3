#include "render/textures/asked.h"

#include <algorithm>
#include <array>
#include <chrono>
#include <cmath>
#include <numbers>

#include "render/textures/hardware.h"
#include "render/textures/pictures.h"
#include "render/textures/prepared.h"
#include "shading/asks.h"
#include "shading/content_hash.h"

namespace {

using Clock = std::chrono::steady_clock;
using Prepared = std::shared_ptr<const AR_PreparedTexture>;

/// Programs ask for one colour after the other, often of a few textures in turn. Their last copies stay, each good as long as
/// the texture looks as it did. Files can change without it: after a second they are looked at again.
Prepared recentlyPrepared(const AR_TextureInfo& texture) {
    struct Recent {
        size_t look = 0;
        Clock::time_point made;
        int written = 0;  ///< pictures until then
        Prepared copy;
    };
    static std::array<Recent, 8> recent;
    constexpr std::chrono::seconds kFilesStay(1);

    const size_t look = AR_ContentHash::ofLook(texture);
    const Clock::time_point now = Clock::now();
    auto found = std::ranges::find(recent, look, &Recent::look);
    const int written = AR_pictures_written();
    if (found == recent.end() || now - found->made > kFilesStay || found->written != written) {
        if (found == recent.end()) --found;
        *found = {look, now, written, AR_prepare(texture)};
    }
    std::rotate(recent.begin(), found, found + 1);  // the oldest goes first
    return recent[0].copy;
}

AR_Rgba asColor(const double* color) {
    return {float(color[0]), float(color[1]), float(color[2]), float(color[3])};
}

}  // namespace

bool AR_evaluate_texture(AR_TextureInfo* texture, AR_TextureSample& sample) {
    const Prepared prepared = recentlyPrepared(*texture);
    if (!prepared) return true;  // without an image: what lies below stays
    const double width = std::max(sample.uWidth, sample.vWidth);
    AR_Spot spot{.point = qxLinear::Point(sample.point),
                 .normal = qxLinear::Vector(sample.normal),
                 .size = width,
                 .angle = 2 * std::numbers::pi * width};
    spot.normal.normalize();
    spot.direction = spot.normal;
    const AR_Rgba color = prepared->at(float(sample.u), float(sample.v), float(sample.uWidth),
                                       float(sample.vWidth), spot, asColor(sample.color));
    // Parameters far out of their ranges leave no numbers: then, too, it shows what lies below.
    if (std::isfinite(color[0] + color[1] + color[2] + color[3])) std::ranges::copy(color, sample.color);
    return true;
}

bool AR_paint_surroundings(AR_TextureInfo* texture, int resolution, uint32_t* pixels) {
    const std::vector<AR_Rgba> colors = AR_paint_texture(*texture, resolution, resolution, false);
    for (const AR_Rgba& color : colors) *pixels++ = __builtin_bswap32(AR_pixel_of(color));
    return !colors.empty() || resolution == 0;
}
