// One thing that was picked in the model: a node, or a part of what a node shows. A value, to compare, to sort and to keep.
#pragma once
#include <cstdint>
#include <optional>

#include "nurbs/fwd.h"
#include "scene/item_kinds.h"
#include "scene/places/instance.h"

struct MO_Curve_on_Surface;
struct PickRecord;
struct VO_Displayable;
class MoContact;
class XSection;

namespace qxDMD {

/// It owns none of the records it names, and goes stale with them.
class PickItem {
 public:
    /// The kinds that have a constructor of their own.
    enum Kind : int32_t {
        Nothing = ITEM_NONE,
        Node = ITEM_NODE,
        Curve = DAG_CURVE,  ///< as a whole: the object is its first control node
        EditPoint = ITEM_CURVE_EDIT_POINT,
        CurveCV = ITEM_CURVE_CV,
        SurfaceCV = ITEM_SURFACE_CV,
        Displayable = ITEM_DISPLAYABLE,
        CurveOnSurface = ITEM_CURVE_ON_SURFACE,
        TrimEdge = ITEM_TRIM_EDGE,
        CrossSection = ITEM_CROSS_SECTION,

        // Isoparametric curves, by the control node before them. The lower bits count the steps from there on.
        AtV = ITEM_ISO_ALONG_U,
        AtU = ITEM_ISO_ALONG_V,
    };

    PickItem() = default;
    /// Anything, by its ItemKind. The owner of a node is its group.
    PickItem(int32_t kind, void* object, DagNodeInstance owner)
        : m_object(object), m_kind(kind), m_owner(std::move(owner)) {}
    /// A node; that of a curve stands for the curve.
    explicit PickItem(const DagNodeInstance& node);
    // Parts of what the node shows
    PickItem(const DagNodeInstance& node, zq_cnode* cv, bool asEditPoint = false);
    PickItem(const DagNodeInstance& node, zq_snode* cv);
    PickItem(const DagNodeInstance& node, zq_snode* before, Kind atUOrV, int step);
    PickItem(const DagNodeInstance& node, zq_tedge* edge);
    explicit PickItem(MO_Curve_on_Surface* curve, const Dag_path* path = nullptr);
    /// What a contact touches. Where a trim edge runs along it, that can be told instead: for lines of constant u or v, and
    /// for parts of curves on surface.
    explicit PickItem(const MoContact& contact, bool lineAsEdge = false, bool curveAsEdge = false);
    explicit PickItem(VO_Displayable* displayable);
    explicit PickItem(XSection* section);

    int32_t kind() const { return m_kind; }
    void* object() const { return m_object; }
    /// What carries the object: of a node, the group that it was picked in.
    Dag_node* owner() const { return m_owner.node(); }
    const Dag_path* dagPath() const { return m_owner.path(); }

    /// The picked node, or the one whose part was picked. Null for an empty item.
    Dag_node* dagNode() const;
    DagNodeInstance instance() const { return DagNodeInstance(dagNode(), dagNode() ? dagPath() : nullptr); }
    DagNodeInstance ownerInstance() const;

    /// Of an isoparametric curve: how many steps behind the control node.
    int step() const { return m_kind & (AtU | AtV) ? m_kind & ~(AtU | AtV) : 0; }

    /// As commands keep contacts. Nothing for what is no curve, or has none that can be drawn.
    std::optional<PickRecord> toPickRecord() const;

    // ---- The object as what it is, null when it is something else

    zq_cnode* asCurveCV() const { return as<zq_cnode>(m_kind == CurveCV); }
    /// Also the one before an isoparametric curve.
    zq_snode* asSurfaceControlNode() const;
    MO_Curve_on_Surface* asCurveOnSurface() const;
    zq_tedge* asTrimEdge() const { return as<zq_tedge>(m_kind == TrimEdge); }
    VO_Displayable* asKind72() const { return as<VO_Displayable>(m_kind == Displayable); }
    VO_Displayable* asCurvePoint() const;
    VO_Displayable* asSrfPoint() const;
    VO_Displayable* asCosPoint() const;
    XSection* asCrossSection() const { return as<XSection>(m_kind == CrossSection); }
    // The node, when it shows that
    Dag_node* surfaceNode() const { return instance().isSurface() ? dagNode() : nullptr; }
    Dag_node* meshNode() const { return instance().hasMesh() ? dagNode() : nullptr; }
    Dag_node* shellNode() const { return DAG_get_type(dagNode()) == DAG_SHELL ? dagNode() : nullptr; }

    /// The same thing, reached by the same way.
    bool operator==(const PickItem& other) const;
    /// Things that are picked in one node stand together. Those reached by the first instances come before others.
    bool operator<(const PickItem& other) const;

 private:
    template <class Record>
    Record* as(bool isOne) const {
        return isOne ? static_cast<Record*>(m_object) : nullptr;
    }

    void* m_object = nullptr;
    int32_t m_kind = Nothing;
    DagNodeInstance m_owner;  ///< its path is the one to the picked node
};

}  // namespace qxDMD

/// A new curve node, in no scene yet, with a copy of a picked curve as it lies in the world. It looks like the node of the
/// picked one. Null, with a message, for what is no curve.
Dag_node* MO_duplicate_picked_curve(const qxDMD::PickItem& item);
