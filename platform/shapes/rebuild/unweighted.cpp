/*
 * Takes the weights off a spline, in place. MO_make_curve_cubic only raises the degree where that
 * is exact, and fits a new cubic otherwise. MO_make_curve_nonrational calls it if the weights
 * shape the curve, and then writes weights of 1 in either case.
 */
#include "shapes/rebuild/unweighted.h"

#include <algorithm>

#include "nurbs/build.h"
#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/fitting/function_fit.h"
#include "nurbs/numbers/vectors.h"
#include "shapes/weights.h"

namespace {

constexpr double kWeightMatters = 1e-4;

}  // namespace

bool MO_make_curve_cubic(zq_spline* spline, double tolerance) {
    if (!nurbs::isSound(spline)) return false;
    constexpr int kCubic = 3;
    if (spline->degree <= kCubic && !MC_is_rational(spline, 0)) {
        if (zq_set_deg_bs(spline, kCubic) != 0) return false;
        // Weights that are all 1 are one more coordinate, which isn't needed.
        const int dim = spline->dim;
        // In space, dim goes from 3 to 4 to take in the weight, and back to 3 without it.
        if (spline->rational) spline->rational = 0, ++spline->dim;
        return zq_bs_dim_down(spline, dim) == 0;
    }
    nurbs::FittedFunction curve;
    curve.value = [&](double t, double* point) { return zq_eval_bs_0(t, spline, point) == 0; };
    curve.from = spline->start(), curve.to = spline->end();
    curve.size = curve.dim = spline->dim;
    curve.periodic = spline->form == ZQ_FORM_PERIODIC;
    curve.joints.assign(spline->knots.begin() + spline->degree, spline->knots.end() - spline->degree);
    auto cubic = nurbs::fitFunction(curve, tolerance);
    if (!cubic) return false;
    // Not before the fit is done, as that evaluates this very spline.
    spline->rational = 0;
    nurbs::setPolygon(*spline, std::move(*cubic));
    return true;
}

bool MO_make_curve_nonrational(zq_spline* spline, double tolerance) {
    if (!nurbs::isSound(spline)) return false;
    if (MC_is_rational(spline, kWeightMatters)) {
        const zq_mmbox* box = zq_box(spline);
        const double size = zq_v_dist(box->min, box->max, spline->dim);
        // A box 1 across with a tolerance of 0.5 gives 0.1 / 10 = 0.01.
        if (!MO_make_curve_cubic(spline, std::min(size / 10, tolerance) / 10)) return false;
    }
    MC_make_rational(spline);
    MC_set_unit_weights(spline);
    return true;
}
