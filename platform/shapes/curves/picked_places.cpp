/*
 * Answers questions about splines by their knot spans, their lengths and their derivatives at
 * knots, and copies rows of control points out of surfaces. MC_spans is the base: its list without
 * empty spans feeds the search for knots and middles as well as the quality flags. Where there is
 * nothing to measure, the functions answer with a fallback such as t, 0, -1 or null.
 */
#include "shapes/curves/picked_places.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <vector>

#include "base/linear/points.h"
#include "base/rounding.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/knots.h"
#include "nurbs/curves/measure.h"
#include "nurbs/curves/queries.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/rings.h"
#include "shapes/curves/segments.h"
#include "shapes/regions/uv_clip.h"
#include "shapes/splines.h"
#include "shapes/weights.h"

std::vector<CurveStretch> MC_spans(const zq_spline* spline) {
    std::vector<CurveStretch> spans;
    if (!nurbs::isSound(spline)) return spans;
    // The range of a spline begins at knot degree - 1. A cubic with knots 0 0 0 1 1 2 2 2 has
    // three spans from there, 0 1 1 2, and the empty one is dropped.
    const double* knots = spline->knots.data() + spline->degree - 1;
    for (int i = 0; i < spline->spans; ++i)
        if (knots[i] < knots[i + 1]) spans.push_back({knots[i], knots[i + 1]});
    return spans;
}

// Of two knots equally far away the earlier one stays: between 0 and 1, t = 0.5 gives 0.
double MC_nearest_knot(const std::vector<CurveStretch>& spans, double t) {
    double nearest = spans.empty() ? t : spans.front().from;
    for (const CurveStretch& span : spans)
        for (const double knot : {span.from, span.to})
            if (std::abs(knot - t) < std::abs(nearest - t)) nearest = knot;
    return nearest;
}

double MC_span_middle(const std::vector<CurveStretch>& spans, double t) {
    // 0 inside a span, otherwise the distance to its nearer end. On a shared knot the first span
    // wins: with spans 0 to 1 and 1 to 3, t = 1 gives 0.5, while t = 5 gives 2.
    const auto away = [t](const CurveStretch& span) { return std::max({span.from - t, t - span.to, 0.0}); };
    const auto nearest = std::ranges::min_element(spans, {}, away);
    return nearest == spans.end() ? t : std::midpoint(nearest->from, nearest->to);
}
double MC_span_middle(const zq_spline* spline, double t) {
    return MC_span_middle(MC_spans(spline), t);
}

// Lengths

double MC_crv_mean_piece_length(const zq_curve* curve, double tolerance, int* error) {
    const double length = zq_len_crv(curve, tolerance, error);
    return curve && curve->pieces > 0 ? length / curve->pieces : 0;
}

double MC_relative_arc_distance(const zq_spline* spline, double t1, double t2, double tolerance) {
    int errors[3] = {};
    const double whole = zq_len_bs(spline, tolerance, &errors[0]);
    const double from = zq_crvd_fs_bs(spline, t1, tolerance, &errors[1]);
    const double to = zq_crvd_fs_bs(spline, t2, tolerance, &errors[2]);
    // Negated so that a length of NaN is refused too.
    if (errors[0] || errors[1] || errors[2] || !(whole > qx::kNothing)) return -1;
    return std::abs(to - from) / whole;
}

int MC_curve_quality_flags(const zq_spline* spline) {
    if (!spline) return CURVE_IS_EMPTY;
    // Degree and weights are looked at before soundness, so an unsound spline still reports them
    // beside CURVE_IS_EMPTY.
    int flags = spline->degree == 3 ? 0 : CURVE_NOT_CUBIC;
    if (MC_is_rational(spline, ZQ_tol_dist10)) flags |= CURVE_HAS_WEIGHTS;
    if (!nurbs::isSound(spline)) return flags | CURVE_IS_EMPTY;

    static const double kCorner = std::cos(qxLinear::toRadians(4));
    const std::vector<CurveStretch> spans = MC_spans(spline);
    if (static_cast<int>(spans.size()) < spline->spans) flags |= CURVE_HAS_MULTIPLE_KNOTS;
    // Asked from inside the span, on the right of its start and on the left of its end. A failed
    // evaluation counts as standing still.
    const auto standsStill = [&](double t, int side) {
        double P[5], P1[5];
        return zq_eval1_0tk(t, spline, side, P, P1) != 0 || zq_v_len(P1, spline->dim) < ZQ_tol_mach10;
    };
    for (const CurveStretch& span : spans)
        if (standsStill(span.from, 1) || standsStill(span.to, -1)) flags |= CURVE_STANDS_STILL;
    for (size_t i = 1; i < spans.size(); ++i) {
        const double t = spans[i].from;
        double P[5], before[5], behind[5];
        // At a knot less multiple than the degree the first derivative is continuous, so there is
        // nothing to compare.
        if (std::ranges::count(spline->knots, t) < spline->degree) continue;
        zq_eval1_0tk(t, spline, -1, P, before), zq_eval1_0tk(t, spline, 1, P, behind);
        if (zq_v_dist(before, behind, spline->dim) > 2 * ZQ_tol_dist) flags |= CURVE_CHANGES_SPEED;
    }
    const bool jointIsSmooth = zq_q_G1_at_t(spline->start(), spline, kCorner) != 0;
    if (!jointIsSmooth || !nurbs::kinks(spline, kCorner).empty()) flags |= CURVE_HAS_CORNERS;
    return flags;
}

zq_spline* MC_srf_row_spline(const zq_surface* surface, bool alongV, int row, double t0, double t1) {
    // The row is counted across its own direction: on a surface of 4 by 6 points, rows along v run
    // from 0 to 3 and have 6 points.
    if (!surface || row < 0 || row >= (alongV ? surface->u : surface->v).cvCount()) return nullptr;
    const zq_surface::Direction& along = alongV ? surface->v : surface->u;
    const ZqOwned<zq_spline> whole(zq_bld_bs(surface->dim, nullptr, nullptr, 0, along.degree, along.spans,
                                             surface->rational, along.form));
    if (!whole) return nullptr;
    whole->knots = along.knots;
    for (int i = 0; i < whole->cvCount(); ++i)
        std::copy_n(alongV ? surface->cv(row, i) : surface->cv(i, row), whole->stride(), whole->cv(i));
    // Both branches make a new spline, since `whole` is freed on return. The caller owns the
    // result.
    zq_spline* part = MC_is_whole_segment(t0, t1, whole.get()) ? zq_bs_copy(whole.get())
                                                               : MC_bs_segment(t0, t1, whole.get());
    if (part && part->spans < 1) zq_delete(&part);
    return part;
}
