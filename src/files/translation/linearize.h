// Curves as polylines and surfaces as meshes of straight lines, for readers that know nothing else.
#pragma once
#include "nurbs/fwd.h"

/// Of degree 1, over the same parameters; the caller owns it. It stays within the tolerance between its corners. Null for what
/// can't be evaluated.
zq_spline* DT_linearized(const zq_spline* curve, double tolerance);
zq_surface* DT_linearized(const zq_surface* surface, double tolerance);
