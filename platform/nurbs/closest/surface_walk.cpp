#include "nurbs/closest/surface_walk.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace nurbs {

// A parameter this close to an edge of the window, for its size, counts as on it. A hair's breadth left would stop every
// step at its full length.
constexpr double kAtEdge = 1e-12;

/// Against a flat surface. Below it rounding decides.
constexpr double kBent = 1e-6;

SurfacePoint walkDown(const SurfaceView& s, const double* point, const Window& w, double u, double v,
                      double precision) {
    double x[2] = {u, v}, last[2] = {u, v};
    double lastSquare = HUGE_VAL;
    double d[6 * 3];
    const int dim = s.dim;
    const double *p = d, *pu = d + dim, *pv = pu + dim, *puu = pv + dim, *puv = puu + dim, *pvv = puv + dim;

    for (int step = 0; step < 60; ++step) {
        if (!evaluate(s, x[0], x[1], 2, d, x[0] >= w.to[0] ? Side::Left : Side::Right,
                      x[1] >= w.to[1] ? Side::Left : Side::Right))
            break;
        double square = 0, gu = 0, gv = 0, uu = 0, uv = 0, vv = 0, ruu = 0, ruv = 0, rvv = 0;
        for (int c = 0; c < dim; ++c) {
            const double r = p[c] - point[c];
            square += r * r, gu += r * pu[c], gv += r * pv[c];
            uu += pu[c] * pu[c], uv += pu[c] * pv[c], vv += pv[c] * pv[c];
            ruu += r * puu[c], ruv += r * puv[c], rvv += r * pvv[c];
        }
        if (!(square <= lastSquare * (1 + 1e-14))) {
            // Too far: back half of the way.
            for (int i = 0; i < 2; ++i) x[i] = 0.5 * (x[i] + last[i]);
            if (x[0] == last[0] && x[1] == last[1]) break;
            continue;
        }
        lastSquare = square, last[0] = x[0], last[1] = x[1];

        // Newton where the distance curves upwards, else as if the surface were flat. Near the axis of a round surface it
        // hardly curves, and flat steps would never arrive.
        double a = uu + ruu, b = uv + ruv, c = vv + rvv;
        if (!(a > kBent * uu && c > kBent * vv && a * c - b * b > kBent * (uu * vv - uv * uv)))
            a = uu, b = uv, c = vv;
        // At an edge of the window, a parameter that would leave it is held and the other one goes on alone.
        const auto leaves = [&](int i, double by) {
            const double near = kAtEdge * (w.to[i] - w.from[i]);
            return by < 0 ? x[i] - w.from[i] <= near : by > 0 && w.to[i] - x[i] <= near;
        };
        const double det = a * c - b * b;
        double du = 0, dv = 0;
        if (det > 1e-12 * a * c) {
            du = (b * gv - c * gu) / det;
            dv = (b * gu - a * gv) / det;
        }
        if (!(det > 1e-12 * a * c) || leaves(0, du) || leaves(1, dv)) {
            du = a > 0 && !leaves(0, -gu) ? -gu / a : 0;
            dv = c > 0 && !leaves(1, -gv) ? -gv / c : 0;
            // One at a time, the steeper first: both at once may climb.
            if (du * gu < dv * gv)
                dv = 0;
            else
                du = 0;
        }
        // As far as the window reaches, in the same direction.
        const double by[2] = {du, dv};
        double share = 1;
        for (int i = 0; i < 2; ++i) {
            const double room = by[i] > 0 ? w.to[i] - x[i] : w.from[i] - x[i];
            if (std::abs(by[i]) * share > std::abs(room)) share = room / by[i];
        }
        for (int i = 0; i < 2; ++i) {
            const double edge = by[i] > 0 ? w.to[i] : w.from[i];
            const double next = x[i] + share * by[i];
            x[i] = by[i] != 0 && std::abs(edge - next) <= kAtEdge * (w.to[i] - w.from[i]) ? edge : next;
        }
        du = x[0] - last[0], dv = x[1] - last[1];
        if (share == 1 && uu * du * du + 2 * uv * du * dv + vv * dv * dv <= precision * precision) break;
    }
    return {last[0], last[1], std::sqrt(lastSquare)};
}

}  // namespace nurbs
