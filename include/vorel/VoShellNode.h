// A node of the scene that shows a shell.
#pragma once
#include "vorel/VoDagNode.h"

class VOREL_API VoShellNode : public VoDagNode {
 public:
    ~VoShellNode() override;

    VoObjectType type() const override;
    VoObject* copyWrapper() const override;

    /// A new wrapper, for the caller to delete. Null when the node is gone.
    VoShell* shell() const;
    /// The same, and the node's own transform is put in front of `tm`.
    VoShell* shell(VoTM& tm) const;

 protected:
    friend class VoFriend;
    VoShellNode();
};
