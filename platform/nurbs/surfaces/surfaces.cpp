/*
 * Does the shape-keeping and shape-building work on whole surfaces. Most changes run one direction
 * at a time, chosen by a bool that is true for v: the mesh is read as a Polygon whose points are
 * whole rows or columns, a curve operation is applied to it, and `setPolygon` writes it back. The
 * public functions check their input and then call the shared helpers. Steps that may fail midway
 * work on copies, and `zq_srf_transfer` puts the finished result into the caller's record.
 * Throughout, span i of a direction runs from knots[degree - 1 + i] to knots[degree + i].
 */
#include "nurbs/surfaces/surfaces.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "nurbs/build.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/knots.h"
#include "nurbs/curves/measure.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/knot_removal.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/surfaces/surface_forms.h"
#include "nurbs/surfaces/surface_knots.h"

using namespace nurbs;
using Direction = zq_surface::Direction;

namespace nurbs {

// Cuts a separate polygon first, so a range that `cutDown` refuses leaves the surface unchanged.
// The form becomes open because a part of a closed or periodic direction need not meet itself any
// more.
int partIn(zq_surface& s, bool v, double from, double to) {
    if (!std::isfinite(from) || !std::isfinite(to)) return -1;
    Direction& d = directionOf(s, v);
    Polygon p = polygonOf(s, v);
    if (!cutDown(p, d.form == ZQ_FORM_PERIODIC, from, to, ZQ_tol_knot)) return -1;
    setPolygon(s, v, std::move(p));
    d.form = ZQ_FORM_OPEN;
    return 0;
}

namespace {

// Passes on each inner knot with the multiplicity it has in `from`. That number is a total to
// reach, not a count to add, or two surfaces that already agree would drift apart.
void addMissing(const zq_surface& from, zq_surface& to, bool v) {
    const Polygon source = polygonOf(from, v);
    for (const double t : innerKnots(source, ZQ_tol_knot))
        zq_srf_add_kn(t, multiplicity(source, t, ZQ_tol_knot), v, &to, ZQ_tol_knot);
}

}  // namespace

// A false result can leave either surface partly changed, so callers that must keep their input
// hand in copies, as `mergeIn` does. `da` and `db` are references into the surfaces and therefore
// show each step's effect to the next one.
bool makeCompatible(zq_surface& a, zq_surface& b, bool v) {
    Direction &da = directionOf(a, v), &db = directionOf(b, v);
    // Two periodic directions of the same degree can stay periodic. In every other case both go
    // through `zq_srf_mek` first, before degrees are raised and knots compared.
    const bool bothPeriodic =
        da.form == ZQ_FORM_PERIODIC && db.form == ZQ_FORM_PERIODIC && da.degree == db.degree;
    if (!bothPeriodic)
        for (zq_surface* s : {&a, &b}) zq_srf_mek(s, v ? -2 : 0, v ? 0 : -2);
    const int degree = std::max(da.degree, db.degree);
    for (zq_surface* s : {&a, &b})
        if (zq_srf_up_mu_mv(s, v ? s->u.degree : degree, v ? degree : s->v.degree) != 0) return false;
    // b has to lie on a's domain before knots are compared, since the same parameter must mean the
    // same place in both. Then knots pass both ways: with 0.5 once in a, and 0.25 once and 0.5
    // twice in b, both end with 0.25, 0.5, 0.5.
    if ((v ? zq_srf_chv_lnv : zq_srf_chv_lnu)(&b, da.start(), da.end()) != 0) return false;
    addMissing(a, b, v);
    addMissing(b, a, v);
    if (da.spans != db.spans) return false;
    db.knots = da.knots;  // they differ by less than the tolerance
    return true;
}

}  // namespace nurbs

namespace {

// Read along u, the polygon holds one column after another, which is just the order of points the
// exchanged surface needs. So its numbers can be taken over as they are. The caller owns the
// result.
zq_surface* swapUV(const zq_surface& s) {
    Polygon columns = polygonOf(s, false);
    zq_surface* result = zq_srf_copy(&s);
    std::swap(result->u, result->v);
    result->cvs = std::move(columns.cvs);
    return result;
}

int reverseIn(zq_surface* s, bool v) {
    if (!isSound(s)) return -1;
    Polygon p = polygonOf(*s, v);
    reverse(p);
    setPolygon(*s, v, std::move(p));
    int& pole = directionOf(*s, v).pole;
    // Bit 1 marks a pole at the start and bit 2 one at the end, so turning the direction round
    // swaps them: 1 becomes 2, 2 becomes 1, and 3 stays.
    pole = (pole & 1) << 1 | (pole & 2) >> 1;
    return 0;
}

// Clamps both ends first, so that the end points belong to the end span alone, and changes only
// the polygon until t is accepted. Any t past the inner bound of the end span will do, so the
// domain can shrink as well as grow.
int extendIn(zq_surface* s, bool v, bool atEnd, double t) {
    if (!isSound(s) || !std::isfinite(t)) return -1;
    Polygon p = polygonOf(*s, v);
    clampStart(p);
    clampEnd(p);
    // The far side of the end span. With degree 3 and 4 spans the last span runs from knots[5] to
    // knots[6], so t must exceed knots[5] by more than the tolerance, or the span would be empty
    // or inverted.
    const double inner = atEnd ? p.knots[p.degree - 2 + p.spans] : p.knots[p.degree];
    if ((atEnd ? t - inner : inner - t) <= ZQ_tol_knot) return -1;
    atEnd ? extendEnd(p, t) : extendStart(p, t);
    setPolygon(*s, v, std::move(p));
    directionOf(*s, v).form = ZQ_FORM_OPEN;
    return 0;
}

// Joins copies and touches a and b only once everything fits. A surface can't be joined to itself,
// because b is deleted at the end while a lives on. The crosswise direction is matched first, so
// that the rows of both have equally many points; then the degrees along the joint direction are
// made equal.
int mergeIn(zq_surface* a, zq_surface** b, bool v) {
    if (!b || !isSound(a) || !isSound(*b) || a == *b || a->dim != (*b)->dim) return -1;
    zq_surface *whole = zq_srf_copy(a), *added = zq_srf_copy(*b);
    if (whole->rational || added->rational) zq_srf_to_rat(whole), zq_srf_to_rat(added);
    for (zq_surface* s : {whole, added}) zq_srf_mek(s, v ? -2 : 0, v ? 0 : -2);
    const int degree = std::max(directionOf(*whole, v).degree, directionOf(*added, v).degree);
    bool fits = makeCompatible(*whole, *added, !v);
    for (zq_surface* s : {whole, added})
        fits = fits && zq_srf_up_mu_mv(s, v ? s->u.degree : degree, v ? degree : s->v.degree) == 0;
    if (fits) {
        Polygon p = polygonOf(*whole, v), q = polygonOf(*added, v);
        if (whole->rational) {
            // All points of one weighted surface may be scaled: the weights meet at the joint.
            const double end = p.cv(p.cvCount() - 1)[whole->dim], start = q.cv(0)[whole->dim];
            // A zero weight at the joint would give no usable factor. With a's last weight 2 and
            // b's first 0.5, all of b's numbers are multiplied by 4, which moves no point because
            // coordinates and weight grow alike.
            fits = end != 0 && start != 0;
            if (fits)
                for (double& x : q.cvs) x *= end / start;
        }
        append(p, q);
        setPolygon(*whole, v, std::move(p));
    }
    if (fits) {
        // The old form says nothing about the joined direction, whose far end is now b's. It is
        // marked invalid before poles and form are worked out again.
        directionOf(*whole, v).form = ZQ_FORM_INVALID;
        zq_set_poleuv(whole);
        zq_set_formuv(whole);
        zq_srf_transfer(&whole, a);
        zq_delete(b);
    }
    zq_delete(&whole);
    zq_delete(&added);
    return fits ? 0 : -1;
}

// Each span end is compared with the last bound kept, so repeated knots add nothing. With degree 2
// and knots 0, 0, 1, 1, 2, 2 the three spans give the bounds 0, 1, 2.
std::vector<double> spanBounds(const Direction& d) {
    std::vector<double> bounds{d.start()};
    for (int i = 0; i < d.spans; ++i)
        if (d.knots[d.degree + i] - bounds.back() > ZQ_tol_knot) bounds.push_back(d.knots[d.degree + i]);
    return bounds;
}

}  // namespace

// Curves of constant parameter

zq_spline* zq_bs_srf_u_v(int direction, double t, const zq_surface* surface, zq_spline* reused) {
    // All refusals come before `reused` is written, so it keeps its old contents when the answer
    // is null.
    if (direction < 0 || direction > 1 || !std::isfinite(t) || !isMesh(surface)) return nullptr;
    const Direction &across = directionOf(*surface, direction), &along = directionOf(*surface, !direction);
    if (across.form == ZQ_FORM_PERIODIC) {
        // Brings t back by whole periods. On a domain from 0 to 4, t = 9 becomes 1 and t = -1
        // becomes 3; t = 4 itself is left alone.
        const double period = across.end() - across.start();
        if (t < across.start() || t > across.end()) t -= period * std::floor((t - across.start()) / period);
    }
    double basis[kMaxDegree + 1];
    const int span = findSpan(across.knots.data(), across.degree, across.spans, t);
    basisValues(across.knots.data(), across.degree, span, t, basis);

    const int stride = surface->stride();
    std::vector<double> cvs(static_cast<size_t>(along.cvCount()) * stride);
    // Each point of the curve blends the degree + 1 mesh points across it with the same basis
    // values. Weights are blended like coordinates, so rational surfaces need no division here.
    for (int k = 0; k < along.cvCount(); ++k)
        for (int i = 0; i <= across.degree; ++i) {
            const double* cv = direction ? surface->cv(k, span + i) : surface->cv(span + i, k);
            for (int c = 0; c < stride; ++c) cvs[k * stride + c] += basis[i] * cv[c];
        }

    zq_spline* result = reused ? reused : new zq_spline;
    result->type = 0;
    result->dim = surface->dim;
    result->rational = surface->rational;
    result->form = along.form;
    setPolygon(*result, {along.degree, along.spans, stride, along.knots, std::move(cvs)});
    return result;
}

zq_spline* zq_bs_srf_u(double u, const zq_surface* surface, zq_spline* reused) {
    return zq_bs_srf_u_v(0, u, surface, reused);
}
zq_spline* zq_bs_srf_v(double v, const zq_surface* surface, zq_spline* reused) {
    return zq_bs_srf_u_v(1, v, surface, reused);
}

zq_spline* zq_bs_srf_e(const zq_surface* surface, int edge) {
    if (!isMesh(surface) || edge < 0 || edge > 3) return nullptr;
    // Even edges have constant v and odd ones constant u. Edges 1 and 2 lie at the end of their
    // direction, 0 and 3 at the start.
    const int direction = edge % 2 == 0;
    const Direction& d = directionOf(*surface, direction);
    return zq_bs_srf_u_v(direction, edge == 1 || edge == 2 ? d.end() : d.start(), surface);
}

zq_curve* zq_crv_srf(const zq_surface* surface) {
    if (!isMesh(surface)) return nullptr;
    zq_curve* boundary = nullptr;
    for (int edge = 0; edge < 4; ++edge) {
        if (zq_q_srf_sing(surface, edge)) continue;
        zq_spline* side = zq_bs_srf_e(surface, edge);
        // Edges 2 and 3 run with rising parameters, against the way round. Reversed, they lead
        // from (u end, v end) by way of (u start, v end) back to the first corner. If all four
        // edges are single points the result is null.
        if (edge > 1) zq_bs_dir_rev(side);
        if (boundary)
            zq_crv_app_bs(boundary, side);
        else
            boundary = zq_crv_bs(side);
    }
    if (boundary) zq_crv_re_par(0, boundary);
    return boundary;
}

zq_curve* zq_crv_srf_u(double u, const zq_surface* surface) {
    return zq_crv_bs(zq_bs_srf_u(u, surface));
}
zq_curve* zq_crv_srf_v(double v, const zq_surface* surface) {
    return zq_crv_bs(zq_bs_srf_v(v, surface));
}

// Building

zq_surface* zq_srf_from_array(int dim, int rational, int degreeU, int degreeV, int spansU, int spansV,
                              int formU, int formV, const double* points, const double* knotsU,
                              const double* knotsV) {
    if (!points || !knotsU || !knotsV || spansU < 1 || spansV < 1) return nullptr;
    zq_surface* s = zq_bld_srf(dim, degreeU, degreeV, spansU, spansV, rational, formU, formV);
    if (!s) return nullptr;
    std::copy_n(knotsU, s->u.knots.size(), s->u.knots.begin());
    std::copy_n(knotsV, s->v.knots.size(), s->v.knots.begin());
    // The sizes come from the mesh just built, so the caller's arrays must hold at least that many
    // numbers.
    std::copy_n(points, s->cvs.size(), s->cvs.begin());
    // The record keeps coordinates multiplied by their weight: 2, 3, 4 with weight 0.5 is stored
    // as 1, 1.5, 2, 0.5.
    if (rational)
        for (size_t i = 0; i < s->cvs.size(); i += dim + 1)
            for (int c = 0; c < dim; ++c) s->cvs[i + c] *= s->cvs[i + dim];
    if (!isSound(s)) zq_delete(&s);
    return s;
}

zq_surface* zq_bld_srf_uv_bs(const zq_spline* u, const zq_spline* v) {
    if (!isSound(u) || !isSound(v)) return nullptr;
    zq_surface* s = zq_bld_srf(u->dim, u->degree, v->degree, u->spans, v->spans, u->rational || v->rational,
                               u->form, v->form);
    if (s) s->u.knots = u->knots, s->v.knots = v->knots;
    return s;
}

zq_surface* zq_bld_srf_Bez(int dim, int degreeU, int degreeV, int rational) {
    zq_surface* s = zq_bld_srf(dim, degreeU, degreeV, 1, 1, rational, ZQ_FORM_OPEN, ZQ_FORM_OPEN);
    zq_set_srf_sim_knu(s);
    zq_set_srf_sim_knv(s);
    return s;
}

int zq_srf_sp_to_Bez(const zq_surface* s, int spanU, int spanV, zq_surface* patch) {
    if (!s || !patch || s == patch || spanU < 0 || spanV < 0 || spanU >= s->u.spans || spanV >= s->v.spans)
        return -1;
    // An empty span has no patch. The negated comparison refuses NaN knots too.
    if (!(s->u.knots[s->u.degree - 1 + spanU] < s->u.knots[s->u.degree + spanU])) return -1;
    if (!(s->v.knots[s->v.degree - 1 + spanV] < s->v.knots[s->v.degree + spanV])) return -1;
    patch->dim = s->dim;
    patch->rational = s->rational;
    patch->u = {s->u.degree, 1, ZQ_FORM_OPEN, 0, {}};
    patch->v = {s->v.degree, 1, ZQ_FORM_OPEN, 0, {}};
    // A span's polynomial depends on just 2 * degree knots, beginning at its own index. For degree
    // 3 and span 2 these are knots 2 to 7, with the span between knots 4 and 5. The final call
    // then turns the cut-out points into those of a patch with clamped ends.
    patch->u.knots.assign(s->u.knots.begin() + spanU, s->u.knots.begin() + spanU + 2 * s->u.degree);
    patch->v.knots.assign(s->v.knots.begin() + spanV, s->v.knots.begin() + spanV + 2 * s->v.degree);
    patch->cvs.clear();
    for (int j = 0; j <= s->v.degree; ++j)
        patch->cvs.insert(patch->cvs.end(), s->cv(spanU, spanV + j),
                          s->cv(spanU, spanV + j) + static_cast<size_t>(s->u.degree + 1) * s->stride());
    return zq_srf_mek(patch, 0, 0);
}

// Nodes

zq_snode* zq_snd_ij(zq_surface* surface, int i, int j) {
    return zq_cv_node(surface, i, j);
}

int zq_ij_snd(const zq_surface* surface, const zq_snode* node, int* i, int* j) {
    if (!surface || !node || !node->Pw || node->surface != surface) return -1;
    // The node's address gives its place in the mesh, where u runs fastest. With 5 points in u and
    // a stride of 4, an offset of 52 numbers is point 13, so i = 3 and j = 2.
    const auto index = static_cast<int>((node->Pw - surface->cvs.data()) / surface->stride());
    if (i) *i = index % surface->u.cvCount();
    if (j) *j = index / surface->u.cvCount();
    return 0;
}

zq_snode* zq_find_snode(double u, double v, zq_surface* s) {
    // Written as a negated test so that NaN parameters also give null.
    if (!isMesh(s) || !(u >= s->u.start() && u <= s->u.end() && v >= s->v.start() && v <= s->v.end()))
        return nullptr;
    return zq_cv_node(s, findSpan(s->u.knots.data(), s->u.degree, s->u.spans, u),
                      findSpan(s->v.knots.data(), s->v.degree, s->v.spans, v));
}

// Domain

int zq_dom_def_srf(const zq_surface* surface, double* rangeU, double* rangeV) {
    double domain[4];
    if (zq_domain(surface, domain) != 0) return -1;
    // `zq_domain` gives both starts first and then both ends, hence the crossed indices.
    if (rangeU) rangeU[0] = domain[0], rangeU[1] = domain[2];
    if (rangeV) rangeV[0] = domain[1], rangeV[1] = domain[3];
    return 0;
}

int zq_span2_count(const zq_surface* s, int* spansU, int* spansV) {
    if (!isMesh(s)) return -1;
    if (spansU) *spansU = static_cast<int>(spanBounds(s->u).size()) - 1;
    if (spansV) *spansV = static_cast<int>(spanBounds(s->v).size()) - 1;
    return 0;
}

// The arrays need room for one number more than `zq_span2_count` reports.
int zq_span2_vector(const zq_surface* s, double* boundsU, double* boundsV) {
    if (!isMesh(s)) return -1;
    if (boundsU) std::ranges::copy(spanBounds(s->u), boundsU);
    if (boundsV) std::ranges::copy(spanBounds(s->v), boundsV);
    return 0;
}

// Cutting and joining

int zq_srf_div(double t, int direction, zq_surface** surface, zq_surface** behind) {
    if (!surface || !behind || !isSound(*surface) || direction < 1 || direction > 2) return -1;
    const bool v = direction == 2;
    const double start = directionOf(**surface, v).start(), end = directionOf(**surface, v).end();
    // Both parts must be longer than the tolerance. NaN fails here too, before `behind` is
    // written.
    if (!(t - start > ZQ_tol_knot && end - t > ZQ_tol_knot)) return -1;
    // A cut that nearly hits a knot is moved onto it, so that no sliver of a span is left beside
    // the cut.
    t = snapToKnot(directionOf(**surface, v).knots, t, ZQ_tol_knot);
    *behind = zq_srf_copy(*surface);
    // The copy must exist before the surface itself is cut. Poles are worked out anew since each
    // part has gained an end.
    partIn(**behind, v, t, end);
    partIn(**surface, v, start, t);
    for (zq_surface* part : {*surface, *behind}) zq_set_poleuv(part);
    return 0;
}

int zq_srf_mrg_u(zq_surface* a, zq_surface** b) {
    return mergeIn(a, b, false);
}
int zq_srf_mrg_v(zq_surface* a, zq_surface** b) {
    return mergeIn(a, b, true);
}

// Compares the two edges at equal shares of their own domains, so edges of the same shape but run
// through at different speeds may not count as meeting.
int zq_srf_srf_chku(const zq_surface* a, const zq_surface* b) {
    zq_spline *end = zq_bs_srf_e(a, 1), *start = zq_bs_srf_e(b, 3);
    bool meet = end && start && end->dim == start->dim;
    // Takes four steps per control point of the richer edge: 4 and 6 points give 25 places. `meet`
    // is tested first, which keeps null edges from being read.
    for (int i = 0; meet && i <= 4 * std::max(end->cvCount(), start->cvCount()); ++i) {
        const double share = i / (4.0 * std::max(end->cvCount(), start->cvCount()));
        double p[5], q[5];
        zq_eval_bs_0(end->start() + share * (end->end() - end->start()), end, p);
        zq_eval_bs_0(start->start() + share * (start->end() - start->start()), start, q);
        meet = zq_q_dist(p, q, ZQ_tol_dist, end->dim);
    }
    zq_delete(&end);
    zq_delete(&start);
    return meet;
}

zq_surface* zq_srf_merge(const zq_surface* a, const zq_surface* b, int mode) {
    if (!isSound(a) || !isSound(b) || a->dim != b->dim) return nullptr;
    for (const bool v : {false, true}) {
        const Direction &da = directionOf(*a, v), &db = directionOf(*b, v);
        if (da.degree != db.degree || da.spans != db.spans) return nullptr;
        for (size_t i = 0; i < da.knots.size(); ++i)
            if (!(std::abs(da.knots[i] - db.knots[i]) <= 100 * ZQ_tol_knot)) return nullptr;
    }
    zq_surface *result = zq_srf_copy(a), *other = zq_srf_copy(b);
    if (a->rational || b->rational) zq_srf_to_rat(result), zq_srf_to_rat(other);
    // Equal degrees, spans, dimension and rationality make both arrays equally long. Rational
    // surfaces are added in weighted form: the coordinates 2 and 4, each with weight 1, give 6
    // with weight 2, which is a point at 3. Knots and forms are a's.
    for (size_t i = 0; i < result->cvs.size(); ++i) result->cvs[i] += mode ? other->cvs[i] : -other->cvs[i];
    zq_delete(&other);
    return result;
}

// Turning

int zq_srf_trns(zq_surface* surface) {
    if (!isSound(surface)) return -1;
    zq_surface* turned = swapUV(*surface);
    zq_srf_transfer(&turned, surface);
    // Comes after the transfer, when the record already holds the exchanged mesh.
    directionsExchanged(*surface);
    return 0;
}

int zq_srf_rev_dir_u(zq_surface* surface) {
    return reverseIn(surface, false);
}
int zq_srf_rev_dir_v(zq_surface* surface) {
    return reverseIn(surface, true);
}

int zq_srf_match_corners(zq_surface* s, const double* p0, const double* p1, const double* p2,
                         const double* p3) {
    if (!isSound(s) || !p0 || !p1 || !p2 || !p3) return -1;
    const double* wanted[] = {p0, p1, p2, p3};
    const double u[] = {s->u.start(), s->u.end()}, v[] = {s->v.start(), s->v.end()};
    double corner[4][5];  // round the surface, as the wanted points go
    for (int i = 0; i < 4; ++i) zq_eval_srf_0(u[i == 1 || i == 2], v[i / 2], s, corner[i]);

    // Corner k of the turned surface is corner (first + k) or (first - k) of this one.
    int first = 0, step = 1;
    double nearest = std::numeric_limits<double>::max();
    // Tries all eight ways to lay the corners on the wanted points: four first corners, each going
    // round forwards or, with step 3, backwards modulo 4. On a tie the earlier one wins, so a
    // surface that fits as it is stays unturned.
    for (int f = 0; f < 4; ++f)
        for (const int d : {1, 3}) {
            double sum = 0;
            for (int k = 0; k < 4; ++k) sum += zq_v_dist2(corner[(f + d * k) % 4], wanted[k], s->dim);
            if (sum < nearest) nearest = sum, first = f, step = d;
        }
    const bool fromEndU = first == 1 || first == 2, fromEndV = first >= 2;
    // Going on from an even corner forwards, or from an odd one backwards, follows u first;
    // otherwise v comes first and the directions must change places. First corner 1 with step 1
    // visits 1, 2, 3, 0, whose first side runs along v.
    const bool transposed = (first % 2 == 0) != (step == 1);
    // Reversing has to precede the exchange, because both flags refer to the directions as they
    // are now. Reversal negates the parameters, so the old domain is put back afterwards.
    for (const bool along : {false, true})
        if (along ? fromEndV : fromEndU) {
            const double start = directionOf(*s, along).start(), end = directionOf(*s, along).end();
            reverseIn(s, along);
            (along ? zq_srf_chv_lnv : zq_srf_chv_lnu)(s, start, end);
        }
    return transposed ? zq_srf_trns(s) : 0;
}

// Lengthening

int zq_srf_xtd_u_left(zq_surface* s, double t) {
    return extendIn(s, false, false, t);
}
int zq_srf_xtd_u_right(zq_surface* s, double t) {
    return extendIn(s, false, true, t);
}
int zq_srf_xtd_v_left(zq_surface* s, double t) {
    return extendIn(s, true, false, t);
}
int zq_srf_xtd_v_right(zq_surface* s, double t) {
    return extendIn(s, true, true, t);
}

zq_surface* zq_srf_ext_fract(const zq_surface* surface, double fraction) {
    if (!isSound(surface) || !(fraction >= 0) || !std::isfinite(fraction)) return nullptr;
    zq_surface* result = zq_srf_copy(surface);
    zq_set_poleuv(result);
    zq_set_formuv(result);
    for (const bool v : {false, true}) {
        const Direction& d = directionOf(*result, v);
        if (fraction == 0 || d.form == ZQ_FORM_CLOSED || d.form == ZQ_FORM_PERIODIC) continue;
        // Kept as values, since `d` refers to the result and changes as soon as one end is
        // extended. The same holds for `pole` below.
        const double start = d.start(), end = d.end();
        const Direction& other = directionOf(*surface, !v);
        // The middle curve comes from the original surface, so lengthening in u doesn't affect the
        // length and speed measured for v.
        zq_spline* middle = zq_bs_srf_u_v(!v, (other.start() + other.end()) / 2, surface);
        const double wanted = fraction * zq_len_bs(middle, ZQ_tol_dist);
        // At the speed of that end, but not more than the domain once again, however slow it is there.
        const auto step = [&](double t) {
            double d1[5];
            const bool known = zq_eval_bs_1(t, middle, nullptr, d1) == 0;
            const double speed = known ? zq_v_len(d1, middle->dim) : 0;
            // A length of 10 and a fraction of 0.1 ask for 1; at speed 5 that is a step of 0.2.
            // Speed zero makes the quotient infinite, and the domain's length is used instead.
            return std::min(wanted / speed, end - start);
        };
        const int pole = d.pole;
        if (!(pole & 1)) extendIn(result, v, false, start - step(start));
        if (!(pole & 2)) extendIn(result, v, true, end + step(end));
        zq_delete(&middle);
    }
    return result;
}

// Refuses to move a record into itself, since the source is freed at the end.
int zq_srf_transfer(zq_surface** from, zq_surface* to) {
    if (!from || !*from || !to || *from == to) return -1;
    zq_surface& source = **from;
    to->dim = source.dim;
    to->rational = source.rational;
    to->u = source.u;
    to->v = source.v;
    to->cvs = source.cvs;
    // The target's box was made for its former shape and must go with it.
    zq_boxdel(to);
    zq_delete(from);
    return 0;
}
