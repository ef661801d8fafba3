// Least squares for splines that keep their weights.
#pragma once
#include "nurbs/records.h"

/// The same as zq_bs_lsq_fit_1, with the spline's own weights if there are enough points to tell all its control points.
int zq_bs_lsq_fit_wt(zq_spline* spline, int count, const double* const* points, const double* parameters,
                     const double* startPoint = nullptr, const double* endPoint = nullptr);
