// Questions about splines and curves: straight, planar, smooth, sound, the same.
#pragma once
#include <functional>

#include "nurbs/records.h"

/// 0: not planar within `ZQ_tol_dist`; 1: planar, with its unit normal, about which it runs counter-clockwise; 2: straight, with one of
/// its normals. Plane curves of dimension 2 have the z axis. `within`: how far control points may lie beside the plane, if that is more.
int zq_q_bs_planar(const zq_spline* spline, double* normal, double within = 0);
int zq_q_crv_planar(const zq_curve* curve, double* normal);

/// 1 where the tangent doesn't turn by more than the angle with this cosine. Ends that aren't joined are smooth.
int zq_q_G1_at_t(double t, const zq_spline* spline, double cosine);
int zq_q_node_G1(const zq_cnode* node, double cosine);
namespace nurbs {
/// It never leaves its place but for rounding.
bool isPoint(const zq_spline& spline);
/// All inner knots of a spline where it turns by more.
std::vector<double> kinks(const zq_spline* spline, double cosine);
/// All inner knots in u, or v, along which a surface has an edge somewhere: its normal turns by more than `ZQ_tol_parall` allows.
std::vector<double> creases(const zq_surface& surface, bool v);
/// The same with another opinion of what an edge is. It may be asked about a surface of the same shape with other parameters.
std::vector<double> creasesWhere(const zq_surface& surface, bool v,
                                 const std::function<bool(const zq_surface&, bool v, double knot)>& hasEdge);
/// Across a line of constant u, or v, as where control points lie on each other.
bool standsStill(const zq_surface& surface, bool v, double t);
}  // namespace nurbs
/// The same for every knot and joint of a spline, a curve, a surface or a face's surface, with `ZQ_tol_parall`.
int zq_q_G1(const zq_ob* object);

int zq_q_Bez(const zq_spline* spline);  ///< 1: one clamped span
int zq_q_bs_endknot(double t,
                    const zq_spline* spline);  ///< 1: t is an end of the domain, within the knot tolerance
int zq_q_crv_clsd(const zq_curve* curve);
/// 1 when the point is the curve's start, 2 its end; 0 neither.
int zq_q_pt_on_crv_soe(const double* point, const zq_curve* curve, double tolerance);

/// The node that begins the span at t. Null outside the domain.
zq_cnode* zq_find_cnode(double t, zq_spline* spline);
/// Finds out the form and whether the spline is a straight line.
int zq_set_flags_bs(zq_spline* spline);

/// 0 for a usable object, -1 when its numbers don't fit together.
int zq_check(const zq_ob* object);

/// 0 when the records agree; else what differs first, as `zq_message` tells it. The form isn't compared.
int zq_bs_compare(const zq_spline* a, const zq_spline* b, double knotTolerance, double distanceTolerance,
                  double weightTolerance);
int zq_srf_compare(const zq_surface* a, const zq_surface* b, double knotTolerance, double distanceTolerance,
                   double weightTolerance);
/// 100 and more: the surfaces differ; 200 and more: boundary curves do.
int zq_face_compare(const zq_face* a, const zq_face* b, double knotTolerance, double distanceTolerance,
                    double weightTolerance);
/// The same for any two objects, within `ZQ_tol_mach`.
int zq_compare(const zq_ob* a, const zq_ob* b);
const char* zq_message(const zq_ob* object, int code);
/// 1 when two splines have the same shape within the tolerance, whatever their direction, degree, knots and domain.
/// Speeds may differ by a constant factor only.
int zq_q_bs_same(const zq_spline* a, const zq_spline* b, double tolerance);
