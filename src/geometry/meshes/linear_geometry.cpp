/*
 * Resamples a node's surface into bilinear pieces, or else turns its curves into polylines, and
 * puts the result into the same node.
 */
#include "geometry/meshes/linear_geometry.h"

#include "geometry/edits/reshape.h"
#include "geometry/meshes/sampling.h"
#include "scene/edits.h"
#include "scene/shapes/geometry.h"
#include "shapes/drawn/polylines.h"

bool MO_node_to_linear_geometry(Dag_node* node) {
    if (DAG_get_zq_surface(node)) {
        const ZqOwned<zq_surface> flat = MS_bilinear_sample_surface(DAG_get_spline_surface(node));
        if (!flat) return false;
        MO_reshape_surface(node, *flat);
        DAG_set_patch_precision(node, 2);  // the samples are spans now
        return true;
    }
    bool changed = false;
    // Curves are numbered from 1. One for which no polyline comes back keeps its shape and doesn't
    // count as a change.
    for (int n = 1; n <= DAG_count_splines(node); ++n)
        if (const ZqOwned<zq_spline> polyline{MC_polyline_approx(DAG_get_spline_n(node, n))}) {
            MO_reshape_curve(node, n, *polyline);
            changed = true;
        }
    return changed;
}
