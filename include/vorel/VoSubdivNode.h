// The group node that carries a subdivision body. It can be used as any other group.
#pragma once
#include "vorel/VoGroupNode.h"

class VoSubdiv;

class VOREL_API VoSubdivNode : public VoGroupNode {
 public:
    ~VoSubdivNode() override;

    /// kGroupNodeType: asGroupNodePtr answers it, too.
    VoObjectType type() const override;
    VoObject* copyWrapper() const override;

    /// A new wrapper, for the caller to delete. Null for a node without a body.
    VoSubdiv* subdiv() const;

 protected:
    VoSubdivNode();
    friend class VoFriend;
};
