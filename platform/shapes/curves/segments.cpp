/*
 * Cuts parts out of curves, chooses between the parts beside a place, takes out spans that stand
 * still, and joins curves at a knot whose multiplicity decides how smooth the joint is. Parts are
 * given by parameters; on closed curves a stretch may run on past the end, where it is made of the
 * tail and the beginning. Curves that are passed as const stay untouched, since the work is done
 * on copies or on trimmed parts.
 */
#include "shapes/curves/segments.h"

#include <algorithm>
#include <cmath>
#include <utility>
#include <vector>

#include "nurbs/build.h"
#include "nurbs/curves/conics.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/knots.h"
#include "nurbs/curves/measure.h"
#include "nurbs/curves/queries.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/polygon.h"
#include "nurbs/numbers/rests.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/numbers/vectors.h"
#include "shapes/chains/pieces.h"
#include "shapes/splines.h"

// Compares exactly, without a tolerance: a parameter that is off by rounding counts as elsewhere.
// An unusable curve answers 0.
int MO_crv_end_at_param(const zq_spline* curve, double t) {
    if (!nurbs::isSound(curve) || t == curve->start()) return 0;
    return t == curve->end() ? 1 : 2;
}

zq_spline* MC_bs_segment(double a, double b, const zq_spline* curve) {
    if (!curve || !std::isfinite(a) || !std::isfinite(b)) return nullptr;
    if (curve->spans < 1 || std::abs(a - b) < ZQ_tol_knot) {
        // A lone point is a curve of degree 0 with one control point. Its weight is 1, so the
        // evaluated coordinates can be stored as they are.
        zq_spline* point = zq_bld_bs(curve->dim, nullptr, nullptr, 0, 1, 0, curve->rational, ZQ_FORM_OPEN);
        if (!point) return nullptr;
        if (curve->rational > 0) point->cv(0)[curve->dim] = 1;
        MC_eval_snapped(a, curve, point->cv(0));
        std::ranges::fill(point->knots, a);
        return point;
    }
    // On a domain from 0 to 10, a = 8 and b = 3 give the part from 8 to 13, across the seam. Any
    // other form takes the part from 3 to 8 and reverses it.
    if (curve->form == ZQ_FORM_PERIODIC)
        return zq_bs_trim(a, b > a ? b : b + curve->end() - curve->start(), curve);
    zq_spline* part = zq_bs_trim(std::min(a, b), std::max(a, b), curve);
    if (a > b) zq_bs_dir_rev(part);
    return part;
}

zq_spline* MC_stretch_of(const zq_spline& curve, CurveStretch stretch) {
    const double start = curve.start(), end = curve.end(), period = end - start;
    if (curve.form == ZQ_FORM_PERIODIC || stretch.to <= end + ZQ_tol_knot)
        return zq_bs_trim(stretch.from, stretch.to, &curve);
    // All of it lies behind the end, so it moves back by one period: on 0 to 10, a stretch from 11
    // to 13 is the part from 1 to 3. `from` may be a tolerance short of the end, hence the limit
    // at the start.
    if (stretch.from >= end - ZQ_tol_knot)
        return zq_bs_trim(std::max(stretch.from - period, start), stretch.to - period, &curve);
    // The stretch crosses the seam: 8 to 13 on a domain from 0 to 10 is 8 to 10 with 0 to 3 merged
    // behind it.
    zq_spline *part = zq_bs_trim(stretch.from, end, &curve),
              *rest = zq_bs_trim(start, stretch.to - period, &curve);
    if (part && rest && zq_bs_merge(part, &rest) != 0) zq_delete(&part);
    zq_delete(&rest);
    return part;
}

zq_spline* MC_arc_through(double a, double b, double place, const zq_spline& curve) {
    const ZqOwned<zq_spline> whole(zq_bs_copy(&curve));
    zq_set_form_bs(whole.get());  // arcs drawn all round needn't know that they close
    if (whole->form == ZQ_FORM_OPEN || std::abs(a - b) < ZQ_tol_knot) return MC_bs_segment(a, b, &curve);
    const double period = curve.end() - curve.start();
    // How far t lies ahead of a when going forwards, from 0 up to one period, whichever of them is
    // larger.
    const auto onwards = [&](double t) { return t - a - period * std::floor((t - a) / period); };
    const double way = onwards(b);
    // With a = 8, b = 3 and a period of 10, `way` is 5. A place at 9 lies 1 ahead and is on the
    // arc from 8 to 13. A place at 5 lies 7 ahead, so the other arc, 13 to 18, is taken and
    // reversed to run from a to b.
    if (onwards(place) <= way) return MC_stretch_of(*whole, {a, a + way});
    zq_spline* const part = MC_stretch_of(*whole, {a + way, a + period});
    zq_bs_dir_rev(part);
    return part;
}

namespace {

/// So many control points lie in one place, from this one on.
bool areTogether(const zq_spline& curve, int first, int count) {
    // Distances are taken over the whole stride, so weights have to agree as well as coordinates.
    constexpr double kSamePlace = 1e-9;
    for (int i = 1; i < count; ++i)
        if (zq_v_dist(curve.cv(first), curve.cv(first + i), curve.stride()) > kSamePlace) return false;
    return true;
}

/// A last span that comes to rest is a straight line. It goes on with the speed that it begins with.
void goOnToEnd(ZqOwned<zq_spline>& part) {
    const int degree = part->degree;
    if (degree < 2 || !areTogether(*part, part->cvCount() - degree, degree)) return;
    const double end = part->end(), from = *(std::ranges::lower_bound(part->knots, end) - 1);
    double ends[2][4];
    zq_eval1_0(from, part.get(), ends[0]), zq_eval1_0(end, part.get(), ends[1]);
    // With equal weights, the way left in such a span shrinks with the power `degree` of the
    // parameter left, so it begins `degree` times as fast as its average. A line at that speed
    // needs only that fraction of the range: a cubic span of length 3 becomes a line of length 1.
    zq_spline* line = zq_bs_line_t2pt(0, (end - from) / degree, ends[0], ends[1], part->dim);
    if (!line) return;
    // The span was the whole part, so nothing is left to join the line to.
    if (from <= part->start()) return part.reset(line);
    part.reset(zq_bs_trim(part->start(), from, part.get()));
    zq_bs_merge(part.get(), &line);
    // As the line goes on at the same speed, one copy of the joint's knot can often go. It stays
    // if that would move the curve by more than the tolerance.
    zq_bs_rem_kn(from, 1, part.get(), ZQ_tol_dist);
}

}  // namespace

zq_spline* MC_with_exact_rests(const zq_spline& curve) {
    zq_spline* const exact = zq_bs_copy(&curve);
    const bool isPeriodic = curve.form == ZQ_FORM_PERIODIC;
    nurbs::Polygon polygon = nurbs::polygonOf(curve);
    // Unrolled only for the settling and rolled up again below, since the copy has to stay
    // periodic with the same domain.
    if (isPeriodic) polygon = nurbs::unrolled(polygon);
    if (nurbs::settleRests(polygon, curve.stride(), curve.rational > 0, ZQ_tol_dist).empty()) return exact;
    if (isPeriodic) polygon = nurbs::rolledUp(polygon, curve.start(), curve.end());
    nurbs::setPolygon(*exact, std::move(polygon));
    return exact;
}

zq_spline* MC_without_rests(const zq_spline& given) {
    const ZqOwned<zq_spline> settled(MC_with_exact_rests(given));
    const zq_spline& curve = *settled;
    // Knot `degree - 1` is the start of the domain, so span i runs from knot[i] to knot[i + 1] and
    // is shaped by the control points i to i + degree.
    const double* const knot = curve.knots.data() + curve.degree - 1;
    std::vector<CurveStretch> ways;
    bool isMoving = false;
    for (int span = 0; span < curve.spans; ++span) {
        if (!(knot[span + 1] > knot[span])) continue;
        // A span rests when all its control points lie together. If only the first `degree` do, it
        // starts from standstill, which is a corner, and a new way begins there. With degree 1
        // that would be a single point, which is together with itself, so it isn't asked.
        const bool rests = areTogether(curve, span, curve.degree + 1),
                   begins = !isMoving || (curve.degree > 1 && areTogether(curve, span, curve.degree));
        if (!rests && begins)
            ways.push_back({knot[span], knot[span + 1]});
        else if (!rests)
            ways.back().to = knot[span + 1];
        isMoving = !rests;
    }
    ZqOwned<zq_spline> moving;
    for (const CurveStretch& way : ways) {
        // Both ends were copied from the knots, so comparing them exactly is enough. A copy
        // instead of a trim keeps a periodic curve periodic.
        const bool isAll = way.from == curve.start() && way.to == curve.end();
        ZqOwned<zq_spline> part(isAll ? zq_bs_copy(&curve) : zq_bs_trim(way.from, way.to, &curve));
        // Each pass treats the end and reverses the part, so the second one treats the start and
        // restores the direction.
        if (part && part->form != ZQ_FORM_PERIODIC)
            for (int end = 0; end < 2; ++end) goOnToEnd(part), zq_bs_dir_rev(part.get());
        zq_spline* next = part.release();
        if (!moving)
            moving.reset(next);
        else if (next && zq_bs_merge(moving.get(), &next) != 0)
            zq_delete(&next);
    }
    return moving ? moving.release() : zq_bs_copy(&curve);
}

bool MC_is_whole_segment(double a, double b, const zq_spline* curve) {
    if (!nurbs::isSound(curve)) return false;
    const auto [low, high] = std::minmax(a, b);
    return low <= curve->start() + ZQ_tol_knot && high >= curve->end() - ZQ_tol_knot;
}

int MO_crv_longer_end(const zq_spline* curve, double t) {
    const double tolerance = ZQ_tol_dist10;
    int noWhole = 0, noWay = 0;
    const double whole = zq_len_bs(curve, tolerance, &noWhole),
                 way = zq_crvd_fs_bs(curve, t, tolerance, &noWay);
    if (noWhole || noWay) return 0;
    // On a length of 10, a place 6 along gives 10 < 12: the part before it is longer, and the
    // place is at its end. Halves of equal length give 0, as do failed measurements.
    return whole < 2 * way ? 1 : 0;
}

zq_spline* MO_crv_longer_piece(const zq_spline* curve, double t, int* end) {
    if (!nurbs::isSound(curve)) return nullptr;
    *end = MO_crv_longer_end(curve, t);
    return *end ? MC_bs_segment(curve->start(), t, curve) : MC_bs_segment(t, curve->end(), curve);
}

zq_spline* MC_piece_between_cuts(const zq_spline* curve, double t, std::span<const double> cuts) {
    if (!nurbs::isSound(curve) || cuts.empty()) return nullptr;
    // The first cut strictly behind t, so a place exactly on a cut belongs to the piece that
    // begins there.
    const auto behind = std::ranges::upper_bound(cuts, t);
    double from = behind == cuts.begin() ? curve->start() : behind[-1];
    double to = behind == cuts.end() ? curve->end() : *behind;
    const bool crossesSeam = (behind == cuts.begin() || behind == cuts.end()) && zq_q_bs_clsd(curve);
    if (!crossesSeam) {
        const bool isWhole = from <= curve->start() && to >= curve->end();
        return isWhole || from == to ? nullptr : MC_bs_segment(from, to, curve);
    }
    // With cuts at 2 and 7 on a closed domain from 0 to 10, t = 1 and t = 8 both give the stretch
    // from 7 to 12. A single cut gives the whole curve, beginning at the cut.
    return MC_stretch_of(*curve, {cuts.back(), cuts.front() + curve->end() - curve->start()});
}

namespace {

/// Takes copies of a knot away until so many are left, whatever that does to the shape.
void thinKnot(zq_spline* spline, double t, int copies) {
    // Finds exact copies only, so t has to be the knot's own value.
    const auto [first, last] = std::ranges::equal_range(spline->knots, t);
    const int surplus = static_cast<int>(last - first) - copies;
    if (surplus > 0) zq_bs_rem_knot(spline, zq_find_cnode(t, spline), surplus, HUGE_VAL);
}

}  // namespace

zq_spline* MC_merge_with_continuity(const zq_spline* a, const zq_spline* b, int copies, bool matchSpeed) {
    if (!nurbs::isSound(a) || !nurbs::isSound(b) || a->dim != b->dim) return nullptr;
    zq_spline *merged = zq_bs_copy(a), *added = zq_bs_copy(b);
    zq_bs_end_trim(merged), zq_bs_end_trim(added);
    const double joint = merged->end();
    // Has to come before the merge, while `added` still has parameters of its own. Where either
    // curve stands still this changes nothing, and the merge goes on at the speeds as they are.
    if (matchSpeed) MC_match_end_speed(added, 0, merged, joint);
    if (zq_bs_merge(merged, &added) != 0) {
        zq_delete(&added);
        zq_delete(&merged);
        return nullptr;
    }
    thinKnot(merged, joint, std::max(copies, 1));
    return merged;
}

zq_spline* MC_remerge_at_knot(const zq_spline* curve, double t) {
    if (!nurbs::isSound(curve)) return nullptr;
    // The given place may be off by the tolerance, while counting and thinning need the exact
    // knot.
    const double knot = nurbs::snapToKnot(curve->knots, t, ZQ_tol_knot);
    if (!(knot > curve->start() && knot < curve->end()) || std::ranges::count(curve->knots, knot) < 2)
        return nullptr;
    zq_spline* smooth = zq_bs_copy(curve);
    thinKnot(smooth, knot, 1);
    return smooth;
}

bool MC_match_end_speed(zq_spline* b, int end, const zq_spline* a, double t) {
    constexpr double kStill = 1e-6, kMost = 1e6;
    double P[5], own[5], other[5];
    if (!MC_eval_snapped_deriv(end ? b->end() : b->start(), b, P, own) ||
        !MC_eval_snapped_deriv(t, a, P, other))
        return false;
    const double speed = zq_v_len(own, b->dim), wanted = zq_v_len(other, a->dim);
    if (speed <= kStill || wanted <= kStill) return false;
    // Stretching the parameters divides the speed by the same factor. At speed 6 where 2 is
    // wanted, a range of 1 becomes 3: with t = 5 the curve then runs from 5 to 8, or from 2 to 5
    // if its end is the one at t.
    const double range = std::clamp(speed / wanted, 1 / kMost, kMost) * (b->end() - b->start());
    return zq_bs_chv_ln(b, end ? t - range : t, end ? t : t + range) == 0;
}
