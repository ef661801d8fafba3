// A photographer's studio, as chrome shows it.
#include <cmath>

#include "render/textures/patterns.h"

namespace {

/// How much of a stretch lies in stripes that begin at each whole number.
double inStripes(double middle, double width, double blur) {
    // The length of stripe between 0 and a place. With a width of 0.25, 2.1 gives 2 * 0.25 + 0.1 =
    // 0.6 and 2.9 gives 0.75. The floor makes it right for negative places too.
    const auto upTo = [&](double place) {
        const double whole = std::floor(place);
        return whole * width + std::min(place - whole, width);
    };
    // The least blur keeps the quotient from becoming 0 / 0. For a middle of 2.25, a width of 0.25
    // and a blur of 0.5 it is (0.75 - 0.5) / 0.5 = 0.5.
    const double half = std::max(blur, 1e-9) / 2;
    return std::clamp((upTo(middle + half) - upTo(middle - half)) / (2 * half), 0.0, 1.0);
}

class Chrome final : public AR_Pattern {
 public:
    explicit Chrome(const AR_ChromeTexture& t) : m_t(t) {}

    AR_Rgba at(float, float, float, const AR_Spot& spot, AR_Rgba) const override {
        const qxLinear::Vector& d = spot.direction;
        if (d.z() > 0) return AR_withBrightness(sky(d, spot.angle));
        // From a point on or under the real floor there is no floor to be seen below. Past this
        // line, a direction that reaches the grid of a real floor starts above it, so the way in
        // floor() is positive.
        if (m_t.realFloor && d.z() <= kFloorBegins && !(spot.point.z() > m_t.floorAltitude)) return {};
        return AR_withBrightness(floor(d, spot));
    }

 private:
    static constexpr double kLightsBegin = 0.1, kFloorBegins = -0.05;

    AR_Rgba sky(const qxLinear::Vector& d, double angle) const {
        const AR_Rgba color =
            AR_mix(AR_plain(m_t.skyColor), AR_plain(m_t.zenithColor), static_cast<float>(d.z()));
        // Near the horizon the divisions by d.z() below would grow without bound, so there are no
        // lights.
        if (d.z() < kLightsBegin) return color;
        // The lights lie on a plane one unit up. The ray's way to it is 1 / d.z(), and the slant
        // stretches its footprint by as much again.
        const double blur = angle / (d.z() * d.z());
        // The product leaves light only where a stripe of each direction crosses the other, which
        // makes rectangles.
        const double light = inStripes(d.x() / d.z() * m_t.lightWidthMult + m_t.lightWidthOffset,
                                       m_t.lightWidth, blur * m_t.lightWidthMult) *
                             inStripes(-d.y() / d.z() * m_t.lightDepthMult + m_t.lightDepthOffset,
                                       m_t.lightDepth, blur * m_t.lightDepthMult);
        return AR_mix(color, AR_plain(m_t.lightColor), static_cast<float>(light));
    }
    AR_Rgba floor(const qxLinear::Vector& d, const AR_Spot& spot) const {
        const AR_Rgba color =
            AR_mix(AR_plain(m_t.horizonColor), AR_plain(m_t.floorColor), static_cast<float>(-d.z()));
        if (d.z() > kFloorBegins) return color;
        // Without a real floor, the grid lies a unit above the eye and is seen upside down.
        const qxLinear::Vector from(m_t.realFloor ? qxLinear::Vector(spot.point) : qxLinear::Vector());
        const double way = (m_t.realFloor ? m_t.floorAltitude - from.z() : 1) / d.z();
        const double blur = std::abs(way / d.z()) * spot.angle;
        // What neither set of lines covers: if they cover 0.2 and 0.5, then 0.8 * 0.5 = 0.4 keeps
        // the floor's colour and 0.6 gets the grid's.
        const double between =
            (1 - inStripes((from.x() + way * d.x()) * m_t.gridWidthMult + m_t.gridWidthOffset, m_t.gridWidth,
                           blur * m_t.gridWidthMult)) *
            (1 - inStripes(-(from.y() + way * d.y()) * m_t.gridDepthMult + m_t.gridDepthOffset, m_t.gridDepth,
                           blur * m_t.gridDepthMult));
        return AR_mix(AR_plain(m_t.gridColor), color, static_cast<float>(between));
    }

    AR_ChromeTexture m_t;
};

}  // namespace

AR_PatternOwner AR_pattern(const AR_ChromeTexture& record, const AR_Preparation&) {
    return std::make_unique<Chrome>(record);
}
