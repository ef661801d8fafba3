/*
 * Joins two surfaces along u or v, and turns a multiple knot inside one surface into a simple one.
 * Joining merges two copies end to end and then takes surplus copies of the shared knot away.
 * Smoothing cuts the surface at the knot, lets the kept part run on over the other one, and
 * measures how far that one's control points moved, trying again with finer knots until the way is
 * short enough. Both work on copies and hand back a new surface or null.
 */
#include "shapes/patchworks/join_surfaces.h"

#include <algorithm>
#include <cmath>
#include <utility>
#include <vector>

#include "nurbs/numbers/knot_removal.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/surfaces/surface_forms.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/surfaces/surfaces.h"
#include "shapes/knots/end_knots.h"

namespace {

/// Takes copies of a knot away until so many are left, whatever that does to the shape.
void thinKnot(zq_surface& surface, bool inV, double t, int copies) {
    const bool isPeriodic = nurbs::directionOf(surface, inV).form == ZQ_FORM_PERIODIC;
    nurbs::Polygon rows = nurbs::polygonOf(surface, inV);
    // Counts by exact equality, so t has to be the very value stored in the knots. At least one
    // copy stays, even for copies of 0 or less.
    for (auto surplus = std::ranges::count(rows.knots, t) - std::max(copies, 1); surplus > 0; --surplus) {
        int removed = 0;
        nurbs::removeCopy(rows, isPeriodic, t, HUGE_VAL, &removed);
    }
    nurbs::setPolygon(surface, inV, std::move(rows));
    zq_set_poleuv(&surface);
}

/// Two parts with a common clamped knot, the first of which runs on smoothly over the first spans of the second one. Null where its weights
/// wouldn't allow that. `isReversed`: the kept part is the one behind.
ZqOwned<zq_surface> runOn(const zq_surface& kept, const zq_surface& rest, bool inV, bool isReversed) {
    const auto rowsOf = [&](const zq_surface& part) {
        // Reversed if the kept part lies behind, so that the joint is the end of the kept rows and
        // the start of the added ones either way.
        nurbs::Polygon rows = nurbs::polygonOf(part, inV);
        if (isReversed) nurbs::reverse(rows);
        return rows;
    };
    const nurbs::Polygon added = rowsOf(rest);
    const int degree = added.degree;
    std::vector<double> steps;
    // Widths of the first degree - 1 spans after the joint. With degree 3 and knots 0 0 0 1 2 3 3
    // 3 they are 1 and 1, and the kept part's last knots 0 0 0 should become 0 1 2.
    for (int i = degree; i < 2 * degree - 1; ++i) steps.push_back(added.knots[i] - added.knots[i - 1]);
    ZqOwned<zq_surface> whole(zq_srf_copy(&kept));
    const int end = inV ? (isReversed ? MO_V_START : MO_V_END) : (isReversed ? MO_U_START : MO_U_END);
    if (!MO_srf_unpile_end_knots(whole.get(), end, steps.data())) return nullptr;
    nurbs::Polygon rows = rowsOf(*whole);
    const auto last = rows.knots.end() - (degree - 1);
    if (!std::equal(last, rows.knots.end(), added.knots.begin() + degree,
                    [](double a, double b) { return std::abs(a - b) <= ZQ_tol_knot; }))
        return nullptr;
    // The tolerance let tiny differences pass; taking the added values over keeps the knots exact
    // and in order.
    std::copy_n(added.knots.begin() + degree, degree - 1, last);
    rows.knots.insert(rows.knots.end(), added.knots.begin() + 2 * degree - 1, added.knots.end());
    // The first degree control points of the added part are dropped, as the kept part's last ones
    // now shape those spans. In the example 3 of 6 remain, one for each added span.
    rows.cvs.insert(rows.cvs.end(), added.cvs.begin() + static_cast<ptrdiff_t>(degree) * added.size,
                    added.cvs.end());
    rows.spans += added.spans;
    if (isReversed) nurbs::reverse(rows);
    nurbs::setPolygon(*whole, inV, std::move(rows));
    zq_set_poleuv(whole.get());
    return whole;
}

/// The largest way of a control point, between surfaces with the same knots.
double movedBetween(const zq_surface& a, const zq_surface& b) {
    // Different counts can't be compared point by point, so this exceeds every finite limit.
    if (a.cvs.size() != b.cvs.size()) return HUGE_VAL;
    double most = 0;
    for (size_t i = 0; i < a.cvs.size(); i += a.stride()) {
        double way = 0;
        for (int c = 0; c < a.dim; ++c)
            way =
                std::hypot(way, a.cvs[i + c] / a.weightOf(&a.cvs[i]) - b.cvs[i + c] / b.weightOf(&b.cvs[i]));
        most = std::max(most, way);
    }
    return most;
}

}  // namespace

ZqOwned<zq_surface> MS_join_surfaces(const zq_surface* a, const zq_surface* b, bool inV, int copies) {
    if (!nurbs::isSound(a) || !nurbs::isSound(b)) return nullptr;
    ZqOwned<zq_surface> joined(zq_srf_copy(a)), added(zq_srf_copy(b));
    for (zq_surface* s : {joined.get(), added.get()}) zq_srf_mek(s, inV ? -2 : 0, inV ? 0 : -2);
    // Read before the merge, which moves the end of the joined surface away from the joint.
    const double joint = nurbs::directionOf(*joined, inV).end();
    zq_surface* rest = added.release();
    if ((inV ? zq_srf_mrg_v(joined.get(), &rest) : zq_srf_mrg_u(joined.get(), &rest)) != 0) {
        // The merge works on the bare pointer, so after a failure what it still holds has to be
        // deleted here.
        zq_delete(&rest);
        return nullptr;
    }
    thinKnot(*joined, inV, joint, copies);
    return joined;
}

ZqOwned<zq_surface> MS_smooth_multiple_knot(const zq_surface* surface, double t, bool inV, bool keepsBehind,
                                            double mostMoved) {
    if (!nurbs::isSound(surface) || !std::isfinite(t)) return nullptr;
    const zq_surface::Direction& d = nurbs::directionOf(*surface, inV);
    const double knot = nurbs::snapToKnot(d.knots, t, ZQ_tol_knot);
    if (!(knot > d.start() && knot < d.end()) || std::ranges::count(d.knots, knot) < 2) return nullptr;
    const auto partOf = [&](const zq_surface& whole, bool isBehind) {
        ZqOwned<zq_surface> part(zq_srf_copy(&whole));
        // Both parts get weights, so that their control points have the same layout when rows of
        // one follow the other's.
        zq_srf_to_rat(part.get());
        return nurbs::partIn(*part, inV, isBehind ? knot : d.start(), isBehind ? d.end() : knot) == 0
                   ? std::move(part)
                   : nullptr;
    };
    const ZqOwned<zq_surface> kept = partOf(*surface, keepsBehind), rest = partOf(*surface, !keepsBehind);
    if (!kept || !rest) return nullptr;
    const auto& its = nurbs::directionOf(*rest, inV);
    // The nearest different knot on the side that gives way; new knots stay between it and the
    // joint.
    const double next = keepsBehind ? *std::prev(std::ranges::lower_bound(its.knots, knot))
                                    : *std::ranges::upper_bound(its.knots, knot);
    constexpr int kMostHalvings = 10;
    double reach = 0;  // a share of the next span
    // The first round adds no knots, then reach goes 1, 1/2, 1/4 down to 1/512. The first result
    // that moves little enough wins, so the widest spread is preferred.
    for (int round = 0; round <= kMostHalvings; ++round, reach = reach > 0 ? reach / 2 : 1) {
        const ZqOwned<zq_surface> finer(zq_srf_copy(rest.get()));
        // Adds degree - 1 knots, just as many as runOn takes steps from, which keeps the change
        // within this span. For degree 3, a joint at 0 and next at 1, they are 1/3 and 2/3, then
        // 1/6 and 1/3.
        for (int i = 1; reach > 0 && i < d.degree; ++i)
            zq_srf_add_kn(std::lerp(knot, next, reach * i / d.degree), 1, inV, finer.get(), 0);
        ZqOwned<zq_surface> smooth = runOn(*kept, *finer, inV, keepsBehind);
        // Cut out of the result again at the same knot, to compare it with the part before the
        // change.
        const ZqOwned<zq_surface> changed = smooth ? partOf(*smooth, !keepsBehind) : nullptr;
        if (changed && movedBetween(*changed, *finer) <= mostMoved) return smooth;
    }
    return nullptr;
}
