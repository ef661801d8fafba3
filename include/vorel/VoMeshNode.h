// A node of the scene that shows a triangle mesh.
#pragma once
#include "vorel/VoDagNode.h"

class VOREL_API VoMeshNode : public VoDagNode {
 public:
    VoMeshNode();
    ~VoMeshNode() override;

    VoObjectType type() const override;
    VoObject* copyWrapper() const override;

    /// New wrappers, for the caller to delete. Null when the node is gone.
    VoMesh* mesh() const;
    /// The mesh as polygons, where it is in the world, on a new node at the top level.
    VoPolysetNode* copyAsPolyset() const;
};
