// Objects that touch each other, with their control vertices numbered as if they were one object: curves end to end, and
// surfaces edge to edge in a grid. Vertices that lie on each other where two members meet have one index, so that an edit by
// index crosses the joint without a seam.
//
//     qxDMD::AdjacentCurveGroup group(picked);
//     const ShownShapes scene;
//     while (group.addAdjacent(scene, group.AlongU, false)) {}
//     for (int u = 0; u < group.numCVsU(); ++u) use(group.cvWorldPosition({u, 0}));
#pragma once
#include <deque>
#include <optional>
#include <unordered_map>
#include <vector>

#include "construction/contacts/shown_shapes.h"

class ioReadContext;
class ioWriteContext;

namespace qxDMD {

/// It shows the scene as it was when the members came, and follows no later change of their shape.
class AdjacentObjectGroup {
 public:
    enum Kind { Subdivs = 1, Curves = 2, Surfaces = 3 };
    enum Direction { AlongV = 0, AlongU = 1 };

    /// Of a control vertex, from 0. Curves only have a u.
    struct Index {
        int u = 0, v = 0;
        bool operator==(const Index&) const = default;
    };
    struct Member {
        explicit Member(DagNodeInstance member = {}) : object(std::move(member)) {}

        DagNodeInstance object;
        bool swapped = false;               ///< its u runs along the group's v
        bool flipU = false, flipV = false;  ///< what runs along the group's u (v) runs against it
        Index first;                        ///< from an origin of the group's own
    };
    struct Vertex {
        const Member* member;
        Index own;  ///< in the member's geometry
    };

    AdjacentObjectGroup() = default;
    virtual ~AdjacentObjectGroup() = default;
    AdjacentObjectGroup(const AdjacentObjectGroup&) = delete;
    AdjacentObjectGroup& operator=(const AdjacentObjectGroup&) = delete;
    virtual Kind groupKind() const = 0;

    // ---- Members. False, and no change, where an object isn't adjacent, or is a member already.

    virtual bool add(const DagNodeInstance& object) = 0;  ///< wherever it fits
    bool addAt(const DagNodeInstance& object, Direction direction, bool atStart) {
        return insert(object, direction, atStart, nullptr);
    }
    /// The first object that fits there among those that the scene shows. Who adds many looks at the scene once.
    bool addAdjacent(const ShownShapes& scene, Direction direction, bool atStart);
    bool addAdjacentFromWorld(Direction direction, bool atStart) {
        return !m_rows.empty() && addAdjacent(ShownShapes(), direction, atStart);
    }
    void clear();

    size_t numMembers() const;
    const Member* find(const DagNodeInstance& object) const;
    bool containsNode(const Dag_node* node) const { return m_members.contains(node); }

    // ---- Vertices

    int numCVsU() const;
    int numCVsV() const;  ///< 0 for curves
    std::optional<Index> cvIndex(const DagNodeInstance& object, Index own) const;
    /// All that lie on each other there: one, two at a joint, four at a corner.
    std::vector<Vertex> verticesAt(Index index) const;
    std::optional<qxLinear::Point> cvWorldPosition(Index index) const;

    // In files, with the things that hold the group. The members' nodes are written and read before.
    void write(ioWriteContext& io) const;
    void read(ioReadContext& io);

 protected:
    using Row = std::deque<Member>;
    std::deque<Row> m_rows;  ///< of equal length; none is empty

    /// `scene` is null until somebody has looked.
    virtual bool insert(const DagNodeInstance& object, Direction direction, bool atStart,
                        const ShownShapes* scene) = 0;
    /// Where the members end on that side: what is adjacent has an end or a corner at one of these places.
    virtual std::vector<qxLinear::Point> endsAt(Direction direction, bool atStart) const = 0;
    void enter(const Member& member) { m_members.emplace(member.object.node(), &member); }
    virtual bool mayBeMember(const Dag_node* node) const = 0;  ///< by its kind
    static Index countsOf(const Member& member);               ///< of vertices, along the group's directions

 private:
    std::unordered_multimap<const Dag_node*, const Member*> m_members;
};

class AdjacentCurveGroup final : public AdjacentObjectGroup {
 public:
    AdjacentCurveGroup() = default;
    explicit AdjacentCurveGroup(const DagNodeInstance& curve) { add(curve); }
    Kind groupKind() const override { return Curves; }
    bool add(const DagNodeInstance& curve) override;

 private:
    bool insert(const DagNodeInstance& curve, Direction, bool atStart, const ShownShapes*) override;
    std::vector<qxLinear::Point> endsAt(Direction, bool atStart) const override;
    bool mayBeMember(const Dag_node* node) const override;
};

/// Neighbours share whole edges, with as many control vertices on both. It stays a full grid: whoever begins a row or a column
/// is joined by those that complete it, from what the scene shows, or isn't taken.
class AdjacentSurfaceGroup final : public AdjacentObjectGroup {
 public:
    AdjacentSurfaceGroup() = default;
    explicit AdjacentSurfaceGroup(const DagNodeInstance& surface) { add(surface); }
    Kind groupKind() const override { return Surfaces; }
    bool add(const DagNodeInstance& surface) override;

 private:
    bool insert(const DagNodeInstance& surface, Direction direction, bool atStart,
                const ShownShapes* scene) override;
    std::vector<qxLinear::Point> endsAt(Direction direction, bool atStart) const override;
    bool mayBeMember(const Dag_node* node) const override;
    bool addRow(const DagNodeInstance& surface, int side, const ShownShapes* scene);
    bool addColumn(const DagNodeInstance& surface, int side, const ShownShapes* scene);
};

}  // namespace qxDMD
