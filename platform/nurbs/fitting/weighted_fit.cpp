/*
 * Fits a rational spline to points in weighted coordinates: each point is multiplied by the weight
 * the spline now has at its parameter, and that weight is fitted along as one more coordinate. The
 * weights that come out are then compared with those that went in. Unsound or non-rational
 * splines, and results whose weights have drifted, go to the plain fit instead.
 */
#include "nurbs/fitting/weighted_fit.h"

#include <algorithm>
#include <cmath>

#include "base/finite.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/knots.h"
#include "nurbs/fitting/fit.h"
#include "nurbs/numbers/normal_equations.h"
#include "nurbs/numbers/span_search.h"

using namespace nurbs;

int zq_bs_lsq_fit_wt(zq_spline* spline, int count, const double* const* points, const double* parameters,
                     const double* startPoint, const double* endPoint) {
    const auto fitWithout = [&] {
        return zq_bs_lsq_fit_1(spline, count, points, parameters,
                               {.startPoint = startPoint, .endPoint = endPoint});
    };
    if (!isSound(spline) || spline->rational <= 0) return fitWithout();
    if (count < 1 || !points || !parameters) return -1;
    const int dim = spline->dim;
    Polygon p = polygonOf(*spline);
    const bool periodic = spline->form == ZQ_FORM_PERIODIC;
    if (!periodic && (startPoint || endPoint)) clampStart(p), clampEnd(p);
    const Polygon before = p;
    // Expects the weight in weighted[dim] already and leaves it there.
    const auto weigh = [dim](const double* point, double* weighted) {
        for (int c = 0; c < dim; ++c) weighted[c] = point[c] * weighted[dim];
    };
    NormalEquations equations(p, periodic);
    std::vector<double> target(p.size);
    for (int i = 0; i < count; ++i) {
        if (!std::isfinite(parameters[i]) || !points[i] || !qx::areFinite(points[i], dim)) return -1;
        const double t = std::clamp(parameters[i], p.start(), p.end());
        evaluatePolygon(p, t, target.data());
        weigh(points[i], target.data());
        // Dividing by the squared weight gives distances in space again: at weight 2, an offset of
        // 0.1 is 0.2 here, and 0.04 / 4 is 0.01.
        equations.add(t, 0, target.data(), 1 / (count * target[dim] * target[dim]));
    }
    const int last = p.cvCount() - 1;
    if (startPoint && !periodic) weigh(startPoint, p.cv(0)), equations.hold(0);
    if (endPoint && !periodic) weigh(endPoint, p.cv(last)), equations.hold(last);
    if (!equations.solve(p)) return -1;
    // Fewer points than it takes to tell the weights don't tell the shape between them either.
    constexpr double kKept = 1e-3;
    for (int i = 0; i <= last; ++i) {
        const double weight = before.cv(i)[dim];
        // Weight 2 may come back as 1.998 to 2.002. The negated test sends NaN to the plain fit
        // too.
        if (!(std::abs(p.cv(i)[dim] - weight) <= kKept * weight)) return fitWithout();
    }
    setPolygon(*spline, std::move(p));
    return 0;
}
