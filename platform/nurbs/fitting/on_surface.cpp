// Curves in space from curves in a surface's parameters.
#include <algorithm>
#include <cmath>

#include "nurbs/build.h"
#include "nurbs/curves/algebra.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/fitting/fit.h"
#include "nurbs/fitting/function_fit.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/surfaces/even_sheet.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/surfaces/surfaces.h"

using namespace nurbs;

namespace {

/// The part of the surface's own line that a straight curve along u or v runs over.
zq_spline* isoparametricLine(const zq_spline& uv, const zq_surface& surface) {
    double start[2], end[2], at[2];
    if (zq_eval_bs_0(uv.start(), &uv, start) != 0 || zq_eval_bs_0(uv.end(), &uv, end) != 0) return nullptr;
    const bool alongV = std::abs(start[0] - end[0]) < std::abs(start[1] - end[1]);
    const double from = start[alongV], to = end[alongV], constant = start[!alongV];
    const zq_surface::Direction &across = directionOf(surface, !alongV),
                                &along = directionOf(surface, alongV);
    if (along.form == ZQ_FORM_PERIODIC || constant < across.start() || constant > across.end() ||
        std::min(from, to) < along.start() || std::max(from, to) > along.end())
        return nullptr;
    const int samples = 4 * uv.cvCount();
    for (int i = 0; i <= samples; ++i) {
        const double share = static_cast<double>(i) / samples;
        zq_eval_bs_0(uv.start() + share * (uv.end() - uv.start()), &uv, at);
        if (std::abs(at[!alongV] - constant) > ZQ_tol_mach10 * (across.end() - across.start()) ||
            std::abs(at[alongV] - from - share * (to - from)) > ZQ_tol_mach10 * (along.end() - along.start()))
            return nullptr;
    }
    zq_spline* line = zq_bs_srf_u_v(!alongV ? 1 : 0, constant, &surface);
    zq_spline* part = line ? zq_bs_trim(std::min(from, to), std::max(from, to), line) : nullptr;
    zq_delete(&line);
    if (!part) return nullptr;
    if (from > to) zq_bs_dir_rev(part);
    zq_bs_chv_ln(part, uv.start(), uv.end());
    return part;
}

/// Where the curve has a knot of its own, or crosses a line of the surface, that leaves room for a corner or a jump of the
/// curvature.
std::vector<double> jointsOf(const zq_spline& uv, const zq_surface& surface) {
    std::vector<double> joints = softKnots(uv.knots, uv.degree, uv.start(), uv.end());
    for (const bool v : {false, true}) {
        const zq_surface::Direction& d = directionOf(surface, v);
        for (const double knot : softKnots(d.knots, d.degree, d.start(), d.end())) {
            zq_spline* height = zq_bs_copy(&uv);
            const double point[2] = {knot, knot};
            zq_bs_minus_C(height, point);
            for (int i = 0; v && i < height->cvCount(); ++i) height->cv(i)[0] = height->cv(i)[1];
            const auto crossings = zq_zeros_bs_tol(height, 1e-12 * (uv.end() - uv.start()));
            joints.insert(joints.end(), crossings.begin(), crossings.end());
            zq_delete(&height);
        }
    }
    return joints;
}

/// Scenes keep curves on surface with a height, which means nothing.
ZqOwned<zq_spline> withoutHeight(const zq_spline& uv) {
    ZqOwned<zq_spline> flat(zq_bs_copy(&uv));
    flat->dim = 2;
    flat->cvs.clear();
    for (int i = 0; i < uv.cvCount(); ++i) {
        flat->cvs.insert(flat->cvs.end(), uv.cv(i), uv.cv(i) + 2);
        if (uv.rational) flat->cvs.push_back(uv.cv(i)[uv.dim]);
    }
    return flat;
}

/// So much of the tolerance may a surface leave a flat one by and still count as one.
constexpr double kExact = 1e-3;

zq_spline* imageOf(const zq_spline* uv, const zq_surface* surface, double tolerance) {
    if (!isSound(uv) || !isMesh(surface) || uv->dim < 2 || !(tolerance > 0)) return nullptr;
    if (uv->dim > 2) return imageOf(withoutHeight(*uv).get(), surface, tolerance);
    if (const auto sheet = surface->dim == 3 ? evenSheet(*surface, kExact * tolerance) : std::nullopt)
        if (auto same = sheet->inSpace(*uv)) return same.release();
    if (zq_spline* line = isoparametricLine(*uv, *surface)) return line;
    const SplineView curve(*uv);
    const SurfaceView under(*surface);
    FittedFunction image;
    image.from = uv->start(), image.to = uv->end();
    image.size = image.dim = surface->dim;
    image.joints = jointsOf(*uv, *surface);
    image.value = [&](double t, double* out) {
        double place[2];
        return evaluate(curve, t, 0, place) && evaluate(under, place[0], place[1], 0, out);
    };
    // Joints may lie side by side, and crossings next to the knot where the curve turns.
    const double beside = 2e-7 * (image.to - image.from);
    const auto slopeAt = [&](double t, bool isBehind, double* out) {
        double place[4], at[3 * 4];
        if (!evaluate(curve, t + (isBehind ? beside : -beside), 1, place) ||
            !evaluate(under, place[0], place[1], 1, at))
            return false;
        const double *along = at + under.dim, *across = along + under.dim;
        for (int c = 0; c < under.dim; ++c) out[c] = place[2] * along[c] + place[3] * across[c];
        return true;
    };
    // What runs on smoothly in the parameters does so in space, also from one curve to the next.
    image.slopeBeside = [&](double t, bool isBehind, double* out) {
        double other[3];
        if (!slopeAt(t, isBehind, out) || !slopeAt(t, !isBehind, other)) return false;
        constexpr double kSmooth = 1 - 1e-6;
        return zq_v_dot(out, other, under.dim) >
               kSmooth * zq_v_len(out, under.dim) * zq_v_len(other, under.dim);
    };
    double slopes[2][3];
    if (under.dim == 3 && slopeAt(image.from, true, slopes[0]) && slopeAt(image.to, false, slopes[1]))
        image.startDerivative = slopes[0], image.endDerivative = slopes[1];
    std::optional<Polygon> cubic = fitFunction(image, tolerance);
    if (!cubic) {  // there may be no room to turn in
        image.slopeBeside = nullptr, image.startDerivative = image.endDerivative = nullptr;
        cubic = fitFunction(image, tolerance);
    }
    return cubic ? asSpline(std::move(*cubic)) : nullptr;
}

}  // namespace

zq_curve* zq_crv_fit_bs_uv(const zq_spline* uvSpline, const zq_surface* surface, double tolerance,
                           int* error) {
    zq_curve* curve = zq_crv_bs(imageOf(uvSpline, surface, tolerance));
    if (error) *error = curve ? 0 : -1;
    return curve;
}

zq_curve* zq_crv_fit_bs_uv(const zq_curve* uvCurve, const zq_surface* surface, double tolerance, int* error) {
    zq_curve* curve = uvCurve && uvCurve->first && surface ? zq_bld_crv(surface->dim) : nullptr;
    for (const zq_spline* piece = curve ? uvCurve->first : nullptr; piece;
         piece = piece->next == uvCurve->first ? nullptr : piece->next)
        if (zq_crv_app_bs(curve, imageOf(piece, surface, tolerance)) != 0) {
            zq_delete(&curve);
            break;
        }
    if (curve) zq_set_form_crv(curve);
    if (error) *error = curve ? 0 : -1;
    return curve;
}
