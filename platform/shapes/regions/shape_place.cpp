/*
 * Finds a place on a curve or surface again after the shape was changed. A place holds parameters
 * with their range and the points in space found there, plus those of a second spot, the witness.
 * A changed shape is evaluated anew and compared with the remembered points: first at the old
 * parameters or shares, then with parameters turned or exchanged, and at last at the nearest
 * point. Evaluating replaces the whole object, so the former state is copied first and stays what
 * the results are compared with.
 */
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
    // A curve's range comes as start and end in the first two numbers: 2 to 5 becomes {2, 0, 5,
    // 0}, with v fixed at 0.
    if (!isSurface(shape)) d[2] = std::exchange(d[1], 0);
    std::ranges::copy(d, domain);
    return true;
}

double shareOf(double t, double from, double to) {
    // An empty range, as a curve has in v, gives 0 instead of a division by zero.
    return from < to ? (t - from) / (to - from) : 0;
}

}  // namespace

ShapePlace::Spot::Spot(const zq_ob* shape, double u, double v, const zq_surface* under) {
    const int status = isSurface(shape) ? zq_eval2_0(u, v, shape, point) : zq_eval1_0(u, shape, point);
    isKnown = status == 0;
    // For a curve in parameters, `point` holds u and v of the surface under it, which is then
    // evaluated there.
    isOnSurface = under && isKnown && zq_eval2_0(point[0], point[1], under, onSurface) == 0;
}

void ShapePlace::Spot::move(const qxLinear::AffineMatrix& by, bool isOnSurface) {
    double* const moved = isOnSurface ? onSurface : point;
    std::copy_n((qxLinear::Point(moved) * by).data(), 3, moved);
}

ShapePlace::ShapePlace(const zq_ob* shape, double u, double v, const zq_surface* under) : m_now{{u, v}} {
    if (!domainOf(shape, m_now.domain)) return;
    m_spot = Spot(shape, u, v, under);
    // Only this witness's parameters are of use yet: its spot is still the empty one that the next
    // line replaces.
    const ShapePlace other = witness();
    m_witness = Spot(shape, other.u(), other.v(), under);
}

/// At shares that no other way has in common.
ShapePlace ShapePlace::witness() const {
    // Turned round these are 0.63 and 0.79, so turning or exchanging moves the witness to other
    // shares, and a wrong way shows.
    constexpr double kU = 0.37, kV = 0.21;
    ShapePlace other = *this;
    other.m_now.at[0] = std::lerp(m_now.domain[0], m_now.domain[2], kU);
    other.m_now.at[1] = std::lerp(m_now.domain[1], m_now.domain[3], kV);
    // The remembered witness becomes the place proper, so that isNear compares it like any other.
    other.m_spot = m_witness;
    return other;
}

void ShapePlace::move(const qxLinear::AffineMatrix& by, bool isOnSurface) {
    m_spot.move(by, isOnSurface);
    m_witness.move(by, isOnSurface);
}

bool ShapePlace::isInDomain() const {
    const bool isInV = m_now.at[1] >= m_now.domain[1] && m_now.at[1] <= m_now.domain[3];
    return m_spot.isKnown && m_now.at[0] >= m_now.domain[0] && m_now.at[0] <= m_now.domain[2] &&
           (isInV || m_now.domain[1] == m_now.domain[3]);
}

bool ShapePlace::isOn(const zq_ob* shape, const zq_surface* under) const {
    const ShapePlace now(shape, u(), v(), under);
    return std::ranges::equal(now.m_now.domain, m_now.domain) && now.isNear(*this);
}

bool ShapePlace::isNear(const ShapePlace& other) const {
    constexpr double kSame = 1e-6;
    const Spot &a = m_spot, &b = other.m_spot;
    const bool areOnSurface = a.isOnSurface && b.isOnSurface;
    // For a curve on a surface, meeting in space is enough even where u and v differ.
    return a.isKnown && (zq_q_dist(a.point, b.point, kSame, 3) ||
                         (areOnSurface && zq_q_dist(a.onSurface, b.onSurface, kSame, 3)));
}

/// Where it is when the parameters have taken one of eight ways over the same shape: u turned round (1), v turned round (2),
/// u and v exchanged (4).
ShapePlace ShapePlace::along(const zq_ob* shape, const double domain[4], int way,
                             const zq_surface* under) const {
    double u = shareOf(m_now.at[0], m_now.domain[0], m_now.domain[2]),
           v = shareOf(m_now.at[1], m_now.domain[1], m_now.domain[3]);
    // Exchanging comes before turning: way 5 takes the shares (0.2, 0.7) to (0.7, 0.2) and then to
    // (0.3, 0.2).
    if (way & 4) std::swap(u, v);
    if (way & 1) u = 1 - u;
    if (way & 2) v = 1 - v;
    return {shape, std::lerp(domain[0], domain[2], u), std::lerp(domain[1], domain[3], v), under};
}

bool ShapePlace::follow(const zq_ob* shape, bool corresponds, const zq_surface* under) {
    double domain[4];
    if (!domainOf(shape, domain)) return false;
    const ShapePlace before = *this, witness = before.witness();
    const bool isSameRange = std::ranges::equal(domain, before.m_now.domain);
    *this = !before.m_spot.isKnown || isSameRange ? ShapePlace(shape, u(), v(), under)
                                                  : before.along(shape, domain, 0, under);
    // The assignment above has emptied it.
    m_chosen = before.m_chosen;
    if (!before.m_spot.isKnown || isNear(before)) return true;

    const int ways = isSurface(shape) ? 8 : 2;
    // Way 0 was tried just above. The place alone could match by chance, so the witness has to
    // come out right by the same way.
    for (int way = 1; way < ways; ++way)
        if (const ShapePlace other = before.along(shape, domain, way, under);
            other.isNear(before) && witness.along(shape, domain, way, under).isNear(witness))
            return *this = other, true;
    // The object still has the parameters set before the search, though they now lie elsewhere in
    // space.
    if (isSameRange || corresponds) return true;
    // The first choice outlasts later nearest places: 0.8 in a range 0 to 1 that is cut to 0 to
    // 0.5 comes back as 0.8 once the range is 0 to 1 again.
    const Parameters chosen = before.m_chosen.value_or(before.m_now);
    if (std::ranges::equal(domain, chosen.domain)) {
        *this = ShapePlace(shape, chosen.at[0], chosen.at[1], under);
        return true;
    }
    const bool isThere = takeNearest(shape, before, under);
    // Has to follow takeNearest, which may replace the whole object and this member with it.
    m_chosen = chosen;
    return isThere;
}

bool ShapePlace::stay(const zq_ob* shape) {
    double domain[4];
    if (!domainOf(shape, domain)) return false;
    const ShapePlace before = *this;
    *this = ShapePlace(shape, u(), v());
    return !before.m_spot.isKnown || isNear(before) || takeNearest(shape, before, nullptr);
}

bool ShapePlace::takeNearest(const zq_ob* shape, const ShapePlace& before, const zq_surface* under) {
    double at[2] = {0, 0};
    // Without a result the place keeps the parameters it has, and the comparison below decides.
    if (zq_close_point(shape, before.m_spot.point, at) > 0) *this = ShapePlace(shape, at[0], at[1], under);
    return isNear(before);
}
