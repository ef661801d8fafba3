// The surface that the cells have in common, as triangles.
#pragma once
#include "meshes/scans/cells.h"

namespace qxGeom::scans {

/// Where the surface lies, as seen from a place: on the sphere that best fits the cells around it.
struct Sight {
    bool isFound = false;
    float distance = 0;  ///< above the surface, in cells
    Vector normal;
    float cover = 0;  ///< how much of a disc around the place the surface fills, 0 to 1
};

class Skin {
 public:
    /// Both radii count in cells.
    Skin(Cells& cells, float reach, float hole) : m_cells(cells), m_reach(reach), m_hole(hole) {}

    /// Cells that lie off what their neighbours agree on count for nothing from here on.
    void takeOutStrays();
    void build();
    /// Triangles get one size, and stay on the surface.
    void relax(int passes);
    /// Takes away what lies beyond the border of the scan, and parts of fewer triangles.
    void trim(size_t fewest);

    CompactMesh mesh;

 private:
    struct Corners {
        float distances[kCorners];
        int vertices[kCorners][3];  // on the edges that go up from the corner; -1: none
    };
    struct CornerPlace {
        int block, corner;
    };

    Sight look(const Around& around, const Vector& from) const;
    void findDistances();
    CornerPlace cornerAt(size_t block, int x, int y, int z) const;
    float distanceAt(size_t block, int x, int y, int z) const;
    void makeVertices();
    void makeTriangles();
    void addLoop(const std::vector<int>& vertices, std::vector<Triangle>& triangles) const;
    void settle(const Around& around, const Block& block, int vertex, Vector place);
    Vector vertex(int number) const { return Vector(mesh.vertices[number].data()); }

    Cells& m_cells;
    const float m_reach, m_hole;
    std::vector<Corners> m_corners;  // for each block
    std::vector<int> m_firstVertex;  // of each block, and the number of all
    std::vector<float> m_cover;      // for each vertex, as the next
    std::vector<Vector> m_normals;
};

/// Cuts the mesh where the cover falls below the limit. Vertices close to the cut move onto it: no slivers.
void cutAtBorder(CompactMesh& mesh, const std::vector<float>& cover, float limit);
/// Drops parts of fewer triangles, and vertices without any.
void dropSmallParts(CompactMesh& mesh, size_t fewest);

}  // namespace qxGeom::scans
