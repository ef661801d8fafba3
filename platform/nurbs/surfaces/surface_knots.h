// Edits of a surface's knots, degrees and parameters, one direction at a time. They happen in place, keep the shape
// and the control nodes that live on. Periodic directions stay periodic where nothing else is said. Status results
// are 0, or -1 for a null or unusable surface and for arguments that don't fit; the surface is then unchanged.
//
// `direction` is 0 for u and 1 for v.
#pragma once
#include "nurbs/records.h"

/// Raises the knot at t to this multiplicity, at most the degree. Answers how many knots were added. A knot within
/// the tolerance of t counts as t.
int zq_srf_add_kn(double t, int multiplicity, int direction, zq_surface* surface, double tolerance);
int zq_srf_add_knu(double t, int multiplicity, zq_surface* surface, double tolerance);
int zq_srf_add_knv(double t, int multiplicity, zq_surface* surface, double tolerance);
int zq_srf_add_uknot(double t, int multiplicity, zq_surface* surface, double tolerance);
int zq_srf_add_vknot(double t, int multiplicity, zq_surface* surface, double tolerance);
int zq_srf_add_knu_per(double t, zq_surface* surface, double tolerance);
int zq_srf_add_knv_per(double t, zq_surface* surface, double tolerance);
/// Adds a spline's inner knots, as often as the spline has them.
int zq_srf_crv_knots(zq_surface* surface, const zq_spline* spline, int direction);

/// Takes copies of the node's knot away while the surface stays within the tolerance. Answers how many went. A
/// negative count means those in excess of the degree, which go whatever the tolerance.
int zq_srf_rem_kn(zq_surface* surface, const zq_snode* node, int direction, int count, double tolerance);
/// Removes every knot the shape doesn't need. Here 1 means u, 2 v and 3 both.
int zq_srf_rem_kn_red(zq_surface* surface, double tolerance, int directions, int* error = nullptr);
/// Removes knots in excess of the degree, one row of control points each.
int zq_srf_rem_kn_mult(zq_surface* surface);

int zq_mlt_kn_srf(const zq_snode* node,
                  int direction);                ///< how many neighbouring nodes share this one's knot
int zq_n_spu_in_srf(const zq_surface* surface);  ///< spans that aren't empty
int zq_n_spv_in_srf(const zq_surface* surface);

/// Clamps both ends of a direction, cut down to [a, b] first. A periodic one then counts as closed.
int zq_srf_knmeu(double a, double b, zq_surface* surface);
int zq_srf_knmev(double a, double b, zq_surface* surface);
/// Clamps the directions whose code is 0; -2 leaves one as it is.
int zq_srf_mek(zq_surface* surface, int codeU, int codeV);
/// How often the end knot on an edge occurs. Edges are numbered as for `zq_bs_srf_e`.
int zq_srf_mek_mult(const zq_surface* surface, int edge);

/// Maps the domain linearly onto [a, b]. A domain that runs backwards is put right by it.
int zq_srf_chv_lnu(zq_surface* surface, double a, double b);
int zq_srf_chv_lnv(zq_surface* surface, double a, double b);
int zq_srf_reparamU(zq_surface* surface, double a, double b);
int zq_srf_reparamV(zq_surface* surface, double a, double b);
/// Shifts the domain to start at t.
int zq_srf_re_par_u(double t, zq_surface* surface);
int zq_srf_re_par_v(double t, zq_surface* surface);
/// Directions that run backwards start at 0 and ascend afterwards.
int zq_srf_fix_reversed_param(zq_surface* surface);

/// A new surface one degree higher, clamped in that direction. Null when it can't be.
zq_surface* zq_srf_deg_up(const zq_surface* surface, int direction);
zq_surface* zq_srf_deg_up_u(const zq_surface* surface);
zq_surface* zq_srf_deg_up_v(const zq_surface* surface);
/// Raises the degrees in place. Never lowers one: -1 when it is higher already.
int zq_srf_up_mu_mv(zq_surface* surface, int degreeU, int degreeV);

/// Knots 0, 1, 2 ..., clamped or periodic by the form. The shape changes, here and below.
int zq_set_srf_sim_knu(zq_surface* surface);
int zq_set_srf_sim_knv(zq_surface* surface);
/// The knots of a spline, or of another surface, with this degree and span count.
int zq_set_srf_bs_knu(const zq_spline* spline, zq_surface* surface);
int zq_set_srf_bs_knv(const zq_spline* spline, zq_surface* surface);
int zq_set_srf_dup_knu(const zq_surface* from, zq_surface* to);
int zq_set_srf_dup_knv(const zq_surface* from, zq_surface* to);

namespace nurbs {

struct Polygon;

inline zq_surface::Direction& directionOf(zq_surface& s, bool v) {
    return v ? s.v : s.u;
}
inline const zq_surface::Direction& directionOf(const zq_surface& s, bool v) {
    return v ? s.v : s.u;
}

/// One direction as a polygon whose points are whole rows across it.
Polygon polygonOf(const zq_surface& surface, bool v);
/// Puts an edited polygon back and drops what was derived from the old one.
void setPolygon(zq_surface& surface, bool v, Polygon&& polygon);
/// Ascending knots and a point for each pair of them. What is read without looking at every point asks this.
bool isMesh(const zq_surface* surface);
/// All points are numbers as well. What all edits ask first.
bool isSound(const zq_surface* surface);

}  // namespace nurbs
