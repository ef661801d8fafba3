// The node of an IK handle: what users move to bring a chain of joints along.
#pragma once
#include "vorel/VoDagNode.h"

class VOREL_API VoIKHandleNode : public VoDagNode {
 public:
    ~VoIKHandleNode() override;
    VoObjectType type() const override;
    VoObject* copyWrapper() const override;

    /// A new wrapper, for the caller to delete.
    VoIKHandle* IKHandle() const;
    /// The same, and the node's own transform is put in front of `tm`.
    VoIKHandle* IKHandle(VoTM& tm) const;

 protected:
    VoIKHandleNode();
    friend class VoFriend;
};
