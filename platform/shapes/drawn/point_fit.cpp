/*
 * Fits a curve to points by the method that the record names and measures how far the points lie
 * from it. Some fits take a tolerance and may need too many spans, so `withFewSpans` searches for
 * the smallest tolerance that they can meet. The least squares fit takes a number of spans
 * instead, and `leastSquares` searches for that. The hull method tries several of these in turn
 * and turns down curves that make long detours. A deviation of HUGE_VAL marks a result as
 * unusable, so that it loses against others.
 */
#include "shapes/drawn/point_fit.h"

#include <algorithm>
#include <cmath>

#include "nurbs/closest/closest.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/knots.h"
#include "nurbs/curves/measure.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/fitting/fit.h"
#include "nurbs/fitting/least_squares.h"
#include "shapes/drawn/polylines.h"
#include "shapes/rebuild/curvature_rebuild.h"
#include "shapes/rebuild/curve_rebuild.h"

using qxLinear::Point;
using qxLinear::Vector;

// Measured from the points to the curve only: a loop between two points doesn't show here, which
// is why `strays` and `isCalm` exist. Without points it is 0.
double MO_fit_curve_deviation(const zq_spline* curve, std::span<const Point> points) {
    const nurbs::CurveSearch search(curve);
    if (!search.isUsable()) return HUGE_VAL;
    double worst = 0;
    for (const Point& point : points) {
        nurbs::CurvePoint nearest;
        if (search.closest(point.data(), nearest)) worst = std::max(worst, nearest.distance);
    }
    return worst;
}

namespace {

zq_cpl listOf(std::span<const Point> points) {
    zq_cpl list;
    for (const Point& point : points) zq_cpl_app_pt(&list, point.data());
    return list;
}

/// The closest curve with so many spans, of those that `fit` answers for a tolerance. It answers null for spans that don't suffice.
template <class Fit>
zq_spline* withFewSpans(const MO_FitRecord& record, Fit fit) {
    constexpr double kFinest = 1e-10;  // for those who want it as near as can be
    constexpr int kAttempts = 60, kRefinements = 3;
    // From here on `tooFine` is a tolerance that failed and `enough` the one tried last.
    double tooFine = std::max(record.tolerance, kFinest), enough = tooFine;
    ZqOwned<zq_spline> best(fit(enough));
    if (best) return best.release();
    // Doubling 60 times covers a factor of about 1e18. If even that doesn't suffice the answer is
    // null.
    for (int i = 0; i < kAttempts && !best; ++i) {
        tooFine = enough, enough *= 2;
        best.reset(fit(enough));
    }
    for (int i = 0; i < kRefinements && best; ++i) {
        // The geometric mean halves the ratio on a logarithmic scale. It starts at 2, and three
        // rounds bring it to about 1.09, so the result is within a tenth of the finest tolerance
        // that works, if coarser ones work whenever finer ones do.
        const double between = std::sqrt(tooFine * enough);
        ZqOwned<zq_spline> closer(fit(between));
        (closer ? enough : tooFine) = between;
        // Comes after the limits are updated, because moving `closer` away leaves it empty.
        if (closer) best = std::move(closer);
    }
    return best.release();
}

zq_spline* fewCorners(const zq_spline& polyline, const MO_FitRecord& record) {
    return withFewSpans(record, [&](double tolerance) -> zq_spline* {
        constexpr double kAnyTurn = 180;
        // Thinning works in place, so each attempt starts from a fresh copy with all corners.
        ZqOwned<zq_spline> thinned(zq_bs_copy(&polyline));
        MC_simplify_polyline(thinned.get(), {kAnyTurn, tolerance});
        return thinned->spans <= record.mostSpans ? thinned.release() : nullptr;
    });
}

zq_spline* fewSpans(const zq_cpl& points, const MO_FitRecord& record) {
    // The record's end tangent is handed over reversed, the start tangent as it is.
    const Vector arriving = record.endTangent ? -*record.endTangent : Vector();
    return withFewSpans(record, [&](double tolerance) {
        return zq_bs_fit_cpl(&points, record.degree, record.mostSpans, tolerance,
                             record.startTangent ? record.startTangent->data() : nullptr,
                             record.endTangent ? arriving.data() : nullptr);
    });
}

zq_spline* rebuilt(const zq_cpl& points, const MO_FitRecord& record) {
    // The curve through all points is made once; only its rebuilding is repeated with other
    // tolerances. Tangents of the record play no part here.
    const ZqOwned<zq_spline> through(zq_bs_cub_intp_cpl(&points));
    return withFewSpans(record, [&](double tolerance) {
        zq_spline* curve;
        AM_curvature_rebuild(through.get(), &curve, {record.degree, record.mostSpans, tolerance});
        return curve;
    });
}

// Parameters from 0 to 1 in proportion to the way covered: chords of 1 and 3 give 0, 0.25 and 1.
// The points must not all coincide, as the total length is the divisor.
std::vector<double> byChords(std::span<const Point> points) {
    std::vector<double> ways{0};
    for (size_t i = 1; i < points.size(); ++i)
        ways.push_back(ways.back() + distance(points[i], points[i - 1]));
    for (double& way : ways) way /= ways.back();
    return ways;
}

// One least squares fit with a fixed number of spans; null when it can't be solved. `last` is the
// index of the last control point, as there are `spans + degree` of them.
ZqOwned<zq_spline> faired(std::span<const Point> points, const std::vector<double>& parameters,
                          const MO_FitRecord& record, int spans) {
    const int degree = record.degree, last = spans + degree - 1;
    ZqOwned<zq_spline> curve(zq_bld_bs_kn(3, nullptr, nullptr, 0, degree, spans, 0, ZQ_FORM_OPEN, 1));
    if (!curve) return nullptr;
    // The curve has to run over the range of the parameters before any point is tied to one of
    // them.
    zq_bs_chv_ln(curve.get(), parameters.front(), parameters.back());
    // The end points are put in place and then held, so the curve starts and ends exactly there.
    // The loop over the points below leaves them out for that reason.
    std::copy_n(points.front().data(), 3, curve->cv(0));
    std::copy_n(points.back().data(), 3, curve->cv(last));
    const auto model = zq_mvls_ob(curve.get());
    zq_mvls_con_mx(model.get(), 0, 0);
    zq_mvls_con_mx(model.get(), 0, last);
    const auto leave = [&](double t, const Vector* tangent) {
        // A line has no tangent to choose once its ends are held, so degree 1 takes none.
        if (tangent && degree > 1) zq_mvls_parallel_s(model.get(), {.u = t, .du = 1}, tangent->data(), 1);
    };
    leave(curve->start(), record.startTangent);
    leave(curve->end(), record.endTangent);
    for (size_t i = 1; i + 1 < points.size(); ++i)
        zq_mvls_at_pt_s(model.get(), {.u = parameters[i]}, points[i].data(), 1);
    // Just enough to decide where there are fewer points than spans
    zq_haze_bs_smooth(model.get(), 0, 1e-12 * points.size());
    // Derivatives above the degree are zero everywhere, so there would be nothing to fair in them.
    for (int order = 1; order <= std::min(degree, 3); ++order)
        if (record.fairing[order - 1] > 0)
            zq_mvls_haze_pgon(model.get(), 0, order, record.fairing[order - 1]);
    if (zq_mvls_solve(model.get()) != 0) return nullptr;
    return curve;
}

/// True when the curve leaves the way from one point to the next by more than its length: spans without points do what they like.
bool strays(const zq_spline& curve, std::span<const Point> points, const std::vector<double>& parameters,
            double deviation) {
    for (size_t i = 1; i < points.size(); ++i) {
        Point at;
        zq_eval_bs_0((parameters[i - 1] + parameters[i]) / 2, &curve, at.data());
        const double way = distance(points[i - 1], points[i]);
        // On the straight way both distances add up to `way`. For a way of 1 and no deviation, the
        // middle may lie about 1.41 to the side before it counts as straying. The share of the
        // deviation leaves room for curves that miss their points, above all where two points
        // coincide and the way is 0.
        if (distance(at, points[i - 1]) + distance(at, points[i]) > 3 * way + 4 * deviation) return true;
    }
    return false;
}

/// Spans grow by steps and shrink again to as few as will do.
MO_FittedCurve leastSquares(std::span<const Point> points, std::span<const double> given,
                            const MO_FitRecord& record) {
    // Given parameters count only when there is one for each point.
    const std::vector<double> parameters =
        given.size() == points.size() ? std::vector(given.begin(), given.end()) : byChords(points);
    const auto fit = [&](int spans) {
        MO_FittedCurve result{faired(points, parameters, record, spans)};
        result.deviation = MO_fit_curve_deviation(result.curve.get(), points);
        const double mayBeOff = std::max(result.deviation, record.tolerance);
        // A straying curve counts as worse than any other, however near it passes to the points,
        // so both searches below go past it.
        if (result.curve && strays(*result.curve, points, parameters, mayBeOff)) result.deviation = HUGE_VAL;
        return result;
    };
    const int most = std::max(record.mostSpans, 1);
    int tooFew = 0, enough = 1;
    MO_FittedCurve best = fit(enough);
    // Spans go 1, 2, 4, 8 and so on, up to `most`. The best attempt is kept, since more spans can
    // also turn out worse.
    while (best.deviation > record.tolerance && enough < most) {
        tooFew = enough;
        enough = std::min(2 * enough, most);
        MO_FittedCurve next = fit(enough);
        if (next.deviation < best.deviation) best = std::move(next);
    }
    // Entered with a gap only when the tolerance is met, and `best` is then the fit with `enough`
    // spans. If 4 spans fail and 8 do, 6 is tried, then 5 or 7.
    while (best.deviation <= record.tolerance && enough - tooFew > 1) {
        const int middle = (tooFew + enough) / 2;
        MO_FittedCurve fewer = fit(middle);
        if (fewer.deviation <= record.tolerance)
            best = std::move(fewer), enough = middle;
        else
            tooFew = middle;
    }
    // When nothing better was found than a curve that strays, it is returned all the same, with
    // its measured deviation in place of the mark.
    if (best.deviation == HUGE_VAL) best.deviation = MO_fit_curve_deviation(best.curve.get(), points);
    return best;
}

}  // namespace

MO_FittedCurve MO_fit_curve_geometry(std::span<const Point> points, const MO_FitRecord& record,
                                     std::span<const double> parameters) {
    const zq_cpl list = listOf(points);
    // Serves as a check for all methods, as the base of the uniform rebuild, and as the measure of
    // length for the hull method.
    const ZqOwned<zq_spline> polyline(zq_bs_linear(&list));
    if (!polyline) return {nullptr, HUGE_VAL};
    const auto measured = [&](zq_spline* curve) {
        return MO_FittedCurve{ZqOwned<zq_spline>(curve), MO_fit_curve_deviation(curve, points)};
    };
    switch (record.method) {
        case FIT_CUBIC:
            // Takes the tolerance alone; the record's degree and number of spans have no effect.
            return measured(zq_bs_cub_fit_cpl(&list, record.tolerance));
        case FIT_UNIFORM:
            // The reverse: spans and degree are fixed, and the deviation is whatever comes out.
            return measured(MC_rebuild_curve_uniform(polyline.get(), record.mostSpans, record.degree, true));
        case FIT_HULL: {
            if (record.degree == 1) return measured(fewCorners(*polyline, record));
            // High degrees may swing far out along a side without points, and pass all points nevertheless.
            constexpr double kDetour = 1.5;
            // A polyline 10 long allows curves up to 15, plus four times their own deviation.
            const double most = kDetour * zq_len_bs(polyline.get(), record.tolerance);
            const auto isCalm = [&](const MO_FittedCurve& fit) {
                return fit.curve && zq_len_bs(fit.curve.get(), record.tolerance) <= most + 4 * fit.deviation;
            };
            MO_FittedCurve best = measured(fewSpans(list, record));
            bool isBestCalm = isCalm(best);
            const bool hasTangents = record.startTangent || record.endTangent;
            // With tangents a calm curve is final even outside the tolerance, because the rebuilt
            // one would ignore them.
            if (isBestCalm && (best.deviation <= record.tolerance || hasTangents)) return best;
            // Where the spans don't suffice, those of the smooth curve through all may come nearer.
            if (!hasTangents)
                if (MO_FittedCurve smooth = measured(rebuilt(list, record));
                    isCalm(smooth) && (!isBestCalm || smooth.deviation < best.deviation))
                    best = std::move(smooth), isBestCalm = true;
            // Least squares is the last resort, when neither curve was calm; it has its own check
            // against swinging and keeps to the tangents.
            return isBestCalm ? std::move(best) : leastSquares(points, parameters, record);
        }
        case FIT_REBUILT:
            return measured(rebuilt(list, record));
        default:
            return leastSquares(points, parameters, record);
    }
}
