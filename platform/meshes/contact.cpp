/*
 * Sorts the vertices of a mesh by whether a large ball can reach them and, if so, whether it meets
 * something sharp or smooth there. Building the ball object prepares a search tree and the bending
 * of the surface, then marks sharp places: creases between differing normals, and borders that
 * meet another at an angle. After that the object is just read, so vertices can be judged in
 * parallel. One vertex of each place is computed, and its value is copied to the others in the
 * same place at the end.
 */
#include "meshes/contact.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "base/os/tasks.h"
#include "base/progress.h"
#include "meshes/bending.h"

namespace qxGeom {

using qxLinear::Point;
using qxLinear::Vector;

namespace {

// Between 0 and pi, whatever the lengths are. A vector of zeros gives 0, so a missing normal
// doesn't count as a crease.
double angleBetween(const Vector& a, const Vector& b) {
    return std::atan2(cross(a, b).length(), dot(a, b));
}

class RollingBall {
 public:
    RollingBall(const CompactMesh& mesh, const ContactLimits& limits)
        : m_mesh(mesh),
          m_limits(limits),
          m_tree(meshOctree(mesh)),
          m_places(mesh),
          m_bending(mesh, m_places, kOfRounding * limits.edgeRadius),
          m_isSharp(mesh.vertices.size()) {
        findCreases();
        findGaps();
    }

    /// At the first vertex of a place.
    float at(int32_t vertex) const {
        // Being reached is asked first: a sharp place where the ball doesn't fit still counts as
        // out of reach.
        if (!canTouch(vertex)) return kCannotTouch;
        if (m_isSharp[vertex]) return kTouchesEdge;
        // With an edge radius of 2.5, a bending of 0.4 or more counts as an edge.
        return m_bending.at(vertex).most * m_limits.edgeRadius >= 1 ? kTouchesEdge : kTouchesSmooth;
    }
    int32_t placeOf(size_t vertex) const { return m_places.first[vertex]; }

 private:
    static constexpr double kOfRounding = 0.4;  ///< what tells how a rounding bends

    Point pointOf(int32_t vertex) const { return Point(m_mesh.vertices[vertex].data()); }
    Vector outwardOf(int32_t vertex) const { return Vector(m_places.outward[vertex].data()); }

    /// The ball is laid onto the vertex, and lifted by what the triangles may be off.
    bool canTouch(int32_t vertex) const {
        // With a radius of 50, a gap of 0.1 and an accuracy of 0.01, the centre lies 50.12 above
        // the vertex. A flat surface around it is then further off than 50 and doesn't block the
        // ball; one that rises nearer does.
        const double radius2 = m_limits.ballRadius * m_limits.ballRadius;
        const Point centre = pointOf(vertex) +
                             outwardOf(vertex) * (m_limits.ballRadius + m_limits.gap + 2 * m_limits.accuracy);
        return !m_tree.find([&](const qx::Box& box) { return distance2(box, centre) < radius2; },
                            [&](int32_t triangle) {
                                const Triangle& t = m_mesh.triangles[triangle];
                                // Everything is taken relative to the first corner, as
                                // nearestOnTriangle expects.
                                const Point a = pointOf(t[0]);
                                const Vector b = pointOf(t[1]) - a, c = pointOf(t[2]) - a, to = centre - a;
                                return nearestOnTriangle(b.data(), c.data(), to.data()).distance2 < radius2;
                            });
    }

    /// Vertices that lie in one place and have normals of their own.
    void findCreases() {
        if (m_mesh.normals.empty()) return;
        for (size_t i = 0; i < m_mesh.vertices.size(); ++i) {
            const int32_t first = placeOf(i);
            // The first vertex of a place is compared with itself too, which gives an angle of 0
            // and changes nothing.
            const Vector own(m_mesh.normals[i].data()), other(m_mesh.normals[first].data());
            if (angleBetween(own, other) > m_limits.gapAngle) m_isSharp[first] = true;
        }
    }

    struct Side {
        int32_t from, to;
    };
    /// Borders that run along others: by the mean angle between them they are one panel, or leave an edge.
    void findGaps() {
        std::vector<Side> sides;
        std::vector<int32_t> border(
            m_mesh.vertices.size());  // which one each place lies on, by one of its places
        std::iota(border.begin(), border.end(), 0);
        // Follows the links to the vertex that stands for the whole border, and shortens the chain
        // on the way.
        const auto borderOf = [&](int32_t place) {
            while (border[place] != place) place = border[place] = border[border[place]];
            return place;
        };
        for (size_t i = 0; i < m_mesh.triangles.size(); ++i) {
            const Triangle corners = m_places.corners(m_mesh.triangles[i]);
            for (int k = 0; k < 3; ++k) {
                // Sides with a triangle across them are inside the surface and can't be a border.
                if (m_places.across[i][k] >= 0) continue;
                sides.push_back({corners[k], corners[(k + 1) % 3]});
                // Both ends join one group, so sides that follow each other end up on the same
                // border.
                border[borderOf(sides.back().from)] = borderOf(sides.back().to);
            }
        }
        const qx::BoxTree tree(sides.size(), [&](int32_t i) {
            qx::Box box(pointOf(sides[i].from), pointOf(sides[i].from));
            box.include(pointOf(sides[i].to));
            return box;
        });
        const double gap2 = m_limits.gap * m_limits.gap;
        for (const Side& side : sides) {
            const Point point = pointOf(side.from);
            double sum = 0;
            int count = 0;
            tree.find(
                [&](const qx::Box& box) { return distance2(box, point) <= gap2; },
                [&](int32_t number) {
                    const Side& other = sides[number];
                    // Without this a side would find itself and its neighbours at distance 0, and
                    // their small angles would spoil the mean.
                    if (borderOf(other.from) == borderOf(side.from)) return false;
                    const Vector along = pointOf(other.to) - pointOf(other.from);
                    const double length2 = along.length2();
                    // Where along the other side the nearest place is, from 0 to 1. A side without
                    // length counts as its start.
                    const double share =
                        length2 > 0 ? std::clamp(dot(point - pointOf(other.from), along) / length2, 0.0, 1.0)
                                    : 0;
                    if (distance2(pointOf(other.from) + along * share, point) > gap2) return false;
                    // The normal there is mixed from the ends: at a share of 0.25, three quarters
                    // come from the start.
                    const Vector normal = outwardOf(other.from) * (1 - share) + outwardOf(other.to) * share;
                    sum += angleBetween(normal, outwardOf(side.from)), ++count;
                    // The search has to go on, since the mean needs every side within the gap.
                    return false;
                });
            // Angles of 0.1 and 0.5 have a mean of 0.3, which is sharp at a limit of 0.2. Where
            // nothing was near, there is no mean to take.
            if (count && sum / count > m_limits.gapAngle) m_isSharp[side.from] = true;
        }
    }

    const CompactMesh& m_mesh;
    const ContactLimits m_limits;
    const qx::BoxTree m_tree;
    // Members are built in the order they are declared, and the bending needs the places, so these
    // stay in front.
    const MeshPlaces m_places;
    const MeshBending m_bending;
    std::vector<char> m_isSharp;  ///< of places, at their first vertex
};

}  // namespace

std::vector<float> meshContact(const CompactMesh& mesh, const ContactLimits& limits,
                               qxUtil::Progress* progress) {
    const RollingBall ball(mesh, limits);
    std::vector<float> values(mesh.vertices.size());
    constexpr size_t kGrain = 64;
    // Each call writes to its own range of values, so no lock is needed.
    qxUtil::parallelFor(values.size(), kGrain, [&](size_t from, size_t to) {
        if (progress && progress->cancelled()) return;
        for (size_t i = from; i < to; ++i)
            if (ball.placeOf(i) == int32_t(i)) values[i] = ball.at(int32_t(i));
        if (progress) progress->advance(static_cast<double>(to - from) / static_cast<double>(values.size()));
    });
    // After a stop some ranges were skipped, so the half-filled values aren't handed out.
    if (progress && progress->cancelled()) return {};
    // Works in place, because the first vertex of a place refers to itself and keeps its value.
    for (size_t i = 0; i < values.size(); ++i) values[i] = values[ball.placeOf(i)];
    return values;
}

}  // namespace qxGeom
