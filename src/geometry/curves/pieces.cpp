#include "geometry/curves/pieces.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "nurbs/build.h"
#include "nurbs/curves/conics.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/rings.h"
#include "scene/described/curve_attributes.h"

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

double DT_loopArea(const zq_curve* loop) {
    constexpr int kCorners = 50;
    double domain[2], area = 0, before[5], point[5];
    if (!loop || zq_domain(loop, domain) != 0 || zq_eval1_0(domain[1], loop, before) != 0) return NAN;
    for (int i = 0; i <= kCorners; ++i) {
        if (zq_eval1_0(std::lerp(domain[0], domain[1], 1.0 * i / kCorners), loop, point) != 0) return NAN;
        area += (before[0] * point[1] - before[1] * point[0]) / 2;
        std::copy_n(point, 2, before);
    }
    return area;
}

bool DT_loopHasNoArea(const zq_curve* loop) {
    constexpr double kNothing = 1e-6;
    return std::abs(DT_loopArea(loop)) <= kNothing;
}

bool DT_boxCoversDomain(const zq_mmbox& box, const zq_surface& surface, double tolerance) {
    return box.min[0] <= surface.u.start() + tolerance && box.max[0] >= surface.u.end() - tolerance &&
           box.min[1] <= surface.v.start() + tolerance && box.max[1] >= surface.v.end() - tolerance;
}
bool DT_boxLeavesDomain(const zq_mmbox& box, const zq_surface& surface, double tolerance) {
    return box.min[0] < surface.u.start() - tolerance || box.max[0] > surface.u.end() + tolerance ||
           box.min[1] < surface.v.start() - tolerance || box.max[1] > surface.v.end() + tolerance;
}
