// Places of a mesh that lie under points near it.
#pragma once
#include <optional>
#include <span>

#include "base/linear/shapes.h"
#include "meshes/meeting.h"
#include "meshes/places.h"

namespace qxGeom {

struct Foot {
    MeshCoordinate place;
    qxLinear::Vector normal;   ///< turns evenly, over sharp edges too
    qxLinear::Vector upright;  ///< leads to the point
    bool isBeyond = false;     ///< the mesh ends before its normal leads to the point
};
bool isOverEdge(const Foot& from, const Foot& to);

/// None on a mesh without triangles.
class Feet {
 public:
    Feet(const SortedMesh& mesh, const MeshPlaces& places) : m_mesh(mesh), m_places(places) {}

    /// `upright` and `isBeyond` aren't told.
    std::optional<Foot> nearest(const qxLinear::Point& point) const;
    /// The nearest place of triangles has their normal. The upright one leads to a place nearby.
    std::optional<Foot> underNormal(const qxLinear::Point& point) const;

 private:
    const SortedMesh& m_mesh;
    const MeshPlaces& m_places;
};

/// Of a line that doesn't leave it by more than the tolerance, nor is straight.
std::optional<qxLinear::Plane> planeOf(std::span<const qxLinear::Point> line, double tolerance);

/// A line passes a little above or below a rough mesh, and its nearest places lie to both sides of its plane then: halves that were cut
/// along them couldn't be mirrored and joined. Where the mesh runs along the plane, they stay.
void keepInPlane(const qxLinear::Plane& plane, std::span<Foot> feet);

}  // namespace qxGeom
