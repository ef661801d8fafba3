#include "shapes/regions/shape_place.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "base/linear/matrix.h"
#include "nurbs/build.h"
#include "nurbs/closest/closest.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/vectors.h"

namespace {

bool isSurface(const zq_ob* shape) {
    return shape->kind == ZqKind::Surface;
}

/// False for what has none.
bool domainOf(const zq_ob* shape, double domain[4]) {
    double d[4] = {0, 0, 0, 0};
    if (!shape || zq_domain(shape, d) != 0) return false;
    if (!isSurface(shape)) d[2] = std::exchange(d[1], 0);
    std::ranges::copy(d, domain);
    return true;
}

double shareOf(double t, double from, double to) {
    return from < to ? (t - from) / (to - from) : 0;
}

}  // namespace

ShapePlace::ShapePlace(const zq_ob* shape, double u, double v, const zq_surface* under) : m_at{u, v} {
    if (!domainOf(shape, m_domain)) return;
    const int status = isSurface(shape) ? zq_eval2_0(u, v, shape, m_point) : zq_eval1_0(u, shape, m_point);
    m_isKnown = status == 0;
    m_isOnSurface = under && m_isKnown && zq_eval2_0(m_point[0], m_point[1], under, m_onSurface) == 0;
}

void ShapePlace::move(const qxLinear::AffineMatrix& by, bool isOnSurface) {
    double* const point = isOnSurface ? m_onSurface : m_point;
    std::copy_n((qxLinear::Point(point) * by).data(), 3, point);
}

bool ShapePlace::isInDomain() const {
    const bool isInV = m_at[1] >= m_domain[1] && m_at[1] <= m_domain[3];
    return m_isKnown && m_at[0] >= m_domain[0] && m_at[0] <= m_domain[2] &&
           (isInV || m_domain[1] == m_domain[3]);
}

bool ShapePlace::isOn(const zq_ob* shape, const zq_surface* under) const {
    const ShapePlace now(shape, u(), v(), under);
    return std::ranges::equal(now.m_domain, m_domain) && now.isNear(*this);
}

bool ShapePlace::isNear(const ShapePlace& other) const {
    constexpr double kSame = 1e-6;
    const bool areOnSurface = m_isOnSurface && other.m_isOnSurface;
    return m_isKnown && (zq_q_dist(m_point, other.m_point, kSame, 3) ||
                         (areOnSurface && zq_q_dist(m_onSurface, other.m_onSurface, kSame, 3)));
}

/// Where it is when the parameters have taken one of eight ways over the same shape: u turned round (1), v turned round (2),
/// u and v exchanged (4).
ShapePlace ShapePlace::along(const zq_ob* shape, const double domain[4], int way,
                             const zq_surface* under) const {
    double u = shareOf(m_at[0], m_domain[0], m_domain[2]), v = shareOf(m_at[1], m_domain[1], m_domain[3]);
    if (way & 4) std::swap(u, v);
    if (way & 1) u = 1 - u;
    if (way & 2) v = 1 - v;
    return {shape, std::lerp(domain[0], domain[2], u), std::lerp(domain[1], domain[3], v), under};
}

bool ShapePlace::follow(const zq_ob* shape, bool corresponds, const zq_surface* under) {
    double domain[4];
    if (!domainOf(shape, domain)) return false;
    const ShapePlace before = *this;
    const bool isSameRange = std::ranges::equal(domain, before.m_domain);
    *this = !before.m_isKnown || isSameRange ? ShapePlace(shape, u(), v(), under)
                                             : before.along(shape, domain, 0, under);
    if (!before.m_isKnown || isNear(before)) return true;

    const int ways = isSurface(shape) ? 8 : 2;
    for (int way = 1; way < ways; ++way)
        if (const ShapePlace other = before.along(shape, domain, way, under); other.isNear(before))
            return *this = other, true;
    if (isSameRange || corresponds) return true;

    double at[2] = {0, 0};
    if (zq_close_point(shape, before.m_point, at) > 0) *this = ShapePlace(shape, at[0], at[1], under);
    return isNear(before);
}
