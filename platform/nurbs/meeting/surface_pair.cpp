#include "nurbs/meeting/surface_pair.h"

#include <algorithm>

#include "nurbs/build.h"
#include "nurbs/numbers/approach.h"
#include "nurbs/records.h"

namespace nurbs {

namespace {

/// Whether both parameters move the point, and not the same way.
bool isRegular(const Vector3& u, const Vector3& v) {
    return length(cross(u, v)) > 1e-9 * std::max(dot(u, u), dot(v, v));
}

}  // namespace

SurfacePair::SurfacePair(const zq_surface& first, const zq_surface& second, double tolerance)
    : m_surfaces{SurfaceView(first), SurfaceView(second)} {
    m_from = {first.u.start(), first.v.start(), second.u.start(), second.v.start()};
    m_to = {first.u.end(), first.v.end(), second.u.end(), second.v.end()};
    m_tolerance = tolerance;
    for (const SurfaceView& surface : m_surfaces) m_borders.emplace_back(surface, tolerance);
    m_size = HUGE_VAL;
    for (const zq_surface* s : {&first, &second}) {
        zq_mmbox box;
        if (zq_box_get(s, &box) != 0) continue;
        m_size = std::min(m_size, length(Vector3{box.max[0] - box.min[0], box.max[1] - box.min[1],
                                                 box.max[2] - box.min[2]}));
    }
}

bool SurfacePair::evaluateAt(int i, const PairPlace& x, int order, double* out) const {
    return evaluate(m_surfaces[i], x[2 * i], x[2 * i + 1], order, out,
                    x[2 * i] >= m_to[2 * i] ? Side::Left : Side::Right,
                    x[2 * i + 1] >= m_to[2 * i + 1] ? Side::Left : Side::Right);
}

/// The limit from inside: where one derivative vanishes, its change takes its place.
Vector3 SurfacePair::normalAtPole(int i, const PairPlace& x) const {
    Vector3 d[6] = {};
    evaluateAt(i, x, 2, d[0].data());
    const bool isUPole = dot(d[1], d[1]) > dot(d[2], d[2]);
    const int k = 2 * i + !isUPole;
    const double inwards = x[k] < 0.5 * (m_from[k] + m_to[k]) ? 1 : -1;
    return unit(inwards * (isUPole ? cross(d[1], d[4]) : cross(d[4], d[2])));
}

PairPlace SurfacePair::besidePole(int i, const PairPlace& x) const {
    PairPlace beside = x;
    for (const double inwards : {1e-4, 1e-2}) {
        double d[9] = {};
        evaluateAt(i, beside, 1, d);
        const Vector3 u = {d[3], d[4], d[5]}, v = {d[6], d[7], d[8]};
        const double uu = dot(u, u), vv = dot(v, v);
        if (isRegular(u, v)) break;
        // Only away from the pole: the other parameter is the direction in which the surface leaves it.
        const int k = 2 * i + (vv > uu);
        beside[k] = x[k] + inwards * (0.5 * (m_from[k] + m_to[k]) - x[k]);
    }
    return beside;
}

SurfacePair::Frame SurfacePair::frameAt(const PairPlace& x) const {
    Frame frame;
    frame.x = x;
    Vector3 places[2];
    for (int i = 0; i < 2; ++i) {
        double d[9] = {};
        evaluateAt(i, x, 1, d);
        places[i] = {d[0], d[1], d[2]};
        frame.normals[i] = unit(cross(Vector3{d[3], d[4], d[5]}, Vector3{d[6], d[7], d[8]}));
        if (!isRegular({d[3], d[4], d[5]}, {d[6], d[7], d[8]})) frame.normals[i] = normalAtPole(i, x);
    }
    frame.place = 0.5 * (places[0] + places[1]);
    frame.distance = length(places[0] - places[1]);
    const Vector3 direction = cross(frame.normals[0], frame.normals[1]);
    frame.sine = length(direction);
    frame.direction = unit(direction);
    return frame;
}

double SurfacePair::join(PairPlace& x, const PairPlace& from, const PairPlace& to, const Vector3* plane,
                         const Vector3& across) const {
    double distance = 0;
    const auto difference = [&](const double* at, double* r, double(*columns)[4]) {
        double p[9], q[9];
        const PairPlace place = {at[0], at[1], at[2], at[3]};
        if (!evaluateAt(0, place, 1, p) || !evaluateAt(1, place, 1, q)) return false;
        double square = 0;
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
            columns[2][3] += 0.5 * q[3 + c] * across[c], columns[3][3] += 0.5 * q[6 + c] * across[c];
        }
        distance = std::sqrt(square);
        return true;
    };
    if (!(approach<4, 4>(difference, from.data(), to.data(), x.data()) < HUGE_VAL)) return HUGE_VAL;
    double r[4], columns[4][4];
    return difference(x.data(), r, columns) ? distance : HUGE_VAL;
}

namespace {

/// The change of both parameters that moves a point along a direction.
std::array<double, 2> changeAlong(const Vector3& u, const Vector3& v, const Vector3& direction) {
    const double uu = dot(u, u), uv = dot(u, v), vv = dot(v, v), du = dot(u, direction), dv = dot(v, direction);
    const double det = uu * vv - uv * uv;
    if (isRegular(u, v)) return {(vv * du - uv * dv) / det, (uu * dv - uv * du) / det};
    // At a pole only one parameter moves the point.
    if (uu > vv) return {du / uu, 0};
    return {0, vv > 0 ? dv / vv : 0};
}

}  // namespace

PairPlace SurfacePair::along(const PairPlace& x, const Vector3& direction) const {
    PairPlace change;
    for (int i = 0; i < 2; ++i) {
        Vector3 d[3] = {};
        evaluateAt(i, x, 1, d[0].data());
        std::copy_n(changeAlong(d[1], d[2], direction).data(), 2, change.data() + 2 * i);
    }
    return change;
}

SurfacePair::Local SurfacePair::localAt(int i, const PairPlace& x) const {
    double d[18] = {};
    const PairPlace beside = besidePole(i, x);
    evaluateAt(i, beside, 2, d);
    const auto vector = [&](int k) { return Vector3{d[3 * k], d[3 * k + 1], d[3 * k + 2]}; };
    Local s{vector(0), vector(1), vector(2), vector(3), vector(4), vector(5), {}, {}, {}};
    evaluateAt(i, x, 0, s.place.data());
    const Vector3 normal = cross(s.u, s.v);
    const double size = length(normal);
    if (!(size > 0)) return s;
    s.normal = 1 / size * normal;
    const auto turn = [&](const Vector3& change) { return 1 / size * (change - dot(change, s.normal) * s.normal); };
    s.normalU = turn(cross(s.uu, s.v) + cross(s.u, s.uv));
    s.normalV = turn(cross(s.uv, s.v) + cross(s.u, s.vv));
    if (beside != x) s.normal = normalAtPole(i, x);
    return s;
}

SurfacePair::Parting SurfacePair::partingAt(const PairPlace& x) const {
    const Local surfaces[2] = {localAt(0, x), localAt(1, x)};
    const Vector3 normal = surfaces[0].normal;
    const Vector3 any = std::abs(normal[0]) < 0.7 ? Vector3{1, 0, 0} : Vector3{0, 1, 0};
    const Vector3 e = unit(cross(normal, any)), f = cross(normal, e);
    // The second derivatives of the gap along two directions. Each surface bends along its own normal: near poles the
    // other one's would see the parameters turn.
    double ee = 0, ff = 0, ef = 0;
    for (int i = 0; i < 2; ++i) {
        const Local& s = surfaces[i];
        const auto a = changeAlong(s.u, s.v, e), b = changeAlong(s.u, s.v, f);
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
    if (std::abs(first) >= std::abs(second)) return {{p, q}, {first, second}};
    return {{q, p}, {second, first}};
}

SurfacePoint SurfacePair::foot(int i, const Vector3& point, double u, double v) const {
    Window window;
    for (int k = 0; k < 2; ++k) {
        const double from = m_from[2 * i + k], to = m_to[2 * i + k], room = 0.25 * (to - from);
        window.from[k] = from - room, window.to[k] = to + room;
    }
    return walkDown(m_surfaces[i], point.data(), window, u, v, 1e-3 * m_tolerance);
}

bool SurfacePair::keepsTogether(const Frame& a, const Frame& b) const {
    const auto isNear = [&](const Vector3& place, const PairPlace& x) {
        Vector3 points[2] = {place, place};
        for (int i = 0; i < 2; ++i) {
            const SurfacePoint nearest = foot(i, points[0], x[2 * i], x[2 * i + 1]);
            evaluate(m_surfaces[i], nearest.u, nearest.v, 0, points[i].data());
        }
        return length(points[1] - points[0]) <= m_tolerance;
    };
    for (const double run : {0.5, 0.25, 0.75}) {
        const Vector3 place = (1 - run) * a.place + run * b.place;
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

Ridge::Ridge(const SurfacePair& pair) : Locus(pair), m_pair(pair) {}

Locus::Frame Ridge::frameAt(const PairPlace& x) const {
    Frame frame = m_pair.frameAt(x);
    frame.direction = m_pair.partingAt(x).directions[1];
    frame.sine = 1, frame.keepsSide = false;
    return frame;
}

double Ridge::join(PairPlace& x, const PairPlace& from, const PairPlace& to, const Vector3* plane,
                   const Vector3& across) const {
    const Vector3 along = plane ? across : m_pair.partingAt(x).directions[1];
    // One point lies over the other, and the sections across the ridge are parallel there.
    const auto difference = [&](const double* at, double* r, double(*columns)[5]) {
        const PairPlace place = {at[0], at[1], at[2], at[3]};
        const SurfacePair::Local p = m_pair.localAt(0, place), q = m_pair.localAt(1, place);
        if (p.normal == Vector3{} || q.normal == Vector3{}) return false;
        const Vector3 aside = cross(p.normal, along);
        const auto put = [&](double* row, const Vector3& way, double turn, double run) {
            const Vector3 flat = way - dot(way, p.normal) * p.normal;
            std::copy_n(flat.data(), 3, row);
            row[3] = turn * m_size, row[4] = plane ? run : 0;
        };
        put(r, p.place - q.place, dot(q.normal, aside), plane ? dot(0.5 * (p.place + q.place) - *plane, across) : 0);
        put(columns[0], p.u, dot(q.normal, cross(p.normalU, along)), 0.5 * dot(p.u, across));
        put(columns[1], p.v, dot(q.normal, cross(p.normalV, along)), 0.5 * dot(p.v, across));
        put(columns[2], -1 * q.u, dot(q.normalU, aside), 0.5 * dot(q.u, across));
        put(columns[3], -1 * q.v, dot(q.normalV, aside), 0.5 * dot(q.v, across));
        return true;
    };
    const double left = approach<4, 5>(difference, from.data(), to.data(), x.data());
    return left <= 0.01 * m_tolerance ? m_pair.frameAt(x).distance : HUGE_VAL;
}

double Ridge::off(const PairPlace& x, const Vector3& place) const {
    // The ridge runs between the surfaces.
    return std::max(0.0, m_pair.off(x, place) - 0.5 * m_pair.frameAt(x).distance);
}

}  // namespace nurbs
