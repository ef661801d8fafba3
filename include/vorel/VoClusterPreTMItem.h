// Where a node stood when a cluster came to its vertices: the cluster moves them in that frame. See
// VoDagNode::clusterPreTransformationMatrices.
#pragma once
#include <memory>

#include "vorel/VoCluster.h"
#include "vorel/VoLinkItem.h"
#include "vorel/VoTM.h"

class VOREL_API VoClusterPreTMItem : public VoLinkItem {
 public:
    ~VoClusterPreTMItem() override;

    /// From the node's space to the world, and back.
    const VoTM& preTransformationMatrix() const { return m_matrix; }
    const VoTM& inversePreTransformationMatrix() const { return m_inverse; }
    /// The item's own wrapper.
    VoCluster* cluster() const { return m_cluster.get(); }

    VoClusterPreTMItem* nextItem() const { return static_cast<VoClusterPreTMItem*>(next()); }
    VoClusterPreTMItem* prevItem() const { return static_cast<VoClusterPreTMItem*>(prev()); }

 private:
    friend class VoFriend;
    VoClusterPreTMItem(const double matrix[4][4], const double inverse[4][4], VoCluster* cluster);

    VoTM m_matrix, m_inverse;
    std::unique_ptr<VoCluster> m_cluster;
};
