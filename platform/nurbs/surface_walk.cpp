/*
 * Walks down from a start in the parameters towards a place on the surface where the distance to a
 * point is least nearby, without leaving a window. A round evaluates the surface, halves the way
 * back if the distance grew, and otherwise steps on by Newton's method or a flat approximation.
 * The answer is the last accepted place with its distance, not the last one tried.
 */
#include "nurbs/surface_walk.h"

#include <algorithm>
#include <cmath>

namespace nurbs {

SurfacePoint walkDown(const SurfaceView& s, const double* point, const Window& w, double u, double v,
                      double precision) {
    double x[2] = {u, v}, last[2] = {u, v};
    double lastSquare = HUGE_VAL;
    double d[6 * 3];
    const int dim = s.dim;
    const double *p = d, *pu = d + dim, *pv = pu + dim, *puu = pv + dim, *puv = puu + dim, *pvv = puv + dim;

    for (int step = 0; step < 60; ++step) {
        // At the window's upper bounds the derivatives come from the left, so a crease lying there
        // is seen from inside the window.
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
        // Written as a negation so that a distance that isn't a number also turns back. The tiny
        // margin lets rounding pass.
        if (!(square <= lastSquare * (1 + 1e-14))) {
            // Too far: back half of the way.
            for (int i = 0; i < 2; ++i) x[i] = 0.5 * (x[i] + last[i]);
            if (x[0] == last[0] && x[1] == last[1]) break;
            continue;
        }
        lastSquare = square, last[0] = x[0], last[1] = x[1];

        // A direction that leads out of the window is held.
        const bool holdU = (x[0] <= w.from[0] && gu >= 0) || (x[0] >= w.to[0] && gu <= 0);
        const bool holdV = (x[1] <= w.from[1] && gv >= 0) || (x[1] >= w.to[1] && gv <= 0);
        // Newton where the distance curves upwards, else as if the surface were flat.
        double a = uu + ruu, b = uv + ruv, c = vv + rvv;
        if (!(a > 0.01 * uu && c > 0.01 * vv &&
              (holdU || holdV || a * c - b * b > 0.01 * (uu * vv - uv * uv))))
            a = uu, b = uv, c = vv;
        double du = 0, dv = 0;
        const double det = a * c - b * b;
        if (!holdU && !holdV && det > 1e-12 * a * c) {
            du = (b * gv - c * gu) / det;
            dv = (b * gu - a * gv) / det;
        } else {
            if (!holdU && a > 0) du = -gu / a;
            if (!holdV && c > 0) dv = -gv / c;
            // Both at once overshoot where the directions are parallel.
            if (du != 0 && dv != 0) du *= 0.5, dv *= 0.5;
        }
        x[0] = std::clamp(x[0] + du, w.from[0], w.to[0]);
        x[1] = std::clamp(x[1] + dv, w.from[1], w.to[1]);
        du = x[0] - last[0], dv = x[1] - last[1];
        // The step's length in space, from the first derivatives, decides, so the precision is a
        // distance and not a parameter.
        if (uu * du * du + 2 * uv * du * dv + vv * dv * dv <= precision * precision) break;
    }
    return {last[0], last[1], std::sqrt(lastSquare)};
}

}  // namespace nurbs
