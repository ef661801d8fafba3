/*
 * Finds by trial the direction in a surface that bends the end of a curve least. Each angle tried
 * works on a fresh copy, matched to the surface's derivatives that way, and the shift of the two
 * points beside the end is its score. The curve itself is written once, after the last round.
 */
#include "shapes/blends/leaving_angle.h"

#include <cmath>

#include "base/linear.h"
#include "nurbs/build.h"
#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/numbers/vectors.h"
#include "shapes/blends/align.h"
#include "shapes/chains/continuity.h"

using qxLinear::Vector;

namespace {

/// How far the two points beside an end have moved.
double moved(const zq_spline& before, const zq_spline& after, int end) {
    double sum = 0;
    for (const int beside : {1, 2}) {
        const int i = end ? before.cvCount() - 1 - beside : beside;
        sum += distance(nurbs::controlPoint(before, i), nurbs::controlPoint(after, i));
    }
    return sum;
}

}  // namespace

std::optional<double> MS_sweep_direction_angle(zq_spline* curve, int end, const zq_surface* surface, double u,
                                               double v, const AngleSweep& sweep) {
    Vector P, su, sv, suu, suv, svv;
    // Three steps are the least that work: the next range is two steps wide, so with two steps it
    // would not shrink and the rounds would not end.
    if (!nurbs::isSound(curve) || curve->dim != 3 || !surface || surface->dim != 3 || sweep.steps < 3 ||
        zq_eval2_2(u, v, surface, P.data(), su.data(), sv.data(), suu.data(), suv.data(), svv.data()) != 0)
        return {};
    ZqOwned<zq_spline> best;
    double least = HUGE_VAL, bestAngle = 0;
    double from = sweep.from, to = sweep.to;
    while (std::abs(to - from) > std::max(sweep.tolerance, 1e-9)) {
        const double step = (to - from) / sweep.steps;
        for (int k = 0; k <= sweep.steps; ++k) {
            const double angle = from + k * step, a = std::cos(qxLinear::toRadians(angle)),
                         b = std::sin(qxLinear::toRadians(angle));
            // The second derivative of the surface along (a, b); at 45 degrees it is suu / 2 + suv
            // + svv / 2.
            const MO_ContinuityTarget target{{a * su + b * sv, a * a * suu + 2 * a * b * suv + b * b * svv},
                                             {}};
            ZqOwned<zq_spline> tried(zq_bs_copy(curve));
            if (MO_match_crv_end_derivs(tried.get(), end, target, 3) != ALIGN_DONE) continue;
            if (const double off = moved(*curve, *tried, end); off < least)
                least = off, bestAngle = angle, best = std::move(tried);
        }
        if (!best) return {};
        // Sixteen steps leave an eighth of the range: 180, 22.5, 2.81, 0.35, 0.044, 0.0055
        // degrees, so five rounds do.
        from = bestAngle - step, to = bestAngle + step;
    }
    if (!best) return {};
    curve->cvs = best->cvs;
    zq_boxdel(curve);
    return bestAngle;
}
