// The group node that carries a subdivision body.
#pragma once
#include "vorel/VoDagNode.h"

class VoSubdiv;

class VOREL_API VoSubdivNode : public VoDagNode {
 public:
    ~VoSubdivNode() override;

    /// kGroupNodeType.
    VoObjectType type() const override;
    VoObject* copyWrapper() const override;

    /// A new wrapper, for the caller to delete. Null for a node without a body.
    VoSubdiv* subdiv() const;

 protected:
    VoSubdivNode();
    friend class VoFriend;
};
