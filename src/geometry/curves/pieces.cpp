#include "geometry/curves/pieces.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "nurbs/build.h"
#include "nurbs/curves/conics.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/knots.h"
#include "nurbs/curves/measure.h"
#include "nurbs/curves/queries.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/polygon.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/rings.h"
#include "scene/described/curve_attributes.h"
#include "shapes/splines.h"

zq_spline* MC_merge_to_single_bspline(const zq_curve* curve) {
    zq_spline* whole = zq_bs_crv(curve);
    if (!whole || whole->next == whole) return whole;
    const double start = whole->start(), end = whole->prev->end();
    while (whole->next != whole) {
        zq_spline* next = whole->next;
        zq_set_form_bs_value(whole, ZQ_FORM_OPEN);
        if (zq_bs_merge(whole, &next) != 0) {
            zq_db_bs_loop(&whole);
            return nullptr;
        }
    }
    zq_bs_chv_ln(whole, start, end);
    return whole;
}

zq_curve* DT_closeCurve(zq_spline* pieces) {
    if (!pieces) return nullptr;
    constexpr double kGap = 1e-6;
    zq_spline* piece = pieces;
    do {
        zq_spline* next = piece->next;
        double end[3], start[3];
        if (zq_set_pt_soe_bs(piece, 1, end) != 0 || zq_set_pt_soe_bs(next, 0, start) != 0) return nullptr;
        if (zq_v_dist(end, start, piece->dim) > kGap) {
            zq_spline* bridge = zq_bs_line_2pt(end, start, piece->dim);
            if (!bridge) return nullptr;
            if (piece->rational) zq_bs_make_rat(bridge);
            bridge->prev = piece, bridge->next = next;
            piece->next = next->prev = bridge;
        }
        piece = next;
    } while (piece != pieces);

    if (pieces->next == pieces) zq_set_form_bs(pieces);  // a scene doesn't note which curves are closed
    zq_curve* curve = zq_crv_bs(pieces);
    if (!curve) return nullptr;
    zq_crv_re_par(pieces->start(), curve);
    zq_set_form_crv_invalid(curve);
    if (zq_get_form_crv(curve) > ZQ_FORM_OPEN) return curve;
    curve->first = nullptr;
    zq_delete(&curve);
    return nullptr;
}

zq_spline* MC_copy_with_data(zq_spline* spline) {
    zq_spline* copy = zq_bs_copy(spline);
    MO_copy_spline_attributes(spline, copy);
    return copy;
}

// ---- Chains

void DT_chainCurvePieces(zq_curve* curve, bool join, double tolerance) {
    if (!curve || curve->pieces < 2) return;
    zq_spline* left = curve->first->next;
    zq_leave_ring(curve->first);
    while (left) {
        double end[5], from[5], to[5], nearest = HUGE_VAL;
        zq_set_pt_soe_bs(curve->first->prev, 1, end);
        zq_spline* next = left;
        bool isReversed = false;
        // Nothing is nearer than what begins right there: chains in order cost one look for each piece.
        zq_find_in_ring(left, [&](zq_spline* piece) {
            zq_set_pt_soe_bs(piece, 0, from);
            zq_set_pt_soe_bs(piece, 1, to);
            for (const bool reversed : {false, true}) {
                const double distance = zq_v_dist2(end, reversed ? to : from, curve->dim);
                if (distance < nearest) nearest = distance, next = piece, isReversed = reversed;
            }
            return nearest == 0;
        });
        if (next == left) left = left->next == left ? nullptr : left->next;
        zq_leave_ring(next);
        if (isReversed) zq_bs_rev_dir(next);
        zq_join_ring(curve->first, next);
    }
    zq_crv_re_par(curve->first->start(), curve);
    if (join) {
        const double before = std::exchange(ZQ_tol_dist2, tolerance * tolerance);
        zq_crv_bs_merge(curve->first->start(), curve);
        ZQ_tol_dist2 = before;
    }
    zq_boxdel(curve);
    zq_set_form_crv(curve);
}

// ---- Loops

bool DT_loopHasNoArea(const zq_curve* loop) {
    constexpr int kCorners = 50;
    constexpr double kNothing = 1e-6;
    double domain[2];
    if (!loop || zq_domain(loop, domain) != 0) return false;
    double area = 0, before[5], point[5];
    if (zq_eval1_0(std::lerp(domain[0], domain[1], 1 - 1.0 / kCorners), loop, before) != 0) return false;
    for (int i = 0; i < kCorners; ++i) {
        if (zq_eval1_0(std::lerp(domain[0], domain[1], 1.0 * i / kCorners), loop, point) != 0) return false;
        area += (before[0] * point[1] - before[1] * point[0]) / 2;
        std::copy_n(point, 2, before);
    }
    return std::abs(area) <= kNothing;
}

bool DT_boxCoversDomain(const zq_mmbox& box, const zq_surface& surface, double tolerance) {
    return box.min[0] <= surface.u.start() + tolerance && box.max[0] >= surface.u.end() - tolerance &&
           box.min[1] <= surface.v.start() + tolerance && box.max[1] >= surface.v.end() - tolerance;
}
bool DT_boxLeavesDomain(const zq_mmbox& box, const zq_surface& surface, double tolerance) {
    return box.min[0] < surface.u.start() - tolerance || box.max[0] > surface.u.end() + tolerance ||
           box.min[1] < surface.v.start() - tolerance || box.max[1] > surface.v.end() + tolerance;
}

// ---- Parts of a curve

int MO_crv_end_at_param(const zq_spline* curve, double t) {
    if (!nurbs::isSound(curve) || t == curve->start()) return 0;
    return t == curve->end() ? 1 : 2;
}

zq_spline* MC_bs_segment(double a, double b, const zq_spline* curve) {
    if (!curve || !std::isfinite(a) || !std::isfinite(b)) return nullptr;
    if (curve->spans < 1 || std::abs(a - b) < ZQ_tol_knot) {
        zq_spline* point = zq_bld_bs(curve->dim, nullptr, nullptr, 0, 1, 0, curve->rational, ZQ_FORM_OPEN);
        if (!point) return nullptr;
        if (curve->rational > 0) point->cv(0)[curve->dim] = 1;
        MC_eval_snapped(a, curve, point->cv(0));
        std::ranges::fill(point->knots, a);
        return point;
    }
    if (curve->form == ZQ_FORM_PERIODIC)
        return zq_bs_trim(a, b > a ? b : b + curve->end() - curve->start(), curve);
    zq_spline* part = zq_bs_trim(std::min(a, b), std::max(a, b), curve);
    if (a > b) zq_bs_dir_rev(part);
    return part;
}

zq_spline* MC_bs_segment_or_copy(double a, double b, zq_spline* curve) {
    if (!nurbs::isSound(curve)) return nullptr;
    const auto [low, high] = std::minmax(a, b);
    const bool isWhole = low <= curve->start() + ZQ_tol_knot && high >= curve->end() - ZQ_tol_knot;
    return isWhole ? MC_copy_with_data(curve) : MC_bs_segment(a, b, curve);
}

int MO_crv_longer_end(const zq_spline* curve, double t) {
    const double tolerance = ZQ_tol_dist10;
    int noWhole = 0, noWay = 0;
    const double whole = zq_len_bs(curve, tolerance, &noWhole),
                 way = zq_crvd_fs_bs(curve, t, tolerance, &noWay);
    if (noWhole || noWay) return 0;
    return whole < 2 * way ? 1 : 0;
}

zq_spline* MO_crv_longer_piece(const zq_spline* curve, double t, int* end) {
    if (!nurbs::isSound(curve)) return nullptr;
    *end = MO_crv_longer_end(curve, t);
    return *end ? MC_bs_segment(curve->start(), t, curve) : MC_bs_segment(t, curve->end(), curve);
}

zq_spline* MC_piece_between_cuts(const zq_spline* curve, double t, std::span<const double> cuts) {
    if (!nurbs::isSound(curve) || cuts.empty()) return nullptr;
    const auto behind = std::ranges::upper_bound(cuts, t);
    double from = behind == cuts.begin() ? curve->start() : behind[-1];
    double to = behind == cuts.end() ? curve->end() : *behind;
    const bool crossesSeam = curve->form > ZQ_FORM_OPEN && (behind == cuts.begin() || behind == cuts.end());
    if (!crossesSeam) {
        const bool isWhole = from <= curve->start() && to >= curve->end();
        return isWhole || from == to ? nullptr : MC_bs_segment(from, to, curve);
    }
    from = cuts.back(), to = cuts.front();
    if (curve->form == ZQ_FORM_PERIODIC && from != to) return MC_bs_segment(from, to, curve);
    zq_spline* piece = from < curve->end() ? MC_bs_segment(from, curve->end(), curve) : nullptr;
    zq_spline* rest = to > curve->start() ? MC_bs_segment(curve->start(), to, curve) : nullptr;
    if (!piece || !rest) return piece ? piece : rest;
    if (zq_bs_merge(piece, &rest) != 0) zq_delete(&rest);
    return piece;
}

namespace {

/// Takes copies of a knot away until so many are left, whatever that does to the shape.
void thinKnot(zq_spline* spline, double t, int copies) {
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
    const double range = std::clamp(speed / wanted, 1 / kMost, kMost) * (b->end() - b->start());
    return zq_bs_chv_ln(b, end ? t - range : t, end ? t : t + range) == 0;
}
