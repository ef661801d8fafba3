// Basis functions for those who need very many: nearly all splines are cubics, or straight.
#pragma once
#include "nurbs/numbers/basis.h"

namespace nurbs {

/// What basisValues() tells, to the last digit.
inline void quickBasisValues(const double* knots, int degree, int span, double t, double* values) {
    if (degree != 3) return basisValues(knots, degree, span, t, values);
    // The span runs from k[-1] to k[0], and a cubic looks at three knots on either side, k[-3] to
    // k[2]. The span must have some length, as share divides by it.
    const double* k = knots + span + degree;
    const double r0 = k[0] - t, r1 = k[1] - t, r2 = k[2] - t;
    const double l0 = t - k[-1], l1 = t - k[-2], l2 = t - k[-3];
    // Each degree is built from the one below, whose values are already divided by their knot
    // distances. In the middle of a span among knots one apart, a0 = a1 = 0.25, b0 = b2 = 1/24 and
    // b1 = 0.25, which gives 1/48, 23/48, 23/48 and 1/48.
    const double share = 1 / (r0 + l0), a0 = r0 * share / (r0 + l1), a1 = l0 * share / (r1 + l0);
    const double b0 = r0 * a0 / (r0 + l2), b1 = (l1 * a0 + r1 * a1) / (r1 + l1), b2 = l0 * a1 / (r2 + l0);
    values[0] = r0 * b0, values[1] = l2 * b0 + r1 * b1, values[2] = l1 * b1 + r2 * b2, values[3] = l0 * b2;
}

/// What basisDerivatives() tells, to the last digit, in half the time or less.
inline void quickBasisDerivatives(const double* knots, int degree, int span, double t, int order,
                                  double* table) {
    const double* k = knots + span + degree;
    if (degree == 1) {
        const double slope = 1 / (k[0] - k[-1]);
        table[0] = (k[0] - t) * slope, table[1] = (t - k[-1]) * slope;
        if (order == 0) return;
        table[2] = -slope, table[3] = slope;
        // Rows hold two entries each, so order + 1 of them end at 2 * order + 2. A straight line
        // has nothing from the second derivative on.
        for (int i = 4; i < 2 * order + 2; ++i) table[i] = 0;
        return;
    }
    if (degree != 3 || order > 3) return basisDerivatives(knots, degree, span, t, order, table);
    const double r0 = k[0] - t, r1 = k[1] - t, r2 = k[2] - t;
    const double l0 = t - k[-1], l1 = t - k[-2], l2 = t - k[-3];
    const double share = 1 / (k[0] - k[-1]), a0 = r0 * share, a1 = l0 * share;
    // These reciprocals stay apart from the values, because the derivatives need them again.
    const double before = 1 / (k[0] - k[-2]), behind = 1 / (k[1] - k[-1]);
    const double part0 = a0 * before, part1 = a1 * behind;
    const double b0 = r0 * part0, b1 = l1 * part0 + r1 * part1, b2 = l0 * part1;
    const double per0 = 1 / (k[0] - k[-3]), per1 = 1 / (k[1] - k[-2]), per2 = 1 / (k[2] - k[-1]);
    const double c0 = b0 * per0, c1 = b1 * per1, c2 = b2 * per2;
    table[0] = r0 * c0, table[1] = l2 * c0 + r1 * c1, table[2] = l1 * c1 + r2 * c2, table[3] = l0 * c2;
    if (order == 0) return;
    // A derivative comes from differences of neighbours one degree lower, times 3, so the four
    // entries of its row add up to 0 but for rounding.
    const double d0 = 3 * b0 * per0, d1 = 3 * b1 * per1, d2 = 3 * b2 * per2;
    table[4] = -d0, table[5] = d0 - d1, table[6] = d1 - d2, table[7] = d2;
    if (order == 1) return;
    const double slope0 = 2 * a0 * before, slope1 = 2 * a1 * behind;
    const double e0 = 3 * -slope0 * per0, e1 = 3 * (slope0 - slope1) * per1, e2 = 3 * slope1 * per2;
    table[8] = -e0, table[9] = e0 - e1, table[10] = e1 - e2, table[11] = e2;
    if (order == 2) return;
    // The third derivative doesn't depend on t: with knots one apart, bend0 = -1 and bend1 = 1
    // make the row -1, 3, -3, 1.
    const double bend0 = 2 * -share * before, bend1 = 2 * share * behind;
    const double f0 = 3 * -bend0 * per0, f1 = 3 * (bend0 - bend1) * per1, f2 = 3 * bend1 * per2;
    table[12] = -f0, table[13] = f0 - f1, table[14] = f1 - f2, table[15] = f2;
}

}  // namespace nurbs
