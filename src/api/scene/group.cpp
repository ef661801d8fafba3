#include "api/core/guards.h"
#include "api/scene/graph.h"
#include "api/scene/walks.h"
#include "scene/node.h"
#include "scene/places/world_matrices.h"
#include "scene/symmetry/symmetry_view.h"
#include "vorel/VoGroupNode.h"
#include "vorel/VoTM.h"

VoStatusCode VoGroupNode::create() {
    return VoDagNode::create() == kSuccess ? kSuccess : kFailure;
}

VoObjectType VoGroupNode::type() const {
    return kGroupNodeType;
}

VoObject* VoGroupNode::copyWrapper() const {
    return VoFriend::constructGroupNode(dagNode());
}

VoDagNode* VoGroupNode::childNode() const {
    return api::seenFrom(MO_symm_first_child(dagNode()));
}

VoDagNode* VoGroupNode::childNode(VoTM& matrix) const {
    VoDagNode* child = childNode();
    if (child) affectedTransformationMatrix(matrix, matrix);
    return child;
}

VoStatusCode VoGroupNode::addChildNode(VoDagNode* child) {
    Dag_node* group = dagNode();
    if (!group) return kInvalidWrapper;
    Dag_node* node = recordOf<Dag_node>(child);
    if (!node) return kInvalidArgument;
    if (child == this) return kFailure;
    if (!child->isInstanceable() && (isInstanced() || isAncestorAnInstance())) return kFailure;
    if (MO_symm_parent(node) == DAG_get_first_instance(group)) return kSuccess;
    const api::PickedMove move(*child);
    return api::moveBelow(group, node) ? kSuccess : kFailure;
}

VoStatusCode VoGroupNode::applyIteratorToChildren(VoIterator* iterator, int& result) const {
    if (!dagNode()) return kInvalidWrapper;
    return api::walkNodes(childNode(), iterator, result);
}

// ---- Instances

bool VoGroupNode::isInstanceNode() const {
    return isInstanced();
}

VoGroupNode* VoGroupNode::nextInstance() const {
    return VoFriend::constructGroupNode(DAG_get_next_instance(dagNode()));
}
VoGroupNode* VoGroupNode::prevInstance() const {
    return VoFriend::constructGroupNode(DAG_get_prev_instance(dagNode()));
}

VoStatusCode VoGroupNode::nextInstanceD() {
    return api::moveOn(this, DAG_get_next_instance(dagNode()));
}
VoStatusCode VoGroupNode::prevInstanceD() {
    return api::moveOn(this, DAG_get_prev_instance(dagNode()));
}
