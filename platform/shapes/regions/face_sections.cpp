/*
 * Intersects two surfaces as if they were untrimmed, then keeps only the stretches of the sections
 * that lie within both faces. The two result curves grow together, one piece of each per stretch.
 */
#include "shapes/regions/face_sections.h"

#include "application/tolerances.h"
#include "nurbs/curves/curves.h"
#include "nurbs/meeting/sections.h"
#include "shapes/chains/pieces.h"
#include "shapes/regions/uv_clip.h"

FaceSections MS_intersect_surfaces_on_faces(const zq_surface* first, const zq_face* firstFaces,
                                            const zq_surface* second, const zq_face* secondFaces) {
    FaceSections sections;
    const auto meetings = zq_bld_ssxh(first, second, get_trim_crv_fit_tolerance());
    if (!meetings || zq_x_srf_srf_eps(meetings.get()) != ZQ_SECTION_DONE) return sections;
    const auto add = [](ZqOwned<zq_curve>& curve, zq_spline* part) {
        // Made with its first piece, so that a result without pieces stays null.
        if (!curve) curve.reset(zq_bld_crv(2));
        zq_crv_app_bs(curve.get(), part);
    };
    for (const zq_xseg& segment : meetings->segments) {
        if (!segment.curve1 || !segment.curve2) continue;
        // Where a surface has a crease, so have they.
        const ZqOwned<zq_spline> onFirst(MC_merge_to_single_bspline(segment.curve1)),
            onSecond(MC_merge_to_single_bspline(segment.curve2));
        if (!onFirst || !onSecond) continue;
        // One range serves both curves: for a stretch from 0.2 to 0.7 both are trimmed from 0.2 to
        // 0.7, which keeps their parameters in common.
        for (const auto& [from, to] : MO_meeting_within_faces(firstFaces, *onFirst, secondFaces, *onSecond)) {
            zq_spline* part = zq_bs_trim(from, to, onFirst.get());
            if (!part) continue;  // too short for its parameters
            add(sections.onFirst, part);
            add(sections.onSecond, zq_bs_trim(from, to, onSecond.get()));
        }
    }
    return sections;
}
