#include "shapes/regions/project.h"

#include "nurbs/curves/curves.h"
#include "nurbs/distances/distances.h"
#include "nurbs/meeting/sections.h"
#include "shapes/chains/pieces.h"
#include "shapes/rebuild/refit.h"

ZqOwned<zq_spline> MO_uv_curve_in_space(const zq_spline& uvCurve, const zq_surface& surface, double tolerance,
                                        nurbs::EvenSpans wanted, double* deviation) {
    if (deviation) *deviation = 0;
    const ZqOwned<zq_curve> fitted(zq_crv_fit_bs_uv(&uvCurve, &surface, tolerance));
    if (!fitted) return nullptr;
    ZqOwned<zq_spline> curve(zq_bs_copy(fitted->first));
    if (wanted.spans <= 0) return curve;
    ZqOwned<zq_spline> even(
        zq_bld_bs_kn(3, nullptr, nullptr, 0, wanted.degree, wanted.spans, 0, ZQ_FORM_OPEN, 1));
    if (!even || MC_bs_mvls_fit_crv(curve.get(), even.get(), 3) < 0) return nullptr;
    const nurbs::DeviationRules rules{.precision = 0.01 * tolerance, .withBeyond = true};
    if (const auto most = deviation ? nurbs::largestDeviation(nurbs::Measured(curve.get()),
                                                              nurbs::Measured(even.get()), rules)
                                    : std::nullopt)
        *deviation = most->distance;
    return even;
}

bool MO_intersect_surfaces(const zq_surface& a, const zq_surface& b, double tolerance, UvCurves& onA,
                           UvCurves& onB, bool* lieTogether) {
    const auto meeting = zq_bld_ssxh(&a, &b, tolerance);
    const int status = meeting ? zq_x_srf_srf_eps(meeting.get()) : ZQ_SECTION_BAD_INPUT;
    if (lieTogether) *lieTogether = status == ZQ_SECTION_COINCIDENT;
    if (status != ZQ_SECTION_DONE) return false;
    for (const zq_xseg& segment : meeting->segments) {
        onA.push_back({ZqOwned<zq_spline>(MC_merge_to_single_bspline(segment.curve1))});
        onB.push_back({ZqOwned<zq_spline>(MC_merge_to_single_bspline(segment.curve2))});
        if (!onA.back().spline || !onB.back().spline) return false;
    }
    return true;
}
