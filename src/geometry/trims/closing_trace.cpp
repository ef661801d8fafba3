#include "geometry/trims/closing_trace.h"

#include <cmath>
#include <unordered_set>

#include "geometry/trims/cut.h"
#include "geometry/trims/loose_ends.h"
#include "geometry/trims/trim_stages.h"
#include "geometry/world_copies.h"
#include "nurbs/rings.h"
#include "scene/flags.h"
#include "scene/shapes/geometry.h"
#include "shapes/curves/samples.h"

namespace {

/// It came with the cut, and runs along no curve. Both sides of a seam have a twin, too, but that lies elsewhere.
bool closesGap(const zq_tedge* edge) {
    if (edge->mark != 0 || !edge->twin || !edge->pedge || !edge->twin->pedge) return false;
    const UvEnds own = MO_uv_ends_of(*edge->pedge->first), other = MO_uv_ends_of(*edge->twin->pedge->first);
    const auto isNear = [](const nurbs::UvPoint& a, const nurbs::UvPoint& b) {
        return std::hypot(a[0] - b[0], a[1] - b[1]) <= ZQ_tol_knot;
    };
    return isNear(own[0], other[1]) && isNear(own[1], other[0]);
}

}  // namespace

std::vector<zq_cpl> MO_trace_closing(const Dag_node* surface) {
    std::vector<zq_cpl> lines;
    const ZqOwned<zq_surface> inWorld = MO_copy_world_surface(surface);
    if (!inWorld || DAG_is_trimmed_away(surface)) return lines;
    const auto draw = [&](const zq_spline& uvCurve, double from, double to) {
        constexpr int kSteps = 49;
        zq_cpl& line = lines.emplace_back();
        line.dim = 4;
        for (int i = 0; i <= kSteps; ++i) {
            const double place[] = {0, 0, 0, std::lerp(from, to, double(i) / kSteps)};
            zq_cpl_app_pt(&line, place);
        }
        MC_cpl_eval_srf(&uvCurve, inWorld.get(), line);
    };

    std::vector<const zq_spline*> curves;
    for (const MO_Curve_on_Surface* curve :
         MO_curves_active_at_stage(surface, DAG_get_trim_face_list(surface) + 1))
        curves.push_back(curve->spline);
    const ZqOwnedFaces whole(zq_face_srf(DAG_get_zq_surface(surface)));
    const zq_face* const shown = DAG_get_first_trim_region(surface);
    std::vector<UvOverlap> together;
    const std::vector<UvRegion> regions =
        MO_uv_regions(shown ? shown : whole.get(), curves, MO_trim_gap(surface), &together);
    for (const UvOverlap& stretch : together)
        draw(*curves[stretch.first - 1], stretch.firstAt[0], stretch.firstAt[1]);
    std::unordered_set<const zq_tedge*> otherSides;
    for (const UvRegion& region : regions)
        zq_for_ring_edges(region.get(), [&](const zq_tedge* edge) {
            if (!closesGap(edge) || otherSides.contains(edge)) return;
            otherSides.insert(edge->twin);
            const zq_spline& line = *edge->pedge->first;
            draw(line, line.start(), line.end());
        });
    return lines;
}
