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

/// Where to look within a span.
void addParts(const zq_surface::Direction& direction, int span, int count,
              std::vector<std::pair<double, double>>& parts) {
    constexpr double kInside = 1e-4;  // of a span: there may be corners at its ends
    const double* const knots = direction.knots.data() + direction.degree - 1 + span;
    const auto at = [&](int place) {
        return std::lerp(knots[0], knots[1], std::clamp(double(place) / count, kInside, 1 - kInside));
    };
    for (int k = 0; k < count && knots[0] < knots[1]; ++k) parts.emplace_back(at(k), at(k + 1));
}

/// Whether the control points alone tell that all normals along a span of v lie on one side. Most surfaces need no closer look.
bool keepsItsSide(const zq_surface& s, int span) {
    if (s.rational) return false;
    const int first = span, last = span + s.v.degree;
    std::vector<Vector> across, along;
    Vector allAcross, allAlong;
    const auto step = [&](int i, int j, int nextI, int nextJ) {
        return Point(s.cv(nextI, nextJ)) - Point(s.cv(i, j));
    };
    for (int spanU = 0; spanU < s.u.spans; ++spanU) {
        across.clear(), along.clear(), allAcross = allAlong = Vector();
        for (int i = spanU; i <= spanU + s.u.degree; ++i)
            for (int j = first; j <= last; ++j) {
                if (i < spanU + s.u.degree) allAcross += across.emplace_back(step(i, j, i + 1, j));
                if (j < last) allAlong += along.emplace_back(step(i, j, i, j + 1));
            }
        const Vector normal = cross(allAcross, allAlong);
        for (Vector& way : along) way = cross(way, normal);
        for (const Vector& way : along)
            if (std::ranges::any_of(across, [&](const Vector& other) { return dot(other, way) < 0; }))
                return false;
    }
    return true;
}

}  // namespace

bool MS_is_pinched(const zq_surface& surface) {
    constexpr int kLooks = 24;
    constexpr double kNear = 0.005;  // of its width
    const auto countFor = [=](int spans) { return std::clamp(kLooks / std::max(1, spans), 3, kLooks); };
    const auto widthAt = [&](double v) {
        return distance(Place(surface, surface.u.start(), v).at, Place(surface, surface.u.end(), v).at);
    };
    std::vector<std::pair<double, double>> across, along;
    for (int i = 0; i < surface.v.spans; ++i)
        if (!keepsItsSide(surface, i)) addParts(surface.v, i, countFor(surface.v.spans), along);
    if (along.empty()) return false;
    for (int i = 0; i < surface.u.spans; ++i) addParts(surface.u, i, countFor(surface.u.spans), across);
    for (const auto& [v, nextV] : along) {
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
