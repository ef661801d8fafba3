// Curves brought onto a surface, and those in which surfaces meet: as curves in the surface's parameters.
#pragma once
#include "base/linear/points.h"
#include "nurbs/fitting/fit.h"
#include "shapes/regions/uv_curve.h"

/// Where the curve meets the surface when it moves along a direction, forwards or back. The parts run as the curve does,
/// and stand in its order. Nothing as well, and `isKnown` false, where it can't be told: it may cover an area.
UvCurves MO_project_along(const zq_spline& curve, const zq_surface& surface,
                          const qxLinear::Vector& direction, double tolerance, bool* isKnown = nullptr);

/// How far a curve may come, in its direction and against it; below 0: to wherever there is something.
struct ProjectionReach {
    double along = -1, against = -1;
};
/// What is left of such curves on the surface.
UvCurves MO_within_reach(UvCurves images, const zq_spline& curve, const zq_surface& surface,
                         const qxLinear::Vector& direction, ProjectionReach reach);

/// The places of the surface whose normals lead to the curve; of several, the nearest one. Where the surface
/// ends before that, a part is missing. Nothing as well, and `isKnown` false, where too many places are as near.
UvCurves MO_project_normal(const zq_spline& curve, const zq_surface& surface, double tolerance,
                           bool* isKnown = nullptr);

/// The curve in space that such a curve stands for. It stays within the tolerance, or is the nearest one with so many spans. `deviation`
/// (may be null) tells how far that is off.
ZqOwned<zq_spline> MO_uv_curve_in_space(const zq_spline& uvCurve, const zq_surface& surface, double tolerance,
                                        nurbs::EvenSpans wanted, double* deviation = nullptr);

/// False when the surfaces can't be told apart over an area (`lieTogether` tells; may be null), or the search came to no end: there is
/// nothing to trust then.
bool MO_intersect_surfaces(const zq_surface& a, const zq_surface& b, double tolerance, UvCurves& onA,
                           UvCurves& onB, bool* lieTogether = nullptr);
