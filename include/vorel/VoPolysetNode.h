// A node of the scene that shows polygons.
#pragma once
#include "vorel/VoDagNode.h"

class VOREL_API VoPolysetNode : public VoDagNode {
 public:
    VoPolysetNode();
    ~VoPolysetNode() override;

    VoObjectType type() const override;
    VoObject* copyWrapper() const override;

    /// New wrappers, for the caller to delete. Null when the node is gone or shows a mesh.
    VoPolyset* polyset() const;
    /// The same, and the node's own transform is put in front of `tm`.
    VoPolyset* polyset(VoTM& tm) const;

    /// Makes a mesh of the polygons, in their place; they can be had back by undo. Null when there are none.
    VoMeshNode* convertToMesh() const;
};
