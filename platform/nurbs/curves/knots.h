// Edits of a spline's knots and degree. They happen in place, keep the shape and the control nodes that live on, and
// answer 0, or -1 for a null or unusable spline and parameters outside it; it is then unchanged. Periodic splines
// stay periodic where nothing else is said.
#pragma once
#include "nurbs/records.h"

/// Raises the knot at t to this multiplicity, at most the degree. 1: it was there already. A knot within the tolerance
/// of t counts as t.
int zq_bs_add_kn_eps(double t, int multiplicity, zq_spline* spline, double tolerance);
int zq_bs_add_kn(double t, int multiplicity, zq_spline* spline);
int zq_bs_add_knot(double t, int multiplicity, zq_spline* spline, double tolerance);
int zq_bs_ins_kn(double t, int multiplicity, zq_spline* spline);

/// Takes copies of the node's knot away while the curve stays within the tolerance. Answers how many went.
int zq_bs_rem_knot(zq_spline* spline, const zq_cnode* node, int count, double tolerance);
int zq_bs_rem_kn(double t, int count, zq_spline* spline, double tolerance);
/// Removes every knot the shape doesn't need; all removals together stay within the tolerance. Answers 1, or 0 for a
/// spline or a tolerance that can't be used.
int zq_bs_rem_kn_red(zq_spline* spline, double tolerance);
/// Removes knots in excess of the degree, one control point each, and what of the multiple ones the shape doesn't need.
int zq_bs_rem_kn_mult(zq_spline* spline);

/// Takes a control node out with its point and its knot; what follows moves up. The shape changes.
int zq_db_cnd(zq_cnode** node);

int zq_mlt_kn_bs(const zq_cnode* node);      ///< how many neighbouring nodes share this one's knot
int zq_n_sp_in_bs(const zq_spline* spline);  ///< spans that aren't empty

/// Maps the domain linearly onto [a, b].
int zq_bs_chv_ln(zq_spline* spline, double a, double b);
int zq_bs_chv_ln01(zq_spline* spline);
int zq_crv_chv_ln(zq_curve* curve, double a, double b);
/// Shifts the domain to start at t; a curve's pieces follow one another from there.
int zq_bs_re_par(double t, zq_spline* spline);
int zq_crv_re_par(double t, zq_curve* curve);

/// Clamps the start (-1), the end (1) or both (0). A periodic spline is clamped at both and counts as closed.
int zq_bs_mek(zq_spline* spline, int end = 0);
/// Makes the knots outside a periodic spline's domain repeat those inside.
int zq_bsp_end_kn(zq_spline* spline);

/// Uniform knots from a to b, clamped or periodic by the spline's form. The shape changes.
int zq_set_bs_unif_kn(double a, double b, zq_spline* spline);
/// The same knots as another spline of this degree and span count.
int zq_set_bs_dup_kn(const zq_spline* from, zq_spline* to);

/// A new spline, clamped, one degree higher. Null when it can't be.
zq_spline* zq_bs_deg_up(const zq_spline* spline);
/// Raises the degree in place. Never lowers it: -1 when it is higher already.
int zq_set_deg_bs(zq_spline* spline, int degree);

/// Each gets the knots that only the other has, where their domains overlap; then as often as the other has them.
int zq_bs_kn_refine_eps(zq_spline* a, zq_spline* b, double tolerance);
int zq_bs_knmlt_compat_eps(zq_spline* a, zq_spline* b, double tolerance);
/// Makes degree, rationality, domain and knots equal: a takes b's domain, and both keep their shape.
int zq_bs_compat_eps(zq_spline* a, zq_spline* b, double tolerance);
int zq_bs_compat(zq_spline* a, zq_spline* b);

/// Moves the contents of one spline into another record, which keeps its address, chain and nodes. The emptied one is
/// freed and the pointer cleared.
int zq_bs_transfer(zq_spline** from, zq_spline* to);

namespace nurbs {

struct Polygon;
Polygon polygonOf(const zq_spline& spline);
/// Puts an edited polygon back and drops what was derived from the old one.
void setPolygon(zq_spline& spline, Polygon&& polygon);
/// Ascending knots, finite numbers, room for every point. What all edits ask first.
bool isSound(const zq_spline* spline);

}  // namespace nurbs
