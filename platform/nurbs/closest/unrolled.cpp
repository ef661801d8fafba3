#include "nurbs/closest/unrolled.h"

#include <algorithm>
#include <cmath>

#include "nurbs/numbers/tolerances.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/records.h"
#include "nurbs/surfaces/surface_forms.h"

namespace nurbs {

Unrolled::Unrolled(const zq_surface& surface) : m_view(surface) {
    const zq_surface::Direction* directions[2] = {&surface.u, &surface.v};
    int forms[2] = {};  // of its shape: it may say less of itself
    zq_q_srfp(&surface, ZQ_tol_knot, ZQ_tol_dist, &forms[0], &forms[1]);
    for (int i = 0; i < 2; ++i) {
        m_start[i] = directions[i]->start(), m_end[i] = directions[i]->end();
        m_period[i] = forms[i] == ZQ_FORM_OPEN ? 0 : m_end[i] - m_start[i];
    }
}

std::array<double, 2> Unrolled::rolledUp(const double* uv) const {
    std::array inside = {uv[0], uv[1]};
    for (int i = 0; i < 2; ++i)
        if (m_period[i] > 0 && (uv[i] < m_start[i] || uv[i] > m_start[i] + m_period[i]))
            inside[i] -= m_period[i] * std::floor((uv[i] - m_start[i]) / m_period[i]);
    return inside;
}

bool Unrolled::at(const double* uv, int order, double* out) const {
    const auto [u, v] = rolledUp(uv);
    return evaluate(m_view, u, v, order, out);
}

void Unrolled::moveNear(const double* near, double* uv) const {
    for (int i = 0; i < 2; ++i)
        if (m_period[i] > 0) uv[i] += m_period[i] * std::round((near[i] - uv[i]) / m_period[i]);
}

double Unrolled::wayBetween(const double* from, const double* to) const {
    double end[2] = {to[0], to[1]}, a[3], middle[3], b[3];
    moveNear(from, end);
    const double half[2] = {0.5 * (from[0] + end[0]), 0.5 * (from[1] + end[1])};
    if (!at(from, 0, a) || !at(half, 0, middle) || !at(end, 0, b)) return HUGE_VAL;
    return zq_v_dist(a, middle, 3) + zq_v_dist(middle, b, 3);
}

}  // namespace nurbs
