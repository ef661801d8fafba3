// Surfaces as wholes: their curves of constant parameter, cutting, joining, turning and lengthening them. Status
// results are 0, or -1 for null, unusable or unfitting input, which then stays as it was; builders answer null.
//
// Edges are numbered 0 v start, 1 u end, 2 v end, 3 u start.
#pragma once
#include "nurbs/records.h"

/// The curve at constant u (v), running along v (u) with the surface's knots. `reused` gets the result where given.
zq_spline* zq_bs_srf_u(double u, const zq_surface* surface, zq_spline* reused = nullptr);
zq_spline* zq_bs_srf_v(double v, const zq_surface* surface, zq_spline* reused = nullptr);
/// The curve at constant u (direction 0) or v (1).
zq_spline* zq_bs_srf_u_v(int direction, double t, const zq_surface* surface, zq_spline* reused = nullptr);
zq_spline* zq_bs_srf_e(const zq_surface* surface, int edge);
/// All edges in a row, beginning with the first one. Those that are one point are left out.
zq_curve* zq_crv_srf(const zq_surface* surface);
zq_curve* zq_crv_srf_u(double u, const zq_surface* surface);
zq_curve* zq_crv_srf_v(double v, const zq_surface* surface);

/// A surface from arrays: points along u first, each followed by its weight where rational and not multiplied by it;
/// knots as the records keep them.
zq_surface* zq_srf_from_array(int dim, int rational, int degreeU, int degreeV, int spansU, int spansV,
                              int formU, int formV, const double* points, const double* knotsU,
                              const double* knotsV);
/// A mesh with the knots of one spline in u and another in v; points are all zero.
zq_surface* zq_bld_srf_uv_bs(const zq_spline* alongU, const zq_spline* alongV);
/// One span on [0, 1] each way; points are all zero.
zq_surface* zq_bld_srf_Bez(int dim, int degreeU, int degreeV, int rational);
/// One span's patch, on its own part of the domain. The target is overwritten.
int zq_srf_sp_to_Bez(const zq_surface* surface, int spanU, int spanV, zq_surface* patch);

zq_snode* zq_snd_ij(zq_surface* surface, int i, int j);
int zq_ij_snd(const zq_surface* surface, const zq_snode* node, int* i, int* j);
/// The node that begins the patch at (u, v). Null outside the domain.
zq_snode* zq_find_snode(double u, double v, zq_surface* surface);

/// First and last parameters, two numbers each.
int zq_dom_def_srf(const zq_surface* surface, double* rangeU, double* rangeV);
/// Spans that aren't empty, and the parameters that bound them: one more than spans.
int zq_span2_count(const zq_surface* surface, int* spansU, int* spansV);
int zq_span2_vector(const zq_surface* surface, double* boundsU, double* boundsV);

/// Cuts at t, in u (direction 1) or v (2). The surface keeps the part before, the part behind is new.
int zq_srf_div(double t, int direction, zq_surface** surface, zq_surface** behind);

/// Joins b behind a in u (v): b's first row gives way to a's last. The other direction is made to fit. b is taken over.
int zq_srf_mrg_u(zq_surface* a, zq_surface** b);
int zq_srf_mrg_v(zq_surface* a, zq_surface** b);
/// 1 when b begins in u where a ends, within `ZQ_tol_dist`.
int zq_srf_srf_chku(const zq_surface* a, const zq_surface* b);

/// The sum of two surfaces with the same degrees and knots, or for mode 0 their difference. Weights are added too.
zq_surface* zq_srf_merge(const zq_surface* a, const zq_surface* b, int mode);

/// Exchanges u and v. The normal turns over.
int zq_srf_trns(zq_surface* surface);
/// Turns a direction round; its parameters change their sign.
int zq_srf_rev_dir_u(zq_surface* surface);
int zq_srf_rev_dir_v(zq_surface* surface);
/// Turns the surface so that its corners come to lie near the given points: (u start, v start), (u end, v start),
/// (u end, v end), (u start, v end). Its shape stays.
int zq_srf_match_corners(zq_surface* surface, const double* p0, const double* p1, const double* p2,
                         const double* p3);

/// Moves an end of the domain to t; the span there grows or shrinks with it and keeps its polynomial.
int zq_srf_xtd_u_left(zq_surface* surface, double t);
int zq_srf_xtd_u_right(zq_surface* surface, double t);
int zq_srf_xtd_v_left(zq_surface* surface, double t);
int zq_srf_xtd_v_right(zq_surface* surface, double t);
/// A new surface that reaches further on all four sides, by a fraction of its length in that direction. Closed
/// directions and poles stay.
zq_surface* zq_srf_ext_fract(const zq_surface* surface, double fraction);

/// Moves the contents of one surface into another record, which keeps its address and nodes. The emptied one is freed
/// and the pointer cleared.
int zq_srf_transfer(zq_surface** from, zq_surface* to);

namespace nurbs {

/// Cuts a direction down to [from, to]. A periodic one may be cut across its seam.
int partIn(zq_surface& surface, bool v, double from, double to);
/// Like `rowsInserted`, for u and v that have changed places.
void directionsExchanged(zq_surface& surface);
/// Gives two surfaces the same degree, domain (a's) and knots in one direction. Both keep their shape.
bool makeCompatible(zq_surface& a, zq_surface& b, bool v);

}  // namespace nurbs
