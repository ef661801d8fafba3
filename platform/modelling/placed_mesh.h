// A mesh as it stands in the world, with its octree: for searches that look at few of its triangles.
#pragma once
#include <array>
#include <cmath>

#include "base/linear/matrix.h"
#include "meshes/closest.h"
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
    PlacedMesh(const qxGeom::CompactMesh& mesh, const qx::BoxTree& octree,
               const qxLinear::AffineMatrix& toWorld)
        : m_mesh(mesh), m_octree(octree), m_toWorld(toWorld) {}

    /// Around everything. Only a mesh with triangles has one.
    zq_mmbox box() const { return boxOf(m_octree.cells()[0].box); }

    /// Shows the triangles in those boxes that the first function lets pass, until the second one answers true.
    template <class Reaches, class Visit>
    void find(Reaches reaches, Visit visit) const {
        m_octree.find([&](const qx::Box& box) { return reaches(boxOf(box)); },
                      [&](int32_t triangle) { return visit(placed(triangle)); });
    }

 private:
    zq_mmbox boxOf(const qx::Box& box) const {
        const qxLinear::Point &min = box.min(), &max = box.max();
        return moved({{min[0], min[1], min[2]}, {max[0], max[1], max[2]}}, m_toWorld);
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

    const qxGeom::CompactMesh& m_mesh;
    const qx::BoxTree& m_octree;
    const qxLinear::AffineMatrix& m_toWorld;
};

}  // namespace qxDGA
