// Cutting, joining, turning round and lengthening splines and curves. Status results are 0, or -1 for null, unusable
// or unfitting input, which then stays as it was; builders answer null.
#pragma once
#include "nurbs/records.h"

/// The part from t0 to t1 as a new open spline. A periodic spline may be cut across its seam: t1 counts up to one
/// period past t0. Null for a part shorter than the knot tolerance.
zq_spline* zq_bs_trim(double t0, double t1, const zq_spline* spline);
zq_curve* zq_crv_trim(const zq_curve* curve, double t0, double t1);

/// Cuts at t. The part before t is returned, the spline keeps the rest. Null, and no change, at an end.
zq_spline* zq_bs_div(zq_spline* spline, double t);
/// The other way round: the part behind t is returned, the spline keeps the beginning.
zq_spline* zq_bs_split_keep(zq_spline* spline, double t);
/// Like `zq_bs_div`, whole pieces before t going with the returned curve.
zq_curve* zq_crv_div(zq_curve* curve, double t);
/// Cuts a spline down to its domain: clamped ends, open.
int zq_bs_end_trim(zq_spline* spline);

/// Moves the end (start) of the domain to t; the last (first) span grows or shrinks with it and keeps its polynomial.
int zq_bs_xtd_right(zq_spline* spline, double t);
int zq_bs_xtd_left(zq_spline* spline, double t);
zq_cnode* zq_cnd_bs_right(zq_spline* spline);  ///< the node of the last control point

/// Joins b onto the end of a, its parameters following on. b's first point gives way to a's last one. Degree and
/// rationality are made equal. `zq_bs_merge` takes b over and clears the pointer, `zq_bs_tmerge` only reads it.
int zq_bs_merge(zq_spline* a, zq_spline** b);
int zq_bs_tmerge(zq_spline* a, const zq_spline* b);
/// Joins the pieces that meet within `ZQ_tol_dist2`; the curve starts at t.
int zq_crv_bs_merge(double t, zq_curve* curve);

/// Appends a chain to another; answers the first one's beginning (the second's when there is no first).
zq_spline* zq_bs_app_bsl(zq_spline* chain, zq_spline* added);
/// Moves b's pieces to the end of a, which is returned. b stays, empty.
zq_curve* zq_crv_combine(zq_curve* a, zq_curve* b);
int zq_set_nbs(zq_curve* curve);  ///< counts the pieces of a chain that was linked by hand
/// Moves the start of the second spline onto the end of the first.
int zq_bs_join_ends(const zq_spline* first, zq_spline* second);
/// Cuts pieces where the tangent turns by more than `ZQ_tol_parall` allows. Answers the number of cuts.
int zq_crv_split_bs_G1(zq_curve* curve);

/// Turns the direction round. `rev_dir` changes the sign of the parameters, `dir_rev` keeps the domain.
int zq_bs_rev_dir(zq_spline* spline);
int zq_bs_dir_rev(zq_spline* spline);
int zq_crv_rev_dir(zq_curve* curve);
int zq_crv_dir_rev(zq_curve* curve);
