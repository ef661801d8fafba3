// Lights that fill a shape, and light nothing beyond it.
#include <cmath>
#include <numbers>
#include <optional>

#include "render/lights/preparation.h"

using qxLinear::AffineMatrix, qxLinear::Point, qxLinear::Vector;

namespace {

constexpr double kPi = std::numbers::pi;

/// A place in the shape, whose box goes from -1 to 1 each way.
struct Inside {
    Vector inward;                   ///< to the shape's middle, or to its axis
    Vector down = {0, -1, 0};        ///< along the shape
    double outerness = 0;            ///< 0 in the middle, 1 where the light ends
    std::optional<double> rim = {};  ///< likewise across cylinders and cones, which alone have one
    float u = 0, v = 0;              ///< of the light's picture
};

// What has no length comes back as zero; `shine` takes a zero way as light from all around.
Vector unit(Vector v) {
    return v.normalize() ? v : Vector();
}

/// What is left of the light on its way out. Negative exponents let it grow instead.
double faded(double outerness, double start, double exponent) {
    // With a start of 0.5 and an exponent of 2, an outerness of 0.75 leaves (1 - 0.25 / 0.5)
    // squared, which is 0.25. An exponent of -1 from 0 leaves 0.75 there, and more further out.
    // The maximum with 0 keeps `pow` from a negative base.
    if (exponent == 0) return 1;
    const double out = exponent < 0 ? 1 - outerness : outerness;
    if (!(out > start)) return 1;
    return start < 1 ? std::pow(std::max(0.0, 1 - (out - start) / (1 - start)), std::abs(exponent)) : 0;
}

class VolumeLamp final : public AR_Lamp {
 public:
    VolumeLamp(const AR_LampPreparation& with, const AffineMatrix& toShape)
        : m_color(with.color), m_shape(with.look.volume), m_toWorld(with.toWorld), m_toShape(toShape) {
        // With all three weights 0 `wayIn` would have no direction anywhere, so the light then
        // comes from the middle.
        if (m_shape.concentric == 0 && m_shape.directional == 0 && m_shape.radial == 0)
            m_shape.concentric = 1;
    }

    AR_Shine shine(const AR_LitPlace& place) const override {
        const Point at = place.point * m_toShape;
        // The box test is needed besides `enter`: cylinders, for one, check only their radius and
        // not their height.
        for (int i = 0; i < 3; ++i)
            if (!(std::abs(at[i]) <= 1)) return {};
        const std::optional<Inside> inside = enter(at);
        if (!inside) return {};

        const Vector way = wayIn(*inside);
        // In its very middle the light comes from all around.
        const bool hasCosine = place.normal != Vector() && way != Vector();
        const double cosine = hasCosine ? dot(place.normal, way) : 1;
        // Directionality sets how much the angle matters: 0 lights all sides alike, 1 follows the
        // cosine, and 2 gives 2 * cosine - 1, which ends at 60 degrees. The cosine is thus in the
        // colour already, which is why `diffuse` is 1 below.
        const double share = (1 + (cosine - 1) * m_shape.directionality) *
                             faded(inside->outerness, m_shape.decayStart, m_shape.decay) *
                             (inside->rim ? faded(*inside->rim, m_shape.dropoffStart, m_shape.dropoff) : 1);
        if (!(share > 0)) return {};
        return {.kind = AR_Shine::Kind::Direct,
                .hasHighlight = m_shape.specular,
                .color = AR_scaled(m_color.at(inside->u, inside->v, place), share),
                .diffuse = 1,
                .cosine = static_cast<float>(cosine),
                .way = way};
    }

    // Draws points evenly from the box until one lies in the shape, so starting places are spread
    // evenly through it. Some shapes refuse every point, such as a torus whose tube has no radius;
    // after the last try the beam starts from the light's origin, without a direction.
    AR_Beam beam(const AR_Random& random) const override {
        // Thin shapes fill little of their box.
        constexpr int kMostTries = 10000;
        Point at;
        std::optional<Inside> inside;
        for (int i = 0; i < kMostTries && !inside; ++i) {
            at = Point(2 * random() - 1, 2 * random() - 1, 2 * random() - 1);
            inside = enter(at);
        }
        if (!inside) return {.from = m_toWorld.translation()};
        return {.from = at * m_toWorld, .way = -wayIn(*inside), .u = inside->u, .v = inside->v};
    }

 private:
    /// Of length 1, or 0 in the very middle.
    Vector wayIn(const Inside& inside) const {
        // The weights mix light from the middle, along the shape and around it. The length is set
        // only after the change to world space, as the matrix may scale.
        Vector toLight = inside.inward * m_shape.concentric + inside.down * m_shape.directional;
        if (m_shape.radial != 0) toLight += cross(inside.inward, inside.down) * m_shape.radial;
        return unit(toLight * m_toWorld);
    }
    std::optional<Inside> enter(const Point& at) const {
        // Turns run from -180 to 180 degrees, so an arc of 90 keeps those from -180 to -90. Boxes
        // ignore the arc, and points on the axis pass because they have no turn.
        if (m_shape.shape != 0 && m_shape.arc < 360 && (at[0] != 0 || at[2] != 0) &&
            turnOf(at) > (m_shape.arc - 180) * kPi / 180)
            return {};
        switch (m_shape.shape) {
            case 0:
                return enterBox(at);
            case 1:
                return enterSphere(at);
            case 2:
                return enterCylinder(at);
            case 3:
                return enterCone(at);
            default:
                return enterTorus(at);
        }
    }
    // 0 towards negative z and half a turn towards positive z, where the picture's seam lies:
    // `aroundAxis` gives 0.5 for the one, and 0 or 1 for the other.
    static double turnOf(const Point& at) { return std::atan2(-at[0], -at[2]); }
    static float aroundAxis(const Point& at) { return static_cast<float>(turnOf(at) / (2 * kPi) + 0.5); }

    static Inside enterBox(const Point& at) {
        // Each way contributes 1 in the middle, 0.5 halfway out and 0 at the face. Halfway out in
        // x alone the outerness is 0.5, in x and y together 0.75, and on any face 1.
        double depth = 1;
        for (int i = 0; i < 3; ++i) depth *= (1 + std::cos(at[i] * kPi)) / 2;
        return {.inward = unit(-Vector(at)),
                .outerness = 1 - depth,
                .u = static_cast<float>((at[0] + 1) / 2),
                .v = static_cast<float>((at[2] + 1) / 2)};
    }
    static std::optional<Inside> enterSphere(const Point& at) {
        const double radius = Vector(at).length();
        if (radius > 1) return {};
        return Inside{.inward = unit(-Vector(at)),
                      .outerness = radius,
                      .u = aroundAxis(at),
                      .v = static_cast<float>(std::atan2(at[1], std::hypot(at[0], at[2])) / kPi + 0.5)};
    }
    // Here `outerness` measures along the axis and `rim` across it, so decay works towards both
    // ends and dropoff towards the wall.
    static std::optional<Inside> enterCylinder(const Point& at) {
        const double radius = std::hypot(at[0], at[2]);
        if (radius > 1) return {};
        return Inside{.inward = unit({-at[0], 0, -at[2]}),
                      .outerness = std::abs(at[1]),
                      .rim = radius,
                      .u = aroundAxis(at),
                      .v = static_cast<float>((at[1] + 1) / 2)};
    }
    /// Its narrow end is in the middle of the box, the wide one at the top.
    std::optional<Inside> enterCone(const Point& at) const {
        const double radius = std::hypot(at[0], at[2]), end = m_shape.coneEndRadius;
        // The radius at this height: with an end radius of 0.2 it is 0.6 halfway up and 1 at the
        // top. An end radius of 0 makes it 0 at the tip, which is refused below because `widest`
        // divides.
        const double widest = (1 - at[1]) * end + at[1];
        if (at[1] < 0 || !(radius <= widest) || !(widest > 0)) return {};
        // `down` follows the slope to the matching point of the narrow end. In that cone a point
        // at x 0.3 and height 0.5 heads for x 0.3 * 0.2 / 0.6 = 0.1 at height 0.
        return Inside{.inward = unit({-at[0], 0, -at[2]}),
                      .down = unit({end * at[0] / widest - at[0], -at[1], end * at[2] / widest - at[2]}),
                      .outerness = at[1],
                      .rim = radius / widest,
                      .u = static_cast<float>((widest + at[0]) / (2 * widest)),
                      .v = static_cast<float>((widest + at[2]) / (2 * widest))};
    }
    std::optional<Inside> enterTorus(const Point& at) const {
        constexpr double kRing = 0.5;
        const double tube = m_shape.torusRadius, radius = std::max(std::hypot(at[0], at[2]), 1e-6);
        // From the place to the ring of radius 0.5 that runs through the tube's middle. At (0.7,
        // 0, 0) that is -0.2 in x, so a tube radius of 0.4 gives an outerness of 0.5. `down` below
        // runs along the ring.
        const Vector toRing{kRing * at[0] / radius - at[0], -at[1], kRing * at[2] / radius - at[2]};
        if (!(tube > 0) || !(toRing.length() <= tube)) return {};
        return Inside{.inward = unit(toRing),
                      .down = {-at[2] / radius, 0, at[0] / radius},
                      .outerness = toRing.length() / tube,
                      .u = aroundAxis(at),
                      .v = static_cast<float>((tube + at[1]) / (2 * tube))};
    }

    AR_LampColor m_color;
    AR_VolumeLight m_shape;
    AffineMatrix m_toWorld, m_toShape;
};

}  // namespace

AR_LampOwner AR_volume_lamp(const AR_LampPreparation& with) {
    // A matrix that flattens the shape has no inverse, and places couldn't be brought into the
    // box. The answer is null then, so callers have to check for it.
    const std::optional<AffineMatrix> toShape = with.toWorld.inverse();
    return toShape ? std::make_unique<VolumeLamp>(with, *toShape) : nullptr;
}
