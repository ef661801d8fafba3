/*
 * Changes a surface's knots one direction at a time by treating the control net as a polygon whose
 * points are whole rows, so that the curve routines for insertion, removal, clamping and degree
 * raising serve surfaces too. An edit takes its working copy from polygonOf, changes it, and
 * stores it with setPolygon; where rows come or go singly, rowsInserted or rowsRemoved is called
 * afterwards. Reparametrising and replacing knots work on the knot vector alone and leave the
 * points as they are. The stored form steers all this: a periodic direction takes its own path
 * through insertion and removal, and clamping turns it into a closed one.
 */
#include "nurbs/surfaces/surface_knots.h"

#include <algorithm>
#include <cmath>

#include "base/finite.h"
#include "nurbs/build.h"
#include "nurbs/curves/knots.h"
#include "nurbs/numbers/basis.h"
#include "nurbs/numbers/knot_removal.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/surfaces/surfaces.h"

using Direction = zq_surface::Direction;

namespace nurbs {
namespace {

// The order of the tests matters. The knot count is checked before start() and end() read into the
// vector, and finiteness before sorting, since a NaN has no place in an order. The last test
// rejects a domain of no length, which would otherwise pass as sorted.
bool isSound(const Direction& d) {
    return d.degree >= 1 && d.degree <= kMaxDegree && d.spans >= 1 &&
           d.knots.size() == static_cast<size_t>(d.knotCount()) && qx::areFinite(d.knots) &&
           std::is_sorted(d.knots.begin(), d.knots.end()) && d.start() < d.end();
}

}  // namespace

// Rows along u lie together in memory, so the v polygon takes the points as they stand while the u
// polygon needs them transposed. With 4 by 3 points of stride 3, v gives 3 points of 12 numbers
// and u gives 4 points of 9.
Polygon polygonOf(const zq_surface& s, bool v) {
    if (v) return {s.v.degree, s.v.spans, s.u.cvCount() * s.stride(), s.v.knots, s.cvs};
    return {s.u.degree, s.u.spans, s.v.cvCount() * s.stride(), s.u.knots,
            transposed(s.cvs, s.u.cvCount(), s.v.cvCount(), s.stride())};
}

// Leaves the form alone, so a caller whose edit ends the periodicity has to change that itself.
// The polygon is moved from and must not be used again.
void setPolygon(zq_surface& s, bool v, Polygon&& p) {
    Direction& d = directionOf(s, v);
    d.degree = p.degree;
    d.spans = p.spans;
    d.knots = std::move(p.knots);
    // For u the rows are turned back with the polygon's own point count, which may differ from the
    // one the surface had. The count across, from v, is the same as when the polygon was taken.
    s.cvs = v ? std::move(p.cvs) : transposed(p.cvs, s.v.cvCount(), p.cvCount(), s.stride());
    zq_boxdel(&s);
}

// The product is formed as size_t, so large counts don't overflow an int before the comparison.
// Without a look at the coordinates, its cost grows with the knots and not with the points.
bool isMesh(const zq_surface* s) {
    return s && isSound(s->u) && isSound(s->v) &&
           s->cvs.size() == static_cast<size_t>(s->u.cvCount()) * s->v.cvCount() * s->stride();
}

bool isSound(const zq_surface* s) {
    return isMesh(s) && qx::arePlaces(s->cvs);
}

}  // namespace nurbs

using namespace nurbs;

namespace {

// Goes by the stored form and doesn't look at the knots. Code that breaks the repetition must
// therefore update the form, or later edits take the periodic path for knots that no longer
// repeat.
bool isPeriodic(const Direction& d) {
    return d.form == ZQ_FORM_PERIODIC;
}

// Inserting into a periodic polygon leaves its outer knots to be set again from the inner ones,
// hence repeatKnots before the result is stored.
void insertAll(zq_surface& s, bool v, const std::vector<double>& values) {
    Polygon p = polygonOf(s, v);
    if (isPeriodic(directionOf(s, v))) {
        insertKnotsPeriodic(p, values);
        repeatKnots(p.knots, p.degree, p.spans);
    } else {
        insertKnots(p, values);
    }
    setPolygon(s, v, std::move(p));
}

// Expects t to equal an existing knot exactly if it is meant to raise that one, because the copies
// already there are counted without a tolerance. zq_srf_add_kn snaps t for this reason.
void addCopies(zq_surface& s, bool v, double t, int copies) {
    const Direction& d = directionOf(s, v);
    // Span and multiplicity have to be read before the insertion, which changes the knots that d
    // refers to.
    const int span = findSpan(d.knots.data(), d.degree, d.spans, t);
    const int before = static_cast<int>(std::count(d.knots.begin(), d.knots.end(), t));
    insertAll(s, v, std::vector<double>(copies, t));
    // The new rows are placed in the middle of those the knot affects: with degree 3, span 2 and
    // no copy before, at 2 + 1 + 3 / 2 = 4. Here cvCount() already includes the new rows, so
    // taking the copies off caps the place at the old row count.
    rowsInserted(s, v, std::min(span + 1 + (d.degree - before) / 2, d.cvCount() - copies), copies);
}

RemovalBound boundOf(const zq_surface& s, double tolerance) {
    return {s.cvs, {s.dim, s.stride(), s.rational > 0}, tolerance};
}

// Takes copies away one at a time until enough are gone, none is left or the next would cost too
// much. A refused removal breaks off before setPolygon, so the surface keeps the state of the last
// success.
int removeCopies(zq_surface& s, bool v, double t, int count, double tolerance) {
    const RemovalBound bound = boundOf(s, tolerance);
    // One allowance for all copies together: what each removal moves is taken off, so many small
    // errors can't add up beyond the bound.
    double left = bound.allowed();
    int removed = 0;
    const Direction& d = directionOf(s, v);
    // Since d refers to the surface itself, the search sees the knots as the previous round left
    // them. It compares exactly, so t must be the value of a knot and not merely close to one.
    for (; removed < count && std::binary_search(d.knots.begin(), d.knots.end(), t); ++removed) {
        Polygon p = polygonOf(s, v);
        bound.enter(p);
        int row = 0;
        const double moved = removeCopy(p, isPeriodic(d), t, left, &row);
        if (moved < 0) break;
        bound.leave(p);
        setPolygon(s, v, std::move(p));
        rowsRemoved(s, v, row, 1);
        left -= moved;
    }
    return removed;
}

// No tolerance enters here. With nothing in excess the surface isn't written at all, and its
// derived data stays.
int removeExcessRows(zq_surface& s, bool v) {
    Polygon p = polygonOf(s, v);
    const std::vector<int> gone = removeExcess(p);
    if (gone.empty()) return 0;
    setPolygon(s, v, std::move(p));
    if (s.nodes)
        for (const int row : gone) rowsRemoved(s, v, row, 1);
    return static_cast<int>(gone.size());
}

void removeRedundantRows(zq_surface& s, bool v, double tolerance) {
    if (isPeriodic(directionOf(s, v))) {
        // A copy of the knot values, since the removals below change the surface's own while the
        // loop runs.
        const auto knots = innerKnots(polygonOf(s, v), 0);
        // Each knot gets an equal part of the tolerance, so that the sum stays within it: 0.01
        // over 5 knots leaves 0.002 for each. Without inner knots the loop doesn't run and nothing
        // is divided by zero.
        for (const double t : knots)
            removeCopies(s, v, t, directionOf(s, v).degree, tolerance / knots.size());
        return;
    }
    const RemovalBound bound = boundOf(s, tolerance);
    Polygon p = polygonOf(s, v);
    bound.enter(p);
    const std::vector<int> gone = removeRedundant(p, bound.allowed());
    if (gone.empty()) return;
    bound.leave(p);
    setPolygon(s, v, std::move(p));
    if (s.nodes)
        for (auto row = gone.rbegin(); row != gone.rend(); ++row) rowsRemoved(s, v, *row, 1);
}

// Clamped ends no longer repeat across the seam, so a periodic direction must become closed here.
// Later edits then treat it as an ordinary one.
void clamp(zq_surface& s, bool v) {
    Polygon p = polygonOf(s, v);
    clampStart(p);
    clampEnd(p);
    setPolygon(s, v, std::move(p));
    Direction& d = directionOf(s, v);
    if (isPeriodic(d)) d.form = ZQ_FORM_CLOSED;
}

int clampWithin(zq_surface* s, bool v, double a, double b) {
    if (!isSound(s)) return -1;
    const Direction& d = directionOf(*s, v);
    // When [a, b] is already the whole domain within the knot tolerance, cutting is skipped and
    // the ends are only clamped.
    const bool whole = std::abs(a - d.start()) <= ZQ_tol_knot && std::abs(b - d.end()) <= ZQ_tol_knot;
    if (!whole && partIn(*s, v, a, b) != 0) return -1;
    clamp(*s, v);
    return 0;
}

template <class Map>
void mapKnots(Direction& d, Map map) {
    for (double& knot : d.knots) knot = map(knot);
}

// Works for a descending domain too, as the scale is then negative: knots from 5 to 3 mapped onto
// [0, 2] have scale -1, and knot 4 goes to 1. A domain of no length gives an infinite scale and is
// refused.
int remap(zq_surface* s, bool v, double a, double b) {
    if (!s || !(a < b) || !std::isfinite(b - a)) return -1;
    Direction& d = directionOf(*s, v);
    if (d.spans < 1 || d.knots.empty()) return -1;
    const double start = d.start(), end = d.end(), scale = (b - a) / (end - start);
    if (!std::isfinite(scale) || scale == 0) return -1;
    // The end is set to b outright, because start plus scaled length may miss it by rounding and
    // copies of the end knot should land exactly on b.
    mapKnots(d, [=](double t) { return t == end ? b : a + (t - start) * scale; });
    return 0;
}

int shift(zq_surface* s, bool v, double t) {
    if (!s || !std::isfinite(t)) return -1;
    Direction& d = directionOf(*s, v);
    if (d.knots.empty()) return -1;
    const double start = d.start();
    // Subtracting first makes the start land exactly on t. The old start is held in a local, as
    // the loop overwrites the knot it came from.
    mapKnots(d, [=](double knot) { return t + (knot - start); });
    return 0;
}

// Degree and span count must be set already, since they decide how many knots there are. The
// domain becomes 0 to the span count: for degree 3 and 2 spans the knots begin -2, -1, 0, 1, 2 if
// periodic and 0, 0, 0, 1, 2 if not.
int setSimple(zq_surface* s, bool v) {
    if (!s) return -1;
    Direction& d = directionOf(*s, v);
    if (d.spans < 1) return -1;
    d.knots.resize(d.knotCount());
    for (int i = 0; i < d.knotCount(); ++i) {
        const int k = i - (d.degree - 1);
        d.knots[i] = isPeriodic(d) ? k : std::clamp(k, 0, d.spans);
    }
    return 0;
}

// Takes anything with degree, spans and knots, so a spline and a surface direction both serve as
// source. The form isn't copied with the knots.
template <class From>
int setLike(const From& from, zq_surface* s, bool v) {
    if (!s) return -1;
    Direction& d = directionOf(*s, v);
    if (from.degree != d.degree || from.spans != d.spans) return -1;
    d.knots = from.knots;
    return 0;
}

// Span i runs from knot degree - 1 + i to the next. Degree 2 with knots 0 0 1 1 2 2 has three
// spans, of which the middle one is empty, so the answer is 2.
int fullSpans(const Direction& d) {
    int count = 0;
    for (int i = 0; i < d.spans; ++i)
        count += d.knots[d.degree + i] - d.knots[d.degree + i - 1] > ZQ_tol_knot;
    return count;
}

}  // namespace

// Inserting

static int missingCopies(const Direction& d, double t, int count, double tolerance) {
    const auto there =
        std::count_if(d.knots.begin(), d.knots.end(), [&](double k) { return std::abs(k - t) <= tolerance; });
    // Negative when the knot occurs more often than asked for, which callers have to cut off at 0.
    // With degree 3, a wish for 5 and one copy there, 3 - 1 = 2 are missing.
    return std::min(count, d.degree) - static_cast<int>(there);
}

int zq_srf_add_kn(double t, int count, int direction, zq_surface* surface, double tolerance) {
    if (!isSound(surface) || count < 1 || direction < 0 || direction > 1 || !std::isfinite(t)) return -1;
    const Direction& d = directionOf(*surface, direction);
    // Snapping comes before the range check, so a t just outside the domain but within the
    // tolerance of its end knot still counts as that end.
    t = snapToKnot(d.knots, t, tolerance);
    if (t < d.start() || t > d.end()) return -1;
    // Both ends of a periodic domain are the same place on the surface, so the seam is handled at
    // its start.
    if (isPeriodic(d) && t == d.end()) t = d.start();
    const int missing = missingCopies(d, t, count, tolerance);
    if (missing > 0) addCopies(*surface, direction, t, missing);
    return std::max(missing, 0);
}

int zq_srf_add_knu(double t, int count, zq_surface* s, double tolerance) {
    return zq_srf_add_kn(t, count, 0, s, tolerance);
}
int zq_srf_add_knv(double t, int count, zq_surface* s, double tolerance) {
    return zq_srf_add_kn(t, count, 1, s, tolerance);
}
int zq_srf_add_uknot(double t, int count, zq_surface* s, double tolerance) {
    return zq_srf_add_kn(t, count, 0, s, tolerance);
}
int zq_srf_add_vknot(double t, int count, zq_surface* s, double tolerance) {
    return zq_srf_add_kn(t, count, 1, s, tolerance);
}
int zq_srf_add_knu_per(double t, zq_surface* s, double tolerance) {
    return zq_srf_add_kn(t, 1, 0, s, tolerance);
}
int zq_srf_add_knv_per(double t, zq_surface* s, double tolerance) {
    return zq_srf_add_kn(t, 1, 1, s, tolerance);
}

// The spline's knots are taken at their own values, not scaled to the surface's domain, and those
// at or beyond its ends are passed over.
int zq_srf_crv_knots(zq_surface* surface, const zq_spline* spline, int direction) {
    if (!isSound(surface) || !isSound(spline)) return -1;
    const Polygon source = polygonOf(*spline);
    const Direction& d = directionOf(*surface, direction);
    std::vector<double> missing;  // all at once: each insertion copies the surface
    for (const double t : innerKnots(source, ZQ_tol_knot)) {
        if (t <= d.start() || t >= d.end()) continue;
        const int copies = multiplicity(source, t, ZQ_tol_knot);
        if (surface->nodes) {  // these follow one by one
            if (zq_srf_add_kn(t, copies, direction, surface, ZQ_tol_knot) < 0) return -1;
            continue;
        }
        const double at = snapToKnot(d.knots, t, ZQ_tol_knot);
        // Two spline knots may snap to the same surface knot. Only the first counts then, because
        // missingCopies looks at the surface before any insertion and would ask for the same
        // copies twice. The list stays ascending this way.
        if (at > d.start() && at < d.end() && (missing.empty() || missing.back() < at))
            missing.insert(missing.end(), std::max(0, missingCopies(d, at, copies, ZQ_tol_knot)), at);
    }
    if (!missing.empty()) insertAll(*surface, direction, missing);
    return 0;
}

// Removing

int zq_srf_rem_kn(zq_surface* surface, const zq_snode* node, int direction, int count, double tolerance) {
    if (!isSound(surface) || !node || !(tolerance >= 0)) return 0;
    if (count < 0) return removeExcessRows(*surface, direction);
    const double* knot = direction ? node->knotv : node->knotu;
    const Direction& d = directionOf(*surface, direction);
    if (!knot || *knot <= d.start() || *knot >= d.end()) return 0;
    return removeCopies(*surface, direction, *knot, count, tolerance);
}

int zq_srf_rem_kn_red(zq_surface* surface, double tolerance, int directions, int* error) {
    const bool usable = isSound(surface) && tolerance > 0 && directions >= 1 && directions <= 3;
    if (error) *error = usable ? 0 : -1;
    if (!usable) return -1;
    // What both directions move adds up.
    const double share = directions == 3 ? tolerance / 2 : tolerance;
    // The directions are bits, so 3 has both set. The v pass works on the surface as the u pass
    // left it, each with its half: 0.005 of a tolerance of 0.01.
    if (directions & 1) removeRedundantRows(*surface, false, share);
    if (directions & 2) removeRedundantRows(*surface, true, share);
    return 0;
}

int zq_srf_rem_kn_mult(zq_surface* surface) {
    if (!isSound(surface)) return -1;
    removeExcessRows(*surface, false);
    removeExcessRows(*surface, true);
    return 0;
}

// Neighbours share a knot when they point to the same number; equal values at different addresses
// don't count. From the middle of three such nodes the walks back and forward add one each to the
// node itself, giving 3.
int zq_mlt_kn_srf(const zq_snode* node, int direction) {
    if (!node) return 0;
    const auto run = [node](auto knot, auto next, auto prev) {
        if (!(node->*knot)) return 0;
        int count = 1;
        for (const zq_snode* n = node->*prev; n && n->*knot == node->*knot; n = n->*prev) ++count;
        for (const zq_snode* n = node->*next; n && n->*knot == node->*knot; n = n->*next) ++count;
        return count;
    };
    return direction ? run(&zq_snode::knotv, &zq_snode::nextv, &zq_snode::prevv)
                     : run(&zq_snode::knotu, &zq_snode::nextu, &zq_snode::prevu);
}

int zq_n_spu_in_srf(const zq_surface* s) {
    return s ? fullSpans(s->u) : 0;
}
int zq_n_spv_in_srf(const zq_surface* s) {
    return s ? fullSpans(s->v) : 0;
}

// Ends

int zq_srf_knmeu(double a, double b, zq_surface* s) {
    return clampWithin(s, false, a, b);
}
int zq_srf_knmev(double a, double b, zq_surface* s) {
    return clampWithin(s, true, a, b);
}

int zq_srf_mek(zq_surface* surface, int codeU, int codeV) {
    if (!isSound(surface)) return -1;
    if (codeU == 0) clamp(*surface, false);
    if (codeV == 0) clamp(*surface, true);
    return 0;
}

int zq_srf_mek_mult(const zq_surface* surface, int edge) {
    if (!surface || edge < 0 || edge > 3) return 0;
    // Even edges bound v and odd ones u; 0 and 3 lie at the start. Edge 3 therefore asks for the
    // start of u.
    const Direction& d = directionOf(*surface, edge % 2 == 0);
    if (d.knots.empty()) return 0;
    const double t = edge == 0 || edge == 3 ? d.start() : d.end();
    return static_cast<int>(std::count_if(d.knots.begin(), d.knots.end(),
                                          [t](double k) { return std::abs(k - t) <= ZQ_tol_knot; }));
}

// Parameters

int zq_srf_chv_lnu(zq_surface* s, double a, double b) {
    return remap(s, false, a, b);
}
int zq_srf_chv_lnv(zq_surface* s, double a, double b) {
    return remap(s, true, a, b);
}
int zq_srf_reparamU(zq_surface* s, double a, double b) {
    return remap(s, false, a, b);
}
int zq_srf_reparamV(zq_surface* s, double a, double b) {
    return remap(s, true, a, b);
}
int zq_srf_re_par_u(double t, zq_surface* s) {
    return shift(s, false, t);
}
int zq_srf_re_par_v(double t, zq_surface* s) {
    return shift(s, true, t);
}

int zq_srf_fix_reversed_param(zq_surface* surface) {
    if (!surface) return -1;
    for (const bool v : {false, true}) {
        const Direction& d = directionOf(*surface, v);
        // Keeps the length of the domain: one that runs from 5 down to 2 becomes 0 to 3. The
        // negative scale in remap turns the order of the knots round.
        if (!d.knots.empty() && d.end() < d.start()) remap(surface, v, 0, d.start() - d.end());
    }
    return 0;
}

// Degree

zq_surface* zq_srf_deg_up(const zq_surface* surface, int direction) {
    if (!isSound(surface) || directionOf(*surface, direction).degree >= kMaxDegree) return nullptr;
    Polygon p = polygonOf(*surface, direction);
    clampStart(p);
    clampEnd(p);
    // Looks for an inner knot that occurs more often than the degree, after clamping and by exact
    // comparison. Degree 2 with knots 0 0 1 1 1 2 2 is refused, as knots 4 and 2 are both 1.
    for (int knot = p.degree; knot < p.degree - 1 + p.spans; ++knot)
        if (p.knots[knot] == p.knots[knot - p.degree]) return nullptr;  // a surface in two parts
    zq_surface* result = zq_srf_copy(surface);
    setPolygon(*result, direction, raised(p));
    Direction& d = directionOf(*result, direction);
    if (isPeriodic(d)) d.form = ZQ_FORM_CLOSED;
    return result;
}

zq_surface* zq_srf_deg_up_u(const zq_surface* s) {
    return zq_srf_deg_up(s, 0);
}
zq_surface* zq_srf_deg_up_v(const zq_surface* s) {
    return zq_srf_deg_up(s, 1);
}

// All raising happens on a copy, one degree per step, so a failure on the way leaves the caller's
// surface as it was. Each step makes a new surface and the one before it is deleted at once; a
// null result ends the loops for both directions.
int zq_srf_up_mu_mv(zq_surface* surface, int degreeU, int degreeV) {
    if (!isSound(surface) || degreeU < surface->u.degree || degreeV < surface->v.degree) return -1;
    if (std::max(degreeU, degreeV) > kMaxDegree) return -1;
    zq_surface* result = zq_srf_copy(surface);
    for (const int direction : {0, 1})
        while (result && directionOf(*result, direction).degree < (direction ? degreeV : degreeU)) {
            zq_surface* next = zq_srf_deg_up(result, direction);
            zq_delete(&result);
            result = next;
        }
    return result ? zq_srf_transfer(&result, surface) : -1;
}

// Other knots

int zq_set_srf_sim_knu(zq_surface* s) {
    return setSimple(s, false);
}
int zq_set_srf_sim_knv(zq_surface* s) {
    return setSimple(s, true);
}
int zq_set_srf_bs_knu(const zq_spline* from, zq_surface* s) {
    return from ? setLike(*from, s, false) : -1;
}
int zq_set_srf_bs_knv(const zq_spline* from, zq_surface* s) {
    return from ? setLike(*from, s, true) : -1;
}
int zq_set_srf_dup_knu(const zq_surface* from, zq_surface* s) {
    return from ? setLike(from->u, s, false) : -1;
}
int zq_set_srf_dup_knv(const zq_surface* from, zq_surface* s) {
    return from ? setLike(from->v, s, true) : -1;
}
