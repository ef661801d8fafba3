#include "construction/points/points_on_meshes.h"

#include <algorithm>
#include <cfloat>

#include "geometry/meshes/meshes.h"
#include "meshes/mesh_cache.h"
#include "scene/shapes/polysets.h"

using qxLinear::Vector;

namespace qxDMD {

MeshPoint::MeshPoint(const DagNodeInstance& instance, const qxGeom::MeshCoordinate& place, bool undoable)
    : PlacedPoint({}, instance, undoable) {
    startAt(placeOf(place));
    placeChanged();
}
MeshPoint::MeshPoint(const DagNodeInstance& instance, const qxLinear::Point& position, bool undoable)
    : PlacedPoint({}, instance, undoable) {
    startAt(nearestTo(position));
    placeChanged();
}

const qxGeom::CompactMesh* MeshPoint::mesh() const {
    const MO_Mesh* shown = DAG_get_mesh(instance().node());
    return shown ? &shown->mesh : nullptr;
}

MeshPlace MeshPoint::placeOf(const qxGeom::MeshCoordinate& coordinate) const {
    MeshPlace place;
    place.triangle = coordinate.triangle;
    std::ranges::copy(coordinate.weights, place.weights);
    if (!mesh()) return place;
    place.triangleCount = mesh()->triangles.size();
    place.vertexCount = mesh()->vertices.size();
    if (place.triangle >= 0 && static_cast<size_t>(place.triangle) < place.triangleCount)
        place.corners = mesh()->triangles[place.triangle];
    return place;
}

/// The one that it has, where the mesh has nothing to offer.
MeshPlace MeshPoint::nearestTo(const qxLinear::Point& position) const {
    if (!mesh()) return place();
    const qxLinear::Point local = position * instance().inverseWorldMatrix();
    qxGeom::MeshCoordinate nearest;
    const auto octree = qxGeom::MeshCache::instance().getOctree(*mesh());
    return meshClosestPoint(*mesh(), *octree, local.data(), DBL_MAX, nearest) ? placeOf(nearest) : place();
}

std::optional<GroundedPoint::Spot> MeshPoint::evaluate() const {
    if (!mesh() || triangle() < 0 || static_cast<size_t>(triangle()) >= mesh()->triangles.size())
        return std::nullopt;
    Vector corners[3], sum;
    for (int i = 0; i < 3; ++i) {
        const qxGeom::Float3& vertex = mesh()->vertices[mesh()->triangles[triangle()][i]];
        corners[i] = Vector(vertex[0], vertex[1], vertex[2]);
        sum += corners[i] * weights()[i];
    }
    const qxLinear::Normal normal(cross(corners[2] - corners[1], corners[0] - corners[1]));
    const qxLinear::AffineMatrix toWorld = instance().worldMatrix();
    return Spot{qxLinear::Point(sum) * toWorld, normal * toWorld.normalMatrix()};
}

void MeshPoint::follow() {
    if (!mesh()) return;
    const MeshPlace same = placeOf({triangle(), {weights()[0], weights()[1], weights()[2]}});
    if (same != place()) followTo(nearestTo(position()));
    placeChanged();
}

}  // namespace qxDMD
