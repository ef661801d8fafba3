/*
 * Gives a trimmed surface curves along the edges of its faces and a first stage of picked regions,
 * and finds the curve that runs along a given edge. A lookup by edge may have missing curves made
 * before it searches. Curves made here carry COS_TRIM_EDGE and stage 0, and later steps tell them
 * from others by that flag. They are gathered before the faces change, and those whose edge is
 * gone are deleted afterwards.
 */
#include "geometry/trims/trim_curves.h"

#include <functional>
#include <utility>

#include "commands/history.h"
#include "commands/trim/trim_surface.h"
#include "geometry/edits/followed_curves.h"
#include "geometry/trims/trim_matching.h"
#include "geometry/trims/trim_records.h"
#include "nurbs/build.h"
#include "nurbs/faces/faces.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/rings.h"
#include "scene/shapes/surface_curves.h"
#include "shapes/chains/pieces.h"
#include "system/nesting.h"

// Each face gives one pick to keep, at a point found in it; where none is found, the face gets no
// pick. Stages that are already recorded stay as they are.
void MO_record_trim_selectors_from_faces(Dag_node* surface) {
    Trim_info* const trims = DAG_get_trim_face(surface);
    if (!trims || !trims->face || !trims->stages.empty()) return;
    TrimStage first{TrimSide::Keep};
    zq_for_ring(trims->face, [&](const zq_face* face) {
        trim_selector inside;
        if (zq_uv_f_act(face, &inside.u, &inside.v, 100 * ZQ_tol_knot)) first.picks.push_back(inside);
    });
    MO_trim_record_set_stage(trims, 1, std::move(first));
    trims->currentStage = 1;
    // Curves from makeCurveOf keep stage 0, the others join the stage just recorded.
    for (MO_Curve_on_Surface* curve = DAG_get_curves_on_surface(surface); curve; curve = curve->next)
        if (!(curve->flags & COS_TRIM_EDGE)) curve->trimStage = 1;
}

/// Null where there is none.
static const MO_Curve_on_Surface* firstShown(const Dag_node* surface) {
    const MO_Curve_on_Surface* curve = DAG_get_curves_on_surface(surface);
    while (MO_cos_is_internal(curve)) curve = curve->next;
    return curve;
}

static void makeCurveOf(const zq_tedge* edge, Dag_node* surface) {
    if (!edge->pedge || zq_te_on_srf_e(edge) >= 0) return;
    zq_spline* spline = MC_merge_to_single_bspline(edge->pedge);
    MO_Curve_on_Surface* curve = DAG_create_curve_on_surface(surface, spline);
    // Without a curve the spline is still ours to free.
    if (!curve) return zq_delete(&spline);
    curve->flags |= COS_TRIM_EDGE;
    curve->trimStage = 0;
}

/// Making a curve asks for those of the trim edges first.
static bool isMaking = false;

void MO_cos_rebuild_from_trims(Dag_node* surface) {
    const Trim_info* const trims = DAG_get_trim_face(surface);
    // The exchange comes last, so that a return for want of faces doesn't leave isMaking set and
    // block later calls. A nested call finds it set and returns at once.
    if (!trims || !trims->face || std::exchange(isMaking, true)) return;
    const nesting::Postponed messages;  // programs may trim the surface anew
    // Where a command cuts the faces again, those without curves are about to go.
    if (!firstShown(surface) && !MO_trim_cmd_find(surface)) {
        zq_for_ring_edges(trims->face, [&](const zq_tedge* edge) { makeCurveOf(edge, surface); });
        DAG_update_trim_info(surface);
    }
    MO_record_trim_selectors_from_faces(surface);
    isMaking = false;
}

// Only unnumbered curves that no command made or reads are listed, so deleting one takes nothing
// from a command.
std::vector<MO_Curve_on_Surface*> MO_cos_made_of_trim_edges(const Dag_node* surface) {
    std::vector<MO_Curve_on_Surface*> made;
    if (MO_trim_cmd_find(surface)) return made;  // users' own may be among them
    for (MO_Curve_on_Surface* curve = DAG_get_curves_on_surface(surface); curve; curve = curve->next)
        if (curve->flags & COS_TRIM_EDGE && !MO_cos_is_internal(curve) && MO_cos_number(curve) == 0 &&
            MO_cmd_users(curve, NodeUse::Made).empty() && MO_cmd_users(curve, NodeUse::Read).empty())
            made.push_back(curve);
    return made;
}

// The list has to be gathered before the faces change, and its curves must still exist, as each is
// looked up among the present edges.
void MO_cos_leave_trim_edges(Dag_node* surface, const std::vector<MO_Curve_on_Surface*>& madeOfFormer) {
    for (MO_Curve_on_Surface* curve : madeOfFormer)
        if (!MO_cos_find_trim_edge(surface, curve)) DAG_delete_curve_on_surface(curve);
}

// Where several curves match, the first in the surface's list wins.
template <class IsMeant>
static std::optional<CurveAlongEdge> findAlong(const Dag_node* surface, zq_tedge* edge, IsMeant isMeant) {
    for (MO_Curve_on_Surface* curve = DAG_get_curves_on_surface(surface); curve; curve = curve->next) {
        if (!isMeant(curve)) continue;
        if (const auto match = MO_uv_curve_match_trim_edge(curve->spline, edge))
            return CurveAlongEdge{curve, match->from, match->to};
    }
    return std::nullopt;
}

std::optional<CurveAlongEdge> MO_cos_follower_along(const Dag_node* surface, zq_tedge* edge) {
    return findAlong(surface, edge, [](const MO_Curve_on_Surface* curve) {
        return MO_cos_is_trim_boundary(curve) && MO_cos_number(curve) != 0;
    });
}

std::optional<CurveAlongEdge> MO_cos_find_for_trim_edge(Dag_node* surface, zq_tedge* edge) {
    // Internal curves have to be found here, as the last search skips them. A numbered one that
    // isn't internal has to wait for the rebuild and is searched for again.
    if (const auto its = MO_cos_follower_along(surface, edge); its && MO_cos_is_internal(its->curve))
        return its;
    MO_cos_rebuild_from_trims(surface);
    return findAlong(surface, edge, std::not_fn(MO_cos_is_internal));
}
