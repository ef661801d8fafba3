/*
 * Joins splines into chains and closed curves, and measures the loops they make. Pieces of a loop
 * can first be put in order and turned to meet; `DT_closeLoop` then links them into a ring, and
 * `DT_closeCurve` mends the gaps that remain. Ordering and turning judge gaps by the size of the
 * whole, closing by fixed lengths. The last functions tell whether a loop has any area and how a
 * box lies to a surface's domain.
 */
#include "shapes/chains/pieces.h"

#include <cmath>
#include <utility>

#include "base/join.h"
#include "nurbs/boxes.h"
#include "nurbs/build.h"
#include "nurbs/curves/conics.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/rings.h"
#include "shapes/chains/free_ends.h"

zq_spline* MC_merge_to_single_bspline(const zq_curve* curve) {
    zq_spline* whole = zq_bs_crv(curve);
    if (!whole || whole->next == whole) return whole;
    const double start = whole->start(), end = whole->prev->end();
    std::vector<zq_spline*> pieces = zq_ring_members(whole);
    joinNeighbours(std::span(pieces), [](zq_spline* a, zq_spline* b) {
        zq_set_form_bs_value(a, ZQ_FORM_OPEN);
        return zq_bs_merge(a, &b) == 0;
    });
    // A piece that couldn't be merged is still in the ring. There is no single spline then, and
    // all are deleted.
    if (whole->next != whole) {
        zq_db_bs_loop(&whole);
        return nullptr;
    }
    zq_bs_chv_ln(whole, start, end);
    return whole;
}

namespace {

/// False where the spline has no such end.
bool moveEnd(zq_spline& spline, const double* to) {
    if (!zq_q_bs_mek(&spline) && zq_bs_mek(&spline) != 0) return false;
    double* const last = spline.cv(spline.cvCount() - 1);
    const double weight = spline.weightOf(last);
    // Control points are stored multiplied by their weight: with weight 0.5, an end at 4 is stored
    // as 2.
    for (int c = 0; c < spline.dim; ++c) last[c] = to[c] * weight;
    zq_boxdel(&spline);
    return true;
}

/// What rounding took apart is put together again: a line that short would be an edge that nobody can pick.
bool joinPieces(zq_spline* pieces) {
    constexpr double kRounding = 1e-6;
    zq_spline* piece = pieces;
    do {
        // Taken before a bridge is put in between, so the walk skips it. The last piece leads back
        // to the first, and a lone one to itself.
        zq_spline* const next = piece->next;
        double end[5], start[5];
        if (zq_set_pt_soe_bs(piece, 1, end) != 0 || zq_set_pt_soe_bs(next, 0, start) != 0) return false;
        const double gap = zq_v_dist(end, start, piece->dim);
        // Wide gaps get a line. In smaller ones the end of this piece moves to the start of the
        // next, which stays put, so a gap closed before isn't opened again.
        if (gap > kRounding) {
            zq_spline* bridge = zq_bs_line_2pt(end, start, piece->dim);
            if (!bridge) return false;
            if (piece->rational) zq_bs_make_rat(bridge);
            bridge->prev = piece, bridge->next = next;
            piece->next = next->prev = bridge;
        } else if (gap > ZQ_tol_dist && !moveEnd(*piece, start)) {
            return false;
        }
        piece = next;
    } while (piece != pieces);
    return true;
}

}  // namespace

zq_curve* DT_closeCurve(zq_spline* pieces) {
    if (!pieces || !joinPieces(pieces)) return nullptr;
    if (pieces->next == pieces) zq_set_form_bs(pieces);  // a scene doesn't note which curves are closed
    zq_curve* curve = zq_crv_bs(pieces);
    if (!curve) return nullptr;
    zq_crv_re_par(pieces->start(), curve);
    zq_set_form_crv_invalid(curve);
    if (zq_get_form_crv(curve) > ZQ_FORM_OPEN) return curve;
    // The splines are taken out first, so that on failure they still belong to the caller, as
    // `DT_closeLoop` relies on.
    curve->first = nullptr;
    zq_delete(&curve);
    return nullptr;
}

// ---- Chains

void DT_chainCurvePieces(zq_curve* curve, bool join, double tolerance) {
    if (!curve || curve->pieces < 2) return;
    std::vector<zq_spline*> pieces;
    std::vector<MC_CurveEnds> ends;
    // The first piece stays where it is and isn't turned. The others are noted before the ring is
    // taken apart.
    for (zq_spline* piece = curve->first->next; piece != curve->first; piece = piece->next) {
        pieces.push_back(piece);
        ends.push_back(MC_ends_of(piece));
    }
    FreeEnds left(ends);
    qxLinear::Point end = MC_ends_of(curve->first)[1];
    zq_leave_ring(curve->first);
    for (size_t i = 0; i < pieces.size(); ++i) {
        // Each round takes one piece and there are as many rounds as pieces, so one is always
        // free, and without a limit to the distance it is found.
        const FreeEnds::End next = *left.nearest(end, HUGE_VAL, [](const FreeEnds::End&) { return true; });
        left.take(next.piece);
        zq_spline* piece = pieces[next.piece];
        end = ends[next.piece][1 - next.end];
        zq_leave_ring(piece);
        if (next.end == 1) zq_bs_rev_dir(piece);
        zq_join_ring(curve->first, piece);
    }
    zq_crv_re_par(curve->first->start(), curve);
    if (join) {
        // A global tolerance, kept as a square: 0.01 is set as 0.0001. The former value is put
        // back after merging.
        const double before = std::exchange(ZQ_tol_dist2, tolerance * tolerance);
        zq_crv_bs_merge(curve->first->start(), curve);
        ZQ_tol_dist2 = before;
    }
    zq_boxdel(curve);
    zq_set_form_crv(curve);
}

// ---- Loops

namespace {

constexpr double kMeets = 1e-3;  // of the size of all

/// How far its ends lie from where it begins.
double sizeOf(const DT_Pieces& pieces) {
    double size = 0;
    for (const auto& piece : pieces)
        for (const auto& end : MC_ends_of(piece.get()))
            size = std::max(size, distance(end, MC_ends_of(pieces[0].get())[0]));
    return size;
}

double widestGap(const DT_Pieces& loop) {
    double widest = 0;
    for (size_t i = 0; i < loop.size(); ++i)
        widest = std::max(
            widest, distance(MC_ends_of(loop[i].get())[1], MC_ends_of(loop[(i + 1) % loop.size()].get())[0]));
    return widest;
}

}  // namespace

void DT_putInOrder(DT_Pieces& loop) {
    if (loop.size() < 2) return;
    const double size = sizeOf(loop);
    if (widestGap(loop) <= kMeets * size) return;
    // Copies are chained, so the loop stays as it was unless the new order closes it.
    const ZqOwned<zq_curve> chain(zq_bld_crv(loop[0]->dim));
    for (const auto& piece : loop) zq_crv_app_bs(chain.get(), zq_bs_copy(piece.get()));
    DT_chainCurvePieces(chain.get(), false, 0);
    DT_Pieces ordered;
    zq_for_ring(chain->first, [&](const zq_spline* piece) { ordered.emplace_back(zq_bs_copy(piece)); });
    if (widestGap(ordered) <= kMeets * size) loop = std::move(ordered);
}

void DT_turnToMeet(DT_Pieces& chain) {
    const double hair = kMeets * sizeOf(chain);
    // The first piece has nothing to go by, so both its directions are tried. With pieces from 1
    // to 0 and from 1 to 2, the first try leaves at 0 and fails; turned, it leaves at 1, where the
    // second begins.
    for (const bool isFirstTurned : {false, true}) {
        std::vector<bool> areTurned;
        qxLinear::Point end;
        for (const auto& piece : chain) {
            const MC_CurveEnds ends = MC_ends_of(piece.get());
            const bool isTurned = areTurned.empty() ? isFirstTurned : distance(end, ends[0]) > hair;
            if (!areTurned.empty() && distance(end, ends[isTurned]) > hair) break;
            areTurned.push_back(isTurned);
            end = ends[!isTurned];
        }
        if (areTurned.size() < chain.size()) continue;
        // Splines are changed only once every piece has found its direction.
        for (size_t i = 0; i < chain.size(); ++i)
            if (areTurned[i]) zq_bs_dir_rev(chain[i].get());
        return;
    }
}

ZqOwned<zq_curve> DT_closeLoop(DT_Pieces loop) {
    zq_spline* chain = nullptr;
    for (auto& piece : loop) chain = zq_bs_app_bsl(chain, piece.release());
    ZqOwned<zq_curve> curve(chain ? DT_closeCurve(chain) : nullptr);
    if (!curve) zq_db_bs_loop(&chain);
    return curve;
}

double DT_loopArea(const zq_curve* loop) {
    constexpr int kCorners = 50;
    double domain[2], area = 0, before[5], point[5];
    if (!loop || zq_domain(loop, domain) != 0 || zq_eval1_0(domain[1], loop, before) != 0) return NAN;
    for (int i = 0; i <= kCorners; ++i) {
        if (zq_eval1_0(std::lerp(domain[0], domain[1], 1.0 * i / kCorners), loop, point) != 0) return NAN;
        // Triangles with the origin are summed up, beginning with the side from the domain's end
        // to its start, which closes an open curve by a straight line. Counterclockwise counts as
        // positive: from (1, 0) to (0, 1) adds 0.5.
        area += (before[0] * point[1] - before[1] * point[0]) / 2;
        std::copy_n(point, 2, before);
    }
    return area;
}

bool DT_loopHasNoArea(const zq_curve* loop) {
    constexpr double kNothing = 1e-6;  // of its box: parameters can run over very little
    const zq_mmbox* const box = loop ? zq_box(loop) : nullptr;
    // Equality counts: a loop that runs along v = 0 has a box of no height, so limit and area are
    // both 0.
    return !box || std::abs(DT_loopArea(loop)) <=
                       kNothing * (box->max[0] - box->min[0]) * (box->max[1] - box->min[1]);
}

bool DT_boxCoversDomain(const zq_mmbox& box, const zq_surface& surface, double tolerance) {
    return box.min[0] <= surface.u.start() + tolerance && box.max[0] >= surface.u.end() - tolerance &&
           box.min[1] <= surface.v.start() + tolerance && box.max[1] >= surface.v.end() - tolerance;
}
bool DT_boxLeavesDomain(const zq_mmbox& box, const zq_surface& surface, double tolerance) {
    return box.min[0] < surface.u.start() - tolerance || box.max[0] > surface.u.end() + tolerance ||
           box.min[1] < surface.v.start() - tolerance || box.max[1] > surface.v.end() + tolerance;
}
