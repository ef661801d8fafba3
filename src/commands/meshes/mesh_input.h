// What commands about meshes read, and the curves that they lay onto them.
#pragma once
#include <memory>
#include <optional>
#include <span>

#include "base/linear/matrix.h"
#include "commands/input_walks.h"
#include "meshes/lines.h"
#include "nurbs/build.h"

class ReadMesh;

/// A mesh that a command reads as it was when it first ran: cuts that came later move none of the curves that they run along.
struct MeshInput {
    Input<Dag_node*> node;
    std::optional<int32_t> cuts;  ///< how many there had been by then; none before that

    MeshInput() = default;
    MeshInput(Dag_node* mesh) : node(mesh) {}
    operator Dag_node*() const { return node.value; }
    ReadMesh read();

    bool operator==(const MeshInput&) const = default;
    template <class Io>
    void fields(Io& io) {
        io("node", node);
        io("cuts", cuts, OfThisOne);
    }
};

/// What is to be known of a mesh for one run.
class ReadMesh {
 public:
    /// A node's, after its first cuts.
    ReadMesh(const DagNodeInstance& node, int32_t cuts);
    /// A mesh that no node has.
    ReadMesh(std::shared_ptr<const qxGeom::CompactMesh> mesh, const qxLinear::AffineMatrix& toWorld);

    explicit operator bool() const { return m_mesh && m_toMesh; }
    qxGeom::SortedMesh sorted() const { return {*m_mesh, *m_tree}; }
    const qxGeom::CompactMesh& mesh() const { return *m_mesh; }
    const qxGeom::MeshPlaces& places() const;
    const qxLinear::AffineMatrix& toWorld() const { return m_toWorld; }
    const qxLinear::AffineMatrix& toMesh() const { return *m_toMesh; }

    /// The curve's corners, as a polyline that stays within a quarter of the tolerance, in the mesh's space.
    /// Ends within the tolerance become one.
    std::vector<qxLinear::Point> pointsOf(const zq_spline& curveInWorld, double tolerance) const;
    /// Curves in the world.
    std::vector<ZqOwned<zq_spline>> curvesAlong(std::span<const qxGeom::MeshLine> lines,
                                                double tolerance) const;

 private:
    std::shared_ptr<const qxGeom::CompactMesh> m_mesh;
    std::shared_ptr<const qx::BoxTree> m_tree;
    qxLinear::AffineMatrix m_toWorld;
    std::optional<qxLinear::AffineMatrix> m_toMesh;
    mutable std::shared_ptr<const qxGeom::MeshPlaces> m_places;
};

/// A curve near a polyline, smooth but for its corners; its curvature may jump where straight lines meet arcs. Null for points in
/// one place.
ZqOwned<zq_spline> MO_curve_near_points(std::span<const qxLinear::Point> points, double tolerance);
