// VoDagNode: its life, name and place in the graph.
#include <cstring>
#include <string_view>

#include "animation/skeletons/chains.h"
#include "animation/skeletons/joints.h"
#include "api/core/guards.h"
#include "api/core/kinds.h"
#include "api/core/messages/updates.h"
#include "api/scene/graph.h"
#include "application/undo.h"
#include "commands/history.h"
#include "display/views/drawable.h"
#include "picking/pick_lists.h"
#include "scene/edits.h"
#include "scene/flags.h"
#include "scene/item_kinds.h"
#include "scene/look/render_info.h"
#include "scene/places/local_axes.h"
#include "scene/symmetry/symmetry_view.h"
#include "scene/walks/named_nodes.h"
#include "universe/names.h"
#include "universe/universe.h"
#include "vorel/VoGroupNode.h"

VoDagNode::VoDagNode() = default;
VoDagNode::~VoDagNode() = default;

Dag_node* VoDagNode::dagNode() const {
    return recordOf<Dag_node>(this);
}

VoStatusCode VoDagNode::create() {
    if (!VO_getWorld()) return api::noScene();
    Dag_node* node = api::showNew(DAG_new_node(nullptr));
    return node && setData(node) ? kSuccess : kNotCreated;
}

VoStatusCode VoDagNode::deleteObject() {
    Dag_node* node = dagNode();
    if (!node) return kInvalidWrapper;
    if (node == VO_getWorld()) return fail(20000);
    // Half of a pair that reflects a shape: without it the other half would show the mirror image alone.
    if (Dag_node* shape = DAG_get_symmetric(node) ? DAG_get_first_child(node) : nullptr) node = shape;
    const qxHearthBase::RecordsStay stay;
    PK_unpick_node(node);
    if (!DI_is_node_drawable(node)) {
        DAG_insert_beside(VO_getWorld(), node);
        return fail(20001);
    }
    DAG_delete_node(node);
    performUpdate();  // what read it may go on with others, or with its next instance
    return kSuccess;
}

VoObjectType VoDagNode::type() const {
    return kDagNodeType;
}

const char* VoDagNode::name() const {
    return DAG_get_name(dagNode());
}

VoStatusCode VoDagNode::setName(const char* name) {
    Dag_node* node = dagNode();
    if (!node) return kInvalidWrapper;
    if (!name) return kInvalidArgument;
    const std::string request = name;  // it may be the node's own
    const qxHearthBase::RecordsStay stay;
    DAG_set_name(node, request.c_str());
    if (DAG_is_deleted(node)) return kInvalidWrapper;  // a handler deleted it
    if (node->name.empty()) return kFailure;
    if (node->name == request) return kSuccess;
    // One that was taken has another number, or its first one, behind what was asked for.
    const size_t wanted =
        Ar_Split_Name(request).hasNumber ? request.rfind(Ar_Name_Separator) : request.size();
    return node->name.starts_with(request.substr(0, wanted)) ? kNameMadeUnique : kFailure;
}

VoObject* VoDagNode::copyWrapper() const {
    return VoFriend::constructNullDagNode(dagNode());
}

bool VoDagNode::isInstanceable() const {
    Dag_node* node = dagNode();
    bool possible = node != nullptr;
    DAG_for_each_below(node,
                       [&](const Dag_node* each) { possible &= !DAG_type_is_single(DAG_get_type(each)); });
    return possible;
}

int VoDagNode::version() const {
    const Dag_node* node = dagNode();
    return node ? static_cast<int>(DAG_get_version(node)) : kInvalidWrapper;
}

bool VoDagNode::extractType(int& kind, void*& record, void*& parent) const {
    Dag_node* node = dagNode();
    if (!node) return false;
    kind = ITEM_NODE;
    record = node;
    parent = DAG_get_parent(node);
    return true;
}

// ---- The graph

VoDagNode* VoDagNode::nextNode() const {
    return api::seenFrom(MO_symm_next_sibling(dagNode()));
}

VoDagNode* VoDagNode::prevNode() const {
    const Dag_node* world = VO_getWorld();
    Dag_node* node = MO_symm_prev_sibling(dagNode());
    for (; node && node != world; node = MO_symm_prev_sibling(node))
        if (DI_is_node_drawable(node))
            if (VoDagNode* wrapper = VoFriend::constructDagNode(node)) return wrapper;
    return nullptr;
}

VoGroupNode* VoDagNode::parentNode() const {
    return VoFriend::constructGroupNode(MO_symm_parent(dagNode()));
}

namespace {

VoDagNode* search(Dag_node* first, const char* name) {
    Dag_node* node = name ? DAG_find_named(first, name) : nullptr;
    const bool isSeen = node && !DAG_get_symmetric(node) && DI_is_node_drawable(node);
    return isSeen ? VoFriend::constructDagNode(node) : nullptr;
}

}  // namespace

VoDagNode* VoDagNode::searchAcross(const char* name) const {
    return search(MO_symm_place(dagNode()), name);
}
VoDagNode* VoDagNode::searchBelow(const char* name) const {
    return search(DAG_get_first_child(dagNode()), name);
}

VoStatusCode VoDagNode::addSiblingNode(VoDagNode* sibling) {
    Dag_node* node = dagNode();
    if (!node) return kInvalidWrapper;
    Dag_node* moved = recordOf<Dag_node>(sibling);
    if (!moved) return kInvalidArgument;
    if (sibling == this) return kFailure;
    if (!sibling->isInstanceable() && isAncestorAnInstance()) return kFailure;
    if (MO_symm_parent(node) == MO_symm_parent(moved)) return kSuccess;
    const api::PickedMove move(*sibling);
    return api::moveBeside(node, moved) ? kSuccess : kFailure;
}

bool VoDagNode::isInstanced() const {
    return DAG_is_instanced(dagNode());
}

bool VoDagNode::isAncestorAnInstance() const {
    for (const Dag_node* group = MO_symm_parent(dagNode()); group; group = group->parent)
        if (DAG_is_instanced(group)) return true;
    return false;
}

bool VoDagNode::isAConstructionPlane() const {
    return DAG_get_disp_const_plane(dagNode());
}

VoJoint* VoDagNode::joint() const {
    Dag_node* node = dagNode();
    return DAG_get_joint_data(node) ? VoFriend::constructJoint(node) : nullptr;
}

VoStatusCode VoDagNode::addJoint() {
    Dag_node* node = dagNode();
    if (!node) return kInvalidWrapper;
    const bool isNew = !AN_get_joint(node);
    if (isNew && DAG_get_xflag_0002(node) && !IK_handles_through(node, IK_SINGLE | IK_SPLINE, 0).empty())
        return fail(20008);
    AN_make_joint(node);
    if (isNew) mo_lcl_axes_reset(dagNode());
    performUpdate(m_immediate, m_pending);                    // others may follow its axes
    return AN_get_joint(dagNode()) ? kSuccess : fail(20009);  // a handler may have deleted it
}
VoStatusCode VoDagNode::removeJoint() {
    Dag_node* node = dagNode();
    if (!node) return kInvalidWrapper;
    AN_remove_joint(node);
    performUpdate(m_immediate, m_pending);
    return kSuccess;
}

VoConstraint* VoDagNode::firstConstraint() const {
    const Dag_node* node = dagNode();
    return node ? VoFriend::constructConstraint(recordKinds.constraintOf(node)) : nullptr;
}
VoList* VoDagNode::clusterPreTransformationMatrices() const {
    const Dag_node* node = dagNode();
    return node && !DAG_is_group_type(node) ? recordKinds.preTransformsOf(node) : nullptr;
}

// ---- Updates

VoStatusCode VoDagNode::doUpdates(bool on) {
    Dag_node* node = dagNode();
    if (!node) return kInvalidWrapper;
    setNodeDoUpdates(node, m_immediate, m_pending, on);
    return kSuccess;
}

VoStatusCode VoDagNode::sendGeometryModifiedMessage() {
    Dag_node* node = dagNode();
    if (!node) return kInvalidWrapper;
    MO_cmd_changes_for_good(node);  // nobody knows what has changed, and whether that is recorded
    performGeometryUpdate(node, m_immediate, m_pending);
    return kSuccess;
}

VoStatusCode VoDagNode::updateDrawInfo() {
    return dagNode() ? kFailure : kInvalidWrapper;
}

void VoDagNode::updatePerform() {
    performNodeUpdate(dagNode(), m_immediate, m_pending);
}
