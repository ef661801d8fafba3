#include "geometry/trims/trim_stages.h"

#include <algorithm>
#include <array>

#include "geometry/tolerance_record.h"
#include "nurbs/build.h"
#include "nurbs/closest/closest.h"
#include "nurbs/records.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/surfaces/surfaces.h"
#include "nurbs/surfaces/uv_domain.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "shapes/curves/samples.h"

namespace {

template <class Visit>
void forEachCurve(const Dag_node* surface, Visit visit) {
    for (MO_Curve_on_Surface* curve = DAG_get_curves_on_surface(surface); curve; curve = curve->next)
        visit(*curve);
}

}  // namespace

bool MO_cos_active_at_stage(const MO_Curve_on_Surface* curve, int stage) {
    constexpr uint32_t kNever = COS_TRIM_EDGE | COS_INVISIBLE | COS_INTERNAL | COS_IN_NO_STAGE;
    if (!curve || curve->flags & kNever || !curve->spline || curve->spline->spans < 1) return false;
    const auto own = static_cast<int>(curve->trimStage);
    return curve->flags & COS_TRIM_CURVE ? own == stage - 1 : own < stage;
}

std::vector<MO_Curve_on_Surface*> MO_curves_active_at_stage(const Dag_node* surface, int stage) {
    std::vector<MO_Curve_on_Surface*> curves;
    for (MO_Curve_on_Surface* curve = DAG_get_curves_on_surface(surface); curve; curve = curve->next)
        if (MO_cos_active_at_stage(curve, stage)) curves.push_back(curve);
    return curves;
}

const TrimStage* MO_trim_stage_along(const MO_Curve_on_Surface* curve) {
    return MO_trim_record_stage(DAG_get_trim_face(curve->surfaceNode),
                                static_cast<int>(curve->trimStage) + 1);
}

bool MO_runs_along_side(const MO_Curve_on_Surface& curve, const zq_surface& ground) {
    constexpr double kNear = 0.01;  // of the surface: no others are looked at
    const zq_mmbox& box = *zq_box(curve.spline);
    const auto isAlong = [&](bool v, double side) {
        const zq_surface::Direction& d = nurbs::directionOf(ground, v);
        const double near = kNear * (d.end() - d.start());
        if (box.min[v] < side - near || box.max[v] > side + near) return false;
        if (nurbs::UvDomain(ground).closes(v)) return false;  // a seam is no side
        const ZqOwned<zq_spline> line(v ? zq_bs_srf_v(side, &ground) : zq_bs_srf_u(side, &ground));
        const zq_spline* const sides[] = {line.get()};
        return MO_uv_curve_near_boundary_curves(curve.spline, &ground,
                                                MO_trim_crv_fit_tolerance(curve.surfaceNode), sides);
    };
    return std::ranges::any_of(std::array{false, true}, [&](bool v) {
        const zq_surface::Direction& d = nurbs::directionOf(ground, v);
        return isAlong(v, d.start()) || isAlong(v, d.end());
    });
}

int MO_cos_count_bounding_at_stage(const Dag_node* surface, uint32_t stage) {
    int count = 0;
    forEachCurve(surface, [&](const MO_Curve_on_Surface& curve) {
        if (curve.trimStage == stage && MO_cos_is_trim_boundary(&curve)) ++count;
    });
    return count;
}

std::optional<uint32_t> MO_cos_min_stage_by_owner(const Dag_node* surface, const void* ownerKey) {
    std::optional<uint32_t> earliest;
    forEachCurve(surface, [&](const MO_Curve_on_Surface& curve) {
        if (curve.ownerKey == ownerKey)
            earliest = std::min(earliest.value_or(curve.trimStage), curve.trimStage);
    });
    return earliest;
}

void MO_cos_cap_stage_all(MO_Curve_on_Surface* first, uint32_t stage) {
    for (MO_Curve_on_Surface* curve = first; curve; curve = curve->next)
        curve->trimStage = std::min(curve->trimStage, stage);
}

bool MO_trim_selector_is_valid(const zq_surface* surface, const trim_selector& selector, bool strict) {
    if (!surface || !(selector.u >= surface->u.start() && selector.u <= surface->u.end()) ||
        !(selector.v >= surface->v.start() && selector.v <= surface->v.end()))
        return false;
    return !strict || selector.edges.empty() ||
           std::ranges::any_of(selector.edges, [](const trim_selector::Edge& edge) {
               return !MO_cos_is_internal(edge.curve);
           });
}

TrimStagePoints MO_trim_stage_pick_points(const zq_surface* surface, const Trim_info* trims, int stage,
                                          bool strict) {
    TrimStagePoints picked;
    const TrimStage* its = MO_trim_record_stage(trims, stage);
    if (!its) return picked;
    picked.side = its->side;
    for (const trim_selector& pick : its->picks)
        if (MO_trim_selector_is_valid(surface, pick, strict)) picked.points.emplace_back(pick.u, pick.v);
    return picked;
}

bool MO_uv_curve_near_boundary_curves(const zq_spline* uvCurve, const zq_surface* surface, double tolerance,
                                      std::span<const zq_spline* const> sides) {
    constexpr int kInSpan = 3;
    zq_cpl points = MC_cpl_sample_bs(uvCurve, kInSpan);
    if (points.count() == 0 || !MC_cpl_eval_srf(uvCurve, surface, points)) return false;
    return std::ranges::any_of(sides, [&](const zq_spline* side) {
        const nurbs::CurveSearch search(side);
        for (int i = 0; i < points.count(); ++i) {
            nurbs::CurvePoint nearest;
            if (!search.closest(points.point(i), nearest) || nearest.distance > tolerance) return false;
        }
        return true;
    });
}
