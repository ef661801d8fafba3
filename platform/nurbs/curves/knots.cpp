/*
 * Edits a spline's knots, degree and parameter range. Shape-keeping edits copy the spline into a
 * Polygon, change the copy and put it back with setPolygon, so a refusal before that step leaves
 * the spline as it was. Where points come or go, the control nodes are then told through
 * pointsInserted and pointsRemoved, which need the final point count. Changes of the parameter
 * range touch just the knots. The compat functions chain these steps for two splines and restore
 * both if one fails.
 */
#include "nurbs/curves/knots.h"

#include <algorithm>
#include <cmath>

#include "base/finite.h"
#include "nurbs/build.h"
#include "nurbs/curves/forms.h"
#include "nurbs/node_store.h"
#include "nurbs/numbers/basis.h"
#include "nurbs/numbers/knot_removal.h"
#include "nurbs/numbers/polygon.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/vertices.h"

using nurbs::Polygon;

namespace nurbs {

// The sizes are checked before start() and end() read the knots. The domain must not be empty,
// which lets the edits divide by its length. A knot may still have more copies than the degree;
// zq_bs_rem_kn_mult deals with those.
bool isSound(const zq_spline* s) {
    if (!s || s->degree < 1 || s->degree > kMaxDegree || s->spans < 1) return false;
    if (s->knots.size() != static_cast<size_t>(s->knotCount())) return false;
    if (s->cvs.size() != static_cast<size_t>(s->cvCount()) * s->stride()) return false;
    return qx::areFinite(s->knots) && std::is_sorted(s->knots.begin(), s->knots.end()) &&
           s->start() < s->end() && qx::arePlaces(s->cvs);
}

Polygon polygonOf(const zq_spline& s) {
    return {s.degree, s.spans, s.stride(), s.knots, s.cvs};
}

// Dimension, rationality and form stay untouched, so a caller that clamps a periodic spline has to
// correct the form itself.
void setPolygon(zq_spline& s, Polygon&& p) {
    s.degree = p.degree;
    s.spans = p.spans;
    s.knots = std::move(p.knots);
    s.cvs = std::move(p.cvs);
    zq_boxdel(&s);
}

}  // namespace nurbs

using namespace nurbs;

namespace {

/// Inserts copies of one knot; in a periodic spline in every period.
void addCopies(zq_spline& s, double t, int copies) {
    // The span and the present copies have to be taken before the insertion shifts them.
    const int span = findSpan(s.knots.data(), s.degree, s.spans, t);
    const int before = static_cast<int>(std::count(s.knots.begin(), s.knots.end(), t));
    Polygon p = polygonOf(s);
    const std::vector<double> values(copies, t);
    if (s.form == ZQ_FORM_PERIODIC)
        insertKnotsPeriodic(p, values);
    else
        insertKnots(p, values);
    setPolygon(s, std::move(p));
    zq_bsp_end_kn(&s);
    // The place reported to the nodes is centred on the affected points: span 2, degree 3 and no
    // earlier copy give 2 + 1 + 1 = 4. It is capped by the new point count, so 2 copies among 10
    // points start at 8 at the latest.
    pointsInserted(s, std::min(span + 1 + (s.degree - before) / 2, s.cvCount() - copies), copies);
}

// The map has to be ascending, or the knots lose their order. Points don't move, so the box stays
// valid.
template <class Map>
int mapKnots(zq_spline* spline, Map map) {
    if (!spline || spline->knots.empty()) return -1;
    for (double& knot : spline->knots) knot = map(knot);
    return 0;
}

RemovalBound boundOf(const zq_spline& s, double tolerance) {
    return {s.cvs, {s.dim, s.stride(), s.rational > 0}, tolerance};
}

// Takes one copy per round, on a fresh polygon, and charges what it moved to a shared allowance:
// of 0.01, a first removal that uses 0.004 leaves 0.006. The value must equal a knot exactly to be
// found.
int removeCopies(zq_spline& s, double t, int count, double tolerance) {
    const RemovalBound bound = boundOf(s, tolerance);
    double left = bound.allowed();
    int removed = 0;
    for (; removed < count && std::binary_search(s.knots.begin(), s.knots.end(), t); ++removed) {
        Polygon p = polygonOf(s);
        bound.enter(p);
        int point = 0;
        const double moved = removeCopy(p, s.form == ZQ_FORM_PERIODIC, t, left, &point);
        // A negative answer means refusal; the spline still has the state of the previous round.
        if (moved < 0) break;
        bound.leave(p);
        setPolygon(s, std::move(p));
        pointsRemoved(s, point, 1);
        left -= moved;
    }
    return removed;
}

/// How many of the knots lie within the tolerance of a value.
int copiesOf(const std::vector<double>& knots, double t, double tolerance) {
    const auto first = std::lower_bound(knots.begin(), knots.end(), t - tolerance);
    return static_cast<int>(std::upper_bound(first, knots.end(), t + tolerance) - first);
}

/// All in one pass: splines have thousands of knots.
int addMissing(const zq_spline& from, zq_spline& to, double tolerance, bool allCopies) {
    std::vector<double> missing;
    for (const double inner : innerKnots(polygonOf(from), tolerance)) {
        // Knots on or beyond the ends of the other domain have no place inside it.
        if (inner <= to.start() || inner >= to.end()) continue;
        // Copies go onto the knot that is already there, not a hair beside it.
        const double t = snapToKnot(to.knots, inner, tolerance);
        const int wanted = allCopies ? std::min(copiesOf(from.knots, inner, tolerance), to.degree) : 1;
        // If one spline has a knot three times and the other, of degree 2, has it once, 2 are
        // wanted and 1 is added. The lower limit of 0 matters because a negative count would turn
        // into a huge unsigned one.
        missing.insert(missing.end(), std::max(0, wanted - copiesOf(to.knots, t, tolerance)), t);
    }
    if (missing.empty()) return 0;
    // Control nodes are told of each knot; without any, one pass over all knots does.
    if (to.nodes) {
        for (const double t : missing) addCopies(to, t, 1);
        return 0;
    }
    Polygon p = polygonOf(to);
    std::sort(missing.begin(), missing.end());
    to.form == ZQ_FORM_PERIODIC ? insertKnotsPeriodic(p, missing) : insertKnots(p, missing);
    setPolygon(to, std::move(p));
    zq_bsp_end_kn(&to);
    return 0;
}

}  // namespace

// Inserting

int zq_bs_add_kn_eps(double t, int count, zq_spline* spline, double tolerance) {
    if (!isSound(spline) || count < 1 || !std::isfinite(t)) return -1;
    // Snapping comes before the range check, so a value just outside the domain can still count as
    // its end.
    t = snapToKnot(spline->knots, t, tolerance);
    if (t < spline->start() || t > spline->end()) return -1;
    // Start and end are the same knot in a periodic spline, so the insertion is done at the start.
    if (spline->form == ZQ_FORM_PERIODIC && t == spline->end()) t = spline->start();
    // The count is the multiplicity to reach, not the number to add: asking for 2 where a cubic
    // has 1 adds one, and asking for 5 stops at 3.
    const int missing = std::min(count, spline->degree) - multiplicity(polygonOf(*spline), t, tolerance);
    if (missing <= 0) return 1;
    addCopies(*spline, t, missing);
    return 0;
}

int zq_bs_add_kn(double t, int count, zq_spline* spline) {
    return zq_bs_add_kn_eps(t, count, spline, ZQ_tol_knot);
}
int zq_bs_add_knot(double t, int count, zq_spline* spline, double tolerance) {
    return zq_bs_add_kn_eps(t, count, spline, tolerance);
}
int zq_bs_ins_kn(double t, int count, zq_spline* spline) {
    return zq_bs_add_kn(t, count, spline);
}

// Removing

int zq_bs_rem_knot(zq_spline* spline, const zq_cnode* node, int count, double tolerance) {
    return node && node->knot ? zq_bs_rem_kn(*node->knot, count, spline, tolerance) : 0;
}
int zq_bs_rem_kn(double t, int count, zq_spline* spline, double tolerance) {
    if (!isSound(spline) || !(tolerance >= 0)) return 0;
    // The end knots fix the domain and are left alone.
    if (t <= spline->start() || t >= spline->end()) return 0;
    return removeCopies(*spline, t, count, tolerance);
}

int zq_bs_rem_kn_red(zq_spline* spline, double tolerance) {
    if (!isSound(spline) || !(tolerance > 0)) return 0;
    if (spline->form == ZQ_FORM_PERIODIC) {
        const auto knots = innerKnots(polygonOf(*spline), 0);
        // Each distinct knot gets an equal share, so the sum stays within the tolerance: 4 knots
        // and 0.01 give 0.0025 each. The list is made beforehand because the removals change the
        // knots.
        for (const double t : knots) removeCopies(*spline, t, spline->degree, tolerance / knots.size());
        return 1;
    }
    const RemovalBound bound = boundOf(*spline, tolerance);
    Polygon p = polygonOf(*spline);
    bound.enter(p);
    const std::vector<int> gone = removeRedundant(p, bound.allowed());
    if (gone.empty()) return 1;
    bound.leave(p);
    setPolygon(*spline, std::move(p));
    pointsRemoved(*spline, gone);
    return 1;
}

int zq_bs_rem_kn_mult(zq_spline* spline) {
    if (!isSound(spline)) return -1;
    Polygon p = polygonOf(*spline);
    removeExcess(p);
    if (p.spans != spline->spans) setPolygon(*spline, std::move(p));
    // One copy is left out of the count, so a knot stays even where the shape doesn't need it: of
    // 3 copies at most 2 go.
    for (const double t : innerKnots(polygonOf(*spline), 0))
        removeCopies(*spline, t, multiplicity(polygonOf(*spline), t, 0) - 1, ZQ_tol_dist);
    return 0;
}

int zq_db_cnd(zq_cnode** node) {
    const int point = node ? zq_cv_index(*node) : -1;
    if (point < 0) return -1;
    zq_spline& s = *(*node)->spline;
    // One span has to be left over after the removal.
    if (s.spans < 2) return -1;
    s.cvs.erase(s.cvs.begin() + static_cast<std::ptrdiff_t>(point) * s.stride(),
                s.cvs.begin() + static_cast<std::ptrdiff_t>(point + 1) * s.stride());
    // Point i goes with knot i + degree - 1, for a cubic point 2 with knot 4. Taking one point,
    // one knot and one span keeps the array sizes in step.
    s.knots.erase(s.knots.begin() + point + s.degree - 1);
    --s.spans;
    zq_boxdel(&s);
    pointsRemoved(s, point, 1);
    *node = nullptr;
    return 0;
}

// Nodes are compared by the address of their knot, not by its value.
int zq_mlt_kn_bs(const zq_cnode* node) {
    if (!node || !node->knot) return 0;
    int count = 1;
    for (const zq_cnode* n = node->prev; n && n->knot == node->knot; n = n->prev) ++count;
    for (const zq_cnode* n = node->next; n && n->knot == node->knot; n = n->next) ++count;
    return count;
}

int zq_n_sp_in_bs(const zq_spline* spline) {
    if (!spline || spline->spans < 1) return 0;
    int count = 0;
    for (int i = 0; i < spline->spans; ++i)
        count += spline->knots[spline->degree + i] - spline->knots[spline->degree + i - 1] > ZQ_tol_knot;
    return count;
}

// Parameters

int zq_bs_chv_ln(zq_spline* spline, double a, double b) {
    if (!spline || spline->spans < 1 || !(a < b) || !std::isfinite(b - a)) return -1;
    const double start = spline->start(), end = spline->end();
    if (!(start < end)) return -1;
    const double scale = (b - a) / (end - start);
    // The end is set to b outright, since rounding could miss it. Knots outside the domain follow
    // the same line: from [0, 2] to [10, 11], 1 becomes 10.5 and 3 becomes 11.5.
    return mapKnots(spline, [=](double t) { return t == end ? b : a + (t - start) * scale; });
}

int zq_bs_chv_ln01(zq_spline* spline) {
    return zq_bs_chv_ln(spline, 0, 1);
}

int zq_crv_chv_ln(zq_curve* curve, double a, double b) {
    double domain[2];
    if (!(a < b) || zq_domain(curve, domain) != 0 || !(domain[0] < domain[1])) return -1;
    // One map serves the whole chain, so pieces that shared a parameter still share it afterwards.
    const auto map = [&](double t) {
        return t == domain[1] ? b : a + (t - domain[0]) * (b - a) / (domain[1] - domain[0]);
    };
    return forEachPiece(curve, [&](zq_spline* piece) { return mapKnots(piece, map); });
}

int zq_bs_re_par(double t, zq_spline* spline) {
    if (!std::isfinite(t) || !spline || spline->knots.empty()) return -1;
    const double start = spline->start();
    // Subtracting first makes the start come out as exactly t.
    return mapKnots(spline, [=](double knot) { return t + (knot - start); });
}

int zq_crv_re_par(double t, zq_curve* curve) {
    // t is captured by reference and moves on to the end of each piece: lengths 1 and 2 from 5
    // give [5, 6] and [6, 8].
    return forEachPiece(curve, [&t](zq_spline* piece) {
        const int status = zq_bs_re_par(t, piece);
        if (status == 0) t = piece->end();
        return status;
    });
}

int zq_bs_mek(zq_spline* spline, int end) {
    if (!isSound(spline)) return -1;
    // Clamping one end would already break the repetition, so a periodic spline gets both,
    // whatever `end` says.
    const bool periodic = spline->form == ZQ_FORM_PERIODIC;
    Polygon p = polygonOf(*spline);
    if (end <= 0 || periodic) clampStart(p);
    if (end >= 0 || periodic) clampEnd(p);
    setPolygon(*spline, std::move(p));
    if (periodic) spline->form = ZQ_FORM_CLOSED;
    return 0;
}

int zq_bsp_end_kn(zq_spline* spline) {
    if (!isSound(spline) || spline->form != ZQ_FORM_PERIODIC) return -1;
    repeatKnots(spline->knots, spline->degree, spline->spans);
    return 0;
}

int zq_set_bs_unif_kn(double a, double b, zq_spline* spline) {
    if (!spline || spline->spans < 1 || !(a < b)) return -1;
    const int m = spline->degree, n = spline->spans;
    spline->knots.resize(spline->knotCount());
    for (int i = 0; i < spline->knotCount(); ++i) {
        // Counts steps from the domain's start. With degree 3 and 4 spans over [0, 1], the first
        // knot has k = -2, which is -0.5 when periodic and clamped to 0 otherwise.
        int k = i - (m - 1);
        if (spline->form != ZQ_FORM_PERIODIC) k = std::clamp(k, 0, n);
        spline->knots[i] = k == n ? b : a + (b - a) * k / n;
    }
    return 0;
}

int zq_set_bs_dup_kn(const zq_spline* from, zq_spline* to) {
    if (!from || !to || from->degree != to->degree || from->spans != to->spans) return -1;
    to->knots = from->knots;
    return 0;
}

// Degree

zq_spline* zq_bs_deg_up(const zq_spline* spline) {
    if (!isSound(spline) || spline->degree >= kMaxDegree) return nullptr;
    Polygon p = polygonOf(*spline);
    clampStart(p);
    clampEnd(p);
    // Looks for inner knots with more copies than the degree, such as four equal ones in a cubic.
    // Nothing has been allocated yet, so leaving here leaks nothing.
    for (int knot = p.degree; knot < p.degree - 1 + p.spans; ++knot)
        if (p.knots[knot] == p.knots[knot - p.degree]) return nullptr;  // a curve in two parts
    zq_spline* result = zq_bs_copy(spline);
    setPolygon(*result, raised(p));
    if (result->form == ZQ_FORM_PERIODIC) result->form = ZQ_FORM_CLOSED;
    return result;
}

int zq_set_deg_bs(zq_spline* spline, int degree) {
    if (!isSound(spline) || degree < spline->degree || degree > kMaxDegree) return -1;
    if (degree == spline->degree) return 0;
    // The steps run on a copy, one degree at a time, and the spline is replaced once the last has
    // worked. Raising the degree also clamps it.
    zq_spline* result = zq_bs_copy(spline);
    while (result && result->degree < degree) {
        zq_spline* next = zq_bs_deg_up(result);
        zq_delete(&result);
        result = next;
    }
    return result ? zq_bs_transfer(&result, spline) : -1;
}

// Common knots

int zq_bs_kn_refine_eps(zq_spline* a, zq_spline* b, double tolerance) {
    if (!isSound(a) || !isSound(b) || a == b) return -1;
    // The second pass sees the knots the first one added, so both end up with the union where
    // their domains overlap.
    return addMissing(*a, *b, tolerance, false) == 0 ? addMissing(*b, *a, tolerance, false) : -1;
}

int zq_bs_knmlt_compat_eps(zq_spline* a, zq_spline* b, double tolerance) {
    if (!isSound(a) || !isSound(b) || a == b) return -1;
    return addMissing(*a, *b, tolerance, true) == 0 ? addMissing(*b, *a, tolerance, true) : -1;
}

namespace {

/// Those that the other one has as well, but for the tolerance, are the same to the last digit from then on.
void takeKnots(zq_spline& s, const zq_spline& other, double tolerance) {
    // Just inner knots are matched; the ends of the domains must agree already.
    for (int i = s.degree; i < s.degree + s.spans - 1; ++i)
        s.knots[i] = snapToKnot(other.knots, s.knots[i], tolerance);
    zq_bsp_end_kn(&s);
}

bool makeAlike(zq_spline* a, zq_spline* b, double tolerance) {
    const bool bothPeriodic =
        a->form == ZQ_FORM_PERIODIC && b->form == ZQ_FORM_PERIODIC && a->degree == b->degree;
    // Raising a degree clamps, so periodic splines can stay so just when their degrees agree.
    // Otherwise both are clamped.
    if (!bothPeriodic && (zq_bs_mek(a) != 0 || zq_bs_mek(b) != 0)) return false;
    const int degree = std::max(a->degree, b->degree);
    if (zq_set_deg_bs(a, degree) != 0 || zq_set_deg_bs(b, degree) != 0) return false;
    if (a->rational || b->rational) zq_bs_make_rat(a), zq_bs_make_rat(b);
    // The domains must agree before the merge, which compares parameters as they stand.
    if (zq_bs_chv_ln(a, b->start(), b->end()) != 0 || zq_bs_knmlt_compat_eps(a, b, tolerance) != 0)
        return false;
    // Of knots in a row, each may be the same as the next, but not the first as the last.
    if (a->spans != b->spans) {
        takeKnots(*a, *b, tolerance);
        // With a's knots now equal to b's where they were near, a tolerance of 0 tells the
        // remaining ones apart without chains of neighbours.
        if (zq_bs_knmlt_compat_eps(a, b, 0) != 0) return false;
    }
    if (a->spans == b->spans) a->knots = b->knots;  // they differ by less than the tolerance
    return a->spans == b->spans;
}

/// What the steps of `makeAlike` change.
struct SplineState {
    explicit SplineState(zq_spline& s) : polygon(polygonOf(s)), rational(s.rational), form(s.form) {}
    // Moves the saved polygon out, so it works once.
    void restore(zq_spline& s) {
        s.rational = rational, s.form = form;
        setPolygon(s, std::move(polygon));
    }

    Polygon polygon;
    int rational;
    ZqForm form;
};

}  // namespace

int zq_bs_compat_eps(zq_spline* a, zq_spline* b, double tolerance) {
    if (!isSound(a) || !isSound(b) || a == b) return -1;
    const VertexEdit<zq_spline> vertices(*a), verticesOfB(*b);  // what fails on the way may not move them
    SplineState before(*a), beforeB(*b);
    if (makeAlike(a, b, tolerance)) return 0;
    before.restore(*a), beforeB.restore(*b);
    return -1;
}

int zq_bs_compat(zq_spline* a, zq_spline* b) {
    return zq_bs_compat_eps(a, b, ZQ_tol_knot);
}

int zq_bs_transfer(zq_spline** from, zq_spline* to) {
    if (!from || !*from || !to || *from == to) return -1;
    zq_spline& source = **from;
    to->type = source.type;
    to->dim = source.dim;
    to->rational = source.rational;
    to->form = source.form;
    setPolygon(
        *to, {source.degree, source.spans, source.stride(), std::move(source.knots), std::move(source.cvs)});
    // The arrays have been moved out, so the source is marked as empty before it is freed.
    source.spans = 0;
    zq_delete(from);
    return 0;
}
