// The grid of surfaces. Its sides, as those of a surface, have numbers: 0 where v starts, 1 where u starts, 2 where v ends,
// 3 where u ends. The opposite of a side is two further on.
#include <algorithm>
#include <array>
#include <functional>

#include "application/tolerances.h"
#include "construction/adjacent_groups.h"
#include "geometry/transforms.h"
#include "nurbs/build.h"
#include "nurbs/surfaces/surfaces.h"
#include "scene/shapes/geometry.h"
#include "shapes/patchworks/matching_edges.h"

using qxLinear::Point;

namespace qxDMD {

namespace {

using Member = AdjacentObjectGroup::Member;

bool isAlongV(int side) {  // u stays the same there
    return side % 2 == 1;
}
bool isStart(int side) {
    return side < 2;
}
int opposite(int side) {
    return (side + 2) % 4;
}

/// The side of the member's own surface that lies at this side of the group.
int ownSide(const Member& member, int side) {
    if (isAlongV(side) ? member.flipU : member.flipV) side = opposite(side);
    return member.swapped ? side ^ 1 : side;
}
/// Whether the edge there runs against the group.
bool isFlippedAlong(const Member& member, int side) {
    return isAlongV(side) ? member.flipV : member.flipU;
}

/// Members can have lost theirs since they came.
bool hasSurface(const DagNodeInstance& object) {
    return DAG_get_zq_surface(object.node());
}

ZqOwned<zq_spline> edgeInWorld(const DagNodeInstance& object, int side) {
    const zq_surface& surface = *DAG_get_zq_surface(object.node());
    const auto& across = isAlongV(side) ? surface.u : surface.v;
    const double value = isStart(side) ? across.start() : across.end();
    ZqOwned<zq_spline> edge((isAlongV(side) ? zq_bs_srf_u : zq_bs_srf_v)(value, &surface, nullptr));
    double matrix[4][4];
    object.worldMatrixArray(matrix);
    MO_transform_zq_spline_cvs(matrix, edge.get());
    return edge;
}

/// The edge's ends, which tell surfaces apart that lie anywhere else at little cost.
std::array<Point, 2> endsOf(const DagNodeInstance& object, int side) {
    constexpr int kCorners[4][2] = {{0, 1}, {0, 2}, {2, 3}, {1, 3}};
    const std::vector<Point> corners = MO_corners_of(object);
    return {corners[kCorners[side][0]], corners[kCorners[side][1]]};
}

/// Whether two edges are one; if so, whether they run in opposite directions. They need as many control vertices, or these
/// couldn't share their indices.
std::optional<bool> match(const DagNodeInstance& a, int sideA, const DagNodeInstance& b, int sideB) {
    if (!hasSurface(a) || !hasSurface(b)) return std::nullopt;
    const zq_surface &surfaceA = *DAG_get_zq_surface(a.node()), &surfaceB = *DAG_get_zq_surface(b.node());
    const auto count = [](const zq_surface& surface, int side) {
        return (isAlongV(side) ? surface.v : surface.u).cvCount();
    };
    if (count(surfaceA, sideA) != count(surfaceB, sideB)) return std::nullopt;
    const double gap = get_max_continuity_gap();
    const auto endsA = endsOf(a, sideA), endsB = endsOf(b, sideB);
    for (const bool reversed : {false, true}) {
        if (distance(endsA[0], endsB[reversed]) > gap || distance(endsA[1], endsB[!reversed]) > gap) continue;
        const auto edgeA = edgeInWorld(a, sideA), edgeB = edgeInWorld(b, sideB);
        if (MS_check_matching_edges_no_knots(edgeA.get(), edgeB.get(), reversed, gap)) return reversed;
    }
    return std::nullopt;
}

/// The surface as it would stand at a side of a member. Nothing where it doesn't fit.
std::optional<Member> placed(const DagNodeInstance& surface, const Member& neighbour, int side) {
    for (int own = 0; own < 4; ++own) {
        const auto isAgainst = match(surface, own, neighbour.object, ownSide(neighbour, side));
        if (!isAgainst) continue;
        Member member{surface};
        member.swapped = isAlongV(own) != isAlongV(side);
        const bool isFlippedAcross =
            isStart(own) == isStart(side);  // it has to begin where the neighbour ends
        const bool isFlipped = *isAgainst != isFlippedAlong(neighbour, side);
        member.flipU = isAlongV(side) ? isFlippedAcross : isFlipped;
        member.flipV = isAlongV(side) ? isFlipped : isFlippedAcross;
        return member;
    }
    return std::nullopt;
}

/// Whether a member that has its place also meets another one there.
bool meets(const Member& member, const Member& neighbour, int side) {
    const auto isAgainst =
        match(member.object, ownSide(member, opposite(side)), neighbour.object, ownSide(neighbour, side));
    return isAgainst && *isAgainst == (isFlippedAlong(member, side) != isFlippedAlong(neighbour, side));
}

/// Looks for the members that complete a row or column, at the scene only when there are any to find.
class Completion {
 public:
    Completion(const ShownShapes* scene, std::function<bool(const DagNodeInstance&)> isTaken)
        : m_scene(scene), m_isTaken(std::move(isTaken)) {}

    /// The first surface that fits at the side of one member, and at another side of another.
    std::optional<Member> findBetween(const Member& first, int side, const Member& second, int secondSide) {
        if (!hasSurface(first.object)) return std::nullopt;
        if (!m_scene) m_scene = &m_ownLook.emplace();
        for (const DagNodeInstance* surface : m_scene->at(endsOf(first.object, ownSide(first, side))[0])) {
            auto member = placed(*surface, first, side);
            if (member && meets(*member, second, secondSide) && !m_isTaken(*surface)) return member;
        }
        return std::nullopt;
    }

 private:
    const ShownShapes* m_scene;
    std::optional<ShownShapes> m_ownLook;
    std::function<bool(const DagNodeInstance&)> m_isTaken;
};

}  // namespace

bool AdjacentSurfaceGroup::mayBeMember(const Dag_node* node) const {
    return DAG_get_zq_surface(node);
}

bool AdjacentSurfaceGroup::add(const DagNodeInstance& surface) {
    if (m_rows.empty()) return addAt(surface, AlongU, true);
    if (!mayBeMember(surface.node()) || find(surface)) return false;
    for (const Row& row : m_rows)
        for (const Member& member : row)
            for (const int side : {1, 3, 0, 2}) {
                const bool isFree = side == 1   ? &member == &row.front()
                                    : side == 3 ? &member == &row.back()
                                    : side == 0 ? &row == &m_rows.front()
                                                : &row == &m_rows.back();
                if (isFree && placed(surface, member, side))
                    return isAlongV(side) ? addColumn(surface, side, nullptr)
                                          : addRow(surface, side, nullptr);
            }
    return false;
}

bool AdjacentSurfaceGroup::insert(const DagNodeInstance& surface, Direction direction, bool atStart,
                                  const ShownShapes* scene) {
    if (!mayBeMember(surface.node()) || find(surface)) return false;
    if (m_rows.empty()) {
        m_rows.push_back({Member{surface}});
        enter(m_rows.front().front());
        return true;
    }
    const int side = direction + (atStart ? 0 : 2);
    return isAlongV(side) ? addColumn(surface, side, scene) : addRow(surface, side, scene);
}

std::vector<Point> AdjacentSurfaceGroup::endsAt(Direction direction, bool atStart) const {
    std::vector<Point> ends;
    const int side = direction + (atStart ? 0 : 2);
    const auto add = [&](const Member& member) {
        if (hasSurface(member.object)) ends.push_back(endsOf(member.object, ownSide(member, side))[0]);
    };
    if (m_rows.empty()) return ends;
    if (isAlongV(side))
        for (const Row& row : m_rows) add(atStart ? row.front() : row.back());
    else
        for (const Member& member : atStart ? m_rows.front() : m_rows.back()) add(member);
    return ends;
}

bool AdjacentSurfaceGroup::addRow(const DagNodeInstance& surface, int side, const ShownShapes* scene) {
    const Row& edge = isStart(side) ? m_rows.front() : m_rows.back();
    std::optional<Member> member;
    size_t column = 0;
    while (column < edge.size() && !(member = placed(surface, edge[column], side))) ++column;
    if (!member) return false;

    Row row{*member};
    Completion others(scene, [&](const DagNodeInstance& other) {
        return find(other) || std::ranges::any_of(row, [&](const Member& m) { return m.object == other; });
    });
    for (size_t i = column; i-- > 0;) {
        auto next = others.findBetween(row.front(), 1, edge[i], side);
        if (!next) return false;
        row.push_front(std::move(*next));
    }
    for (size_t i = column + 1; i < edge.size(); ++i) {
        auto next = others.findBetween(row.back(), 3, edge[i], side);
        if (!next) return false;
        row.push_back(std::move(*next));
    }
    for (size_t i = 0; i < row.size(); ++i) {
        const Member& neighbour = edge[i];
        const int count = countsOf(isStart(side) ? row[i] : neighbour).v;
        row[i].first = {neighbour.first.u, neighbour.first.v + (isStart(side) ? 1 - count : count - 1)};
    }
    const Row& added =
        isStart(side) ? m_rows.emplace_front(std::move(row)) : m_rows.emplace_back(std::move(row));
    for (const Member& each : added) enter(each);
    return true;
}

bool AdjacentSurfaceGroup::addColumn(const DagNodeInstance& surface, int side, const ShownShapes* scene) {
    const auto edgeOf = [&](size_t row) -> const Member& {
        return isStart(side) ? m_rows[row].front() : m_rows[row].back();
    };
    std::optional<Member> member;
    size_t row = 0;
    while (row < m_rows.size() && !(member = placed(surface, edgeOf(row), side))) ++row;
    if (!member) return false;

    Row column{*member};
    Completion others(scene, [&](const DagNodeInstance& other) {
        return find(other) || std::ranges::any_of(column, [&](const Member& m) { return m.object == other; });
    });
    for (size_t i = row; i-- > 0;) {
        auto next = others.findBetween(edgeOf(i), side, column.front(), 0);
        if (!next) return false;
        column.push_front(std::move(*next));
    }
    for (size_t i = row + 1; i < m_rows.size(); ++i) {
        auto next = others.findBetween(edgeOf(i), side, column.back(), 2);
        if (!next) return false;
        column.push_back(std::move(*next));
    }
    for (size_t i = 0; i < m_rows.size(); ++i) {
        const Member& neighbour = edgeOf(i);
        const int count = countsOf(isStart(side) ? column[i] : neighbour).u;
        column[i].first = {neighbour.first.u + (isStart(side) ? 1 - count : count - 1), neighbour.first.v};
        enter(isStart(side) ? m_rows[i].emplace_front(std::move(column[i]))
                            : m_rows[i].emplace_back(std::move(column[i])));
    }
    return true;
}

}  // namespace qxDMD
