// Curves on surfaces as they run in space, and how they lie in the surface's parameters.
#pragma once
#include <optional>
#include <vector>

#include "base/linear/matrix.h"
#include "geometry/curves/uv_polylines.h"
#include "nurbs/build.h"
#include "nurbs/curves/points.h"

struct Dag_node;
struct Dag_path;
struct MO_Curve_on_Surface;

// In space

/// Points on the surface, each with the curve's parameter behind it; a list for each run.
std::vector<zq_cpl> MO_cos_3d_polyline(const MO_Curve_on_Surface* curve, const UvSampling& sampling = {});

/// The curve where it lies in the surface's domain, as rational cubics, taken through a matrix. There they stay within the
/// tolerance. Null when nothing of it does.
ZqOwned<zq_curve> MO_cos_build_3d_curve(const MO_Curve_on_Surface* curve, double tolerance,
                                        const qxLinear::AffineMatrix& matrix = {});
/// The piece of it that holds a parameter, in the surface's own space or where the node stands in the world.
ZqOwned<zq_spline> MO_cos_piece_3d_at_param(const MO_Curve_on_Surface* curve, double t, bool inWorld,
                                            const Dag_path* path = nullptr);

/// Unit vectors; `across` is tangent x normal.
struct MO_CurveFrame {
    qxLinear::Point origin;
    qxLinear::Vector normal{0, 0, 1}, tangent{1, 0, 0}, across{0, 1, 0};
};
/// With another surface in place of the curve's own, as one that stands in the world. Nothing where the surface has no normal
/// or the curve stands still.
std::optional<MO_CurveFrame> MO_cos_frame_at(const MO_Curve_on_Surface* curve, double t,
                                             const zq_surface* surface = nullptr);

/// In the world.
double MO_cos_length(const MO_Curve_on_Surface* curve, const Dag_path* path = nullptr);
/// Between two parameters, on any surface.
double MO_uv_curve_length(const zq_spline* uvCurve, const zq_surface* surface, double from, double to);

// In the parameters

/// Sides of a surface's domain.
enum UvSide : int { UV_LOW_U = 1, UV_HIGH_U = 8, UV_LOW_V = 64, UV_HIGH_V = 512 };
/// Those that a place is next to, or beyond.
int MO_uv_point_sides(double u, double v, const zq_surface* surface, double tolerance);
/// Those that the whole curve runs along, or beyond.
int MO_uv_bs_on_domain_side(const zq_spline* uvCurve, const zq_surface* surface, double tolerance);
int MO_cos_on_domain_side(const MO_Curve_on_Surface* curve, double tolerance);

/// Every piece keeps to one u, or to one v.
bool MC_curve_is_isoparametric(const zq_curve* uvCurve, double tolerance);
/// A copy of the piece that holds the parameter; `nearest`, else the one that ends or starts next to it.
ZqOwned<zq_spline> MC_spline_at_param(const zq_curve* curve, double t, bool nearest = false);

/// A curve on surface along a line of constant v, or of constant u. Without undo. A trimmed surface may get several.
std::vector<MO_Curve_on_Surface*> MO_cos_iso_curve_create(Dag_node* surface, double value, bool constantV);

/// A copy whose control points are the places of the surface nearest to the curve's. Null when there are none.
ZqOwned<zq_spline> MC_bs_cvs_to_uv(const zq_spline* curve, const zq_surface* surface);
