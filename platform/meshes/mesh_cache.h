// What is costly to find out about a mesh, kept until the mesh changes or the memory is needed. It belongs to the thread that
// edits the model.
#pragma once
#include <memory>

#include "meshes/closest.h"
#include "meshes/compact_mesh.h"
#include "meshes/places.h"

namespace qxGeom {

class MeshCache {
 public:
    static MeshCache& instance();

    // Found out when first asked for. The answers stay good for whoever holds them, but tell of the mesh as it was then.
    std::shared_ptr<const MeshAdjTris> getAdjTris(const CompactMesh& mesh);
    std::shared_ptr<const MeshAdjVertices> getAdjVertices(const CompactMesh& mesh);
    std::shared_ptr<const qx::BoxTree> getOctree(const CompactMesh& mesh);
    std::shared_ptr<const MeshPlaces> getPlaces(const CompactMesh& mesh);
    std::shared_ptr<const MeshCharacteristics> getCharacteristics(const CompactMesh& mesh);
    std::shared_ptr<const MeshBoundaries> getBoundaries(const CompactMesh& mesh);
    double longestEdge(const CompactMesh& mesh);

 private:
    friend class CacheMark;
    class Group;

    MeshCache();
    ~MeshCache();
    std::unique_ptr<Group> m_group;
};

}  // namespace qxGeom
