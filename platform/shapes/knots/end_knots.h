// The knots that lie together at the clamped ends of curves and surfaces, spread out.
#pragma once
#include "nurbs/fwd.h"

enum MO_SurfaceEnds { MO_U_START = 1, MO_U_END = 2, MO_V_START = 4, MO_V_END = 8 };

/// Puts the knots outside of the domain at these distances from each other, one less than the degree, in the same shape. Where
/// weights would fall to 0 they stay nearer. False, and no change, for periodic directions and when no distance will do.
bool MO_srf_unpile_end_knots(zq_surface* surface, int ends, const double* distances);
/// The same for a curve: its start (1), its end (2), or both (3).
bool MO_bs_unpile_end_knots(zq_spline* spline, int ends, const double* distances);
