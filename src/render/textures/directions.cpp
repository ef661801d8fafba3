// Textures that go by how a surface is turned and bent.
#include <cmath>

#include "render/textures/patterns.h"

namespace {

/// The colours of a ramp, or of the rainbow in twelve steps.
class Scale {
 public:
    // Without a texture for the ramp, at() falls back to the rainbow.
    Scale(const AR_TextureMap& ramp, const AR_Preparation& with) : m_ramp(with.textureOf(ramp)) {}

    AR_Rgba at(float place, float width, const AR_Spot& spot, AR_Rgba under) const {
        if (m_ramp) return m_ramp->at(0.5F, place, width, width, spot, under);
        constexpr float kSteps = 12, kWayOver = 0.35F, kLastHue = 330;
        const float step = std::floor(kSteps * place), behind = kSteps * place - step;
        // Each step moves the hue by 330 / 12 = 27.5 degrees within its first 35 percent and then
        // holds it. A place of 0.05 is 0.6 into step 0, so its hue is already 27.5. Ending at 330
        // keeps the top from being the same red as the bottom.
        const float hue = (step + std::min(1.0F, behind / kWayOver)) * kLastHue / kSteps;
        const std::array<float, 3> color = AR_hsv_to_rgb({hue, 1, 1});
        return {255 * color[0], 255 * color[1], 255 * color[2], place};
    }

 private:
    std::shared_ptr<const AR_PreparedTexture> m_ramp;
};

class Curvature final : public AR_Pattern {
 public:
    Curvature(const AR_CurvatureTexture& t, const AR_Preparation& with) : m_t(t), m_scale(t.ramp, with) {
        // The scale has already been made from the ramp of t, so the copy kept here needs none.
        m_t.ramp = {};
        if (m_t.min > m_t.max) m_t.min = m_t.max = 0;
    }
    AR_Rgba at(float, float, float width, const AR_Spot& spot, AR_Rgba under) const override {
        const auto [smaller, larger] = spot.curvatures;
        const double share = m_t.share(smaller, larger);
        // Negated so that a NaN ends here too. Outside of the range the result is black with the
        // alpha of what lies under it.
        if (!(share >= 0 && share <= 1)) return {0, 0, 0, under[3]};
        return m_scale.at(m_t.position(smaller, larger), width, spot, under);
    }

 private:
    AR_CurvatureTexture m_t;
    Scale m_scale;
};

class Highlight final : public AR_Pattern {
 public:
    Highlight(const AR_HighlightTexture& t, const AR_Preparation& with)
        : m_angleMin(t.angleMin),
          m_range(t.angleMax - t.angleMin),
          m_axis(t.direction),
          m_scale(t.ramp, with) {
        // A zero axis would make the cross products below vanish.
        if (m_axis == qxLinear::Vector()) m_axis = -qxLinear::Vector::zAxis;
    }
    AR_Rgba at(float, float, float width, const AR_Spot& spot, AR_Rgba under) const override {
        qxLinear::Vector aside = cross(spot.eye, m_axis);
        // Compares squares, so it holds when the sine of the angle between the two is below 1e-6.
        // Should the axis lie along (1, 1, 1) as well, both products below are 0 and so is the
        // angle.
        if (aside.length2() < 1e-12 * spot.eye.length2() * m_axis.length2())  // one looks along the axis
            aside = cross(qxLinear::Vector(1, 1, 1), m_axis);
        // The second cross product is the part of the eye's direction at right angles to the axis.
        // So "along" is how far the normal faces the eye about the axis, and "across" how far it
        // turns aside.
        const double across = dot(spot.normal, aside), along = dot(spot.normal, cross(m_axis, aside));
        // A quarter turn to either side: the back of a surface looks like its front.
        const double angle =
            across == 0 && along == 0
                ? 0
                : qxLinear::toDegrees(std::atan2(along < 0 ? -across : across, std::abs(along)));
        // A range of nearly 0 takes the middle of the scale instead of dividing by it. A negative
        // range runs backwards: from 30 to -30, an angle of 15 gives -15 / -60 = 0.25.
        const float place = std::abs(m_range) < 1e-6F
                                ? 0.5F
                                : std::clamp((static_cast<float>(angle) - m_angleMin) / m_range, 0.0F, 1.0F);
        return m_scale.at(place, width, spot, under);
    }

 private:
    float m_angleMin, m_range;
    qxLinear::Vector m_axis;  ///< about it the normal is turned away from the eye
    Scale m_scale;
};

class Snow final : public AR_Pattern {
 public:
    explicit Snow(const AR_SnowTexture& t) : m_t(t) {}
    AR_Rgba at(float, float, float, const AR_Spot& spot, AR_Rgba) const override {
        // The record's second number goes with z and its third with -y, so an up of (0, 1, 0)
        // means z.
        const auto upwards = static_cast<float>(spot.normal.x() * m_t.up[0] + spot.normal.z() * m_t.up[1] -
                                                spot.normal.y() * m_t.up[2]);
        const float beyond = upwards - m_t.threshold;
        // Nothing below the threshold, then a rise that levels off at the thickness. With a
        // threshold of 0.5, a decay of 5 and a thickness of 1, a normal straight up gives 1 -
        // exp(-2.5), about 0.92. The depth is both the share of snow and the alpha.
        const float depth = beyond > 0 ? (1 - std::exp(-beyond * m_t.depthDecay)) * m_t.thickness : 0;
        AR_Rgba color = AR_mix(AR_plain(m_t.surfaceColor), AR_plain(m_t.snowColor), depth);
        color[3] = depth;
        return color;
    }

 private:
    AR_SnowTexture m_t;
};

}  // namespace

AR_PatternOwner AR_pattern(const AR_CurvatureTexture& record, const AR_Preparation& with) {
    return std::make_unique<Curvature>(record, with);
}
AR_PatternOwner AR_pattern(const AR_HighlightTexture& record, const AR_Preparation& with) {
    return std::make_unique<Highlight>(record, with);
}
AR_PatternOwner AR_pattern(const AR_SnowTexture& record, const AR_Preparation&) {
    return std::make_unique<Snow>(record);
}
