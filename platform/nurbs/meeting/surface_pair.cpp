#include "nurbs/meeting/surface_pair.h"

#include <algorithm>

#include "nurbs/build.h"
#include "nurbs/numbers/approach.h"
#include "nurbs/records.h"

namespace nurbs {

SurfacePair::SurfacePair(const zq_surface& first, const zq_surface& second, double tolerance)
    : m_surfaces{SurfaceView(first), SurfaceView(second)} {
    m_from = {first.u.start(), first.v.start(), second.u.start(), second.v.start()};
    m_to = {first.u.end(), first.v.end(), second.u.end(), second.v.end()};
    m_tolerance = tolerance;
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

PairPlace SurfacePair::besidePole(int i, const PairPlace& x) const {
    PairPlace beside = x;
    for (const double inwards : {0.0, 1e-6, 1e-4, 1e-2}) {
        for (int k = 2 * i; k < 2 * i + 2; ++k)
            beside[k] = x[k] + inwards * (0.5 * (m_from[k] + m_to[k]) - x[k]);
        double d[9] = {};
        evaluateAt(i, beside, 1, d);
        const Vector3 u = {d[3], d[4], d[5]}, v = {d[6], d[7], d[8]};
        if (length(cross(u, v)) > 1e-9 * std::max(dot(u, u), dot(v, v))) break;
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
        evaluateAt(i, besidePole(i, x), 1, d);
        frame.normals[i] = unit(cross(Vector3{d[3], d[4], d[5]}, Vector3{d[6], d[7], d[8]}));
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

PairPlace SurfacePair::along(const PairPlace& x, const Vector3& direction) const {
    PairPlace change = {};
    for (int i = 0; i < 2; ++i) {
        double d[9] = {};
        evaluateAt(i, x, 1, d);
        const Vector3 u = {d[3], d[4], d[5]}, v = {d[6], d[7], d[8]};
        const double uu = dot(u, u), uv = dot(u, v), vv = dot(v, v), du = dot(u, direction),
                     dv = dot(v, direction);
        const double det = uu * vv - uv * uv;
        if (det > 1e-12 * uu * vv) {
            change[2 * i] = (vv * du - uv * dv) / det;
            change[2 * i + 1] = (uu * dv - uv * du) / det;
        } else if (uu > vv) {  // at a pole only one parameter moves the point
            change[2 * i] = du / uu;
        } else if (vv > 0) {
            change[2 * i + 1] = dv / vv;
        }
    }
    return change;
}

SurfacePair::Parting SurfacePair::partingAt(const Frame& frame) const {
    const Vector3 normal = frame.normals[0];
    const Vector3 any = std::abs(normal[0]) < 0.7 ? Vector3{1, 0, 0} : Vector3{0, 1, 0};
    const Vector3 e = unit(cross(normal, any)), f = cross(normal, e);
    // How fast the surfaces part along a direction.
    const auto parting = [&](const Vector3& direction) {
        double heights[2];
        for (int i = 0; i < 2; ++i) {
            const PairPlace x = besidePole(i, frame.x), d = along(x, direction);
            double s[18] = {};
            evaluateAt(i, x, 2, s);
            Vector3 bend;
            for (int c = 0; c < 3; ++c)
                bend[c] = s[9 + c] * d[2 * i] * d[2 * i] + 2 * s[12 + c] * d[2 * i] * d[2 * i + 1] +
                          s[15 + c] * d[2 * i + 1] * d[2 * i + 1];
            // Each surface bends along its own normal: near poles the other one's would see the parameters turn.
            const Vector3 own = unit(cross(Vector3{s[3], s[4], s[5]}, Vector3{s[6], s[7], s[8]}));
            heights[i] = dot(own, bend) * (dot(own, normal) < 0 ? -1 : 1);
        }
        return heights[0] - heights[1];
    };
    const double ee = parting(e), ff = parting(f), ef = 0.5 * (parting(e + f) - ee - ff);
    // Principal directions of the quadratic form, and where it vanishes.
    const double angle = 0.5 * std::atan2(2 * ef, ee - ff), c = std::cos(angle), s = std::sin(angle);
    const double first = ee * c * c + 2 * ef * c * s + ff * s * s, second = ee + ff - first;
    return {{c * e + s * f, -s * e + c * f}, {first, second}};
}

double SurfacePair::reach(const Frame& frame) const {
    const Parting parting = partingAt(frame);
    const double fastest = std::max(std::abs(parting.rates[0]), std::abs(parting.rates[1]));
    return std::sqrt(2 * m_tolerance / std::max(fastest, 1e-300));
}

double SurfacePair::partingAlong(const Frame& frame, const Vector3& direction) const {
    const Parting parting = partingAt(frame);
    double rate = 0;
    for (int i = 0; i < 2; ++i) {
        const double share = dot(parting.directions[i], direction);
        rate += parting.rates[i] * share * share;
    }
    return rate;
}

std::vector<Vector3> SurfacePair::touchingDirections(const Frame& frame) const {
    const Parting parting = partingAt(frame);
    const auto& [p, q] = parting.directions;
    const double first = parting.rates[0], second = parting.rates[1];
    if (std::abs(second) <= 1e-3 * std::abs(first)) return {q};
    if (std::abs(first) <= 1e-3 * std::abs(second)) return {p};
    if (first * second > 0) return {};
    const double slope = std::sqrt(-first / second);
    return {unit(p + slope * q), unit(p - slope * q)};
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

}  // namespace nurbs
