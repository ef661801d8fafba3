// Steps on a surface that stay within a window of its parameters.
#pragma once
#include "nurbs/closest/closest.h"
#include "nurbs/evaluate/evaluate.h"

namespace nurbs {

struct Window {
    double from[2], to[2];  ///< u, v
};

/// Downhill to where the surface comes nearest to the point, or to the window's edge. Stops when steps are shorter than
/// `precision`, in space.
SurfacePoint walkDown(const SurfaceView& surface, const double* point, const Window& window, double u,
                      double v, double precision);

}  // namespace nurbs
