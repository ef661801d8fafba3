// The triangles of a mesh, sorted by where they are: for questions about places on it.
#pragma once
#include <cstdint>
#include <vector>

#include "meshes/compact_mesh.h"

namespace qxGeom {

/// Cells that fall into up to eight smaller ones. MeshCache keeps one for each mesh that is asked about.
class Octree {
 public:
    /// Triangles without a place in space are left out.
    explicit Octree(const CompactMesh& mesh);

    struct Cell {
        Float3 min, max;    ///< around all that is in it
        int32_t first = 0;  ///< of its triangles, or of its smaller cells
        int32_t count = 0;
        bool isLeaf = true;
    };
    /// The first one holds everything. None for a mesh without triangles.
    const std::vector<Cell>& cells() const { return m_cells; }
    const std::vector<int32_t>& triangles() const { return m_triangles; }
    size_t sizeInBytes() const;

 private:
    struct Builder;

    std::vector<Cell> m_cells;
    std::vector<int32_t> m_triangles;
};

/// The place of a triangle that is nearest to a point. All are given relative to the first corner.
struct TrianglePlace {
    double weights[3];  ///< of the corners; their sum is 1
    double distance2;   ///< the square of how far it is
};
TrianglePlace nearestOnTriangle(const double* secondCorner, const double* thirdCorner, const double* point);

/// A place on a mesh.
struct MeshCoordinate {
    int32_t triangle = -1;
    double weights[3] = {};  ///< of the triangle's corners; their sum is 1
    double point[3] = {};
    double distance = 0;  ///< from what was asked for
};

/// The place that is nearest to a point. False when none is within the distance.
bool meshClosestPoint(const CompactMesh& mesh, const Octree& octree, const double* point, double maxDistance,
                      MeshCoordinate& nearest);

}  // namespace qxGeom
