// Surfaces that know what they are.
#pragma once
#include "nurbs/fwd.h"

/// The curve turned about the axis through two points, from one angle to another (radians, right-handed): u runs along the
/// curve, v is the angle, and both degrees are 3 at least. The curve stays as it is. Null for an axis without length.
zq_surface* MO_revolve_curve(const double* axisStart, const double* axisEnd, double startAngle,
                             double endAngle, const zq_spline* profile);
/// Tells a surface that was made in another way that it is such a one.
void MO_describe_as_revolved(zq_surface* surface, const double* axisStart, const double* axisEnd,
                             double startAngle, double endAngle, const zq_spline* profile);
