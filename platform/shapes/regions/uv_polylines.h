// Curves in the parameter plane of a surface as polylines: what is drawn, measured and exported.
#pragma once
#include <vector>

#include "nurbs/fwd.h"

/// A place on the surface, and the curve's parameter there.
struct UvSample {
    double u = 0, v = 0, t = 0;
};
using UvRun = std::vector<UvSample>;

struct UvSampling {
    int inSpan = 10;  ///< steps
    /// Curves run on across the seams of closed surfaces, into the next period. Else a seam ends one run, and the next one
    /// goes on in the surface's domain.
    bool acrossSeams = true;
    enum { Stay, Clip, Clamp } outside = Clip;  ///< what lies beyond the sides that are no seams
};

/// The runs follow each other along the curve; where it left the surface, they don't meet.
std::vector<UvRun> MO_uv_polyline(const zq_spline* uvCurve, const zq_surface* surface,
                                  const UvSampling& sampling = {});

/// The parts that lie in the surface's domain. Directions in which it closes have no end.
std::vector<UvRun> MO_uv_polyline_clip_to_domain(const zq_surface* surface, const UvRun& run);

/// The value, moved by whole periods to where it lies next to the target.
double MO_periodic_nearest(double start, double end, double target, double value);
