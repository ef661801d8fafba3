#include "shapes/regions/plane_sections.h"

#include "base/linear/matrix.h"
#include "base/linear/shapes.h"
#include "nurbs/curves/curves.h"
#include "nurbs/meeting/sections.h"
#include "shapes/chains/pieces.h"
#include "shapes/regions/uv_clip.h"

using qxLinear::Point;

bool MS_can_meet_plane(const zq_surface& surface, const qxLinear::AffineMatrix& toWorld,
                       const qxLinear::Plane& plane, double tolerance) {
    if (surface.dim != 3) return false;
    // The plane is looked at from where the points are.
    const double origin = plane.eval(Point(0, 0, 0) * toWorld);
    const double rise[] = {plane.eval(Point(1, 0, 0) * toWorld) - origin,
                           plane.eval(Point(0, 1, 0) * toWorld) - origin,
                           plane.eval(Point(0, 0, 1) * toWorld) - origin};
    bool isAbove = false, isBelow = false;
    const int stride = surface.stride();
    for (size_t i = 0; i + stride <= surface.cvs.size() && !(isAbove && isBelow); i += stride) {
        const double* cv = &surface.cvs[i];
        const double weight = surface.weightOf(cv);
        const double height = rise[0] * cv[0] + rise[1] * cv[1] + rise[2] * cv[2] + origin * weight;
        // What is no number is nowhere, and left to those who look closer.
        isAbove |= !(height <= -tolerance * weight);
        isBelow |= !(height >= tolerance * weight);
    }
    return isAbove && isBelow;
}

bool MS_cut_with_plane(const zq_surface* surface, const zq_face* face, const qxLinear::Plane& plane,
                       double tolerance, std::vector<ZqOwned<zq_spline>>& curves) {
    if (surface && !MS_can_meet_plane(*surface, {}, plane, tolerance)) return true;
    zq_Hsegs found;
    const int status =
        zq_srf_contour_2crv(surface, plane.point().data(), plane.normal().data(), tolerance, &found);
    if (status != ZQ_SECTION_DONE) return status == ZQ_SECTION_COINCIDENT;
    for (const zq_xseg& branch : found.segments) {
        ZqOwned<zq_spline> whole(MC_merge_to_single_bspline(branch.space));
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
