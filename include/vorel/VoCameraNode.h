// One of the three nodes that a camera has in the scene.
#pragma once
#include "vorel/VoDagNode.h"

class VOREL_API VoCameraNode : public VoDagNode {
 public:
    /// kCameraEyeType, kCameraViewType or kCameraUpType.
    VoObjectType type() const override;
    VoObject* copyWrapper() const override;
    /// Deletes the whole camera.
    VoStatusCode deleteObject() override;
    bool isInstanceable() const override;

    bool isEyeNode() const;
    bool isViewNode() const;
    bool isUpNode() const;

    /// A new wrapper, for the caller to delete; null when there is none. Its class is that of the camera's kind.
    VoCamera* camera() const;
    /// Multiplies the matrix by the node's own.
    VoCamera* camera(VoTM& tm) const;

 protected:
    explicit VoCameraNode(VoObjectType type);
    friend class VoFriend;

 private:
    VoObjectType m_type;
};
