/*
 * Cuts, joins, lengthens and reverses splines and the curves that chain them in closed rings. Most
 * spline edits copy the knots and control points into a Polygon, change that copy and store it
 * back with setPolygon. The left-hand variants reuse the right-hand ones: lengthening at the start
 * reverses the spline, and dividing swaps the two halves of a split. Curve functions walk the ring
 * from curve->first and must keep the links, the piece count and the cached form and box in step.
 */
#include "nurbs/curves/curves.h"

#include <algorithm>
#include <cmath>
#include <span>
#include <utility>

#include "base/join.h"
#include "nurbs/build.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/knots.h"
#include "nurbs/curves/queries.h"
#include "nurbs/numbers/polygon.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/rings.h"

using namespace nurbs;

namespace {

zq_spline* withPolygon(const zq_spline& like, Polygon&& polygon) {
    zq_spline* s =
        zq_bld_bs(like.dim, nullptr, nullptr, like.type, polygon.degree, 0, like.rational, ZQ_FORM_OPEN);
    setPolygon(*s, std::move(polygon));
    return s;
}

/// Where a cut at t leaves something on both sides.
bool isInside(const zq_spline& s, double t) {
    return t - s.start() > ZQ_tol_knot && s.end() - t > ZQ_tol_knot;
}

/// The spans that a stretch reaches into, and their neighbours: who cuts a long spline into thousands of parts copies each span but a few
/// times.
Polygon spansAround(const zq_spline& s, double from, double to) {
    // The domain's breakpoints are the spans + 1 knots from index degree - 1 on. With breakpoints
    // 0, 1, ... 10, a stretch from 4.5 to 5.5 gives before 5 and behind 6, so first is 4 and last
    // is 6: two spans, for degree 3 with 7 knots and 5 control points. A limit lying on a
    // breakpoint brings in the span beyond it too, so a cut within tolerance of a knot has what it
    // needs on both sides.
    const double* ends = &s.knots[s.degree - 1];
    const auto before = std::lower_bound(ends, ends + s.spans + 1, from - 2 * ZQ_tol_knot) - ends;
    const auto behind = std::upper_bound(ends, ends + s.spans + 1, to + 2 * ZQ_tol_knot) - ends;
    const auto first = std::max<std::ptrdiff_t>(before - 1, 0),
               last = std::min<std::ptrdiff_t>(behind, s.spans);
    // A stretch wholly outside the domain selects no span; the full polygon is then handed on and
    // the caller's cut decides.
    if (first >= last) return polygonOf(s);
    const int spans = static_cast<int>(last - first), stride = s.stride();
    const auto knots = s.knots.begin() + first;
    const auto cvs = s.cvs.begin() + first * stride;
    return {s.degree,
            spans,
            stride,
            {knots, knots + spans + 2 * s.degree - 1},
            {cvs, cvs + static_cast<std::ptrdiff_t>(spans + s.degree) * stride}};
}

/// Exchanges what two splines of one kind hold; the records stay where they are.
void swapContents(zq_spline& a, zq_spline& b) {
    // Both polygons are taken before either spline is written, else the second would receive its
    // own data back. Dimension, type and rationality are not exchanged, so the two must agree in
    // them.
    Polygon polygonA = polygonOf(a), polygonB = polygonOf(b);
    std::swap(a.form, b.form);
    setPolygon(a, std::move(polygonB));
    setPolygon(b, std::move(polygonA));
}

// Swaps the links of every piece. After the swap prev holds the old next, which is why the walk
// steps along prev.
void reverseChain(zq_curve& curve) {
    zq_spline* piece = curve.first;
    do {
        std::swap(piece->next, piece->prev);
        piece = piece->prev;
    } while (piece != curve.first);
    curve.first = piece->next;  // what used to be the last one
}

/// Puts a piece into a curve behind another.
void insertAfter(zq_spline& piece, zq_spline& added) {
    // The new piece takes over piece.next before that link is overwritten. This also holds for a
    // ring of one, where piece.next is the piece itself.
    added.next = piece.next, added.prev = &piece;
    piece.next->prev = &added, piece.next = &added;
}

}  // namespace

// Cutting

zq_spline* zq_bs_trim(double t0, double t1, const zq_spline* spline) {
    if (!isSound(spline) || !std::isfinite(t0) || !std::isfinite(t1)) return nullptr;
    const bool isPeriodic = spline->form == ZQ_FORM_PERIODIC;
    // A cut across the seam needs spans from both ends of a periodic spline, so that one is not
    // narrowed to a window.
    Polygon p = isPeriodic ? polygonOf(*spline) : spansAround(*spline, t0, t1);
    if (!cutDown(p, isPeriodic, t0, t1, ZQ_tol_knot)) return nullptr;
    return withPolygon(*spline, std::move(p));
}

zq_curve* zq_crv_trim(const zq_curve* curve, double t0, double t1) {
    if (!curve || !curve->first) return nullptr;
    if (curve->pieces == 1) return zq_crv_bs(zq_bs_trim(t0, t1, curve->first));
    zq_curve* result = zq_bld_crv(curve->dim, ZQ_FORM_OPEN);
    const zq_spline* piece = curve->first;
    do {
        // Clips the stretch to this piece. Pieces outside it are skipped, and so are slivers that
        // zq_bs_trim refuses.
        const double from = std::max(t0, piece->start()), to = std::min(t1, piece->end());
        if (from < to)
            if (zq_spline* part = zq_bs_trim(from, to, piece)) zq_crv_app_bs(result, part);
        piece = piece->next;
    } while (piece != curve->first);
    if (!result->first) zq_delete(&result);
    return result;
}

// After the split the spline holds the beginning and the new record the rest; swapping the
// contents gives the caller's record the rest without changing its address or its place in a ring.
zq_spline* zq_bs_div(zq_spline* spline, double t) {
    zq_spline* before = zq_bs_split_keep(spline, t);
    if (before) swapContents(*spline, *before);
    return before;
}

zq_spline* zq_bs_split_keep(zq_spline* spline, double t) {
    if (!isSound(spline) || !isInside(*spline, t)) return nullptr;
    const double start = spline->start(), end = spline->end();
    // A t within tolerance of a knot becomes that knot, so that no tiny span is left beside the
    // cut.
    t = snapToKnot(spline->knots, t, ZQ_tol_knot);
    Polygon p = polygonOf(*spline);
    zq_spline* behind = withPolygon(*spline, part(p, t, end));
    setPolygon(*spline, part(p, start, t));
    spline->form = ZQ_FORM_OPEN;
    return behind;
}

zq_curve* zq_crv_div(zq_curve* curve, double t) {
    double domain[2];
    if (zq_domain(curve, domain) != 0 || !(t - domain[0] > ZQ_tol_knot && domain[1] - t > ZQ_tol_knot))
        return nullptr;
    zq_curve* before = zq_bld_crv(curve->dim, ZQ_FORM_OPEN);
    // With pieces 0 to 1, 1 to 2 and 2 to 3 and t = 1.5, the first moves over whole and the second
    // is divided, leaving 1.5 to 2 and 2 to 3. The check above keeps t clear of the curve's end,
    // so the last piece stays and the ring doesn't run empty.
    while (curve->first->end() <= t + ZQ_tol_knot) {
        zq_spline* piece = curve->first;
        curve->first = piece->next;
        piece->prev->next = piece->next, piece->next->prev = piece->prev;
        // The piece must be a ring of its own before it is appended, because appending follows its
        // links.
        piece->next = piece->prev = piece;
        --curve->pieces;
        zq_crv_app_bs(before, piece);
    }
    // Where t falls on a joint, the division answers null and the next piece stays whole.
    if (zq_spline* piece = zq_bs_div(curve->first, t)) zq_crv_app_bs(before, piece);
    zq_set_form_crv_invalid(curve);
    zq_boxdel(curve);
    return before;
}

int zq_bs_end_trim(zq_spline* spline) {
    return zq_bs_mek(spline, 0) == 0 ? zq_set_form_bs_value(spline, ZQ_FORM_OPEN) : -1;
}

// Lengthening

int zq_bs_xtd_right(zq_spline* spline, double t) {
    if (!isSound(spline) || !std::isfinite(t)) return -1;
    Polygon p = polygonOf(*spline);
    clampStart(p);
    clampEnd(p);
    // This knot is where the last span starts; t must lie beyond it. With breakpoints 0, 1 and 2,
    // t = 1.5 shortens the last span, 3 lengthens it and 1 is refused.
    if (t - p.knots[p.degree - 2 + p.spans] <= ZQ_tol_knot) return -1;
    extendEnd(p, t);
    setPolygon(*spline, std::move(p));
    spline->form = ZQ_FORM_OPEN;
    return 0;
}

// For a domain from 2 to 5 and t = 1, the reversed spline runs from -5 to -2, is extended to -1,
// and turns back into 1 to 5. The second reversal also runs after a failure, to restore the
// spline.
int zq_bs_xtd_left(zq_spline* spline, double t) {
    if (zq_bs_rev_dir(spline) != 0) return -1;
    const int status = zq_bs_xtd_right(spline, -t);
    zq_bs_rev_dir(spline);
    return status;
}

zq_cnode* zq_cnd_bs_right(zq_spline* spline) {
    return spline ? zq_cv_node(spline, spline->cvCount() - 1) : nullptr;
}

// Joining

int zq_bs_tmerge(zq_spline* a, const zq_spline* b) {
    if (!isSound(a) || !isSound(b) || a == b || a->dim != b->dim) return -1;
    // All the work is done on copies, so a failure at any step leaves a untouched.
    zq_spline* added = zq_bs_copy(b);
    zq_spline* whole = zq_bs_copy(a);
    const int degree = std::max(a->degree, b->degree);
    bool fits = zq_bs_end_trim(whole) == 0 && zq_bs_end_trim(added) == 0 &&
                zq_set_deg_bs(whole, degree) == 0 && zq_set_deg_bs(added, degree) == 0;
    if (a->rational || b->rational) zq_bs_make_rat(whole), zq_bs_make_rat(added);
    // With an end weight of 2 and a start weight of 0.5 the factor is 4: the stored (1, 2, 0, 0.5)
    // becomes (4, 8, 0, 2), still the point (2, 4, 0). A zero weight at the joint can't be
    // matched.
    if (fits && whole->rational) {
        // All points of one weighted spline may be scaled: the weights meet at the joint.
        const double end = whole->cv(whole->cvCount() - 1)[a->dim], start = added->cv(0)[a->dim];
        fits = end != 0 && start != 0;
        if (fits)
            for (double& x : added->cvs) x *= end / start;
    }
    if (fits) {
        Polygon p = polygonOf(*whole);
        append(p, polygonOf(*added));
        setPolygon(*whole, std::move(p));
        whole->type = 0;
        zq_set_form_bs_invalid(whole);
        zq_set_form_bs(whole);
        zq_bs_transfer(&whole, a);
    }
    zq_delete(&whole);
    zq_delete(&added);
    return fits ? 0 : -1;
}

int zq_bs_merge(zq_spline* a, zq_spline** b) {
    if (!b || zq_bs_tmerge(a, *b) != 0) return -1;
    zq_delete(b);
    return 0;
}

int zq_crv_bs_merge(double t, zq_curve* curve) {
    if (!curve || !curve->first) return -1;
    bool isSound = true;
    // Every piece is checked before the ring is taken apart, so that a refusal leaves the curve
    // whole.
    zq_for_ring(curve->first, [&](const zq_spline* piece) { isSound &= nurbs::isSound(piece); });
    if (!isSound) return -1;
    std::vector<zq_spline*> pieces;
    zq_empty_ring(curve->first, [&](zq_spline* piece) { pieces.push_back(piece); });
    pieces = joinNeighbours(std::span(pieces), [](zq_spline* piece, zq_spline* next) {
        double end[5], start[5];
        // A successful merge deletes the next piece, so it must not be used again once this
        // answers true.
        return zq_set_pt_soe_bs(piece, 1, end) == 0 && zq_set_pt_soe_bs(next, 0, start) == 0 &&
               zq_v_dist2(end, start, piece->dim) <= ZQ_tol_dist2 && zq_bs_merge(piece, &next) == 0;
    });
    for (zq_spline* piece : pieces) zq_join_ring(curve->first, piece);
    curve->pieces = static_cast<int>(pieces.size());
    zq_set_form_crv_invalid(curve);
    zq_boxdel(curve);
    return zq_crv_re_par(t, curve);
}

zq_spline* zq_bs_app_bsl(zq_spline* chain, zq_spline* added) {
    if (!chain || !added || chain == added) return chain ? chain : added;
    // Both last pieces are fetched before any link changes, since the prev links that lead to them
    // are overwritten here.
    zq_spline *last = chain->prev, *lastAdded = added->prev;
    last->next = added, added->prev = last;
    lastAdded->next = chain, chain->prev = lastAdded;
    return chain;
}

zq_curve* zq_crv_combine(zq_curve* a, zq_curve* b) {
    if (!a || !b || a == b || !b->first) return a == b ? nullptr : a;
    // Clearing b's pointer leaves the pieces with one owner.
    zq_crv_app_bs(a, std::exchange(b->first, nullptr));
    b->pieces = 0;
    zq_set_form_crv_invalid(b);
    zq_boxdel(b);
    return a;
}

int zq_set_nbs(zq_curve* curve) {
    if (!curve) return -1;
    curve->pieces = zq_count(curve);
    return 0;
}

int zq_bs_join_ends(const zq_spline* first, zq_spline* second) {
    double end[5];
    if (!isSound(second) || zq_set_pt_soe_bs(first, 1, end) != 0 || first->dim != second->dim) return -1;
    // The first control point is the start of the curve only when that end is clamped.
    if (!zq_q_bs_mek(second) && zq_bs_mek(second, -1) != 0) return -1;
    const double weight = second->weight(0);
    // Coordinates are stored multiplied by the weight: an end at (1, 2, 3) with weight 2 is
    // written as (2, 4, 6).
    for (int c = 0; c < second->dim; ++c) second->cv(0)[c] = end[c] * weight;
    zq_boxdel(second);
    return 0;
}

int zq_crv_split_bs_G1(zq_curve* curve) {
    if (!curve || !curve->first) return 0;
    int cuts = 0;
    zq_spline* piece = curve->first;
    do {
        // A copy, because each split shortens the knots of the piece being read.
        const std::vector<double> knots(piece->knots);
        for (size_t i = 1; i < knots.size(); ++i) {
            // A repeated knot is tested once, at its first occurrence. Knots at the ends of the
            // domain are turned down by the split itself.
            if (knots[i] == knots[i - 1] || zq_q_G1_at_t(knots[i], piece, ZQ_tol_parall)) continue;
            zq_spline* behind = zq_bs_split_keep(piece, knots[i]);
            if (!behind) continue;
            insertAfter(*piece, *behind);
            // The remaining knots lie in the part behind the cut, so the search goes on there.
            piece = behind;
            ++cuts;
        }
        piece = piece->next;
    } while (piece != curve->first);
    curve->pieces += cuts;
    if (cuts) zq_set_form_crv_invalid(curve);
    return cuts;
}

// Turning round

int zq_bs_rev_dir(zq_spline* spline) {
    if (!isSound(spline)) return -1;
    Polygon p = polygonOf(*spline);
    reverse(p);
    setPolygon(*spline, std::move(p));
    return 0;
}

int zq_bs_dir_rev(zq_spline* spline) {
    if (!isSound(spline)) return -1;
    const double start = spline->start(), end = spline->end();
    // A domain from 2 to 5 becomes -5 to -2 here and is then moved back to 2 to 5.
    zq_bs_rev_dir(spline);
    return zq_bs_chv_ln(spline, start, end);
}

int zq_crv_rev_dir(zq_curve* curve) {
    // Checking first avoids a curve with some pieces turned and others not.
    if (forEachPiece(curve, [](zq_spline* piece) { return isSound(piece) ? 0 : -1; }) != 0) return -1;
    forEachPiece(curve, zq_bs_rev_dir);
    // Pieces 0 to 1 and 1 to 3 have become -1 to 0 and -3 to -1; reversing their order makes the
    // parameters rise along the chain again.
    reverseChain(*curve);
    return 0;
}

int zq_crv_dir_rev(zq_curve* curve) {
    double domain[2];
    if (zq_domain(curve, domain) != 0 || zq_crv_rev_dir(curve) != 0) return -1;
    return zq_crv_chv_ln(curve, domain[0], domain[1]);
}
