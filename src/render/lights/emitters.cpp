// What lights give off, beam by beam.
#include <cmath>
#include <numbers>

#include "render/lights/preparation.h"

using qxLinear::Point, qxLinear::Vector;

Vector AR_random_way(const AR_Random& random) {
    const double height = 2 * random() - 1, turn = 2 * std::numbers::pi * random();
    const double aside = std::sqrt(std::max(0.0, 1 - height * height));
    return {aside * std::cos(turn), aside * std::sin(turn), height};
}

AR_Beam AR_beam_around(const Point& from, const Vector& way) {
    constexpr double kPi = std::numbers::pi;
    return {.from = from,
            .way = way,
            .u = static_cast<float>(std::atan2(way[0], way[2]) / (2 * kPi) + 0.5),
            .v = static_cast<float>(std::atan2(way[1], std::hypot(way[0], way[2])) / kPi + 0.5)};
}

struct AR_Emitter::Maps {
    explicit Maps(const AR_Emission& emission) : amount(emission.particlesPerSecond), speed(emission.speed) {
        if (emission.motion == AR_ParticleMotion::Hair) strength = AR_PreparedMap(emission.blobMap);
    }
    static std::optional<float> read(const AR_PreparedMap& map, const AR_Beam& beam) {
        if (!map.texture) return {};
        constexpr float kWidth = 0.001F;
        return map.at(beam.u, beam.v, kWidth, kWidth, {.point = beam.from, .normal = beam.way})[3];
    }
    AR_PreparedMap amount, speed, strength;
};

AR_Emitter::AR_Emitter(const AR_LightInfo& light)
    : m_lamp(AR_prepare(light, nullptr)),
      m_maps(m_lamp ? std::make_unique<Maps>(light.look->emission) : nullptr) {}
AR_Emitter::~AR_Emitter() = default;

std::optional<AR_Beam> AR_Emitter::draw(const AR_Random& random) const {
    if (!m_lamp) return {};
    AR_Beam beam = m_lamp->beam(random);
    if (const auto amount = Maps::read(m_maps->amount, beam); amount && random() > double{*amount}) return {};
    const AR_Beam at = beam;
    if (const auto speed = Maps::read(m_maps->speed, at)) beam.way *= double{*speed};
    if (const auto strength = Maps::read(m_maps->strength, at)) beam.strength = *strength;
    return beam;
}
