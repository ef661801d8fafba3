/*
 * Finds and checks places where two surfaces cross, touch or share an edge. A place is four
 * parameters, (u, v) on the first surface and then (u, v) on the second, so index i belongs to
 * surface i / 2. The joins set up equations with their derivatives, hand them to approach, which
 * moves the place inside given bounds, and answer HUGE_VAL on failure. SurfacePair does the
 * geometry on the surfaces; Ridge and SharedEdge refer back to it and replace the direction of the
 * curve, and Ridge the equations too.
 */
#include "nurbs/meeting/surface_pair.h"

#include <algorithm>

#include "nurbs/build.h"
#include "nurbs/numbers/approach.h"
#include "nurbs/records.h"

namespace nurbs {

SurfacePair::SurfacePair(const zq_surface& first, const zq_surface& second, double tolerance)
    : m_surfaces{viewToFollow(first), viewToFollow(second)} {
    m_from = {first.u.start(), first.v.start(), second.u.start(), second.v.start()};
    m_to = {first.u.end(), first.v.end(), second.u.end(), second.v.end()};
    // The size begins as infinite and shrinks to the smaller of the two box diagonals. A surface
    // without a box leaves both size and tolerance as they were.
    m_size = HUGE_VAL, m_tolerance = tolerance;
    for (const zq_surface* s : {&first, &second}) {
        zq_mmbox box;
        if (zq_box_get(s, &box) != 0) continue;
        m_tolerance = withinReach(m_tolerance, {box.min[0], box.min[1], box.min[2]},
                                  {box.max[0], box.max[1], box.max[2]});
        m_size = std::min(m_size, length(Vector3{box.max[0] - box.min[0], box.max[1] - box.min[1],
                                                 box.max[2] - box.min[2]}));
    }
    // Has to come after the loop above, because the borders take the adjusted tolerance.
    for (const SurfaceView& surface : m_surfaces) m_borders.emplace_back(surface, m_tolerance);
    for (int i = 0; i < 2; ++i)
        m_domains[i] = {{m_from[2 * i], m_from[2 * i + 1]}, {m_to[2 * i], m_to[2 * i + 1]}};
}

// At the upper end of a range or beyond it the derivatives come from the left, elsewhere from the
// right. With a range of 0 to 1, 1 is taken from the left and 0.5 from the right.
bool SurfacePair::evaluateAt(int i, const PairPlace& x, int order, double* out) const {
    return evaluate(m_surfaces[i], x[2 * i], x[2 * i + 1], order, out,
                    x[2 * i] >= m_to[2 * i] ? Side::Left : Side::Right,
                    x[2 * i + 1] >= m_to[2 * i + 1] ? Side::Left : Side::Right);
}

SurfacePair::Frame SurfacePair::frameAt(const PairPlace& x) const {
    Frame frame;
    frame.x = x;
    Vector3 places[2];
    for (int i = 0; i < 2; ++i) {
        evaluateAt(i, x, 0, places[i].data());
        frame.normals[i] = normalOf(m_surfaces[i], m_domains[i], x[2 * i], x[2 * i + 1]);
    }
    frame.place = 0.5 * (places[0] + places[1]);
    frame.distance = length(places[0] - places[1]);
    // A crossing lies in both surfaces, so it runs at right angles to both normals. Normals 30
    // degrees apart give a sine of 0.5; where it nears 0 the direction means little, and
    // Ridge::frameAt and SharedEdge::frameAt put in their own.
    const Vector3 direction = cross(frame.normals[0], frame.normals[1]);
    frame.sine = length(direction);
    frame.direction = unit(direction);
    return frame;
}

// Solves for a gap of zero in x, y and z, and with a plane also for a midpoint that lies in it.
// The answer is the length of the gap alone, so it doesn't tell how far the midpoint is from the
// plane.
double SurfacePair::join(PairPlace& x, const PairPlace& from, const PairPlace& to, const Vector3* plane,
                         const Vector3& across) const {
    double distance = 0;
    const auto difference = [&](const double* at, double* r, double(*columns)[4]) {
        double p[9], q[9];
        const PairPlace place = {at[0], at[1], at[2], at[3]};
        if (!evaluateAt(0, place, 1, p) || !evaluateAt(1, place, 1, q)) return false;
        double square = 0;
        // Without a plane the fourth equation stays zero throughout, which leaves three equations
        // for four parameters: the place may then slide along the curve.
        r[3] = 0;
        for (int i = 0; i < 4; ++i) columns[i][3] = 0;
        for (int c = 0; c < 3; ++c) {
            r[c] = p[c] - q[c];
            square += r[c] * r[c];
            columns[0][c] = p[3 + c], columns[1][c] = p[6 + c];
            columns[2][c] = -q[3 + c], columns[3][c] = -q[6 + c];
            if (!plane) continue;
            r[3] += (0.5 * (p[c] + q[c]) - (*plane)[c]) * across[c];
            columns[0][3] += 0.5 * p[3 + c] * across[c], columns[1][3] += 0.5 * p[6 + c] * across[c];
            // The second surface counts negatively in the gap but positively here, since the
            // midpoint moves by half of either surface's change.
            columns[2][3] += 0.5 * q[3 + c] * across[c], columns[3][3] += 0.5 * q[6 + c] * across[c];
        }
        distance = std::sqrt(square);
        return true;
    };
    // Written as a negation so that NaN fails as well.
    if (!(approach<4, 4>(difference, from.data(), to.data(), x.data()) < HUGE_VAL)) return HUGE_VAL;
    double r[4], columns[4][4];
    // The distance is a side effect of the last call, which need not have been at the final place,
    // so it is worked out once more there.
    return difference(x.data(), r, columns) ? distance : HUGE_VAL;
}

PairPlace SurfacePair::along(const PairPlace& x, const Vector3& direction) const {
    PairPlace change;
    for (int i = 0; i < 2; ++i) {
        // Zeros keep the derivatives defined if the evaluation fails.
        Vector3 d[3] = {};
        evaluateAt(i, x, 1, d[0].data());
        // By shares of the domains, so that it doesn't matter what parameters count in.
        const double u = m_to[2 * i] - m_from[2 * i], v = m_to[2 * i + 1] - m_from[2 * i + 1];
        const auto shares = changeAlong(u * d[1], v * d[2], direction);
        // Shares turn back into parameters here: a share of 0.1 in a range of 0 to 10 is a change
        // of 1.
        change[2 * i] = u * shares[0], change[2 * i + 1] = v * shares[1];
    }
    return change;
}

SurfacePair::Parting SurfacePair::partingAt(const PairPlace& x) const {
    const Parting here = bendsAt(x);
    constexpr double kNothing = 1e-9, kAside = 1e-3;
    // A rate is one over a length, so multiplying by the size makes the limit independent of
    // units.
    if (std::abs(here.rates[0]) * m_size > kNothing) return here;
    // Along an inflection they don't part yet. Beside it they do, and tell the way.
    Parting most = here;
    for (const Vector3& way : here.directions)
        for (const double side : {kAside, -kAside}) {
            const PairPlace change = along(x, way);
            PairPlace beside;
            // With a size of 100 the steps aside are 0.1 long. Clamping keeps them in the domain,
            // so at an edge a step may be cut short.
            for (int i = 0; i < 4; ++i)
                beside[i] = std::clamp(x[i] + side * m_size * change[i], m_from[i], m_to[i]);
            const Parting there = bendsAt(beside);
            if (std::abs(there.rates[0]) > std::abs(most.rates[0])) most = there;
        }
    return most;
}

// Adds up the second derivatives of first surface minus second in a tangent plane, then turns to
// the axes where the mixed one vanishes. For a flat z = 0 and z = x * x at the origin, with
// normals upwards, the rates are -2 across and 0 along y, so directions[1] runs along the line of
// touch.
SurfacePair::Parting SurfacePair::bendsAt(const PairPlace& x) const {
    const Surroundings surfaces[2] = {localAt(0, x), localAt(1, x)};
    const Vector3 normal = surfaces[0].normal;
    // The axis must not be nearly parallel to the normal, or the cross product below would lose
    // its direction.
    const Vector3 any = std::abs(normal[0]) < 0.7 ? Vector3{1, 0, 0} : Vector3{0, 1, 0};
    const Vector3 e = unit(cross(normal, any)), f = cross(normal, e);
    // The second derivatives of the gap along two directions. Each surface bends along its own normal: near poles the
    // other one's would see the parameters turn.
    double ee = 0, ff = 0, ef = 0;
    for (int i = 0; i < 2; ++i) {
        const Surroundings& s = surfaces[i];
        const auto a = changeAlong(s.u, s.v, e), b = changeAlong(s.u, s.v, f);
        // The second surface is subtracted, and a normal that points against the first one's is
        // turned round, so both bends are measured to the same side.
        const double side = (i == 0 ? 1 : -1) * (dot(s.normal, normal) < 0 ? -1 : 1);
        const Vector3 own = side * unit(cross(s.u, s.v));
        const double uu = dot(own, s.uu), uv = dot(own, s.uv), vv = dot(own, s.vv);
        const auto bend = [&](const auto& p, const auto& q) {
            return p[0] * q[0] * uu + (p[0] * q[1] + p[1] * q[0]) * uv + p[1] * q[1] * vv;
        };
        ee += bend(a, a), ff += bend(b, b), ef += bend(a, b);
    }
    const double angle = 0.5 * std::atan2(2 * ef, ee - ff), c = std::cos(angle), s = std::sin(angle);
    const double first = ee * c * c + 2 * ef * c * s + ff * s * s, second = ee + ff - first;
    const Vector3 p = c * e + s * f, q = -s * e + c * f;
    // The angle gives the algebraically larger rate first, but callers rely on order by magnitude:
    // 1 and -3 are swapped to -3 and 1.
    if (std::abs(first) >= std::abs(second)) return {{p, q}, {first, second}};
    return {{q, p}, {second, first}};
}

bool SurfacePair::isTip(const PairPlace& x) const {
    constexpr int kSteps = 8;
    constexpr double kSame = 0.999;
    for (int i = 0; i < 4; ++i) {
        if (!m_borders[i / 2].isPole(i % 2, x.data() + i / 2 * 2)) continue;
        // Flips between u and v of the same surface: 0 with 1, 2 with 3.
        const int other = i ^ 1;
        const auto normalAt = [&](int k) {
            PairPlace place = x;
            place[other] = m_from[other] + (m_to[other] - m_from[other]) * k / kSteps;
            return normalOf(m_surfaces[i / 2], m_domains[i / 2], place[i / 2 * 2], place[i / 2 * 2 + 1]);
        };
        // On a smooth pole the normal stays the same whatever the other parameter is. One sample
        // turned by more than about 2.5 degrees is enough for a tip.
        for (int k = 1; k < kSteps; ++k)
            if (dot(normalAt(0), normalAt(k)) < kSame) return true;
    }
    return false;
}

// The window grows by a quarter of the range on both sides where the walk may go on, so 0 to 4
// becomes -1 to 5. The foot's parameters can therefore lie outside the domain, and callers have to
// check for that.
SurfacePoint SurfacePair::foot(int i, const Vector3& point, double u, double v, Reach reach) const {
    Window window;
    for (int k = 0; k < 2; ++k) {
        const bool goesOn = reach == Reach::OverEdges || isSeam(2 * i + k);
        const double from = m_from[2 * i + k], to = m_to[2 * i + k], room = goesOn ? 0.25 * (to - from) : 0;
        window.from[k] = from - room, window.to[k] = to + room;
    }
    return walkDown(m_surfaces[i], point.data(), window, u, v, 1e-3 * m_tolerance);
}

// Tests three points of the straight line between the places. Each is dropped onto the first
// surface and from there onto the second, so the gap is measured between the surfaces and they may
// both bulge away from the line.
bool SurfacePair::keepsTogether(const Frame& a, const Frame& b) const {
    const Vector3 way = b.place - a.place;
    const auto isNear = [&](const Vector3& place, const PairPlace& x) {
        Vector3 points[2] = {place, place};
        for (int i = 0; i < 2; ++i) {
            const SurfacePoint nearest = foot(i, points[0], x[2 * i], x[2 * i + 1], Reach::OverSeams);
            evaluate(m_surfaces[i], nearest.u, nearest.v, 0, points[i].data());
        }
        // Between places on two edges the nearest point may be one of them.
        const double aside = std::abs(dot(points[0] - place, unit(way)));
        // The first foot may slip along the line by a tenth of its length: 1.01 for a length of 10
        // and a tolerance of 0.01. More means that it was caught at an end.
        return length(points[1] - points[0]) <= m_tolerance && aside <= 0.1 * length(way) + m_tolerance;
    };
    for (const double run : {0.5, 0.25, 0.75}) {
        const Vector3 place = a.place + run * way;
        // From a pole a walk only leads one way.
        if (!isNear(place, a.x) && !isNear(place, b.x)) return false;
    }
    return true;
}

double SurfacePair::off(const PairPlace& x, const Vector3& place) const {
    double worst = 0;
    for (int i = 0; i < 2; ++i) {
        Vector3 point = {};
        evaluateAt(i, x, 0, point.data());
        worst = std::max(worst, length(point - place));
    }
    return worst;
}

// Takes off the half gap along the first normal. With parallel surfaces 0.4 apart, a place in the
// middle is 0.2 off both and counts as 0.
double SurfacePair::offMiddle(const PairPlace& x, const Vector3& place) const {
    const Frame frame = frameAt(x);
    Vector3 first = {};
    evaluateAt(0, x, 0, first.data());
    return std::max(0.0, off(x, place) - std::abs(dot(frame.place - first, frame.normals[0])));
}

// Only a reference to the pair is kept, so the pair must outlive the ridge.
Ridge::Ridge(const SurfacePair& pair) : Locus(pair), m_pair(pair) {}

Locus::Frame Ridge::frameAt(const PairPlace& x) const {
    Frame frame = m_pair.frameAt(x);
    frame.direction = m_pair.partingAt(x).directions[1];
    // The normals are parallel on a ridge, so their own sine would be near 0 although the
    // direction is well defined.
    frame.sine = 1, frame.keepsSide = false;
    return frame;
}

// The direction along the ridge is the plane's normal if there is a plane, else that of slowest
// parting at the starting place. It is fixed before x moves.
double Ridge::join(PairPlace& x, const PairPlace& from, const PairPlace& to, const Vector3* plane,
                   const Vector3& across) const {
    return joinParallel(x, from, to, plane, across, plane ? across : m_pair.partingAt(x).directions[1],
                        false);
}

double Ridge::climb(PairPlace& x, const PairPlace& from, const PairPlace& to) const {
    return joinParallel(x, from, to, nullptr, {}, m_pair.partingAt(x).directions[1], true);
}

double Ridge::joinParallel(PairPlace& x, const PairPlace& from, const PairPlace& to, const Vector3* plane,
                           const Vector3& across, const Vector3& along, bool isTop) const {
    // One point lies over the other, and the sections across the ridge are parallel there; on its top all are.
    const auto difference = [&](const double* at, double* r, double(*columns)[5]) {
        const PairPlace place = {at[0], at[1], at[2], at[3]};
        const Surroundings p = m_pair.localAt(0, place), q = m_pair.localAt(1, place);
        if (p.normal == Vector3{} || q.normal == Vector3{}) return false;
        const Vector3 aside = cross(p.normal, along), ahead = isTop ? cross(p.normal, aside) : Vector3{};
        // The change of the normals turns the gap, the change of the places opens it and leaves the plane.
        const auto put = [&](double* row, const Vector3& way, const Vector3& turnP, const Vector3& turnQ) {
            // Only the offset within the tangent plane counts. The gap along the normal is left
            // out, so a ridge is found also where the surfaces stay apart or press into each
            // other.
            const Vector3 flat = way - dot(way, p.normal) * p.normal;
            std::copy_n(flat.data(), 3, row);
            row[3] = m_size * (dot(q.normal, cross(turnP, along)) + dot(turnQ, aside));
            if (isTop) row[4] = m_size * (dot(q.normal, cross(turnP, aside)) + dot(turnQ, ahead));
        };
        put(r, p.place - q.place, {}, {});
        // Zero once the second normal doesn't lean across the ridge. The size turns the angle into
        // a length to weigh against the offset: a lean of 0.001 at size 100 counts as 0.1.
        r[3] = m_size * dot(q.normal, aside);
        r[4] = isTop   ? m_size * dot(q.normal, ahead)
               : plane ? dot(0.5 * (p.place + q.place) - *plane, across)
                       : 0;
        put(columns[0], p.u, p.normalU, {}), put(columns[1], p.v, p.normalV, {});
        put(columns[2], -1 * q.u, {}, q.normalU), put(columns[3], -1 * q.v, {}, q.normalV);
        if (!isTop)
            for (const auto& [column, way] : {std::pair{0, p.u}, {1, p.v}, {2, q.u}, {3, q.v}})
                columns[column][4] = plane ? 0.5 * dot(way, across) : 0;
        return true;
    };
    const double left = approach<4, 5>(difference, from.data(), to.data(), x.data());
    // What is left covers offset, parallelism and plane, but not the gap, so the real distance is
    // measured separately for the caller to judge.
    return left <= 0.01 * m_tolerance ? m_pair.frameAt(x).distance : HUGE_VAL;
}

SharedEdge::SharedEdge(const SurfacePair& pair, int i, bool isLast) : Locus(pair), m_pair(pair), m_fixed(i) {
    (isLast ? m_from : m_to)[i] = isLast ? m_to[i] : m_from[i];
}

Locus::Frame SharedEdge::frameAt(const PairPlace& x) const {
    Frame frame = m_pair.frameAt(x);
    const Surroundings surface = m_pair.localAt(m_fixed / 2, x);
    // The edge runs along the parameter that isn't fixed. For a fixed index of 3, v of the second
    // surface, that is its u derivative.
    frame.direction = unit(m_fixed % 2 == 0 ? surface.v : surface.u);
    frame.sine = 1;
    return frame;
}

PairPlace SharedEdge::along(const PairPlace& x, const Vector3& direction) const {
    PairPlace change = m_pair.along(x, direction);
    // Without this a step could leave the edge.
    change[m_fixed] = 0;
    return change;
}

}  // namespace nurbs
