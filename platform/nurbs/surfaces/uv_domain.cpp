/*
 * Reads a surface's parameter range and closed directions once, in the constructor; the other
 * methods use them to measure distances and to shift parameters by whole periods.
 */
#include "nurbs/surfaces/uv_domain.h"

#include <cmath>

#include "nurbs/numbers/tolerances.h"
#include "nurbs/surfaces/surface_forms.h"
#include "nurbs/surfaces/surface_knots.h"

namespace nurbs {

UvDomain::UvDomain(const zq_surface& surface) {
    int forms[2] = {ZQ_FORM_OPEN, ZQ_FORM_OPEN};
    // After a failed query both ranges stay 0 to 0 and nothing closes.
    if (zq_q_srfp(&surface, ZQ_tol_knot, ZQ_tol_dist, &forms[0], &forms[1]) != 0) return;
    for (const int i : {0, 1}) {
        const zq_surface::Direction& direction = directionOf(surface, i == 1);
        m_start[i] = direction.start(), m_end[i] = direction.end();
        // An empty range can't close, since the methods below divide by its size.
        m_closes[i] = forms[i] != ZQ_FORM_OPEN && m_end[i] > m_start[i];
    }
}

double UvDomain::distance(double a, double b, int direction) const {
    return std::abs(m_closes[direction] ? std::remainder(a - b, size(direction)) : a - b);
}

double UvDomain::distance(const double* a, const double* b) const {
    return std::hypot(distance(a[0], b[0], 0), distance(a[1], b[1], 1));
}

void UvDomain::moveNear(const double* near, double* uv) const {
    for (const int i : {0, 1})
        if (m_closes[i]) uv[i] += size(i) * std::round((near[i] - uv[i]) / size(i));
}

UvPoint UvDomain::rolledUp(const double* uv) const {
    UvPoint inside{uv[0], uv[1]};
    // The end itself stays: on 0 to 1, 1 remains 1, while 1.25 becomes 0.25 and -0.25 becomes
    // 0.75.
    for (const int i : {0, 1})
        if (m_closes[i] && (uv[i] < m_start[i] || uv[i] > m_end[i]))
            inside[i] -= size(i) * std::floor((uv[i] - m_start[i]) / size(i));
    return inside;
}

}  // namespace nurbs
