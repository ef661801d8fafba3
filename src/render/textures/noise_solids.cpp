// Solid textures of noise: clouds, fractals and marble.
#include <cmath>

#include "render/textures/solid.h"

namespace {

// Clouds whose thickness comes from noise. Thickness chooses the colour between the two given ones
// and, compared with a threshold that depends on the viewing angle, how open the cloud is.
class Cloud final : public AR_SolidPattern {
 public:
    Cloud(const AR_CloudTexture& t, const AR_Preparation& with)
        : m_t(t), m_noise(t.noise), m_blur(with.blur()) {}

    AR_Rgba at(float, float, float, const AR_Spot& spot, AR_Rgba) const override {
        // Wider samples, and more blur, change how many levels of noise are summed.
        const double levels = m_noise.levels(m_blur(static_cast<float>(spot.size * m_noise.finest() / 2)));
        const float sum = m_t.amplitude == 0 ? 0 : m_noise.walked(spot.point, levels, m_t.amplitude);
        const float thickness = (sum + 1) / 2;
        // A contrast of 1 uses the thickness itself as the weight of color2; a contrast of 0 gives
        // color2 everywhere.
        AR_Rgba color = AR_mix(AR_plain(m_t.color1), AR_plain(m_t.color2),
                               std::clamp(1 - m_t.contrast * (1 - thickness), 0.0F, 1.0F));
        // 0 where `facing` is 1 or -1, and 1 where it is 0, so the threshold moves from the
        // centre's to the edge's.
        const auto slant = static_cast<float>(std::sqrt(std::clamp(1 - spot.facing * spot.facing, 0.0, 1.0)));
        const float edge = m_t.centerThreshold + (m_t.edgeThreshold - m_t.centerThreshold) * slant;
        // Fully open up to the threshold, then falling exponentially: with a threshold of 0.5, a
        // range of 0.1 and a thickness of 0.6 it is exp(-1), about 0.37. The least range prevents
        // a division by 0.
        const float openness =
            std::exp(std::min((edge - thickness) / std::max(m_t.transparencyRange, 1e-4F), 0.0F));
        if (m_t.softEdges)
            for (int i = 0; i < 3; ++i) color[i] *= 1 - openness;
        color[3] = openness;
        return color;
    }

 private:
    AR_CloudTexture m_t;
    AR_NoiseSum m_noise;
    AR_Blur m_blur;
};

class Fractal final : public AR_SolidPattern {
 public:
    Fractal(const AR_SolidFractalTexture& t, const AR_Preparation& with)
        : m_t(t), m_noise(t.noise), m_blur(with.blur()) {}

    AR_Rgba at(float, float, float, const AR_Spot& spot, AR_Rgba) const override {
        const double levels = m_noise.levels(m_blur(static_cast<float>(spot.size * m_noise.finest())));
        const float sum = m_noise.walked(spot.point, levels, m_t.amplitude);
        // Moves the sum from around 0 to around 0.5: a sum of -0.2 with a threshold of 0.1 gives a
        // grey of 0.5.
        return AR_grey(std::clamp((sum + 1) / 2 + m_t.threshold, 0.0F, 1.0F));
    }

 private:
    AR_SolidFractalTexture m_t;
    AR_NoiseSum m_noise;
    AR_Blur m_blur;
};

/// One lies at each whole number, and its colour fades to both sides.
class Veins {
 public:
    explicit Veins(const AR_VeinTexture& t) : m_t(t) {}

    /// The mean of a sample that wide.
    AR_Rgba at(double place, double width) const {
        // Subtracting two running totals gives the exact mean without sampling. A width of 1
        // covers one whole period, so the result is then the same at any place. The width must be
        // above 0.
        const double vein = (upTo(place + width / 2) - upTo(place - width / 2)) / width;
        return AR_withBrightness(
            AR_mix(AR_plain(m_t.fillerColor), AR_plain(m_t.veinColor), static_cast<float>(vein)));
    }

 private:
    /// How much vein there is from 0 to a place.
    double upTo(double place) const {
        // Each whole number passed adds two half veins, and the rest counts by its side. For 2.25
        // that is 4 * halfVein(1) + halfVein(0.5).
        const double nearest = std::round(place);
        return 2 * nearest * halfVein(1) +
               std::copysign(halfVein(2 * std::abs(place - nearest)), place - nearest);
    }
    /// From the middle of a vein on; 1 is half-way to the next.
    double halfVein(double away) const {
        // Up to veinWidth the vein has full strength; beyond, its strength is (1 - contrast) *
        // exp(-beyond / fade), and this is the integral. Halving turns `away`, which counts half
        // periods, back into units of place.
        const double fade = std::max(m_t.diffusion, 0.01F), beyond = away - m_t.veinWidth;
        if (beyond <= 0) return away / 2;
        return (m_t.veinWidth + (1 - m_t.contrast) * fade * (1 - std::exp(-beyond / fade))) / 2;
    }

    AR_VeinTexture m_t;
};

class Marble final : public AR_SolidPattern {
 public:
    explicit Marble(const AR_MarbleTexture& t) : m_t(t), m_veins(t), m_noise(t.noise) {}

    AR_Rgba at(float, float, float, const AR_Spot& spot, AR_Rgba) const override {
        // The user's blur is not applied here, unlike in the other patterns of this group.
        const double levels = m_noise.levels(spot.size * m_noise.finest());
        const float shift = m_noise.moved(spot.point, levels, 0.5) * m_noise.damping() * m_t.amplitude;
        // The noise makes the way through the veins longer than the sample is.
        return m_veins.at(shift + spot.point.y() * m_t.scale[1] + m_t.offset[1],
                          std::max(spot.size * (std::abs(m_t.scale[1]) + m_t.amplitude), 1e-7));
    }

 private:
    AR_MarbleTexture m_t;
    Veins m_veins;
    AR_NoiseSum m_noise;
};

class FlatMarble final : public AR_Pattern {
 public:
    FlatMarble(const AR_VeinTexture& t, AR_Blur blur) : m_veins(t), m_blur(blur) {}

    AR_Rgba at(float, float v, float width, const AR_Spot&, AR_Rgba) const override {
        // Narrower, sums have no digits left for the difference; wider, it is the mean of all.
        constexpr double kSharp = 1e-5, kWhole = 1e6;
        // The order of arguments matters: std::min returns its first one when the second is not a
        // number, so such widths become kWhole.
        return m_veins.at(double{v}, std::max(std::min(kWhole, double{m_blur(width)}), kSharp));
    }

 private:
    Veins m_veins;
    AR_Blur m_blur;
};

}  // namespace

AR_PatternOwner AR_pattern(const AR_CloudTexture& record, const AR_Preparation& with) {
    return std::make_unique<Cloud>(record, with);
}
AR_PatternOwner AR_pattern(const AR_SolidFractalTexture& record, const AR_Preparation& with) {
    return std::make_unique<Fractal>(record, with);
}
AR_PatternOwner AR_pattern(const AR_MarbleTexture& record, const AR_Preparation&) {
    return std::make_unique<Marble>(record);
}
AR_PatternOwner AR_pattern(const AR_VeinTexture& record, const AR_Preparation& with) {
    return std::make_unique<FlatMarble>(record, with.blur());
}
