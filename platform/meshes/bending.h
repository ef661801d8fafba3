// How a mesh bends, and the way along where it bends most.
#pragma once
#include "meshes/places.h"

namespace qxGeom {

/// Of a surface of second order through all vertices around one. A ball's bend is one over its radius, seen from outside.
struct MeshBend {
    double most = 0, least = 0;
    /// The directions in which it bends so, of length 1; 0 where nobody can tell.
    qxLinear::Vector mostWay, leastWay;
    qxLinear::Vector normal;
};

class MeshBending {
 public:
    /// What lies within the radius counts: a third to a half of that of the roundings that are looked for. The mesh has to live as
    /// long.
    MeshBending(const CompactMesh& mesh, const MeshPlaces& places, double radius);

    /// At a vertex; of those in one place, at the first.
    MeshBend at(int32_t vertex) const;

    /// From vertex to vertex, rather around a flank than over it: a step costs the less the nearer the bend is to `wanted`. Empty
    /// where there is no way.
    std::vector<qxLinear::Point> wayAlong(int32_t from, int32_t to, double wanted) const;

 private:
    template <class Visit>
    void eachNeighbour(int32_t vertex, const Visit& visit) const;
    qxLinear::Point placeOf(int32_t vertex) const { return qxLinear::Point(m_mesh.vertices[vertex].data()); }

    const CompactMesh m_mesh;  ///< with one vertex for each place
    const MeshPlaces& m_places;
    const MeshAdjVertices m_around;
    const double m_radius;
};

}  // namespace qxGeom
