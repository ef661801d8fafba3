/*
 * Converts colours to hue, saturation and value and back, with the hue as a place on a circle of
 * six sixths where red, green and blue peak at 0, 2 and 4.
 */
#include "render/textures/colors.h"

#include <cmath>

AR_Hsv AR_rgb_to_hsv(float red, float green, float blue) {
    const float most = std::max({red, green, blue}), least = std::min({red, green, blue});
    const float range = most - least;
    // Greys leave here, before the divisions by the range.
    if (!(range > 0)) return {0, 0, most};
    const float sixth = most == red     ? (green - blue) / range
                        : most == green ? 2 + (blue - red) / range
                                        : 4 + (red - green) / range;
    // Reds that lean to blue come out negative: (1, 0, 0.5) gives -0.5, then 5.5 and a hue of 330.
    return {60 * (sixth < 0 ? sixth + 6 : sixth), most > 0 ? range / most : 0, most};
}

std::array<float, 3> AR_hsv_to_rgb(AR_Hsv color) {
    const float turns = color.hue / 360, sixth = 6 * (turns - std::floor(turns));
    const auto channel = [&](float peak) {
        // The shorter way round the circle. A channel is full within one sixth of its peak and
        // lowest from two on.
        const float away = std::abs(sixth - peak), near = std::min(away, 6 - away);
        return color.value * (1 - std::min(color.saturation, 1.0F) * std::clamp(near - 1, 0.0F, 1.0F));
    };
    return {channel(0), channel(2), channel(4)};
}
