/*
 * Keeps, for the current scene, the records that tie clusters to joints, and answers which joint
 * stands highest, which record names a cluster and which clusters hang at or below a joint. Freed
 * clusters are only noted by address; the next call of all() strikes them from the records
 * together. Code that reads an entry's cluster therefore has to come after such a call, and
 * pointers from DF_joint_list last only until entries are added or struck out.
 */
#include "animation/clusters/attachments.h"

#include <algorithm>

#include "files/scenes/merge.h"
#include "scene/flags.h"
#include "system/nesting.h"
#include "universe/universe.h"

namespace {

std::vector<std::unique_ptr<DF_Attachment>>& all() {
    // Stands in where there is no AttachmentList, so that loops over the result simply find
    // nothing.
    static std::vector<std::unique_ptr<DF_Attachment>> none;
    AttachmentList* list = VO_getDeformAttachments();
    return list ? list->all() : none;
}

/// How many nodes lead from the joint above the cluster to the top.
int depthOf(const DF_JointCluster* entry) {
    int depth = 0;
    for (const Dag_node* node = CL_joint_of(entry->cluster); node; node = node->parent) ++depth;
    return depth;
}

/// How many joints lie between the cluster and the joint; -1 when it doesn't hang there.
int levelsBelow(const Cl_Cluster* cluster, const Dag_node* joint) {
    // Starts at -1 so that the joint itself doesn't count: a cluster right below it gives -1 + 1 =
    // 0, one with another joint between gives 1. The maximum below is for a `joint` that is an
    // ordinary node, where the sum can still be -1.
    int levels = -1;
    for (const Dag_node* node = cluster->node; node; node = node->parent) {
        levels += DAG_get_joint(node);
        if (node == joint) return std::max(levels, 0);
    }
    return -1;
}

// Takes the first member until none is left. A refused removal ends the loop, which would
// otherwise meet the same member for ever.
void empty(Cl_Cluster* cluster, bool bakes) {
    while (const Cl_Cluster_node* member = cluster->members)
        if (!CL_remove_item_from_cluster(cluster, member->kind, member->item, bakes)) return;
}

}  // namespace

DF_Attachment* DF_new_attachment() {
    // Here all() strikes out before the new record is added. Striking out also drops records
    // without entries, so give a new one its first joint before another cluster is freed.
    return VO_getDeformAttachments() ? all().emplace_back(std::make_unique<DF_Attachment>()).get() : nullptr;
}

void DF_delete_attachment(DF_Attachment* attachment) {
    std::erase_if(all(), [=](const auto& each) { return each.get() == attachment; });
}

bool DF_add_joint_cluster(DF_Attachment* attachment, const DF_JointCluster& joint) {
    if (!attachment || !joint.cluster) return false;
    all();  // nothing freed stands there any more, whose address the cluster may have
    attachment->joints.push_back(joint);
    return true;
}

bool DF_add_bulge(DF_Attachment* attachment, Cl_Cluster* bulge, const Cl_Cluster* joint) {
    if (!attachment || !bulge || !joint) return false;
    // Before the search, or the entry of a freed cluster could match a new one at the same
    // address.
    all();
    const auto entry = std::ranges::find(attachment->joints, joint, &DF_JointCluster::cluster);
    if (entry == attachment->joints.end()) return false;
    entry->bulges.push_back(bulge);
    return true;
}

std::vector<const DF_JointCluster*> DF_joint_list(const DF_Attachment* attachment) {
    std::vector<const DF_JointCluster*> entries;
    if (!attachment) return entries;
    all();
    for (const DF_JointCluster& entry : attachment->joints)
        if (entry.cluster->isListed) entries.push_back(&entry);
    // Stable, so entries at equal depth stay in the order in which they were added.
    std::ranges::stable_sort(entries, {}, depthOf);
    return entries;
}

DF_Attachment* DF_find_attachment_of_cluster(const Cl_Cluster* cluster) {
    const auto names = [=](const DF_JointCluster& entry) {
        return entry.cluster == cluster || std::ranges::find(entry.bulges, cluster) != entry.bulges.end();
    };
    for (const auto& attachment : all())
        if (cluster && std::ranges::any_of(attachment->joints, names)) return attachment.get();
    return nullptr;
}

Dag_node* DF_root_joint(const DF_Attachment* attachment) {
    const auto entries = DF_joint_list(attachment);
    if (entries.empty()) return nullptr;
    Dag_node* joint = CL_joint_of(entries.front()->cluster);
    // A cluster without a joint above it has depth 0 and sorts first; then the top node stands in.
    return joint ? joint : DAG_get_root(entries.front()->cluster->node);
}

void DF_merge_attachment(DF_Attachment* attachment, DF_Attachment* other) {
    if (!attachment || !other || attachment == other) return;
    // Before the deletion, which destroys the other record with all that it still holds.
    std::ranges::move(other->joints, std::back_inserter(attachment->joints));
    DF_delete_attachment(other);
}

void DF_detach_node(const DF_Attachment* attachment, Dag_node* joint, bool bakes, int levels) {
    const nesting::Postponed messages;
    for (const DF_JointCluster* entry : DF_joint_list(attachment)) {
        const int level = levelsBelow(entry->cluster, joint);
        // With joints A, B and C in a chain and `levels` 1, detaching at A empties the clusters at
        // A (0) and B (1), but not at C (2).
        if (level < 0 || level > levels) continue;
        for (Cl_Cluster* bulge : entry->bulges) empty(bulge, bakes);
        empty(entry->cluster, bakes);
    }
}

void DF_forget_cluster(const Cl_Cluster* cluster) {
    if (AttachmentList* list = VO_getDeformAttachments()) list->forget(cluster);
}

void AttachmentList::forget(const Cl_Cluster* cluster) {
    // Without records nothing can name the cluster, so there is nothing to note.
    if (!m_all.empty()) m_freed.insert(cluster);
}

std::vector<std::unique_ptr<DF_Attachment>>& AttachmentList::all() {
    if (m_freed.empty()) return m_all;
    // Compares addresses only: these clusters are gone and must not be read.
    const auto isFreed = [this](const Cl_Cluster* cluster) { return m_freed.contains(cluster); };
    for (const auto& attachment : m_all) {
        std::erase_if(attachment->joints,
                      [&](const DF_JointCluster& entry) { return isFreed(entry.cluster); });
        for (DF_JointCluster& entry : attachment->joints) std::erase_if(entry.bulges, isFreed);
    }
    std::erase_if(m_all, [](const auto& attachment) { return attachment->joints.empty(); });
    // A new cluster may get one of these addresses, and its entries must not be struck out later.
    m_freed.clear();
    return m_all;
}

void VO_mergeAttachments(VO_Merge& merge) {
    // Both lists strike out freed clusters before anything moves. An entry that crossed too early
    // would lose its note, which stays with the source.
    if (merge.source.attachments)
        std::ranges::move(merge.source.attachments->all(), std::back_inserter(all()));
}
