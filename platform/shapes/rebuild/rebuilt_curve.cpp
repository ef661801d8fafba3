/*
 * Rebuilds a curve in the way that is asked for, in space or in a surface's parameters.
 * MC_rebuilt() settles degree and spans and hands the curve to the routine for that way.
 * MC_rebuilt_on() stretches the parameters first, so that lengths in them come near to lengths in
 * space, then calls MC_rebuilt() and undoes the stretching.
 */
#include "shapes/rebuild/rebuilt_curve.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "base/linear/points.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/evaluate.h"
#include "shapes/curves/samples.h"
#include "shapes/rebuild/curvature_rebuild.h"
#include "shapes/rebuild/curve_rebuild.h"

namespace {

int spansFor(const zq_spline& curve, int degree, double asked) {
    const int before = curve.spans;
    // A cubic of 5 spans has 8 control points, so degree 5 gets 3 spans for as many. A share of
    // -0.5 turns 9 spans into 4.5, cut down to 4. One cubic span taken to degree 5 would give -1,
    // which the clamp lifts to 1.
    const double spans = asked == 0 ? before + curve.degree - degree : asked < 0 ? -asked * before : asked;
    return static_cast<int>(std::clamp(spans, 1., 1e6));
}

/// How far one unit of u, and one of v, leads at most along the curve.
std::array<double, 2> reach(const zq_spline& uvCurve, const zq_surface& surface) {
    std::array<double, 2> reach = {};
    const int samples = 4 * uvCurve.spans;
    for (int i = 0; i <= samples; ++i) {
        double uv[4], values[3][4];
        zq_eval_bs_0(std::lerp(uvCurve.start(), uvCurve.end(), double(i) / samples), &uvCurve, uv);
        // Places that can't be evaluated are left out; if none can, both values stay 0.
        if (zq_eval2_1(uv[0], uv[1], &surface, values[0], values[1], values[2]) != 0) continue;
        for (int k : {0, 1}) reach[k] = std::max(reach[k], qxLinear::Vector(values[1 + k]).length());
    }
    return reach;
}

void scale(zq_spline& uvCurve, double u, double v) {
    for (int i = 0; i < uvCurve.cvCount(); ++i) uvCurve.cv(i)[0] *= u, uvCurve.cv(i)[1] *= v;
}

/// Parabolas can't be fitted with a way through the seam. They get it afterwards, which moves them: a closer fit leaves room for that.
ZqOwned<zq_spline> rebuiltByCurvature(const zq_spline& curve, const AM_Rebuild& how) {
    constexpr int kMostFits = 6;
    AM_Rebuild closer = how;
    for (int i = 0; i < kMostFits; ++i, closer.tolerance /= 2) {
        zq_spline* made = nullptr;
        AM_curvature_rebuild(&curve, &made, closer);
        ZqOwned<zq_spline> rebuilt(made);
        if (!rebuilt) return nullptr;
        MC_smooth_seam(*rebuilt, curve);
        // Anything but a closed parabola returns after the first round. Parabolas are measured
        // with their seam smoothed, against the tolerance as asked, while the fits go from all of
        // it down to 1/32.
        if (how.degree != 2 || !zq_q_bs_clsd(&curve) || MC_apart_at_most(made, &curve) <= how.tolerance)
            return rebuilt;
    }
    return nullptr;
}

}  // namespace

ZqOwned<zq_spline> MC_rebuilt(const zq_spline& curve, const CurveRebuild& how, const zq_spline* pattern) {
    using enum CurveRebuildWay;
    const int degree = how.degree > 0 ? how.degree : curve.degree;
    const int spans = spansFor(curve, degree, how.spans);
    switch (how.way) {
        case Curvature:
            return rebuiltByCurvature(curve, {degree, spans, how.tolerance});
        case Match:
            return ZqOwned<zq_spline>(MC_rebuild_curve_match(&curve, pattern, true));
        case Uniform:
            return ZqOwned<zq_spline>(MC_rebuild_curve_uniform(&curve, spans, degree, true));
        case SingleKnots:
            return ZqOwned<zq_spline>(MC_remove_multiknots(&curve, true));
        case Copy:
            return ZqOwned<zq_spline>(zq_bs_copy(&curve));
        case Reduce: {
            ZqOwned<zq_spline> reduced(zq_bs_copy(&curve));
            return reduced && zq_bs_rem_kn_red(reduced.get(), how.tolerance) == 1 ? std::move(reduced)
                                                                                  : nullptr;
        }
    }
    return nullptr;
}

ZqOwned<zq_spline> MC_rebuilt_on(const zq_spline& uvCurve, const zq_surface& surface, const CurveRebuild& how,
                                 const zq_spline* pattern) {
    const auto [u, v] = reach(uvCurve, surface);
    // A stretch by 0 couldn't be undone, so the curve is rebuilt as it is, and the tolerance
    // counts in parameters.
    if (!(u > 0 && v > 0)) return MC_rebuilt(uvCurve, how, pattern);
    ZqOwned<zq_spline> stretched(zq_bs_copy(&uvCurve));
    scale(*stretched, u, v);
    // Where u and v run aslant, ways along both add up.
    CurveRebuild closer = how;
    // 0.001 becomes 0.00071: an error of 0.0005 along both u and v is that long in the stretched
    // plane, but up to 0.001 in space.
    closer.tolerance /= std::sqrt(2.);
    ZqOwned<zq_spline> rebuilt = MC_rebuilt(*stretched, closer, pattern);
    if (rebuilt) scale(*rebuilt, 1 / u, 1 / v);
    return rebuilt;
}
