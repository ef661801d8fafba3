// A node of the scene that shows a surface.
#pragma once
#include "vorel/VoDagNode.h"

class VOREL_API VoSurfaceNode : public VoDagNode {
 public:
    /// Stands for nothing yet.
    VoSurfaceNode();
    ~VoSurfaceNode() override;

    VoObjectType type() const override;
    VoObject* copyWrapper() const override;

    /// Puts a surface into the scene, on a new node at the top level, which owns it from then on. kInvalidArgument for a
    /// surface that there isn't, kFailure for one that has a node and without a scene.
    VoStatusCode create(VoSurface* surface);

    /// A new wrapper of the surface, for the caller to delete. Null when the node is gone.
    VoSurface* surface() const;
    /// The same, and the node's own transform is put in front of `tm`, which leads from the node's group to where the
    /// caller wants to see the surface.
    VoSurface* surface(VoTM& tm) const;

    /// How finely each patch is drawn, from 2 to 64 in both directions. -1 when the node is gone.
    int patchPrecision() const;
    /// Values beyond that become 2 or 64. Invisible nodes keep theirs.
    VoStatusCode setPatchPrecision(int precision);
};
