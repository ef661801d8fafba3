// Polylines in place of curves, with few corners, and curves through polylines.
#pragma once
#include "nurbs/fwd.h"

/// What may be left out between two corners: a turn by so many degrees, and places that lie so near to the line between
/// them.
struct MC_Thinning {
    double degrees = 10;
    double distance = 0;
};

/// A new polyline in space, with weights, that leaves a hundredth of the curve's size out. Null for polylines.
zq_spline* MC_polyline_approx(const zq_spline* curve);
/// One that stays within the tolerance of a curve, its corners at the curve's parameters. Null for what is no curve.
zq_spline* MC_polyline_within(const zq_spline* curve, double tolerance);
/// Takes corners out of polylines, a chain of them. Their parameters stay.
void MC_simplify_polyline(zq_spline* polylines, const MC_Thinning& thinning);
/// Polylines in a surface's parameters become polylines on it, with weights. Corners go that neither are needed in the
/// parameter plane, where the distance is a share of the shorter side, nor in space.
void MC_simplify_uv_polyline_to_3d(zq_spline* polylines, const zq_surface* surface,
                                   const MC_Thinning& inPlane, const MC_Thinning& inSpace);

/// A cubic within the tolerance of a polyline's corners, with weights; periodic like the polyline. Null when there is none.
zq_spline* MC_cubic_through_polyline(const zq_spline* polyline, double tolerance);

/// Whether centre and radius of curvature stay within the tolerance all along. Both are written where there are any.
bool MC_is_circular_arc(const zq_spline* curve, double* radius, double* centre, double tolerance);

/// A single power-basis piece is read as p(t) for t from 0 to 1. These take its coefficients there from a range, and back to
/// it.
void MC_power_basis_to_unit(zq_spline* piece, double from, double to);
void MC_power_basis_to_range(zq_spline* piece, double from, double to);
