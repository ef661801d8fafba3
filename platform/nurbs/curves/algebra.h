// Splines as functions: derivatives, sums and products. New splines belong to the caller; null for input that can't
// be combined or a result of too high a degree. The arguments stay as they are.
#pragma once
#include <vector>

#include "nurbs/records.h"

/// The derivative. A rational spline's has twice the degree, and none where knots allow a corner. Polylines of
/// several spans have none that is a spline.
zq_spline* zq_bs_der(const zq_spline* spline);
/// a + b and a - b; b's domain is mapped onto a's.
zq_spline* zq_bs_plus_bs(const zq_spline* a, const zq_spline* b);
zq_spline* zq_bs_minus_bs(const zq_spline* a, const zq_spline* b);
/// The inner product as a spline of dimension 1.
zq_spline* zq_bs_dot_bs(const zq_spline* a, const zq_spline* b);

/// Where the first coordinate is 0, ascending; found to the tolerance, which also tells roots apart. Of a stretch that
/// is 0 throughout only its ends count.
std::vector<double> zq_zeros_bs_tol(const zq_spline* spline, double tolerance);

/// In place: every point times a number, or less a constant point. 0, or -1 for null.
int zq_bs_times_c(zq_spline* spline, double factor);
int zq_bs_minus_C(zq_spline* spline, const double* point);
