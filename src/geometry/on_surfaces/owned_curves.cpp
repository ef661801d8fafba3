/*
 * Finds the curves on a surface by the key in `ownerKey`, and counts, relabels, deletes or hands
 * them over. Nearly all of it runs through `forEachOf`, which walks the surface's list and calls
 * back for each match. The handover first collects the old and the new curves, then moves the new
 * shapes into the old records and swaps the keys of each pair. A single deletion by the old key
 * then clears away whatever is no longer wanted.
 */
#include "geometry/on_surfaces/owned_curves.h"

#include <algorithm>
#include <utility>

#include "application/lists.h"
#include "events/events.h"
#include "geometry/trims/trim_records.h"
#include "geometry/trims/trim_stages.h"
#include "nurbs/build.h"
#include "nurbs/curves/knots.h"
#include "scene/asks.h"
#include "scene/shapes/surface_curves.h"

namespace {

/// The curves may be freed on the way.
template <class Visit>
void forEachOf(const Dag_node* surface, const void* owner, Visit visit) {
    // Curves that are nobody's carry null, so without this a null owner would match them all, and
    // a deletion would take them.
    if (!owner) return;
    for (MO_Curve_on_Surface* curve : VO_ll_items(DAG_get_curves_on_surface(surface)))
        if (curve->ownerKey == owner) visit(curve);
}

}  // namespace

std::vector<MO_Curve_on_Surface*> MO_cos_collect_by_owner(const Dag_node* surface, const void* owner) {
    std::vector<MO_Curve_on_Surface*> curves;
    forEachOf(surface, owner, [&](MO_Curve_on_Surface* curve) { curves.push_back(curve); });
    return curves;
}

MO_Curve_on_Surface* MO_cos_next_by_owner(const Dag_node* surface, const MO_Curve_on_Surface* after,
                                          const void* owner) {
    // The key of `after` isn't looked at, only its link, so it may have been given away but must
    // not have been freed.
    MO_Curve_on_Surface* curve = after ? after->next : DAG_get_curves_on_surface(surface);
    while (curve && curve->ownerKey != owner) curve = curve->next;
    // For a null owner the loop stops at a curve that is nobody's; that one is dropped here.
    return owner ? curve : nullptr;
}

int MO_cos_count_by_owner(const Dag_node* surface, const void* owner) {
    int count = 0;
    forEachOf(surface, owner, [&](const MO_Curve_on_Surface*) { ++count; });
    return count;
}
int MO_cos_count_visible_by_owner(const Dag_node* surface, const void* owner) {
    int count = 0;
    forEachOf(surface, owner, [&](const MO_Curve_on_Surface* curve) { count += !MO_cos_is_internal(curve); });
    return count;
}

void MO_cos_rekey_owner(Dag_node* surface, const void* owner, void* newOwner) {
    forEachOf(surface, owner, [&](MO_Curve_on_Surface* curve) { curve->ownerKey = newOwner; });
}

int MO_cos_rekey_owner_notify(Dag_node* surface, const void* owner, void* newOwner) {
    int count = 0;
    forEachOf(surface, owner, [&](MO_Curve_on_Surface* curve) {
        // Before the change: internal curves aren't announced.
        MSG_send_pre_cos_modified(curve);
        MSG_send_cos_modified(curve);
        curve->flags |= COS_INTERNAL;
        curve->ownerKey = newOwner;
        ++count;
    });
    return count;
}

int MO_cos_cap_stage_by_owner(Dag_node* surface, const void* owner, uint32_t stage) {
    int count = 0;
    forEachOf(surface, owner, [&](MO_Curve_on_Surface* curve) {
        // Counted before the cap, as afterwards none would be above it. At stage 2, curves of
        // stages 1, 2 and 5 become 1, 2 and 2, and the count is 1.
        count += curve->trimStage > stage;
        curve->trimStage = std::min(curve->trimStage, stage);
    });
    return count;
}

int MO_cos_delete_by_owner(Dag_node* surface, const void* owner) {
    int count = 0;
    forEachOf(surface, owner, [&](MO_Curve_on_Surface* curve) {
        MO_cos_free(&curve);
        ++count;
    });
    return count;
}

int MO_cos_release_internal_by_owner(Dag_node* surface, const void* owner) {
    int count = 0;
    forEachOf(surface, owner, [&](MO_Curve_on_Surface* curve) {
        if (!MO_cos_is_internal(curve)) return;
        // Both are read now because the curve is gone when they are needed.
        const bool wasBoundary = MO_cos_is_trim_boundary(curve);
        const uint32_t stage = curve->trimStage;
        MO_cos_free(&curve);
        ++count;
        Trim_info* trims = DAG_get_trim_face(surface);
        // The freed curve no longer counts here, so only the last one that bounds a stage takes
        // the stage's record with it.
        if (!wasBoundary || !trims || MO_cos_count_bounding_at_stage(surface, stage) > 0) return;
        // The records are numbered one higher than the curves' stages: stage 0 is removed as 1.
        MO_trim_record_remove_stage(trims, static_cast<int>(stage) + 1);
    });
    if (count > 0) DAG_update_trim_info(surface);
    return count;
}

void MO_cos_release_owner(Dag_node* surface, const void* owner) {
    // Must come first: once the key is null, the internal curves couldn't be found by their owner.
    MO_cos_release_internal_by_owner(surface, owner);
    MO_cos_rekey_owner(surface, owner, nullptr);
}

namespace {

/// The curve stays the same record, down to its control nodes where there are as many.
void takeShape(MO_Curve_on_Surface& curve, MO_Curve_on_Surface& from) {
    // Without a new shape the curve keeps its old one, and nobody is notified.
    if (!from.spline) return;
    MSG_send_pre_cos_modified(&curve);
    if (curve.spline)
        zq_bs_transfer(&from.spline, curve.spline);
    else
        curve.spline = std::exchange(from.spline, nullptr);
    curve.flags |= COS_CHANGED;
    MSG_send_cos_modified(&curve);
}

}  // namespace

bool MO_cos_transfer_owner(Dag_node* surface, void* owner, void* newOwner, std::optional<uint32_t> stage) {
    if (!surface || !owner) return false;
    // Both lists are taken before any key changes, since the swaps below would alter what a search
    // finds.
    const auto before = MO_cos_collect_by_owner(surface, owner),
               made = MO_cos_collect_by_owner(surface, newOwner);
    if (before.empty()) {
        if (stage) MO_cos_cap_stage_by_owner(surface, newOwner, *stage);
        return false;
    }
    if (made.empty()) {
        MO_cos_rekey_owner_notify(surface, owner, newOwner);
        return false;
    }

    // With 3 old curves and 5 new ones there are 3 pairs, and 2 new ones are added. With 5 old and
    // 3 new, the last 2 old ones keep the old key and are deleted.
    const size_t pairs = std::min(before.size(), made.size());
    const auto matched = std::span(before).first(pairs);
    const uint32_t first = before[0]->trimStage;
    // Additional curves can only join a stage that is unambiguous, so all the paired old ones must
    // agree on it.
    const bool share =
        std::ranges::all_of(matched, [=](const auto* curve) { return curve->trimStage == first; });
    const bool bound = std::ranges::all_of(matched, MO_cos_is_trim_boundary);
    for (size_t i = 0; i < made.size(); ++i) {
        // The old record lives on with its own trim stage; only the shape comes from the new one.
        if (i < pairs) {
            // The emptied one goes with those that are left over.
            before[i]->ownerKey = newOwner;
            made[i]->ownerKey = owner;
            takeShape(*before[i], *made[i]);
        } else if (share) {
            // If the paired old ones are all at stage 2, an additional curve goes to 2 as well.
            // Were they at 2 and 3, it would keep the stage it was made with.
            made[i]->trimStage = first;
            if (bound) made[i]->flags |= COS_TRIM_CURVE;
        }
    }
    // By now the old key marks the new records whose shapes were taken and the old ones without a
    // partner.
    MO_cos_delete_by_owner(surface, owner);
    sceneAsks.drawCurvesOnSurface(surface);
    return true;
}
