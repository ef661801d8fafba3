#include "scene/node_object.h"

#include <algorithm>
#include <utility>

#include "scene/contents.h"
#include "scene/copies/copies.h"
#include "scene/edits.h"
#include "scene/node.h"

namespace qxDMD {

namespace {

constexpr bool isGroup(uint32_t type) {
    return type <= DAG_GROUP;
}
constexpr bool isSurface(uint32_t type) {
    return type == DAG_SURFACE || type == DAG_SURFACE_WITH_CURVES || type == DAG_SURFACE_TRIMMED;
}

}  // namespace

// ---- Members

Dag_node* DagNodeInterface::dagNode() const {
    return m_owner ? m_owner->dagNode() : nullptr;
}

void DagNodeInterface::destroy() {
    if (m_owner)
        DAG_delete_node(m_owner->dagNode());
    else
        release();
}

void DagNodeInterface::notifyOthers(void* value) {
    if (m_owner) m_owner->broadcast(this, value);
}

zq_spline* DagCurve::curve() const {
    const Dag_node* node = dagNode();
    return DAG_get_type(node) == DAG_CURVE ? DAG_ss_get_zq_spline(DAG_get_spline_surface(node)) : nullptr;
}

zq_surface* DagSurface::surface() const {
    const Dag_node* node = dagNode();
    return isSurface(DAG_get_type(node)) ? DAG_ss_get_zq_surface(DAG_get_spline_surface(node)) : nullptr;
}

// ---- The view

void DagNode::makeView() {
    const uint32_t type = DAG_get_type(&m_record);
    if (isGroup(type))
        m_view.reset(new DagGroup);
    else if (type == DAG_CURVE)
        m_view.reset(new DagCurve);
    else if (type == DAG_SURFACE)
        m_view.reset(new DagSurface);
    else if (DAG_type_is_camera(type))
        m_view.reset(new DagCamera);
    if (m_view) m_view->setDagNode(this);
}

template <class View>
View* DagNode::viewAs(bool accepted) const {
    return accepted ? dynamic_cast<View*>(view()) : nullptr;
}

DagGroup* DagNode::groupView() const {
    return viewAs<DagGroup>(isGroup(DAG_get_type(&m_record)));
}
DagCurve* DagNode::curveView() const {
    return viewAs<DagCurve>(DAG_get_type(&m_record) == DAG_CURVE);
}
DagSurface* DagNode::surfaceView() const {
    return viewAs<DagSurface>(isSurface(DAG_get_type(&m_record)));
}
DagCamera* DagNode::cameraView() const {
    return viewAs<DagCamera>(DAG_type_is_camera(DAG_get_type(&m_record)));
}

// ---- Attributes

void DagNode::addAttribute(Owned<DagNodeAttribute> attribute) {
    if (!attribute) return;
    attribute->setDagNode(this);
    m_attributes.push_back(std::move(attribute));
}

Owned<DagNodeAttribute> DagNode::removeAttribute(const DagNodeAttribute* attribute) {
    const auto place = [&] {
        return std::ranges::find(m_attributes, attribute, &Owned<DagNodeAttribute>::get);
    };
    if (place() == m_attributes.end()) return nullptr;

    (*place())->aboutToDetach();  // which may change the list
    const auto found = place();
    if (found == m_attributes.end()) return nullptr;
    Owned<DagNodeAttribute> detached = std::move(*found);
    m_attributes.erase(found);
    detached->setDagNode(nullptr);
    return detached;
}

DagNode* DagNode::copy() const {
    return DAG_get_DagNode(DAG_copy_node(&m_record));
}

void DagNode::copyAttributesTo(DagNode& other) const {
    for (size_t i = 0, count = m_attributes.size(); i < count; ++i)
        other.addAttribute(Owned<DagNodeAttribute>(m_attributes[i]->clone(other)));
}

// ---- The node's end, and messages

DagNode::~DagNode() {
    destroyed.send(this);
    m_view.reset();
    for (const bool dependent : {true, false})
        for (size_t i = 0; i < m_attributes.size();) {
            if (dependent && !m_attributes[i]->isDependent())
                ++i;
            else
                removeAttribute(m_attributes[i].get());
        }
}

void DagNode::notifyNodeDeleted() {
    if (m_view) m_view->nodeDeleted();
    for (size_t i = 0; i < m_attributes.size(); ++i) m_attributes[i]->nodeDeleted();
}

void DagNode::broadcast(const DagNodeInterface* sender, void* value) {
    if (m_view && m_view.get() != sender) m_view->notify(value);
    for (size_t i = 0; i < m_attributes.size(); ++i)
        if (m_attributes[i].get() != sender) m_attributes[i]->notify(value);
}

}  // namespace qxDMD

qxDMD::DagNode* DAG_get_DagNode(Dag_node* node) {
    if (node && !node->object) node->object = new qxDMD::DagNode(*node);
    return node ? node->object : nullptr;
}

void DAG_free_DagNode(Dag_node* node) {
    if (!node->object) return;
    node->object->notifyNodeDeleted();
    delete std::exchange(node->object, nullptr);
}
