// Lights that shine from one place, or from far away.
#include <algorithm>
#include <cmath>
#include <numbers>

#include "render/lights/depth_map.h"
#include "render/lights/preparation.h"
#include "render/lights/shadows.h"
#include "render/meshes/seen.h"

using qxLinear::Point, qxLinear::Vector;

namespace {

/// Half of all lights are, and cost next to nothing.
bool isBehind(const Vector& way, const AR_LitPlace& place) {
    // Only the sign counts, so `way` may still have any length. A place without a normal is never
    // behind.
    return dot(place.normal, way) < 0 && place.translucence == 0;
}

/// Of a light that way.
AR_Shine cameFrom(const Vector& way, const AR_LitPlace& place, const std::array<float, 3>& color,
                  double share) {
    // The cosine's sign picks the kind: 0.5 gives direct light with a highlight and a diffuse
    // share of 0.5, while -0.5 reaches only translucent places, as light from behind with no
    // diffuse share. A place without a normal counts as facing the light.
    const double cosine = place.normal == Vector() ? 1 : dot(place.normal, way);
    const bool isDirect = cosine > 0;
    if (!isDirect && place.translucence == 0) return {};
    return {.kind = isDirect ? AR_Shine::Kind::Direct : AR_Shine::Kind::Behind,
            .hasHighlight = isDirect,
            .color = AR_scaled(color, share),
            .diffuse = isDirect ? static_cast<float>(cosine) : 0,
            .cosine = static_cast<float>(cosine),
            .way = way};
}

/// Makes it 1 long, and answers how long it was. What is in the light itself has no way to it.
double distanceAlong(Vector& way) {
    const double length = way.length();
    if (length > 0) way *= 1 / length;
    return length;
}

class PointLamp final : public AR_Lamp {
 public:
    explicit PointLamp(const AR_LampPreparation& with)
        : m_color(with.color), m_place(with.toWorld.translation()), m_decay(with.look.decay) {}

    AR_Shine shine(const AR_LitPlace& place) const override {
        Vector way = m_place - place.point;
        // Tested before the square root and the colour lookup, which places turned away can do
        // without.
        if (isBehind(way, place)) return {};
        const double distance = distanceAlong(way);
        return cameFrom(way, place, m_color.around(place, 2), AR_decayed(m_decay, distance));
    }

    AR_Beam beam(const AR_Random& random) const override {
        return AR_beam_around(m_place, AR_random_way(random));
    }

 private:
    AR_LampColor m_color;
    Point m_place;
    int m_decay;
};

class DirectionalLamp final : public AR_Lamp {
 public:
    explicit DirectionalLamp(const AR_LampPreparation& with)
        : m_color(with.color), m_place(with.toWorld.translation()), m_way(with.toWorld.axis(2)) {
        // The axis carries the matrix's scale, which would otherwise get into each cosine. It
        // points towards the light, so beams run against it.
        m_way.normalize();
    }
    AR_Shine shine(const AR_LitPlace& place) const override {
        return cameFrom(m_way, place, m_color.across(place), 1);
    }

    AR_Beam beam(const AR_Random&) const override {
        return {.from = m_place,
                .way = -m_way,
                .u = static_cast<float>(m_place[0]),
                .v = static_cast<float>(m_place[1])};
    }

 private:
    AR_LampColor m_color;
    Point m_place;
    Vector m_way;
};

class AmbientLamp final : public AR_Lamp {
 public:
    explicit AmbientLamp(const AR_LampPreparation& with)
        : m_color(with.color), m_place(with.toWorld.translation()), m_shade(with.look.ambientShade) {}

    AR_Shine shine(const AR_LitPlace& place) const override {
        Vector way = m_place - place.point;
        distanceAlong(way);
        const double cosine = place.normal == Vector() ? 1 : dot(place.normal, way);
        // Blends between even light and the plain cosine. With a shade of 0 each place gets 1;
        // with 0.5, a place seen edge-on gets 0.5 and one turned fully away gets 0. The distance
        // plays no part here, so there is no decay.
        const double share = 1 + (cosine - 1) * m_shade;
        if (!(share > 0)) return {};
        return {.kind = AR_Shine::Kind::Ambient,
                .color = AR_scaled(m_color.around(place, 2), share),
                .cosine = static_cast<float>(cosine),
                .way = way};
    }

    AR_Beam beam(const AR_Random& random) const override {
        return AR_beam_around(m_place, AR_random_way(random));
    }

 private:
    AR_LampColor m_color;
    Point m_place;
    double m_shade;  ///< how much less gets what is turned away
};

class SpotLamp final : public AR_Lamp {
 public:
    // Sets up the cone, then the picture's axes, then the shadows; each step uses what the one
    // before has worked out. `m_back` points from the target to the lamp, so its dot product with
    // a place's way to the lamp is the cosine of the angle off the axis.
    explicit SpotLamp(const AR_LampPreparation& with)
        : m_color(with.color),
          m_place(with.toWorld.translation()),
          m_back(m_place - with.target),
          m_decay(with.look.decay),
          m_dropoff(std::max(0.0F, with.look.spot.dropoff)) {
        // A target in the lamp's own place gives no direction, so the lamp then looks down the
        // world's z axis.
        if (!m_back.normalize()) m_back = {0, 0, 1};
        // The limits hold up later divisions: from 2 degrees `m_reach` stays above 0, and up to
        // 179 its tangent is finite and `m_edge` above 0.
        const double spread = std::clamp<double>(with.look.spot.spread, 2, 179);
        const double penumbra = with.look.spot.penumbra;
        constexpr double kHardEdge = 0.001;  // degrees
        // A positive penumbra lies outside the spread, a negative one inside it. A spread of 40
        // with a penumbra of 5 is fully lit up to 20 degrees off the axis and dark from 25; with
        // -5 it is fully lit up to 15 and dark from 20.
        const double other =
            std::abs(penumbra) > kHardEdge ? std::clamp(spread + 2 * penumbra, 0.0, 179.0) : spread;
        m_edge = cosineOfHalf(std::max(spread, other));
        m_fullyLit = cosineOfHalf(std::min(spread, other));

        m_right = cross(with.above - m_place, m_back);
        // Happens when the point above lies in line with the axis; any direction across it will do
        // then.
        if (!m_right.normalize()) m_right = m_back.orthogonalVector();
        m_up = cross(m_back, m_right);
        m_reach = std::tan(qxLinear::toRadians(std::max(spread, other) / 2));
        // Scaled so that, after division by `inward`, the picture's edge lies at 1. `view` and
        // `beam` have to undo this where they need unit axes.
        m_right /= m_reach, m_up /= m_reach;

        // What follows is read only once `m_depths` has been found set, so a lamp without shadows
        // can leave it at its defaults.
        if (!with.shadows) return;
        m_depths = with.shadows;
        m_shadows = {.width = m_depths->side,
                     .height = m_depths->side,
                     .depths = m_depths->depths,
                     .minBias = double{with.look.spot.minDepth},
                     .maxBias = double{with.look.spot.blendOffset},
                     .edgeQuality = double{with.look.spot.edgeQuality}};
        for (size_t i = 0; i < 3; ++i) m_inShadow[i] = with.look.shadowColor[i] / 255;
    }

    AR_Shine shine(const AR_LitPlace& place) const override {
        Vector way = m_place - place.point;
        const double distance = distanceAlong(way);
        const double inward = dot(m_back, way);
        // Past this line `inward` is above 0, which `slide` and `shadeAt` need because they divide
        // by it. A place at the lamp itself has `inward` 0 and ends here.
        if (!(inward > m_edge)) return {};
        double share = AR_decayed(m_decay, distance);
        if (m_dropoff > 0) share *= std::pow(inward, m_dropoff);
        // Fades linearly in the cosine: between an edge of 0.906 and full light at 0.940, a cosine
        // of 0.923 leaves half. With a hard edge both are equal, so what passed the test above
        // never gets to this division by 0.
        if (inward < m_fullyLit) share *= (inward - m_edge) / (m_fullyLit - m_edge);
        if (!m_depths) return cameFrom(way, place, slide(way, inward, place), share);

        if (isBehind(way, place)) return {};
        // The shade comes before the colour because its depth tells `slide` how much to blur the
        // picture.
        const AR_Shade shade = shadeAt(way, inward, distance, place);
        const std::array<float, 3> color = slide(way, inward, place, float(shade.depth)),
                                   passes = passing(shade);
        if (std::ranges::max(passes) < 0.001F) return {};
        return cameFrom(way, place, {color[0] * passes[0], color[1] * passes[1], color[2] * passes[2]},
                        share);
    }

    // Pairs the lamp's plain colour with what the shadows leave of it. Decay, dropoff and the
    // picture stay out of both. Outside the cone, or on the far side of an opaque place, the two
    // are equal, so the missing light doesn't count as shadow.
    AR_Caught caught(const AR_LitPlace& place) const override {
        if (!m_depths) return {};
        const std::array<float, 3> whole = m_color.plain();
        Vector way = m_place - place.point;
        const double distance = distanceAlong(way), inward = dot(m_back, way);
        if (isBehind(way, place) || !(inward > m_edge)) return {whole, whole};
        const std::array<float, 3> passes = passing(shadeAt(way, inward, distance, place));
        return {whole, {whole[0] * passes[0], whole[1] * passes[1], whole[2] * passes[2]}};
    }

    std::optional<AR_View> view() const override {
        AR_View view{.farClip = 1e9, .reach = {m_reach, m_reach}};
        qxLinear::AffineMatrix frame;
        // The axes go back to length 1, so that distances in the view are those of the world.
        // `m_back` is the third, which makes the light look down its negative z, as `DepthPicture`
        // expects of its rays.
        const Vector axes[] = {m_right * m_reach, m_up * m_reach, m_back, Vector(m_place)};
        for (int i = 0; i < 4; ++i)
            for (int k = 0; k < 3; ++k) frame[i][k] = axes[i][k];
        if (const auto inverse = frame.inverse()) view.fromWorld = *inverse;
        return view;
    }

    AR_Beam beam(const AR_Random& random) const override {
        // Each angle from the axis is as likely as another.
        const double angle = random() * std::acos(m_edge), turn = 2 * std::numbers::pi * random();
        // The stored axes are divided by `m_reach`; at length 1 they make `way` a unit vector too,
        // as the squares of sine and cosine add up to 1.
        Vector right = m_right, up = m_up;
        right.normalize(), up.normalize();
        const double x = std::sin(angle) * std::cos(turn), y = std::sin(angle) * std::sin(turn);
        return {.from = m_place,
                .way = right * x + up * y - m_back * std::cos(angle),
                .u = static_cast<float>((x + 1) / 2),
                .v = static_cast<float>((y + 1) / 2)};
    }

 private:
    static double cosineOfHalf(double degrees) { return std::cos(qxLinear::toRadians(degrees / 2)); }

    /// The picture fills the square around the cone, as one sees it from the light. Light that was scattered blurs it.
    std::array<float, 3> slide(const Vector& way, double inward, const AR_LitPlace& place,
                               float scattered = 0) const {
        // `way` runs from the place to the lamp, hence the minus: a place on the axis reads the
        // picture at 0.5, one at the right edge at (1 + 1) / 2 = 1.
        return m_color.at(static_cast<float>((1 - dot(way, m_right) / inward) / 2),
                          static_cast<float>((1 - dot(way, m_up) / inward) / 2), place, scattered);
    }

    // Looks up the place in coordinates from -1 to 1, the same that `DepthPicture` spreads over
    // its pixels. The translucence handed on grows as the surface turns away: 0.5 with a cosine of
    // 0.2 gives 0.4, and all of 0.5 from edge-on onwards.
    AR_Shade shadeAt(const Vector& way, double inward, double distance, const AR_LitPlace& place) const {
        const double cosine = std::max(dot(place.normal, way), 0.0);
        const double translucence = place.normal == Vector() ? 0 : (1 - cosine) * place.translucence;
        return AR_shade_from(m_shadows, -dot(way, m_right) / inward, -dot(way, m_up) / inward, distance,
                             translucence);
    }
    /// Shadows can have a colour.
    std::array<float, 3> passing(const AR_Shade& shade) const {
        // Goes from 1 in full light to `m_inShadow` in full shadow: half shadowed with 0.2 left
        // there, 1 + 0.5 * (0.2 - 1) = 0.6 passes.
        const auto shadowed = static_cast<float>(shade.shadowed);
        std::array<float, 3> passes;
        for (size_t i = 0; i < 3; ++i) passes[i] = 1 + shadowed * (m_inShadow[i] - 1);
        return passes;
    }

    AR_LampColor m_color;
    Point m_place;
    Vector m_back;         ///< from what it looks at
    Vector m_right, m_up;  ///< as long as 1 is on the picture
    int m_decay;
    double m_dropoff;
    double m_edge, m_fullyLit;                         ///< cosines of the two cones
    double m_reach;                                    ///< of the wider one, for each unit of distance
    std::shared_ptr<const AR_ShadowPicture> m_depths;  ///< null for a light that casts no shadows
    AR_DepthMap m_shadows;
    std::array<float, 3> m_inShadow{};  ///< the share of the light that is left there
};

}  // namespace

AR_LampOwner AR_point_lamp(const AR_LampPreparation& with) {
    return std::make_unique<PointLamp>(with);
}
AR_LampOwner AR_directional_lamp(const AR_LampPreparation& with) {
    return std::make_unique<DirectionalLamp>(with);
}
AR_LampOwner AR_ambient_lamp(const AR_LampPreparation& with) {
    return std::make_unique<AmbientLamp>(with);
}
AR_LampOwner AR_spot_lamp(const AR_LampPreparation& with) {
    return std::make_unique<SpotLamp>(with);
}
