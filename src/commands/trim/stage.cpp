#include "commands/trim/stage.h"

#include <algorithm>
#include <memory>

#include "application/tolerances.h"
#include "construction/trim_records.h"
#include "geometry/surfaces/trim_stages.h"
#include "geometry/surfaces/uv_regions.h"
#include "geometry/trim_curves.h"
#include "nurbs/build.h"
#include "nurbs/rings.h"
#include "scene/copies/copies.h"
#include "scene/edits.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "scene/shapes/trim_edits.h"
#include "system/user_messages.h"

namespace {

constexpr uint32_t kDivide = 3;  // the side of a stage that only says that pieces went to other nodes

/// That cut the surface at its next stage. Edges along one have its number here, from 1 on, as their mark.
std::vector<MO_Curve_on_Surface*> cuttingCurves(const Dag_node* surface) {
    const int stage = DAG_get_trim_face_list(surface) + 1;
    std::vector<MO_Curve_on_Surface*> curves;
    for (MO_Curve_on_Surface* curve = DAG_get_curves_on_surface(surface); curve; curve = curve->next)
        if (MO_cos_active_at_stage(curve, stage)) curves.push_back(curve);
    return curves;
}

struct Regions {
    std::vector<UvRegion> picked, others;
};

/// All that the curves cut what is left of the surface into.
Regions regionsOf(const Dag_node* surface, UvPoints points) {
    Regions found;
    std::vector<const zq_spline*> curves;
    for (const MO_Curve_on_Surface* curve : cuttingCurves(surface)) curves.push_back(curve->spline);
    if (curves.empty()) return found;

    ZqOwnedFaces whole;
    const zq_face* faces = DAG_get_first_trim_region(surface);
    if (!faces) whole.reset(zq_face_srf(DAG_get_zq_surface(surface)));
    for (UvRegion& region : MO_uv_regions(faces ? faces : whole.get(), curves, get_cos_gap())) {
        const bool isPicked = !MO_uv_region_points(region, points).empty();
        (isPicked ? found.picked : found.others).push_back(std::move(region));
    }
    return found;
}

/// The curves along which the faces end have made them, and take part in no later stage.
std::vector<CurveRole> rolesOf(const Dag_node* surface, const zq_face* faces, int stage) {
    const std::vector<MO_Curve_on_Surface*> curves = cuttingCurves(surface);
    std::vector<bool> isUsed(curves.size() + 1, false);
    zq_for_ring(faces, [&](const zq_face* face) {
        zq_for_ring(face->outer, [&](const zq_boundary* boundary) {
            zq_for_ring(boundary->first,
                        [&](zq_tedge* edge) { isUsed[std::exchange(edge->mark, 0)] = true; });
        });
    });
    std::vector<CurveRole> roles;
    for (size_t i = 0; i < curves.size(); ++i)
        if (isUsed[i + 1])
            roles.push_back(
                {curves[i], (curves[i]->flags & ~COS_TRIM_CURVE) | COS_TRIM_EDGE, uint32_t(stage - 1)});
    return roles;
}

/// Shows the regions, as what a further stage has left.
void install(Dag_node* surface, std::vector<UvRegion> regions, TrimSide side, UvPoints points,
             bool isDivided) {
    std::unique_ptr<Trim_info> trims = MO_trim_record_clone_header(DAG_get_trim_face(surface, true));
    const int stage = ++trims->stageCount;
    for (const auto& [u, v] : points)
        MO_trim_record_add_selector(trims.get(), u, v, static_cast<uint32_t>(side), stage - 1, nullptr);
    if (isDivided) MO_trim_record_add_selector(trims.get(), 0, 0, kDivide, trims->stageCount++, nullptr);
    trims->currentStage = trims->stageCount;
    trims->face = MO_join_uv_regions(std::move(regions)).release();
    std::vector<CurveRole> roles = rolesOf(surface, trims->face, stage);
    DAG_replace_trims(surface, std::move(trims), std::move(roles));
}

bool canTrim(Dag_node* surface, UvPoints points) {
    if (!DAG_get_zq_surface(surface) || !DAG_get_curves_on_surface(surface)) return false;
    if (points.empty()) api_prompt_printf("Trim: no regions for trimming operation.");
    return !points.empty();
}
bool reportNoRegions() {
    api_error_printf("Closed regions not found.  Surface unchanged.");
    return false;
}

}  // namespace

bool mo_trim_node_with_picks(Dag_node* surface, TrimSide side, UvPoints points) {
    if (!canTrim(surface, points)) return false;
    MO_record_trim_selectors_from_faces(surface);
    Regions regions = regionsOf(surface, points);
    std::vector<UvRegion>& staying = side == TrimSide::Keep ? regions.picked : regions.others;
    if (regions.picked.empty() || regions.others.empty()) return reportNoRegions();
    install(surface, std::move(staying), side, points, false);
    return true;
}

bool mo_extract_regions(Dag_node* surface, UvPoints points, std::vector<Dag_node*>* pieces) {
    if (!canTrim(surface, points)) return false;
    MO_record_trim_selectors_from_faces(surface);
    Regions regions = regionsOf(surface, points);
    if (regions.picked.empty() || regions.picked.size() + regions.others.size() < 2) return reportNoRegions();

    // Copies first: they begin with the trims and curves that the surface has now.
    const size_t own = regions.others.empty();
    std::vector<Dag_node*> nodes;
    for (size_t i = own; i < regions.picked.size(); ++i) nodes.push_back(DAG_copy_node(surface));
    const auto giveAlone = [&](Dag_node* node, UvRegion region) {
        const auto its = MO_uv_region_points(region, points);
        std::vector<UvRegion> alone;
        alone.push_back(std::move(region));
        install(node, std::move(alone), TrimSide::Keep, its, true);
    };
    if (own)
        giveAlone(surface, std::move(regions.picked[0]));
    else
        install(surface, std::move(regions.others), TrimSide::Discard, points, true);
    for (size_t i = 0; i < nodes.size(); ++i) {
        giveAlone(nodes[i], std::move(regions.picked[i + own]));
        DAG_insert_beside(i ? nodes[i - 1] : surface, nodes[i]);
    }
    if (pieces) pieces->insert(pieces->end(), nodes.begin(), nodes.end());
    return true;
}
