#include "commands/surfaces/rebuild_surface.h"

#include <cmath>

#include "commands/registry.h"
#include "commands/surfaces/rebuild_name.h"
#include "commands/trim/absent.h"
#include "commands/trim/handed_trims.h"
#include "commands/trim/trim_surface.h"
#include "display/views/units.h"
#include "geometry/edits/uv_remap.h"
#include "geometry/transforms.h"
#include "geometry/world_copies.h"
#include "scene/flags.h"
#include "scene/places/transform.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "scene/shapes/trim_edits.h"
#include "scene/shapes/waiting_curves.h"
#include "scene/symmetry/symmetry_view.h"
#include "shapes/faces.h"
#include "system/user_messages.h"

namespace {

const CommandRow row(RebuildSurface::kNumber, kRunsWhenTrimmed | kRunsWhenUntrimmed,
                     makeCommand<RebuildSurface>);

const char* wordsFor(SurfaceRebuildWay way) {
    using enum SurfaceRebuildWay;
    switch (way) {
        case Match:
            return "match knots";
        case Uniform:
            return "uniform";
        case SingleKnots:
            return "delete multiple knots";
        case Reduce:
            return "reduce spans";
        case NonRational:
        case Plain:
            return "non-rational";
        case CubicFit:
            return "non-rat cubic least squares";
        case CubicHermite:
            return "non-rat cubic hermite";
    }
    return "";
}

bool canLeaveDirection(SurfaceRebuildWay way) {
    using enum SurfaceRebuildWay;
    return way == Uniform || way == SingleKnots || way == Reduce;
}
bool holdsTolerance(SurfaceRebuildWay way) {
    using enum SurfaceRebuildWay;
    return way == Reduce || way == NonRational || way == CubicFit || way == CubicHermite;
}

/// The knots of a curve, or those of a surface in one direction.
std::optional<zq_surface::Direction> knotsOf(const std::optional<Input<Dag_node*>>& node, bool v) {
    if (!node) return {};
    if (const zq_surface* surface = DAG_get_zq_surface(*node)) return v ? surface->v : surface->u;
    const zq_spline* curve = DAG_get_zq_spline(*node);
    if (!curve) return {};
    zq_surface::Direction knots;
    knots.degree = curve->degree, knots.spans = curve->spans, knots.form = curve->form;
    knots.knots = curve->knots;
    return knots;
}

/// False where the parameters are the same.
bool mapOfDomains(const zq_surface& from, const zq_surface& to, qxLinear::AffineMatrix& map) {
    const double low[] = {from.u.start(), from.v.start(), 0}, high[] = {from.u.end(), from.v.end(), 0};
    const double toLow[] = {to.u.start(), to.v.start(), 0}, toHigh[] = {to.u.end(), to.v.end(), 0};
    double matrix[4][4];
    if (!MO_box_map_matrix(matrix, low, high, toLow, toHigh)) return false;
    map = qxLinear::AffineMatrix(matrix);
    return true;
}

}  // namespace

template class CommandOf<RebuildSurface>;

/// A new result stands in the surface's group, and moves and turns about the same points.
bool RebuildSurface::placeNew(const zq_surface& rebuilt, const std::string& name) {
    showNew(result, DAG_new_surface_node(zq_srf_copy(&rebuilt), name.c_str()), MO_symm_parent(surface));
    if (!result || DAG_is_deleted(result)) return false;  // whoever heard of it has deleted it
    DAG_copy_transform(surface, result);
    return true;
}

/// What the surface has besides its shape goes with a new result.
void RebuildSurface::dressNew(const zq_surface& before) {
    DAG_copy_display(surface, result);
    qxLinear::AffineMatrix map;
    const bool isMapped = mapOfDomains(before, *DAG_get_zq_surface(result), map);
    for (const MO_Curve_on_Surface* curve = DAG_get_curves_on_surface(surface); curve; curve = curve->next) {
        if (MO_cos_is_internal(curve) || MO_cos_is_trim_boundary(curve) || DAG_is_curve_waiting(curve))
            continue;
        MO_Curve_on_Surface* copy = MO_cos_copy(curve);
        if (isMapped) MO_cos_list_remap_uv(copy, map);
        if (!DAG_add_curve_on_surface(result, copy)) MO_cos_free(&copy);
    }
}

std::string RebuildSurface::whatFor() const {
    std::string text = "Rebuild surface " + surface->name + " (" + wordsFor(way);
    if (canLeaveDirection(way) && inU != inV) text += inU ? " in U" : " in V";
    return text + ")";
}

void RebuildSurface::report(const zq_surface& before, const zq_surface& after) const {
    const std::string what = whatFor();
    if (!reportsDeviation) {
        const bool isQuiet = way == SurfaceRebuildWay::CubicFit || way == SurfaceRebuildWay::CubicHermite;
        if (!isQuiet) api_prompt_printf("%s completed.  Deviation not computed.", what.c_str());
        return;
    }
    api_prompt_printf("%s:  maximum error computation...", what.c_str());
    SurfaceGap gap = MS_apart_at_most(after, before);
    UNITS_to_display(0, &gap.distance);
    if (holdsTolerance(way)) {
        double asked = tolerance;
        UNITS_to_display(0, &asked);
        api_prompt_printf("%s, requested tolerance (%6.4f):", what.c_str(), asked);
    } else {
        api_prompt_printf("%s completed.", what.c_str());
    }

    const double was = double(before.u.spans) * before.v.spans, is = double(after.u.spans) * after.v.spans;
    std::string change = "unchanged";
    if (is != was)
        change = (is < was ? "reduced " : "increased ") +
                 std::to_string(int(100 - 100 * std::min(is, was) / std::max(is, was))) + "%";
    if (gap.distance > 0)
        api_prompt_printf("  Resulting surface complexity %s.  Max. error %6.4f at (%6.4f, %6.4f).",
                          change.c_str(), gap.distance, gap.u, gap.v);
    else
        api_prompt_printf("  Resulting surface complexity %s.", change.c_str());
}

int RebuildSurface::run() {
    if (result && MO_is_absent(surface)) return MO_set_absent(result, true), 0;
    const ZqOwned<zq_surface> before = MO_copy_world_surface(surface);
    if (!before) return -2;
    const auto alongU = knotsOf(patternU, false), alongV = knotsOf(patternV, true);
    ZqOwned<zq_surface> rebuilt =
        MS_rebuilt(*before, *this, alongU ? &*alongU : nullptr, alongV ? &*alongV : nullptr);
    if (!rebuilt) {
        api_prompt_printf("%s failed.", whatFor().c_str());
        return 1;
    }
    report(*before, *rebuilt);

    const bool isNew = !result;
    const std::string name = nameOfRebuilt(surface, "Surface");
    if (isNew && !placeNew(*rebuilt, name)) return 1;
    ZqOwnedFaces faces = MO_copy_faces_to_hand_on(surface.place(), {&result, 1});
    if (faces) {
        qxLinear::AffineMatrix map;
        if (mapOfDomains(*before, *rebuilt, map)) MO_trim_faces_remap_uv(faces.get(), map);
        TR_forget_space_curves(faces.get());
    }
    if (!show(result, std::move(rebuilt), std::move(faces), name.c_str())) return 1;
    if (isNew && result) dressNew(*before);
    return 0;
}
