// Basis functions for those who need very many: nearly all splines are cubics.
#pragma once
#include "nurbs/numbers/basis.h"

namespace nurbs {

/// What basisValues() tells, to the last digit.
inline void quickBasisValues(const double* knots, int degree, int span, double t, double* values) {
    if (degree != 3) return basisValues(knots, degree, span, t, values);
    const double* k = knots + span + degree;
    const double r0 = k[0] - t, r1 = k[1] - t, r2 = k[2] - t;
    const double l0 = t - k[-1], l1 = t - k[-2], l2 = t - k[-3];
    const double share = 1 / (r0 + l0), a0 = r0 * share / (r0 + l1), a1 = l0 * share / (r1 + l0);
    const double b0 = r0 * a0 / (r0 + l2), b1 = (l1 * a0 + r1 * a1) / (r1 + l1), b2 = l0 * a1 / (r2 + l0);
    values[0] = r0 * b0, values[1] = l2 * b0 + r1 * b1, values[2] = l1 * b1 + r2 * b2, values[3] = l0 * b2;
}

}  // namespace nurbs
