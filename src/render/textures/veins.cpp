// Marble on surfaces.
#include <cmath>

#include "render/textures/patterns.h"

namespace {

class Veins final : public AR_Pattern {
 public:
    Veins(const AR_VeinTexture& t, AR_Blur blur)
        : m_filler(AR_plain(t.fillerColor)),
          m_vein(AR_plain(t.veinColor)),
          m_half(std::clamp(double{t.veinWidth}, 0.0, 1.0)),
          m_spread(std::max(double{t.diffusion}, 0.01)),
          m_beside(1 - double{t.contrast}),
          m_blur(blur) {}

    AR_Rgba at(float, float v, float width, const AR_Spot&, AR_Rgba) const override {
        // Narrower, sums have no digits left for the difference.
        constexpr double kSharp = 1e-5;
        const double wide = std::max(double{m_blur(width)}, kSharp);
        const double share = std::isfinite(wide) ? (upTo(v + wide / 2) - upTo(v - wide / 2)) / wide : whole();
        return AR_withBrightness(AR_mix(m_filler, m_vein, float(share)));
    }

 private:
    /// How much of the vein's colour there is from its middle up to a place, which is 1 half-way to the next one.
    double fromMiddle(double place) const {
        if (place < m_half) return place;
        return m_half + m_beside * m_spread * (1 - std::exp(-(place - m_half) / m_spread));
    }
    double whole() const { return fromMiddle(1); }
    double upTo(double v) const {
        const double before = std::floor(v), part = v - before;
        return before * whole() +
               (part < 0.5 ? fromMiddle(2 * part) / 2 : whole() - fromMiddle(2 - 2 * part) / 2);
    }

    AR_Rgba m_filler, m_vein;
    double m_half, m_spread, m_beside;
    AR_Blur m_blur;
};

}  // namespace

AR_PatternOwner AR_pattern(const AR_VeinTexture& record, const AR_Preparation& with) {
    return std::make_unique<Veins>(record, with.blur());
}
