/*
 * Finds the foot of a point on a surface by walking from a start that the caller passes in `foot`,
 * which also receives the result. The walk itself, with the checks on where it ended, is in
 * MS_project_point_newton; the others choose its window, or fall back on a search of the whole
 * surface. On closed surfaces, results are shifted by whole periods to stay beside the start.
 */
#include "nurbs/closest/projection.h"

#include <algorithm>
#include <cmath>

#include "base/linear.h"
#include "base/rounding.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/records.h"

using namespace nurbs;
using qxLinear::Vector;

namespace {

bool isUsable(const zq_surface* surface, const double* point) {
    return surface && surface->dim == 3 && surface->rational >= 0 && point && std::isfinite(point[0]) &&
           std::isfinite(point[1]) && std::isfinite(point[2]);
}

/// The surface's parameters, widened by a multiple of their range. Closed directions have no end.
Window windowOf(const zq_surface& s, const SurfaceFoot& start, double widened) {
    const SurfaceView view(s);
    const bool isClosed[2] = {view.periodicU, view.periodicV};
    const zq_surface::Direction* directions[2] = {&s.u, &s.v};
    const double at[2] = {start.u, start.v};
    Window window;
    for (int k = 0; k < 2; ++k) {
        const double from = directions[k]->start(), to = directions[k]->end(), size = to - from;
        // For a range of 0 to 2 and a start at 1.5, a closed direction gives -0.5 to 3.5, whatever
        // `widened` is. An open one widened by 20 gives -40 to 42.
        window.from[k] = isClosed[k] ? at[k] - size : from - widened * size;
        window.to[k] = isClosed[k] ? at[k] + size : to + widened * size;
    }
    return window;
}

/// The parameter of the same place that lies next to another one.
double besideStart(bool isClosed, const zq_surface::Direction& d, double start, double t) {
    // With a period of 10, a start at 9.8 and t = 0.3, the rounded 0.95 adds one period: 10.3,
    // which lies beyond the domain's end but next to the start.
    return isClosed ? t + std::round((start - t) / (d.end() - d.start())) * (d.end() - d.start()) : t;
}

}  // namespace

bool MS_project_point_newton(const zq_surface* surface, const double* point, const Window& window,
                             double tolerance, SurfaceFoot& foot) {
    // The comparisons are negated so that a start that is not a number is refused too.
    if (!isUsable(surface, point) || !(foot.u >= window.from[0] && foot.u <= window.to[0]) ||
        !(foot.v >= window.from[1] && foot.v <= window.to[1]))
        return false;
    const SurfaceView view(*surface);
    const double precision = tolerance > 0 ? tolerance : ZQ_tol_dist;
    // Newton's last step is far shorter than the one before it.
    const SurfacePoint found = walkDown(view, point, window, foot.u, foot.v, 0.1 * precision);
    // Holds the place, then the derivatives along u and v, three numbers each.
    double d[9];
    if (!evaluate(view, found.u, found.v, 1, d)) return false;
    const Vector u(d + 3), v(d + 6);
    // Parallel: the foot could be anywhere along both.
    if (!(cross(u, v).length() > qx::kNothing * u.length() * v.length())) return false;
    // Beside a pole a walk may end on its way. What is left of that stands upright on the surface, but where it was stopped at an edge.
    const Vector rest = Vector(point) - Vector(d);
    const auto goesOn = [&](int k, bool isClosed, double t, const Vector& along) {
        constexpr double kUpright = 1e-6;
        // Only an open direction has an edge that may stop the walk. At a closed one's window end,
        // a remaining slope still counts as an unfinished way.
        const bool isStopped = !isClosed && (t <= window.from[k] || t >= window.to[k]);
        return !isStopped &&
               std::abs(dot(rest, along)) > std::max(precision, kUpright * rest.length()) * along.length();
    };
    if (goesOn(0, view.periodicU, found.u, u) || goesOn(1, view.periodicV, found.v, v)) return false;
    // Written only after all checks, so that a failed walk leaves the caller's start as it was for
    // another attempt.
    foot.u = found.u, foot.v = found.v;
    std::copy_n(d, 3, foot.place);
    return true;
}

bool MS_project_point_in_domain(const zq_surface* surface, const double* point, bool onlyInside,
                                double tolerance, SurfaceFoot& foot) {
    constexpr double kWidened = 20;
    if (!isUsable(surface, point)) return false;
    // Kept because the walk overwrites foot, while the shift by periods needs the old parameters.
    const SurfaceFoot start = foot;
    if (!MS_project_point_newton(surface, point, windowOf(*surface, foot, onlyInside ? 0 : kWidened),
                                 tolerance, foot))
        return false;
    const SurfaceView view(*surface);
    foot.u = besideStart(view.periodicU, surface->u, start.u, foot.u);
    foot.v = besideStart(view.periodicV, surface->v, start.v, foot.v);
    return true;
}

bool MS_project_point_local(const zq_surface* surface, const double* point, double reach, double tolerance,
                            SurfaceFoot& foot) {
    if (!isUsable(surface, point)) return false;
    if (reach > 0) {
        const double at[2] = {foot.u, foot.v};
        // For a range of 0 to 1, a start at 0.95 and a reach of 0.1, this leaves 0.85 to 1, or
        // 0.85 to 1.05 across the seam of a closed direction.
        Window window = windowOf(*surface, foot, 0);
        for (int k = 0; k < 2; ++k) {
            window.from[k] = std::max(window.from[k], at[k] - reach);
            window.to[k] = std::min(window.to[k], at[k] + reach);
        }
        if (MS_project_point_newton(surface, point, window, tolerance, foot)) return true;
    }
    double uv[2];
    if (!zq_cls_pt_srf(surface, point, uv)) return false;
    const SurfaceView view(*surface);
    foot.u = besideStart(view.periodicU, surface->u, foot.u, uv[0]);
    foot.v = besideStart(view.periodicV, surface->v, foot.v, uv[1]);
    // Evaluated at the parameters that the search returned, as the shifted ones may lie outside
    // the domain.
    return zq_eval2_0(uv[0], uv[1], surface, foot.place) == 0;
}

bool MS_project_point_on_normal(const zq_surface* surface, const double* point, double reach,
                                double tolerance, double angle, SurfaceFoot& foot, double* normal) {
    if (!MS_project_point_local(surface, point, reach, tolerance, foot) ||
        zq_eval_srf_n(foot.u, foot.v, surface, normal) != 0)
        return false;
    const Vector way = Vector(point) - Vector(foot.place), straight(normal);
    // So short a way has no dependable direction and passes without the angle. Otherwise the
    // absolute value lets either side of the surface count, and atan2 needs no unit vectors: a way
    // (0.1, 0, 1) against the normal (0, 0, 1) gives about 0.0997.
    return way.length() <= tolerance ||
           std::atan2(cross(way, straight).length(), std::abs(dot(way, straight))) <= angle;
}
