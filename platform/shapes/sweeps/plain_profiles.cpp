/*
 * Removes knots and degrees that shapes can do without, within a tolerance that grows with the
 * coordinates. Several curves are stacked into one polygon of higher dimension, simplified
 * together and taken apart again, so they still share knots and degree afterwards. Single curves
 * are simplified in place, while the search for joints works on a clamped copy and leaves its
 * curve alone.
 */
#include "shapes/sweeps/plain_profiles.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "nurbs/curves/knots.h"
#include "nurbs/numbers/knot_removal.h"
#include "nurbs/numbers/polygon.h"
#include "nurbs/numbers/tolerances.h"
#include "shapes/weights.h"

using nurbs::Polygon;

namespace {

/// What rounding leaves behind.
double noiseOf(const Polygon& p) {
    const auto [low, high] = std::ranges::minmax(p.cvs);
    return 1e-10 * std::max(-low, high);
}

/// Without knots that nothing needs, and on the lowest degree, or the usual one: a cubic may happen to be a parabola.
Polygon plain(Polygon p, bool isWeighted) {
    const double noise = noiseOf(p);
    nurbs::removeRedundant(p, noise);
    const int usual = isWeighted ? 2 : 3;
    Polygon its = p;
    // Lowering goes on past the usual degree to find out whether it gets to 1, but the result in
    // between isn't kept. A curve of degree 5 that is really a parabola passes 4, 3 and 2 and
    // stays at 3; a straight one ends at 1.
    while (std::optional<Polygon> lower = nurbs::lowered(its, noise)) {
        its = std::move(*lower);
        if (its.degree == 1 || its.degree == usual) p = its;
    }
    nurbs::removeRedundant(p, noise);
    return p;
}

}  // namespace

namespace sweeping {

void makePlain(std::span<const ZqOwned<zq_spline>> curves) {
    const zq_spline& first = *curves.front();
    Polygon all{first.degree, first.spans, 0, first.knots, {}};
    for (const auto& curve : curves) all.size += curve->stride();
    // Control points with the same index lie side by side, which needs common knots and one
    // degree. With strides of 3 and 4 each row has 7 numbers, and the second curve's begin at
    // offset 3.
    for (int i = 0; i < first.cvCount(); ++i)
        for (const auto& curve : curves)
            all.cvs.insert(all.cvs.end(), curve->cv(i), curve->cv(i) + curve->stride());
    const bool areWeighted = std::ranges::any_of(
        curves, [](const auto& curve) { return MC_is_rational(curve.get(), ZQ_tol_dist10); });
    all = plain(std::move(all), areWeighted);
    int offset = 0;
    for (const auto& curve : curves) {
        const int stride = curve->stride();
        Polygon own{all.degree, all.spans, stride, all.knots, {}};
        for (int i = 0; i < all.cvCount(); ++i)
            own.cvs.insert(own.cvs.end(), all.cv(i) + offset, all.cv(i) + offset + stride);
        nurbs::setPolygon(*curve, std::move(own));
        offset += stride;
    }
}

void lowerDegree(zq_spline& curve) {
    constexpr int kUsual = 3;
    if (curve.form == ZQ_FORM_PERIODIC) return;
    Polygon p = nurbs::polygonOf(curve);
    const double noise = noiseOf(p);
    while (p.degree > kUsual) {
        std::optional<Polygon> lower = nurbs::lowered(p, noise);
        if (!lower) break;
        p = std::move(*lower);
    }
    nurbs::removeRedundant(p, noise);
    nurbs::setPolygon(curve, std::move(p));
}

std::vector<double> jointsOf(const zq_spline& curve) {
    const ZqOwned<zq_spline> clamped(zq_bs_copy(&curve));
    zq_bs_mek(clamped.get());
    Polygon p = nurbs::polygonOf(*clamped);
    nurbs::removeRedundant(p, noiseOf(p));
    return nurbs::innerKnots(p, 0);
}

}  // namespace sweeping
