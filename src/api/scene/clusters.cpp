#include "api/scene/clusters.h"

#include <cmath>

#include "animation/clusters/moved_shapes.h"
#include "api/core/guards.h"
#include "api/core/messages/updates.h"
#include "api/scene/walks.h"
#include "scene/edits.h"
#include "scene/leaf_nodes.h"
#include "scene/shapes/vertices.h"
#include "universe/universe.h"
#include "vorel/VoCluster.h"
#include "vorel/VoClusterMember.h"
#include "vorel/VoClusterNode.h"
#include "vorel/VoClusterPreTMItem.h"
#include "vorel/VoList.h"

// ---- Clusters

VoCluster::VoCluster() = default;

VoStatusCode VoCluster::create() {
    Cl_Cluster* cluster = VO_getWorld() ? CL_new_cluster() : nullptr;
    if (!cluster) return kNotCreated;
    setData(cluster);
    return kSuccess;
}

VoObjectType VoCluster::type() const {
    return kClusterType;
}
VoObject* VoCluster::copyWrapper() const {
    return VoFriend::constructCluster(recordOf<Cl_Cluster>(this));
}
VoStatusCode VoCluster::deleteObject() {
    const auto* cluster = recordOf<Cl_Cluster>(this);
    if (!cluster) return kInvalidWrapper;
    DAG_delete_node(cluster->node);
    performUpdate();
    return kSuccess;
}

VoClusterNode* VoCluster::clusterNode() const {
    const auto* cluster = recordOf<Cl_Cluster>(this);
    return cluster ? VoFriend::constructClusterNode(cluster->node) : nullptr;
}

VoStatusCode VoCluster::clusterRestrict(VoClusterRestrict& restriction) const {
    const auto* cluster = recordOf<Cl_Cluster>(this);
    if (!cluster) return kInvalidWrapper;
    restriction = cluster->isExclusive ? kExclusiveCluster : kMultiCluster;
    return kSuccess;
}
VoStatusCode VoCluster::setClusterRestrict(VoClusterRestrict restriction) {
    auto* cluster = recordOf<Cl_Cluster>(this);
    if (!cluster) return kInvalidWrapper;
    if (restriction != kMultiCluster && restriction != kExclusiveCluster) return kInvalidArgument;
    return CL_set_cluster_restrict(cluster, restriction == kExclusiveCluster) ? kSuccess : fail(10005);
}

VoCluster::PercentEffectType VoCluster::percentEffectType() const {
    const auto* cluster = recordOf<Cl_Cluster>(this);
    if (!cluster) return kInvalidEffectType;
    return cluster->scalesJoint ? kJointEffectType : kLeafEffectType;
}
VoStatusCode VoCluster::setPercentEffectType(PercentEffectType type) {
    auto* cluster = recordOf<Cl_Cluster>(this);
    if (!cluster) return kInvalidWrapper;
    if (type != kLeafEffectType && type != kJointEffectType) return kInvalidArgument;
    CL_set_scales_joint(cluster, type == kJointEffectType);
    performUpdate();
    return kSuccess;
}
VoStatusCode VoCluster::originalTRS(double translation[3], double rotation[3], double scale[3]) const {
    if (!translation || !rotation || !scale) return kInvalidArgument;
    const auto* cluster = recordOf<Cl_Cluster>(this);
    if (!cluster) return kInvalidWrapper;
    if (!cluster->hasRest) return kFailure;
    std::copy_n(cluster->rest, 3, translation);
    std::copy_n(cluster->rest + 3, 3, rotation);
    std::copy_n(cluster->rest + 6, 3, scale);
    return kSuccess;
}

bool VoCluster::isEmpty() const {
    const auto* cluster = recordOf<Cl_Cluster>(this);
    return !cluster || !cluster->members;
}
int VoCluster::numberOfMembers() const {
    const auto* cluster = recordOf<Cl_Cluster>(this);
    int count = 0;
    for (const auto* each = cluster ? cluster->members : nullptr; each; each = each->next) ++count;
    return count;
}
VoClusterMember* VoCluster::firstMember() const {
    const auto* cluster = recordOf<Cl_Cluster>(this);
    return cluster ? VoFriend::constructClusterMember(cluster->members) : nullptr;
}
VoStatusCode VoCluster::applyIteratorToMembers(VoIterator* iterator, int& result) const {
    if (!recordOf<Cl_Cluster>(this)) return kInvalidWrapper;
    return api::walk(firstMember(), iterator, result,
                     [](const VoClusterMember& member) { return member.nextClusterMember(); });
}

VoCluster* VoCluster::nextCluster() const {
    return VoFriend::constructCluster(CL_next_cluster(recordOf<Cl_Cluster>(this)));
}
VoCluster* VoCluster::prevCluster() const {
    return VoFriend::constructCluster(CL_prev_cluster(recordOf<Cl_Cluster>(this)));
}

namespace {

/// The wrapper stands for the neighbour from now on.
VoStatusCode moveOn(VoObject* wrapper, void* neighbour, int atTheEnd) {
    if (!neighbour) return fail(atTheEnd);
    VoFriend::setDataOf(static_cast<VoHashable*>(wrapper), neighbour);
    return kSuccess;
}

}  // namespace

VoStatusCode VoCluster::nextClusterD() {
    const auto* cluster = recordOf<Cl_Cluster>(this);
    return cluster ? moveOn(this, CL_next_cluster(cluster), 10000) : kInvalidWrapper;
}
VoStatusCode VoCluster::prevClusterD() {
    const auto* cluster = recordOf<Cl_Cluster>(this);
    return cluster ? moveOn(this, CL_prev_cluster(cluster), 10002) : kInvalidWrapper;
}

// ---- Their nodes

VoObjectType VoClusterNode::type() const {
    return kClusterNodeType;
}
VoObject* VoClusterNode::copyWrapper() const {
    return VoFriend::constructClusterNode(recordOf<Dag_node>(this));
}
VoCluster* VoClusterNode::cluster() const {
    return VoFriend::constructCluster(DAG_get_cluster(recordOf<Dag_node>(this)));
}
VoCluster* VoClusterNode::cluster(VoTM& matrix) const {
    VoCluster* found = cluster();
    if (found) affectedTransformationMatrix(matrix, matrix);
    return found;
}

// ---- Members

VoClusterMember::VoClusterMember() = default;
VoClusterMember::~VoClusterMember() = default;

VoObjectType VoClusterMember::type() const {
    return kClusterMemberType;
}
VoObject* VoClusterMember::copyWrapper() const {
    return VoFriend::constructClusterMember(recordOf<Cl_Cluster_node>(this));
}

bool VoClusterMember::extractType(int& kind, void*& record, void*& parent) const {
    auto* member = recordOf<Cl_Cluster_node>(this);
    if (!member) return false;
    kind = ITEM_CLUSTER_PERCENTAGE;
    record = member;
    parent = nullptr;
    return true;
}

VoObject* VoClusterMember::object() const {
    const auto* member = recordOf<Cl_Cluster_node>(this);
    if (!member) return nullptr;
    Dag_node* parent = member->kind == ITEM_NODE ? DAG_get_parent(static_cast<Dag_node*>(member->item))
                                                 : MO_get_item_dag_node(member->kind, member->item);
    return VoFriend::constructVorelObjectParentDagNode(member->kind, member->item, parent);
}
VoCluster* VoClusterMember::cluster() const {
    const auto* member = recordOf<Cl_Cluster_node>(this);
    return member ? VoFriend::constructCluster(member->cluster) : nullptr;
}

VoClusterMember* VoClusterMember::nextClusterMember() const {
    const auto* member = recordOf<Cl_Cluster_node>(this);
    return member ? VoFriend::constructClusterMember(member->next) : nullptr;
}
VoClusterMember* VoClusterMember::prevClusterMember() const {
    const auto* member = recordOf<Cl_Cluster_node>(this);
    return member ? VoFriend::constructClusterMember(member->prev) : nullptr;
}
VoStatusCode VoClusterMember::nextClusterMemberD() {
    const auto* member = recordOf<Cl_Cluster_node>(this);
    return api::moveOn(this, member ? member->next : nullptr);
}
VoStatusCode VoClusterMember::prevClusterMemberD() {
    const auto* member = recordOf<Cl_Cluster_node>(this);
    return api::moveOn(this, member ? member->prev : nullptr);
}

VoStatusCode VoClusterMember::removeFromCluster(VoCluster* wrapper) {
    auto* cluster = recordOf<Cl_Cluster>(wrapper);
    if (!cluster) return kInvalidArgument;
    const auto* member = recordOf<Cl_Cluster_node>(this);
    if (!member) return kInvalidWrapper;
    CL_remove_item_from_cluster(cluster, member->kind, member->item);
    performUpdate();
    return kSuccess;
}

// ---- What can be a member

VoClusterable::~VoClusterable() = default;
bool VoClusterable::extractType(int&, void*&, void*&) const {
    return false;
}

namespace {

/// What a wrapper stands for, as clusters know it.
struct Item {
    explicit Item(const VoClusterable* clusterable) {
        void* parent = nullptr;
        if (!VoFriend::extractType(clusterable, kind, record, parent)) record = nullptr;
    }
    /// The oldest first.
    std::vector<Cl_Cluster*> clusters() const {
        std::vector<Cl_Cluster*> all = CL_clusters_of_item(kind, CL_canonical_item(kind, record));
        return {all.rbegin(), all.rend()};
    }
    /// So many places behind a cluster that holds the item.
    Cl_Cluster* from(const Cl_Cluster* cluster, int step) const {
        const std::vector<Cl_Cluster*> all = clusters();
        const auto place = std::ranges::find(all, cluster);
        const auto other = place - all.begin() + step;
        const bool isThere = place != all.end() && other >= 0 && other < std::ssize(all);
        return isThere ? all[other] : nullptr;
    }

    int kind = ITEM_NONE;
    void* record = nullptr;
};

}  // namespace

VoStatusCode VoClusterable::addToCluster(VoCluster* wrapper, double percent) {
    auto* cluster = recordOf<Cl_Cluster>(wrapper);
    if (!cluster) return kInvalidWrapper;
    const Item item(this);
    if (!item.record) return kFailure;
    if (!std::isfinite(percent)) return kInvalidArgument;
    if (CL_find_member(cluster, item.kind, CL_canonical_item(item.kind, item.record)))
        CL_set_item_percent(cluster, item.kind, item.record, percent);
    else
        CL_add_item_to_cluster(cluster, item.kind, item.record, percent);
    performUpdate();
    return kSuccess;
}
VoStatusCode VoClusterable::removeFromCluster(VoCluster* wrapper) {
    auto* cluster = recordOf<Cl_Cluster>(wrapper);
    if (!cluster) return kInvalidWrapper;
    const Item item(this);
    if (!item.record) return kFailure;
    CL_remove_item_from_cluster(cluster, item.kind, item.record);
    performUpdate();
    return kSuccess;
}
VoStatusCode VoClusterable::removeFromAllClusters() {
    const Item item(this);
    CL_remove_from_all_clusters(item.kind, item.record);
    performUpdate();
    return kSuccess;
}

VoStatusCode VoClusterable::setPercentEffect(VoCluster* wrapper, double percent) {
    auto* cluster = recordOf<Cl_Cluster>(wrapper);
    if (!cluster) return kInvalidWrapper;
    const Item item(this);
    if (!item.record) return kFailure;
    CL_set_item_percent(cluster, item.kind, item.record, percent);
    performUpdate();
    return kSuccess;
}
double VoClusterable::percentEffect(VoCluster* wrapper) const {
    const Item item(this);
    return item.kind == ITEM_NODE
               ? 0
               : CL_get_item_percent(recordOf<Cl_Cluster>(wrapper), item.kind, item.record);
}

VoClusterMember* VoClusterable::isClusterMember(VoCluster* wrapper) const {
    const Item item(this);
    return VoFriend::constructClusterMember(
        CL_find_member(recordOf<Cl_Cluster>(wrapper), item.kind, CL_canonical_item(item.kind, item.record)));
}

VoCluster* VoClusterable::firstCluster() const {
    const std::vector<Cl_Cluster*> clusters = Item(this).clusters();
    return clusters.empty() ? nullptr : VoFriend::constructCluster(clusters.front());
}
VoCluster* VoClusterable::nextCluster(const VoCluster* cluster) const {
    return VoFriend::constructCluster(Item(this).from(recordOf<Cl_Cluster>(cluster), 1));
}
VoCluster* VoClusterable::prevCluster(const VoCluster* cluster) const {
    return VoFriend::constructCluster(Item(this).from(recordOf<Cl_Cluster>(cluster), -1));
}
VoStatusCode VoClusterable::nextClusterD(VoCluster* wrapper) const {
    const auto* cluster = recordOf<Cl_Cluster>(wrapper);
    if (!cluster) return kInvalidArgument;
    const Item item(this);
    return item.record ? moveOn(wrapper, item.from(cluster, 1), 11001) : fail(11000);
}
VoStatusCode VoClusterable::prevClusterD(VoCluster* wrapper) const {
    const auto* cluster = recordOf<Cl_Cluster>(wrapper);
    if (!cluster) return kInvalidArgument;
    const Item item(this);
    return item.record ? moveOn(wrapper, item.from(cluster, -1), 11003) : fail(11002);
}
VoStatusCode VoClusterable::applyIteratorToClusters(VoIterator* iterator, int& result) const {
    if (!iterator) return kInvalidArgument;
    if (!Item(this).record) return kFailure;
    return api::walk(firstCluster(), iterator, result,
                     [this](const VoCluster& cluster) { return nextCluster(&cluster); });
}

// ---- Frames

VoClusterPreTMItem::VoClusterPreTMItem(const double matrix[4][4], const double inverse[4][4],
                                       VoCluster* cluster)
    : m_matrix(matrix), m_inverse(inverse), m_cluster(cluster) {}
VoClusterPreTMItem::~VoClusterPreTMItem() = default;

VoList* api::preTransformsOf(const Dag_node* node) {
    const Cl_Shape* shape = CL_get_shape(node);
    if (!shape) return nullptr;
    std::unique_ptr<VoList> list;
    for (const Cl_Pre_tm& frame : shape->frames) {
        if (!frame.vertices) continue;
        double matrix[4][4], inverse[4][4];
        frame.matrix.get(matrix);
        frame.inverse.get(inverse);
        auto* item = VoFriend::allocate<VoClusterPreTMItem>(matrix, inverse,
                                                            VoFriend::constructCluster(frame.cluster));
        if (!list) list = std::make_unique<VoList>();
        list->append(item);
    }
    return list.release();
}
