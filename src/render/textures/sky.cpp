// The sky as sun, air and dust make it, with clouds below and a floor to stand on.
#include <cmath>
#include <numbers>

#include "render/textures/patterns.h"

namespace {

using qxLinear::Vector;
using Light = std::array<double, 3>;  ///< of each colour, 1 where it is usual

constexpr double kNoLight = 20;  // how often light is weakened to a third until nothing is left

// The share of light that is left: 1 for a depth of 0, 0.37 for 1, and no less than about 2e-9. A
// negative depth gives more than 1, which `scattered` makes use of.
double passing(double depth) {
    return std::exp(-std::min(kNoLight, depth));
}

/// Lengths are those of the atmosphere, y is up, and the eye is on top of the planet.
class Sky final : public AR_Pattern {
 public:
    // The lower limits keep the thickness and the height of the clouds above 0, as both are
    // divided by later.
    Sky(const AR_SkyTexture& t, const AR_Preparation& with)
        : m_t(t),
          m_floor(t.hasFloor ? t.floor : AR_ColorMap(), with.object),
          m_clouds(with.textureOf(t.cloud)),
          m_thickness(std::max(t.skyThickness, 1e-4F)),
          m_radius(std::max(4.0, m_thickness * t.skyRadius)),
          m_cloudHeight(std::max(0.01F, t.cloudAltitude) * m_thickness) {
        // `m_floor` and `m_clouds` hold these in prepared form, so the copied record keeps just
        // its numbers.
        m_t.floor = {}, m_t.cloud = {};
        const double elevation = qxLinear::toRadians(t.sunElevation),
                     azimuth = qxLinear::toRadians(t.sunAzimuth);
        // With y up: at an elevation of 0, an azimuth of 0 points to -z and one of 90 degrees to
        // +x.
        m_toSun = {std::sin(azimuth) * std::cos(elevation), std::sin(elevation),
                   -std::cos(azimuth) * std::cos(elevation)};
        const double below = m_thickness / (m_thickness - 2 * kFloor);
        // Blue is taken away the most and red the least, so that light on long ways through the
        // air turns red.
        m_haze = {(0.61 * t.dustDensity + 0.37 * t.airDensity) * below,
                  (0.68 * t.dustDensity + 0.47 * t.airDensity) * below,
                  (t.dustDensity + t.airDensity) * below};
        m_sunSize = qxLinear::toRadians(t.sunSize);
    }

    AR_Rgba at(float, float, float, const AR_Spot& spot, AR_Rgba) const override {
        // The world has z up, the sky has y up: the world's y becomes -z.
        Vector d(spot.direction.x(), spot.direction.z(), -spot.direction.y());
        // Without a floor the lower half mirrors the upper one, and the branch below is never
        // entered.
        if (!m_t.hasFloor) d[1] = std::abs(d.y());
        if (d.y() < 0) {
            // Cuts the ray with the planet's sphere. `along` is how far the ray goes until it is
            // nearest to the centre. With a radius of 120 and a height of 1, straight down gives
            // along = 121, square = 14641 - 241 = 14400, and a way of 121 - 120 = 1. If `square`
            // isn't positive, the ray passes over the horizon and meets the sky.
            const double height = spot.point.z() - kFloor, away = m_radius + height, along = -d.y() * away;
            const double square = along * along - height * (away + m_radius);
            // Seen from on or under the floor, the ground is plain red.
            if (square > 0 && height <= 0) return AR_withBrightness({255, 0, 0, 0});
            if (square > 0) return floorAt(d, spot, along - std::sqrt(square), height);
        }
        return shown(skyAt(d, spot));
    }

 private:
    // The floor's height in the world: an eye at z = 0 is 1 above it.
    static constexpr double kFloor = -1;

    static AR_Rgba shown(const Light& light) {
        return AR_withBrightness({static_cast<float>(255 * light[0]), static_cast<float>(255 * light[1]),
                                  static_cast<float>(255 * light[2]), 0});
    }
    double brightness(const AR_Color& color, size_t channel) const {
        return m_t.totalBrightness * color[channel];
    }

    /// From a place upwards to a height above the ground.
    double wayUp(const Vector& d, double height) const {
        // The ray starts on the ground, m_radius from the planet's centre, and `d` must have
        // length 1. With a radius of 100 and a height of 10, straight up gives sqrt(2100 + 10000)
        // - 100 = 10; flatter ways come out longer.
        const double rise = m_radius * d.y();
        return std::sqrt(height * (2 * m_radius + height) + rise * rise) - rise;
    }
    /// From a place to the end of the air.
    double wayToSun(const Vector& from) const {
        // `from` counts from the planet's centre. The planet doesn't block the way: with the sun
        // below the horizon `rise` is negative and the way just gets longer, which dims the light.
        // The limit of 0 keeps the root valid for rays that miss the outer sphere.
        const double rise = dot(from, m_toSun), end = m_radius + m_thickness;
        return std::sqrt(std::max(0.0, end * end - from.length2() + rise * rise)) - rise;
    }

    /// What the air between two places on the way adds to the light.
    Light scattered(float samples, double from, double to, double eyeHeight, const Vector& d) const {
        constexpr float kMostSamples = 1000;
        samples = std::min(samples, kMostSamples);
        Light light{};
        // Written this way round, the test also turns away a NaN. Between 0 and 1 sample the loop
        // doesn't run and the light stays 0.
        if (from >= to || !(samples > 0)) return light;
        const double step = (to - from) / samples;
        for (int i = 1; i <= static_cast<int>(samples); ++i) {
            // Goes from far to near and ends at or just after `from`: 4 samples between 0 and 1
            // lie at 0.75, 0.5, 0.25 and 0.
            const double way = from + (samples - i) * step;
            const double air =
                (wayToSun(Vector(0, m_radius + eyeHeight, 0) + d * way) + way - from) / m_thickness;
            // The light comes from the sun to the sample and on to `from`. Taking 1 off makes a
            // way as long as the air is thick count as undimmed.
            for (size_t c = 0; c < 3; ++c) light[c] += passing(m_haze[c] * (air - 1));
        }
        for (size_t c = 0; c < 3; ++c)
            light[c] *= brightness(m_t.skyBrightness, c) * m_haze[c] * step / m_thickness;
        return light;
    }

    Light skyAt(const Vector& d, const AR_Spot& spot) const {
        // Builds the light from far to near: the air above the clouds, the sun, the clouds, then
        // the air below them. Each layer dims what is already there, so the order must stay.
        const double toClouds = wayUp(d, m_cloudHeight);
        Light light = scattered(m_t.skySamples, toClouds, wayUp(d, m_thickness), 0, d);

        const Vector cloud = Vector(0, m_radius, 0) + d * toClouds;
        const double air = wayToSun(cloud) / m_thickness;
        Light arriving, sun;
        for (size_t c = 0; c < 3; ++c) {
            arriving[c] = passing(air * m_haze[c]);
            sun[c] = arriving[c] * brightness(m_t.sunBrightness, c);
        }
        // The sine of the angle to the sun, close to the angle itself near the disc. It would be
        // small again on the side opposite the sun, so there it is set to 1.
        const double fromSun = dot(m_toSun, d) > 0 ? cross(m_toSun, d).length() : 1;
        for (size_t c = 0; c < 3; ++c) light[c] += sun[c] * sunlight(fromSun, spot.angle, c);

        if (m_clouds) addClouds(light, d, spot, toClouds, cloud, arriving, sun, fromSun);
        // Without samples the air below the clouds neither adds light nor dims what is behind it.
        if (!(m_t.cloudSamples > 0)) return light;
        const Light below = scattered(m_t.cloudSamples, 0, toClouds, 0, d);
        for (size_t c = 0; c < 3; ++c)
            light[c] = light[c] * passing(m_haze[c] * toClouds / m_thickness) + below[c];
        return light;
    }

    /// The disc, whose edge is as wide as the sample, and the halo around it.
    double sunlight(double fromSun, double sample, size_t channel) const {
        const double outside = fromSun - m_sunSize;
        if (outside < 0) return 1;
        const double blurs = outside / std::max(1e-4, qxLinear::toRadians(m_t.sunBlur));
        const double halo =
            std::exp(-std::min(blurs * blurs, kNoLight) / 2) * brightness(m_t.sunHaloBrightness, channel);
        // Right at the edge the disc still counts fully, half a sample further out by half. A
        // sample of 0 gives a sharp edge without dividing by it.
        const double share = outside < sample ? outside / sample : 1;
        return halo * share + 1 - share;
    }

    void addClouds(Light& light, const Vector& d, const AR_Spot& spot, double toClouds, const Vector& cloud,
                   const Light& arriving, const Light& sun, double fromSun) const {
        constexpr double kScale = 0.1;
        // Places on the cloud layer are measured in its height, so that straight up lands in the
        // middle of the texture, at 0.5.
        const double scale = kScale * toClouds / m_cloudHeight, widthAcross = spot.angle * scale;
        // The flatter the view, the more of the layer a sample covers. From the full width on it
        // stays at 1, which also keeps a level view from dividing by 0.
        const double width = std::abs(d.y()) > widthAcross ? widthAcross / std::abs(d.y()) : 1;
        const auto u = static_cast<float>(scale * d.x() + 0.5), v = static_cast<float>(scale * d.z() + 0.5);
        // The texture's alpha counts as clear sky: the more of it, the fewer clouds, and from 1 on
        // none.
        const auto density = [&] {
            const AR_Spot there = {.point = {u, 1, v},
                                   .normal = {0, -1, 0},
                                   .direction = {-d.x(), d.z(), d.y()},
                                   .size = width,
                                   .angle = spot.angle};
            const auto blur = static_cast<float>(width);
            return m_clouds->at(u, v, blur, blur, there)[3] + m_t.cloudThreshold;
        }();
        if (density >= 1) return;
        // The share of light that gets through. With a density of 0.5, a `cloudDensity` of 1 and a
        // `cloudPower` of 2 it is 1 - 0.25 = 0.75. The limits keep it above 0 for the logarithm
        // below.
        const double passes =
            std::max(1e-6, 1 - std::pow(std::max(1e-6, (1.0 - density) * m_t.cloudDensity), m_t.cloudPower));
        const double stopped = 1 - passes, sunRise = dot(m_toSun, cloud) / cloud.length();
        const double haloSize = qxLinear::toRadians(m_t.cloudHaloSize);
        const double halos = haloSize > 0 ? (fromSun - m_sunSize) / haloSize : kNoLight;
        // -p * log(p) * e is greatest, namely 1, where p is 0.37: thin clouds glow around the sun,
        // while gaps and thick ones hardly do. A halo size of 0 gives `halos` 20, whose square is
        // over the limit, and so no glow.
        const double glow = halos * halos < kNoLight
                                ? std::exp(-halos * halos / 2) * -passes * std::log(passes) * std::numbers::e
                                : 0;
        for (size_t c = 0; c < 3; ++c) {
            double own = arriving[1] * brightness(m_t.cloudBrightness, c) * stopped;
            // The sun is below the horizon as seen from the cloud. `sunRise` is negative, so that
            // subtracting adds its light.
            if (sunRise < 0)
                own -= sun[c] * brightness(m_t.sunsetBrightness, c) * sunRise * stopped * stopped;
            light[c] = glow * sun[c] + passes * light[c] + own;
        }
    }

    AR_Rgba floorAt(const Vector& d, const AR_Spot& spot, double way, double height) const {
        constexpr double kScale = 0.1;
        // The texture repeats every 10 units of the world. The point's y is subtracted in v
        // because z here is the world's -y.
        const auto u = static_cast<float>(kScale * (d.x() * way + spot.point.x()) + 0.5);
        const auto v = static_cast<float>(kScale * (d.z() * way - spot.point.y()) + 0.5);
        const auto width =
            static_cast<float>(std::min(1.0, kScale * spot.angle * way / std::max(1e-9, std::abs(d.y()))));
        const AR_Spot there = {.point = {u, 0, v},
                               .normal = {0, 1, 0},
                               .direction = {-d.x(), d.z(), d.y()},
                               .size = width,
                               .angle = spot.angle};
        const AR_Rgba color = m_floor.at(u, v, width, width, there);
        // The floor still gets light from a sun just below the horizon, and goes dark when the
        // sine of its elevation reaches -0.2, about 11.5 degrees below.
        const double lit = std::max(0.0, m_toSun.y() + 0.2) * m_t.totalBrightness * 0.8;
        Light light;
        for (size_t c = 0; c < 3; ++c) light[c] = color[c] / 255 * lit;
        if (m_t.floorSamples > 0) {
            const Light air = scattered(m_t.floorSamples, 0, way, height, d);
            for (size_t c = 0; c < 3; ++c)
                light[c] = light[c] * passing(m_haze[c] * way / m_thickness) + air[c];
        }
        return shown(light);
    }

    AR_SkyTexture m_t;
    AR_PreparedMap m_floor;
    std::shared_ptr<const AR_PreparedTexture> m_clouds;
    // The thickness has to be declared first: members are initialised in this order, and the other
    // two are worked out from it.
    double m_thickness, m_radius, m_cloudHeight;
    Vector m_toSun;
    Light m_haze;  ///< how much of each colour the air takes away
    double m_sunSize;
};

}  // namespace

AR_PatternOwner AR_pattern(const AR_SkyTexture& record, const AR_Preparation& with) {
    return std::make_unique<Sky>(record, with);
}
