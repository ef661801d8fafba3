// Polygons with any number of corners, which are edited one by one: vertices by number, and for each polygon the numbers
// of its corners in order.
#pragma once
#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "meshes/compact_mesh.h"

struct AR_ObjectInfo;

struct PS_Polyset {
    struct Vertex {
        double position[3] = {};
        float normal[3] = {};
        float st[2] = {};
    };

    PS_Polyset() = default;
    /// Every triangle becomes a polygon. Normals are taken over as they are, the range of texture coordinates becomes 0 to 1.
    explicit PS_Polyset(const qxGeom::CompactMesh& mesh);

    int numVertices() const { return static_cast<int>(m_vertices.size()); }
    int numPolygons() const { return static_cast<int>(m_polygons.size()); }
    /// Null outside 0 to count - 1.
    Vertex* getVertexPtr(int vertex);
    const Vertex* getVertexPtr(int vertex) const;
    /// The vertices at its corners. Empty where there is no such polygon.
    std::span<const int32_t> polygon(int polygon) const;

    /// The number of the new one.
    int newVertex(double x, double y, double z);
    int newPolygon();
    bool appendVertex(int polygon, int vertex);

    // Deleting goes by the numbers as they are before the call; those that there aren't are passed over. The rest move up.
    /// Polygons lose the corner.
    void deleteVertices(std::span<const int> vertices);
    /// Vertices stay.
    void deletePolygons(std::span<const int> polygons);
    void clear();

    /// Joins vertices that are no further apart than this along each axis.
    void mergeVertices(double x, double y, double z);
    /// Each polygon gets vertices of its own.
    void splitVertices();

    /// From the polygons around each vertex. Nothing where the normals are frozen.
    void calcNormals();
    /// As triangles, with normals, and with texture coordinates where there are any. Every polygon is taken as convex.
    qxGeom::CompactMesh toMesh() const;

    bool boundingBox(double* min, double* max) const;
    size_t sizeInBytes() const;

    bool clockwise = true;       ///< how polygons run around their outer side
    bool normalsFrozen = false;  ///< they are not calculated again
    bool hasST = false;
    uint32_t drawModes = 0;
    AR_ObjectInfo* renderInfo = nullptr;

 private:
    /// Its corners lie together in `m_corners`, with room to grow.
    struct Polygon {
        uint32_t first = 0, count = 0, room = 0;
    };

    /// Every corner moves to the vertex that stands for its own; -1 drops it.
    void renumber(std::span<const int32_t> places);
    std::array<double, 3> areaVector(std::span<const int32_t> corners) const;

    std::vector<Vertex> m_vertices;
    std::vector<Polygon> m_polygons;
    std::vector<int32_t> m_corners;
};
