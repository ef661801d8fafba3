// The height of water under wind, and around a drop that fell into it.
#include <cmath>
#include <vector>

#include "render/textures/noise.h"
#include "render/textures/patterns.h"
#include "render/textures/waves.h"

namespace {

struct Wave {
    double u, v;  ///< turns on the way across the surface
    double phase, height;
};

// Each wave draws three random numbers, first for its frequency, then for the two parts of its
// direction; another order would give other water. A count of zero or less gives no waves.
std::vector<Wave> wavesOf(const AR_WaterTexture& t) {
    constexpr int kMost = 1000;
    // The lower bound keeps still air from a division by zero: windU and windV are then 0, and so
    // are u and v of each wave.
    const double length = std::hypot(t.windU, t.windV), wind = length > 1e-6 ? length : 1e-6;
    const double windU = t.windU / wind, windV = t.windV / wind;
    std::vector<Wave> waves;
    AR_JitterRow random;
    for (int i = 0; i < std::min(t.numWaves, kMost); ++i) {
        // With subFrequency 1 and no jitter the fourth wave gets step 2^3 = 8: about eight times
        // the frequency of the first and, at smoothness 2, 1/64 of its height.
        const double step = std::exp2(t.subFrequency * (random.next() / 2 + i));
        const double ahead = 0.75 + random.next() / 4, aside = random.next() - 0.5;
        const double way = std::hypot(ahead, aside) + 0.001, frequency = step * t.frequency + 1e-7;
        waves.push_back({(ahead * windU - aside * windV) * frequency / way,
                         (ahead * windV + aside * windU) * frequency / way,
                         std::sqrt(step) * t.waveVelocity * frequency * t.waveTime,
                         ahead / way * t.waveAmplitude / std::pow(step, t.smoothness)});
    }
    return waves;
}

class Water final : public AR_Pattern {
 public:
    explicit Water(const AR_WaterTexture& t) : m_t(t), m_waves(wavesOf(t)) {
        if (t.rippleTime <= 0) return;
        const double way = double{t.rippleTime} * t.rippleGroupVelocity;
        m_ringWidth =
            std::max(1e-10, std::hypot(double{t.rippleSpreadStart}, t.rippleTime * t.rippleSpreadRate));
        // Both factors fall as the ring ages. For a drop size of 1 after a way of 9 the first is 1
        // / (3 + 1); a starting spread of 3 that has grown to a width of 5 makes the second 3 / 5.
        m_ringHeight = t.rippleDropSize / (std::sqrt(std::max(1e-12, way)) + t.rippleDropSize) *
                       t.rippleSpreadStart * t.rippleAmplitude / m_ringWidth;
    }

    AR_Rgba at(float u, float v, float, const AR_Spot&, AR_Rgba) const override {
        double height = 0.5;
        if (m_t.rippleTime > 0) {
            height -= ringAt(u - m_t.rippleUOrigin, v - m_t.rippleVOrigin);
            // A reflected ring is one that starts at a mirror image of the origin: with bounds 0
            // and 1, an origin at 0.25 has images at -0.25 and 1.75.
            if (m_t.reflectionBoundary)
                for (const float uBound : {m_t.uMin, m_t.uMax})
                    for (const float vBound : {m_t.vMin, m_t.vMax})
                        height -= ringAt(u - (2 * uBound - m_t.rippleUOrigin),
                                         v - (2 * vBound - m_t.rippleVOrigin));
        }
        for (const Wave& wave : m_waves)
            height -= wave.height * cosine((u - m_t.waveOrigin[0]) * wave.u +
                                           (v - m_t.waveOrigin[1]) * wave.v - wave.phase);
        return AR_grey(static_cast<float>(height));
    }

 private:
    static double cosine(double turns) { return std::cos(2 * std::numbers::pi * turns); }
    double ringAt(double u, double v) const {
        const double away = std::hypot(u, v);
        const double fromRing = (away - m_t.rippleTime * m_t.rippleGroupVelocity) / m_ringWidth;
        // Beyond about 3.2 ring widths the bell curve is below exp(-10), some 0.00005, so the
        // cosine and the exponential can be saved.
        if (fromRing * fromRing > 10) return 0;
        return cosine(m_t.rippleFrequency * away - m_t.rippleTime * m_t.ripplePhaseVelocity) *
               std::exp(-fromRing * fromRing) * m_ringHeight;
    }

    AR_WaterTexture m_t;
    std::vector<Wave> m_waves;
    double m_ringWidth = 1, m_ringHeight = 0;
};

}  // namespace

AR_PatternOwner AR_pattern(const AR_WaterTexture& record, const AR_Preparation&) {
    return std::make_unique<Water>(record);
}
