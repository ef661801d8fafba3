// A triangle mesh in flat arrays, as it is drawn, measured and written to files.
#pragma once
#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "base/fields.h"
#include "base/linear/fwd.h"

namespace qxGeom {

using Float3 = std::array<float, 3>;
using Float2 = std::array<float, 2>;
using Triangle = std::array<int32_t, 3>;

enum class MeshChange {
    Moved,   ///< the vertices lie elsewhere
    Rebuilt  ///< triangles have other vertices, or there are others
};

/// Says in a mesh that MeshCache keeps something about it, and lets that go when the mesh changes or ends. What is kept
/// doesn't go over to copies.
class CacheMark {
 public:
    CacheMark() = default;
    CacheMark(const CacheMark&) {}
    CacheMark(CacheMark&& other) noexcept { other.changed(MeshChange::Rebuilt); }
    CacheMark& operator=(const CacheMark&) { return changed(MeshChange::Rebuilt), *this; }
    CacheMark& operator=(CacheMark&& other) noexcept {
        other.changed(MeshChange::Rebuilt);
        return changed(MeshChange::Rebuilt), *this;
    }
    ~CacheMark() { changed(MeshChange::Rebuilt); }

    void set() const { m_isSet = true; }
    void changed(MeshChange change) {
        if (m_isSet) forget(change);
    }

 private:
    void forget(MeshChange change);

    mutable bool m_isSet = false;
};

/// Triangles run counter-clockwise around their outer side. Normals and texture coordinates are there for every vertex or
/// for none. The functions below tell the cache what they change; whoever changes vertices or triangles by hand calls
/// `cacheMark.changed`.
struct CompactMesh {
    std::vector<Float3> vertices;
    std::vector<Float3> normals;
    std::vector<Float2> uvs;
    std::vector<Triangle> triangles;
    std::vector<Float3> triangleNormals;

    /// What of the texture coordinates counts as 0 to 1. Empty, with the maximum below the minimum, where nobody said.
    double uvMin[2] = {0, 0};
    double uvMax[2] = {-1, -1};

    CacheMark cacheMark;

    bool hasUVRange() const { return uvMin[0] <= uvMax[0] && uvMin[1] <= uvMax[1]; }
    size_t sizeInBytes() const;
};

template <class Io>
void fields(Io& io, CompactMesh& mesh) {
    io("vertices", mesh.vertices);
    io("triangles", mesh.triangles);
    io("normals", mesh.normals);
    io("uvs", mesh.uvs);
    io("triangleNormals", mesh.triangleNormals);
    io("uvMin", mesh.uvMin);
    io("uvMax", mesh.uvMax);
    io("cacheMark", mesh.cacheMark, ByHand);
}

/// Every corner names a vertex, and there are normals and texture coordinates for all or none.
bool meshIsSound(const CompactMesh& mesh);
/// Three numbers each. False, and nothing written, without vertices.
bool meshBoundingBox(const CompactMesh& mesh, double* min, double* max);
/// Of length 1, or 0 for a triangle without an area.
Float3 meshTriNormal(const CompactMesh& mesh, size_t triangle);
double meshLongestEdge(const CompactMesh& mesh);

/// At each vertex the mean of the triangles around it, each by its angle there.
void meshComputeNormals(CompactMesh& mesh);
void meshComputeTriangleNormals(CompactMesh& mesh);
/// Makes the normals that there are 1 long.
void meshNormalize(CompactMesh& mesh);

/// Through a mirroring matrix the triangles turn round, so that their outer side stays outside.
void meshTransform(CompactMesh& mesh, const qxLinear::AffineMatrixFlt& matrix);
void meshReverse(CompactMesh& mesh);
/// Adds another mesh. Where one of them has no normals they are computed; texture coordinates that are missing are 0.
void meshAppend(CompactMesh& mesh, const CompactMesh& other);

// ---- Clean-up

/// Joins vertices that are equal in everything, and drops what no triangle uses and triangles that fall onto a line.
void meshCompact(CompactMesh& mesh);
/// The same for vertices no further apart than the tolerance along any axis. Normals and texture coordinates are lost.
void meshCompact(CompactMesh& mesh, float tolerance);
/// Of triangles with the same three vertices the first stays. Answers how many went.
size_t meshRemoveDuplicateTris(CompactMesh& mesh);

// ---- Checks

bool meshCheckGoodTriangles(const CompactMesh& mesh);  ///< all have three vertices and an area
bool meshCheckManifold(const CompactMesh& mesh);       ///< no edge has more than two triangles
bool meshCheckOriented(const CompactMesh& mesh);       ///< neighbours agree on which side is the outer one
/// Takes out what makes the first two fail where that leaves no hole, and turns triangles to the side of their neighbours.
void meshRepair(CompactMesh& mesh);

/// What these three have found.
class MeshCharacteristics {
 public:
    explicit MeshCharacteristics(const CompactMesh& mesh);
    bool checkGoodTriangles() const { return m_goodTriangles; }
    bool checkManifold() const { return m_manifold; }
    bool checkOriented() const { return m_oriented; }

 private:
    bool m_goodTriangles, m_manifold, m_oriented;
};

// ---- How triangles hang together. MeshCache keeps the answers.

/// For each triangle those across its edges, of which the first leads from corner 0 to corner 1; -1 where there is none, or
/// more than one.
using MeshAdjTris = std::vector<std::array<int32_t, 3>>;
MeshAdjTris meshAdjTris(const CompactMesh& mesh);

/// For each vertex the triangles around it, in no order.
class MeshAdjVertices {
 public:
    explicit MeshAdjVertices(const CompactMesh& mesh);
    std::span<const int32_t> around(int32_t vertex) const {
        return {m_triangles.data() + m_first[vertex], m_triangles.data() + m_first[vertex + 1]};
    }
    size_t sizeInBytes() const { return (m_first.size() + m_triangles.size()) * sizeof(int32_t); }

 private:
    std::vector<int32_t> m_first, m_triangles;
};

/// Closed rings of vertices along the edges that have one triangle, which lies to the left. None for a closed body.
using MeshBoundaries = std::vector<std::vector<int32_t>>;
MeshBoundaries meshBoundaries(const CompactMesh& mesh);

}  // namespace qxGeom
