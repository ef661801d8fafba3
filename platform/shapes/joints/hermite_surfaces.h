// What surfaces between given edges are put together from: rows of control points with their derivatives, and products of
// curves with functions of one parameter. New objects belong to the caller; null, or an empty set, for input that doesn't fit.
// Weights count as one more coordinate throughout, so that sums of rational shapes are exact.
#pragma once
#include <vector>

#include "nurbs/build.h"

/// Splines that belong together, with the same knots.
using SplineSet = std::vector<ZqOwned<zq_spline>>;

// Derivatives across an edge, from the rows of control points there and the first knots. Counted from the end inwards they
// give those at the end.

zq_spline* MS_row_end_derivative(const zq_spline* row0, const zq_spline* row1, int degree, double t0,
                                 double t1);
zq_spline* MS_row_end_second_derivative(const zq_spline* row0, const zq_spline* row1, const zq_spline* row2,
                                        int degree, double t0, double t1, double t2);
/// The row beside the edge that has this derivative.
zq_spline* MS_row_from_end_derivative(const zq_spline* row0, const zq_spline* derivative, int degree,
                                      double t0, double t1);

// Of the edges at the start and the end of u, or of v: always the one at the start first.

/// The outermost rows of control points, from both edges inwards.
SplineSet MS_boundary_control_rows(const zq_surface* surface, bool v, int count);
/// Both edges, then the first derivatives across them, then for the quintic set the second ones. Ends are clamped.
SplineSet MS_boundary_hermite_curves_cubic(const zq_surface* surface, bool v);
SplineSet MS_boundary_hermite_curves_quintic(const zq_surface* surface, bool v);

/// The functions on [0, 1] that belong to such a set: each has one of its values or derivatives, and no other.
SplineSet MS_hermite_basis_cubic();
SplineSet MS_hermite_basis_quintic();

/// A spline's values and derivatives at its ends, in the order of such a set.
std::vector<double> MS_hermite_row_cubic(const zq_spline* spline);
std::vector<double> MS_hermite_row_quintic(const zq_spline* spline);

/// The sum of each curve times its function, by default with factors of 1. The curves run along v, or along u.
zq_surface* MS_surface_from_curves_and_basis(const SplineSet& curves, const SplineSet& basis, bool alongU,
                                             const double* factors = nullptr);
/// The sum over all pairs of functions in u and v, times the row's point for them.
zq_surface* MS_hermite_tensor_surface(const std::vector<std::vector<double>>& rows, const SplineSet& basisU,
                                      const SplineSet& basisV, int dim, bool rational);

/// From curve a, where the blend function is 0, to curve b, where it is 1. The curves run along v, or along u.
zq_surface* MS_blended_ruled_surface(const zq_spline* a, const zq_spline* b, const zq_spline* blend,
                                     bool alongU);
/// The same between four points: at the start of u and v, at the end of v, at the end of u, at both ends.
zq_surface* MS_bilinear_corner_surface(const double* P00, const double* P01, const double* P10,
                                       const double* P11, const zq_spline* blendU, const zq_spline* blendV,
                                       int dim, bool rational = false);
