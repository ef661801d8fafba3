// What can be in clusters: nodes and control vertices. Those that are gone answer kFailure. How a cluster moves them: VoCluster.
#pragma once
#include "vorel/VoStatusCode.h"
#include "vorel/export.h"

class VoCluster;
class VoClusterMember;
class VoIterator;

class VOREL_API VoClusterable {
 public:
    virtual ~VoClusterable();

    /// Answers kSuccess also where the cluster refuses the object: isClusterMember tells. It refuses what it moves already, with a
    /// group or in part, its own node and what holds that, what is made by construction history, and what an exclusive
    /// cluster has. The percentage, 1 for all of it, says how much of the cluster's transform reaches the object's vertices.
    VoStatusCode addToCluster(VoCluster* cluster, double percent);
    /// What the cluster moved goes back to where it was.
    VoStatusCode removeFromCluster(VoCluster* cluster);
    VoStatusCode removeFromAllClusters();

    /// Of a node, for all vertices below it.
    VoStatusCode setPercentEffect(VoCluster* cluster, double percent);
    /// Of a control vertex. Nodes have no percentage of their own: 0.
    double percentEffect(VoCluster* cluster) const;

    // ---- The clusters that the object itself belongs to, the newest last. The wrappers are new ones, for the caller to delete;
    // null when there is none.

    VoClusterMember* isClusterMember(VoCluster* cluster) const;
    VoCluster* firstCluster() const;
    VoCluster* nextCluster(const VoCluster* cluster) const;
    VoCluster* prevCluster(const VoCluster* cluster) const;
    /// Let the wrapper stand for the neighbour instead. kFailure when there is none.
    VoStatusCode nextClusterD(VoCluster* cluster) const;
    VoStatusCode prevClusterD(VoCluster* cluster) const;
    /// `result` is what the iterator answered last.
    VoStatusCode applyIteratorToClusters(VoIterator* iterator, int& result) const;

 protected:
    VoClusterable() = default;

 private:
    friend class VoFriend;
    /// The kind number of picked items, the record and its parent; false for an object that there isn't any more.
    virtual bool extractType(int& kind, void*& record, void*& parent) const;
};
