// One member of a cluster. The wrapper turns invalid when the object leaves the cluster. The percentage by which a control vertex
// follows the cluster can be animated: it is field 0.
#pragma once
#include "vorel/VoAnimatable.h"
#include "vorel/VoObject.h"

class VOREL_API VoClusterMember : public VoObject, public VoAnimatable {
 public:
    ~VoClusterMember() override;
    VoObjectType type() const override;
    VoObject* copyWrapper() const override;

    // New wrappers, for the caller to delete. Null when there is none.

    VoObject* object() const;
    VoCluster* cluster() const;
    VoClusterMember* nextClusterMember() const;
    VoClusterMember* prevClusterMember() const;
    /// Let this wrapper stand for the neighbour instead. kFailure when there is none.
    VoStatusCode nextClusterMemberD();
    VoStatusCode prevClusterMemberD();

    /// Takes the object out of a cluster, this one or another.
    VoStatusCode removeFromCluster(VoCluster* cluster);

 protected:
    VoClusterMember();

 private:
    friend class VoFriend;
    bool extractType(int& kind, void*& record, void*& parent) const override;
};
