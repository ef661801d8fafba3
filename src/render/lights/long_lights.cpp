#include "render/lights/long_lights.h"

#include <algorithm>
#include <cmath>

#include "render/lights/preparation.h"

using qxLinear::Point, qxLinear::Vector;

namespace {

/// The line runs along x at the distance √(h² - 1), and P + S x is how high its points stand above the surface.
struct Line {
    double h2, P, S;
    int decay;

    /// What is gathered up to a point.
    double upTo(double x) const {
        const double q = x * x + h2, h = std::sqrt(h2);
        switch (decay) {
            case 0:
                return P * std::asinh(x / h) + S * std::sqrt(q);
            case 1:
                return P / h * std::atan(x / h) + S / 2 * std::log(q);
            case 2:
                return (P * x / h2 - S) / std::sqrt(q);
            default:
                return P / (2 * h2) * (x / q + std::atan(x / h) / h) - S / (2 * q);
        }
    }
    double at(double x) const {
        const double q = x * x + h2;
        return std::max(0.0, P + S * x) * std::pow(q, -0.5 * (decay + 1));
    }
};

/// Cuts away the part of a stretch whose height, which grows or falls evenly, is below 0. False when nothing is left.
bool keepAbove(double heightAtStart, double heightAtEnd, double& start, double& end) {
    if (!(heightAtStart > 0 || heightAtEnd > 0)) return false;
    const double edge = start + (end - start) * heightAtStart / (heightAtStart - heightAtEnd);
    if (heightAtStart < 0) start = edge;
    if (heightAtEnd < 0) end = edge;
    return true;
}

/// The place of a stretch nearest to where the reflected ray goes, from 0 to 1.
double nearestToRay(const Vector& start, const Vector& along, const Vector& ray) {
    const double rayStart = dot(ray, start), rayAlong = dot(ray, along), startAlong = dot(start, along);
    const double rise = start.length2() * rayAlong - rayStart * startAlong;
    const double fall = rayStart * along.length2() - rayAlong * startAlong;
    if (fall > 0) return std::clamp(rise / fall, 0.0, 1.0);
    if (rise == 0 && fall == 0) return 0.5;
    // The ray goes away from the whole line: one of its ends is nearest.
    const Vector end = start + along;
    return dot(ray, end) * start.length() > rayStart * end.length() ? 1 : 0;
}

Vector mirrored(const AR_LitPlace& place) {
    return 2 * dot(place.normal, place.eye) * place.normal - place.eye;
}

/// What arrives where nothing is turned away from the light: it comes from the light's nearest place, and is strongest straight before it.
AR_Shine shineFrom(const Vector& nearest, double straightness, const std::array<float, 3>& color, int decay) {
    Vector way = nearest;
    way.normalize();
    return {.kind = AR_Shine::Kind::Direct,
            .hasHighlight = true,
            .color = AR_scaled(color, straightness * AR_decayed(decay, nearest.length())),
            .diffuse = 1,
            .cosine = 1,
            .way = way};
}

class LinearLamp final : public AR_Lamp {
 public:
    explicit LinearLamp(const AR_LampPreparation& with)
        : m_color(with.color),
          m_place(with.toWorld.translation()),
          m_along(Vector(with.look.otherEnd.data()) * with.toWorld),
          m_decay(with.look.decay) {}

    AR_Shine shine(const AR_LitPlace& place) const override {
        const Vector start = m_place - place.point, normal = place.normal;
        if (normal == Vector()) return shineAround(start, place);
        const double light = AR_light_of_line(normal, start, m_along, m_decay);
        double first = 0, last = 1;
        if (!(light > 0) || !keepAbove(dot(normal, start), dot(normal, start + m_along), first, last))
            return {};
        const Vector seen = m_along * (last - first), from = start + m_along * first;
        Vector way = from + seen * nearestToRay(from, seen, mirrored(place));
        const double strength = std::pow(way.length2() + 1, -0.5 * m_decay);
        way.normalize();
        return {.kind = AR_Shine::Kind::Direct,
                .hasHighlight = true,
                .color = AR_scaled(m_color.around(place, 0), strength),
                .diffuse = static_cast<float>(light / strength),
                .cosine = static_cast<float>(dot(normal, way)),
                .way = way};
    }

    AR_Beam beam(const AR_Random& random) const override {
        const double at = random();
        const Vector way = AR_random_way(random);
        return {.from = m_place + m_along * at,
                .way = way,
                .u = static_cast<float>(way[1]),
                .v = static_cast<float>(at)};
    }

 private:
    AR_Shine shineAround(const Vector& start, const AR_LitPlace& place) const {
        const double length = m_along.length();
        const double at = length > 0 ? std::clamp(-dot(start, m_along) / (length * length), 0.0, 1.0) : 0;
        const Vector nearest = start + m_along * at;
        const double reach = nearest.length() * length;
        const double alongLine = reach > 0 ? std::abs(dot(nearest, m_along)) / reach : 0;
        return shineFrom(nearest, 1 - alongLine, m_color.around(place, 0), m_decay);
    }

    AR_LampColor m_color;
    Point m_place;
    Vector m_along;
    int m_decay;
};

class AreaLamp final : public AR_Lamp {
 public:
    explicit AreaLamp(const AR_LampPreparation& with)
        : m_color(with.color),
          m_place(with.toWorld.translation()),
          m_long(Vector(with.look.longSide.data()) * with.toWorld),
          m_short(Vector(with.look.shortSide.data()) * with.toWorld),
          m_normal(cross(m_long, m_short)),
          m_decay(with.look.decay) {
        const double area2 = m_normal.length2();
        if (!(area2 > 0)) return;
        m_alongLong = cross(m_short, m_normal) / area2;
        m_alongShort = cross(m_normal, m_long) / area2;
    }

    AR_Shine shine(const AR_LitPlace& place) const override {
        const Vector corner = m_place - place.point, normal = place.normal;
        if (normal == Vector()) return shineAround(corner, place);
        const std::array<Vector, 4> corners{corner, corner + m_long, corner + m_long + m_short,
                                            corner + m_short};
        const double light = AR_light_of_area(normal, corners);
        if (!(light > 0)) return {};
        Vector way = reflectedPlace(corner, mirrored(place));
        way.normalize();
        return {.kind = AR_Shine::Kind::Direct,
                .hasHighlight = true,
                .color = AR_scaled(m_color.around(place, 0), light * decayed(corners)),
                .diffuse = 1,
                .cosine = static_cast<float>(dot(normal, way)),
                .way = way};
    }

    AR_Beam beam(const AR_Random& random) const override {
        const double alongLong = random(), alongShort = random();
        Vector way = -m_normal;
        way.normalize();
        return {.from = m_place + m_long * alongLong + m_short * alongShort,
                .way = way,
                .u = static_cast<float>(alongShort),
                .v = static_cast<float>(alongLong)};
    }

 private:
    AR_Shine shineAround(const Vector& corner, const AR_LitPlace& place) const {
        Vector across = dot(m_normal, corner) < 0 ? -m_normal : m_normal;
        if (!across.normalize()) return {};
        const Vector nearest = reflectedPlace(corner, across);
        const double distance = nearest.length();
        const double straightness = distance > 0 ? std::abs(dot(across, nearest)) / distance : 0;
        return shineFrom(nearest, straightness, m_color.around(place, 0), m_decay);
    }
    /// One factor for the whole light, by how far its sides are away.
    double decayed(const std::array<Vector, 4>& corners) const {
        if (m_decay == 0) return 1;
        double sum = 0;
        for (size_t i = 0; i < 4; ++i)
            sum += AR_decayed(m_decay, ((corners[i] + corners[(i + 1) % 4]) / 2).length());
        return sum / 4;
    }
    /// Where the ray meets the light, or what of it is nearest to there.
    Vector reflectedPlace(const Vector& corner, const Vector& ray) const {
        const double height = dot(m_normal, corner);
        const double approach = height < 0 ? -dot(m_normal, ray) : dot(m_normal, ray);
        // A ray that goes away from the light's plane meets it nowhere: far out on its way is as good.
        const double flat = 1e-6 * m_normal.length();
        const Vector hit = ray * (std::abs(height) / std::max({approach, flat, 1e-300})) - corner;
        return corner + m_long * std::clamp(dot(hit, m_alongLong), 0.0, 1.0) +
               m_short * std::clamp(dot(hit, m_alongShort), 0.0, 1.0);
    }

    AR_LampColor m_color;
    Point m_place;
    Vector m_long, m_short, m_normal;
    Vector m_alongLong, m_alongShort;  ///< measure a place on the light by its sides
    int m_decay;
};

}  // namespace

double AR_light_of_line(const Vector& normal, const Vector& start, const Vector& along, int decay) {
    const double length = along.length();
    const Vector middle = start + along * 0.5;
    // Seen from afar, or as short as that, the ends can't be told apart by what they gather.
    constexpr double kPointLike = 1e-4;
    if (!(length > kPointLike * std::sqrt(middle.length2() + 1)))
        return Line{middle.length2() + 1, dot(normal, middle), 0, decay}.at(0);

    const Vector way = along / length;
    double first = dot(way, start), last = first + length;
    const Vector foot = start - way * first;
    const Line line{foot.length2() + 1, dot(normal, foot), dot(normal, way), decay};
    if (!keepAbove(dot(normal, start), dot(normal, start + along), first, last)) return 0;
    return std::max(0.0, line.upTo(last) - line.upTo(first)) / length;
}

double AR_light_of_area(const Vector& normal, const std::array<Vector, 4>& corners) {
    Vector above[5];
    int count = 0;
    for (size_t i = 0; i < 4; ++i) {
        const Vector &a = corners[i], &b = corners[(i + 1) % 4];
        const double heightA = dot(normal, a), heightB = dot(normal, b);
        if (heightA > 0) above[count++] = a;
        if ((heightA > 0) != (heightB > 0)) above[count++] = a + (b - a) * (heightA / (heightA - heightB));
    }
    double sum = 0;
    for (int i = 0; i < count; ++i) {
        const Vector &a = above[i], &b = above[(i + 1) % count];
        const Vector across = cross(a, b);
        const double length = across.length();
        if (length > 0) sum += dot(normal, across) / length * std::atan2(length, dot(a, b)) / 2;
    }
    return std::abs(sum);
}

AR_LampOwner AR_linear_lamp(const AR_LampPreparation& with) {
    return std::make_unique<LinearLamp>(with);
}
AR_LampOwner AR_area_lamp(const AR_LampPreparation& with) {
    return std::make_unique<AreaLamp>(with);
}
