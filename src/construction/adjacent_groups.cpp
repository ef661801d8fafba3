/*
 * Numbers the control vertices of touching objects as one run, and translates between a member's
 * own indices and the group's. `addAdjacent` asks the scene for objects at the group's ends and
 * offers them to `insert`, which stores where a member begins and whether it is turned round.
 * `cvIndex` and `verticesAt` read these in opposite directions. The lookup by node holds pointers
 * into the rows, so members must stay where they are in memory; adding at either end of a deque
 * keeps them there.
 */
#include "construction/adjacent_groups.h"

#include <algorithm>
#include <utility>

#include "application/tolerances.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/records.h"
#include "scene/shapes/geometry.h"

using qxLinear::Point;

namespace qxDMD {

namespace {

using Index = AdjacentObjectGroup::Index;
using Member = AdjacentObjectGroup::Member;

// A node with neither surface nor curve has no vertices along u, so checks against these counts
// turn every index away.
Index ownCounts(const Dag_node* node) {
    if (const zq_surface* surface = DAG_get_zq_surface(node))
        return {surface->u.cvCount(), surface->v.cvCount()};
    const zq_spline* curve = DAG_get_zq_spline(node);
    return {curve ? curve->cvCount() : 0, 1};
}

// Checks against the present counts, since the shape may have changed after the object joined.
std::optional<Point> worldPosition(const DagNodeInstance& object, Index own) {
    const Index counts = ownCounts(object.node());
    if (own.u < 0 || own.u >= counts.u || own.v < 0 || own.v >= counts.v) return std::nullopt;
    const zq_surface* surface = DAG_get_zq_surface(object.node());
    const Point place = surface ? nurbs::controlPoint(*surface, own.u, own.v)
                                : nurbs::controlPoint(*DAG_get_zq_spline(object.node()), own.u);
    return place * object.worldMatrix();
}

/// Turns an index round: the same way leads from the member's own order to the group's and back.
void flip(Index& index, const Member& member, Index counts) {
    // Both index and counts must be along the group's directions. With 4 vertices, 1 becomes 2,
    // and 2 becomes 1 again.
    if (member.flipU) index.u = counts.u - 1 - index.u;
    if (member.flipV) index.v = counts.v - 1 - index.v;
}

/// The last one that begins no later than there, and the one before it when it begins just there.
template <class List, class Start>
std::pair<int, int> holding(const List& list, int place, Start start) {
    // For starts 0, 3 and 6, place 4 gives {1, 1}, and place 3 gives {0, 1}, as two members meet
    // there. A place before the first start would give -1; `verticesAt` turns negative indices
    // away first.
    const auto behind = std::ranges::upper_bound(list, place, {}, start);
    const int last = static_cast<int>(behind - list.begin()) - 1;
    return {last > 0 && start(list[last]) == place ? last - 1 : last, last};
}

}  // namespace

Index AdjacentObjectGroup::countsOf(const Member& member) {
    const Index own = ownCounts(member.object.node());
    return member.swapped ? Index{own.v, own.u} : own;
}

size_t AdjacentObjectGroup::numMembers() const {
    return m_rows.empty() ? 0 : m_rows.size() * m_rows.front().size();
}

const Member* AdjacentObjectGroup::find(const DagNodeInstance& object) const {
    // One node can be shown by several instances, so the instance must match too.
    const auto [first, last] = m_members.equal_range(object.node());
    const auto found =
        std::find_if(first, last, [&](const auto& known) { return known.second->object == object; });
    return found == last ? nullptr : found->second;
}

void AdjacentObjectGroup::clear() {
    m_members.clear();
    m_rows.clear();
}

bool AdjacentObjectGroup::addAdjacent(const ShownShapes& scene, Direction direction, bool atStart) {
    for (const Point& end : endsAt(direction, atStart))
        for (const DagNodeInstance* object : scene.at(end))
            if (insert(*object, direction, atStart, &scene)) return true;
    return false;
}

// ---- Vertices

int AdjacentObjectGroup::numCVsU() const {
    if (m_rows.empty()) return 0;
    const Row& row = m_rows.front();
    // The shared vertex counts once: two curves of 4 that begin at 0 and 3 make 3 + 4 - 0 = 7.
    return row.back().first.u + countsOf(row.back()).u - row.front().first.u;
}
int AdjacentObjectGroup::numCVsV() const {
    if (m_rows.empty() || groupKind() != Surfaces) return 0;
    const Member &first = m_rows.front().front(), &last = m_rows.back().front();
    return last.first.v + countsOf(last).v - first.first.v;
}

std::optional<Index> AdjacentObjectGroup::cvIndex(const DagNodeInstance& object, Index own) const {
    const Member* member = find(object);
    if (!member) return std::nullopt;
    // The origin is where the first member begins now. If a curve of 4 is put before one that
    // began at 0, it begins at -3, and the old one's vertex 0 moves from index 0 to 3.
    const Index counts = countsOf(*member), origin = m_rows.front().front().first;
    Index index = member->swapped ? Index{own.v, own.u} : own;
    if (index.u < 0 || index.u >= counts.u || index.v < 0 || index.v >= counts.v) return std::nullopt;
    flip(index, *member, counts);
    return Index{index.u + member->first.u - origin.u, index.v + member->first.v - origin.v};
}

std::vector<AdjacentObjectGroup::Vertex> AdjacentObjectGroup::verticesAt(Index index) const {
    std::vector<Vertex> found;
    if (m_rows.empty() || index.u < 0 || index.v < 0) return found;
    const Index origin = m_rows.front().front().first;
    const int u = index.u + origin.u, v = index.v + origin.v;
    const auto rows = holding(m_rows, v, [](const Row& row) { return row.front().first.v; });
    for (int r = rows.first; r <= rows.second; ++r) {
        const Row& row = m_rows[r];
        const auto members = holding(row, u, [](const Member& member) { return member.first.u; });
        // Goes backwards, so at a joint in a row the later member comes first, and
        // `cvWorldPosition` takes its vertex.
        for (int m = members.second; m >= members.first; --m) {
            const Member& member = row[m];
            const Index counts = countsOf(member);
            Index own{u - member.first.u, v - member.first.v};
            if (own.u >= counts.u || own.v >= counts.v) continue;
            // Undoes `cvIndex` in reverse order: flips along the group's directions, then swaps
            // back to the member's own.
            flip(own, member, counts);
            found.push_back({&member, member.swapped ? Index{own.v, own.u} : own});
        }
    }
    return found;
}

std::optional<Point> AdjacentObjectGroup::cvWorldPosition(Index index) const {
    const std::vector<Vertex> vertices = verticesAt(index);
    if (vertices.empty()) return std::nullopt;
    return worldPosition(vertices.front().member->object, vertices.front().own);
}

// ---- Curves

bool AdjacentCurveGroup::mayBeMember(const Dag_node* node) const {
    return DAG_get_type(node) == DAG_CURVE && ownCounts(node).u > 1;
}

bool AdjacentCurveGroup::add(const DagNodeInstance& curve) {
    return addAt(curve, AlongU, true) || addAt(curve, AlongU, false);
}

std::vector<Point> AdjacentCurveGroup::endsAt(Direction, bool atStart) const {
    if (m_rows.empty()) return {};
    const Member& last = atStart ? m_rows.front().front() : m_rows.front().back();
    const std::vector<Point> ends = MO_corners_of(last.object);
    if (ends.empty()) return {};  // it has lost its curve since it came
    // For a member that isn't flipped, the start is `ends[0]` and the end `ends[1]`; a flipped one
    // has them the other way round.
    return {ends[atStart == last.flipU]};
}

bool AdjacentCurveGroup::insert(const DagNodeInstance& curve, Direction direction, bool atStart,
                                const ShownShapes*) {
    if (!mayBeMember(curve.node()) || find(curve)) return false;
    // The first curve needs no neighbour and begins at 0, unflipped.
    if (m_rows.empty()) {
        m_rows.push_back({Member{curve}});
        enter(m_rows.front().front());
        return true;
    }
    Row& row = m_rows.front();
    const Member& neighbour = atStart ? row.front() : row.back();
    const std::vector<Point> joint = endsAt(direction, atStart), ends = MO_corners_of(curve);
    for (const bool isEnd : {false, true}) {
        if (joint.empty() || distance(ends[isEnd], joint[0]) > get_max_continuity_gap()) continue;
        Member member{curve};
        // Behind the row, a curve that touches with its start runs along; before the row, one that
        // touches with its end does. The other two cases are flipped.
        member.flipU = isEnd != atStart;
        // Overlaps the neighbour by one vertex. Next to a curve of 4 that begins at 0, another of
        // 4 begins at 0 + 4 - 1 = 3 behind it, or at 0 + 1 - 4 = -3 before it.
        member.first.u =
            neighbour.first.u + (atStart ? 1 - ownCounts(curve.node()).u : countsOf(neighbour).u - 1);
        enter(atStart ? row.emplace_front(std::move(member)) : row.emplace_back(std::move(member)));
        return true;
    }
    return false;
}

}  // namespace qxDMD
