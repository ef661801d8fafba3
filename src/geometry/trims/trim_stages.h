// Which curves on a surface take part in its trims. A surface is trimmed stage by stage, each along the curves that it has by
// then.
#pragma once
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "geometry/trims/trim_records.h"
#include "nurbs/fwd.h"

/// Whether the surface can be cut along the curve at a stage, which counts from 1.
bool MO_cos_active_at_stage(const MO_Curve_on_Surface* curve, int stage);
std::vector<MO_Curve_on_Surface*> MO_curves_active_at_stage(const Dag_node* surface, int stage);
/// It would only cut slivers off, and part that side.
bool MO_runs_along_side(const MO_Curve_on_Surface& curve, const zq_surface& ground);
/// The stage that it takes part in, or did. Null where the surface has none of that number.
const TrimStage* MO_trim_stage_along(const MO_Curve_on_Surface* curve);
/// How many trim boundaries came with the stage.
int MO_cos_count_bounding_at_stage(const Dag_node* surface, uint32_t stage);
/// The earliest stage of an owner's curves.
std::optional<uint32_t> MO_cos_min_stage_by_owner(const Dag_node* surface, const void* ownerKey);
/// The curve and all that follow it in its list belong to this stage at the latest.
void MO_cos_cap_stage_all(MO_Curve_on_Surface* first, uint32_t stage);

/// A picked point still says something: it lies on the surface, and `strict`, not only commands know the curves around its
/// region.
bool MO_trim_selector_is_valid(const zq_surface* surface, const trim_selector& selector, bool strict);
/// The valid points that a stage was picked with, and what was to become of their regions.
struct TrimStagePoints {
    TrimSide side = TrimSide::Keep;
    std::vector<std::pair<double, double>> points;
};
TrimStagePoints MO_trim_stage_pick_points(const zq_surface* surface, const Trim_info* trims, int stage,
                                          bool strict);

/// Whether the curve, on its surface, runs along one of these all the way.
bool MO_uv_curve_near_boundary_curves(const zq_spline* uvCurve, const zq_surface* surface, double tolerance,
                                      std::span<const zq_spline* const> sides);
