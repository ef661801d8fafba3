/*
 * Rebuilds a surface from what it has along its four edges: a loft across u plus a loft across v
 * minus the part that both contain. The lofts are made on a copy over [0, 1], brought to common
 * degrees and knots, added up vertex by vertex, and then set back to the domain of the given
 * surface. With plain factors and weights, the second loft and the corner part are equal along the
 * u ends and cancel, which leaves the first loft there; the v ends work the same way.
 */
#include "geometry/surfaces/boolean_sum.h"

#include <algorithm>
#include <cmath>

#include "nurbs/build.h"
#include "nurbs/surfaces/surface_forms.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/surfaces/surfaces.h"

using nurbs::directionOf;
using nurbs::isSound;

namespace {
using Surface = ZqOwned<zq_surface>;

// Gives both surfaces the same degree, domain and knots in one direction. It works in place and
// stops at the first step that fails, so after -1 the two may be partly converted.
int makeCompatible(zq_surface* a, zq_surface* b, bool v) {
    if (!isSound(a) || !isSound(b)) return -1;
    // Degrees can be raised without changing the shape, so the higher one wins: 3 and 5 become 5
    // and 5.
    const int degree = std::max(directionOf(*a, v).degree, directionOf(*b, v).degree);
    for (zq_surface* s : {a, b}) {
        if (zq_srf_mek(s, v ? -2 : 0, v ? 0 : -2)) return -1;
        if (zq_srf_up_mu_mv(s, v ? s->u.degree : degree, v ? degree : s->v.degree)) return -1;
    }
    const double start = directionOf(*b, v).start(), end = directionOf(*b, v).end();
    if (v ? zq_srf_chv_lnv(a, start, end) : zq_srf_chv_lnu(a, start, end)) return -1;
    // The first round gives `a` the knots of `b`, the second gives `b` the union. With inner knots
    // 0.5 in `a` and 0.25 in `b`, both end with 0.25 and 0.5.
    for (const auto& [to, from] : {std::pair(a, b), std::pair(b, a)}) {
        const ZqOwned<zq_spline> along(zq_bs_srf_e(from, v ? 3 : 0));
        if (zq_srf_crv_knots(to, along.get(), v)) return -1;
    }
    return 0;
}

/// Carries what a surface on [0, 1] has at its u ends across by the polynomial that needs nothing else: `order`
/// derivatives at each end.
Surface loftAcrossU(const zq_surface& s, int order, double startFactor, double endFactor) {
    // Each end fixes its position and `order` derivatives, so order + 1 rows from either side make
    // up 2 * order + 2 vertices: degree 3 for order 1, degree 5 for order 2.
    const int m = 2 * order + 1, p = s.u.degree, last = s.u.cvCount() - 1;
    Surface loft(zq_bld_srf(s.dim, m, s.v.degree, 1, s.v.spans, s.rational, ZQ_FORM_OPEN, s.v.form));
    if (!loft) return nullptr;
    zq_set_srf_sim_knu(loft.get());
    loft->v.knots = s.v.knots;
    for (const bool end : {false, true}) {
        // Counted from the end inwards, both ends look the same.
        const auto gap = [&](int from, int to) {
            const auto& k = s.u.knots;
            return end ? k[k.size() - 1 - from] - k[k.size() - 1 - to] : k[to] - k[from];
        };
        // The derivatives divide by this first span, so an empty one is refused; the negated test
        // catches NaN as well.
        if (!(gap(0, p) > 1e-9)) return nullptr;
        const double factor = end ? endFactor : startFactor;
        for (int j = 0; j < s.v.cvCount(); ++j)
            for (int c = 0; c < s.stride(); ++c) {
                const auto from = [&](int i) { return s.cv(end ? last - i : i, j)[c]; };
                const auto to = [&](int i) -> double& { return loft->cv(end ? m - i : i, j)[c]; };
                // For a single cubic span on [0, 1] with from(0) = 0 and from(1) = 1 this is 3.
                // The cubic loft then gets 0 + 3 / 3 = 1, the same vertex again, and the quintic
                // one 3 / 5 = 0.6.
                const double first = p / gap(0, p) * (from(1) - from(0));
                to(0) = from(0);
                to(1) = from(0) + factor * first / m;
                if (order < 2) continue;
                double second = 0;
                // A surface of degree 1 has no second derivative, and its third vertex may not
                // even exist.
                if (p > 1) second = (p - 1) / gap(1, p) * (p / gap(1, p + 1) * (from(2) - from(1)) - first);
                to(2) = from(0) + 2 * factor * first / m + second / (m * (m - 1));
            }
    }
    return loft;
}

// Swaps u and v on a copy, lofts across u and swaps back, so that the vertex formulas exist once.
Surface loftAcrossV(const zq_surface& s, int order, double startFactor, double endFactor) {
    const Surface turned(zq_srf_copy(&s));
    if (zq_srf_trns(turned.get())) return nullptr;
    Surface loft = loftAcrossU(*turned, order, startFactor, endFactor);
    if (zq_srf_trns(loft.get())) return nullptr;
    return loft;
}

// Gives a part to a caller who asked for it and deletes what stood in that place before. Without a
// place the part stays with its owner here and is freed there.
void handOver(Surface& surface, zq_surface** place) {
    if (!place) return;
    zq_delete(place);
    *place = surface.release();
}

zq_surface* booleanSum(const zq_surface* surface, int order, const double* factors, const double* weights,
                       const BooleanSumParts& parts) {
    Surface loftU, loftV, corners, sum;
    // Derivatives are carried across on [0, 1], whatever the surface's own domain is.
    const Surface s(isSound(surface) ? zq_srf_copy(surface) : nullptr);
    if (s && !zq_srf_mek(s.get(), 0, 0) && !zq_srf_chv_lnu(s.get(), 0, 1) && !zq_srf_chv_lnv(s.get(), 0, 1)) {
        constexpr double plain[] = {1, 1, 1, 1};
        const double* f = factors ? factors : plain;
        // The factors go round the edges: 0 and 2 belong to the start and end of v, 1 and 3 to
        // those of u.
        loftU = loftAcrossU(*s, order, f[1], f[3]);
        loftV = loftAcrossV(*s, order, f[0], f[2]);
        // The corner part is a loft of a loft, and takes neither set of factors.
        if (const Surface unscaled = loftAcrossU(*s, order, 1, 1))
            corners = loftAcrossV(*unscaled, order, 1, 1);
    }
    if (loftU && loftV && corners) {
        bool fit = true;
        // The first loft collects the knots of the other two in turn. The second loft comes up
        // again at the end, as it has not yet seen what the corner part brought in.
        for (const auto make : {MS_make_compatible_U, MS_make_compatible_V})
            for (zq_surface* other : {loftV.get(), corners.get(), loftV.get()})
                fit = fit && make(loftU.get(), other) == 0;
        if (fit) sum.reset(MS_weighted_sum3(loftU.get(), loftV.get(), corners.get(), weights));
        for (zq_surface* part : {loftU.get(), loftV.get(), corners.get(), sum.get()}) {
            if (!part) continue;
            zq_srf_chv_lnu(part, surface->u.start(), surface->u.end());
            zq_srf_chv_lnv(part, surface->v.start(), surface->v.end());
        }
    }
    // The places are filled even when the sum failed, so a part that could not be made arrives as
    // null.
    handOver(loftU, parts.loftU);
    handOver(loftV, parts.loftV);
    handOver(corners, parts.corners);
    return sum.release();
}
}  // namespace

int MS_make_compatible_U(zq_surface* a, zq_surface* b) {
    return makeCompatible(a, b, false);
}
int MS_make_compatible_V(zq_surface* a, zq_surface* b) {
    return makeCompatible(a, b, true);
}

// Scales the vertices of copies and adds them, so the inputs stay as they are. Without B the
// result is A times a.
zq_surface* MS_sum(double a, const zq_surface* A, double b, const zq_surface* B) {
    if (!isSound(A)) return nullptr;
    Surface sum(zq_srf_copy(A));
    for (double& x : sum->cvs) x *= a;
    if (B) {
        const Surface other(zq_srf_copy(B));
        for (double& x : other->cvs) x *= b;
        sum.reset(zq_srf_merge(sum.get(), other.get(), 1));
    }
    return sum.release();
}

zq_surface* MS_weighted_sum3(const zq_surface* s1, const zq_surface* s2, const zq_surface* s3,
                             const double* weights) {
    if (!s1 || !s2) return nullptr;
    constexpr double plain[] = {1, 1, -1};
    const double* w = weights ? weights : plain;
    Surface sum;
    // The first call meets an empty sum and simply yields the scaled surface; later calls add to
    // it.
    const auto add = [&](double weight, const zq_surface* s) {
        sum.reset(MS_sum(weight, s, 1, sum.get()));
        return sum != nullptr;
    };
    if (w[0] > 1e-6 && !add(w[0], s1)) return nullptr;
    if (w[1] > 1e-6 && !add(w[1], s2)) return nullptr;
    if (s3 && std::abs(w[2]) > 1e-6 && !add(w[2], s3)) return nullptr;
    return sum.release();
}

zq_surface* MS_boolean_sum_cubic(const zq_surface* surface, const double* factors, const double* weights,
                                 const BooleanSumParts& parts) {
    return booleanSum(surface, 1, factors, weights, parts);
}
zq_surface* MS_boolean_sum_quintic(const zq_surface* surface, const double* weights,
                                   const BooleanSumParts& parts) {
    return booleanSum(surface, 2, nullptr, weights, parts);
}
