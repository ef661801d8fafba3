/*
 * Moves or opens the seam of closed and periodic curves, and puts knots into curves at given
 * parameters or where curves meet. A periodic curve gets a new seam by renumbering its knots and
 * control points; another closed one is cut at the place, its two parts are merged in the other
 * order, and its form is set to closed again. For meetings, an intersection runs on copies, its
 * hits become parameters, and these go sorted into the curves themselves.
 */
#include "shapes/curves/seams.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "nurbs/build.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/knots.h"
#include "nurbs/meeting/intersect.h"
#include "nurbs/numbers/polygon.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/vertices.h"
#include "shapes/drawn/growing.h"

namespace {

// Strictly between the ends, by more than the knot tolerance: a place at the seam counts as
// outside.
bool isInside(const zq_spline& spline, double t) {
    return t > spline.start() + ZQ_tol_knot && t < spline.end() - ZQ_tol_knot;
}

/// From a knot on, round to it again.
void turnRound(zq_spline& spline, double t) {
    nurbs::Polygon polygon = nurbs::polygonOf(spline);
    const double at[] = {t};
    // Control points can only be renumbered from a knot on, so t has to be one before the steps to
    // it are counted.
    if (nurbs::multiplicity(polygon, t, ZQ_tol_knot) == 0) nurbs::insertKnotsPeriodic(polygon, at);
    const double period = polygon.end() - polygon.start();
    const auto isBehind = [=](double knot) { return knot > t + ZQ_tol_knot; };
    const auto first = polygon.knots.begin() + polygon.degree - 1;
    const int steps =
        int(std::find_if(first, polygon.knots.end(), isBehind) - first) - 1;  // the last of equal ones
    const nurbs::Polygon before = polygon;
    // With degree 3, four spans and knots from -2 to 6, turning to t = 1 takes one step, and the
    // knots become -1 to 7. Index 5 would read old index 6, which is the end of the period, so it
    // takes old index 2 plus the period instead: 0 + 4.
    for (int i = 0; i < int(polygon.knots.size()); ++i) {
        const int from = i + steps,
                  turns = from >= int(before.knots.size()) || from - polygon.degree + 1 >= before.spans;
        polygon.knots[i] = before.knots[from - turns * before.spans] + turns * period;
    }
    // The last control points of a periodic curve repeat its first ones. Counting modulo the spans
    // makes the right ones repeat at the new seam as well.
    for (int i = 0; i < polygon.cvCount(); ++i)
        std::copy_n(before.cv((i + steps) % before.spans), before.size, polygon.cv(i));
    nurbs::setPolygon(spline, std::move(polygon));
}

}  // namespace

bool MO_bs_open_at(zq_spline* spline, double t) {
    if (!nurbs::isSound(spline) || !std::isfinite(t) || zq_get_form_bs(spline) == ZQ_FORM_OPEN) return false;
    const double start = spline->start(), period = spline->end() - start;
    // A place at the seam or beyond the ends needs no cut: the curve opens where it begins
    // already.
    if (!isInside(*spline, t)) return zq_bs_end_trim(spline) == 0;
    return nurbs::editVertices(*spline, Vertices::Renew, [&] {
        zq_spline* opened = nullptr;
        if (spline->form == ZQ_FORM_PERIODIC) {
            opened = zq_bs_trim(t, t + period, spline);
        } else {
            // With a domain from 0 to 10 and t = 3, the part from 3 to 10 comes first and the one
            // from 0 to 3 is merged behind it. A failed merge deletes `opened`, which keeps the
            // transfer below from happening.
            opened = zq_bs_trim(t, spline->end(), spline);
            zq_spline* rest = zq_bs_trim(start, t, spline);
            if (opened && rest && zq_bs_merge(opened, &rest) != 0) zq_delete(&opened);
            zq_delete(&rest);
        }
        return opened && zq_bs_transfer(&opened, spline) == 0 &&
               zq_set_form_bs_value(spline, ZQ_FORM_OPEN) == 0;
    });
}

bool MO_bs_move_seam(zq_spline* spline, double t) {
    if (!nurbs::isSound(spline) || !std::isfinite(t) || !isInside(*spline, t)) return false;
    if (zq_get_form_bs(spline) == ZQ_FORM_OPEN) return false;
    // Opening puts the parts in their new order but leaves the form open, so the closed form has
    // to be set again.
    if (spline->form != ZQ_FORM_PERIODIC)
        return MO_bs_open_at(spline, t) && zq_set_form_bs_value(spline, ZQ_FORM_CLOSED) == 0;
    nurbs::editVertices(*spline, Vertices::Renew, [&] { return turnRound(*spline, t), true; });
    zq_boxdel(spline);
    return true;
}

// ---- Edit points

namespace {

ZqOwned<zq_curve> curveOf(const zq_spline& spline) {
    return ZqOwned<zq_curve>(zq_crv_bs(zq_copy(&spline)));
}

void insertPoints(zq_spline& spline, std::vector<double> places) {
    std::ranges::sort(places);
    double last = -HUGE_VAL;
    for (const double t : places) {
        if (t - last <= ZQ_tol_knot) continue;  // one place, met twice
        last = t;
        // Asked anew for each place, as the insertion before may have changed the knots. A knot
        // that is there already gets another copy, except on a periodic curve.
        const bool isKnot = nurbs::multiplicity(nurbs::polygonOf(spline), t, ZQ_tol_knot) > 0;
        if (!isKnot || spline.form != ZQ_FORM_PERIODIC) MC_insert_edit_point(&spline, t);
    }
}

struct Meetings {
    // Stays -1 until an intersection has succeeded, so 0 means that it ran and found nothing.
    int count = -1;
    std::vector<double> first, second;  ///< parameters on each; of a stretch in common both ends
};

Meetings meetingsOf(const zq_spline* a, const zq_spline* b, double tolerance) {
    Meetings found;
    if (!nurbs::isSound(a) || (b && !nurbs::isSound(b))) return found;
    const ZqOwned<zq_curve> one = curveOf(*a), other = b ? curveOf(*b) : nullptr;
    const auto header = zq_bld_ccxh_eps(one.get(), b ? other.get() : one.get(), tolerance);
    if (!header || (b ? zq_x_crv_crv_eps(header.get()) : zq_x_crv_self(header.get())) != 0) return found;
    // Hits are counted, not parameters: a stretch in common counts once but adds two parameters on
    // each curve.
    found.count = int(header->hits.size());
    for (const zq_ccxd& hit : header->hits) {
        found.first.push_back(hit.t1), found.second.push_back(hit.t2);
        if (hit.overlap) found.first.push_back(hit.end1), found.second.push_back(hit.end2);
    }
    return found;
}

}  // namespace

int MC_insert_points_at_meetings(zq_spline* curve, zq_spline* other, double tolerance) {
    Meetings found = meetingsOf(curve, other, tolerance);
    if (found.count <= 0) return found.count;
    // Where a curve meets itself, both lists lie on `curve`. They go in by one call, so that equal
    // places from either list are sorted together and taken once.
    if (other)
        insertPoints(*other, std::move(found.second));
    else
        found.first.insert(found.first.end(), found.second.begin(), found.second.end());
    insertPoints(*curve, std::move(found.first));
    return found.count;
}

int MC_insert_points_where_met(zq_spline* curve, const zq_spline& by, double tolerance) {
    Meetings found = meetingsOf(curve, &by, tolerance);
    if (found.count > 0) insertPoints(*curve, std::move(found.first));
    return found.count;
}

int MC_insert_points_where_met(zq_spline* curve, const zq_surface& by, double tolerance) {
    if (!nurbs::isSound(curve)) return -1;
    const ZqOwned<zq_curve> whole = curveOf(*curve);
    const auto header = zq_bld_csxh_eps(whole.get(), &by, tolerance);
    if (!header || zq_x_crv_srf_eps(header.get()) != 0) return -1;
    std::vector<double> places;
    for (const zq_csxd& hit : header->hits) {
        places.push_back(hit.t);
        if (hit.overlap) places.push_back(hit.end);
    }
    insertPoints(*curve, std::move(places));
    return int(header->hits.size());
}

// The bounds leave out both ends and whatever lies beyond them. Knots are compared exactly and by
// their number: 2, 2, 5 against 2 gives 2, 5.
std::vector<double> MC_added_knots(const zq_spline& to, const zq_spline& from) {
    const auto inside = [](const zq_spline& spline) {
        return std::pair(std::ranges::upper_bound(spline.knots, spline.start()),
                         std::ranges::lower_bound(spline.knots, spline.end()));
    };
    const auto [first, last] = inside(to);
    const auto [otherFirst, otherLast] = inside(from);
    std::vector<double> added;
    std::set_difference(first, last, otherFirst, otherLast, std::back_inserter(added));
    return added;
}

void MC_add_knots(zq_spline* spline, const std::vector<double>& knots) {
    // The multiplicity is read again for each entry, so a value listed twice raises its knot by
    // two.
    for (const double t : knots)
        zq_bs_add_kn(t, nurbs::multiplicity(nurbs::polygonOf(*spline), t, ZQ_tol_knot) + 1, spline);
}

void MC_take_out_knots(zq_spline* spline, const std::vector<double>& knots, double tolerance) {
    for (const double t : knots) zq_bs_rem_kn(t, 1, spline, tolerance);
}
