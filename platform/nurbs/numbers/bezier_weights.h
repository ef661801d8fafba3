// Bezier pieces of splines, taken straight from the control points, and the polynomials that bound a search.
#pragma once
#include "nurbs/numbers/basis.h"

namespace nurbs {

/// How much each control point of a span counts in the Bezier points of its part [from, to]: weight[j * (degree + 1) + i]
/// is the share of control point i in Bezier point j.
inline void bezierWeights(const double* knots, int degree, int span, double from, double to,
                          double* weights) {
    const double* k = knots + span + degree;
    for (int j = 0; j <= degree; ++j) {
        // The recursion of the basis functions with an argument of its own on every level: the first ones are `to`.
        double* w = weights + j * (degree + 1);
        w[0] = 1;
        for (int level = 1; level <= degree; ++level) {
            const double t = level <= j ? to : from;
            double carried = 0;
            for (int r = 0; r < level; ++r) {
                const double right = k[r] - t, left = t - k[r - level];
                const double part = w[r] / (k[r] - k[r - level]);
                w[r] = carried + right * part;
                carried = left * part;
            }
            w[level] = carried;
        }
    }
}

/// Row n of Pascal's triangle, for n up to twice the highest degree.
const double* binomials(int n);

}  // namespace nurbs
