#include "nurbs/meeting/surroundings.h"

#include <cmath>

#include "nurbs/records.h"

namespace nurbs {
namespace {

/// Point and derivatives, in the order of `evaluate`.
std::array<Vector3, 6> derivativesAt(const SurfaceView& surface, const Window& domain, const double* uv,
                                     int order) {
    std::array<Vector3, 6> d = {};
    evaluate(surface, uv[0], uv[1], order, d[0].data(), uv[0] >= domain.to[0] ? Side::Left : Side::Right,
             uv[1] >= domain.to[1] ? Side::Left : Side::Right);
    return d;
}

/// Whether both parameters move the point, and not the same way.
bool isRegular(const Vector3& u, const Vector3& v, double least = 1e-9) {
    return length(cross(u, v)) > least * std::max(dot(u, u), dot(v, v));
}

/// How each parameter moves the point, by shares of its domain: the same whatever parameters count in.
std::array<Vector3, 2> movesOf(const std::array<Vector3, 6>& d, const Window& domain) {
    return {(domain.to[0] - domain.from[0]) * d[1], (domain.to[1] - domain.from[1]) * d[2]};
}

}  // namespace

Vector3 normalOf(const SurfaceView& surface, const Window& domain, double u, double v) {
    const double uv[2] = {u, v};
    auto d = derivativesAt(surface, domain, uv, 1);
    const auto [alongU, alongV] = movesOf(d, domain);
    if (isRegular(alongU, alongV)) return unit(cross(d[1], d[2]));
    // The limit from inside: the change of the derivative that vanishes takes its place.
    d = derivativesAt(surface, domain, uv, 2);
    const int k = dot(alongU, alongU) > dot(alongV, alongV) ? 0 : 1;
    const double inwards = uv[k] < 0.5 * (domain.from[k] + domain.to[k]) ? 1 : -1;
    return unit(inwards * (k == 0 ? cross(d[1], d[4]) : cross(d[4], d[2])));
}

SurfaceView viewToFollow(const zq_surface& surface) {
    constexpr int kSteps = 8;
    constexpr double kSmooth = 0.9999;
    SurfaceView view(surface);
    const Window domain = {{surface.u.start(), surface.v.start()}, {surface.u.end(), surface.v.end()}};
    for (const int i : {0, 1}) {
        bool& goesOn = i == 0 ? view.periodicU : view.periodicV;
        for (int k = 0; k <= kSteps && goesOn; ++k) {
            double first[2], last[2];
            first[i] = domain.from[i], last[i] = domain.to[i];
            first[!i] = last[!i] = std::lerp(domain.from[!i], domain.to[!i], static_cast<double>(k) / kSteps);
            const Vector3 before = normalOf(view, domain, last[0], last[1]),
                          behind = normalOf(view, domain, first[0], first[1]);
            goesOn = before == Vector3{} || behind == Vector3{} || dot(before, behind) > kSmooth;
        }
    }
    return view;
}

Surroundings surroundingsOf(const SurfaceView& surface, const Window& domain, double u, double v) {
    const double at[2] = {u, v};
    double uv[2] = {u, v};
    auto d = derivativesAt(surface, domain, uv, 2);
    const Vector3 place = d[0];
    // Second derivatives are divided by the square of what is left of the first ones.
    constexpr double kLeast = 1e-5;
    for (const double inwards : {1e-4, 1e-2}) {
        const auto [alongU, alongV] = movesOf(d, domain);
        if (isRegular(alongU, alongV, kLeast)) break;
        // Only away from the pole: the other parameter is the direction in which the surface leaves it. From an edge that was drawn twice
        // that one leads on, slowly at first.
        const int moving = dot(alongU, alongU) > dot(alongV, alongV) ? 0 : 1, resting = 1 - moving;
        const double range = domain.to[resting] - domain.from[resting];
        const Vector3 gained = range * range * d[resting == 0 ? 3 : 5];
        const int k = isRegular(moving == 0 ? alongU : alongV, gained, kLeast) ? resting : moving;
        uv[k] = at[k] + inwards * (0.5 * (domain.from[k] + domain.to[k]) - at[k]);
        d = derivativesAt(surface, domain, uv, 2);
    }
    Surroundings s{place, d[1], d[2], d[3], d[4], d[5], {}, {}, {}};
    const Vector3 normal = cross(s.u, s.v);
    const double size = length(normal);
    if (!(size > 0)) return s;
    s.normal = 1 / size * normal;
    const auto turn = [&](const Vector3& change) {
        return 1 / size * (change - dot(change, s.normal) * s.normal);
    };
    s.normalU = turn(cross(s.uu, s.v) + cross(s.u, s.uv));
    s.normalV = turn(cross(s.uv, s.v) + cross(s.u, s.vv));
    if (uv[0] != u || uv[1] != v) s.normal = normalOf(surface, domain, u, v);
    return s;
}

std::array<double, 2> changeAlong(const Vector3& u, const Vector3& v, const Vector3& direction) {
    const double uu = dot(u, u), uv = dot(u, v), vv = dot(v, v), du = dot(u, direction),
                 dv = dot(v, direction);
    const double det = uu * vv - uv * uv;
    if (isRegular(u, v)) return {(vv * du - uv * dv) / det, (uu * dv - uv * du) / det};
    // At a pole only one parameter moves the point.
    if (uu > vv) return {du / uu, 0};
    return {0, vv > 0 ? dv / vv : 0};
}

}  // namespace nurbs
