#include "shapes/reading/pinches.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <utility>
#include <vector>

#include "base/linear/points.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/records.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

struct Place {
    double u, v;
    Point at;
    Vector normal;  ///< 0 where there is none

    Place(const zq_surface& surface, double atU, double atV) : u(atU), v(atV) {
        double P[4];
        Vector alongU, alongV;
        if (zq_eval2_1(u, v, &surface, P, alongU.data(), alongV.data()) != 0) return;
        at = Point(P), normal = cross(alongU, alongV);
        normal.normalize();
    }
    bool turnsTo(const Place& other) const {
        constexpr double kSharp = 0.5;  // the cosine of 60 degrees
        return normal.length2() > 0 && other.normal.length2() > 0 && dot(normal, other.normal) < kSharp;
    }
};

/// Between four places in the order of u and v. What bends shows that from nearer by, until the places are next to each other.
bool turnsOver(const zq_surface& surface, const Place& a, const Place& b, const Place& c, const Place& d,
               double near, int halvings = 20) {
    if (!a.turnsTo(b) && !a.turnsTo(c) && !a.turnsTo(d) && !b.turnsTo(c) && !b.turnsTo(d) && !c.turnsTo(d))
        return false;
    const double wide = std::max(distance(a.at, b.at), distance(c.at, d.at)),
                 high = std::max(distance(a.at, c.at), distance(b.at, d.at));
    if (halvings == 0 || std::max(wide, high) < near) return true;
    if (wide > high) {
        const double u = std::midpoint(a.u, b.u);
        const Place low(surface, u, a.v), top(surface, u, c.v);
        return turnsOver(surface, a, low, c, top, near, halvings - 1) ||
               turnsOver(surface, low, b, top, d, near, halvings - 1);
    }
    const double v = std::midpoint(a.v, c.v);
    const Place left(surface, a.u, v), right(surface, b.u, v);
    return turnsOver(surface, a, b, left, right, near, halvings - 1) ||
           turnsOver(surface, left, right, c, d, near, halvings - 1);
}

/// Where to look, span by span.
std::vector<std::pair<double, double>> partsOf(const zq_surface::Direction& direction, int inSpan) {
    constexpr double kInside = 1e-4;  // of a span: there may be corners at its ends
    const double* const knots = direction.knots.data() + direction.degree - 1;
    std::vector<std::pair<double, double>> parts;
    for (int i = 0; i < direction.spans; ++i)
        for (int k = 0; k < inSpan && knots[i + 1] > knots[i]; ++k) {
            const auto at = [&](int place) {
                return std::lerp(knots[i], knots[i + 1],
                                 std::clamp(double(place) / inSpan, kInside, 1 - kInside));
            };
            parts.emplace_back(at(k), at(k + 1));
        }
    return parts;
}

}  // namespace

bool MS_is_pinched(const zq_surface& surface) {
    constexpr int kAcross = 24;
    constexpr double kNear = 0.005;  // of its width
    const auto partsFor = [=](const zq_surface::Direction& direction) {
        return partsOf(direction, std::clamp(kAcross / std::max(1, direction.spans), 3, kAcross));
    };
    const auto across = partsFor(surface.u);
    for (const auto& [v, nextV] : partsFor(surface.v)) {
        const auto widthAt = [&](double at) {
            return distance(Place(surface, surface.u.start(), at).at, Place(surface, surface.u.end(), at).at);
        };
        const double near = kNear * std::min(widthAt(v), widthAt(nextV));
        Place a(surface, across[0].first, v), c(surface, across[0].first, nextV);
        for (const auto& [u, nextU] : across) {
            const Place b(surface, nextU, v), d(surface, nextU, nextV);
            if (turnsOver(surface, a, b, c, d, near)) return true;
            a = b, c = d;
        }
    }
    return false;
}
