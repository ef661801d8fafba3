// Colours in a row, led across a surface.
#include <cmath>
#include <numbers>

#include "render/textures/noise.h"
#include "render/textures/patterns.h"
#include "render/textures/waves.h"

namespace {

// The numbers are the record's. 7 has no name here and ends in the last lines of `colorOf`, which
// mix the colours of both axes evenly.
enum Type { VRamp, URamp, Diagonal, Radial, Circular, Box, Product, FourCorner = 8 };
enum Way { Steps, Linear, RampUp, RampDown, Smooth, BumpOut, BumpIn };

class Ramp final : public AR_Pattern {
 public:
    // Keeps a copy of its own, sorted because `colorAt` searches by halves. Entries at the same
    // position stay in their order. The sorted order also decides which entry FourCorner puts into
    // which corner.
    explicit Ramp(const AR_RampTexture& t) : m_t(t) {
        std::ranges::stable_sort(m_t.entries, {}, &AR_RampEntry::position);
    }

    AR_Rgba at(float u, float v, float, const AR_Spot&, AR_Rgba) const override {
        double x = u, y = v;
        if (m_t.noise != 0) {
            const float way = m_t.noise * AR_noise2(x * m_t.noiseFrequency, y * m_t.noiseFrequency);
            // Both get the same shift, so that the noise moves places along the diagonal.
            x += way, y += way;
        }
        // Worked out before x changes: each wave has to go by the other parameter as it was, not
        // as already waved.
        const double wavedY = m_t.vWave == 0 ? y : y + AR_sineOf(x) * m_t.vWave;
        if (m_t.uWave != 0) x -= AR_sineOf(y) * m_t.uWave;
        y = wavedY;
        // The ramp repeats: 1.25 is looked up at 0.25, and exactly 1 at 0. `shaken` gets the
        // unwrapped values instead, so that its noise doesn't start again with every repeat.
        const AR_Rgba color =
            colorOf(static_cast<float>(x - std::floor(x)), static_cast<float>(y - std::floor(y)));
        const bool isPlain = m_t.hueNoise == 0 && m_t.satNoise == 0 && m_t.valNoise == 0;
        return isPlain ? color : shaken(color, x, y);
    }

 private:
    AR_Rgba colorOf(float u, float v) const {
        const float x = u - 0.5F, y = v - 0.5F;
        switch (m_t.type) {
            case VRamp:
                return colorAt(v);
            case URamp:
                return colorAt(u);
            case Diagonal:
                return colorAt((u + v) / 2);
            case Radial:
                return colorAt(x == 0 && y == 0 ? 0
                                                : std::atan2(x, y) / (2 * std::numbers::pi_v<float>)+0.5F);
            case Circular:
                // The factor brings the corners to 1: their distance from the middle is 0.707. The
                // middle of an edge gets 0.707.
                return colorAt(std::numbers::sqrt2_v<float> * std::hypot(x, y));
            case Box:
                return colorAt(2 * std::max(std::abs(x), std::abs(y)));
            case FourCorner:
                // Entries 0 and 1 lie along v = 0, entries 2 and 3 along v = 1.
                return AR_mix(AR_mix(entry(0), entry(1), u), AR_mix(entry(2), entry(3), u), v);
            default:
                break;
        }
        // Both run from 0 in the middle to 1 at the edges. In the product below, colours are
        // divided by 255 as they go up to that, while alpha goes up to 1.
        const AR_Rgba a = colorAt(std::abs(2 * y)), b = colorAt(std::abs(2 * x));
        if (m_t.type != Product) return AR_mix(a, b, 0.5F);
        return {a[0] * b[0] / 255, a[1] * b[1] / 255, a[2] * b[2] / 255, a[3] * b[3]};
    }
    AR_Rgba entry(size_t i) const {
        // FourCorner asks for four entries, however few there are.
        if (i >= m_t.entries.size()) return {};
        const AR_RampEntry& e = m_t.entries[i];
        return {e.color[0], e.color[1], e.color[2], e.alpha};
    }
    AR_Rgba colorAt(float place) const {
        // Finds the first entry beyond the place. Before the first and after the last, their
        // colours go on unchanged. In between, the upper position is truly greater than the lower
        // one, so that the division is never by 0, even with entries at the same position. Between
        // 0.2 and 0.6, a place of 0.3 has a share of 0.25.
        const auto above = std::ranges::upper_bound(m_t.entries, place, {}, &AR_RampEntry::position);
        const auto i = static_cast<size_t>(above - m_t.entries.begin());
        if (i == 0) return entry(0);
        const AR_Rgba lower = entry(i - 1);
        if (i == m_t.entries.size()) return lower;
        const AR_Rgba upper = entry(i);
        const float share = (place - (above - 1)->position) / (above->position - (above - 1)->position);
        const float brighter = upper[0] + upper[1] + upper[2] - lower[0] - lower[1] - lower[2];
        AR_Rgba color = AR_mix(lower, upper, weight(share, brighter));
        // Alpha gets a weight of its own, since it may fall where the colour gets brighter, and
        // the bumps bend by that.
        color[3] = lower[3] + (upper[3] - lower[3]) * weight(share, upper[3] - lower[3]);
        return color;
    }
    /// How much of the upper colour counts on the way to it.
    float weight(float share, float rise) const {
        // For a share of 0.5, `early` is 0.71 and `late` 0.29. BumpOut takes the one that keeps
        // the curve above the straight line, whether it rises or falls, and BumpIn the one that
        // keeps it below.
        const float quarter = share * std::numbers::pi_v<float> / 2;
        const float early = std::sin(quarter), late = 1 - std::cos(quarter);
        switch (m_t.interpolation) {
            case Steps:
                return 0;
            case Linear:
                return share;
            case RampUp:
                return share * share;
            case RampDown:
                return 1 - (1 - share) * (1 - share);
            case Smooth:
                return (1 - std::cos(2 * quarter)) / 2;
            case BumpOut:
                return rise > 0 ? early : late;
            default:
                return rise < 0 ? early : late;
        }
    }
    AR_Rgba shaken(const AR_Rgba& color, double u, double v) const {
        const auto noise = [&](float most, float frequency) {
            return most == 0 ? 0 : most * AR_noise2(u * frequency, v * frequency);
        };
        // Read once, because alpha is shifted by the same amount as the brightness.
        const float value = noise(m_t.valNoise, m_t.valNoiseFrequency);
        AR_Hsv hsv = AR_rgb_to_hsv(color[0] / 255, color[1] / 255, color[2] / 255);
        hsv.hue += 360 * noise(m_t.hueNoise, m_t.hueNoiseFrequency);
        hsv.saturation = std::clamp(hsv.saturation + noise(m_t.satNoise, m_t.satNoiseFrequency), 0.0F, 1.0F);
        hsv.value = std::clamp(hsv.value + value, 0.0F, 1.0F);
        const std::array<float, 3> rgb = AR_hsv_to_rgb(hsv);
        return {255 * rgb[0], 255 * rgb[1], 255 * rgb[2], color[3] + value};
    }

    AR_RampTexture m_t;
};

}  // namespace

AR_PatternOwner AR_pattern(const AR_RampTexture& record, const AR_Preparation&) {
    // Without entries there is no colour to lead across, and the answer is null.
    return record.entries.empty() ? nullptr : std::make_unique<Ramp>(record);
}
