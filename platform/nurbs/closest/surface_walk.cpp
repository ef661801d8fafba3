// Newton's method for the squared distance, with steps halved until they lead nearer. Where the distance doesn't curve upwards
// the surface counts as flat, which always leads down.
#include "nurbs/closest/surface_walk.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "nurbs/closest/closest_search.h"
#include "nurbs/numbers/rounding.h"

namespace nurbs {

// A parameter this close to an edge of the window, for its size, counts as on it. A hair's breadth left would stop every
// step at its full length.
constexpr double kAtEdge = 1e-12;
// Below this share of its terms a determinant is mostly rounding: both ways lead in one direction, and one is enough.
constexpr double kOneWay = 1e-12;

/// Against a flat surface. Below it rounding decides.
constexpr double kBent = 1e-6;

namespace {

/// The squared distance at a place, up to second order: its gradient, and the surface's own metric.
struct Slope {
    double square = 0, gu = 0, gv = 0, uu = 0, uv = 0, vv = 0;
    double ruu = 0, ruv = 0, rvv = 0;  ///< what the surface's bending adds to the metric
};

bool slopeAt(const SurfaceView& s, const double* point, const Window& w, const double (&x)[2], Slope& slope) {
    double d[6 * 3];
    if (!evaluate(s, x[0], x[1], 2, d, x[0] >= w.to[0] ? Side::Left : Side::Right,
                  x[1] >= w.to[1] ? Side::Left : Side::Right))
        return false;
    const int dim = s.dim;
    const double *p = d, *pu = d + dim, *pv = pu + dim, *puu = pv + dim, *puv = puu + dim, *pvv = puv + dim;
    slope = {};
    for (int c = 0; c < dim; ++c) {
        const double r = p[c] - point[c];
        slope.square += r * r, slope.gu += r * pu[c], slope.gv += r * pv[c];
        slope.uu += pu[c] * pu[c], slope.uv += pu[c] * pv[c], slope.vv += pv[c] * pv[c];
        slope.ruu += r * puu[c], slope.ruv += r * puv[c], slope.rvv += r * pvv[c];
    }
    return true;
}

/// The step that leads down from a place, however far. Those as on a flat surface are made longer by a factor.
std::array<double, 2> stepFrom(const double (&x)[2], const Window& w, const Slope& s, double longer) {
    // Newton where the distance curves upwards, else as if the surface were flat. Near the axis of a round surface it
    // hardly curves, and flat steps would never arrive.
    double a = s.uu + s.ruu, b = s.uv + s.ruv, c = s.vv + s.rvv;
    if (!(a > kBent * s.uu && c > kBent * s.vv && a * c - b * b > kBent * (s.uu * s.vv - s.uv * s.uv)))
        a = s.uu / longer, b = s.uv / longer, c = s.vv / longer;
    // At an edge of the window, a parameter that would leave it is held and the other one goes on alone.
    const auto leaves = [&](int i, double by) {
        const double near = kAtEdge * (w.to[i] - w.from[i]);
        return by < 0 ? x[i] - w.from[i] <= near : by > 0 && w.to[i] - x[i] <= near;
    };
    const double det = a * c - b * b;
    if (det > kOneWay * a * c) {
        const double du = (b * s.gv - c * s.gu) / det, dv = (b * s.gu - a * s.gv) / det;
        if (!leaves(0, du) && !leaves(1, dv)) return {du, dv};
    }
    const double du = a > 0 && !leaves(0, -s.gu) ? -s.gu / a : 0;
    const double dv = c > 0 && !leaves(1, -s.gv) ? -s.gv / c : 0;
    // One at a time, the steeper first: both at once may climb.
    if (du * s.gu < dv * s.gv) return {du, 0};
    return {0, dv};
}

/// As far as the window reaches, in the same direction. True when that is the whole step.
bool take(const std::array<double, 2>& step, const Window& w, double (&x)[2]) {
    double share = 1;
    for (int i = 0; i < 2; ++i) {
        const double room = step[i] > 0 ? w.to[i] - x[i] : w.from[i] - x[i];
        if (std::abs(step[i]) * share > std::abs(room)) share = room / step[i];
    }
    for (int i = 0; i < 2; ++i) {
        const double edge = step[i] > 0 ? w.to[i] : w.from[i];
        const double next = x[i] + share * step[i];
        x[i] = step[i] != 0 && std::abs(edge - next) <= kAtEdge * (w.to[i] - w.from[i]) ? edge : next;
    }
    return share == 1;
}

}  // namespace

SurfacePoint walkDown(const SurfaceView& s, const double* point, const Window& w, double u, double v,
                      double precision) {
    // A hair's breadth beyond the window another span may lead elsewhere.
    double x[2] = {std::clamp(u, w.from[0], w.to[0]), std::clamp(v, w.from[1], w.to[1])};
    double last[2] = {x[0], x[1]}, lastSquare = HUGE_VAL;
    // Beside the centre of a ball flat steps would go on without end.
    double longer = 0.25;
    bool isTooFar = false;
    Slope slope;
    double gu = 0, gv = 0;  // of the last place
    for (int step = 0; step < 60 && slopeAt(s, point, w, x, slope); ++step) {
        const double promised = gu * (x[0] - last[0]) + gv * (x[1] - last[1]);
        if (!(slope.square <= lastSquare * (1 + kRounding) + kLeastGain * promised)) {
            // Too far: back half of the way.
            longer *= 0.5, isTooFar = true;
            for (int i = 0; i < 2; ++i) x[i] = 0.5 * (x[i] + last[i]);
            if (x[0] == last[0] && x[1] == last[1]) break;
            continue;
        }
        lastSquare = slope.square, last[0] = x[0], last[1] = x[1], gu = slope.gu, gv = slope.gv;
        longer *= isTooFar ? 1 : 4;
        isTooFar = false;
        const bool isWhole = take(stepFrom(x, w, slope, longer), w, x);
        const double du = x[0] - last[0], dv = x[1] - last[1];
        const double way2 = slope.uu * du * du + 2 * slope.uv * du * dv + slope.vv * dv * dv;
        if (isWhole && way2 <= precision * precision) break;
    }
    return {last[0], last[1], std::sqrt(lastSquare)};
}

}  // namespace nurbs
