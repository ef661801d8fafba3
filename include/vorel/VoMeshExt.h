// Meshes in place of many surfaces and shells at once, made on all cores.
#pragma once
#include <list>

#include "vorel/VoObject.h"

namespace qxGeom {
struct CompactMesh;
}

class VOREL_API VoMeshExt {
 public:
    VoMeshExt() = delete;

    /// A new mesh node for each surface and shell, at the top level where they are in the world, on the layer when one is
    /// given. Other nodes are passed over. Tolerance 0 takes the usual one. The type and `useExisting` have no effect.
    static void createMeshFromNurbs(std::list<VoDagNode*>& nodes, int type, double tolerance, VoLayer* layer,
                                    bool useExisting, bool tessellateShells);
    /// A new node with one compact mesh of all surfaces and shells that can be seen, wherever they appear. They stay.
    static void optimizeForDraw();
    /// The triangles themselves, for code inside the library. Empty for a node that is gone.
    static const qxGeom::CompactMesh& getCompactMesh(const VoMeshNode* node);
};
