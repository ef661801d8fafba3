#include "api/scene/graph.h"

#include <vector>

#include "animation/clusters/clusters.h"
#include "api/core/messages/updates.h"
#include "api/scene/walks.h"
#include "application/undo.h"
#include "display/views/drawable.h"
#include "scene/contents_swap.h"
#include "scene/edits.h"
#include "scene/flags.h"
#include "scene/look/display_modes.h"
#include "scene/symmetry/symmetry.h"
#include "scene/symmetry/symmetry_view.h"
#include "system/nesting.h"
#include "universe/universe.h"
#include "vorel/VoDagNode.h"
#include "vorel/VoGroupNode.h"

namespace api {

VoDagNode* seenFrom(Dag_node* node) {
    for (; node; node = MO_symm_next_sibling(node))
        if (DI_is_node_drawable(node))
            if (VoDagNode* wrapper = VoFriend::constructDagNode(node)) return wrapper;
    return nullptr;
}

Dag_node* showNew(Dag_node* node) {
    const qxHearthBase::RecordsStay stay;
    DAG_insert_beside(VO_getWorld(), node);
    return DAG_is_deleted(node) ? nullptr : node;
}

Dag_node* holderOf(Dag_node* node) {
    Dag_node* const child = MO_symm_first_child(node);
    return child && !MO_symm_next_sibling(child) && !DAG_is_group_type(child) ? child : node;
}

Spline_surface* recordIn(Dag_node* node, ZqKind kind) {
    Spline_surface* record = DAG_get_spline_surface(holderOf(node));
    return record && record->geometry && record->geometry->kind == kind ? record : nullptr;
}

Dag_node* newNodeWith(Spline_surface* record, uint32_t type) {
    Dag_node* node = DAG_new_node(nullptr);
    {
        const nesting::Silence silence;  // programs hear of it when it is whole
        DAG_show_record(node, record, type);
        pk_reset_display_toggles(node);
    }
    return showNew(node);
}

VoStatusCode walkNodes(VoDagNode* first, VoIterator* iterator, int& result) {
    return walk(first, iterator, result, [](const VoDagNode& node) { return node.nextNode(); });
}

void walkBranches(VoDagNode* first, const std::function<bool(VoDagNode& node)>& visit) {
    std::vector<Lent<VoDagNode>> ahead;  // of the groups that the walk is in, the next nodes
    ahead.push_back(lend(first));
    while (!ahead.empty()) {
        const Lent<VoDagNode> node = std::move(ahead.back());
        ahead.pop_back();
        if (!node) continue;
        Lent<VoDagNode> next = lend(node->nextNode());
        if (!visit(*node)) return;
        if (VoIsValid(node.get())) next = lend(node->nextNode());  // it may be a new one
        ahead.push_back(std::move(next));
        if (const VoGroupNode* group = node->asGroupNodePtr()) ahead.push_back(lend(group->childNode()));
    }
}

namespace {

Dag_node* placeOf(Dag_node* node) {
    return DAG_get_first_instance(MO_symm_place(node));
}

/// A curve that something runs along: clusters leave it alone.
bool holdsPath(Dag_node* top) {
    bool isFound = false;
    DAG_for_each_below(top, [&](const Dag_node* node) { isFound |= DAG_get_type(node) == DAG_CURVE_2; });
    return isFound;
}

bool move(Dag_node* anchor, Dag_node* node, void (*insert)(Dag_node*, Dag_node*)) {
    Dag_node* moved = placeOf(node);
    if (moved == VO_getWorld()) return false;
    const Dag_node* parent = insert == DAG_insert_below_ichain ? anchor : DAG_get_parent(anchor);
    if (CL_new_hierarchy_causes_cycle(parent, moved)) return false;
    if (CL_first_cluster() && holdsPath(moved) && !CL_clusters_over(parent).empty()) return false;
    const qxHearthBase::RecordsStay stay;
    insert(anchor, moved);
    if (DAG_is_deleted(node) || MO_symm_parent(node) != parent) return false;
    if (const Dag_node* left = MO_symm_wrapper(node)) MO_symm_mirror_transform(left->nextInstance);
    performUpdate();
    return true;
}

}  // namespace

bool moveBelow(Dag_node* group, Dag_node* node) {
    return move(DAG_get_first_instance(group), node, DAG_insert_below_ichain);
}
bool moveBeside(Dag_node* sibling, Dag_node* node) {
    return move(placeOf(sibling), node, DAG_insert_beside_ichain);
}

}  // namespace api
