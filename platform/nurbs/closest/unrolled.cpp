#include "nurbs/closest/unrolled.h"

#include <cmath>

#include "nurbs/numbers/vectors.h"

namespace nurbs {

bool Unrolled::at(const double* uv, int order, double* out) const {
    const auto [u, v] = rolledUp(uv);
    return evaluate(m_view, u, v, order, out);
}

double Unrolled::wayBetween(const double* from, const double* to) const {
    double end[2] = {to[0], to[1]}, a[3], middle[3], b[3];
    moveNear(from, end);
    const double half[2] = {0.5 * (from[0] + end[0]), 0.5 * (from[1] + end[1])};
    if (!at(from, 0, a) || !at(half, 0, middle) || !at(end, 0, b)) return HUGE_VAL;
    return zq_v_dist(a, middle, 3) + zq_v_dist(middle, b, 3);
}

}  // namespace nurbs
