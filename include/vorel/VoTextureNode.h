// The node that places a texture in space.
#pragma once
#include "vorel/VoDagNode.h"

class VOREL_API VoTextureNode : public VoDagNode {
 public:
    VoObjectType type() const override;
    VoObject* copyWrapper() const override;
    /// Deletes the texture, with which the node goes.
    VoStatusCode deleteObject() override;
    bool isInstanceable() const override;

    /// A new wrapper, for the caller to delete.
    VoTexture* texture() const;
    /// The same for walks that collect the way to the world: the node's own transform is put in front of the matrix.
    VoTexture* texture(VoTM& matrix) const;

 protected:
    VoTextureNode();
    friend class VoFriend;
};
