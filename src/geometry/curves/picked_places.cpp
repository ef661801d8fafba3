/*
 * Moves a picked curve parameter to a place that means something, such as a knot, the middle of a
 * span or an attribute's key point, and measures and rates curves. The snapping functions first
 * gather the spans that have a length and then choose among them; for a curve on a surface these
 * are the spans left after clipping to the surface's domain. Without such spans the parameter
 * comes back as it was. The rest compares lengths, collects flags on a spline's quality and takes
 * a spline out of a surface's rows of control points.
 */
#include "geometry/curves/picked_places.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <vector>

#include "base/linear/points.h"
#include "geometry/curves/segments.h"
#include "geometry/curves/uv_clip.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/knots.h"
#include "nurbs/curves/measure.h"
#include "nurbs/curves/queries.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/rings.h"
#include "scene/described/curve_attributes.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "shapes/splines.h"
#include "shapes/weights.h"

namespace {

void addSpans(const zq_spline& spline, std::vector<CurveStretch>& spans) {
    // The domain begins at knot degree - 1 and spans knots later it ends. Multiple knots inside it
    // give spans of no length, which are left out.
    const double* knots = spline.knots.data() + spline.degree - 1;
    for (int i = 0; i < spline.spans; ++i)
        if (knots[i] < knots[i + 1]) spans.push_back({knots[i], knots[i + 1]});
}

std::vector<CurveStretch> spansOf(const MO_Curve_on_Surface* curve) {
    std::vector<CurveStretch> spans;
    if (!curve) return spans;
    const auto shown =
        MO_clip_uv_curve_to_domain(curve->spline, DAG_get_zq_surface(curve->surfaceNode), true);
    if (shown) zq_for_ring(shown->first, [&](const zq_spline* piece) { addSpans(*piece, spans); });
    return spans;
}
std::vector<CurveStretch> spansOf(const zq_spline* spline) {
    std::vector<CurveStretch> spans;
    if (nurbs::isSound(spline)) addSpans(*spline, spans);
    return spans;
}

double nearestKnot(const std::vector<CurveStretch>& spans, double t) {
    // Starts with the first knot, and an equal distance doesn't replace it: with knots 0, 1, 2 and
    // t = 1.5 the result is 1.
    double nearest = spans.empty() ? t : spans.front().from;
    for (const CurveStretch& span : spans)
        for (const double knot : {span.from, span.to})
            if (std::abs(knot - t) < std::abs(nearest - t)) nearest = knot;
    return nearest;
}

double middleOfSpan(const std::vector<CurveStretch>& spans, double t) {
    // A span that holds t is 0 away and the first of equals wins: at t = 1 between 0 to 1 and 1 to
    // 2 the result is 0.5. A t outside all spans goes to the nearest one.
    const auto away = [t](const CurveStretch& span) { return std::max({span.from - t, t - span.to, 0.0}); };
    const auto nearest = std::ranges::min_element(spans, {}, away);
    return nearest == spans.end() ? t : std::midpoint(nearest->from, nearest->to);
}

}  // namespace

double MC_cos_nearest_knot(const MO_Curve_on_Surface* curve, double t) {
    return nearestKnot(spansOf(curve), t);
}
double MC_cos_span_middle(const MO_Curve_on_Surface* curve, double t) {
    return middleOfSpan(spansOf(curve), t);
}
double MC_span_middle(const zq_spline* spline, double t) {
    return middleOfSpan(spansOf(spline), t);
}

double MC_snap_param_to_knot_or_attribute(zq_spline* spline, double t) {
    double result = nearestKnot(spansOf(spline), t), place[5], knot[5];
    // Key points are compared in space, so a spline that isn't three-dimensional, or a place that
    // can't be evaluated, leaves it at the knot.
    if (!MC_eval_snapped(t, spline, place) || !MC_eval_snapped(result, spline, knot) || spline->dim != 3)
        return result;
    // The knot was chosen by parameter, but from here on distance in space decides: a key point
    // has to be nearer to the picked place than the knot is.
    double nearest = zq_v_dist(place, knot, 3);
    for (const Attributes* record = MO_spline_first_attribute(spline); record; record = record->next) {
        if (record->kind == ATTRIBUTE_AXIS) continue;  // it lies beside the curve
        for (const Keypoint* key = record->keyPoints; key; key = key->next) {
            const double distance = zq_v_dist(place, key->position, 3);
            // The distance is tested first because the call writes into `result`, which must not
            // change for a key point that is farther away.
            if (distance < nearest && zq_cls_pt_bs(spline, key->position, &result)) nearest = distance;
        }
    }
    return result;
}

// Lengths

double MC_crv_mean_piece_length(const zq_curve* curve, double tolerance, int* error) {
    const double length = zq_len_crv(curve, tolerance, error);
    return curve && curve->pieces > 0 ? length / curve->pieces : 0;
}

double MC_relative_arc_distance(const zq_spline* spline, double t1, double t2, double tolerance) {
    constexpr double kNoLength = 1e-9;
    int errors[3] = {};
    const double whole = zq_len_bs(spline, tolerance, &errors[0]);
    const double from = zq_crvd_fs_bs(spline, t1, tolerance, &errors[1]);
    const double to = zq_crvd_fs_bs(spline, t2, tolerance, &errors[2]);
    // Written as a negation so that a length that is not a number also gives -1.
    if (errors[0] || errors[1] || errors[2] || !(whole > kNoLength)) return -1;
    // A share of the whole, whichever parameter comes first: on a length of 10, places at 2 and 7
    // give 0.5.
    return std::abs(to - from) / whole;
}

int MC_curve_quality_flags(const zq_spline* spline) {
    if (!spline) return CURVE_IS_EMPTY;
    int flags = spline->degree == 3 ? 0 : CURVE_NOT_CUBIC;
    if (MC_is_rational(spline, ZQ_tol_dist10)) flags |= CURVE_HAS_WEIGHTS;
    // The tests below evaluate the spline and read its knots, so an unsound one leaves here with
    // the flags found so far.
    if (!nurbs::isSound(spline)) return flags | CURVE_IS_EMPTY;

    static const double kCorner = std::cos(qxLinear::toRadians(4));
    const std::vector<CurveStretch> spans = spansOf(spline);
    // spansOf() leaves out spans of no length, so fewer than the spline counts means that knots
    // coincide.
    if (static_cast<int>(spans.size()) < spline->spans) flags |= CURVE_HAS_MULTIPLE_KNOTS;
    const auto standsStill = [&](double t, int side) {
        double P[5], P1[5];
        return zq_eval1_0tk(t, spline, side, P, P1) != 0 || zq_v_len(P1, spline->dim) < ZQ_tol_mach10;
    };
    // Each end is evaluated from within its span, as the derivative may differ on the two sides of
    // a knot. A failed evaluation counts as standing still.
    for (const CurveStretch& span : spans)
        if (standsStill(span.from, 1) || standsStill(span.to, -1)) flags |= CURVE_STANDS_STILL;
    const bool jointIsSmooth = zq_q_G1_at_t(spline->start(), spline, kCorner) != 0;
    if (!jointIsSmooth || !nurbs::kinks(spline, kCorner).empty()) flags |= CURVE_HAS_CORNERS;
    return flags;
}

zq_spline* MC_srf_row_spline(const zq_surface* surface, bool alongV, int row, double t0, double t1) {
    // `row` counts across the direction that the spline runs in: a spline along v picks one of the
    // control points in u.
    if (!surface || row < 0 || row >= (alongV ? surface->u : surface->v).cvCount()) return nullptr;
    const zq_surface::Direction& along = alongV ? surface->v : surface->u;
    const ZqOwned<zq_spline> whole(zq_bld_bs(surface->dim, nullptr, nullptr, 0, along.degree, along.spans,
                                             surface->rational, along.form));
    if (!whole) return nullptr;
    whole->knots = along.knots;
    // Copies whole strides, so a rational surface hands its weights on to the spline.
    for (int i = 0; i < whole->cvCount(); ++i)
        std::copy_n(alongV ? surface->cv(row, i) : surface->cv(i, row), whole->stride(), whole->cv(i));
    zq_spline* part = MC_bs_segment_or_copy(t0, t1, whole.get());
    // A range that leaves no span gives no spline. Otherwise the caller owns the part.
    if (part && part->spans < 1) zq_delete(&part);
    return part;
}
