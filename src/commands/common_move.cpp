// Whether all that a command reads has moved as one.
#include "commands/common_move.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "application/tolerances.h"
#include "base/rounding.h"
#include "construction/contacts/contact.h"
#include "construction/points/points.h"
#include "display/entities/displayables.h"
#include "geometry/meshes/meshes.h"
#include "nurbs/evaluate/places.h"
#include "scene/places/drawn_space.h"
#include "scene/places/instance.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/polysets.h"
#include "warps/drivers.h"

using qxLinear::AffineMatrix, qxLinear::Point, qxLinear::Vector;

namespace {

/// The corners of a tube, and the ends and the middle of a ring, lie on one line, and stay where they are in a turn about that. These are
/// the last marks; older files have none there.
constexpr double kAside[] = {1 / 3., 2 / 3.};

void markAlong(const zq_spline& curve, std::vector<Point>& marks) {
    for (const double share : {0., 0.5, 1., kAside[0], kAside[1]})
        marks.push_back(nurbs::pointAt(curve, std::lerp(curve.start(), curve.end(), share)));
}

}  // namespace

ThingPlace MO_place_of(const DagNodeInstance& node) {
    ThingPlace place{.matrix = node.worldMatrix(), .drawn = MO_drawn_to_world(node)};
    if (const zq_surface* surface = node.isSurface() ? DAG_get_zq_surface(node.node()) : nullptr) {
        for (const double u : {surface->u.start(), surface->u.end()})
            for (const double v : {surface->v.start(), surface->v.end()})
                place.marks.push_back(nurbs::pointAt(*surface, u, v));
        const double v = std::midpoint(surface->v.start(), surface->v.end());
        for (const double share : kAside)
            place.marks.push_back(
                nurbs::pointAt(*surface, std::lerp(surface->u.start(), surface->u.end(), share), v));
    } else if (const zq_spline* curve = DAG_get_zq_spline(node.node())) {
        markAlong(*curve, place.marks);
    } else if (node.hasMesh()) {
        const auto& vertices = DAG_get_mesh(node.node())->mesh.vertices;
        constexpr size_t kParts = 3;
        for (size_t i = 0; i <= kParts && !vertices.empty(); ++i)
            place.marks.emplace_back(vertices[(vertices.size() - 1) * i / kParts].data());
    }
    if (place.marks.empty())  // a group
        for (const Vector& axis : {Vector(), Vector::xAxis, Vector::yAxis, Vector::zAxis})
            place.marks.emplace_back(axis);
    for (Point& mark : place.marks) mark = mark * place.matrix;
    return place;
}
ThingPlace MO_place_of(Dag_node* node) {
    return MO_place_of(DagNodeInstance(node));
}
ThingPlace MO_place_of(const MoContact& contact) {
    ThingPlace place;
    if (contact.node()) {
        place.matrix = contact.instance().worldMatrix();
        place.drawn = MO_drawn_to_world(contact.instance());
    }
    if (const zq_spline* curve = contact.xyzCurve(true)) markAlong(*curve, place.marks);
    return place;
}
ThingPlace MO_place_of(const qx::Reference<qxDMD::Point>& point) {
    return {.marks = {point->position()}};
}
ThingPlace MO_place_of(const VO_Displayable* displayable) {
    Point at;
    displayable->position(at.data());
    return {.marks = {at}};
}

namespace {

/// What has moved the first result or other node that was drawn elsewhere. Nothing where none was, or files don't tell.
std::optional<AffineMatrix> moveAsDrawn(const std::vector<ThingPlace>& before,
                                        const std::vector<ThingPlace>& now) {
    for (size_t i = 0; i < before.size(); ++i)
        if (const auto back = before[i].drawn.inverse();
            back && now[i].drawn.isInvertible() && !equivalent(before[i].drawn, now[i].drawn, qx::kNothing))
            return *back * now[i].drawn;
    return {};
}

/// What may have moved all: that of the first node that has moved, or else what brings the marks together.
AffineMatrix moveBetween(const std::vector<ThingPlace>& before, const std::vector<ThingPlace>& now) {
    std::vector<Point> from, to;
    for (size_t i = 0; i < before.size(); ++i) {
        if (const auto back = before[i].matrix.inverse(); back && !(before[i].matrix == now[i].matrix))
            return *back * now[i].matrix;
        const size_t count = std::min(before[i].marks.size(), now[i].marks.size());
        from.insert(from.end(), before[i].marks.begin(), before[i].marks.begin() + count);
        to.insert(to.end(), now[i].marks.begin(), now[i].marks.begin() + count);
    }
    return from == to ? AffineMatrix() : qxWarp::nearestRigid(from, to);
}

/// A curve or surface may run another way since. Where its node tells of the move, any mark at an end or corner will do for another.
bool mayRunAnotherWay(const ThingPlace& before, const AffineMatrix& move, const ThingPlace& now) {
    constexpr size_t kLeastOfShapes = 3 + std::size(kAside);
    const auto tells = [&](AffineMatrix ThingPlace::*place) {
        return !(before.*place == now.*place) && equivalent(before.*place * move, now.*place, qx::kNothing);
    };
    return now.marks.size() >= kLeastOfShapes && (tells(&ThingPlace::matrix) || tells(&ThingPlace::drawn));
}

/// All marks have gone along, but for how closely commands work, which is nothing beside the move. `isToldByNodes`: by each of them. Then
/// the inside of a surface may show how far it went.
bool hasMovedAll(const AffineMatrix& move, const std::vector<ThingPlace>& before,
                 const std::vector<ThingPlace>& now, bool isToldByNodes = false) {
    constexpr double kBesideMove = 1e-4;
    double way = 0, off = 0;
    for (size_t i = 0; i < before.size(); ++i) {
        const size_t known = before[i].marks.size(), count = now[i].marks.size();
        if (known != count && known + std::size(kAside) != count) return false;
        const bool isAnyRight = mayRunAnotherWay(before[i], move, now[i]);
        const size_t told = isAnyRight ? std::min(known, count - std::size(kAside)) : known;
        for (size_t k = 0; k < (isToldByNodes ? known : told); ++k)
            way = std::max(way, distance(before[i].marks[k], now[i].marks[k]));
        for (size_t k = 0; k < told; ++k) {
            const Point there = before[i].marks[k] * move;
            double itsOff = distance(there, now[i].marks[k]);
            for (size_t other = 0; isAnyRight && other < told; ++other)
                itsOff = std::min(itsOff, distance(there, now[i].marks[other]));
            off = std::max(off, itsOff);
        }
    }
    return way > 0 && off <= std::min(kBesideMove * way, get_max_continuity_gap());
}

/// What has moved all nodes alike. Nothing where they went different ways.
std::optional<AffineMatrix> moveOfNodes(const std::vector<ThingPlace>& before,
                                        const std::vector<ThingPlace>& now) {
    std::optional<AffineMatrix> move;
    for (size_t i = 0; i < before.size(); ++i) {
        const auto back = before[i].drawn.inverse();
        if (!back || !now[i].drawn.isInvertible()) continue;
        if (!move) move = *back * now[i].drawn;
        for (const Vector& axis : {Vector(), Vector::xAxis, Vector::yAxis, Vector::zAxis}) {
            const Point there = Point(axis) * now[i].drawn;
            const double size = 1 + Vector(there).length();
            if (distance(Point(axis) * before[i].drawn * *move, there) > qx::kNothing * size) return {};
        }
    }
    return move.value_or(AffineMatrix());
}

bool areWhereTheyWere(const std::vector<ThingPlace>& before, const std::vector<ThingPlace>& now) {
    const auto isNear = [](const Point& a, const Point& b) {
        return distance(a, b) <= qx::kNothing * (1 + Vector(a).length());
    };
    return std::ranges::equal(before, now, [&](const ThingPlace& a, const ThingPlace& b) {
        return std::ranges::equal(a.marks, b.marks, isNear);
    });
}

}  // namespace

std::optional<AffineMatrix> MO_common_move(const std::vector<ThingPlace>& before,
                                           const std::vector<ThingPlace>& now) {
    if (before.size() != now.size()) return {};
    // What is flat and mirrored in its own plane has no mark elsewhere.
    if (areWhereTheyWere(before, now)) return moveOfNodes(before, now);
    // Marks in one plane don't tell a turn from a mirror.
    if (const auto move = moveAsDrawn(before, now); move && hasMovedAll(*move, before, now)) return move;
    const AffineMatrix move = moveBetween(before, now);
    if (!move.isInvertible()) return {};
    if (hasMovedAll(move, before, now)) return move;
    // A crowned sheet that is mirrored in the plane of its corners keeps these.
    const auto ofNodes = moveOfNodes(before, now);
    return ofNodes && hasMovedAll(*ofNodes, before, now, true) ? ofNodes : std::nullopt;
}
