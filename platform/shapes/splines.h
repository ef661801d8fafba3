// Single splines as the modelling core asks for them: copies, walks along control nodes, points at parameters that may lie
// a rounding error outside, lines of constant u or v, and pieces between breaks.
#pragma once
#include <vector>

#include "nurbs/build.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/measure.h"
#include "nurbs/records.h"

inline zq_spline* MC_copy(const zq_spline* spline) {
    return zq_bs_copy(spline);
}
inline double MC_bs_length(const zq_spline* spline, double tolerance, int* error = nullptr) {
    return zq_len_bs(spline, tolerance, error);
}
/// A line of degree 1 on [0, 1].
zq_spline* MC_line_spline(const double* from, const double* to, int dim);
/// The x and y coordinates.
zq_spline* MC_copy_to_xy(const zq_spline* spline);
/// Control points and knots of a spline with the same degree, spans, dimension and rationality. Null, and no change, when
/// they differ.
zq_spline* MC_copy_cvs_and_knots(const zq_spline* from, zq_spline* to);

// Nodes. The first ones carry knots alone.

inline zq_cnode* MC_node_first(zq_spline* spline) {
    return startt_node(spline);
}
inline zq_cnode* MC_node_last(zq_spline* spline) {
    return endt_node(spline);
}
/// The node of the next (previous) control point; null at the end (start).
inline zq_cnode* MC_cv_next(const zq_cnode* node) {
    return node ? node->next : nullptr;
}
inline zq_cnode* MC_cv_prev(const zq_cnode* node) {
    return node && node->prev && node->prev->Pw ? node->prev : nullptr;
}

// Points. Parameters outside an open spline count as its nearer end. 1, or 0 when there is nothing to evaluate; of a spline
// without spans the point is written all the same.

int MC_eval_snapped(double t, const zq_spline* spline, double* P);
int MC_eval_snapped_deriv(double t, const zq_spline* spline, double* P, double* P1);
int MC_eval_snapped_deriv2(double t, const zq_spline* spline, double* P, double* P1, double* P2);
/// The unit tangent that arrives at t (side 0) or leaves it (1). Where the spline stands still, it is the limit from that
/// side. False when there is no more of it than a point.
bool MC_unit_tangent_at(const zq_spline* spline, double t, int side, double* P, double* tangent);

/// What `zq_eval_bs_frenet` answers, but 1 on a straight stretch, where normal and binormal mean nothing.
int MC_eval_frenet_guarded(double t, const zq_spline* spline, double* tangent, double* curvature,
                           double* normal, double* binormal, double* torsion);
/// Point, unit tangent, the unit normal away from the centre of curvature, and normal x tangent. Straight stretches have a
/// frame too, the same all along. 0, or -1 for a mere point.
int MC_eval_frame(double t, const zq_spline* spline, double* P, double* tangent, double* normal,
                  double* binormal);

/// 1 when a curve in the parameter plane has one u (v) throughout, within the tolerance. Value and the range of the other
/// parameter, from its start to its end, may be null.
int MC_query_iso_u(const zq_spline* spline, double tolerance, double* u, double* fromV, double* toV);
int MC_query_iso_v(const zq_spline* spline, double tolerance, double* v, double* fromU, double* toU);

/// Exchanges two coordinates of every control point.
void MC_swap_cv_coordinates(zq_spline* spline, int i, int j);

// Pieces. The new curves belong to the caller.

/// Cuts at every inner knot that occurs more than once.
zq_curve* MC_break_at_multi_knots(const zq_spline* spline);
/// Cuts where the tangent turns by more than the angle with this cosine.
zq_curve* MC_split_at_kinks(const zq_spline* spline, double cosine);
/// Joins the pieces that follow each other smoothly: their unit tangents lie closer than the tolerance. A rational piece and
/// one without weights stay apart unless `force` is set.
zq_curve* MC_merge_tangent_continuous(const zq_curve* curve, double tolerance, bool force);

/// A spline in space whose control points lie in two places, one behind the other, becomes the line between them, on the
/// same parameters. True when it does.
bool MC_bs_to_line_if_two_points(zq_spline* spline);
void MC_crv_lines_from_two_point_pieces(zq_curve* curve);

/// Joins a piece to the end of a spline, which takes it over. 1, or 0 and no change.
inline int MC_attach_left(zq_spline* spline, zq_spline** piece) {
    return zq_bs_merge(spline, piece) == 0;
}

/// A copy in which no two neighbouring control points coincide, so that the spline has a direction everywhere. The shape
/// moves by less than `ZQ_tol_dist10`. Null when all points are one.
zq_spline* MC_fix_close_cvs(const zq_spline* spline);

/// The unit normal of the closed control polygon: looked at from where it points to, the corners go round clockwise. 0 for
/// polygons without an area.
int MC_cv_polygon_normal(const zq_spline* spline, double* normal);
int MC_crv_cv_polygon_normal(const zq_curve* curve, double* normal);
/// The first k coordinates of all control points, k from 1 to 4; nothing for another k.
std::vector<double> MC_cvs_to_new_array(const zq_spline* spline, int k);
