/*
 * Sums a surface's partial derivatives over the control points of one span, combines them by the
 * chain rule for a way through the parameters, and divides by the weight last.
 */
#include "nurbs/evaluate/along.h"

#include <algorithm>

#include "nurbs/evaluate/evaluate.h"
#include "nurbs/records.h"

namespace nurbs {

bool evaluateAlong(const zq_surface& surface, const double uv[2], const double velocity[2],
                   const double acceleration[2], double out[12]) {
    const zq_surface::Direction &u = surface.u, &v = surface.v;
    // The sum of both parameters isn't finite if either of them isn't. Finite ones outside the
    // domain are moved to its border below.
    if (surface.dim != 3 || u.spans < 1 || v.spans < 1 || !std::isfinite(uv[0] + uv[1])) return false;
    const double atU = std::clamp(uv[0], u.start(), u.end()), atV = std::clamp(uv[1], v.start(), v.end());
    const int spanU = findSpan(u.knots.data(), u.degree, u.spans, atU);
    const int spanV = findSpan(v.knots.data(), v.degree, v.spans, atV);
    double alongU[4 * (kMaxDegree + 1)], alongV[4 * (kMaxDegree + 1)];
    basisDerivatives(u.knots.data(), u.degree, spanU, atU, 3, alongU);
    basisDerivatives(v.knots.data(), v.degree, spanV, atV, 3, alongV);

    const int stride = surface.stride();
    double partial[4][4][4] = {};  // by derivatives in u, in v, and coordinates
    for (int j = 0; j <= v.degree; ++j)
        for (int i = 0; i <= u.degree; ++i) {
            const double* cv = surface.cv(spanU + i, spanV + j);
            for (int k = 0; k <= 3; ++k)
                for (int l = 0; k + l <= 3; ++l) {
                    const double share = alongU[k * (u.degree + 1) + i] * alongV[l * (v.degree + 1) + j];
                    for (int c = 0; c < stride; ++c) partial[k][l][c] += share * cv[c];
                }
        }

    // The acceleration counts as constant, so no third derivative of u or v appears. Take a
    // coordinate u * v at (0, 0) with velocity (1, 2) and acceleration (0, 2): it runs as t * (2t
    // + t * t), and the formulas give its second derivative 2 * 1 * 2 = 4 and its third 3 * 1 * 2
    // = 6.
    const double a = velocity[0], b = velocity[1], p = acceleration[0], q = acceleration[1];
    double weighted[16];
    for (int c = 0; c < stride; ++c) {
        const auto d = [&](int k, int l) { return partial[k][l][c]; };
        weighted[c] = d(0, 0);
        weighted[stride + c] = a * d(1, 0) + b * d(0, 1);
        weighted[2 * stride + c] =
            a * a * d(2, 0) + 2 * a * b * d(1, 1) + b * b * d(0, 2) + p * d(1, 0) + q * d(0, 1);
        weighted[3 * stride + c] = a * a * a * d(3, 0) + 3 * a * a * b * d(2, 1) + 3 * a * b * b * d(1, 2) +
                                   b * b * b * d(0, 3) +
                                   3 * (a * p * d(2, 0) + (a * q + b * p) * d(1, 1) + b * q * d(0, 2));
    }
    // The weight varies along the way too, so the quotient rule needs its derivatives beside those
    // of the coordinates.
    if (stride > 3)
        divideByWeight(weighted, 3, 3, out);
    else
        std::copy_n(weighted, 12, out);
    return true;
}

}  // namespace nurbs
