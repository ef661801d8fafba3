// The object side of a node: a signal for those who must know when the node goes, a view chosen by the node's type, and
// attributes that other rooms hang on it. It is made when somebody first asks for it and goes when the node is freed; a
// deleted node that undo can bring back keeps it.
#pragma once
#include <memory>
#include <vector>

#include "base/signals.h"
#include "nurbs/fwd.h"

struct Dag_node;

namespace qxDMD {

class DagNode;

/// What views and attributes have in common. An attached one belongs to its node's object.
class DagNodeInterface {
 public:
    DagNodeInterface() = default;
    DagNodeInterface(const DagNodeInterface&) = delete;
    DagNodeInterface& operator=(const DagNodeInterface&) = delete;
    virtual ~DagNodeInterface() = default;

    /// The object disposes of itself.
    virtual void release() { delete this; }
    /// The node is about to be freed.
    virtual void nodeDeleted() {}
    /// A message from another member of the same node.
    virtual void notify(void*) {}

    /// The node it is attached to, or null.
    Dag_node* dagNode() const;
    void setDagNode(DagNode* owner) { m_owner = owner; }

    /// Attached, deletes the whole node, undoably; else the object alone.
    void destroy();
    /// Passes a message to the node's other members.
    void notifyOthers(void* value);

 private:
    DagNode* m_owner = nullptr;
};

/// What other rooms keep with a node, beyond its record.
class DagNodeAttribute : public DagNodeInterface {
 public:
    /// Dependent attributes are parts of others and go before them.
    bool isDependent() const { return m_dependent; }
    void setDependent(bool dependent) { m_dependent = dependent; }

    /// A copy meant for another node, not attached yet; null when the attribute doesn't follow copies.
    virtual DagNodeAttribute* clone(DagNode& to) const = 0;
    /// Called while the attribute is still attached.
    virtual void aboutToDetach() {}

 private:
    bool m_dependent = false;
};

class DagGroup final : public DagNodeInterface {};
class DagCamera final : public DagNodeInterface {};

class DagCurve final : public DagNodeInterface {
 public:
    zq_spline* curve() const;
};

class DagSurface final : public DagNodeInterface {
 public:
    zq_surface* surface() const;
};

struct Release {
    void operator()(DagNodeInterface* member) const { member->release(); }
};
template <class Member>
using Owned = std::unique_ptr<Member, Release>;

class DagNode {
 public:
    explicit DagNode(Dag_node& record) : m_record(record) { makeView(); }
    ~DagNode();
    DagNode(const DagNode&) = delete;
    DagNode& operator=(const DagNode&) = delete;

    Dag_node* dagNode() const { return &m_record; }

    /// The view stays the one that fitted the node's type when the object was made, or null.
    DagNodeInterface* view() const { return m_view.get(); }
    // Null unless the node is still of such a type.
    DagGroup* groupView() const;
    DagCurve* curveView() const;
    DagSurface* surfaceView() const;
    DagCamera* cameraView() const;

    const std::vector<Owned<DagNodeAttribute>>& attributes() const { return m_attributes; }
    void addAttribute(Owned<DagNodeAttribute> attribute);
    /// Detaches the attribute and hands it to the caller; null when it isn't one of this node's.
    Owned<DagNodeAttribute> removeAttribute(const DagNodeAttribute* attribute);
    void copyAttributesTo(DagNode& other) const;
    /// The object of a copy of the node with all that is below it.
    DagNode* copy() const;
    /// The first attribute of a class; null when there is none.
    template <class Attribute>
    Attribute* findAttribute() const {
        for (const auto& each : m_attributes)
            if (auto* found = dynamic_cast<Attribute*>(each.get())) return found;
        return nullptr;
    }

    void notifyNodeDeleted();
    void broadcast(const DagNodeInterface* sender, void* value);

    /// Sent before anything of the object is released.
    qxRTB::Signal<const DagNode*> destroyed;

 private:
    void makeView();
    template <class View>
    View* viewAs(bool accepted) const;

    Dag_node& m_record;
    Owned<DagNodeInterface> m_view;
    std::vector<Owned<DagNodeAttribute>> m_attributes;
};

}  // namespace qxDMD

/// The node's object, made on first use. Null for null.
qxDMD::DagNode* DAG_get_DagNode(Dag_node* node);
/// Ends the node's object, if it has one, before the node itself.
void DAG_free_DagNode(Dag_node* node);
