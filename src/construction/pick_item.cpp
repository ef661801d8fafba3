/*
 * Identifies one picked thing by an object pointer, a kind that tells what the pointer is, and the
 * instance that owns it. The constructors set these three, the accessors cast the pointer back
 * only if the kind fits, and the comparisons go by all three.
 */
#include "construction/pick_item.h"

#include <tuple>

#include "nurbs/records.h"
#include "scene/geometry.h"
#include "scene/surface_curves.h"

namespace qxDMD {

PickItem::PickItem(const DagNodeInstance& node) {
    if (!node.isValid()) return;
    // A curve is known by the first node of its spline and owned by its own node, where other
    // nodes are owned by their parent. The kind is set last because the assignment overwrites it
    // with that of a CV.
    if (node.type() == DAG_CURVE) {
        *this = PickItem(node, startt_node(DAG_get_zq_spline(node.node())));
        m_kind = Curve;
        return;
    }
    m_object = node.node();
    m_kind = Node;
    m_owner = DagNodeInstance(node.parentNode(), node.path());
}

PickItem::PickItem(const DagNodeInstance& node, zq_cnode* cv, bool asEditPoint)
    : m_object(cv), m_kind(asEditPoint ? EditPoint : CurveCV), m_owner(node) {}
PickItem::PickItem(const DagNodeInstance& node, zq_snode* cv)
    : m_object(cv), m_kind(SurfaceCV), m_owner(node) {}
// m_kind becomes the flag plus the step, so asSurfaceControlNode needs a mask: equality would miss
// any step but 0.
PickItem::PickItem(const DagNodeInstance& node, zq_snode* before, Kind atUOrV, int step)
    : m_object(before), m_kind(atUOrV + step), m_owner(node) {}
PickItem::PickItem(const DagNodeInstance& node, zq_tedge* edge)
    : m_object(edge), m_kind(TrimEdge), m_owner(node) {}
PickItem::PickItem(MO_Curve_on_Surface* curve, const Dag_path* path)
    : m_object(curve), m_kind(CurveOnSurface), m_owner(curve ? curve->surfaceNode : nullptr, path) {}

Dag_node* PickItem::dagNode() const {
    if (!m_object) return nullptr;
    return m_kind == Node ? static_cast<Dag_node*>(m_object) : owner();
}

DagNodeInstance PickItem::ownerInstance() const {
    if (MO_dag_path_is_empty(dagPath()) || MO_dag_path_last(dagPath()) != owner()) return m_owner;
    // With owner B, the path A, B becomes A. The copy is cut, so the item keeps its own path.
    auto path = MO_dag_path_copy(dagPath());  // the path leads to the owner, and doesn't name it
    path->nodes.pop_back();
    return DagNodeInstance(owner(), std::move(path));
}

zq_snode* PickItem::asSurfaceControlNode() const {
    return as<zq_snode>(m_kind == SurfaceCV || (m_kind & (AtU | AtV)));
}
MO_Curve_on_Surface* PickItem::asCurveOnSurface() const {
    return as<MO_Curve_on_Surface>(m_kind == CurveOnSurface);
}

bool PickItem::operator==(const PickItem& other) const {
    return m_object == other.m_object && m_kind == other.m_kind && m_owner == other.m_owner;
}
bool PickItem::operator<(const PickItem& other) const {
    const auto place = [](const PickItem& item) {
        return std::tuple(reinterpret_cast<uintptr_t>(item.owner()),
                          reinterpret_cast<uintptr_t>(item.m_object), item.m_kind);
    };
    if (place(*this) != place(other)) return place(*this) < place(other);
    const bool isFirst = MO_dag_path_is_empty(dagPath()),
               isOtherFirst = MO_dag_path_is_empty(other.dagPath());
    // An empty path comes before any other. Two empty ones give false both ways, as a strict order
    // needs.
    if (isFirst || isOtherFirst) return isFirst && !isOtherFirst;
    return MO_dag_path_less(dagPath(), other.dagPath());
}

}  // namespace qxDMD
