/*
 * Builds surfaces from what is known along their four edges: a loft between the edges of one
 * direction, plus a loft between those of the other, minus the corner surface that both contain.
 * The entry points differ in where the edges come from; partsBetween or the blended ruled surfaces
 * make the three parts, and sumUp brings them to common degrees, domains and knots before it adds
 * their control points. Parts travel as owned pointers and end up with the caller or are freed,
 * and the sum returned belongs to the caller. A step that fails shows as a null part, which makes
 * the sum null too.
 */
#include "shapes/joints/boolean_sum.h"

#include <algorithm>
#include <cmath>
#include <tuple>

#include "nurbs/curves/knots.h"
#include "nurbs/surfaces/surface_forms.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/surfaces/surfaces.h"
#include "shapes/joints/hermite_surfaces.h"

using nurbs::directionOf;
using nurbs::isSound;

namespace {
using Surface = ZqOwned<zq_surface>;

// Works in place on both surfaces, and a failure halfway leaves them partly changed.
int makeCompatible(zq_surface* a, zq_surface* b, bool v) {
    if (!isSound(a) || !isSound(b)) return -1;
    const int degree = std::max(directionOf(*a, v).degree, directionOf(*b, v).degree);
    for (zq_surface* s : {a, b}) {
        if (zq_srf_mek(s, v ? -2 : 0, v ? 0 : -2)) return -1;
        // Raises only the chosen direction; the other one is given the degree it has.
        if (zq_srf_up_mu_mv(s, v ? s->u.degree : degree, v ? degree : s->v.degree)) return -1;
    }
    // Has to come before the knots are exchanged, since knots can only be matched on the same
    // domain.
    const double start = directionOf(*b, v).start(), end = directionOf(*b, v).end();
    if (v ? zq_srf_chv_lnv(a, start, end) : zq_srf_chv_lnu(a, start, end)) return -1;
    // First a takes b's knots, then b takes those of a, which by now has all: with 0.3 in a and
    // 0.5 in b, a gets 0.5 and then b gets 0.3.
    for (const auto& [to, from] : {std::pair(a, b), std::pair(b, a)}) {
        const ZqOwned<zq_spline> along(zq_bs_srf_e(from, v ? 3 : 0));
        if (zq_srf_crv_knots(to, along.get(), v)) return -1;
    }
    return 0;
}

void handOver(Surface& surface, zq_surface** place) {
    // Without a place the surface stays with its owner and is freed there. A part that couldn't be
    // made leaves null at its place.
    if (!place) return;
    zq_delete(place);
    *place = surface.release();
}

/// Puts the sum of the parts together, and hands them over.
zq_surface* sumUp(Surface loftU, Surface loftV, Surface corners, const double* weights,
                  const BooleanSumParts& parts) {
    Surface sum;
    if (loftU && loftV && corners) {
        bool fit = true;
        // The first loft gathers the knots of the others one after the other. The second loft
        // comes up twice, because at its first turn those of the corners are still lacking.
        for (const auto make : {MS_make_compatible_U, MS_make_compatible_V})
            for (zq_surface* other : {loftV.get(), corners.get(), loftV.get()})
                fit = fit && make(loftU.get(), other) == 0;
        if (fit) sum.reset(MS_weighted_sum3(loftU.get(), loftV.get(), corners.get(), weights));
    }
    // Handed over whether or not there is a sum, and after matching, so the caller gets them in
    // the form in which they were added.
    handOver(loftU, parts.loftU);
    handOver(loftV, parts.loftV);
    handOver(corners, parts.corners);
    return sum.release();
}

/// Both lofts and what they have in common, from what there is along the edges of constant u and those of constant v.
std::tuple<Surface, Surface, Surface> partsBetween(const SplineSet& edgesU, const SplineSet& edgesV,
                                                   bool quintic, const double* factorsU,
                                                   const double* factorsV) {
    // The corner surface is made from the rows of the edges of constant u alone. The other edges
    // have to agree with them in the corners, or the difference stays in the sum.
    const auto row = quintic ? MS_hermite_row_quintic : MS_hermite_row_cubic;
    const SplineSet basis = quintic ? MS_hermite_basis_quintic() : MS_hermite_basis_cubic();
    std::vector<std::vector<double>> rows;
    for (const auto& edge : edgesU) rows.push_back(row(edge.get()));
    // Without edges there is no first one to ask for its dimension, and the corners stay null.
    const bool areAny = !edgesU.empty();
    return {
        Surface(MS_surface_from_curves_and_basis(edgesU, basis, false, factorsU)),
        Surface(MS_surface_from_curves_and_basis(edgesV, basis, true, factorsV)),
        Surface(areAny ? MS_hermite_tensor_surface(rows, basis, basis, edgesU[0]->dim, edgesU[0]->rational)
                       : nullptr)};
}

zq_surface* booleanSum(const zq_surface* surface, bool quintic, const double* factors, const double* weights,
                       const BooleanSumParts& parts) {
    Surface loftU, loftV, corners;
    // Derivatives are carried across on [0, 1], whatever the surface's own domain is.
    const Surface s(isSound(surface) ? zq_srf_copy(surface) : nullptr);
    // Second derivatives need at least degree 2 to be there, first ones degree 1.
    const int least = quintic ? 2 : 1;
    // Each call gives nonzero when it fails, which ends the chain and leaves all three parts null.
    // Only the copy is changed.
    if (s && !zq_srf_mek(s.get(), 0, 0) && !zq_srf_chv_lnu(s.get(), 0, 1) && !zq_srf_chv_lnv(s.get(), 0, 1) &&
        !zq_srf_up_mu_mv(s.get(), std::max(least, s->u.degree), std::max(least, s->v.degree))) {
        const auto curves = quintic ? MS_boundary_hermite_curves_quintic : MS_boundary_hermite_curves_cubic;
        const double f[] = {factors ? factors[0] : 1, factors ? factors[1] : 1, factors ? factors[2] : 1,
                            factors ? factors[3] : 1};
        // Places stand first, then first derivatives at the start and the end, then second ones.
        // Hence factors 2, 3, 4, 5 give 1, 1, 3, 5, 1, 1 for the edges of constant u and 1, 1, 2,
        // 4, 1, 1 for those of constant v.
        const double factorsU[] = {1, 1, f[1], f[3], 1, 1}, factorsV[] = {1, 1, f[0], f[2], 1, 1};
        std::tie(loftU, loftV, corners) =
            partsBetween(curves(s.get(), false), curves(s.get(), true), quintic, factorsU, factorsV);
        // Back from [0, 1] to the surface's own domain, in which the sum is expected.
        for (zq_surface* part : {loftU.get(), loftV.get(), corners.get()}) {
            if (!part) continue;
            zq_srf_chv_lnu(part, surface->u.start(), surface->u.end());
            zq_srf_chv_lnv(part, surface->v.start(), surface->v.end());
        }
    }
    return sumUp(std::move(loftU), std::move(loftV), std::move(corners), weights, parts);
}
}  // namespace

int MS_make_compatible_U(zq_surface* a, zq_surface* b) {
    return makeCompatible(a, b, false);
}
int MS_make_compatible_V(zq_surface* a, zq_surface* b) {
    return makeCompatible(a, b, true);
}

zq_surface* MS_sum(double a, const zq_surface* A, double b, const zq_surface* B) {
    if (!isSound(A)) return nullptr;
    Surface sum(zq_srf_copy(A));
    // Weights of rational surfaces are scaled like the coordinates. With the factors 1, 1 and -1
    // and weights of 1 throughout, the sum has 1 + 1 - 1 = 1 again.
    for (double& x : sum->cvs) x *= a;
    if (B) {
        const Surface other(zq_srf_copy(B));
        for (double& x : other->cvs) x *= b;
        // The merged surface is made before reset frees the old one that it is made from.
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
    const auto add = [&](double weight, const zq_surface* s) {
        // The sum so far goes in as the second surface, which is null for the first one added.
        // Control points 5, 7 and 4 with the default weights give 5 + 7 - 4 = 8.
        sum.reset(MS_sum(weight, s, 1, sum.get()));
        return sum != nullptr;
    };
    if (w[0] > 1e-6 && !add(w[0], s1)) return nullptr;
    if (w[1] > 1e-6 && !add(w[1], s2)) return nullptr;
    if (s3 && std::abs(w[2]) > 1e-6 && !add(w[2], s3)) return nullptr;
    // Null if every weight was too small for its surface to be added.
    return sum.release();
}

zq_surface* MS_boolean_sum_cubic(const zq_surface* surface, const double* factors, const double* weights,
                                 const BooleanSumParts& parts) {
    return booleanSum(surface, false, factors, weights, parts);
}
zq_surface* MS_boolean_sum_quintic(const zq_surface* surface, const double* weights,
                                   const BooleanSumParts& parts) {
    return booleanSum(surface, true, nullptr, weights, parts);
}

zq_surface* MS_boolean_sum_from_rows(SplineSet edgesU, SplineSet edgesV) {
    for (SplineSet* rows : {&edgesU, &edgesV}) {
        // Place, first and second derivative, each at the start and the end.
        if (rows->size() != 6) return nullptr;
        // In the second round the first row, which has all knots by then, passes them on to the
        // others.
        for (const bool again : {false, true})  // the first one collects the knots of all
            for (size_t k = 1; k < rows->size(); ++k)
                if (zq_bs_compat((*rows)[again ? k : 0].get(), (*rows)[again ? 0 : k].get()) != 0)
                    return nullptr;
    }
    auto [loftU, loftV, corners] = partsBetween(edgesU, edgesV, true, nullptr, nullptr);
    return sumUp(std::move(loftU), std::move(loftV), std::move(corners), nullptr, {});
}

zq_surface* MS_boolean_sum_from_curves(const zq_spline* startU, const zq_spline* endU,
                                       const zq_spline* startV, const zq_spline* endV,
                                       const zq_spline* blendU, const zq_spline* blendV,
                                       const double* weights, const BooleanSumParts& parts) {
    Surface loftU(MS_blended_ruled_surface(startU, endU, blendU, false)),
        loftV(MS_blended_ruled_surface(startV, endV, blendV, true)), corners;
    if (loftU && loftV && loftU->dim == loftV->dim) {
        // The corner points are read with the stride of one loft, and the ruled parts must match
        // it; one rational loft therefore makes both rational.
        if (loftU->rational || loftV->rational) zq_srf_to_rat(loftU.get()), zq_srf_to_rat(loftV.get());
        const int last = loftV->u.cvCount() - 1, top = loftV->v.cvCount() - 1;
        // The corners come from the second loft only, so the curves of the first have to meet the
        // same points.
        corners.reset(MS_bilinear_corner_surface(loftV->cv(0, 0), loftV->cv(0, top), loftV->cv(last, 0),
                                                 loftV->cv(last, top), blendU, blendV, loftV->dim,
                                                 loftV->rational));
        // The curves tell the domain.
        for (zq_surface* part : {loftU.get(), loftV.get(), corners.get()}) {
            // The curves at the start and end of v run along u and give its domain, and the other
            // way round.
            zq_srf_chv_lnu(part, startV->start(), startV->end());
            zq_srf_chv_lnv(part, startU->start(), startU->end());
        }
    }
    // With lofts of different dimension the corners are null: there is no sum, but the lofts still
    // reach their places.
    return sumUp(std::move(loftU), std::move(loftV), std::move(corners), weights, parts);
}
