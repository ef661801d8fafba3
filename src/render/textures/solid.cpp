/*
 * Gives textures that fill space their outer fade and their layered noise. A pattern asks
 * opennessAt how much of the background shows at a place, and AR_fade softens that near the faces
 * of the box. For noise, levels turns the sample's size into a fractional count, which the caller
 * passes on to walked or moved, so that finer noises fade in instead of popping up.
 */
#include "render/textures/solid.h"

#include <cmath>
#include <numbers>

#include "render/textures/noise.h"

float AR_fade(double fromEdge, float width) {
    // The width must not be 0, so callers test their blend first. Halfway through the width the
    // cosine is 0 and the result 0.5.
    const double share = std::clamp(fromEdge / width, 0.0, 1.0);
    return static_cast<float>((1 - std::cos(share * std::numbers::pi)) / 2);
}

float AR_SolidPattern::opennessAt(const qxLinear::Point& place, bool wraps, float blend) const {
    const double inBox[3] = {place[0], place[1], -place[2]};
    float shown = 1;
    for (const double at : inBox) {
        // Written as a negation, so that a coordinate that is no number also counts as outside,
        // which is fully open.
        if (!wraps && !(at >= 0 && at <= 1)) return 1;
        if (blend > 0) shown *= AR_fade(1 - std::abs(2 * (at - std::floor(at)) - 1), blend);
    }
    return 1 - shown;
}

AR_NoiseSum::AR_NoiseSum(const AR_SolidNoise& noise)
    : m_ripples{noise.xRipples / 32.0, noise.yRipples / 32.0, noise.zRipples / 32.0},
      m_finest(std::max({std::abs(noise.xRipples), std::abs(noise.yRipples), std::abs(noise.zRipples)})),
      m_levelMin(std::max(noise.levelMin, 0.0F)),
      m_levelMax(std::min(noise.levelMax, 40.0F)),  // finer ones have no digits left
      m_ratio(noise.ratio) {}

double AR_NoiseSum::levels(double size) const {
    // A size of 1/8 gives 3 levels. The upper limit is applied after the lower one and wins where
    // they cross.
    return std::max(0.0, std::min(m_levelMax, std::max(m_levelMin, -std::log2(std::max(size, 1e-8)))));
}

namespace {

/// Adds up `noise(frequency, index)`.
template <class Noise>
float sum(double levels, float amplitude, float ratio, Noise noise) {
    const int whole = static_cast<int>(levels);
    const auto rest = static_cast<float>(levels - whole);
    float total = 0;
    double frequency = 1;
    for (int i = 0; i < whole; ++i, frequency *= 2, amplitude *= ratio)
        total += noise(frequency, i) * amplitude;
    return rest > 0 ? total + noise(frequency, whole) * amplitude * rest : total;
}

}  // namespace

float AR_NoiseSum::walked(const qxLinear::Point& at, double levels, float amplitude) const {
    return sum(levels, amplitude, m_ratio, [&](double frequency, int i) {
        // Without the offset by index, all noises would be read at the same point at the origin.
        return AR_noise3(frequency * m_ripples[0] * at[0] + 0.1 * (i + 1),
                         frequency * m_ripples[1] * at[1] + 0.03 * (i + 1),
                         frequency * m_ripples[2] * at[2] + 0.13 * (i + 1));
    });
}

float AR_NoiseSum::moved(const qxLinear::Point& at, double levels, double shift) const {
    return sum(levels, 1, m_ratio, [&](double frequency, int) {
        return AR_noise3(frequency * m_ripples[0] * at[0] + shift, frequency * m_ripples[1] * at[1] + shift,
                         frequency * m_ripples[2] * at[2] + shift);
    });
}
