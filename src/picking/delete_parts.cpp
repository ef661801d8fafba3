/*
 * Takes edit points, vertices and rows of vertices out of splines, trying each change on a copy
 * first. If the copy survives, the node's history ends and the same change is made to the real
 * shape; if not, the node loses the shape and the caller gets false. Curves on surfaces differ:
 * there the changed copy itself takes the old curve's place.
 */
#include "picking/delete_parts.h"

#include <algorithm>

#include "construction/node_history.h"
#include "events/events.h"
#include "nurbs/build.h"
#include "nurbs/curves/forms.h"
#include "nurbs/vertices.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/spline_edits.h"
#include "scene/shapes/surface_curves.h"
#include "shapes/knots/taking_out.h"

namespace {

/// The node has lost its shape: that is its end for all that read it.
bool lose(Dag_node* node, int n) {
    // Comes before the shape is removed. The constant false lets callers return this call as their
    // own answer.
    mo_history_on_node_deleted(node);
    DAG_delete_spline_surface_n(node, n);
    return false;
}

/// Such nodes always show a curve.
bool isAtItsEnd(const Dag_node* node, const zq_spline& spline) {
    return DAG_get_type(node) == DAG_CURVE_2 && spline.spans < 2;
}

/// Tries it on a copy first: nothing ends for an edit that can't be.
template <class Edit>
bool edit(Dag_node* node, int n, nurbs::CurveReport vertices, const Edit& change) {
    // The change runs twice, on the copy and on the real spline, so it must give the same result
    // both times and keep nothing between the runs.
    const ZqOwned<zq_spline> tried(zq_copy(DAG_get_spline_n(node, n)));
    if (!change(*tried)) return lose(node, n);
    mo_history_delete(node);
    DAG_edit_zq_spline(DAG_get_spline_surface_n(node, n), vertices, [&](zq_spline* s) { return change(*s); });
    MSG_send_dag_modified_geometry(node);
    return true;
}

}  // namespace

bool DU_delete_edit_points(Dag_node* node, int n, std::span<const double> places) {
    const zq_spline* spline = DAG_get_spline_n(node, n);
    if (!spline) return false;
    const bool endsInFirst = DAG_get_type(node) == DAG_FACE;
    // The test for the end is repeated before each place, because spans get fewer on the way. Once
    // a DAG_CURVE_2 node is down to one span, the remaining places are passed over and count as
    // done.
    return edit(node, n, Vertices::Follow, [&](zq_spline& s) {
        return std::ranges::all_of(places, [&](double t) {
            return isAtItsEnd(node, s) || MC_take_out_edit_point(s, t, endsInFirst);
        });
    });
}

bool DU_delete_edit_points(MO_Curve_on_Surface* curve, std::span<const double> places) {
    const zq_spline* spline = DAG_cos_get_spline(curve);
    if (!spline) return false;
    ZqOwned<zq_spline> left(zq_copy(spline));
    const bool isLeft =
        std::ranges::all_of(places, [&](double t) { return MC_take_out_edit_point(*left, t); });
    // All places have to succeed before the curve is touched; the first failure deletes it whole.
    // On success the copy is handed over with release.
    if (isLeft)
        DAG_replace_curve_on_surface(curve, left.release());
    else
        DAG_delete_curve_on_surface(curve);
    return isLeft;
}

bool DU_delete_curve_cv(Dag_node* node, int n, int vertex) {
    const zq_spline* spline = DAG_get_spline_n(node, n);
    // A wrong number gives the same false as a lost shape but changes nothing, so callers must
    // look at the node before they delete it.
    if (!spline || vertex < 0 || vertex >= spline->cvCount()) return false;
    // Answers true with the vertex still there, and leaves the history alone.
    if (isAtItsEnd(node, *spline)) return true;
    const bool endsInFirst = DAG_get_type(node) == DAG_FACE;
    return edit(node, n, nurbs::CurveReport::without(vertex),
                [&](zq_spline& s) { return MC_take_out_cv(s, vertex, endsInFirst); });
}

bool DU_delete_cv_row(Dag_node* node, bool inV, int row) {
    const zq_surface* surface = DAG_get_zq_surface(node);
    if (!surface || row < 0 || row >= (inV ? surface->v : surface->u).cvCount()) return false;
    const ZqOwned<zq_surface> tried(zq_copy(surface));
    if (!MS_take_out_row(*tried, inV, row)) return lose(node, 1);
    mo_history_delete(node);
    // Only the direction that loses the row reports one gone; the other keeps all its vertices.
    nurbs::SurfaceReport vertices{Vertices::Keep, Vertices::Keep};
    (inV ? vertices.goneV : vertices.goneU) = row;
    return DAG_edit_zq_surface(DAG_get_spline_surface_n(node, 1), vertices,
                               [&](zq_surface& s) { return MS_take_out_row(s, inV, row); });
}
