// One of the nodes that a light has in the scene: for the light itself, for the point that it looks at, and for the one above it.
#pragma once
#include "vorel/VoDagNode.h"

class VOREL_API VoLightNode : public VoDagNode {
 public:
    VoObjectType type() const override;
    /// Deletes the whole light.
    VoStatusCode deleteObject() override;
    VoObject* copyWrapper() const override;

    bool isPositionNode() const;
    bool isLookAtNode() const;
    bool isUpNode() const;

    /// A new wrapper, for the caller to delete; null when there is none. Its class is that of the light's kind.
    VoLight* light() const;
    /// Multiplies the matrix by the node's own.
    VoLight* light(VoTM& tm) const;

 protected:
    VoLightNode();
    friend class VoFriend;
};
