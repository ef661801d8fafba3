// A cluster: a node that moves what belongs to it. Move the node, and all control vertices in the cluster follow, each by its own
// percentage. VoClusterable puts nodes and control vertices into clusters; a cluster's node can itself be in another one.
//
//     VoCluster nose;
//     nose.create();
//     for (VoCurveCV* vertex : vertices) vertex->addToCluster(&nose, 0.5);
//     const std::unique_ptr<VoClusterNode> node(nose.clusterNode());
//     node->setTranslation(0, -40, 0);  // the vertices move by 20
//
// All of it can be undone.
#pragma once
#include "vorel/VoObject.h"

class VoIterator;

enum VoClusterRestrict : int {
    kMultiCluster = 0,
    kExclusiveCluster = 1,  ///< its members belong to no other cluster
};

class VOREL_API VoCluster : public VoObject {
 public:
    /// What a member's percentage is a part of.
    enum PercentEffectType : int {
        kInvalidEffectType = 0,
        kLeafEffectType = 1,  ///< the cluster node's own transform
        kJointEffectType =
            2,  ///< the transform of the first joint from the node upwards, since the type was set
    };

    /// Stands for nothing yet.
    VoCluster();

    /// Makes a cluster with its node, at the top level of the scene. kNotCreated without a scene.
    VoStatusCode create();
    VoObjectType type() const override;
    /// Deletes the cluster with its node. The members stay, and go back to where they were.
    VoStatusCode deleteObject() override;
    VoObject* copyWrapper() const override;

    VoClusterNode* clusterNode() const;

    VoStatusCode clusterRestrict(VoClusterRestrict& restriction) const;
    /// kFailure where a control vertex that the cluster moves belongs to another one as well.
    VoStatusCode setClusterRestrict(VoClusterRestrict restriction);

    PercentEffectType percentEffectType() const;
    VoStatusCode setPercentEffectType(PercentEffectType type);
    /// What the joint had when the type was set: translation, rotation in degrees and scale. kFailure when it never was.
    VoStatusCode originalTRS(double translation[3], double rotation[3], double scale[3]) const;

    // ---- Members. The wrappers are new ones, for the caller to delete.

    bool isEmpty() const;
    int numberOfMembers() const;
    VoClusterMember* firstMember() const;
    /// `result` is what the iterator answered last.
    VoStatusCode applyIteratorToMembers(VoIterator* iterator, int& result) const;

    // ---- The other clusters of the scene, the newest first

    VoCluster* nextCluster() const;
    VoCluster* prevCluster() const;
    /// Let this wrapper stand for the neighbour instead. kFailure when there is none.
    VoStatusCode nextClusterD();
    VoStatusCode prevClusterD();
};
