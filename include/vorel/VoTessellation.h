// The triangles of one surface or shell, in the space of its node. VoSurfaceTessellator makes them.
//
// Triangles run counter-clockwise around their outer side. The arrays have one element for each vertex or triangle; they are
// null where there are none, and live as long as the tessellation.
#pragma once
#include <memory>

#include "vorel/export.h"

namespace qxGeom {
struct CompactMesh;
}

class VOREL_API VoTessellation {
 public:
    struct Vertex {
        float x, y, z;
    };
    struct Normal {
        float x, y, z;
    };
    struct UV {
        float u, v;
    };
    struct Triangle {
        int vertices[3];
    };
    struct Line {
        int vertices[2];
    };

    ~VoTessellation();
    VoTessellation(const VoTessellation&) = delete;
    VoTessellation& operator=(const VoTessellation&) = delete;

    int getNumVertices() const;
    const Vertex* getVertices() const;
    const Normal* getNormals() const;
    /// The surface's parameters.
    const UV* getUVs() const;
    int getNumTriangles() const;
    const Triangle* getTriangles() const;
    /// None: surfaces and shells become triangles only.
    int getNumLines() const;
    const Line* getLines() const;
    /// 0, or 1 with nothing written where there are no texture coordinates.
    int getUVRange(UV& min, UV& max) const;

 private:
    friend class VoFriend;
    /// Takes the mesh over.
    explicit VoTessellation(qxGeom::CompactMesh* mesh);

    std::unique_ptr<qxGeom::CompactMesh> m_mesh;
};
