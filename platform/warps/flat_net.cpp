/*
 * Lays a net of triangles out in the plane, and finds ways across its surface in space. What is
 * measured in the plane (centre, nearestTo, strainNear) reads `flat`, so layFlat has to come
 * first. NetWays finds the nearest triangle through a box tree; its walks are short moves beside
 * the surface, each dropped back onto it, and a Stand carries position, normal and direction from
 * one to the next. Walks of this kind also make up the new net that `around` returns, which is not
 * laid flat yet.
 */
#include "warps/flat_net.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <numbers>
#include <utility>
#include <vector>

#include "meshes/closest.h"

using qxLinear::Normal, qxLinear::Point, qxLinear::Vector;

namespace qxWarp {

bool FlatNet::layFlat(const std::function<Vector(size_t origin)>& tangent, std::optional<size_t> origin) {
    flat = qxGeom::meshFlatten({points, triangles}, normals);
    if (flat.empty()) return false;
    double area = 0, low[2] = {HUGE_VAL, HUGE_VAL}, high[2] = {-HUGE_VAL, -HUGE_VAL};
    for (const auto& [a, b, c] : triangles) {
        const auto &p = flat[a], &q = flat[b], &r = flat[c];
        area += (q[0] - p[0]) * (r[1] - p[1]) - (q[1] - p[1]) * (r[0] - p[0]);
    }
    for (qxGeom::FlatPoint& p : flat) {
        // A negative sum means that the triangles run clockwise, so the layout is mirrored. That
        // comes before the box is measured, or the middle sought below would belong to the mirror
        // image.
        if (area < 0) p[1] = -p[1];
        for (const int i : {0, 1}) low[i] = std::min(low[i], p[i]), high[i] = std::max(high[i], p[i]);
    }
    if (!origin) {
        const double x = (low[0] + high[0]) / 2, y = (low[1] + high[1]) / 2;
        double nearest = HUGE_VAL;
        for (size_t i = 0; i < flat.size(); ++i)
            if (const double off = std::hypot(flat[i][0] - x, flat[i][1] - y); off < nearest)
                nearest = off, origin = i;
    }
    // The tangent is a sum of two edges there.
    const Vector along = tangent(*origin);
    double cosine = 1, sine = 0;
    for (const auto& triangle : triangles) {
        if (std::ranges::find(triangle, static_cast<int>(*origin)) == triangle.end()) continue;
        const Vector a = points[triangle[1]] - points[triangle[0]],
                     b = points[triangle[2]] - points[triangle[0]];
        // Solves along = s a + t b by least squares, so what stands off the triangle's plane drops
        // out. With a = (1, 0, 0), b = (0, 2, 0) and along = (1, 2, 5), det is 4 and both s and t
        // are 1. The same s and t on the flat edges give the tangent's direction in the plane.
        const double aa = dot(a, a), ab = dot(a, b), bb = dot(b, b), det = aa * bb - ab * ab;
        const double s = (bb * dot(a, along) - ab * dot(b, along)) / det,
                     t = (aa * dot(b, along) - ab * dot(a, along)) / det;
        const auto &p = flat[triangle[0]], &q = flat[triangle[1]], &r = flat[triangle[2]];
        const double dx = s * (q[0] - p[0]) + t * (r[0] - p[0]), dy = s * (q[1] - p[1]) + t * (r[1] - p[1]);
        if (const double length = std::hypot(dx, dy); length > 0) cosine = dx / length, sine = dy / length;
        break;
    }
    const qxGeom::FlatPoint middle = flat[*origin];
    for (qxGeom::FlatPoint& p : flat) {
        const double dx = p[0] - middle[0], dy = p[1] - middle[1];
        // Turns back by the tangent's angle: the origin comes to lie at (0, 0) and the tangent
        // along the first axis. For a tangent that pointed to (0, 2), cosine is 0 and sine 1, and
        // that place goes to (2, 0).
        p = {cosine * dx + sine * dy, -sine * dx + cosine * dy};
    }
    return true;
}

// Points, normals and places move up together, and triangles are renumbered: of four points with
// the one triangle {0, 2, 3}, three are left and it becomes {0, 1, 2}. `flat` is not touched, so
// this belongs before layFlat.
void FlatNet::leaveLoosePoints() {
    std::vector<int> numbers(points.size(), -1);
    for (const qxGeom::Triangle& triangle : triangles)
        for (const int corner : triangle) numbers[corner] = 0;
    size_t count = 0;
    for (size_t i = 0; i < numbers.size(); ++i) {
        if (numbers[i] < 0) continue;
        // Moving up in place works since `count` never runs ahead of `i`: nothing is overwritten
        // before it was read.
        points[count] = points[i], normals[count] = normals[i];
        if (!places.empty()) places[count] = places[i];
        numbers[i] = static_cast<int>(count++);
    }
    points.resize(count), normals.resize(count);
    if (!places.empty()) places.resize(count);
    for (qxGeom::Triangle& triangle : triangles)
        for (int& corner : triangle) corner = numbers[corner];
}

qxGeom::FlatPoint FlatNet::centre() const {
    double sum = 0, x = 0, y = 0;
    for (const auto& [a, b, c] : triangles) {
        const auto &p = flat[a], &q = flat[b], &r = flat[c];
        // Twice the area, which cancels out in the quotient. Without abs, triangles that were
        // folded over would take weight away.
        const double area = std::abs((q[0] - p[0]) * (r[1] - p[1]) - (q[1] - p[1]) * (r[0] - p[0]));
        sum += area, x += area * (p[0] + q[0] + r[0]) / 3, y += area * (p[1] + q[1] + r[1]) / 3;
    }
    return sum > 0 ? qxGeom::FlatPoint{x / sum, y / sum} : qxGeom::FlatPoint{};
}

// Needs a layout that isn't empty. Of places equally near, the first is taken.
size_t FlatNet::nearestTo(const qxGeom::FlatPoint& place) const {
    const auto away = [&](const qxGeom::FlatPoint& p) {
        return std::hypot(p[0] - place[0], p[1] - place[1]);
    };
    return static_cast<size_t>(std::ranges::min_element(flat, {}, away) - flat.begin());
}

// Measured in space, not in the layout; 0 without triangles.
double FlatNet::longestEdge() const {
    double most = 0;
    for (const auto& [a, b, c] : triangles)
        most = std::max({most, distance(points[a], points[b]), distance(points[b], points[c]),
                         distance(points[c], points[a])});
    return most;
}

/// Points and triangles of a disc are one more than its edges.
bool FlatNet::isRing() const {
    std::vector<std::pair<int, int>> edges;
    std::vector<int> corners;
    for (const qxGeom::Triangle& triangle : triangles)
        for (int i = 0; i < 3; ++i) {
            corners.push_back(triangle[i]);
            edges.push_back(std::minmax({triangle[i], triangle[(i + 1) % 3]}));
        }
    const auto countOf = [](auto& all) {
        std::ranges::sort(all);
        return std::unique(all.begin(), all.end()) - all.begin();
    };
    // Three corners, three edges and one triangle give 1, a disc. A band of six triangles between
    // two rings of three points has 6 corners and 12 edges, which gives 0. This holds for a net in
    // one piece: a disc beside a ring would give 1 again.
    return countOf(corners) - countOf(edges) + std::ssize(triangles) < 1;
}

double FlatNet::strainNear(const qxGeom::FlatPoint& place, double reach) const {
    double most = 0;
    for (const qxGeom::Triangle& triangle : triangles)
        for (int i = 0; i < 3; ++i) {
            const int a = triangle[i], b = triangle[(i + 1) % 3];
            const double away = std::hypot(flat[a][0] - place[0], flat[a][1] - place[1]);
            const double chord = distance(points[a], points[b]);
            const double now = std::hypot(flat[a][0] - flat[b][0], flat[a][1] - flat[b][1]);
            if (away > reach + now || !(chord > 0)) continue;  // where no point lies, those around it tell
            // On an arc of which the normals tell
            const double half = std::asin(std::min(1.0, Vector(normals[a] - normals[b]).length() / 2));
            // Half the length between two unit normals is the sine of half the angle between them.
            // At 90 degrees half is 0.785 and the arc 1.11 chords, so an edge laid flat at the
            // length of its chord counts as squeezed by 0.1. Tiny angles keep the chord, as 0 / 0
            // would come up at none.
            const double arc = half > 1e-4 ? chord * half / std::sin(half) : chord;
            most = std::max(most, std::abs(now / arc - 1));
        }
    return most;
}

// ---- Ways

NetWays::NetWays(const FlatNet& net) : m_net(net) {
    qxLinear::Range3d all;
    for (const Point& point : net.points) all.include(point);
    m_size = (all.max() - all.min()).length();
    m_tree = qx::BoxTree(net.triangles.size(), [&](int32_t i) {
        qx::Box box;
        for (const int corner : net.triangles[static_cast<size_t>(i)]) box.include(net.points[corner]);
        return box;
    });
}

// Takes position and normal from the nearest triangle by its weights, and the direction from
// `before`. Where no triangle is found, `before` comes back unchanged.
NetWays::Stand NetWays::dropped(const Point& point, const Stand& before) const {
    const auto placeOn = [&](int32_t i) {
        const auto& [a, b, c] = m_net.triangles[static_cast<size_t>(i)];
        const Point& first = m_net.points[a];
        return qxGeom::nearestOnTriangle((m_net.points[b] - first).data(), (m_net.points[c] - first).data(),
                                         (point - first).data());
    };
    double most2 = HUGE_VAL;
    const int32_t nearest = m_tree.nearest(point, most2, [&](int32_t i) { return placeOn(i).distance2; });
    if (nearest < 0) return before;
    const qxGeom::Triangle& corners = m_net.triangles[static_cast<size_t>(nearest)];
    const auto& weights = placeOn(nearest).weights;
    Stand stand;
    Vector at, up;
    for (int i = 0; i < 3; ++i) {
        at += Vector(m_net.points[corners[i]]) * weights[i],
            up += Vector(m_net.normals[corners[i]]) * weights[i];
    }
    for (int i = 0; i < 3; ++i)
        if (weights[i] == std::max({weights[0], weights[1], weights[2]}))
            stand.corner = static_cast<size_t>(corners[i]);
    stand.at = Point(at.x(), at.y(), at.z());
    if (!stand.up.set(up)) stand.up = before.up;
    // Turned as little as the ground does
    stand.ahead = before.ahead;
    const Vector axis = cross(Vector(before.up), Vector(stand.up));
    const double cosine = dot(before.up, stand.up);
    // The smallest turn that takes the old normal to the new one; `axis` is as long as the sine.
    // From up (0, 0, 1) to (1, 0, 0), ahead (1, 0, 0) becomes (0, 0, -1), as over the edge of a
    // box. Close to opposite normals 1 + cosine nears 0, so the turn is left out there.
    if (cosine > -0.9)
        stand.ahead = before.ahead * cosine + cross(axis, before.ahead) +
                      axis * (dot(axis, before.ahead) / (1 + cosine));
    // Also squares a direction that was not turned above, or a tangent that came in askew.
    stand.ahead -= Vector(stand.up) * dot(stand.up, stand.ahead);
    if (!stand.ahead.normalize()) stand.ahead = Vector(stand.up).orthogonalVector();
    return stand;
}

// The stand moves even where the answer is false: it is then as far as the net let it go.
bool NetWays::step(Stand& stand, const Vector& way) const {
    const Stand next = dropped(stand.at + way, stand);
    constexpr double kStuck = 0.3;
    const bool isThere = distance(next.at, stand.at) > kStuck * way.length();
    stand = next;
    return isThere;
}

// Dropping a corner onto its own place brings the tangent into the plane across the normal and to
// unit length.
NetWays::Stand NetWays::standAt(size_t corner, const Vector& tangent) const {
    const Stand stand{m_net.points[corner], m_net.normals[corner], tangent, corner};
    return dropped(stand.at, stand);
}

NetWays::Stand NetWays::middle(const std::function<Vector(size_t)>& tangent) const {
    Vector up, sum;
    for (const Normal& normal : m_net.normals) up += normal;
    for (const Point& point : m_net.points) sum += Vector(point) / static_cast<double>(m_net.points.size());
    constexpr double kLikeDome = 0.2;  // of all normals
    // Normals of a closed shape nearly cancel out, those of an open cap add up. Only with the
    // latter is there an axis to look for the top around; otherwise the point halfway through the
    // list has to do.
    const bool isDome = up.length() > kLikeDome * static_cast<double>(m_net.normals.size());
    size_t top = m_net.points.size() / 2;
    const auto awayFromAxis = [&](size_t i) {
        const Vector away = Vector(m_net.points[i]) - sum;
        return (away - up * (dot(away, up) / up.length2())).length2();
    };
    for (size_t i = 0; i < m_net.points.size() && isDome; ++i)
        if (awayFromAxis(i) < awayFromAxis(top)) top = i;
    return standAt(top, tangent(top));
}

NetWays::Stand NetWays::walked(Stand from, double along, double across) const {
    const double length = std::hypot(along, across);
    constexpr double kStep = 0.01;  // of the size of all
    // A way of 0.255 sizes takes 26 steps. A way of no length takes none, and the stand comes back
    // as it was.
    const int steps = static_cast<int>(std::min(1e4, std::ceil(length / (kStep * m_size))));
    for (int i = 0; i < steps; ++i) {
        // Worked out anew at each step from the direction carried along, which keeps the way
        // straight on a bent surface. Positive `across` goes to the left of ahead, seen from
        // above.
        const Vector way = from.ahead * along + cross(Vector(from.up), from.ahead) * across;
        if (!step(from, way / steps)) break;
    }
    return from;
}

// The last drop is made at the goal wherever the walk ended, so what the walk contributes is the
// direction, turned bit by bit along the surface.
NetWays::Stand NetWays::walkedTo(Stand from, const Point& goal) const {
    constexpr double kStep = 0.01;
    for (int i = 0; i < 1000; ++i) {
        Vector way = goal - from.at;
        const double left = way.length();
        way -= Vector(from.up) * dot(from.up, way);
        if (left <= kStep * m_size || !way.normalize() || !step(from, way * (kStep * m_size))) break;
    }
    from = dropped(goal, from);
    from.at = goal;  // between the points of the net the shape lies beside their triangles
    return from;
}

FlatNet NetWays::around(const Stand& stand, double reach) const {
    constexpr int kRays = 48, kRings = 24;
    FlatNet net;
    const auto add = [&](const Stand& place) {
        net.points.push_back(place.at), net.normals.push_back(place.up);
        // Taken from the nearest corner, not blended. Places stay either empty or as many as the
        // points, which leaveLoosePoints relies on.
        if (!m_net.places.empty()) net.places.push_back(m_net.places[place.corner]);
        return static_cast<int>(net.points.size()) - 1;
    };
    std::vector<std::vector<int>> rays(kRays, std::vector<int>{add(stand)});
    for (int ray = 0; ray < kRays; ++ray) {
        const double angle = 2 * std::numbers::pi * ray / kRays;
        Stand at = stand;
        at.ahead = stand.ahead * std::cos(angle) + cross(Vector(stand.up), stand.ahead) * std::sin(angle);
        constexpr double kSome = 0.05;  // of a step: up to the edge
        for (int ring = 0; ring < kRings; ++ring) {
            const Point before = at.at;
            const bool goesOn = step(at, at.ahead * (reach / kRings));
            // With steps of length 1, a ray that gets only 0.2 farther still adds that point at
            // the edge and ends; after 0.03 it ends without one, which would make a sliver.
            if (goesOn || distance(before, at.at) > kSome * reach / kRings) rays[ray].push_back(add(at));
            if (!goesOn) break;
        }
    }
    for (int ray = 0; ray < kRays; ++ray) {
        const std::vector<int>&a = rays[ray], &b = rays[(ray + 1) % kRays];
        // Rays may differ in length. Where both go on, two triangles fill the gap, but one at the
        // centre, which they share. Where one has just ended, a single triangle leads from its
        // last point to the longer ray. Beyond that nothing is filled, so points there can be left
        // without a triangle, and are taken out at the end.
        for (size_t ring = 1; ring < std::max(a.size(), b.size()); ++ring) {
            if (ring < a.size() && ring < b.size()) net.triangles.push_back({a[ring - 1], a[ring], b[ring]});
            if (ring > 1 && ring < b.size() && ring <= a.size())
                net.triangles.push_back({a[ring - 1], b[ring], b[ring - 1]});
            else if (ring > 1 && ring < a.size() && ring == b.size())
                net.triangles.push_back({a[ring - 1], a[ring], b[ring - 1]});
        }
    }
    net.leaveLoosePoints();
    return net;
}

}  // namespace qxWarp
