// Places of a surface, seen from curves in its parameters.
#pragma once
#include <optional>

#include "nurbs/fwd.h"

/// The parameter at which a curve comes next to (u, v). On a seam or a pole one place has several pairs of parameters: the
/// pair becomes the one that lies next to the curve. Nothing without a usable curve.
std::optional<double> MS_uv_closest_param(const zq_surface& surface, const zq_spline* uvCurve, double uv[2]);
std::optional<double> MS_uv_closest_param(const zq_surface& surface, const zq_curve* uvCurve, double uv[2]);

/// What a surface's partial derivatives (three coordinates each) make of two directions in the parameters: the second derivative
/// of a curve that runs along both. It bends in the parameters by `bend`, which may be null.
struct SurfacePartials {
    const double *u, *v, *uu, *uv, *vv;
};
void MS_surface_mixed_deriv2(double out[3], const double d[2], const double e[2], const double* bend,
                             const SurfacePartials& partials);
