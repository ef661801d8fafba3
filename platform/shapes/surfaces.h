// Surfaces as the modelling core asks for them.
#pragma once
#include <vector>

#include "nurbs/build.h"
#include "nurbs/surfaces/surface_knots.h"

inline zq_surface* MS_copy(const zq_surface* surface) {
    return zq_srf_copy(surface);
}

/// Across the box around its control points.
double MS_hull_size(const zq_surface& surface);

/// False for one that lies in a line or a point all over, such as a line that was moved along itself: u and v run within an angle.
bool MS_has_area(const zq_surface& surface, double angle = 1e-7);

/// Whether a direction starts or ends in one point: its control points there lie no farther apart. Periodic ones have no end.
bool MS_has_pole(const zq_surface& surface, bool inV, bool atEnd, double within);
/// All of these points go to their middle.
void MS_close_pole(zq_surface& surface, bool inV, bool atEnd);

/// Where the mesh of nodes begins, with one that carries knots alone.
inline zq_snode* MS_node_first(zq_surface* surface) {
    return startv_node(startu_node(zq_corner_node(surface)));
}
/// The node of the neighbouring control point; null beyond an edge.
inline zq_snode* MS_cv_u_next(const zq_snode* node) {
    return node ? node->nextu : nullptr;
}
inline zq_snode* MS_cv_v_next(const zq_snode* node) {
    return node ? node->nextv : nullptr;
}
inline zq_snode* MS_cv_u_prev(const zq_snode* node) {
    return node && node->prevu && node->prevu->Pw ? node->prevu : nullptr;
}
inline zq_snode* MS_cv_v_prev(const zq_snode* node) {
    return node && node->prevv && node->prevv->Pw ? node->prevv : nullptr;
}

/// The last node of the first row (column) whose knot doesn't lie beyond t; null before the domain.
zq_snode* MS_find_snode_less_or_equal(zq_surface* surface, bool alongV, double t);

/// Finds out both forms; edges this close meet. 0, or -1 for an unusable surface.
int MS_set_formuv(zq_surface* surface, double tolerance);
/// A periodic direction becomes a clamped one, in the same shape. Nothing to do for others.
int MS_periodic_convert_to_open_U(zq_surface* surface);
int MS_periodic_convert_to_open_V(zq_surface* surface);
/// 0 when the surface has at least this degree afterwards, else -1.
int MS_raise_degree_U(zq_surface* surface, int degree);
int MS_raise_degree_V(zq_surface* surface, int degree);

/// Replaces the surface by the nearest one without weights that has these degrees and so many even spans. With 0 spans it
/// takes as many as the tolerance needs. Directions are 1 for u, 2 for v and 3 for both; the other one keeps its own. 0, or
/// -1 and no change when no surface is near enough.
int MS_rebuild_surface(zq_surface* surface, double tolerance, int degreeU, int degreeV, int spansU,
                       int spansV, int directions);

/// Knots that fall back are mirrored at the one before.
void MS_mirror_fallen_knots(zq_surface* surface);
/// Takes rows away whose knots at the start are more than clamp it. True when there were any.
bool MS_drop_excess_start_knots(zq_surface* surface);
/// Puts a damaged surface right: both of these.
void MS_verify_surface(zq_surface* surface);
/// Puts a knot in the middle of every span; how many there were to put, -1 for an unusable surface.
int MS_subdivide_spans(zq_surface* surface);
int MS_subdivide_spans_u(zq_surface* surface);
int MS_subdivide_spans_v(zq_surface* surface);

/// How many knots lie within the tolerance of t, each as often as it occurs.
int MS_knot_count_near(double t, const zq_surface* surface, bool alongV, double tolerance);
/// t, moved to an end that it lies beyond or to a neighbouring knot. The tolerance is relative to the largest knot.
double MS_snap_to_knot(const zq_surface* surface, double t, double relativeTolerance, bool alongV);

/// Its parts between lines along which it has an edge of more than the angle, in radians: each of them is smooth. Neighbours share their
/// edge.
std::vector<ZqOwned<zq_surface>> MS_parts_between_creases(ZqOwned<zq_surface> surface, double angle);

/// Whether a lone span's rows of points turn back on themselves in a direction (0 for u, 1 for v), or hardly leave their start.
bool MS_single_span_folds(const zq_surface* surface, int direction, double tolerance);
/// Halves such a span, in the same shape: its halves are easier to search.
void MS_split_folded_single_span(zq_surface* surface, double tolerance);
