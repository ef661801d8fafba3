// VoCurveExtFriend: operations on bare splines.
#include <algorithm>
#include <cmath>
#include <utility>
#include <vector>

#include "nurbs/build.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/bezier.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/knots.h"
#include "nurbs/curves/measure.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/fitting/weighted_fit.h"
#include "nurbs/numbers/polygon.h"
#include "nurbs/numbers/vectors.h"
#include "shapes/curves/segments.h"
#include "shapes/knots/spline_knots.h"
#include "shapes/rebuild/curvature_rebuild.h"
#include "shapes/rebuild/curve_rebuild.h"
#include "shapes/splines.h"
#include "shapes/weights.h"
#include "vorel/VoCurveExtFriend.h"

namespace {

VoStatusCode statusOf(bool done) {
    return done ? kSuccess : kFailure;
}

/// Runs an edit that answers whether it has changed the spline, and finds out the form again.
template <class Edit>
VoStatusCode change(zq_spline* spline, Edit edit) {
    // The null test comes before the edit, so edits may use the spline freely. An edit that
    // answers false ends in kFailure, with form and box not renewed.
    if (!spline) return kInvalidWrapper;
    if (!edit()) return kFailure;
    // The stored form is marked invalid first, so that the next call finds it from the edited
    // spline and doesn't rely on the old one.
    zq_set_form_bs_invalid(spline);
    zq_set_form_bs(spline);
    zq_boxdel(spline);
    return kSuccess;
}

/// As the scene has its splines.
zq_spline* likeBefore(zq_spline* made, const zq_spline& before) {
    // Weights are only added here: a spline that has come out rational stays so, and null passes
    // through.
    if (made && before.rational > 0) zq_bs_make_rat(made);
    return made;
}

}  // namespace

// ---- What a spline is like

VoStatusCode VoCurveExtFriend::getForm(zq_spline* spline, int* form) {
    // When the form can't be found, the stored one is handed out, and the call still succeeds.
    if (!spline) return kInvalidWrapper;
    if (!form) return kInvalidArgument;
    *form = zq_set_form_bs(spline) == 0 ? zq_get_form_bs(spline) : spline->form;
    return kSuccess;
}
VoStatusCode VoCurveExtFriend::domain(const zq_spline* spline, double domain[2]) {
    if (!spline) return kInvalidWrapper;
    if (!domain) return kInvalidArgument;
    return statusOf(zq_domain(spline, domain) == 0);
}
VoStatusCode VoCurveExtFriend::length(const zq_spline* spline, double tolerance, double* length) {
    if (!spline) return kInvalidWrapper;
    // The comparison is negated so that a tolerance that is no number is refused along with zero
    // and negative ones.
    if (!length || !(tolerance > 0)) return kInvalidArgument;
    int error = 0;
    *length = zq_len_bs(spline, tolerance, &error);
    return statusOf(error == 0);
}
VoStatusCode VoCurveExtFriend::getSplineEndPoint(const zq_spline* spline, int end, double point[3]) {
    if (!spline) return kInvalidWrapper;
    if (!point) return kInvalidArgument;
    return statusOf(zq_set_pt_soe_bs(spline, end, point) == 0);
}
VoStatusCode VoCurveExtFriend::getCurveEndPoint(const zq_curve* curve, int end, double point[3]) {
    // A null curve counts as a bad argument here, while the functions for splines answer
    // kInvalidWrapper.
    return curve && point ? statusOf(zq_set_pt_soe_crv(curve, end, point) == 0) : kInvalidArgument;
}

VoStatusCode VoCurveExtFriend::isReallyClosed(zq_spline* spline, int* closed, double tolerance) {
    if (!spline) return kInvalidWrapper;
    double start[5], end[5];
    // Both ends are evaluated as part of the argument test. A spline whose form is already closed
    // or periodic then counts as closed whatever its distance; only an open one is measured with
    // the tolerance.
    if (!closed || std::isnan(tolerance) || zq_set_pt_soe_bs(spline, 0, start) != 0 ||
        zq_set_pt_soe_bs(spline, 1, end) != 0)
        return kInvalidArgument;
    *closed = spline->form > ZQ_FORM_OPEN || zq_q_dist(start, end, tolerance, spline->dim);
    return kSuccess;
}
VoStatusCode VoCurveExtFriend::isReallyRational(const zq_spline* spline, int* rational, double tolerance) {
    if (!spline) return kInvalidWrapper;
    if (!rational || std::isnan(tolerance)) return kInvalidArgument;
    *rational = MC_is_rational(spline, tolerance);
    return kSuccess;
}
VoStatusCode VoCurveExtFriend::numberOfNonTrivialSpans(const zq_spline* spline, int* count) {
    if (!spline) return kInvalidWrapper;
    if (!count) return kInvalidArgument;
    *count = MC_count_spans(spline);
    return kSuccess;
}

// Looks for multiplicity + 1 knots within the tolerance, strictly between start and end. With
// degree 3 and knots 0, 0, 0, 1, 1, 2, 2, 2, a multiplicity of 1 finds the pair at 1; a
// multiplicity of 2 finds nothing, as it would reach the end knot. An unsound spline gives false.
bool VoCurveExtFriend::hasInteriorMultipleKnots(const zq_spline* spline, double tolerance, int multiplicity) {
    if (!nurbs::isSound(spline) || multiplicity < 0 || multiplicity > spline->knotCount()) return false;
    const std::vector<double>& knots = spline->knots;
    // The knot at degree - 1 is the start, so the search begins after it, and i + multiplicity
    // goes no further than the end knot.
    for (int i = spline->degree; i + spline->degree + multiplicity < static_cast<int>(knots.size()) + 1; ++i)
        if (knots[i] > spline->start() && knots[i + multiplicity] < spline->end() &&
            knots[i + multiplicity] - knots[i] <= tolerance)
            return true;
    return false;
}

// Tests the first span, the steps between knots and the weights. The answer describes the spline
// as it came in: after a repair it is still kFailure, and only another call tells whether the
// spline is correct now.
VoStatusCode VoCurveExtFriend::isCurveCorrect(zq_spline* spline, bool fix, double tolerance) {
    if (!spline) return kInvalidWrapper;
    if (!(tolerance > 0)) return kInvalidArgument;
    bool isCorrect = spline->spans > 0 && spline->knots[spline->degree] > spline->start();
    for (int i = 1; i < spline->knotCount(); ++i) {
        const double step = spline->knots[i] - spline->knots[i - 1];
        // Neighbouring knots have to be exactly equal or at least the tolerance apart; with 0.01,
        // a step of 0 passes and one of 0.001 doesn't.
        isCorrect &= step == 0 || step >= tolerance;
    }
    // Only a rational spline has a weight, which stands behind its coordinates at index dim.
    for (int i = 0; i < spline->cvCount() && spline->rational > 0; ++i)
        isCorrect &= spline->cv(i)[spline->dim] > kLeastWeight;
    if (!isCorrect && fix)
        change(spline, [&] {
            MC_verify_spline(spline);
            MC_remove_excess_knots(spline, tolerance);
            return true;
        });
    return statusOf(isCorrect);
}

// ---- Repairs and changes

VoStatusCode VoCurveExtFriend::setForm(zq_spline* spline, int form) {
    if (!spline) return kInvalidWrapper;
    return zq_set_form_bs_value(spline, form) == 0 ? kSuccess : kInvalidArgument;
}
VoStatusCode VoCurveExtFriend::verifyCurve(zq_spline* spline) {
    // The comma makes the edit answer true whatever the kernel call returns, so form and box are
    // renewed each time.
    return change(spline, [&] { return MC_verify_spline(spline), true; });
}
VoStatusCode VoCurveExtFriend::fixNegativeWeights(zq_spline* spline, bool all) {
    // A spline without weights has nothing to fix and is refused. Null goes on to change(), which
    // gives the same status.
    if (spline && spline->rational <= 0) return kInvalidWrapper;
    return change(spline, [&] { return MC_fix_weights(spline, all) == 1; });
}
zq_spline* VoCurveExtFriend::fixCloseCVs(const zq_spline* spline) {
    return spline ? MC_fix_close_cvs(spline) : nullptr;
}
VoStatusCode VoCurveExtFriend::cleanMultipleCVsSoE(zq_spline* spline, int end, double tolerance) {
    if (!spline) return kInvalidWrapper;
    return tolerance > 0 && (end == 0 || end == 1) ? kSuccess : kInvalidArgument;
}
VoStatusCode VoCurveExtFriend::reverse(zq_spline* spline) {
    if (!spline) return kInvalidWrapper;
    return statusOf(zq_bs_rev_dir(spline) == 0);
}
VoStatusCode VoCurveExtFriend::raiseDegree(zq_spline* spline, int degree) {
    return change(spline, [&] { return MC_raise_degree_to(degree, spline) == 1; });
}
VoStatusCode VoCurveExtFriend::periodicToNonPeriodic(zq_spline* spline) {
    // Only a periodic spline is taken; the null test has to come first, as the form is read right
    // after it.
    if (!spline || spline->form != ZQ_FORM_PERIODIC) return kInvalidWrapper;
    return change(spline, [&] { return zq_bs_mek(spline) == 0; });
}
VoStatusCode VoCurveExtFriend::setEndKnotsForPeriodicBSpline(zq_spline* spline) {
    if (!spline) return kInvalidWrapper;
    zq_bsp_end_kn(spline);
    return kSuccess;
}
VoStatusCode VoCurveExtFriend::reparameterizeKnotVector(zq_spline* spline, double from, double to) {
    if (!spline) return kInvalidWrapper;
    return zq_bs_chv_ln(spline, from, to) == 0 ? kSuccess : kInvalidArgument;
}

// ---- Multiple knots

VoStatusCode VoCurveExtFriend::removeAllMultipleknots(zq_spline* spline) {
    return change(spline, [&] { return MC_remove_multiple_knots(spline); });
}
VoStatusCode VoCurveExtFriend::removeHighMultiplicityKnots(zq_spline* spline, double tolerance) {
    // Null is let through to change(), so it is reported as kInvalidWrapper even when the
    // tolerance is bad as well.
    if (spline && !(tolerance > 0)) return kInvalidArgument;
    return change(spline, [&] { return MC_remove_excess_knots(spline, tolerance) == 1; });
}
VoStatusCode VoCurveExtFriend::removeMultipleKnotsHigherThanDegree(zq_spline* spline) {
    return change(spline, [&] { return MC_remove_excess_knots_rel(spline) == 1; });
}
VoStatusCode VoCurveExtFriend::removeRedundantKnots(zq_spline* spline) {
    // Finding nothing to remove isn't a failure here, unlike in removeRedundantKnotsTol(), where
    // the kernel has to answer 1.
    return change(spline, [&] { return MC_remove_redundant_knots(spline, ZQ_tol_dist), true; });
}
VoStatusCode VoCurveExtFriend::removeRedundantKnotsTol(zq_spline* spline, double tolerance) {
    if (spline && !(tolerance > 0)) return kInvalidArgument;
    return change(spline, [&] { return zq_bs_rem_kn_red(spline, tolerance) == 1; });
}

namespace {

/// Gives each span a range as long as `measure(span)` says, from 0 on.
template <class Measure>
void respace(zq_spline& spline, Measure measure) {
    // The span bounds begin at index degree - 1, the start knot. All spans are measured before any
    // knot is written, because `ends` points into these same knots and `measure` may read them
    // too.
    const double* ends = spline.knots.data() + spline.degree - 1;
    std::vector<double> bounds{ends[0]}, ways{0};
    for (int span = 0; span < spline.spans; ++span) {
        // Empty spans between equal knots get no length and aren't measured, so equal knots stay
        // equal.
        if (!(ends[span] < ends[span + 1])) continue;
        bounds.push_back(ends[span + 1]);
        ways.push_back(ways.back() + measure(span));
    }
    for (double& knot : spline.knots) {
        // Knots 0, 0, 0, 1, 1, 1, 3, 3, 3 of a cubic with span lengths 5 and 2 give bounds 0, 1, 3
        // and ways 0, 5, 7, so they become 0, 0, 0, 5, 5, 5, 7, 7, 7. Knots before the start go to
        // 0, and those past the end go to the last way.
        const auto place = std::ranges::lower_bound(bounds, knot);
        knot = ways[std::min<size_t>(place - bounds.begin(), ways.size() - 1)];
    }
}

}  // namespace

VoStatusCode VoCurveExtFriend::bSplineToBezierSpans(zq_spline* spline) {
    return change(spline, [&] { return zq_bs_Bez_spans(spline) == 0; });
}
VoStatusCode VoCurveExtFriend::bSplineToBezierArcLength(zq_spline* spline, double tolerance) {
    return change(spline, [&] {
        // The spline has to be in Bezier spans before it is measured, since the lengths are looked
        // up by the number of the span. Without any length, all knots would fall together at 0, so
        // that is refused.
        if (zq_bs_Bez_spans(spline) != 0 || !(zq_len_bs(spline, tolerance) > 0)) return false;
        // A copy, so the lengths don't depend on what the spline holds while its knots change.
        const std::vector<double> lengths = *zq_sub_str_get(spline);
        respace(*spline, [&](int span) { return lengths[span]; });
        return true;
    });
}
VoStatusCode VoCurveExtFriend::bSplineToBezierChordLength(zq_spline* spline) {
    return change(spline, [&] {
        if (zq_bs_Bez_spans(spline) != 0) return false;
        // The view is taken after the conversion, so it shows the new spans. It is read only while
        // respace() measures, before the knots are overwritten.
        const nurbs::SplineView view(*spline);
        const double* ends = view.knots + view.degree - 1;
        respace(*spline, [&](int span) {
            double P[5], Q[5];
            nurbs::evaluate(view, ends[span], 0, P), nurbs::evaluate(view, ends[span + 1], 0, Q);
            // A span that comes back to where it starts isn't gone.
            const double chord = zq_v_dist(P, Q, view.dim);
            return chord > ZQ_tol_knot ? chord : zq_len_sp(spline, span, ZQ_tol_knot);
        });
        // If no span has any length, all knots have become 0 and the edit counts as failed.
        return spline->end() > spline->start();
    });
}

// ---- Pieces

zq_spline* VoCurveExtFriend::detachAtMultiKnots(const zq_spline* spline) {
    const ZqOwned<zq_curve> pieces(spline ? MC_break_at_multi_knots(spline) : nullptr);
    // Null also when there is just one piece, which means that nothing was cut.
    return pieces && pieces->pieces > 1 ? zq_bs_crv(pieces.get()) : nullptr;
}
zq_spline* VoCurveExtFriend::divide(zq_spline* spline, double t) {
    return zq_bs_split_keep(spline, t);
}

// On a closed spline the order of the parameters chooses the part, and without keepDirection they
// are swapped. On a range from 0 to 10, cutting at 2 and 7 gives 2 to 7 with keepDirection, and
// otherwise the part from 7 over the seam to 2. A range no longer than the knot tolerance gives
// null.
zq_spline* VoCurveExtFriend::trim(const zq_spline* spline, double t0, double t1, bool keepDirection) {
    if (!nurbs::isSound(spline) || !(std::abs(t1 - t0) > ZQ_tol_knot)) return nullptr;
    const bool isPeriodic = spline->form == ZQ_FORM_PERIODIC;
    const bool isClosed = isPeriodic || zq_q_bs_clsd(spline);
    if (isClosed && !keepDirection) std::swap(t0, t1);
    // A closed spline that isn't periodic has its seam inside this part, so the piece is asked for
    // by the end parameter, with the cuts in ascending order.
    if (isClosed && !isPeriodic && t0 > t1) {
        const double cuts[] = {t1, t0};
        return MC_piece_between_cuts(spline, spline->end(), cuts);
    }
    // On an open spline without keepDirection the order doesn't matter: 7 and 2 give the same
    // segment as 2 and 7.
    const bool backwards = t0 > t1 && !isClosed && !keepDirection;
    return backwards ? MC_bs_segment(t1, t0, spline) : MC_bs_segment(t0, t1, spline);
}
zq_spline* VoCurveExtFriend::trim(const zq_spline* spline, double* p0, double* p1, bool keepDirection) {
    double t0, t1;
    // Each place is replaced by the parameter closest to it, so it needn't lie on the spline. Two
    // places with the same closest parameter give null from the other trim().
    if (!p0 || !p1 || !zq_cls_pt_bs(spline, p0, &t0) || !zq_cls_pt_bs(spline, p1, &t1)) return nullptr;
    return trim(spline, t0, t1, keepDirection);
}

// ---- Rebuilding

namespace {

// Only a spline of degree 1 is lifted: asked for degree 2 it gets 3, while a quadratic asked for 2
// keeps 2.
int atLeastCubicFor(const zq_spline& spline, int degree) {
    return spline.degree == 1 ? std::max(degree, 3) : degree;
}

/// How many spans a rebuild is to have by the present ones.
int wantedSpans(const zq_spline& spline, int degree, int changeSpans, int spansIsFactor, double spans) {
    // A cubic with 10 vertices has 7 spans: unchanged it gets 10 - 3 = 7, a factor of 1.5 gives
    // 10.5 and so 10, and without the factor the number is taken directly. The limit is applied
    // before the cast, because a double too large for an int has no defined result.
    const double wanted = !changeSpans    ? spline.cvCount() - degree
                          : spansIsFactor ? spline.spans * spans
                                          : spans;
    return wanted > 1 ? static_cast<int>(std::min(wanted, 1e6)) : 1;  // also for what is no number
}

}  // namespace

zq_spline* VoCurveExtFriend::curvatureRebuildCopy(const zq_spline* spline, int degree, int spans,
                                                  double tolerance, int reparam, int keepRange) {
    if (!nurbs::isSound(spline) || !(tolerance > 0)) return nullptr;
    zq_spline* rebuilt;
    AM_curvature_rebuild(spline, &rebuilt, {atLeastCubicFor(*spline, degree), spans, tolerance});
    // The new range is that of the original spline or else 0 to 1.
    if (rebuilt && reparam)
        zq_bs_chv_ln(rebuilt, keepRange ? spline->start() : 0, keepRange ? spline->end() : 1);
    return likeBefore(rebuilt, *spline);
}
VoStatusCode VoCurveExtFriend::curvatureRebuild(zq_spline* spline, int degree, int spans, double tolerance,
                                                int reparam, int keepRange) {
    if (!spline) return kInvalidWrapper;
    if (!nurbs::isSound(spline) || !(tolerance > 0)) return kFailure;
    // Range and weights are noted first, because the rebuild works on this same spline and they
    // are needed after it.
    const double start = spline->start(), end = spline->end();
    const bool hasWeights = spline->rational > 0;
    if (AM_rebuild_curve(spline, {atLeastCubicFor(*spline, degree), spans, tolerance}) != REBUILT)
        return kFailure;
    if (reparam) zq_bs_chv_ln(spline, keepRange ? start : 0, keepRange ? end : 1);
    if (hasWeights) zq_bs_make_rat(spline);
    return kSuccess;
}
VoStatusCode VoCurveExtFriend::highCurvatureRebuild(zq_spline* spline, int degree, int useDegree,
                                                    int changeSpans, int spansIsFactor, double spans,
                                                    int derive, double tolerance, int reparam,
                                                    int keepRange) {
    if (!spline) return kInvalidWrapper;
    // A value that is no number would get through the clamp below and has no defined conversion to
    // int.
    if (std::isnan(spans)) return kInvalidArgument;
    // The present degree replaces the given one only when the number of spans is derived;
    // otherwise `degree` is used as it is.
    if (derive && !useDegree) degree = spline->degree;
    const int count = derive ? wantedSpans(*spline, degree, changeSpans, spansIsFactor, spans)
                             : static_cast<int>(std::clamp(spans, 0.0, 1e6));
    return curvatureRebuild(spline, degree, count, tolerance, reparam, keepRange);
}

zq_spline* VoCurveExtFriend::uniformRebuild(const zq_spline* spline, int degree, int spans) {
    if (!spline) return nullptr;
    // Without a positive degree and a positive number of spans, only the multiple knots are
    // removed.
    zq_spline* rebuilt = degree > 0 && spans > 0 ? MC_rebuild_curve_uniform(spline, spans, degree, true)
                                                 : MC_remove_multiknots(spline, true);
    return likeBefore(rebuilt, *spline);
}
zq_spline* VoCurveExtFriend::uniformParameterizationRebuild(const zq_spline* spline, int degree,
                                                            int changeSpans, int spansIsFactor,
                                                            double spans) {
    // This copy without multiple knots serves only for counting spans; the rebuild itself starts
    // from the original. When spans aren't to change, its own degree goes into the count, so the
    // result has as many spans as the copy, whatever degree is asked for.
    const ZqOwned<zq_spline> once(spline && !std::isnan(spans) ? MC_remove_multiknots(spline, true)
                                                               : nullptr);
    if (!once) return nullptr;
    return likeBefore(MC_rebuild_curve_uniform(spline,
                                               wantedSpans(*once, changeSpans ? degree : once->degree,
                                                           changeSpans, spansIsFactor, spans),
                                               degree, true),
                      *spline);
}

VoStatusCode VoCurveExtFriend::fitCurve1(zq_spline* spline, int count, const double* const* points,
                                         const double* parameters, const double* startPoint,
                                         const double* endPoint) {
    if (!spline) return kInvalidWrapper;
    // At least one point and both arrays are needed; startPoint and endPoint go on to the fit as
    // they come.
    if (count < 1 || !points || !parameters) return kInvalidArgument;
    return statusOf(zq_bs_lsq_fit_wt(spline, count, points, parameters, startPoint, endPoint) == 0);
}
