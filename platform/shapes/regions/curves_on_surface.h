// How curves lie in the parameters of a surface, and how long they are in space.
#pragma once
#include "nurbs/build.h"

/// Between two parameters, on any surface.
double MO_uv_curve_length(const zq_spline* uvCurve, const zq_surface* surface, double from, double to);

/// Sides of a surface's domain.
enum UvSide : int { UV_LOW_U = 1, UV_HIGH_U = 8, UV_LOW_V = 64, UV_HIGH_V = 512 };
/// Those that a place is next to, or beyond.
int MO_uv_point_sides(double u, double v, const zq_surface* surface, double tolerance);
/// Those that the whole curve runs along, or beyond.
int MO_uv_bs_on_domain_side(const zq_spline* uvCurve, const zq_surface* surface, double tolerance);

/// Every piece keeps to one u, or to one v.
bool MC_curve_is_isoparametric(const zq_curve* uvCurve, double tolerance);
/// A copy of the piece that holds the parameter; `nearest`, else the one that ends or starts next to it.
ZqOwned<zq_spline> MC_spline_at_param(const zq_curve* curve, double t, bool nearest = false);

/// A copy whose control points are the places of the surface nearest to the curve's. Null when there are none.
ZqOwned<zq_spline> MC_bs_cvs_to_uv(const zq_spline* curve, const zq_surface* surface);
