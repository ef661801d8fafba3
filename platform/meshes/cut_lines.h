// Lines on a mesh as places on its corners, on its sides and inside its triangles: what a cut goes along.
#pragma once
#include <map>
#include <unordered_map>

#include "meshes/cut.h"

namespace qxGeom {

/// A place of a line: on a corner of the mesh, on a side, or inside a triangle.
struct CutNode {
    enum Kind { Corner, Side, Inside } kind;
    int32_t a, b;      ///< the corner twice, the side's lower and higher end, or the triangle
    double share = 0;  ///< from a to b
    std::array<double, 3> weights = {};  ///< in the triangle
    qxLinear::Point at;
    int32_t vertex = -1;
};

/// How near things may be to each other.
struct CutDistances {
    double gap;        ///< vertices no further apart are one
    double tolerance;  ///< places that near to a corner or a side lie on it
    double width;      ///< what is narrower is no piece
};

class CutLines {
 public:
    /// Of a mesh that has one vertex for each place.
    CutLines(const CompactMesh& mesh, const CutDistances& near)
        : m_mesh(mesh), m_around(mesh), m_near(near) {}
    void lay(const MeshLine& line);
    /// Once all lines lie there: triangles with a node on a side are touched as well.
    void finish();

    static uint64_t sideKey(int32_t a, int32_t b) {
        if (a > b) std::swap(a, b);
        return uint64_t(uint32_t(a)) << 32 | uint32_t(b);
    }
    using Piece = std::pair<int32_t, int32_t>;  ///< from node to node
    struct Touched {
        std::vector<int32_t> inside;
        std::vector<Piece> lines;
    };
    std::vector<CutNode> nodes;
    std::unordered_map<uint64_t, std::vector<int32_t>> onSides;  ///< from the lower end to the higher one
    std::map<int32_t, Touched> touched;                          ///< by triangle
    std::vector<Piece> alongSides;
    int32_t gaps = 0;  ///< where a line left the mesh

 private:
    qxLinear::Point placeOf(int32_t vertex) const { return qxLinear::Point(m_mesh.vertices[vertex].data()); }
    bool hasCorner(int32_t triangle, int32_t vertex) const;
    bool liesOn(const CutNode& node, int32_t triangle) const;
    CutNode nodeAt(const MeshCoordinate& place) const;
    void passCorners(std::vector<CutNode>& places) const;
    int32_t triangleUnder(const CutNode& a, const CutNode& b) const;
    int32_t add(const CutNode& node, std::vector<int32_t>& near);
    int32_t add(const CutNode& node);
    void connect(int32_t from, int32_t to);

    const CompactMesh& m_mesh;
    const MeshAdjVertices m_around;
    const CutDistances m_near;
    std::unordered_map<int32_t, std::vector<int32_t>> m_onCorners;
};

}  // namespace qxGeom
