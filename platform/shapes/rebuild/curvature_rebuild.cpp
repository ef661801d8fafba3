/*
 * Fits a new open spline to the way along a curve at even speed, then measures how far the two lie
 * apart. The in-place variant runs the same fit and moves the result into the caller's curve.
 * Where the fit needs too many spans, it may leave that curve untouched and still report success.
 */
#include "shapes/rebuild/curvature_rebuild.h"

#include "nurbs/build.h"
#include "nurbs/curves/knots.h"
#include "nurbs/numbers/basis.h"
#include "shapes/curves/even_speed.h"
#include "shapes/curves/picked_places.h"
#include "shapes/curves/samples.h"

int AM_curvature_rebuild(const zq_spline* curve, zq_spline** rebuilt, const AM_Rebuild& how,
                         double* deviation) {
    *rebuilt = nullptr;
    if (!nurbs::isSound(curve) || how.degree < 1 || how.degree > nurbs::kMaxDegree) return NOT_REBUILT;
    constexpr int kNoLimit = 4000;
    const EvenSpeed way(*curve);
    // Written as a negation so that a NaN length is turned away along with 0.
    if (!(way.length() > 0)) return NOT_REBUILT;
    auto polygon = way.fit(how.degree, how.tolerance, how.mostSpans > 0 ? how.mostSpans : kNoLimit);
    // No polygon at all also counts as needing spans, even where no limit was set and the fit was
    // given 4000.
    if (!polygon || (how.mostSpans > 0 && polygon->spans > how.mostSpans)) return REBUILD_NEEDS_SPANS;

    *rebuilt = zq_bld_bs(curve->dim, nullptr, nullptr, 0, how.degree, polygon->spans, 0, ZQ_FORM_OPEN);
    nurbs::setPolygon(**rebuilt, std::move(*polygon));
    // It may lie on the curve, and lack a tip of it.
    if (deviation) *deviation = MC_apart_at_most(*rebuilt, curve);
    return REBUILT;
}

int AM_rebuild_curve(zq_spline* curve, const AM_Rebuild& how, double* deviation) {
    zq_spline* rebuilt;
    const int status = AM_curvature_rebuild(curve, &rebuilt, how, deviation);
    if (status == REBUILT) return zq_bs_transfer(&rebuilt, curve) == 0 ? REBUILT : NOT_REBUILT;
    // With mostSpans 0 the span test can't pass, so a curve stays only under a real limit: with 8,
    // one of 6 spans may, one of 9 may not.
    const bool mayStay = status == REBUILD_NEEDS_SPANS && curve->degree == how.degree &&
                         curve->spans <= how.mostSpans && curve->form != ZQ_FORM_PERIODIC &&
                         !(MC_curve_quality_flags(curve) & ~CURVE_NOT_CUBIC);
    if (!mayStay) return status;
    if (deviation) *deviation = 0;
    return REBUILT;
}
