// Colours while they are rendered.
#pragma once
#include <algorithm>
#include <array>

/// Red, green and blue from 0 to 255, alpha from 0 to 1.
using AR_Rgba = std::array<float, 4>;

/// The first at 0, the second at 1, alpha included.
constexpr AR_Rgba AR_mix(const AR_Rgba& a, const AR_Rgba& b, float share) {
    return {a[0] + (b[0] - a[0]) * share, a[1] + (b[1] - a[1]) * share, a[2] + (b[2] - a[2]) * share,
            a[3] + (b[3] - a[3]) * share};
}
/// How bright the colour is, from 0 to 1.
constexpr float AR_luminance(const AR_Rgba& c) {
    return (0.3F * c[0] + 0.59F * c[1] + 0.11F * c[2]) / 255;
}

/// With that for its alpha.
constexpr AR_Rgba AR_withBrightness(const AR_Rgba& c) {
    return {c[0], c[1], c[2], AR_luminance(c)};
}
/// The colour of a record. It has no alpha.
constexpr AR_Rgba AR_plain(const std::array<float, 3>& c) {
    return {c[0], c[1], c[2], 0};
}
constexpr AR_Rgba AR_grey(float value) {
    return {255 * value, 255 * value, 255 * value, value};
}

/// The hue in degrees, from 0 up to 360; saturation and value from 0 to 1.
struct AR_Hsv {
    float hue = 0, saturation = 0, value = 0;
};
/// Red, green and blue from 0 to 1. Greys have the hue 0.
AR_Hsv AR_rgb_to_hsv(float red, float green, float blue);
/// Hues go round: 370 is 10.
std::array<float, 3> AR_hsv_to_rgb(AR_Hsv color);
