// Which control vertex is which after an edit.
//
// Wrappers, members of sets, a program's data, clusters, animation and undo all stand by control nodes, and a node stays
// with its vertex. So whoever changes how many control points there are, their order or their knots says what becomes of
// them, and everything else follows from that. This is the one way to say it. An edit can't do without:
//
//     nurbs::editVertices(*surface, {Vertices::Follow, Vertices::Keep}, [&] { return raiseDegree(surface); });
//
// What nodes of the scene show is edited with DAG_edit_zq_spline and DAG_edit_zq_surface, which ask for the same.
#pragma once
#include <memory>
#include <utility>
#include <vector>

#include "nurbs/records.h"

/// What an edit does to the control vertices of a curve, or to the rows of a surface in one direction.
enum class Vertices {
    Keep,     ///< Each keeps its number. Where there are fewer now, the last ones go.
    Reverse,  ///< The last comes first.
    Follow,  ///< The shape is the same or a part of it, with other knots or another degree: vertices stay with the stretch
    ///< that they shape, those of what was cut off go, and new ones come between them.
    Renew,  ///< None has to do with a former one.
};

namespace nurbs {

/// With `Keep`, one vertex or row can be named that goes; those behind it move up.
struct CurveReport {
    Vertices u;
    int gone = -1;
    CurveReport(Vertices along) : u(along) {}  // NOLINT: one word is the whole report
    static CurveReport without(int vertex) {
        CurveReport report(Vertices::Keep);
        report.gone = vertex;
        return report;
    }
};
struct SurfaceReport {
    Vertices u, v;
    int goneU = -1, goneV = -1;
};

template <class Shape>
struct VertexTypes;
template <>
struct VertexTypes<zq_spline> {
    using Node = zq_cnode;
    using Store = zq_cnodes;
    using Report = CurveReport;
};
template <>
struct VertexTypes<zq_surface> {
    using Node = zq_snode;
    using Store = zq_snodes;
    using Report = SurfaceReport;
};

template <class Node>
struct NodePool;

/// The control nodes of a shape's other state, before the edit or after it. Those that only one state has wait here with all
/// that hangs on them while the shape is in the other, and go for good with this object.
template <class Shape>
class OtherNodes {
    using Node = typename VertexTypes<Shape>::Node;

 public:
    /// Both states have the same ones.
    OtherNodes() = default;
    OtherNodes(OtherNodes&&) noexcept = default;
    OtherNodes& operator=(OtherNodes&& other) noexcept {
        std::swap(m_order, other.m_order), std::swap(m_waiting, other.m_waiting);
        std::swap(m_returned, other.m_returned), std::swap(m_pool, other.m_pool);
        std::swap(m_between, other.m_between);
        return *this;
    }
    ~OtherNodes();

    /// Call it when the shape's arrays are in the other state, or when it has taken the place of the other one.
    void exchange(Shape& shape);
    void exchange(Shape& shape, Shape& former);
    /// Tells those who stand by the nodes which have gone and which are back. Call it once the edit is whole.
    void announce();
    /// Two edits in a row become one: these are the nodes before the first, and `next` those before the second, which isn't needed
    /// any more. False, and nothing happens, when somebody took the shape away in between.
    bool goOn(OtherNodes& next);

    bool areTheSame() const { return m_order.empty(); }
    size_t bytes() const { return (m_order.capacity() + m_waiting.capacity()) * sizeof(Node*); }

 private:
    template <class>
    friend class VertexEdit;

    std::vector<Node*> m_order;  ///< empty: the same in both states
    std::vector<Node*> m_waiting, m_returned;
    std::vector<Node*> m_between;  ///< neither state has them, but somebody may still know them
    std::shared_ptr<NodePool<Node>> m_pool;
};

/// Lives as long as an edit. The nodes stand aside meanwhile, so that what the kernel does on the way can't move them. Without
/// a report they return as they were.
template <class Shape>
class VertexEdit {
 public:
    explicit VertexEdit(Shape& shape);
    ~VertexEdit();
    VertexEdit(const VertexEdit&) = delete;
    VertexEdit& operator=(const VertexEdit&) = delete;

    /// `changed` is the shape, or the one that takes its place. An edit that can be undone remembers the nodes even where nobody
    /// has asked for one yet.
    [[nodiscard]] OtherNodes<Shape> report(Shape& changed, typename VertexTypes<Shape>::Report what,
                                           bool remembers);

 private:
    struct Before;
    Shape& m_shape;
    std::unique_ptr<Before> m_before;
};

/// Runs an edit in place, for good, and answers its answer.
template <class Shape, class Edit>
auto editVertices(Shape& shape, typename VertexTypes<Shape>::Report report, Edit edit) {
    VertexEdit<Shape> nodes(shape);
    auto answer = edit();
    nodes.report(shape, report, false).announce();
    return answer;
}

}  // namespace nurbs
