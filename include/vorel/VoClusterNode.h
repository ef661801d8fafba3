// The node of a cluster: what belongs to the cluster moves with it.
#pragma once
#include "vorel/VoDagNode.h"

class VOREL_API VoClusterNode : public VoDagNode {
 public:
    VoObjectType type() const override;
    VoObject* copyWrapper() const override;

    /// New wrappers, for the caller to delete. Null when the node is gone.
    VoCluster* cluster() const;
    /// The same for walks that collect the way to the world: the node's own transform is put in front of the matrix.
    VoCluster* cluster(VoTM& matrix) const;
};
