#include "shapes/sweeps/plain_profiles.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "nurbs/curves/knots.h"
#include "nurbs/numbers/knot_removal.h"
#include "nurbs/numbers/normal_equations.h"
#include "nurbs/numbers/span_search.h"
#include "nurbs/numbers/tolerances.h"
#include "shapes/weights.h"

using nurbs::Polygon;

namespace {

/// What rounding leaves behind.
double noiseOf(const Polygon& p) {
    const auto [low, high] = std::ranges::minmax(p.cvs);
    return 1e-10 * std::max(-low, high);
}

/// The same on a lower degree, as before it was raised. Nothing where that can't hold it.
std::optional<Polygon> onDegree(const Polygon& p, int degree) {
    std::vector<double> knots{p.start()};
    for (const double t : nurbs::innerKnots(p, 0)) {
        const int copies = nurbs::multiplicity(p, t, 0) - (p.degree - degree);
        if (copies < 1) return std::nullopt;
        knots.insert(knots.end(), copies, t);
    }
    knots.push_back(p.end());
    Polygon made = nurbs::polygonOver(knots, degree, p.size, false);
    const int last = made.cvCount() - 1;
    std::copy_n(p.cv(0), p.size, made.cv(0));
    std::copy_n(p.cv(p.cvCount() - 1), p.size, made.cv(last));
    nurbs::NormalEquations equations(made, false);
    equations.hold(0), equations.hold(last);
    std::vector<double> place(p.size);
    for (size_t i = 1; i < knots.size(); ++i)
        for (int k = 0; knots[i] > knots[i - 1] && k <= degree; ++k) {
            const double t = std::lerp(knots[i - 1], knots[i], (k + 0.5) / (degree + 1));
            nurbs::evaluatePolygon(p, t, place.data());
            equations.add(t, 0, place.data(), 1);
        }
    if (!equations.solve(made)) return std::nullopt;
    const auto isSame = [noise = noiseOf(p)](double a, double b) { return std::abs(a - b) <= noise; };
    if (!std::ranges::equal(nurbs::onKnots(made, p.degree, p.knots).cvs, p.cvs, isSame)) return std::nullopt;
    return made;
}

Polygon plain(Polygon p, bool isWeighted) {
    nurbs::removeRedundant(p, noiseOf(p));
    for (const int degree : {1, isWeighted ? 2 : 3})
        if (degree < p.degree)
            if (auto its = onDegree(p, degree)) return std::move(*its);
    return p;
}

}  // namespace

namespace sweeping {

void makePlain(std::span<const ZqOwned<zq_spline>> curves) {
    const zq_spline& first = *curves.front();
    Polygon all{first.degree, first.spans, 0, first.knots, {}};
    for (const auto& curve : curves) all.size += curve->stride();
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

std::vector<double> jointsOf(const zq_spline& curve) {
    const ZqOwned<zq_spline> clamped(zq_bs_copy(&curve));
    zq_bs_mek(clamped.get());
    Polygon p = nurbs::polygonOf(*clamped);
    nurbs::removeRedundant(p, noiseOf(p));
    return nurbs::innerKnots(p, 0);
}

}  // namespace sweeping
