// Skins: which clusters tie geometry to the joints of a skeleton, and which of them let it bulge there. The numbers beside them
// belong to whoever bends the skin; they are kept, copied to files and handed back.
#pragma once
#include <array>
#include <memory>
#include <unordered_set>
#include <vector>

#include "animation/clusters/clusters.h"
#include "base/linear/matrix.h"

/// A cluster whose node hangs below a joint.
struct DF_JointCluster {
    Cl_Cluster* cluster = nullptr;
    std::vector<Cl_Cluster*> bulges = {};
    qxLinear::ProjMatrix matrix = {};
    std::array<std::array<double, 3>, 4> triples = {{{0, 0, 0}, {0, 0, 0}, {0, 0, 0}, {1, 1, 1}}};
};

struct DF_Attachment {
    std::vector<DF_JointCluster> joints;
};

/// What a universe keeps.
class AttachmentList {
 public:
    /// None names a cluster that is freed.
    std::vector<std::unique_ptr<DF_Attachment>>& all();
    void forget(const Cl_Cluster* cluster);

 private:
    std::vector<std::unique_ptr<DF_Attachment>> m_all;
    std::unordered_set<const Cl_Cluster*> m_freed;  ///< taken out together: a scene can lose many at once
};

/// Empty, in the current scene. One whose clusters are all freed goes by itself.
DF_Attachment* DF_new_attachment();
void DF_delete_attachment(DF_Attachment* attachment);

/// False, and nothing happens, without a cluster.
bool DF_add_joint_cluster(DF_Attachment* attachment, const DF_JointCluster& joint);
/// False without an entry for that joint's cluster.
bool DF_add_bulge(DF_Attachment* attachment, Cl_Cluster* bulge, const Cl_Cluster* joint);

/// The entries whose clusters are in the scene, those of higher joints first.
std::vector<const DF_JointCluster*> DF_joint_list(const DF_Attachment* attachment);
/// The first that names the cluster, as a joint's or a bulge.
DF_Attachment* DF_find_attachment_of_cluster(const Cl_Cluster* cluster);
/// The joint, or else the top node, above the first entry's cluster.
Dag_node* DF_root_joint(const DF_Attachment* attachment);
/// The other one's entries come to this one, and it ends.
void DF_merge_attachment(DF_Attachment* attachment, DF_Attachment* other);

/// Takes all members out of the clusters at the joint and so many levels of joints below it, and of their bulges. With `bakes` they stay
/// where they are. Undoable.
void DF_detach_node(const DF_Attachment* attachment, Dag_node* joint, bool bakes, int levels);

/// The cluster is being freed.
void DF_forget_cluster(const Cl_Cluster* cluster);
