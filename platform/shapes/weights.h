// Weights of rational splines and surfaces. A rational object whose weights are all 1 has the shape of one without any,
// and counts as such here.
//
// Control points keep their place when their weight changes.
#pragma once
#include "nurbs/curves/forms.h"
#include "nurbs/surfaces/surface_forms.h"

/// 1 when some weight differs from 1 by more than the tolerance.
int MC_is_rational(const zq_spline* spline, double tolerance);
int MS_query_rational(const zq_surface* surface, double tolerance);
/// 1 when degree, spans and dimension agree, and the weights within the tolerance.
int MC_same_weights(const zq_spline* a, const zq_spline* b, double tolerance);
bool MC_all_weights_positive(const zq_spline* spline);
bool MC_all_pieces_weights_positive(const zq_curve* curve);

inline void MC_make_rational(zq_spline* spline) {
    zq_bs_make_rat(spline);
}

/// With smaller ones a control point might as well not be there.
constexpr double kLeastWeight = 1e-6;
/// Sets the weights to 1 that are 0 or negative, or up to `least`, or all of them. 1 when there were any to set.
int MC_fix_weights(zq_spline* spline, bool all, double least = 0);
int MS_fix_non_positive_weights(zq_surface* surface, bool all);
inline void MC_set_unit_weights(zq_spline* spline) {
    MC_fix_weights(spline, true);
}
inline void MS_set_weights_to_one(zq_surface* surface) {
    MS_fix_non_positive_weights(surface, true);
}
/// Weights within the tolerance of 1 become exactly 1.
void MC_snap_unit_weights(zq_spline* spline, double tolerance);
