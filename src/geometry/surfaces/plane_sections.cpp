/*
 * Cuts a surface with a plane and appends the resulting space curves to the caller's list, trimmed
 * to the face if it has an outer boundary. Each branch comes as a space curve and a uv curve, and
 * the stretches found inside the face on the latter trim the former, so both must share one
 * parameter.
 */
#include "geometry/surfaces/plane_sections.h"

#include "base/linear/shapes.h"
#include "geometry/curves/pieces.h"
#include "geometry/curves/uv_clip.h"
#include "nurbs/curves/curves.h"
#include "nurbs/meeting/sections.h"

bool MS_cut_with_plane(const zq_surface* surface, const zq_face* face, const qxLinear::Plane& plane,
                       double tolerance, std::vector<ZqOwned<zq_spline>>& curves) {
    zq_Hsegs found;
    const int status =
        zq_srf_contour_2crv(surface, plane.point().data(), plane.normal().data(), tolerance, &found);
    // A surface lying in the plane counts as success but adds no curves.
    if (status != ZQ_SECTION_DONE) return status == ZQ_SECTION_COINCIDENT;
    for (const zq_xseg& branch : found.segments) {
        ZqOwned<zq_spline> whole(MC_merge_to_single_bspline(branch.space));
        // Curves from earlier branches stay in the list on this failure.
        if (!whole) return false;
        if (!face || !face->outer) {
            curves.push_back(std::move(whole));
            continue;
        }
        const ZqOwned<zq_spline> onSurface(MC_merge_to_single_bspline(branch.curve1));
        for (const auto& [from, to] : MO_uv_stretches_in_face(onSurface.get(), face))
            if (zq_spline* part = zq_bs_trim(from, to, whole.get())) curves.emplace_back(part);
    }
    return true;
}
