// An image cut by a mask, or by a colour in it.
#include <cmath>

#include "render/textures/solid.h"

namespace {

class Stencil final : public AR_Pattern {
 public:
    Stencil(const AR_StencilTexture& t, const AR_Preparation& with)
        : m_image(t.image, with.object),
          m_mask(t.mask, with.object),
          m_maskLevel(t.maskLevel),
          m_edgeBlend(t.edgeBlend),
          m_hasKey(t.keyMasking),
          m_showsKey(t.positiveKey),
          m_key(hsvOf(AR_plain(t.colorKey))),
          m_ranges{std::max(t.hueRange, kLeast), std::max(t.satRange, kLeast), std::max(t.valRange, kLeast)},
          m_threshold(t.threshold) {}

    AR_Rgba at(float u, float v, float width, const AR_Spot& spot, AR_Rgba under) const override {
        const AR_Rgba image = m_image.at(u, v, width, width, spot);
        const float mask = m_mask.at(u, v, width, width, spot)[3];
        // A negative level turns the mask round: at -1, a mask of 1 hides nothing and a mask of 0
        // hides everything. At +1 it is the reverse.
        float hidden = m_maskLevel * (m_maskLevel < 0 ? mask - 1 : mask);
        if (m_hasKey) hidden += likeness(image);
        hidden = std::min(hidden, 1.0F);
        // Repeats with each tile: the product is 1 in the middle and falls to 0 at any edge, where
        // only what lies under is left.
        if (m_edgeBlend > 0) hidden += 1 - inside(u) * inside(v);
        return AR_mix(image, under, std::clamp(hidden, 0.0F, 1.0F));
    }

 private:
    static constexpr float kLeast = 0.004F;

    static AR_Hsv hsvOf(const AR_Rgba& c) { return AR_rgb_to_hsv(c[0] / 255, c[1] / 255, c[2] / 255); }
    float inside(float place) const {
        return AR_fade(1 - std::abs(2 * (place - std::floor(place)) - 1), m_edgeBlend);
    }
    /// With the key's colour: 1 for the same, 0 beyond the ranges.
    float likeness(const AR_Rgba& image) const {
        const AR_Hsv own = hsvOf(image);
        // Hue is a circle, so the shorter way round counts. Hues 350 and 10 differ by 340, which
        // is 1.89 here; 2 minus that is 0.11, or 20 degrees.
        const float away = std::abs(own.hue - m_key.hue) / 180;
        const auto near = [](float difference, float range) {
            return 1 - std::min(1.0F, difference / range);
        };
        const float alike = near(std::min(away, 2 - away), m_ranges[0]) *
                            near(std::abs(own.saturation - m_key.saturation), m_ranges[1]) *
                            near(std::abs(own.value - m_key.value), m_ranges[2]);
        // The threshold is the likeness that already counts as full: 0.3 with a threshold of 0.5
        // becomes 0.6. Without a threshold, the slightest likeness counts as 1, which makes a hard
        // cut.
        const float sharp = m_threshold > 0 ? std::min(1.0F, alike / m_threshold) : float(alike > 0);
        // The result is how much gets hidden, so a key that is to be shown needs the complement.
        return m_showsKey ? 1 - sharp : sharp;
    }

    AR_PreparedMap m_image, m_mask;
    float m_maskLevel, m_edgeBlend;
    bool m_hasKey, m_showsKey;
    AR_Hsv m_key;
    std::array<float, 3> m_ranges;
    float m_threshold;
};

}  // namespace

AR_PatternOwner AR_pattern(const AR_StencilTexture& record, const AR_Preparation& with) {
    return std::make_unique<Stencil>(record, with);
}
