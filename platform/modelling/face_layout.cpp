#include "modelling/face_layout.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <numbers>

#include "meshes/closest.h"

using namespace qxDGA;
using qxGeom::FlatPoint;
using qxLinear::Point;

std::vector<double> qxDGA::cageCorners(const FaceOutline& outline, std::span<const Point> wanted,
                                       size_t most) {
    constexpr double kLeast = 15 * std::numbers::pi / 180;
    constexpr double kNear = 0.01;  // of the outline: so far from a corner may the point be that means it
    constexpr size_t kFewest = 3, kWithout = 4;
    std::vector<FaceOutline::Corner> turns = outline.corners();
    std::vector<double> corners;
    if (!wanted.empty()) {
        for (const Point& point : wanted) {
            double at = outline.nearest(point), near = kNear * outline.length();
            for (const FaceOutline::Corner& turn : turns) {
                const double way = std::abs(turn.at - at), apart = std::min(way, outline.length() - way);
                if (apart < near) near = apart, at = turn.at;
            }
            corners.push_back(at);
        }
        std::ranges::sort(corners);
        const bool areApart = std::ranges::adjacent_find(corners) == corners.end();
        return corners.size() >= kFewest && areApart ? corners : std::vector<double>();
    }
    std::erase_if(turns, [](const FaceOutline::Corner& corner) { return corner.turn < kLeast; });
    std::ranges::stable_sort(turns, std::greater(), &FaceOutline::Corner::turn);
    turns.resize(std::min(turns.size(), most));
    for (const FaceOutline::Corner& turn : turns) corners.push_back(turn.at);
    if (corners.empty()) corners.push_back(0);
    std::ranges::sort(corners);
    while (turns.size() < kFewest && corners.size() < kWithout) {
        double longest = 0, middle = 0;
        for (size_t i = 0; i < corners.size(); ++i) {
            const double next = i + 1 < corners.size() ? corners[i + 1] : corners[0] + outline.length();
            if (next - corners[i] > longest) longest = next - corners[i], middle = (corners[i] + next) / 2;
        }
        corners.push_back(std::fmod(middle, outline.length()));
        std::ranges::sort(corners);
    }
    return corners;
}

// ---- The polygon

OutlinePolygon::OutlinePolygon(const FaceOutline& outline, std::vector<double> corners)
    : m_outline(outline), m_corners(std::move(corners)) {
    static constexpr FlatPoint kSquare[] = {{0, 0}, {1, 0}, {1, 1}, {0, 1}};
    for (int k = 0; k < count(); ++k) {
        const double angle = 2 * std::numbers::pi * k / count();
        m_flat.push_back(count() == 4 ? kSquare[k] : FlatPoint{std::cos(angle), std::sin(angle)});
    }
}

double OutlinePolygon::length(int side) const {
    const double way = m_corners[next(side)] - m_corners[wrapped(side)];
    return way < 0 ? way + m_outline.length() : way;
}

double OutlinePolygon::longest() const {
    double most = 0;
    for (int k = 0; k < count(); ++k) most = std::max(most, length(k));
    return most;
}

FlatPoint OutlinePolygon::flatAt(double onOutline) const {
    int side = count() - 1;
    for (int k = 0; k < count(); ++k)
        if (m_corners[k] <= onOutline) side = k;
    if (onOutline < m_corners[0]) onOutline += m_outline.length();
    return at(side, std::min((onOutline - m_corners[side]) / length(side), 1.0));
}

OutlinePolygon::OnSide OutlinePolygon::onSide(const FlatPoint& flat) const {
    OnSide best{};
    double least = HUGE_VAL;
    for (int k = 0; k < count(); ++k) {
        const FlatPoint &a = m_flat[k], &b = m_flat[next(k)];
        const double x = b[0] - a[0], y = b[1] - a[1], p = flat[0] - a[0], q = flat[1] - a[1];
        const double share = std::clamp((p * x + q * y) / (x * x + y * y), 0.0, 1.0);
        const double away = std::hypot(p - share * x, q - share * y);
        if (!(away < least)) continue;
        least = away;
        best = {m_corners[k] + share * length(k), m_corners[k], m_corners[k] + length(k)};
    }
    return best;
}

// ---- The faces on it

namespace {

nurbs::MeshLimits limitsFor(const OutlinePolygon& polygon) {
    constexpr int kAlongSide = 20;
    nurbs::MeshLimits limits;
    limits.maxEdge = polygon.longest() / kAlongSide;
    limits.chord = limits.maxEdge / 4;
    limits.turn = 0.3;
    return limits;
}

}  // namespace

FlatFaces::FlatFaces(const zq_face* faces, const FaceOutline& outline, const OutlinePolygon& polygon)
    : m_net(faces, limitsFor(polygon)) {
    std::vector<std::pair<int, FlatPoint>> held;
    for (const int32_t i : m_net.border())
        held.emplace_back(i, polygon.flatAt(outline.nearest(m_net.points[i])));
    for (int k = 0; k < polygon.count() && !held.empty(); ++k) {
        const Point corner = polygon.corner(k);
        std::ranges::min_element(held, {}, [&](const auto& each) {
            return distance2(m_net.points[each.first], corner);
        })->second = polygon.flatCorner(k);
    }
    m_flat = qxGeom::meshSpread({m_net.points, m_net.triangles}, held);
    if (m_flat.empty()) return;
    m_tree = qx::BoxTree(m_net.triangles.size(), [&](int32_t t) {
        qx::Box box;
        for (const int32_t i : m_net.triangles[t]) box.include(Point(m_flat[i][0], m_flat[i][1], 0.));
        return box;
    });
}

GroundPlace FlatFaces::at(const FlatPoint& flat) const {
    const Point point(flat[0], flat[1], 0.);
    const auto placeOn = [&](int32_t t) {
        const qxGeom::Triangle& corners = m_net.triangles[t];
        const FlatPoint &a = m_flat[corners[0]], &b = m_flat[corners[1]], &c = m_flat[corners[2]];
        const double toB[] = {b[0] - a[0], b[1] - a[1], 0}, toC[] = {c[0] - a[0], c[1] - a[1], 0},
                     to[] = {flat[0] - a[0], flat[1] - a[1], 0};
        return qxGeom::nearestOnTriangle(toB, toC, to);
    };
    double away2 = HUGE_VAL;
    const int32_t t = m_tree.nearest(point, away2, [&](int32_t i) { return placeOn(i).distance2; });
    if (t < 0) return {};
    const auto& [p, q, r] = m_net.corners[t];
    const auto& weights = placeOn(t).weights;
    constexpr double kRounding2 = 1e-6;
    const bool isInHole = away2 > kRounding2 && m_net.corners[0][0].face != m_net.corners.back()[0].face;
    return {isInHole ? -1 : p.face, weights[0] * p.u + weights[1] * q.u + weights[2] * r.u,
            weights[0] * p.v + weights[1] * q.v + weights[2] * r.v,
            p.point + weights[1] * (q.point - p.point) + weights[2] * (r.point - p.point)};
}

FlatPoint FlatFaces::nearest(const Point& point) const {
    size_t best = 0;
    for (size_t i = 0; i < m_net.points.size(); ++i)
        if (distance2(m_net.points[i], point) < distance2(m_net.points[best], point)) best = i;
    return m_flat[best];
}
