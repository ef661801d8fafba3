// Textures that are thrown through space onto a surface.
#include <cmath>
#include <numbers>
#include <optional>

#include "render/textures/noise.h"
#include "render/textures/solid.h"
#include "render/textures/waves.h"

namespace {

constexpr double kPi = std::numbers::pi;
using qxLinear::Point;
using qxLinear::Vector;

// The record's `type` is cast to this, so the numbers must stay as they are. A number without a
// name ends in the default branches of `shotAt` and `opennessAt`.
enum Type { Planar = 1, Spherical, Cylindrical, Ball, Cubic, Triplanar, Concentric, Camera };

// Rounds down, not towards zero, so that repeats run on evenly below 0: part(-0.25) is 0.75.
double part(double x) {
    return x - std::floor(x);
}

/// Where on the image a place lies, and how many widths of the image go into a unit of space there.
struct Shot {
    double u, v, scale;
};

// Moves the spot's point by noise, lets `shotAt` find the place on the image for it, and asks the
// image there. Everything is worked out per call from members that stay as they are, which is what
// lets threads share it.
class Projection final : public AR_SolidPattern {
 public:
    Projection(const AR_ProjectionTexture& t, const AR_Preparation& with,
               std::shared_ptr<const AR_PreparedTexture> image)
        : m_type(static_cast<Type>(t.type)),
          m_image(std::move(image)),
          m_staggers(with.texture.stagger),
          m_movesZ(t.type == Concentric || (t.image.texture && t.image.texture->isInSpace())),
          m_isAround(t.image.texture && t.image.texture->kind().form == AR_TextureForm::Environment),
          m_amplitudes{t.xAmplitude, t.yAmplitude},
          m_noise(t.noise),
          m_blur(with.blur()) {}

    AR_Rgba at(float, float, float, const AR_Spot& spot, AR_Rgba under) const override {
        if (!m_image) return under;
        const Point place = moved(spot);
        const std::optional<Shot> shot = shotAt(place, spot.normal);
        if (!shot) return under;
        const auto u = static_cast<float>(shot->u), v = static_cast<float>(shot->v);
        // The size in space becomes a width on the image. At a distance of 2 from a Spherical
        // projection's centre, a size of 0.1 covers 0.1 / (2 * pi), about 0.016, before the blur.
        const float width = m_blur(static_cast<float>(spot.size * shot->scale));
        AR_Spot there = spot;
        // An image that goes by points in space gets the place found as x and y, and keeps the
        // depth of the moved point as its z.
        there.point = {shot->u, shot->v, place.z()};
        if (m_isAround)
            there.direction = Vector(there.point) - Vector(0.5, 0.5, 0) +
                              Vector(spot.normal.x(), spot.normal.y(), -spot.normal.z() / 2);
        return m_image->at(u, v, width, width, there, under);
    }

    // Tells how little of the image shows: 1 where there is nothing of it, 0 where it covers
    // fully. The forms with a bounded body are handled here, the others by the base class.
    float opennessAt(const Point& at, bool wraps, float blend) const override {
        const Vector p(at);
        // Takes distances from the edges, positive inside. Without wrapping, a single negative one
        // is enough to show nothing. With it, the body repeats: 0.25 outside counts as 0.75 from
        // the edge. The fades multiply, so that corners fade by both edges.
        const auto shown = [&](std::initializer_list<double> fromEdges) {
            float all = 1;
            for (const double fromEdge : fromEdges) {
                if (!wraps && fromEdge < 0) return 0.0F;
                if (blend > 0) all *= AR_fade(fromEdge < 0 ? part(fromEdge) : fromEdge, blend);
            }
            return all;
        };
        const double aside = std::hypot(p.x(), p.z());
        switch (m_type) {
            case Spherical:
            case Ball:
                return 1 - shown({1 - p.length()});
            case Cylindrical:
                // The body has a radius of 1 and reaches from y = -0.5 to 0.5, the same heights
                // that `shotAt` spreads over v from 0 to 1.
                return 1 - shown({1 - 2 * std::abs(p.y()), 1 - aside});
            case Cubic:
                return 1 - shown({1 - std::abs(p.x()), 1 - std::abs(p.y()), 1 - std::abs(p.z())});
            case Camera:
                return 0;  // what it doesn't see isn't coloured
            default:
                return AR_SolidPattern::opennessAt(at, wraps, blend);
        }
    }

 private:
    Point moved(const AR_Spot& spot) const {
        // Without amplitudes the noise couldn't move anything, so it isn't worked out.
        if (m_amplitudes[0] == 0 && m_amplitudes[1] == 0) return spot.point;
        const double levels = m_noise.levels(spot.size * m_noise.finest());
        const float first = m_noise.moved(spot.point, levels, 0) * m_noise.damping();
        const float second = m_noise.moved(spot.point, levels, 0.5) * m_noise.damping();
        return spot.point + Vector(m_amplitudes[0] * first, m_amplitudes[1] * second,
                                   m_movesZ ? m_amplitudes[0] * second : 0);
    }

    std::optional<Shot> shotAt(const Point& at, const Vector& normal) const {
        double x = at.x(), y = at.y(), z = at.z();
        // At the origin `apart` is 1 instead of 0, because the cases below divide by it.
        const double length = Vector(at).length(), apart = length > 0 ? length : 1;
        // A turn about the y axis: 0.5 towards +z, 0.75 towards +x, 0.25 towards -x, with the seam
        // at -z. On the axis it is fixed at 0.5, as `atan2` would give half a turn for some signs
        // of zero.
        const double around = x == 0 && z == 0 ? 0.5 : std::atan2(x, z) / (2 * kPi) + 0.5;
        const bool isShifted = m_staggers && std::abs(static_cast<int64_t>(y)) % 2 == 1;
        switch (m_type) {
            case Spherical:
                // Half a circle at this distance is pi * `apart` long and takes the whole height
                // of the image, hence the scale.
                return Shot{around, std::atan2(y, std::hypot(x, z)) / kPi + 0.5, 1 / (kPi * apart)};
            case Cylindrical:
                return Shot{around, y + 0.5, 1};
            case Ball: {
                // The direction halfway between the point's and +z, as on a mirroring ball: +z
                // lands in the middle, +x at u = 0.854. Straight towards -z the two cancel out and
                // nothing is left to normalise.
                Vector half(x / apart, y / apart, z / apart + 1);
                if (!half.normalize()) half = {};
                return Shot{(half.x() + 1) / 2, (half.y() + 1) / 2, 1 / (4 * apart)};
            }
            case Cubic: {
                // Dividing by the largest coordinate puts the point on a face of a cube. For (2,
                // 1, 0.5), `half` is 0.25 and x is the largest, so that u = 0.625 and v = 0.75. At
                // the origin `half` is 0, which gives the middle. Comparing for equality is exact
                // here, as `most` is one of the three values.
                const double most = std::max({std::abs(x), std::abs(y), std::abs(z)});
                const double half = most > 0 ? 0.5 / most : 0;
                const auto place = [&](double first, double second) {
                    return Shot{half * first + 0.5, half * second + 0.5, half};
                };
                return std::abs(y) == most ? place(x, z) : std::abs(x) == most ? place(z, y) : place(x, y);
            }
            // The normal picks the plane, not the point. Ties go to the last line, the plane of x
            // and y.
            case Triplanar: {
                const double nx = std::abs(normal.x()), ny = std::abs(normal.y()), nz = std::abs(normal.z());
                if (ny > nx && ny > nz) return Shot{x, z, 1};
                if (nx > ny && nx > nz) return Shot{z, y, 1};
                return Shot{x, y, 1};
            }
            case Camera: {
                // The view goes along -z. Points behind the eye or too near its plane would divide
                // by about 0, and surfaces turned away get nothing either. `at` then answers with
                // what lies below.
                if (z > -1e-6 || normal.z() < 0) return std::nullopt;
                // A point (1, 0.5, -2) lands at u = 0.5 and v = 0.25, and a unit of space there
                // covers half of the image.
                const Shot seen{-x / z, -y / z, -1 / z};
                const bool isSeen = seen.u >= 0 && seen.u <= 1 && seen.v >= 0 && seen.v <= 1;
                return isSeen ? std::optional(seen) : std::nullopt;
            }
            case Planar:
                return Shot{x + (isShifted ? 0.5 : 0), y, 1};
            default:
                break;
        }
        // Concentric ends here. Whole parts of the coordinates go into the noise, so that u is the
        // same throughout a cube, while v follows the place within it.
        if (isShifted) x += 0.5, z += 0.5;
        // A colour for each cube, which begins and ends in that of the image's lower edge.
        const auto hump = [](double place) { return AR_wave(static_cast<float>(part(place) / 2)); };
        return Shot{AR_noise3(0.01 * std::trunc(x), 0.01 * std::trunc(y), 0.01 * std::trunc(z)),
                    hump(x) * hump(y) * hump(z), 1};
    }

    Type m_type;
    std::shared_ptr<const AR_PreparedTexture> m_image;
    // With `m_movesZ`, z moves by the first amplitude and the second noise.
    bool m_staggers, m_movesZ;
    bool m_isAround;  ///< the image lies around the scene: the surface mirrors it
    std::array<float, 2> m_amplitudes;
    AR_NoiseSum m_noise;
    AR_Blur m_blur;
};

/// An image whose colours are the places in it.
class Parameters final : public AR_PreparedTexture {
 public:
    // No factor of 255: whoever reads them wants the parameters themselves. The alpha of 1 tells
    // them from places that the projection leaves to what lies below.
    AR_Rgba at(float u, float v, float, float, const AR_Spot&, AR_Rgba) const override {
        return {u, v, 0, 1};
    }
};

}  // namespace

AR_PatternOwner AR_pattern(const AR_ProjectionTexture& record, const AR_Preparation& with) {
    return std::make_unique<Projection>(record, with, with.textureOf(record.image));
}
// The same projection with another image. The record's own image still decides whether noise moves
// z, so that the places agree with those of `AR_pattern`.
AR_PatternOwner AR_parameters_of(const AR_ProjectionTexture& record, const AR_Preparation& with) {
    return std::make_unique<Projection>(record, with, std::make_shared<Parameters>());
}
