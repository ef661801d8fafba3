#include "meshes/texture_places.h"

namespace qxGeom {

Float2 meshTexturePlace(const CompactMesh& mesh, size_t vertex) {
    Float2 place = mesh.uvs[vertex];
    if (!mesh.hasUVRange()) return place;
    for (const size_t k : {0, 1}) {
        // As coarse as the coordinates are, so that those on the edge come out as 0 and 1.
        const auto first = double{float(mesh.uvMin[k])}, width = double{float(mesh.uvMax[k])} - first;
        place[k] = float((place[k] - first) / (width > 0 ? width : 1));
    }
    return place;
}

void meshUseTexturePlaces(CompactMesh& mesh) {
    for (size_t i = 0; i < mesh.uvs.size(); ++i) mesh.uvs[i] = meshTexturePlace(mesh, i);
    mesh.uvMin[0] = mesh.uvMin[1] = 0;
    mesh.uvMax[0] = mesh.uvMax[1] = 1;
}

}  // namespace qxGeom
