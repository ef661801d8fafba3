/*
 * Checks, measures and changes triangle meshes held in flat arrays. The measures and normals rest
 * on two helpers: one gives a triangle's cross product, whose length is twice the area, and the
 * other scales a vector to length 1. Functions that alter vertices or triangles also report to the
 * mesh's cache mark, as moved where the triangles keep their vertices and as rebuilt otherwise.
 * Appending uses the normal functions to fill what one mesh lacks, and has to do so before its
 * arrays grow.
 */
#include "meshes/compact_mesh.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "base/linear/matrix.h"
#include "meshes/texture_places.h"

using qxLinear::Vector;

namespace qxGeom {

namespace {

Vector between(const Float3& a, const Float3& b) {
    return {double(b[0]) - a[0], double(b[1]) - a[1], double(b[2]) - a[2]};
}

// The negated test also catches NaN, so a vector without a usable length becomes zeros instead of
// being divided by.
Float3 unit(const Vector& v) {
    const double size = v.length();
    if (!(size > 0)) return {};
    return {float(v[0] / size), float(v[1] / size), float(v[2] / size)};
}

// For corners (0,0,0), (2,0,0) and (0,3,0) this gives (0,0,6): the area is 3, and the direction is
// the side from which the corners run counter-clockwise.
Vector areaVector(const CompactMesh& mesh, const Triangle& t) {
    const Float3& a = mesh.vertices[t[0]];
    return cross(between(a, mesh.vertices[t[1]]), between(a, mesh.vertices[t[2]]));
}

}  // namespace

size_t CompactMesh::sizeInBytes() const {
    return sizeof *this + (vertices.size() + normals.size() + triangleNormals.size()) * sizeof(Float3) +
           uvs.size() * sizeof(Float2) + triangles.size() * sizeof(Triangle);
}

bool meshIsSound(const CompactMesh& mesh) {
    // Counted in 64 bits, so that the comparison with signed vertex numbers needs no narrowing.
    const auto count = static_cast<int64_t>(mesh.vertices.size());
    const auto isThere = [count](int32_t vertex) { return vertex >= 0 && vertex < count; };
    const auto fits = [](const auto& rows, size_t all) { return rows.empty() || rows.size() == all; };
    return fits(mesh.normals, mesh.vertices.size()) && fits(mesh.uvs, mesh.vertices.size()) &&
           fits(mesh.triangleNormals, mesh.triangles.size()) &&
           std::ranges::all_of(mesh.triangles,
                               [&](const Triangle& t) { return std::ranges::all_of(t, isThere); });
}

bool meshBoundingBox(const CompactMesh& mesh, double* min, double* max) {
    if (mesh.vertices.empty()) return false;
    Float3 low = mesh.vertices[0], high = low;
    for (const Float3& vertex : mesh.vertices)
        for (int k = 0; k < 3; ++k) {
            low[k] = std::min(low[k], vertex[k]);
            high[k] = std::max(high[k], vertex[k]);
        }
    std::ranges::copy(low, min);
    std::ranges::copy(high, max);
    return true;
}

Float3 meshTriNormal(const CompactMesh& mesh, size_t triangle) {
    return unit(areaVector(mesh, mesh.triangles[triangle]));
}

double meshLongestEdge(const CompactMesh& mesh) {
    double longest = 0;
    for (const Triangle& t : mesh.triangles)
        for (int k = 0; k < 3; ++k) {
            const Vector edge = between(mesh.vertices[t[k]], mesh.vertices[t[(k + 1) % 3]]);
            // Squares are compared, so one root at the end is enough.
            longest = std::max(longest, edge.length2());
        }
    return std::sqrt(longest);
}

// ---- Normals

void meshComputeNormals(CompactMesh& mesh) {
    std::vector<Vector> sums(mesh.vertices.size());
    for (const Triangle& t : mesh.triangles) {
        const Vector normal = areaVector(mesh, t);
        const double size = normal.length();
        // A triangle without an area has no direction to add, and the division by its size below
        // would fail.
        if (!(size > 0)) continue;
        for (int k = 0; k < 3; ++k) {
            const Float3& corner = mesh.vertices[t[k]];
            // The cross product of the two sides is equally long at each corner, so one size
            // serves all three. For corners (0,0), (1,0) and (0,1) it is 1: at the first the dot
            // product is 0 and the angle a quarter turn, at the second it is 1 and the angle an
            // eighth.
            const double angle = std::atan2(size, dot(between(corner, mesh.vertices[t[(k + 1) % 3]]),
                                                      between(corner, mesh.vertices[t[(k + 2) % 3]])));
            // The normal is as long as the size, so what is added has the length of the angle. A
            // large triangle thus counts no more than a small one.
            sums[t[k]] += normal * (angle / size);
        }
    }
    mesh.normals.resize(sums.size());
    // Vertices that got nothing from any triangle end with a normal of zeros.
    std::ranges::transform(sums, mesh.normals.begin(), unit);
}

void meshComputeTriangleNormals(CompactMesh& mesh) {
    mesh.triangleNormals.resize(mesh.triangles.size());
    for (size_t i = 0; i < mesh.triangles.size(); ++i) mesh.triangleNormals[i] = meshTriNormal(mesh, i);
}

void meshNormalize(CompactMesh& mesh) {
    for (Float3& normal : mesh.normals) normal = unit({normal[0], normal[1], normal[2]});
}

// ---- As a whole

void meshTransform(CompactMesh& mesh, const qxLinear::AffineMatrixFlt& matrix) {
    // Vectors are rows, multiplied from the left, with the shift in the matrix's fourth row.
    // Normals are directions and leave that row out. The old value is kept because each new
    // coordinate needs all three old ones.
    const auto apply = [](Float3& v, const qxLinear::AffineMatrixFlt& m, bool moves) {
        const Float3 old = v;
        for (int k = 0; k < 3; ++k)
            v[k] = old[0] * m[0][k] + old[1] * m[1][k] + old[2] * m[2][k] + (moves ? m[3][k] : 0);
    };
    for (Float3& vertex : mesh.vertices) apply(vertex, matrix, true);

    const qxLinear::AffineMatrixFlt forNormals = matrix.normalMatrix();
    for (std::vector<Float3>* normals : {&mesh.normals, &mesh.triangleNormals})
        for (Float3& normal : *normals) {
            apply(normal, forNormals, false);
            // Scaling in the matrix can change the length of a normal, so it is brought back to 1.
            normal = unit({normal[0], normal[1], normal[2]});
        }
    // A negative determinant means mirroring, which turns the corners' sense of rotation round.
    // Swapping two of them restores it, but then the triangles differ, and the cache has to hear
    // of more than a move.
    const bool isMirrored = matrix.det3x3() < 0;
    if (isMirrored)
        for (Triangle& t : mesh.triangles) std::swap(t[0], t[2]);
    mesh.cacheMark.changed(isMirrored ? MeshChange::Rebuilt : MeshChange::Moved);
}

void meshReverse(CompactMesh& mesh) {
    mesh.cacheMark.changed(MeshChange::Rebuilt);
    for (Triangle& t : mesh.triangles) std::swap(t[0], t[2]);
    for (std::vector<Float3>* normals : {&mesh.normals, &mesh.triangleNormals})
        for (Float3& normal : *normals)
            for (float& value : normal) value = -value;
}

static bool haveSameRange(const CompactMesh& a, const CompactMesh& b) {
    return std::ranges::equal(a.uvMin, b.uvMin) && std::ranges::equal(a.uvMax, b.uvMax);
}

/// Before the vertices are added. Coordinates that count differently become those from 0 to 1.
static void appendUVs(CompactMesh& mesh, const CompactMesh& other) {
    if (mesh.uvs.empty() && other.uvs.empty()) return;
    const size_t before = mesh.vertices.size();
    // Converting is needed just where both have coordinates and count them differently. If one has
    // none, the other's range holds for the result.
    const bool isSpread = !mesh.uvs.empty() && !other.uvs.empty() && !haveSameRange(mesh, other);
    if (isSpread) meshUseTexturePlaces(mesh);
    if (mesh.uvs.empty()) {
        std::ranges::copy(other.uvMin, mesh.uvMin);
        std::ranges::copy(other.uvMax, mesh.uvMax);
    }
    // New rows are zeros, which covers either mesh lacking coordinates. With 2 vertices without
    // and 3 with them, 5 rows result and the first 2 stay 0.
    mesh.uvs.resize(before + other.vertices.size());
    for (size_t i = 0; i < other.uvs.size(); ++i)
        mesh.uvs[before + i] = isSpread ? meshTexturePlace(other, i) : other.uvs[i];
}

void meshAppend(CompactMesh& mesh, const CompactMesh& other) {
    if (other.vertices.empty()) return;
    mesh.cacheMark.changed(MeshChange::Rebuilt);
    // Taken before the arrays grow: the other's corners are shifted by it. Behind 4 vertices, its
    // triangle (0, 1, 2) becomes (4, 5, 6).
    const auto first = static_cast<int32_t>(mesh.vertices.size());
    const bool hasNormals = !mesh.normals.empty() || !other.normals.empty();
    // Has to come before vertices and triangles are added, as the normals are computed from what
    // the mesh holds at that moment.
    if (hasNormals && mesh.normals.empty()) meshComputeNormals(mesh);
    appendUVs(mesh, other);
    if (hasNormals && other.normals.empty()) {
        CompactMesh copy = other;
        meshComputeNormals(copy);
        mesh.normals.insert(mesh.normals.end(), copy.normals.begin(), copy.normals.end());
    } else {
        mesh.normals.insert(mesh.normals.end(), other.normals.begin(), other.normals.end());
    }
    mesh.vertices.insert(mesh.vertices.end(), other.vertices.begin(), other.vertices.end());
    // No exact room: meshes are put together from very many.
    const size_t before = mesh.triangles.size();
    mesh.triangles.resize(before + other.triangles.size());
    std::ranges::transform(other.triangles, mesh.triangles.begin() + before, [=](const Triangle& t) {
        return Triangle{t[0] + first, t[1] + first, t[2] + first};
    });
    // Computed anew for all triangles, as the other mesh may have none. A mesh without them stays
    // without.
    if (!mesh.triangleNormals.empty()) meshComputeTriangleNormals(mesh);
}

}  // namespace qxGeom
