/*
 * Turns picked curves, surfaces and shells round, and keeps the frames drawn for them in step.
 * `MO_reverse_picked_objects` sorts each pick by its kind, changes it, counts it and then passes
 * the same change to its frames. An empty change concerns only the side that surfaces and shells
 * show.
 */
#include "geometry/picked_directions.h"

#include <utility>

#include "base/linear.h"
#include "events/events.h"
#include "geometry/edits/parameter_edits.h"
#include "nurbs/build.h"
#include "nurbs/curves/curves.h"
#include "options/global.h"
#include "scene/described/attribute_edits.h"
#include "scene/flags.h"
#include "scene/look/render_info.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"

void MO_update_frame_records(const PickedDirection& of, std::span<DirectionFrame> frames,
                             DirectionChange change) {
    for (DirectionFrame& frame : frames) {
        // Compared by address, so frames must point at the very elements that are passed in, not
        // at copies.
        if (frame.of != &of) continue;
        if (!change) {
            frame.isOtherSide = !frame.isOtherSide;
            if (frame.normal) frame.normal = -*frame.normal;
            continue;
        }
        if (change == UvChange::Swap) std::swap(frame.alongU, frame.alongV);
        // `ReverseBoth` is named in both conditions, so it negates both directions.
        if (change == UvChange::ReverseBoth || change == UvChange::ReverseU) frame.alongU = -frame.alongU;
        if (change == UvChange::ReverseBoth || change == UvChange::ReverseV) frame.alongV = -frame.alongV;
    }
}

namespace {

bool reverseCurveOnSurface(MO_Curve_on_Surface* curve) {
    zq_spline* turned = zq_copy(DAG_cos_get_spline(curve));
    // The turning is tried on a copy, so a failure leaves the curve as it was and adds nothing to
    // the count.
    if (zq_bs_dir_rev(turned) != 0) return zq_delete(&turned), false;
    // Read before the curve is replaced. Run the other way, what was on its left is on its right,
    // so the inside changes over while the wall stays.
    const CosSides before = MO_cos_sides(curve);
    DAG_replace_curve_on_surface(curve, turned, {MO_other_side(before.inside), before.wall});
    return true;
}

bool reverseCurves(Dag_node* node) {
    bool done = false;
    // `|=` calls the function even when `done` is already true, so no curve is skipped. The
    // message goes out once, after the last one.
    for (Spline_surface* ss = DAG_get_spline_surface(node); ss; ss = ss->next) done |= MO_reverse_curve(ss);
    if (done) MSG_send_dag_modified_geometry(node);
    return done;
}

void chooseSide(Dag_node* node, DirectionChange change) {
    constexpr int kChangesToo = 2;
    if (!change || tuiIntegerOption("mo_vn_change_with_gn") == kChangesToo)
        DAG_flip_surface_orientation(node);
    else
        DAG_set_surface_orientation(node, false);
}

}  // namespace

ReversedCounts MO_reverse_picked_objects(std::span<const PickedDirection> picked, bool all,
                                         DirectionChange change, std::span<DirectionFrame> frames) {
    ReversedCounts counts;
    for (const PickedDirection& each : picked) {
        if (!each.isActive && !all) continue;
        // Asked first, since a picked curve on a surface may also name the node it lies on.
        if (each.curve) {
            counts.curves += reverseCurveOnSurface(each.curve);
        } else if (DAG_get_zq_spline(each.node)) {
            // Adds one for the node, however many curves it holds.
            counts.curves += reverseCurves(each.node);
        } else if (DAG_get_zq_surface(each.node) || DAG_get_zq_shell(each.node)) {
            ++(DAG_get_zq_shell(each.node) ? counts.shells : counts.surfaces);
            if (change) mo_srf_node_reverse_dir(each.node, *change);
            chooseSide(each.node, change);
        }
        MO_update_frame_records(each, frames, change);
    }
    return counts;
}
