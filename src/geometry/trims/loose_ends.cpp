#include "geometry/trims/loose_ends.h"

#include <algorithm>
#include <cmath>

#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/surfaces/surface_forms.h"

UvEnds MO_uv_ends_of(const zq_spline& uvCurve) {
    double from[4] = {}, to[4] = {};
    zq_eval_bs_0(uvCurve.start(), &uvCurve, from), zq_eval_bs_0(uvCurve.end(), &uvCurve, to);
    return {{{from[0], from[1]}, {to[0], to[1]}}};
}

EndsOnSurface::EndsOnSurface(const zq_surface& surface) {
    int forms[2] = {};
    zq_q_srfp(&surface, ZQ_tol_knot, ZQ_tol_dist, &forms[0], &forms[1]);
    for (const int c : {0, 1}) {
        const zq_surface::Direction& direction = c ? surface.v : surface.u;
        m_start[c] = direction.start(), m_size[c] = direction.end() - m_start[c];
        m_closes[c] = forms[c] != ZQ_FORM_OPEN;
    }
}

double EndsOnSurface::far(const UvPlace& a, const UvPlace& b) const {
    const auto between = [&](int c) {
        return m_closes[c] ? std::remainder(a[c] - b[c], m_size[c]) : a[c] - b[c];
    };
    return std::hypot(between(0), between(1));
}

bool EndsOnSurface::isMet(const UvPlace& end, const UvEnds& own, const UvEnds& other) const {
    constexpr double kNear = 0.01;   // of the shorter one: each is fitted by itself
    constexpr double kCrumb = 1e-5;  // of the surface, as a seam may leave
    const double near =
        std::max(kNear * std::min(lengthOf(own), lengthOf(other)), kCrumb * std::min(m_size[0], m_size[1]));
    return far(end, other[0]) <= near || far(end, other[1]) <= near;
}

bool EndsOnSurface::doMeet(const UvEnds& a, const UvEnds& b) const {
    return isMet(a[0], a, b) || isMet(a[1], a, b);
}

bool EndsOnSurface::isOnBorder(const UvPlace& end) const {
    constexpr double kNear = 1e-5;  // of the surface
    const auto isOn = [&](int c) {
        const double share = (end[c] - m_start[c]) / m_size[c];
        return !m_closes[c] && (share < kNear || share > 1 - kNear);
    };
    return isOn(0) || isOn(1);
}

bool EndsOnSurface::isLoose(std::span<const UvEnds> all, size_t curve, size_t end) const {
    const UvPlace& its = all[curve][end];
    if (isOnBorder(its)) return false;
    for (size_t other = 0; other < all.size(); ++other)
        if (other != curve && isMet(its, all[curve], all[other])) return false;
    return true;
}
