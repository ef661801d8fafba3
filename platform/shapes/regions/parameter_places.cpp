#include "shapes/regions/parameter_places.h"

#include <cmath>

#include "base/linear/points.h"
#include "nurbs/closest/closest.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/records.h"

using qxLinear::Point;

namespace {

std::optional<double> closest(const zq_surface& surface, const nurbs::CurveSearch& search, double uv[2]) {
    nurbs::CurvePoint best;
    if (!search.isUsable() || !search.closest(uv, best)) return std::nullopt;

    const auto placeAt = [&](const double* at) { return nurbs::pointAt(surface, at[0], at[1]); };
    const double given[] = {uv[0], uv[1]};
    const Point place = placeAt(given);
    const auto offer = [&](int direction, double t) {
        double twin[] = {given[0], given[1]};
        twin[direction] = t;
        nurbs::CurvePoint found;
        if (distance(placeAt(twin), place) > 1e-5 || !search.closest(twin, found) ||
            found.distance >= best.distance)
            return;
        best = found;
        uv[0] = twin[0], uv[1] = twin[1];
    };
    for (const int direction : {0, 1}) {
        const auto& d = direction == 0 ? surface.u : surface.v;
        double middle[] = {given[0], given[1]};
        middle[direction] = (d.start() + d.end()) / 2 + 0.1 * (d.end() - d.start());
        // A pole is all of its line.
        const int steps = distance(placeAt(middle), place) > 1e-5 ? 1 : 32;
        for (int i = 0; i <= steps; ++i)
            offer(direction, std::lerp(d.start(), d.end(), static_cast<double>(i) / steps));
    }
    return best.t;
}

}  // namespace

std::optional<double> MS_uv_closest_param(const zq_surface& surface, const zq_spline* uvCurve, double uv[2]) {
    return closest(surface, nurbs::CurveSearch(uvCurve), uv);
}
std::optional<double> MS_uv_closest_param(const zq_surface& surface, const zq_curve* uvCurve, double uv[2]) {
    return closest(surface, nurbs::CurveSearch(uvCurve), uv);
}

void MS_surface_mixed_deriv2(double out[3], const double d[2], const double e[2], const double* bend,
                             const SurfacePartials& partials) {
    for (int c = 0; c < 3; ++c)
        out[c] = (bend ? bend[0] * partials.u[c] + bend[1] * partials.v[c] : 0) +
                 d[0] * e[0] * partials.uu[c] + d[1] * e[1] * partials.vv[c] +
                 (d[0] * e[1] + d[1] * e[0]) * partials.uv[c];
}
