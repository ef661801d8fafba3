#include "commands/trim/stage.h"

#include <memory>
#include <tuple>

#include "commands/history.h"
#include "commands/trim/cut.h"
#include "commands/trim/replay.h"
#include "commands/trim/trim_surface.h"
#include "geometry/trims/trim_curves.h"
#include "geometry/trims/trim_records.h"
#include "geometry/trims/trim_stages.h"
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

/// All that the curves cut what is left of the surface into, by whether a point lies there.
struct Regions {
    Regions(const Dag_node* surface, UvPoints points)
        : cut(surface, DAG_get_first_trim_region(surface), cuttingCurves(surface)) {
        if (cut.curves.empty()) return;
        for (size_t i = 0; i < cut.regions.size(); ++i)
            (MO_uv_region_points(cut.regions[i], points).empty() ? others : picked).push_back(i);
    }
    TrimCut cut;
    std::vector<size_t> picked, others;  ///< their numbers
};

/// Shows the regions of those numbers, as what a further stage has left.
void install(Dag_node* surface, TrimCut& cut, const std::vector<size_t>& staying, TrimSide side,
             UvPoints points, bool isDivided) {
    std::unique_ptr<Trim_info> trims = MO_trims_to_go_on_with(surface);
    const int stage = ++trims->stageCount;
    std::vector<std::pair<double, double>> left(points.begin(), points.end());
    for (size_t i = 0; i < cut.regions.size() && !left.empty(); ++i)
        for (const auto& point : MO_uv_region_points(cut.regions[i], left)) {
            std::erase(left, point);
            auto selector = std::make_unique<trim_selector>();
            std::tie(selector->u, selector->v) = point;
            selector->side = static_cast<uint32_t>(side);
            selector->stage = stage - 1;
            cut.remember(*selector, {i});
            MO_trim_record_insert_selector(trims.get(), std::move(selector));
        }
    if (isDivided) MO_trim_record_add_selector(trims.get(), 0, 0, kDivide, trims->stageCount++, nullptr);
    trims->currentStage = trims->stageCount;
    std::vector<UvRegion> regions;
    for (const size_t number : staying) regions.push_back(std::move(cut.regions[number]));
    trims->face = MO_join_uv_regions(std::move(regions)).release();
    std::vector<CurveRole> roles = MO_trim_roles(cut.curves, trims->face, stage);
    DAG_replace_trims(surface, std::move(trims), std::move(roles));
    MO_trim_cmd_ensure(surface);
    // Older trims may have covered a part of a curve, and may go away: from now on it is drawn there, too.
    if (stage == 1) return;
    for (const MO_Curve_on_Surface* curve : MO_trim_boundaries(surface, stage))
        if (!MO_trim_course(*curve).isClosed())
            for (MO_Command* drawer : MO_cmd_users(curve, NodeUse::Made)) drawer->touch();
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
    Regions regions(surface, points);
    if (regions.picked.empty() || regions.others.empty()) return reportNoRegions();
    install(surface, regions.cut, side == TrimSide::Keep ? regions.picked : regions.others, side, points,
            false);
    return true;
}

bool mo_extract_regions(Dag_node* surface, UvPoints points, std::vector<Dag_node*>* pieces) {
    if (!canTrim(surface, points)) return false;
    MO_record_trim_selectors_from_faces(surface);
    Regions regions(surface, points);
    const std::vector<size_t>& picked = regions.picked;
    if (picked.empty() || regions.cut.regions.size() < 2) return reportNoRegions();

    // Copies first: they begin with the trims and curves that the surface has now.
    const size_t own = regions.others.empty();
    std::vector<Dag_node*> nodes;
    for (size_t i = own; i < picked.size(); ++i) nodes.push_back(DAG_copy_node(surface));
    const auto giveAlone = [&](Dag_node* node, size_t region) {
        regions.cut.curves = cuttingCurves(node);
        const auto its = MO_uv_region_points(regions.cut.regions[region], points);
        install(node, regions.cut, {region}, TrimSide::Keep, its, true);
    };
    if (own)
        giveAlone(surface, picked[0]);
    else
        install(surface, regions.cut, regions.others, TrimSide::Discard, points, true);
    for (size_t i = 0; i < nodes.size(); ++i) {
        giveAlone(nodes[i], picked[i + own]);
        DAG_insert_beside(i ? nodes[i - 1] : surface, nodes[i]);
    }
    if (pieces) pieces->insert(pieces->end(), nodes.begin(), nodes.end());
    return true;
}
