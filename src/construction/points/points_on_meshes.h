// Bases of construction points that lie on meshes.
#pragma once
#include "construction/points/points_on_nodes.h"
#include "meshes/closest.h"

struct MO_Mesh;

namespace qxDMD {

/// A place on a triangle, and the mesh that had it.
struct MeshPlace {
    int32_t triangle = 0;
    double weights[3] = {1, 0, 0};  ///< of the triangle's corners
    qxGeom::Triangle corners = {};
    size_t triangleCount = 0, vertexCount = 0;

    bool operator==(const MeshPlace&) const = default;
};

/// It stays on its triangle while vertices are moved. When the mesh gets other triangles, it goes to the nearest place.
class MeshPoint final : public PlacedPoint<MeshPlace, GroundedPoint> {
 public:
    explicit MeshPoint(const DagNodeInstance& instance, const qxGeom::MeshCoordinate& place,
                       bool undoable = true);
    /// Next to a point of the world.
    MeshPoint(const DagNodeInstance& instance, const qxLinear::Point& position, bool undoable = true);

    bool isValid() const override { return mesh() != nullptr; }
    int triangle() const { return place().triangle; }
    const double* weights() const { return place().weights; }
    void setCoordinate(const qxGeom::MeshCoordinate& coordinate) { moveTo(placeOf(coordinate)); }
    /// Out of the mesh, where the triangle's corners run counter-clockwise.
    qxLinear::Normal normal() const { return qxLinear::Normal(spot().direction); }
    /// Null where the node shows none.
    const qxGeom::CompactMesh* mesh() const;

 private:
    MeshPlace placeOf(const qxGeom::MeshCoordinate& coordinate) const;
    MeshPlace nearestTo(const qxLinear::Point& position) const;
    std::optional<Spot> evaluate() const override;
    void follow() override;
};

}  // namespace qxDMD
