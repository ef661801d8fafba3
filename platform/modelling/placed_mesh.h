// A mesh as it stands in the world, with its octree: for searches that look at few of its triangles.
#pragma once
#include <array>
#include <cmath>

#include "base/linear/matrix.h"
#include "meshes/octree.h"
#include "nurbs/records.h"

namespace qxDGA {

/// Around the box, wherever the matrix takes it.
inline zq_mmbox moved(const zq_mmbox& box, const qxLinear::AffineMatrix& matrix) {
    zq_mmbox result = {};
    for (int c = 0; c < 3; ++c) {
        double middle = matrix[3][c], reach = 0;
        for (int k = 0; k < 3; ++k) {
            middle += 0.5 * (box.min[k] + box.max[k]) * matrix[k][c];
            reach += 0.5 * (box.max[k] - box.min[k]) * std::abs(matrix[k][c]);
        }
        result.min[c] = middle - reach, result.max[c] = middle + reach;
    }
    return result;
}

/// Three corners.
using PlacedTriangle = std::array<std::array<double, 3>, 3>;

class PlacedMesh {
 public:
    PlacedMesh(const qxGeom::CompactMesh& mesh, const qxGeom::Octree& octree,
               const qxLinear::AffineMatrix& toWorld)
        : m_mesh(mesh), m_octree(octree), m_toWorld(toWorld) {}

    /// Around everything. Only a mesh with triangles has one.
    zq_mmbox box() const { return boxOf(m_octree.cells()[0]); }

    /// Shows the triangles in those boxes that the first function lets pass, until the second one answers true.
    template <class Reaches, class Visit>
    void find(Reaches reaches, Visit visit) const {
        find(0, reaches, visit);
    }

 private:
    zq_mmbox boxOf(const qxGeom::Octree::Cell& cell) const {
        return moved({{cell.min[0], cell.min[1], cell.min[2]}, {cell.max[0], cell.max[1], cell.max[2]}},
                     m_toWorld);
    }
    PlacedTriangle placed(int32_t triangle) const {
        PlacedTriangle corners;
        for (int i = 0; i < 3; ++i) {
            const qxGeom::Float3& p = m_mesh.vertices[m_mesh.triangles[triangle][i]];
            const qxLinear::Point at = qxLinear::Point(p[0], p[1], p[2]) * m_toWorld;
            corners[i] = {at[0], at[1], at[2]};
        }
        return corners;
    }

    template <class Reaches, class Visit>
    bool find(int32_t index, Reaches& reaches, Visit& visit) const {
        const qxGeom::Octree::Cell& cell = m_octree.cells()[index];
        if (!reaches(boxOf(cell))) return false;
        for (int32_t i = cell.first; i < cell.first + cell.count; ++i)
            if (cell.isLeaf ? visit(placed(m_octree.triangles()[i])) : find(i, reaches, visit)) return true;
        return false;
    }

    const qxGeom::CompactMesh& m_mesh;
    const qxGeom::Octree& m_octree;
    const qxLinear::AffineMatrix& m_toWorld;
};

}  // namespace qxDGA
