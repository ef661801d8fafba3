#include "shapes/regions/uv_step.h"

#include "base/linear/points.h"
#include "nurbs/build.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/surfaces/surface_measure.h"

std::optional<std::array<double, 2>> MO_uv_step_aside(const zq_surface& surface, const double* uv,
                                                      const double* way, double length) {
    double P[3];
    qxLinear::Vector u, v;
    if (zq_eval2_1(uv[0], uv[1], &surface, P, u.data(), v.data()) != 0) return std::nullopt;
    qxLinear::Vector left = cross(cross(u, v), way[0] * u + way[1] * v);
    if (!left.normalize()) return std::nullopt;
    left *= length;
    std::array<double, 2> step;
    if (zq_srf_dV_map_duv(uv[0], uv[1], &surface, left.data(), step.data()) != 0) return std::nullopt;
    return step;
}
