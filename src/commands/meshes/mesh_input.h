// What commands about meshes read, and the curves that they lay onto them.
#pragma once
#include <memory>
#include <optional>
#include <span>

#include "base/linear/matrix.h"
#include "meshes/lines.h"
#include "nurbs/build.h"

struct Dag_node;

/// A node's mesh, as it was before cuts that came later: so a cut moves none of the curves that it runs along.
class MeshInput {
 public:
    /// `cuts` is how many there had been when the command first ran; below 0 it does so now.
    MeshInput(const Dag_node* node, int32_t& cuts);

    /// A mesh that no node has.
    MeshInput(std::shared_ptr<const qxGeom::CompactMesh> mesh, const qxLinear::AffineMatrix& toWorld);

    explicit operator bool() const { return m_mesh && m_toMesh; }
    qxGeom::SortedMesh sorted() const { return {*m_mesh, *m_tree}; }
    const qxGeom::CompactMesh& mesh() const { return *m_mesh; }
    const qxGeom::MeshPlaces& places() const;
    const qxLinear::AffineMatrix& toWorld() const { return m_toWorld; }
    const qxLinear::AffineMatrix& toMesh() const { return *m_toMesh; }

    /// The curve's corners, as a polyline that stays close to it, in the mesh's space.
    std::vector<qxLinear::Point> pointsOf(const zq_spline& curveInWorld) const;
    /// Curves in the world, within the tolerance for curves.
    std::vector<ZqOwned<zq_spline>> curvesAlong(std::span<const qxGeom::MeshLine> lines) const;

 private:
    std::shared_ptr<const qxGeom::CompactMesh> m_mesh;
    std::shared_ptr<const qx::BoxTree> m_tree;
    qxLinear::AffineMatrix m_toWorld;
    std::optional<qxLinear::AffineMatrix> m_toMesh;
    mutable std::shared_ptr<const qxGeom::MeshPlaces> m_places;
};

/// A curve near a polyline, smooth but for its corners. Null for points in one place.
ZqOwned<zq_spline> MO_curve_near_points(std::span<const qxLinear::Point> points, double tolerance);
